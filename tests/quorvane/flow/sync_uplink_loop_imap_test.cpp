/*
 * Checks that what a user does to his mails in the client reaches an IMAP server, also when the
 * server was down or refuses. Start delivers mails and lists them into the local store, Change
 * queues a change for a stored mail, and the sync loop replays the queue until it is empty. Then
 * the mails are described as short texts, from the server itself and from the store, and compared.
 */
#include "quorvane/flow/sync_uplink_loop_imap.h"

#include "protocol/base/operation_manager.h"
#include "quorvane/account/session_info.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_list_cache.h"
#include "qx/cache/mailbox_cache_util.h"
#include "qx/service/mail_list_service.h"
#include "qx/service/mail_sync_service.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

std::string MakeMessage(const std::string& subject) {
  return "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
         "@example.org>\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nHello\r\n";
}

class SyncUplinkLoopImapTest : public testing::Test {
 protected:
  SyncUplinkLoopImapTest() {
    server_.AddUser(kUser, "secret");
    server_.Deliver(kUser, "Work", MakeMessage("w"), true);
  }
  void Start(const std::string& subjects) {
    // One letter is one mail: "abc" delivers three. This comes before List, since Change finds
    // only mails that the store holds.
    for (const char subject : subjects) server_.Deliver(kUser, "INBOX", MakeMessage({subject}));
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret");
    List("INBOX");
    List("Work");
  }
  void Restart() {
    // The old client must be gone before the new one opens the same profile; an assignment alone
    // would build the new one first.
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }
  void List(const std::string& mailbox) {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, mailbox), {}, kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait())) << shared::ToText(std::get<0>(listed.Wait()));
  }

  // As the user does it. "star", "read", "delete", or the mailbox to move to.
  void Change(const std::string& mailbox, const std::string& subject, const std::string& what) {
    // Looked up in the store, so a mail just moved is found in its new mailbox, whatever the
    // server knows.
    const entity::MailMetas mails = client_->ReadStoredMails(account_, mailbox);
    const auto mail = std::ranges::find(mails, subject, &entity::MailMeta::Subject);
    ASSERT_NE(mail, mails.end()) << subject;
    const entity::AccountKey account{account_, 2};
    const int64_t id = (*mail)->LocalId;
    const std::string& remote_id = (*mail)->RemoteId;
    SyncUplinkService service;
    if (what == "star") {
      service.QueueStar(account_, 2, {storage::MakeStarSyncInfo(account, id, remote_id, mailbox, true)});
    } else if (what == "read") {
      service.QueueRead(account_, 2, {storage::MakeReadSyncInfo(account, id, remote_id, mailbox, true)});
    } else if (what == "delete") {
      entity::SyncInfo change = storage::MakeReadSyncInfo(account, id, remote_id, mailbox, true);
      change.Type = storage::kDeleteMail;
      service.QueueDelete(account_, 2, {change});
    } else {
      // Any other word is a mailbox, so a mistyped action becomes a move.
      service.QueueStar(account_, 2, {storage::MakeMoveSyncInfo(account, id, remote_id, mailbox, what)});
    }
    client_->OnDb([] { return true; });
  }

  void Replay() {
    const auto done = client_->Expect<std::function<void()>>();
    // The callback tells that this pass is over, not that it succeeded: with the server down it
    // comes too and the changes stay queued.
    StartSyncUplinkLoop(account_, 2, done);
    done.Wait();
  }
  size_t CountQueued() const {
    storage::SyncCache::Changes changes;
    storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->GetAll(&changes);
    return changes.size();
  }
  bool IsReplayed() {
    // A refused change leaves the queue as well, so an empty one does not prove success; the tests
    // compare the mails afterwards.
    return test::RunUntil([this] { return CountQueued() == 0; });
  }

  // "a* b." : starred, read.
  static std::string Describe(const entity::MailMetas& mails) {
    // The set sorts, so the order of store or server does not matter. Equal texts would merge, so
    // subjects must differ within a mailbox.
    std::set<std::string> texts;
    for (const entity::MailMetaPtr& mail : mails) {
      texts.insert(mail->Subject + (mail->Starred ? "*" : "") + (mail->Unread ? "" : "."));
    }
    std::string all;
    for (const std::string& text : texts) all += (all.empty() ? "" : " ") + text;
    return all;
  }
  std::string Stored(const std::string& mailbox) { return Describe(client_->ReadStoredMails(account_, mailbox)); }
  std::string OnServer(const std::string& mailbox) {
    auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(CreateReceivingSessionInfo(account_), 3);
    operation->SetFolder(mailbox);
    operation->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
    const auto fetched = client_->Expect<mail::IMAPFetchMessagesOperation::Callback>();
    operation->SetCallback(fetched);
    mail::GetIMAPOperationManager()->Add(operation);
    entity::MailMetas mails;
    for (const auto& message : std::get<1>(fetched.Wait()).messages) {
      mails.push_back(message->ToMail({account_, 2}, mailbox)->meta);
    }
    return Describe(mails);
  }

  // Declared before the client and so destroyed after it: folder and server outlast their user.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
};

TEST_F(SyncUplinkLoopImapTest, WhatIsDoneHereIsDoneThere) {
  Start("abc");
  Change("INBOX", "a", "star");
  Change("INBOX", "b", "read");
  Change("INBOX", "c", "Work");
  EXPECT_TRUE(IsReplayed());  // without being asked
  EXPECT_EQ(OnServer("INBOX"), "a* b.");
  EXPECT_EQ(OnServer("Work"), "c w.");

  // The moved mail has its new id at once.
  Change("Work", "c", "star");
  Change("Work", "c", "INBOX");
  Change("INBOX", "a", "delete");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "b. c*");
  EXPECT_EQ(OnServer("Work"), "w.");
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), "b. c*");
}

TEST_F(SyncUplinkLoopImapTest, WhatIsDoneOfflineIsReplayedInOrderAfterARestart) {
  Start("abcd");
  server_.Kill();
  // The server knows nothing of these steps, so later ones build on the store alone. a ends in
  // INBOX, starred and read, "a*."; b is deleted from Work.
  Change("INBOX", "a", "Work");
  Change("Work", "a", "star");
  Change("Work", "a", "INBOX");
  Change("INBOX", "a", "read");
  Change("INBOX", "b", "Work");
  Change("Work", "b", "delete");
  Change("INBOX", "c", "star");
  Replay();
  EXPECT_EQ(CountQueued(), 7u);
  Restart();
  server_.Start();
  // No Replay here: background work has to find the queue which the earlier client left in the
  // profile.
  client_->StartBackgroundWorks();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a*. c* d");
  EXPECT_EQ(OnServer("Work"), "w.");
  List("INBOX");
  List("Work");
  EXPECT_EQ(Stored("INBOX"), "a*. c* d");
  EXPECT_EQ(Stored("Work"), "w.");
}

TEST_F(SyncUplinkLoopImapTest, AChangeFindsItsMailAfterTheFolderWasRebuilt) {
  Start("abc");
  server_.Stop();
  Change("INBOX", "b", "star");
  Change("INBOX", "c", "delete");
  Replay();
  // The queue holds ids from before this step; the replay must still star b, delete c and leave a
  // alone.
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a b*");
}

TEST_F(SyncUplinkLoopImapTest, ARefusedMoveGivesTheMailBack) {
  Start("ab");
  entity::Mailbox gone{.account_id = account_, .account_kind = 2, .Id = "Gone", .DisplayName = "Gone", .Type = 20};
  gone.SyncState = 3;
  // Known to the store alone, so the move works here and the server refuses it.
  client_->OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(gone); });
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  Change("INBOX", "a", "Gone");
  // Queued behind the refused move, which must not hold it up.
  Change("INBOX", "b", "star");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX"), "a b*");
  EXPECT_EQ(cache::GetMailListCache(account_)->GetMailsOfMailbox("INBOX").size(), 2u);
  Change("INBOX", "a", "read");  // by its old id
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a. b*");
}

TEST_F(SyncUplinkLoopImapTest, AllMailsOfAFolderAreRead) {
  std::string subjects;
  for (char subject = 'a'; subject <= 'z'; ++subject) subjects += subject;
  Start(subjects);
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "INBOX"), 2);
  // Without this wait an empty queue could mean that nothing has been queued yet.
  EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailListCache(account_)->GetAllMails()[0]->Unread; }));
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), Stored("INBOX"));
  // Both sides would also be equal if nothing had been marked, so two mails are checked by their
  // text.
  EXPECT_EQ(Stored("INBOX").substr(0, 5), "a. b.");
}

}  // namespace
}  // namespace qx
