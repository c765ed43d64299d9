#include "engine/imap/sync_uplink_loop_imap.h"
#include "engine/uplink/uplink_service.h"

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

using SyncUplinkLoopImapTest = UplinkFixture;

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
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a b*");
}

TEST_F(SyncUplinkLoopImapTest, ARefusedMoveGivesTheMailBack) {
  Start("ab");
  entity::Mailbox gone{.account_id = account_,
                       .account_kind = entity::kImap,
                       .Id = "Gone",
                       .DisplayName = "Gone",
                       .Type = entity::kUserFolder};
  gone.SyncState = entity::kOnServer;
  client_->OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(gone); });
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  Change("INBOX", "a", "Gone");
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
  EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailListCache(account_)->GetAllMails()[0]->Unread; }));
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), Stored("INBOX"));
  EXPECT_EQ(Stored("INBOX").substr(0, 5), "a. b.");
}

TEST_F(SyncUplinkLoopImapTest, AllMailsOfAPOP3FolderStayRead) {
  Start("ab");
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  List("1");
  SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "1"), 2);
  EXPECT_TRUE(test::RunUntil([&] { return Stored("1") == "a. b."; }));
}

}  // namespace
}  // namespace qx
