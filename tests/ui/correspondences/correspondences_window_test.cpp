/*
 * Drives the correspondences window over two offline accounts and compares the subjects it lists
 * with the mails stored beforehand. The fixture gives both accounts the same small set of folders,
 * and Store saves each mail as newer than the one before and adds it to the search provider. A
 * test then opens the window into window_ and waits with Lists for the rows to match. Deletions
 * are counted in the shared MailOperationScheduler, so each step takes its own back before the
 * next one begins.
 */
#include "ui/correspondences/correspondences_window.h"

#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/base/window_size_config.h"
#include "ui/base/window_util.h"
#include "ui/framework/label.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_list.h"

namespace {

class CorrespondencesTest : public test::WindowTest {
 protected:
  CorrespondencesTest() {
    AddFolders(home_);
    AddFolders(work_);
  }
  // Keeps the inbox and replaces the other folders with Sent and Trash, whose ids equal their
  // names, so that Store can use such a name as the id.
  static void AddFolders(int64_t account) {
    entity::Mailboxes mailboxes = cache::GetMailboxes(account);
    std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return mailbox.Type != entity::kInbox; });
    for (const auto& [id, type] : {std::pair("Sent", entity::kSent), std::pair("Trash", entity::kDeletedItems)}) {
      mailboxes.push_back({.account_id = account,
                           .account_kind = entity::kImap,
                           .Id = id,
                           .DisplayName = id,
                           .Type = type,
                           .SyncState = entity::kOnServer});
    }
    cache::UpdateMailboxes(account, mailboxes);
  }
  // "INBOX" is translated to the id that the cache holds for this account. A failed ASSERT_TRUE in
  // here ends only this method; the calling test runs on.
  void Store(int64_t account, const std::string& folder, const std::string& from, const std::string& to,
             const std::string& subject) {
    const auto mail = test::MakeIMAPMail(account, subject);
    mail->meta->Mailbox = folder == "INBOX" ? cache::GetMailboxByType(account, entity::kInbox).Id : folder;
    mail->meta->RemoteId = std::to_string(++number_);
    mail->meta->Froms = {from.substr(0, from.find('@')), from};
    mail->meta->Tos = std::vector<entity::MailAddress>{{"", to}};
    // Mail 1 is dated 99 minutes ago and mail 6 is dated 94 minutes ago, so the order of the calls
    // is the order of the dates. The 101st mail of a test would lie in the future.
    mail->meta->OrigDate = mail->meta->ReceivedDate = platform::NowMs() - 60'000 * (100 - number_);
    ASSERT_TRUE(
        client_.OnDb([&] { return storage::SaveMail(mail) && storage::GetSearchProvider(account)->AddMail(mail); }));
  }
  ui::MailList* GetList() const {
    return static_cast<ui::MailList*>(window_->FindControl<ui::Box>("correspondences_list_box")->GetItemAt(0));
  }
  std::string Subjects() const {
    std::string subjects;
    for (const auto& [row, below] : GetList()->GetScrollAnchor().rows) {
      // A mail that has left the cache shows up as "?", so a wrong list is still readable in the
      // failure message.
      const entity::MailMetaPtr mail = cache::FindCachedMail(row->id);
      subjects += (subjects.empty() ? "" : " ") + (mail ? mail->Subject : "?");
    }
    return subjects;
  }
  testing::AssertionResult Lists(const std::string& subjects) {
    return test::Becomes([&] { return Subjects(); }, subjects, 20000);
  }

  // Both are initialised before the constructor body runs, which needs the two ids to add folders.
  const int64_t home_ = AddAccount("lin@a.example"), work_ = AddAccount("lin@b.example");
  int number_ = 0;
  ui::CorrespondencesWindow* window_ = nullptr;
};

// It was left on a larger one, or at a smaller scale.
TEST_F(CorrespondencesTest, TheWindowHasRoomOnTheScreen) {
  ui::ChangeWindowSizeConfig([](auto* sizes) { sizes->CorrespondenceWindowPos = {0, 0, 5000, 5000}; });
  window_ = ui::ShowCorrespondencesWindow("许南乔", {"xu@c.example"});
  ASSERT_TRUE(window_);
  EXPECT_EQ(window_->GetPos(), ui::GetMonitorWorkArea(window_->GetHandle()));
}

TEST_F(CorrespondencesTest, WhatWasWrittenAndReceivedInAllAccounts) {
  Store(home_, "INBOX", "xu@c.example", "lin@a.example", "first");
  Store(home_, "Sent", "lin@a.example", "xu@c.example", "answer");
  Store(work_, "INBOX", "xu@c.example", "lin@b.example", "second");
  Store(home_, "INBOX", "zhou@c.example", "lin@a.example", "other");
  Store(home_, "Sent", "lin@a.example", "zhou@c.example", "elsewhere");
  Store(home_, "Trash", "xu@c.example", "lin@a.example", "thrown away");
  EXPECT_FALSE(ui::ShowCorrespondencesWindow("", {"xu@c.example"}));
  EXPECT_FALSE(ui::ShowCorrespondencesWindow("许南乔", {""}));

  window_ = ui::ShowCorrespondencesWindow("许南乔", {"xu@c.example"});
  ASSERT_TRUE(window_);
  // Newest first, from both accounts and both directions. The mails with zhou and the one in Trash
  // are left out.
  EXPECT_TRUE(Lists("second answer first")) << Subjects();
  EXPECT_TRUE(GetList()->IsFocused()) << "for the arrow keys";
  test::Click(window_, "op_mails_send");
  EXPECT_TRUE(Lists("answer")) << Subjects();
  test::SavePicture(window_->GetHandle(), "correspondences_sent");
  test::Click(window_, "op_mails_receive");
  EXPECT_TRUE(Lists("second first")) << Subjects();

  // Of two accounts, and taken back together.
  test::Click(GetList());
  test::act::Press('A', {.ctrl = true});
  test::act::Press(platform::kKeyDelete);
  // "second" and "first" lie in different accounts and count as two pending operations, yet one
  // Undo brings both back.
  EXPECT_EQ(ui::MailOperationScheduler::GetInstance()->GetPendingCount(), 2);
  ui::MailOperationScheduler::GetInstance()->Undo();
  EXPECT_TRUE(Lists("second first")) << Subjects();

  // Somebody else in the same window.
  EXPECT_EQ(ui::ShowCorrespondencesWindow("周牧", {"zhou@c.example"}), window_);
  // The window still showed received mails only; for the new person it is back to both directions.
  EXPECT_TRUE(Lists("elsewhere other")) << Subjects();
  EXPECT_EQ(test::TextOf(window_, "label_who"), "周牧");

  // Deleted, and taken back.
  ui::MailList* const list = GetList();
  test::Click(list);
  test::act::Settle();
  test::SavePicture(window_->GetHandle(), "correspondences");
  // Home and Down lead to the second of two rows. After the deletion one row is left at once,
  // while the operation itself is still pending.
  test::act::Press(platform::kKeyHome);
  test::act::Press(platform::kKeyDown);
  test::act::Press(platform::kKeyDelete);
  EXPECT_EQ(ui::MailOperationScheduler::GetInstance()->GetPendingCount(), 1);
  EXPECT_EQ(list->GetScrollAnchor().rows.size(), 1u);
  ui::MailOperationScheduler::GetInstance()->Undo();
  EXPECT_TRUE(Lists("elsewhere other")) << Subjects();
}

}  // namespace
