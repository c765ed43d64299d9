/*
 * Checks what the user is told when an import of accounts fails or ends, and what the answers lead
 * to. Errors go in through ShowMigrateError, with a code that selects text and buttons and a
 * description whose meaning depends on that code: a number of bytes, a piece of JSON about the
 * account, or a path. Clicks come out as notifications, which the fixture writes down. The last
 * test gives the outcome per account to the window that loads mail data.
 */
#include "ui/application/migrate_msg_box.h"

#include <gmock/gmock.h>

#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "platform/files/full_disk.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/list_box.h"
#include "ui/login_window/load_mail_data_window.h"
#include "ui/login_window/reverify_util.h"

namespace test {
namespace {

using migration::AccountOutcome;
using migration::MigrationContext;
using testing::HasSubstr;

// Both notifications append to the same string and nothing separates them, so a comparison with
// "skip 7" also fails if a second one arrives or the other kind comes as well. Show answers null
// if no box has opened.
class MigrateMsgBoxTest : public WindowTest {
 protected:
  MigrateMsgBoxTest() {
    events_.OnReverifyAccount = [this](int64_t account) { heard_ += "login " + std::to_string(account); };
    events_.OnIgnoreInvalidAccount = [this](int64_t account) { heard_ += "skip " + std::to_string(account); };
  }
  static ui::MigrateMsgBox* Show(int code, const std::string& description) {
    ui::ShowMigrateError(0, std::make_shared<shared::Error>(shared::Error::kMigration, code, "", description));
    return FindOpen<ui::MigrateMsgBox>();
  }

  notify::MigrateNotificationDelegate events_;
  std::string heard_;
};

TEST_F(MigrateMsgBoxTest, SaysWhyAndOffersTheWaysOn) {
  const std::string account = R"({"account_id":7,"email":"li%s@example.org"})";
  // Sizes count in steps of 1024: 1610612736 is 1.5 times 1024 to the third power, hence "1.5 GB",
  // while 500 stays below the first step. The %s in the address must reach the text unchanged,
  // which fails if the address is ever used as a format.
  const struct {
    int code;
    std::string description, detail, buttons;
  } cases[] = {
      {MigrationContext::kNoSpace, "1610612736", "1.5 GB", "btn_yes "},
      {MigrationContext::kNoSpace, "500", "500.0 B", "btn_yes "},
      {MigrationContext::kCannotConnect, account, "li%s@example.org", "btn_yes btn_cancel "},
      {MigrationContext::kCannotLogIn, account, "li%s@example.org", "btn_yes btn_no btn_cancel "},
      {MigrationContext::kNoNetwork, "", "网络", "btn_yes btn_cancel "},
      {MigrationContext::kCannotStore, "", "重启", "btn_yes "},
      {MigrationContext::kNotStarted, "", "数据文件夹", "btn_yes "},
      {MigrationContext::kDataGone, "/media/usb/old", "/media/usb/old", "btn_yes btn_cancel "},
  };
  for (const auto& [code, description, detail, buttons] : cases) {
    ui::MigrateMsgBox* const box = Show(code, description);
    ASSERT_TRUE(box);
    EXPECT_THAT(TextOf(box, "re_error"), HasSubstr(detail));
    // Collects the visible buttons in a fixed order, each with a space behind it, so that one
    // comparison finds a missing button as well as one too many.
    std::string shown;
    for (const char* button : {"btn_yes", "btn_no", "btn_cancel"}) {
      if (IsShown(box, button)) shown += std::string(button) + " ";
    }
    EXPECT_EQ(shown, buttons) << code;
    SavePicture(box->GetHandle(), "migrate_error_" + std::to_string(code));
    box->Destroy();
  }
}

// The same code without a full disk asks for a restart, as the table above has it. Here the full
// folder is the one where the account keeps its data, so the box must look at the folders of
// accounts, too.
TEST_F(MigrateMsgBoxTest, ADiskThatHoldsAccountsAloneIsCalledFull) {
  cache::ChangeAccount(AddAccount("li@example.org"),
                       [](entity::AccountInfo* info) { info->meta.data_path = "/media/mails"; });
  platform::SetFullDiskForTests("/media/mails");
  EXPECT_THAT(TextOf(Show(MigrationContext::kCannotStore, ""), "re_error"), HasSubstr("磁盘已满"));
  platform::SetFullDiskForTests("");
}

TEST_F(MigrateMsgBoxTest, AnAccountIsSkippedByItsButtonAlone) {
  const std::string account = R"({"account_id":7,"email":"li@example.org"})";
  // The meaning of a button depends on the code: btn_cancel skips the account if the server cannot
  // be reached, but does nothing after a refused login, where btn_no skips. Closing the box never
  // counts as an answer.
  const struct {
    int code;
    const char *button, *heard;
  } cases[] = {
      {MigrationContext::kCannotConnect, "btn_close", ""},        {MigrationContext::kCannotConnect, "btn_yes", ""},
      {MigrationContext::kCannotConnect, "btn_cancel", "skip 7"}, {MigrationContext::kCannotLogIn, "btn_close", ""},
      {MigrationContext::kCannotLogIn, "btn_cancel", ""},         {MigrationContext::kCannotLogIn, "btn_no", "skip 7"},
      {MigrationContext::kCannotLogIn, "btn_yes", "login 7"},
  };
  for (const auto& [code, button, heard] : cases) {
    heard_.clear();
    Click(Show(code, account), button);
    RunUntil([] { return !FindOpen<ui::MigrateMsgBox>(); });
    // For the rows that expect silence, a notification that comes late must have had its time
    // before the comparison.
    act::Settle();
    EXPECT_EQ(heard_, heard) << code << button;
  }
}

// By the import, also when other work has heard of it first, or hears of it while the user thinks.
TEST_F(MigrateMsgBoxTest, ARefusedLoginIsToldOnce) {
  const int64_t account = AddAccount("li@example.org");
  // Reports a refused login as other work would, then counts the open message boxes.
  const auto fail = [account] {
    ui::PromptIfVerifyFailed({account, entity::kImap}, shared::MakeNetError(5, "IMAP", "refused"));
    return std::ranges::count_if(ui::WindowsManager::GetInstance()->GetWindows(),
                                 [](ui::WindowEx* window) { return dynamic_cast<ui::MsgBox*>(window); });
  };
  EXPECT_EQ(fail(), 1);
  ui::MigrateMsgBox* const box = Show(MigrationContext::kCannotLogIn,
                                      R"({"account_id":)" + std::to_string(account) + R"(,"email":"li@example.org"})");
  // Each look reports the refusal again, so the count has to come to one while further reports
  // arrive. After the answer below, one more report must open nothing.
  EXPECT_TRUE(Becomes([&] { return fail(); }, 1));
  Click(box, "btn_cancel");
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::MigrateMsgBox>(); }));
  EXPECT_EQ(fail(), 0);
}

TEST_F(MigrateMsgBoxTest, TheOutcomeNamesTheAccountsThatHaveNotComeOver) {
  ui::ShowLoadMailDataWindow(0, ui::LoadMailDataWindow::kEarlierProduct, {});
  auto* const window = FindOpen<ui::LoadMailDataWindow>();
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "lmd_select"); }));
  window->ShowImported({{"anna@example.org", AccountOutcome::kImported},
                        {"bert@example.org", AccountOutcome::kExists},
                        {"carl@example.org", AccountOutcome::kFailed, migration::AccountFault::kNoFolder}});
  auto* const list = window->FindControl<ui::ListBox>("list_accounts");
  ASSERT_EQ(list->GetCount(), 3);
  // The failed account was handed over last, yet has to stand in the first row, with its reason
  // beside it.
  const auto* const first = static_cast<ui::Box*>(list->GetItemAt(0))->FindSubControl("lab_email");
  EXPECT_EQ(static_cast<const ui::Label*>(first)->GetText(), "carl@example.org");
  const auto* const reason = static_cast<ui::Box*>(list->GetItemAt(0))->FindSubControl("lab_state");
  EXPECT_EQ(static_cast<const ui::Label*>(reason)->GetText(), "找不到文件夹");
  SavePicture(window->GetHandle(), "import_outcome");
  // With nothing but imported accounts there is nothing to read, so the window closes by itself.
  window->ShowImported({{"anna@example.org", AccountOutcome::kImported}});
  EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::LoadMailDataWindow>(); }));
}

}  // namespace
}  // namespace test
