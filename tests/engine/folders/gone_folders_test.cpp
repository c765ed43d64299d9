/*
 * Plays through what becomes of mails and waiting changes when their folder is renamed, deleted or
 * rebuilt meanwhile. The client talks to the server through a relay that can hold up a command or
 * lose its answer, so that a test can place further changes in exactly that gap. Other devices are
 * played by operations that do not pass through the client's queue of changes. A test then repairs
 * the relay or restarts a side, lets the queue replay and compares the mails stored here, often
 * also those on the server. Mails are told apart by short subjects, and a star shows as an
 * asterisk.
 */
#include <map>

#include "engine/arrival/unwanted_folders.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "engine/sending/mail_send_service.h"
#include "engine/uplink/long_change.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "platform/sql/connection.h"
#include "storage/app/main_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sent_mail.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Folders are renamed or rebuilt while changes of their mails wait.
class GoneFoldersTest : public UplinkFixture {
 protected:
  ~GoneFoldersTest() override {
    // client_ belongs to the base class and would outlive relay_, which is a member here, so it is
    // ended by hand while the relay still exists.
    relay_.Repair();
    client_.reset();
  }
  // Old is on the server before the client starts, and the folder list has to be read before its
  // mails can be listed.
  void StartWithOldFolder(const std::string& subjects) {
    server_.Deliver(kUser, "Old", MakeMessage("o"));
    Start(subjects, relay_.port());
    SyncFolderList();
    List("Old");
    AwaitTexts({"Old"});
  }
  // Until the relay is repaired, what the user does next waits behind a star.
  void HoldUpQueue() {
    // The star on "w" is the change that gets stuck, so a test that calls this finds "w*." in Work
    // later. A failing assertion leaves only this helper, not the test.
    relay_.Arm({.command = "UID STORE", .late = true});
    Change("Work", "w", "star");
    ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  }

  // As another client does it.
  template <class Operation>
  void RunElsewhere(const std::function<void(Operation&)>& describe) {
    // Goes straight to the operation manager, so it is not recorded as a change of this client.
    // This template hides the inherited function of the same name, which takes IMAP commands.
    const auto operation = std::make_shared<Operation>(CreateReceivingSessionInfo(account_), 3);
    describe(*operation);
    const auto done = client_->Expect<typename Operation::Callback>();
    operation->SetCallback(done);
    mail::GetIMAPOperationManager()->Add(operation);
    EXPECT_FALSE(std::get<0>(done.Wait()));
  }
  void RenameElsewhere(const std::string& from, const std::string& to) {
    RunElsewhere<mail::IMAPFolderOperation>([&](auto& operation) {
      operation.SetOperationKind(mail::FolderKind::Rename);
      operation.SetFolders({from, to});
    });
  }
  void DeleteElsewhere(const std::string& folder) {
    RunElsewhere<mail::IMAPFolderOperation>([&](auto& operation) {
      operation.SetOperationKind(mail::FolderKind::Delete);
      operation.SetFolders({folder});
    });
  }
  // The uid is the server's number, not a LocalId: after Start("ab") mail "a" has 1 and "b" has 2.
  void MoveElsewhere(const std::string& from, uint32_t uid, const std::string& to) {
    RunElsewhere<mail::IMAPMessagesOperation>([&](auto& operation) {
      operation.SetFolder(from);
      operation.SetOperationKind(mail::MessagesKind::Move);
      operation.SetIndexes(shared::IndexSet::CreateWithIndex(uid));
      operation.SetDestination(to);
    });
  }

  void SyncFolderList() {
    const auto synced = client_->Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    synced.Wait();
  }
  void ExpectOnBothSides(const std::map<std::string, std::string>& folders) {
    // Two passes, because a move touches two folders: comparing right after the first downlink
    // could catch a mail that has left one and not reached the other.
    for (const auto& [folder, mails] : folders) {
      const auto done = client_->Expect<DoneCallback>();
      FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, folder), 2,
                                                                          {.done = done});
      done.Wait();
    }
    EXPECT_TRUE(IsReplayed());
    for (const auto& [folder, mails] : folders) {
      List(folder);
      EXPECT_EQ(OnServer(folder), mails) << folder;
      EXPECT_EQ(Stored(folder), mails) << folder;
    }
  }

  test::IMAPRelay relay_{server_.imap_port()};
};

TEST_F(GoneFoldersTest, AMailThatAnotherDeviceHasPutThereMeanwhileIsNotDeletedUnseen) {
  Start("ab", relay_.port());
  int64_t last_seen = 0;
  // Tells which callback came: "error" or "deleted" from the first, "more" from the second. The
  // empty string means that there is no answer yet.
  const auto delete_folder = [&] {
    std::string end;
    DeleteSeenFolder(
        cache::GetMailboxById(account_, "Work"), last_seen, 2,
        [&](const FolderOperationInfo&, const shared::ErrorPtr& error) { end = error ? "error" : "deleted"; },
        [&] { end = "more"; });
    EXPECT_TRUE(test::RunUntil([&] { return !end.empty(); }));
    return end;
  };
  const auto ask = [&] {
    ReadLastMail(account_, [&](int64_t id) { last_seen = id; });
    EXPECT_TRUE(test::RunUntil([&] { return last_seen != 0; }));
  };
  // The order matters: last_seen is read first, so that "a" comes to Work as something the user
  // has not seen.
  ask();
  MoveElsewhere("INBOX", 1, "Work");
  // A second connection to the client's own database file. The trigger is part of the schema in
  // that file, so it also refuses the client's inserts: "a" cannot be stored, and the folder must
  // not go while it holds a mail unknown here.
  platform::sql::Connection disk;
  ASSERT_TRUE(disk.Open(cache::GetAccountMeta(account_)->data_path + "/mail.db"));
  ASSERT_TRUE(disk.Execute("CREATE TRIGGER [full] BEFORE INSERT ON MailMeta BEGIN SELECT RAISE(ABORT,'full'); END"));
  EXPECT_EQ(delete_folder(), "error") << "it could not come";
  ASSERT_TRUE(disk.Execute("DROP TRIGGER [full]"));
  EXPECT_EQ(delete_folder(), "more");
  EXPECT_EQ(Stored("Work"), "a w.");
  // Without the zero, ask() would return with the old id, because it waits only for a value other
  // than zero.
  last_seen = 0;
  ask();
  EXPECT_EQ(delete_folder(), "deleted") << "now he has seen it";
  EXPECT_EQ(Stored("Work"), "");
}

TEST_F(GoneFoldersTest, AMailOnItsWayToAGoneFolderIsNotTakenForTheOnlyCopy) {
  StartWithOldFolder("ab");
  HoldUpQueue();
  Change("INBOX", "a", "Old");
  Change("INBOX", "b", "Old");
  DeleteElsewhere("Old");
  MoveElsewhere("INBOX", 1, "Trash");
  // The server has lost Old, and "o" with it, but "a" and "b" still wait to be moved there, so the
  // folder stays here with just these two.
  SyncFolderList();
  EXPECT_EQ(Stored("Old"), "a b");
  relay_.Repair();
  // "b" had its only copy in INBOX, so Old comes back to the server for it. "a" is in Trash
  // already, and no second copy may appear in Old.
  ExpectOnBothSides({{"INBOX", ""}, {"Old", "b"}, {"Trash", "a"}});
}

// A client that has ended on the way goes on after its start, and another one has deleted the folder.
TEST_F(GoneFoldersTest, AFolderStaysForMailsThatAreStillToCome) {
  StartWithOldFolder("ab");
  // No order of the stored mails is relied on: whichever comes first is moved, and its subject is
  // kept for the comparisons below.
  const int64_t a = client_->ReadStoredMails(account_, "INBOX").front()->LocalId;
  const std::string moved = client_->ReadStoredMails(account_, "INBOX").front()->Subject;
  // Written straight into the long changes, as a client leaves it that ended before it moved the
  // mail. Once "o" is gone, only this entry speaks for keeping Old.
  client_->OnDb([&] { return storage::GetSyncProvider(account_)->long_changes()->Add(entity::kMoveMail, "Old", {a}); });
  DeleteElsewhere("Old");
  SyncFolderList();
  LongChange::GoOn(account_);
  ASSERT_TRUE(test::Becomes([&] { return Stored("Old"); }, moved));
  // Another look at the server's folder list must not remove Old either, now that it holds a mail.
  // SyncLocalFolders then makes it on the server.
  SyncFolderList();
  const auto made = client_->Expect<SyncLocalFoldersCallback>();
  SyncLocalFolders(account_, 2, made);
  made.Wait();
  ExpectOnBothSides({{"INBOX", moved == "a" ? "b" : "a"}, {"Old", moved}});
}

TEST_F(GoneFoldersTest, WhatIsTakenOutOfAFolderOrPutThereWhileItIsDeletedStaysHere) {
  StartWithOldFolder("a");
  relay_.Arm({.command = "DELETE", .late = true});
  const auto deleted = client_->Expect<FolderOperationCallback>();
  DeleteFolder(account_, {.mailbox_id = "Old"}, 2, deleted);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  // Kept to prove later that "a" came back as the same stored mail and was not fetched as a new
  // one.
  const int64_t coming = client_->ReadStoredMails(account_, "INBOX").at(0)->LocalId;
  Change("Old", "o", "Work");
  Change("INBOX", "a", "Old");
  relay_.Repair();
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX"), "a");
  EXPECT_EQ(client_->ReadStoredMails(account_, "INBOX").at(0)->LocalId, coming);
  List("Work");
  EXPECT_EQ(Stored("Work"), "o w.");
}

TEST_F(GoneFoldersTest, NoMailIsGivenBackToAFolderThatIsOnlyHere) {
  StartWithOldFolder("a");
  HoldUpQueue();
  Change("Old", "o", "Work");
  Change("INBOX", "a", "Old");
  DeleteElsewhere("Old");
  SyncFolderList();
  relay_.Repair();
  Replay();
  // The server lost "o" together with Old, so its move to Work cannot be carried out. It must not
  // be put back into Old, which exists only here at this point.
  EXPECT_EQ(Stored("Old"), "a");
  ExpectOnBothSides({{"INBOX", ""}, {"Old", "a"}, {"Work", "w*."}});
}

TEST_F(GoneFoldersTest, AnImportedMailOutlivesARefusedMoveAndItsFolder) {
  StartWithOldFolder("");
  const int64_t mail = client_->ReadStoredMails(account_, "Old").at(0)->LocalId;
  // The mark makes the difference: the move of "o" fails because its source is gone, and "o" must
  // stay in Work all the same. Only the stored side is compared, as the server has no copy left.
  client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetImported({mail}, 3); });
  DeleteElsewhere("Old");
  Change("Old", "o", "Work");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("Work"), "o w.");
}

TEST_F(GoneFoldersTest, WhatIsDoneDuringARenamingArrives) {
  server_.Deliver(kUser, "Old", MakeMessage("p"));
  StartWithOldFolder("a");
  relay_.Arm({.command = "RENAME", .late = true});
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2, renamed);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  // Read while the folder is still called Old here. It plays a mail list that is not refreshed
  // after the renaming.
  const entity::MailMetas shown = client_->ReadStoredMails(account_, "Old");
  Change("Old", "o", "star");
  Change("INBOX", "a", "Old");
  // The server has renamed the folder already, only the client has not heard of it. The star and
  // the move both name Old, which no longer exists there.
  EXPECT_EQ(OnServer("New"), "o p");  // time enough for them to be refused
  relay_.Repair();
  renamed.Wait();
  // By a list that still shows the old name.
  const entity::MailMetaPtr p = *std::ranges::find(shown, "p", &entity::MailMeta::Subject);
  // This move gives Old as its source although the renaming is finished. "p" must get from New to
  // Work nevertheless.
  SyncUplinkService().QueueStar(
      account_, 2, {storage::MakeMoveSyncInfo({account_, entity::kImap}, p->LocalId, p->RemoteId, "Old", "Work")});
  ExpectOnBothSides({{"INBOX", ""}, {"New", "a o*"}, {"Work", "p w."}});
}

// Whoever moves many mails names the folder as it was when the user began.
TEST_F(GoneFoldersTest, MailsArriveBelowAFolderThatIsRenamedOnTheirWay) {
  server_.Deliver(kUser, "Old/Sub", MakeMessage("s"));
  server_.Deliver(kUser, "Old/Sub", MakeMessage("t"));
  StartWithOldFolder("abcdef");
  List("Old/Sub");
  AwaitTexts({"Old/Sub"});
  const auto find = [&](const std::string& mailbox, const std::string& subject) {
    // Kept in a variable because std::ranges::find on a temporary container returns no usable
    // iterator.
    const entity::MailMetas mails = client_->ReadStoredMails(account_, mailbox);
    return *std::ranges::find(mails, subject, &entity::MailMeta::Subject);
  };
  const auto move_many = [&](const entity::MailMetaPtr& mail, const std::string& target) {
    LongChange(account_, entity::kMoveMail, target, [id = mail->LocalId] { return std::vector{id}; }).Run();
  };
  // Looked up before the renaming, since nothing should be stored under Old/Sub afterwards.
  const entity::MailMetaPtr s = find("Old/Sub", "s"), t = find("Old/Sub", "t");
  relay_.Arm({.command = "RENAME", .late = true});
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2, renamed);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  // While the renaming is held up, "a" and "b" enter the subfolder in two different ways and "s"
  // leaves it. Afterwards "c", "d" and "e" enter under the old name, by Change, MarkMoved and
  // LongChange, and "t" leaves. Only "f" is left alone.
  move_many(find("INBOX", "a"), "Old/Sub");
  MarkMoved({find("INBOX", "b")}, "Old/Sub");
  MarkMoved({s}, "Work");
  relay_.Repair();
  renamed.Wait();
  Change("INBOX", "c", "Old/Sub");
  MarkMoved({find("INBOX", "d")}, "Old/Sub");
  move_many(find("INBOX", "e"), "Old/Sub");
  MarkMoved({t}, "Work");
  ASSERT_TRUE(test::Becomes([&] { return Stored("New/Sub"); }, "a b c d e"));
  ExpectOnBothSides({{"INBOX", "f"}, {"New", "o"}, {"New/Sub", "a b c d e"}, {"Work", "s t w."}});
}

TEST_F(GoneFoldersTest, AFolderIsRenamedAlsoWhenTheAnswerIsLost) {
  StartWithOldFolder("a");
  // The server carries out the renaming but its answer is lost, so a repeated RENAME would find no
  // Old. Success must be reported all the same, and "a", moved without waiting for it, must land
  // in New.
  relay_.Arm({.command = "RENAME", .passes = true});
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2, renamed);
  Change("INBOX", "a", "Old");
  EXPECT_FALSE(std::get<1>(renamed.Wait()));
  ExpectOnBothSides({{"INBOX", ""}, {"New", "a o"}});
}

TEST_F(GoneFoldersTest, AFolderIsMadeAndDeletedAlsoWhenTheAnswerIsLost) {
  StartWithOldFolder("");
  relay_.Arm({.command = "CREATE", .passes = true});
  const auto created = client_->Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "New"}, 2, created);
  EXPECT_FALSE(std::get<1>(created.Wait()));
  relay_.Arm({.command = "DELETE", .passes = true});
  const auto deleted = client_->Expect<FolderOperationCallback>();
  DeleteFolder(account_, {.mailbox_id = "Old"}, 2, deleted);
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
  // Checked before the next synchronisation, so it is the deletion itself that has removed Old
  // here.
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").Id, "");
  SyncFolderList();
  // One comparison for two facts: Old contributes an empty id and New its own, which gives "" +
  // "New" = "New".
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").Id + cache::GetMailboxById(account_, "New").Id, "New");
}

TEST_F(GoneFoldersTest, AlsoWhenTheServerCannotBeAskedForAMoment) {
  StartWithOldFolder("a");
  relay_.Arm({.command = "RENAME"});
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2, renamed);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  // In this time neither success nor an error may come, because the client cannot know the outcome
  // while the server cannot be asked. A much longer wait would run into the giving up that the
  // next test is about.
  EXPECT_FALSE(test::RunUntil([&] { return renamed.came(); }, 1000));
  relay_.Repair();
  EXPECT_FALSE(std::get<1>(renamed.Wait()));
  Change("INBOX", "a", "Old");
  ExpectOnBothSides({{"INBOX", ""}, {"New", "a o"}});
}

TEST_F(GoneFoldersTest, WhatWaitsForAFolderOutlivesARenamingWithoutAnswer) {
  StartWithOldFolder("a");
  relay_.Arm({.command = "RENAME"});
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2, renamed);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  EXPECT_TRUE(std::get<1>(renamed.Wait()));  // after a few attempts nobody waits any more
  // The user was told of an error, yet the folder ends up as New. Changes made in between still
  // say Old and must wait instead of being dropped, so that "a" and the star on "o" arrive.
  Change("INBOX", "a", "Old");
  Change("Old", "o", "star");
  relay_.Repair();
  Replay();
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides({{"INBOX", ""}, {"New", "a o*"}});
}

// Most of very many mails that leave it have yet to do so.
TEST_F(GoneFoldersTest, AClientThatEndsWhileAFolderIsDeletedKeepsWhatLeavesIt) {
  StartWithOldFolder("");
  relay_.Arm({.command = "DELETE", .late = true});
  DeleteFolder(account_, {.mailbox_id = "Old"}, 2, {});
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  const int64_t leaving = client_->ReadStoredMails(account_, "Old").at(0)->LocalId;
  // Added as a long change, because a plain Change would already have taken "o" out of Old before
  // the client ends.
  ASSERT_TRUE(client_->OnDb(
      [&] { return storage::GetSyncProvider(account_)->long_changes()->Add(entity::kMoveMail, "Work", {leaving}); }));
  // The client ends before the relay is repaired, so it never learns how the deletion went. The
  // next one starts on the same profile and knows only what was stored there.
  client_.reset();
  relay_.Repair();
  client_ = std::make_unique<test::Client>(profile_.path());
  SyncFolderList();
  LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([&] { return Stored("Work"); }, "o w."));
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").Id, "");
  // Listed once more, since a fresh look at the server's Work must not take "o" away again.
  List("Work");
  EXPECT_EQ(Stored("Work"), "o w.");
}

TEST_F(GoneFoldersTest, AnEmptiedFolderWhoseDeletionTheClientDidNotSurviveGoesLaterUnlessMailHasCome) {
  server_.Deliver(kUser, "Wanted", MakeMessage("p"));
  StartWithOldFolder("");
  List("Wanted");
  AwaitTexts({"Wanted"});
  relay_.Arm({.command = "MOVE", .late = true});
  Change("Old", "o", "Work");
  Change("Wanted", "p", "Work");
  // The moves above have emptied both folders here but are stuck on the way, so neither deletion
  // is finished when the client ends.
  for (const char* const folder : {"Old", "Wanted"}) DeleteFolder(account_, {.mailbox_id = folder}, 2, {});
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  client_.reset();
  relay_.Repair();
  // Arrives while no client is running. It is what sets the two folders apart: Old may go, Wanted
  // must stay and keep "new".
  server_.Deliver(kUser, "Wanted", MakeMessage("new"));
  client_ = std::make_unique<test::Client>(profile_.path());
  SyncFolderList();
  DeleteUnwantedFolders(account_);
  EXPECT_TRUE(test::RunUntil([this] { return cache::GetMailboxById(account_, "Old").Id.empty(); }));
  // Had Old vanished only here, this synchronisation would bring it back.
  SyncFolderList();
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").Id, "") << "it is on the server";
  ExpectOnBothSides({{"Work", "o p w."}, {"Wanted", "new"}});
}

TEST_F(GoneFoldersTest, MovesOutOfAFolderThatWasRebuiltWithoutTheirMails) {
  StartWithOldFolder("abcd");
  MoveElsewhere("INBOX", 1, "Trash");
  MoveElsewhere("INBOX", 2, "Trash");
  MoveElsewhere("INBOX", 3, "Work");
  server_.Stop();
  // Nothing reaches the server now. There, "a" and "b" lie in Trash and "c" in Work already, so
  // only the move of "d" has something left to do. The rebuilding then makes the ids in the
  // waiting changes worthless.
  for (const char* const subject : {"a", "b", "c", "d"}) Change("INBOX", subject, "Work");
  Change("Work", "b", "Old");
  Change("Work", "c", "star");
  Replay();
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  // "b" stays in Trash, since neither step of its way to Old applies any more. The star on "c"
  // does reach the copy that another device moved to Work.
  ExpectOnBothSides({{"INBOX", ""}, {"Old", "o"}, {"Trash", "a b"}, {"Work", "c* d w."}});
}

// As a rebuilding leaves a change that was on its way just then, and a renaming the rest of a chain of moves.
TEST_F(GoneFoldersTest, NoChangeWaitsForEverForItsMail) {
  StartWithOldFolder("abc");
  MoveElsewhere("INBOX", 1, "Trash");
  server_.Stop();
  Change("INBOX", "a", "delete");
  Change("INBOX", "b", "Work");
  Change("Work", "b", "Old");
  Change("INBOX", "c", "Work");
  Replay();
  ASSERT_TRUE(client_->OnDb([this] {
    // Four changes wait: the deletion of "a", the moves of "b" to Work and on to Old, and the move
    // of "c". The size check guards the index below. Afterwards the changes in INBOX know no id,
    // and the first move of "b" names a folder that does not exist.
    storage::SyncProvider* const queue = storage::GetSyncProvider(account_);
    std::vector<entity::SyncInfo> changes;
    if (!queue->ForgetRemoteIds("INBOX") || !queue->ReadAll(&changes) || changes.size() != 4) return false;
    changes[1].Mailbox = "Gone";
    return queue->UpdatePlace(changes[1]);
  }));
  Restart();
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  // None of them blocks the queue: the deletion of "a" finds nothing in INBOX and lapses, "b"
  // stays where it was, and "c" is moved although its id was forgotten.
  ExpectOnBothSides({{"INBOX", "b"}, {"Old", "o"}, {"Trash", "a"}, {"Work", "c w."}});
}

TEST_F(GoneFoldersTest, AChangeWaitsForASentMailThatTheServerHasYetToGet) {
  StartWithOldFolder("");
  auto sent = std::make_shared<entity::MailMeta>();
  sent->Mailbox = "Work";
  // The mail has no message on the server yet. The copy delivered below carries the same SentId in
  // its header, which is how the two are recognised as one.
  sent->RemoteId = "-1";
  sent->Subject = "s";
  sent->SentId = "1";
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas({sent}); }));
  Change("Work", "s", "star");
  Replay();
  // Work is listed while the server has no such message. Neither the mail nor its star may be
  // given up for that.
  List("Work");
  Replay();
  server_.Deliver(kUser, "Work", "X-CUSTOM-QUOR-VANE-SENT-ID: 1\r\n" + MakeMessage("s"));
  List("Work");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "s* w.");
}

TEST_F(GoneFoldersTest, ADraftThatTheServerRefusedOutlivesItsMove) {
  server_.Deliver(kUser, "Drafts", MakeMessage("x"));
  StartWithOldFolder("");
  const auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_id = account_;
  mail->meta->account_kind = entity::kImap;
  mail->meta->Subject = "d";
  mail->meta->Froms.mail = kUser;
  mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
  // The relay has the APPEND run under the mailbox name "&", which the server refuses, and holds
  // it up until the draft has been moved on.
  relay_.Arm({.command = "APPEND \"Drafts\"", .runs_as = "APPEND \"&\"", .late = true});
  SaveDraft(false, mail, {}, client_->Expect<WriteMailCallback>());
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  Change("Drafts", "d", "Work");
  relay_.Repair();
  EXPECT_TRUE(IsReplayed());
  const auto bound = client_->Expect<DoneCallback>();
  // Work is bound anew to the messages on the server. "d" has none there and must stay here
  // nevertheless.
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(cache::GetMailboxById(account_, "Work"), 2, bound);
  bound.Wait();
  EXPECT_EQ(OnServer("Work"), "w.");
  EXPECT_EQ(Stored("Work"), "d. w.");
}

TEST_F(GoneFoldersTest, AMailThatWasSentLongAgoHoldsUpNothing) {
  server_.Deliver(kUser, "INBOX", "X-CUSTOM-QUOR-VANE-SENT-ID: 1\r\n" + MakeMessage("s"));
  StartWithOldFolder("a");
  server_.Stop();
  Change("INBOX", "s", "delete");
  Change("INBOX", "a", "star");
  Replay();
  // The stored mails and the waiting changes both forget. If only one side did, the ids could
  // still be had from the other.
  ASSERT_TRUE(client_->OnDb([this] {
    return storage::GetMailMetaProvider(account_)->ForgetRemoteIds("INBOX") &&
           storage::GetSyncProvider(account_)->ForgetRemoteIds("INBOX");
  }));
  Restart();
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  // "s" is really deleted, and "a" gets its star although that change was queued behind.
  EXPECT_EQ(OnServer("INBOX"), "a*");
}

TEST_F(GoneFoldersTest, AStarDoesNotKeepASentMailFromBeingUploaded) {
  server_.Deliver(kUser, "Sent", MakeMessage("x"));
  StartWithOldFolder("");
  auto sent = std::make_shared<entity::MailMeta>();
  sent->Mailbox = "Sent";
  sent->RemoteId = "-1";
  sent->Subject = "s";
  sent->SentId = "1";
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas({sent}); }));
  // Puts a change into the queue for a mail that is not uploaded yet. It must still count as
  // unsaved, or its upload would be left out.
  Change("Sent", "s", "star");
  EXPECT_EQ(client_->OnDb([&] { return storage::FindUnsavedSentMails(storage::GetAccountStorage(account_)).size(); }),
            1u);
}

}  // namespace
}  // namespace qx
