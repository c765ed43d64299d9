/*
 * Opens the window for reading a mail on mails that lie in the test database, and checks which
 * mail it shows and when it closes. Store saves a mail first, and ShowMailReadWindow then opens it
 * or returns the window that is there already. Clicks on the tools act on that window, while
 * loading and closing finish later and are waited for with RunUntil.
 */
#include "ui/mail_read_window/mail_read_window.h"

#include "model/lookup/mailbox_cache_util.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/ui/support/window_test.h"
#include "ui/mail_commands/mail_operation.h"

namespace ui {
namespace {

// Without a browser: the window, its tools and its mails.
class MailReadWindowTest : public test::WindowTest {
 protected:
  MailReadWindowTest() {
    // The list is read, lengthened and written back, so the mailboxes that the account has already
    // stay in the cache.
    entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
    mailboxes.push_back({.account_id = account_,
                         .account_kind = entity::kImap,
                         .Id = "Trash",
                         .Type = entity::kDeletedItems,
                         .SyncState = entity::kOnServer});
    cache::UpdateMailboxes(account_, mailboxes);
  }
  entity::MailMetaPtr Store(const std::string& subject, const std::string& topic) {
    const auto mail = test::MakeIMAPMail(account_, subject);
    mail->meta->Mailbox = "INBOX";
    // Each stored mail is newer than the one before: the first gets 60060000, the second 60120000.
    mail->meta->ReceivedDate = ++now_ * 60000;
    mail->meta->Topicid = topic;
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(mail); }));
    return mail->meta;
  }

  const int64_t account_ = AddAccount("anna@example.org");
  int64_t now_ = 1000;
};

TEST_F(MailReadWindowTest, GoesWithTheLastOfItsMails) {
  // Declarators are initialized from left to right, so the older mail is stored first and gets the
  // lower date.
  const auto older = Store("Lunch", "lunch"), newer = Store("Re: Lunch", "lunch");
  auto* const window = static_cast<MailReadWindow*>(ShowMailReadWindow(newer, true, false));
  ASSERT_TRUE(window);
  EXPECT_EQ(ShowMailReadWindow(older, false, false), window) << "a conversation has one window";
  ASSERT_TRUE(test::RunUntil([&] { return window->GetMail() != nullptr; }));
  EXPECT_TRUE(test::IsShown(window, "bb_reply"));
  test::SavePicture(window->GetHandle(), "read_window");
  // The newer mail goes and the window moves on to the older one; the undo brings it back to the
  // newer. The two clicks further down then take both, and with nothing left to show the window
  // closes.
  test::Click(window, "bb_delete");
  EXPECT_EQ(window->GetMail()->LocalId, older->LocalId);
  MailOperationScheduler::GetInstance()->Undo();
  EXPECT_EQ(window->GetMail()->LocalId, newer->LocalId);
  test::Click(window, "bb_delete");
  test::Click(window, "bb_delete");
  EXPECT_TRUE(test::RunUntil([] { return !test::FindOpen<MailReadWindow>(); }));
}

// The stored copy of a mail file lives as long as something shows it.
TEST_F(MailReadWindowTest, AMailFromAFileGoesWithItsWindow) {
  const auto mail = Store("From a file", "");
  // Reads from the database at each call, so it tells the state of that moment.
  const auto is_stored = [&] {
    return client_.OnDb([&] { return storage::LoadFullMail(account_, mail->LocalId) != nullptr; });
  };
  WindowEx* const window = ShowMailReadWindow(mail, false, true);
  ASSERT_TRUE(window);
  EXPECT_FALSE(test::IsShown(window, "bb_delete") || test::IsShown(window, "bb_move"));
  // Taken while the window is open, as a second hold on the stored copy. Destroy then gives up
  // only the window's share, and the copy goes as soon as the holder is reset.
  auto holder = ExternalMailRegistry::GetInstance()->Find(mail->key());
  window->Destroy();
  EXPECT_TRUE(holder && is_stored());
  holder.reset();
  EXPECT_FALSE(is_stored());
}

}  // namespace
}  // namespace ui
