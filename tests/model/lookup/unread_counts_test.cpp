/*
 * Stores a few mails for a POP account, asks for its unread counts many times in a row and watches
 * the notifications. Every folder must be reported, those with zero included, while repeated
 * requests are merged into few answers.
 */
#include <map>

#include "model/lookup/mailbox_util.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

TEST(UnreadCountsTest, EveryFolderIsToldAndMuchAskingCostsLittle) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  test::Client client(profile.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  const auto store = [&](const std::string& mailbox, bool unread) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = mailbox;
    mail->meta->Unread = unread;
    EXPECT_TRUE(client.OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account), mail); }));
  };
  // Two of these three are unread, so folder "1" must report 2.
  for (const bool unread : {true, true, false}) store("1", unread);
  store("-10", false);  // every mail in the outbox counts

  std::map<std::string, int> counts;
  int told = 0;
  notify::MailNotificationDelegate observer;
  observer.OnUnreadCountChanged = [&](const entity::Mailbox& mailbox, int count) {
    counts[mailbox.Id] = count;
    ++told;
  };
  for (int i = 0; i < 50; ++i) MailboxUtil::GetMailboxUnreads(account);
  // Nine folders reported twice make 18; answering all 50 requests one by one would make 450.
  ASSERT_TRUE(test::Becomes([&] { return told; }, testing::Ge(18)));
  EXPECT_EQ(counts,
            (std::map<std::string, int>{
                {"1", 2}, {"-10", 1}, {"2", 0}, {"3", 0}, {"4", 0}, {"5", 0}, {"-20", 0}, {"-21", 0}, {"-22", 0}}));
  // Waits for a turn on the database, so that counts queued earlier can still show up as surplus
  // notifications.
  client.OnDb([] { return true; });
  EXPECT_FALSE(test::RunUntil([&] { return told > 18; }, 50));
}

}  // namespace
}  // namespace qx
