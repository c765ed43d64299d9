// Servers that fail, forget, and answer for something else than they were asked.
#include <sys/stat.h>

#include <filesystem>
#include <regex>

#include "engine/downlink/downlink_service.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/list_all_imap_mails_task_queue.h"
#include "model/cache/accounts.h"
#include "platform/files/path.h"
#include "protocol/base/session_services.h"
#include "storage/app/main_storage.h"
#include "storage/base/connection.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class OddServersTest : public UplinkFixture {
 protected:
  ~OddServersTest() override {
    // The session services are one object for the whole process, and a test below changes
    // trusted_selection in them. They are set back when the client is gone, so that no later test
    // starts with the changed value.
    relay_.Repair();
    client_.reset();
    mail::GetSessionServices() = {};
  }
  std::filesystem::path FindFile(const std::string& subject) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(server_.mail_folder(kUser))) {
      // The carriage return ends the header line, so "c" does not match "cd". An empty path means
      // that no message has this subject.
      if (entry.is_regular_file() && test::ReadText(entry.path()).contains("Subject: " + subject + "\r")) {
        return entry.path();
      }
    }
    return {};
  }
  // The server hangs up on whoever asks for this message.
  void Spoil(const std::string& subject) {
    server_.Stop();
    const std::string path = FindFile(subject);
    // In a Maildir the flags follow ":2," at the end of the name, and S= states the size.
    // "1.x:2,S" becomes "1.x,S=999999:2,S", a size that the file does not have. For a name without
    // flags rfind gives npos, which min turns into the end of the name.
    const size_t flags = std::min(path.rfind(":2,"), path.size());
    std::filesystem::rename(path, path.substr(0, flags) + ",S=999999" + path.substr(flags));
    server_.Start();
  }
  // As from a backup: the folder has its old UIDVALIDITY, and gives the UID of "c" for the second time.
  void SetServerBack(const std::string& other) {
    // Counts on exactly three mails, "a", "b" and "c" with the UIDs 1 to 3. The files are changed
    // only while the server is stopped, so that it cannot write its own state over them.
    server_.Stop();
    const std::string folder = server_.mail_folder(kUser);
    std::filesystem::remove(FindFile("c"));
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      // The index would still know the state with "c". Without it Dovecot has to go by the uidlist
      // and the files.
      if (entry.path().filename().string().starts_with("dovecot.index")) std::filesystem::remove(entry.path());
    }
    std::string list = test::ReadText(folder + "/dovecot-uidlist");
    // N is the next UID. With 3 in place of 4, and the entry of UID 3 removed, the mail delivered
    // below gets 3 again. The second pattern begins with a line break, so it spares the header,
    // the first line, which begins with a 3 as well.
    list = std::regex_replace(list, std::regex(" N4 "), " N3 ");
    list = std::regex_replace(list, std::regex("\n3 [^\n]*"), "");
    test::WriteText(folder + "/dovecot-uidlist", list);
    server_.Deliver(kUser, "INBOX", MakeMessage(other));
    server_.Start();
  }
  void Downlink(const std::string& folder) {
    const auto done = client_->Expect<DoneCallback>();
    FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, folder), 2,
                                                                        {.done = done});
    done.Wait();
  }
  void SyncFolderList() {
    const auto synced = client_->Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    synced.Wait();
  }
  size_t CountBoundMails(const std::string& mailbox) {
    // A mail can be stored without a valid RemoteId. Next to Stored() this count tells which mails
    // are tied to a message on the server.
    return std::ranges::count_if(client_->ReadStoredMails(account_, mailbox),
                                 [](const auto& mail) { return storage::IsValidRemoteId(mail->RemoteId); });
  }

  test::IMAPRelay relay_{server_.imap_port()};
};

TEST_F(OddServersTest, AMessageThatTheServerCannotReadKeepsNoOtherAway) {
  server_.Deliver(kUser, "Old", MakeMessage("o"));
  Start("abc");
  SyncFolderList();
  for (const char* const subject : {"d", "bad", "e", "f"}) server_.Deliver(kUser, "INBOX", MakeMessage(subject));
  Spoil("bad");
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), "a b c d e f");
  // Nor are those of other folders that come behind it.
  bool ended = false;
  // The test has not listed Old before, so "o" shows that the queue got past the trouble in INBOX.
  ListAllImapMailsTaskQueue queue({cache::GetMailboxById(account_, "INBOX"), cache::GetMailboxById(account_, "Old")},
                                  [&](const shared::ErrorPtr&) { ended = true; });
  queue.Run();
  EXPECT_TRUE(test::RunUntil([&] { return ended; }, 20000));
  EXPECT_EQ(Stored("Old"), "o");
}

TEST_F(OddServersTest, ARebuiltFolderGivesAllIdsButThatOfAMessageThatCannotBeRead) {
  Start("abcdef");
  server_.Stop();
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Spoil("c");
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), "a b c d e f");
  // "c" is kept here but gets no new id, hence five of six. The star on "a" then proves that the
  // new ids are of use.
  EXPECT_EQ(CountBoundMails("INBOX"), 5u);
  Change("INBOX", "a", "star");
  EXPECT_TRUE(IsReplayed());
}

TEST_F(OddServersTest, WhatIsRefusedForNowIsDoneLater) {
  // The cases build on each other, so their order counts: "a" is deleted, then "b" and "c" are
  // moved. The last two columns are the contents after that step, on the server and here.
  const struct {
    const char *command, *answer, *change, *inbox, *work;
  } cases[] = {{"UID STORE", "NO [LIMIT] Too many commands", "delete", "b c", "w."},
               {"UID MOVE", "NO System busy, try again later", "Work", "c", "b w."},
               {"UID MOVE", "NO [OVERQUOTA] Full", "Work", "", "b c w."}};
  Start("abc", relay_.port());
  const char* subject[] = {"a", "b", "c"};
  for (int i = 0; i < 3; ++i) {
    SCOPED_TRACE(cases[i].answer);
    // The server gets an unknown command in place of the real one, so nothing has been done there
    // when the client reads the prepared answer. Only a repeated attempt can bring the change
    // about.
    relay_.Arm({.command = cases[i].command, .runs_as = "UID NOSUCH", .answer = cases[i].answer});
    Change("INBOX", subject[i], cases[i].change);
    EXPECT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
    Replay();
    EXPECT_TRUE(IsReplayed());
    List("INBOX");
    List("Work");
    for (const auto& mails : {OnServer("INBOX"), Stored("INBOX")}) EXPECT_EQ(mails, cases[i].inbox);
    for (const auto& mails : {OnServer("Work"), Stored("Work")}) EXPECT_EQ(mails, cases[i].work);
  }
}

TEST_F(OddServersTest, AFolderThatWasMadeAnewIsNotTakenForTheOldOne) {
  mail::GetSessionServices().trusted_selection = 0;
  server_.Deliver(kUser, "Old", MakeMessage("o"));
  Start("");
  SyncFolderList();
  List("Old");
  const std::string remote_id = client_->ReadStoredMails(account_, "Old").at(0)->RemoteId;
  RunElsewhere({"DELETE Old", "CREATE Old"});
  server_.Deliver(kUser, "Old", MakeMessage("new"));  // under the same UID
  Change("Old", "o", "delete");
  EXPECT_TRUE(IsReplayed());
  List("Old");
  EXPECT_EQ(OnServer("Old"), "new");
  EXPECT_EQ(Stored("Old"), "new");
  // The new mail has the very id that "o" had. This makes sure that the test did set its trap:
  // going by the id alone, the deletion of "o" would have hit "new".
  EXPECT_EQ(client_->ReadStoredMails(account_, "Old").at(0)->RemoteId, remote_id);
}

TEST_F(OddServersTest, ABackupOfAFolderThatOthersDeletedStaysHereOnly) {
  server_.Deliver(kUser, "Old", MakeMessage("o"));
  Start("a");
  SyncFolderList();
  List("Old");
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.MailBackupType = 1; });
  RunElsewhere({"DELETE Old"});
  Downlink("INBOX");
  // The second round must leave things as they are, neither dropping the stored mail nor making
  // the folder on the server again.
  Downlink("INBOX");
  EXPECT_EQ(Stored("Old"), "o");
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").SyncState, entity::kNotOnServer);
  RunElsewhere({"CREATE Old"});  // it does not exist
}

// The mail that has the id of "c" now: the one is as long as "c".
class SetBackTest : public OddServersTest, public testing::WithParamInterface<std::string> {
 protected:
  void StartAndSetBack() {
    Start("abc");
    SetServerBack(GetParam());
  }
  const std::string expected_ = "a b " + GetParam();
};
INSTANTIATE_TEST_SUITE_P(All, SetBackTest, testing::Values("d", "different"));

TEST_P(SetBackTest, NoMailIsLostByOurIds) {
  StartAndSetBack();
  // The change holds the id that "c" had and that now belongs to the other mail. Deleting by it
  // would lose that mail, whether or not it has the same length.
  Change("INBOX", "c", "delete");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), expected_);
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), expected_);
}

TEST_P(SetBackTest, NoOtherMailIsMoved) {
  StartAndSetBack();
  Change("INBOX", "c", "Work");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), expected_);
  // "c" no longer exists on the server, and the other mail must not be moved in its stead.
  EXPECT_EQ(OnServer("Work"), "w.");
}

TEST_P(SetBackTest, TheOtherMailComesInWhenItsPlaceIsLookedAt) {
  StartAndSetBack();
  const auto synced = client_->Expect<DoneCallback>();
  SyncMailsStatus(cache::GetMailboxById(account_, "INBOX"), client_->ReadStoredMails(account_, "INBOX"), 2, synced);
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  // The other mail may come in after the callback, hence the waiting. Only the end of the text
  // counts, so it is left open whether "c" is still stored.
  EXPECT_TRUE(test::RunUntil([this] { return Stored("INBOX").ends_with(" " + GetParam()); })) << Stored("INBOX");
}

TEST_F(OddServersTest, NoMessageLeavesItsPlaceThatCannotBeCompared) {
  Start("abcd");
  server_.Stop();
  Change("INBOX", "a", "delete");
  Change("INBOX", "b", "delete");
  Change("INBOX", "c", "Work");
  Replay();
  // A second connection to the client's database. With the table renamed, the client cannot read
  // what it knows of these mails, so it cannot tell whether the ids still mean the same messages,
  // and nothing may leave INBOX.
  storage::Connection2 disk;
  ASSERT_TRUE(disk.Open(platform::JoinPath(cache::GetAccountMeta(account_)->data_path, "mail.db")) &&
              disk.Execute("ALTER TABLE MailMeta RENAME TO Away"));
  server_.Start();
  Replay();
  EXPECT_EQ(OnServer("INBOX"), "a b c d");
  // Of the three changed mails only "a" still has a row to compare with, so only "a" is deleted.
  // The changes of "b" and "c" must end as well, but their messages stay in INBOX.
  ASSERT_TRUE(disk.Execute("ALTER TABLE Away RENAME TO MailMeta; DELETE FROM MailMeta WHERE Subject IN ('b', 'c')"));
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX") + ", " + OnServer("Work"), "b c d, w.");
}

TEST_F(OddServersTest, AnIdThatOnlyABackgroundListingHasBroughtIsKept) {
  Start("a");
  auto sent = std::make_shared<entity::MailMeta>();
  sent->Mailbox = "Work";
  sent->RemoteId = entity::kIdOnItsWay;
  sent->Subject = "s";
  sent->SentId = "1";
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas({sent}); }));
  Change("Work", "s", "star");
  server_.Deliver(kUser, "Work", "X-CUSTOM-QUOR-VANE-SENT-ID: 1\r\n" + MakeMessage("s"));
  auto queue = std::make_unique<ListAllImapMailsTaskQueue>(entity::Mailboxes{cache::GetMailboxById(account_, "Work")},
                                                           [](const shared::ErrorPtr&) {});
  queue->Run();
  // Another folder appears, and the listing is replaced while its page is stored.
  EXPECT_TRUE(test::Becomes([&] { return CountBoundMails("Work"); }, 2));
  queue.reset();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "s* w.");
}

}  // namespace
}  // namespace qx
