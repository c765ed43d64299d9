/*
 * Deletes old mails through the batch deletion window and checks the outcome on a real mail
 * server. A mailbox is filled with three mails of known age, then periods are picked in the
 * window, which measures again after a choice and so has to be waited for before its text is read.
 * The deletion runs last, because the sizes before it need all three mails.
 */
#include "engine/care/mail_size_util.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "tests/ui/support/window_test.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/framework/global_resources.h"
#include "ui/maintenance/batch_deletion_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

constexpr int64_t kDay = 86'400;

class BatchDeletionTest : public WindowTest {
 protected:
  BatchDeletionTest() {
    server_.AddUser(kAddress, "secret");
    // A month takes in the mails of 400 and 40 days, a year just the one of 400. With headers they
    // hold 2016, 2015 and 2014 bytes: the first two make 4031, shown as 3K, all three 6045, shown
    // as 5K, so the size is rounded down.
    for (const int days : {400, 40, 3}) {
      server_.DeliverAs(kAddress, "INBOX", "Subject: " + std::to_string(days) + "\r\n\r\n" + std::string(2000, 'x'),
                        "S", platform::NowSeconds() - days * kDay);
    }
    account_ = client_.AddIMAPAccount(server_, kAddress, "secret");
  }
  ui::BatchDeletionWindow* Open() {
    ui::ShowBatchDeletionWindow(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "INBOX")},
                                false);
    return FindOpen<ui::BatchDeletionWindow>();
  }
  static std::string WaitForSize(ui::Window* window) {
    // The text beside the animation is read after it has gone, or it could belong to the period
    // before.
    EXPECT_TRUE(RunUntil([&] { return !IsShown(window, "ani_loading"); }));
    return TextOf(window, "lab_describe");
  }

  static constexpr char kAddress[] = "anna@example.org";
  Dovecot server_;
  int64_t account_ = 0;
};

TEST_F(BatchDeletionTest, WhatIsOldEnoughIsMeasuredAndGoes) {
  ui::BatchDeletionWindow* const window = Open();
  EXPECT_EQ(WaitForSize(window), "2封邮件，可以释放 3K") << "older than a month";
  SavePicture(window->GetHandle(), "batch_deletion");
  auto* const periods = window->FindControl<ui::ComboBox>("combo_duration");
  periods->SelectItemByKey("all");
  EXPECT_EQ(WaitForSize(window), "3封邮件，可以释放 5K");
  periods->SelectItemByKey("select");  // the last two years
  EXPECT_EQ(WaitForSize(window), "3封邮件，可以释放 5K");
  SavePicture(window->GetHandle(), "batch_deletion_dates");
  periods->SelectItemByKey("year");
  // No text is expected here; the wait keeps the clicks below from coming during the measuring.
  WaitForSize(window);
  Click(window, "op_del_both");
  Click(window, "btn_ok");
  ASSERT_TRUE(FindOpen<ui::MsgBox>()) << "they are gone for good";
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  // The button is away during the work and comes back as the one that closes the window.
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "btn_ok"); }));
  // Three Chinese characters take nine bytes in UTF-8.
  EXPECT_EQ(TextOf(window, "lab_progress").substr(0, 9), "已释放");
  SavePicture(window->GetHandle(), "batch_deletion_done");
  EXPECT_EQ(server_.ReadMails(kAddress, "INBOX").size(), 2u);
  Click(window, "btn_ok");
  ASSERT_TRUE(RunUntil([] { return !FindOpen<ui::BatchDeletionWindow>(); }));

  ui::BatchDeletionWindow* const again = Open();
  again->FindControl<ui::ComboBox>("combo_duration")->SelectItemByKey("year");
  EXPECT_EQ(WaitForSize(again), ui::GetStringById("STRID_DELETION_CALC_NONE"));
  EXPECT_FALSE(again->FindControl("btn_ok")->IsEnabled());
}

}  // namespace
}  // namespace test
