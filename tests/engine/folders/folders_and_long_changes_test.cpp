/*
 * Lets folders be renamed, deleted and created while changes of many mails are still on their way,
 * and checks that no mail gets lost or ends in the wrong folder. There are two brakes:
 * HoldUpChanges blocks the long changes that run in parts, and HoldUpQueue blocks the queue to the
 * server by an answer that the relay holds back. A test sets a brake, begins operations in the
 * order that matters, gives a wrong one time to do harm with LetOthersRun, releases the brake and
 * then waits for the callbacks.
 */
#include <atomic>

#include "engine/folders/folder_service.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/long_change.h"
#include "engine/uplink/sync_mail.h"
#include "model/cache/accounts.h"
#include "platform/files/path.h"
#include "storage/base/connection.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"

namespace qx {
namespace {

// What the user does to very many mails takes a while, and he goes on with their folders meanwhile.
class FoldersAndLongChangesTest : public UplinkFixture {
 protected:
  // Both brakes are released before the client goes, or its shutdown could meet work that never
  // ends; the client in turn goes before the relay.
  ~FoldersAndLongChangesTest() override {
    *held_up_ = false;
    relay_.Repair();
    client_.reset();
  }
  void StartWithOldFolder(const std::string& subjects) {
    server_.Deliver(kUser, "Old", MakeMessage("o"));
    Start(subjects, relay_.port());
    List("Old");
    AwaitTexts({"Old"});
  }

  // A long job elsewhere: what comes later waits until it ends.
  void HoldUpChanges() {
    *held_up_ = true;
    // While the flag is set, each call gives one more step that does nothing, and a null ends the
    // job. The lambda shares ownership of the flag, so it may still be called after the test
    // object is gone.
    const auto read = [held_up = held_up_] { return *held_up ? ChangesInParts::Step([] {}) : nullptr; };
    ChangesInParts::GetInstance()->RunStored(read, account_, {"Elsewhere"});
  }
  // Until the relay is repaired, no other change comes to the server.
  void HoldUpQueue() {
    relay_.Arm({.command = "UID STORE", .late = true});
    // This star is the command that gets stuck. It does arrive after Repair, which is why w reads
    // "w*." in the tests that use this.
    Change("Work", "w", "star");
    ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  }
  void LetChangesGoOn() { *held_up_ = false; }
  void MoveMany(const std::string& mailbox, const std::string& target) {
    std::vector<int64_t> mails;
    // The ids are read now and kept in the lambda, so the change means the mails that were in the
    // folder when it was begun.
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, mailbox)) mails.push_back(mail->LocalId);
    LongChange(account_, entity::kMoveMail, target, [mails] { return mails; }, {mailbox}).Run();
  }
  // Many answers of the server later: whoever does not wait for the changes has done his harm.
  void LetOthersRun() {
    for (int i = 0; i < 5; ++i) OnServer("INBOX");
  }

  using Operation = void (*)(int64_t, const FolderOperationInfo&, int, FolderOperationCallback);
  auto Begin(Operation operation, const FolderOperationInfo& folder) {
    const auto done = client_->Expect<FolderOperationCallback>();
    operation(account_, folder, 2, done);
    return done;
  }
  void Run(Operation operation, const FolderOperationInfo& folder) {
    const auto done = Begin(operation, folder);
    // Waits for success. Unlike Begin, it must not be used for an operation that the brakes hold
    // up, as nobody would release them.
    EXPECT_FALSE(std::get<1>(done.Wait())) << shared::ToText(std::get<1>(done.Wait()));
  }
  // Leaves out the argument that the other operations do not have, so that Begin and Run can take
  // it as an Operation.
  static void Create(int64_t account, const FolderOperationInfo& folder, int priority, FolderOperationCallback done) {
    CreateFolder(account, {}, folder, priority, std::move(done));
  }
  void ExpectOnBothSides(const std::string& mailbox, const std::string& mails) {
    List(mailbox);
    EXPECT_EQ(Stored(mailbox), mails) << mailbox;
    EXPECT_EQ(OnServer(mailbox), mails) << mailbox;
  }

  test::IMAPRelay relay_{server_.imap_port()};
  const std::shared_ptr<std::atomic<bool>> held_up_ = std::make_shared<std::atomic<bool>>(false);
};

TEST_F(FoldersAndLongChangesTest, AFolderIsDeletedAfterItsMailsHaveLeft) {
  StartWithOldFolder("");
  HoldUpChanges();
  MoveMany("Old", "Work");
  // The move of o has not begun on the server. Deleting Old now would destroy o there, so the
  // deletion has to wait.
  const auto deleted = Begin(DeleteFolder, {.mailbox_id = "Old"});
  LetOthersRun();
  LetChangesGoOn();
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
  EXPECT_EQ(cache::GetMailboxById(account_, "Old").Id, "");
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Work", "o w.");
}

TEST_F(FoldersAndLongChangesTest, AlsoWhenAFullDiskCannotNoteThem) {
  StartWithOldFolder("");
  storage::Connection2 disk;
  ASSERT_TRUE(disk.Open(platform::JoinPath(cache::GetAccountMeta(account_)->data_path, "mail.db")) &&
              disk.Execute("CREATE TRIGGER Full BEFORE INSERT ON PendingChange BEGIN SELECT RAISE(ABORT,'full'); END"));
  MoveMany("Old", "Work");
  Run(DeleteFolder, {.mailbox_id = "Old"});
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Work", "o w.");
}

TEST_F(FoldersAndLongChangesTest, AlsoWhenTheyBeginToLeaveWhileTheDeletionWaits) {
  StartWithOldFolder("");
  HoldUpQueue();
  const auto deleted = Begin(DeleteFolder, {.mailbox_id = "Old"});
  // A round trip through the database, so that the deletion has begun and waits for the queue
  // before the move starts.
  client_->OnDb([] { return true; });
  HoldUpChanges();
  // The deletion looked for long changes before this one existed, and has to look again once the
  // queue is free.
  MoveMany("Old", "Work");
  relay_.Repair();
  LetOthersRun();
  LetChangesGoOn();
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Work", "o w*.");
}

TEST_F(FoldersAndLongChangesTest, MailsComeWhileADeletionWaits) {
  StartWithOldFolder("");
  HoldUpQueue();
  const auto deleted = Begin(DeleteFolder, {.mailbox_id = "Old"});
  const auto synced = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, synced);
  EXPECT_FALSE(std::get<2>(synced.Wait()));  // a listing begins with the folders
  // The sync came through while the deletion was still waiting, so new mails are not held up by
  // it.
  EXPECT_FALSE(deleted.came());
  relay_.Repair();
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
}

TEST_F(FoldersAndLongChangesTest, AFolderDoesNotWaitForMailsOfOthers) {
  server_.Deliver(kUser, "Up/Down", MakeMessage("d"));  // the server need not be asked how it joins names
  StartWithOldFolder("a");
  HoldUpQueue();
  Change("INBOX", "a", "Work");
  size_t left = 0;
  const auto renamed = client_->Expect<FolderOperationCallback>();
  RenameFolder(account_, {.mailbox_id = "Old", .display_name = "New"}, 2,
               [&, done = FolderOperationCallback(renamed)](const auto& folder, const auto& error) {
                 // Counted at the moment the rename is done. The star of w had to finish, but the
                 // move of a does not touch Old and is still queued, hence 1; a rename that waited
                 // for everything would leave 0.
                 left = CountQueued();
                 done(folder, error);
               });
  LetOthersRun();
  relay_.Repair();
  EXPECT_FALSE(std::get<1>(renamed.Wait()));
  EXPECT_EQ(left, 1);
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Work", "a w*.");
}

// The user sees nothing happen, and goes on.
TEST_F(FoldersAndLongChangesTest, WhatIsDoneToAFolderWaitsForWhatWasBegunBefore) {
  server_.Deliver(kUser, "Up/Down", MakeMessage("d"));
  server_.Deliver(kUser, "Up/Gone", MakeMessage("g"));
  StartWithOldFolder("");
  HoldUpQueue();
  const auto renamed = Begin(RenameFolder, {.mailbox_id = "Up", .display_name = "New"});
  // Still uses the old path, though the rename of Up was begun before. When its turn comes,
  // Up/Down has to be understood as New/Down.
  const auto below = Begin(RenameFolder, {.mailbox_id = "Up/Down", .display_name = "Deep"});
  const auto deleted = Begin(DeleteFolder, {.mailbox_id = "Up/Gone"});
  // The folder is gone when the second deletion gets its turn, and that counts as success.
  const auto again = Begin(DeleteFolder, {.mailbox_id = "Up/Gone"});
  LetOthersRun();
  relay_.Repair();
  for (const auto& done : {renamed, below, deleted, again}) {
    EXPECT_FALSE(std::get<1>(done.Wait())) << shared::ToText(std::get<1>(done.Wait()));
  }
  const auto synced = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, synced);
  synced.Wait();
  std::set<std::string> folders;
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_)) folders.insert(mailbox.Id);
  EXPECT_TRUE(folders.contains("New/Deep"));
  EXPECT_FALSE(folders.contains("New/Gone"));
  EXPECT_FALSE(folders.contains("Up/Gone"));
  ExpectOnBothSides("New/Deep", "d");
}

TEST_F(FoldersAndLongChangesTest, MailsThatLeaveWhileTheServerDeletesStayHere) {
  StartWithOldFolder("");
  // Now it is the server's deletion itself that is slow, and o is moved away locally in the
  // meantime.
  relay_.Arm({.command = "DELETE", .late = true});
  const auto deleted = Begin(DeleteFolder, {.mailbox_id = "Old"});
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  HoldUpChanges();
  MoveMany("Old", "Work");
  relay_.Repair();
  LetOthersRun();
  LetChangesGoOn();
  EXPECT_FALSE(std::get<1>(deleted.Wait()));
  EXPECT_TRUE(IsReplayed());
  List("Work");
  // Only the store is checked, since the server may have deleted o together with Old.
  EXPECT_EQ(Stored("Work"), "o w.");
}

// The user means the folder that had the name when he began.
TEST_F(FoldersAndLongChangesTest, ANewFolderGetsNothingThatWasMeantForTheOneBeforeIt) {
  StartWithOldFolder("ab");
  HoldUpChanges();
  MoveMany("INBOX", "Old");
  // The rename does not wait for the long change, which has to follow Old to its new name.
  Run(RenameFolder, {.mailbox_id = "Old", .display_name = "New"});
  // A new Old must not appear while a and b are still on their way to that name, or they would end
  // in it.
  const auto created = Begin(Create, {.display_name = "Old"});
  LetOthersRun();
  LetChangesGoOn();
  EXPECT_FALSE(std::get<1>(created.Wait()));
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("New", "a b o");
  ExpectOnBothSides("Old", "");

  HoldUpChanges();
  MoveMany("Work", "New");
  Run(RenameFolder, {.mailbox_id = "New", .display_name = "Newest"});
  // The same for a rename that takes over a name: w is still on its way to what was New and is now
  // Newest.
  const auto renamed = Begin(RenameFolder, {.mailbox_id = "Old", .display_name = "New"});
  LetOthersRun();
  LetChangesGoOn();
  EXPECT_FALSE(std::get<1>(renamed.Wait()));
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Newest", "a b o w.");
  ExpectOnBothSides("New", "");
}

TEST_F(FoldersAndLongChangesTest, AFolderIsFoundByItsFirstNameWhenAnotherHasItsSecond) {
  StartWithOldFolder("a");
  Run(RenameFolder, {.mailbox_id = "Old", .display_name = "New"});
  Run(RenameFolder, {.mailbox_id = "New", .display_name = "Newest"});
  Run(Create, {.display_name = "New"});
  // Old became New and then Newest. The new folder New must not stop this chain halfway, so a goes
  // to Newest.
  Change("INBOX", "a", "Old");  // by a list that still shows it so
  EXPECT_TRUE(IsReplayed());
  ExpectOnBothSides("Newest", "a o");
  ExpectOnBothSides("New", "");
}

}  // namespace
}  // namespace qx
