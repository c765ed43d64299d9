/*
 * Damages the database files of an account with many mails, starts the storage again and checks
 * what is left and what gets reported. The fixture fills the account, closes the storage and
 * empties the list of damaged databases, so that a test can spoil files that nobody has open. A
 * test then either lets reads run into the damage or marks the file for rescue; the rescue itself
 * comes with a later start. FindWhole measures the outcome by comparing the row, body and queued
 * change of every mail with what SetUp stored.
 */
#include "storage/base/rescue.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/time.h"
#include "platform/files/files.h"
#include "storage/base/damaged_databases.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/sync_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/storage/damage.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

constexpr int kMails = 600;

// The leading number makes each body differ, so FindWhole notices a body that ended up with
// another mail.
std::string MakeBody(int mail) {
  return std::to_string(mail) + std::string(200, 'b');
}

// An account with many mails. Every tenth has a star that its server has yet to learn, and the last waits in the
// outbox.
class RescueTest : public AccountFixture {
 protected:
  void SetUp() override {
    AccountFixture::SetUp();
    AccountStorage* const storage = AddAccount(entity::kImap);
    id_ = storage->account().id;
    folder_path_ = storage->folder();
    ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = "INBOX"}));
    ASSERT_TRUE(storage->mailbox_provider()->SetAgreedStatus("INBOX", {.complete = true}));
    ASSERT_TRUE(storage->ExecuteInTransaction([&] {
      std::vector<entity::SyncInfo> changes;
      for (int i = 1; i <= kMails; ++i) {
        auto mail = std::make_shared<entity::Mail>();
        mail->meta = std::make_shared<entity::MailMeta>();
        mail->meta->Mailbox = i == kMails ? GetOutboxMailboxId(storage->account()) : "INBOX";
        mail->meta->RemoteId = std::to_string(i);
        mail->meta->Subject = std::string(500, 's');
        mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
        mail->contents[0]->OrigBody = std::make_shared<std::string>(MakeBody(i));
        if (!SaveMail(storage, mail)) return false;
        // Here i serves as the local id too: the first mail of a fresh account gets 1, and
        // FindWhole relies on both numbers being equal.
        if (i % 10 == 0) changes.push_back(MakeStarSyncInfo(storage->account(), i, std::to_string(i), "INBOX", true));
      }
      return storage->sync_provider()->ApplyAndQueueAll(&changes);
    }));
    // Closed so that the files can be changed, and the process forked, without an open connection.
    // Emptying the list leaves later counts to what the test itself causes.
    MainStorage::GetInstance()->Close();
    TakeDamagedDatabases();
  }

  // Which mails have a row, a body and the change that waits for the server.
  static std::vector<int> FindWhole(AccountStorage* storage) {
    std::vector<int> whole;
    for (int i = 1; i <= kMails; ++i) {
      entity::MailMetaPtr mail;
      std::vector<entity::MailContentPtr> contents;
      std::vector<entity::SyncInfo> changes;
      if (!storage->mailmeta_provider()->GetMailMeta(i, &mail)) continue;
      storage->content_provider()->QueryByMailId(i, false, &contents);
      storage->sync_provider()->ReadByMail(i, &changes);
      const bool has_body = contents.size() == 1 && *contents[0]->OrigBody == MakeBody(i);
      // Mail 20 must have its star waiting and mail 21 must have no change at all, so a stray
      // change counts as much as a lost one.
      if (has_body && mail->RemoteId == std::to_string(i) && changes.empty() == (i % 10 != 0)) whole.push_back(i);
    }
    return whole;
  }

  int64_t id_ = 0;
  std::string folder_path_;
};

TEST_F(RescueTest, DamagedPagesCostOnlyTheirMailsAfterTheNextStart) {
  const std::string file = folder_path_ + "/mail.db";
  DamagePages(file, "MailMeta", {0.3, 0.6});
  DamagePages(folder_path_ + "/content.db", "MailContent", {0.9});
  ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
  AccountStorage* storage = GetAccountStorage(id_);
  ASSERT_TRUE(storage);
  EXPECT_TRUE(TakeDamagedDatabases().empty()) << "nobody has met the damage yet";
  int told = 0;
  // Many of the 600 reads may meet the damage, yet the watcher is to be called once. It refers to
  // a local variable, so an empty one replaces it before the test ends.
  WatchDamagedDatabases([&] { ++told; });
  const size_t found_before = FindWhole(storage).size();
  WatchDamagedDatabases({});
  EXPECT_EQ(told, 1);
  std::vector<DamagedDatabase> damaged = TakeDamagedDatabases();
  ASSERT_EQ(damaged.size(), 1u);
  EXPECT_EQ(damaged[0].name, file);
  EXPECT_EQ(damaged[0].kept_as, "");

  // The damage has been met by now, so this start brings the rescue. It may not leave fewer whole
  // mails than could be read from the damaged file.
  storage = Reopen(id_);
  ASSERT_TRUE(storage);
  const std::vector<int> whole = FindWhole(storage);
  EXPECT_GE(whole.size(), found_before);
  EXPECT_GT(whole.size(), kMails - 150u);
  EXPECT_LT(whole.size(), size_t{kMails});
  // These are the mails 241 to 299, between the two damaged spots. More than 20 of the 59 must be
  // left, so a rescue that stops at the first bad page fails.
  EXPECT_GT(std::ranges::count_if(whole, [](int id) { return id > kMails * 0.4 && id < kMails * 0.5; }), 20);
  EXPECT_EQ(whole.back(), kMails);
  damaged = TakeDamagedDatabases();
  ASSERT_EQ(damaged.size(), 2u);
  EXPECT_TRUE(platform::PathExists(damaged[0].kept_as));
  for (int64_t id = 1; id <= kMails; ++id) {
    entity::MailMetaPtr mail;
    std::set<int64_t> without_text = {id};
    if (!storage->mailmeta_provider()->GetMailMeta(id, &mail)) continue;
    // Leaves the id in the set only if the mail has no content. The summary must be gone in just
    // those cases.
    EXPECT_TRUE(storage->content_provider()->KeepMailsWithoutContent(&without_text));
    EXPECT_EQ(mail->Summary == nullptr, !without_text.empty()) << id << ": by that its text is fetched again";
  }
  AgreedStatus agreed;
  EXPECT_TRUE(storage->mailbox_provider()->GetAgreedStatus("INBOX", &agreed));
  EXPECT_FALSE(agreed.complete) << "the server still has what was lost";

  storage = Reopen(id_);
  EXPECT_EQ(FindWhole(storage), whole);
  EXPECT_TRUE(TakeDamagedDatabases().empty());
}

// Its body and files may still be there.
TEST_F(RescueTest, TheNumberOfALostMailIsNotGivenAgain) {
  DamagePages(folder_path_ + "/mail.db", "MailMeta", {1});
  MarkForRescue(folder_path_ + "/mail.db");
  ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
  AccountStorage* const storage = GetAccountStorage(id_);
  entity::MailMetaPtr mail;
  // Damage at the very end takes mail 600. Counting on from the highest row left would give out
  // 600 or a lower number again.
  ASSERT_FALSE(storage->mailmeta_provider()->GetMailMeta(kMails, &mail));
  auto next = std::make_shared<entity::MailMeta>();
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({next}));
  EXPECT_EQ(next->LocalId, kMails + 1);
}

// Nor does its server lose it, as it does in time what the user has deleted.
TEST_F(RescueTest, ALostMailIsNotTakenForADeletedOne) {
  ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
  AccountStorage* storage = AddAccount(entity::kPop);
  const int64_t account = storage->account().id;
  const std::string file = storage->folder() + "/mail.db";
  const auto fresh = std::make_shared<entity::MailMeta>();  // by which the clock is known to be right
  fresh->Mailbox = "INBOX";
  fresh->OrigDate = fresh->ReceivedDate = platform::NowMs();
  const auto old = std::make_shared<entity::MailMeta>(*fresh), copy = std::make_shared<entity::MailMeta>(*fresh);
  old->RemoteId = "deleted";
  copy->RemoteId = "replaced";  // by the one of an import, which is lost
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({fresh, old, copy}));
  // "lost" has neither a mail nor a deletion behind it, just like a mail whose row went missing in
  // the damage.
  ASSERT_TRUE(storage->pop_uid_provider()->Insert({"lost", "deleted", "replaced"}, 5));
  ASSERT_TRUE(storage->DeleteMail(old->LocalId) && storage->DeleteMail(copy->LocalId));
  ASSERT_TRUE(storage->pop_uid_provider()->InsertImported({"replaced"}, true));
  std::set<std::string> deleted;
  ASSERT_TRUE(storage->pop_uid_provider()->GetUidsWithoutMail(9, &deleted));
  EXPECT_EQ(deleted, std::set<std::string>{"deleted"}) << "also before anybody has seen the damage";
  MarkForRescue(file);
  storage = Reopen(account);
  ASSERT_TRUE(storage);
  // After a rescue not even "deleted" is named any more. The set still holds the earlier answer,
  // so the call has to clear it as well.
  ASSERT_TRUE(storage->pop_uid_provider()->GetUidsWithoutMail(9, &deleted));
  EXPECT_TRUE(deleted.empty());
}

TEST_F(RescueTest, ARescueThatIsKilledBeginsAnew) {
  const std::string file = folder_path_ + "/mail.db";
  DamagePages(file, "MailMeta", {0.5});
  MarkForRescue(file);
  int killed = 0;
  // The delays run 1, 2, 4, 7, 11, 17 ms and so on, so kills fall into early and late steps, and
  // each child starts from the files that the one before left behind.
  for (int delay_ms = 1; delay_ms < 3000; delay_ms += 1 + delay_ms / 2) {
    const pid_t child = fork();
    if (child == 0) _exit(MainStorage::GetInstance()->Initialize() && GetAccountStorage(id_) ? 0 : 1);
    usleep(delay_ms * 1000);
    kill(child, SIGKILL);
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // Without a signal the child was done before the kill, and status 0 means that its start
    // succeeded.
    if (!WIFSIGNALED(status)) {
      EXPECT_EQ(status, 0);
      break;
    }
    ++killed;
  }
  EXPECT_GT(killed, 0);
  ASSERT_TRUE(MainStorage::GetInstance()->Initialize());
  const std::vector<int> whole = FindWhole(GetAccountStorage(id_));
  EXPECT_GT(whole.size(), kMails - 50u);
  EXPECT_LT(whole.size(), size_t{kMails});
}

}  // namespace
}  // namespace storage
