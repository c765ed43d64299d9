/*
 * Creates, renames and deletes folders and checks that the server, the store and the cache agree
 * afterwards. The helpers start an operation, wait for its callback and return the id that the
 * folder then has, or an empty string on failure. IMAP folders have their path as id, so a rename
 * changes the ids of the folder and of those below it, and queued changes of mails and mail rules
 * have to follow. Other tests cover folders that exist only locally, POP3 accounts, another
 * separator and servers that refuse a deletion.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "engine/accounts/account_life_span.h"
#include "engine/arrival/unwanted_folders.h"
#include "engine/folders/folder_service.h"
#include "engine/folders/mailbox_util.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/protocol/imap/scripted_imap.h"

namespace qx {
namespace {

class FolderOperationFlowTest : public UplinkFixture {
 protected:
  using Operation = void (*)(int64_t, const FolderOperationInfo&, int, FolderOperationCallback);

  // The id that the folder has then; "": failed.
  std::string Run(Operation operation, const FolderOperationInfo& folder) {
    // RenameFolder, DeleteFolder and RunFolderOperation share this signature; CreateFolder takes
    // one more argument and has a helper of its own.
    const auto done = client_->Expect<FolderOperationCallback>();
    operation(account_, folder, 2, done);
    const auto& [result, error] = done.Wait();
    return error ? "" : result.mailbox_id;
  }
  std::string Create(const std::string& parent, const std::string& name) {
    const auto done = client_->Expect<FolderOperationCallback>();
    CreateFolder(account_, {}, {.parent_id = parent, .display_name = name}, 2, done);
    const auto& [result, error] = done.Wait();
    return error ? "" : result.mailbox_id;
  }
  // "A", "A/B" and "C".
  void AddLocalFolders() {
    // The parent comes before its child. These go straight into the store, as if they had been
    // made here and never uploaded.
    for (const std::string id : {"A", "A/B", "C"}) {
      EXPECT_TRUE(client_->OnDb([&] {
        return storage::GetMailboxProvider(account_)->InsertMailbox({.Id = id,
                                                                     .Parent = id == "A/B" ? "A" : "",
                                                                     .DisplayName = id,
                                                                     .Type = entity::kUserFolder,
                                                                     .SyncState = entity::kNotOnServer});
      }));
    }
    UpdateCache();
  }
  // Folders written directly to the store are unknown to the cache, from which the operations and
  // checks read, until this copies them over.
  void UpdateCache() {
    const auto read = client_->Expect<std::function<void(const entity::Mailboxes&)>>();
    storage::MailboxUtil::GetMailboxs(account_, read);
    cache::UpdateMailboxes(account_, std::get<0>(read.Wait()));
  }
  // The folders of the user, as the server has them; the store and the cache have the same.
  std::string Folders() {
    // Asks the server itself with an operation of its own, so the result does not depend on what
    // the client believes.
    auto operation = std::make_shared<mail::IMAPFetchFoldersOperation>(CreateReceivingSessionInfo(account_), 3);
    const auto listed = client_->Expect<mail::IMAPFetchFoldersOperation::Callback>();
    operation->SetCallback(listed);
    mail::GetIMAPOperationManager()->Add(operation);
    std::set<std::string> on_server, stored;
    for (const mail::IMAPFolder& folder : std::get<1>(listed.Wait())) {
      // Folders that each account has are left out. The last one is the drafts folder in the
      // encoding that IMAP uses for names.
      constexpr std::string_view kOthers[] = {"INBOX", "Sent", "Trash", "&g0l6P3ux-"};  // 草稿箱
      if (std::ranges::count(kOthers, folder.path) == 0) on_server.insert(folder.path);
    }
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_)) {
      if (mailbox.Type == 20) stored.insert(mailbox.Id);
    }
    EXPECT_EQ(stored, on_server);
    std::string all;
    // The set is sorted, so the expected strings list the folders in byte order, a parent before
    // its children.
    for (const std::string& path : on_server) all += (all.empty() ? "" : " ") + path;
    return all;
  }
};

TEST_F(FolderOperationFlowTest, FoldersAreTheSameHereAndOnTheServer) {
  Start("ab");
  EXPECT_EQ(Create("", "Archiv"), "Archiv");
  // IMAP writes names in modified UTF-7: Ü is 00DC, its bits in groups of six are 0, 13 and 48,
  // and these are the letters A, N and w between & and -.
  EXPECT_EQ(Create("Archiv", "Übersicht"), "Archiv/&ANw-bersicht");
  // Refused are a name with the separator in it, an empty one, one that exists, and "inbox", since
  // INBOX is the same in any case.
  EXPECT_EQ(Create("", "a/b"), "");
  EXPECT_EQ(Create("", ""), "");
  EXPECT_EQ(Create("", "Work"), "");
  EXPECT_EQ(Create("", "inbox"), "");
  EXPECT_EQ(Folders(), "Archiv Archiv/&ANw-bersicht Work");

  // Changes of mails that were made under the old name arrive.
  Change("INBOX", "a", "Archiv/&ANw-bersicht");
  Change("Work", "w", "star");
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Archiv", .display_name = "Old"}), "Old");
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Work", .display_name = "Workshop"}), "Workshop");
  // The name is taken, so the rename fails and Old stays as it is.
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Old", .display_name = "Workshop"}), "");
  EXPECT_EQ(Folders(), "Old Old/&ANw-bersicht Workshop");
  EXPECT_EQ(cache::GetMailboxById(account_, "Old/&ANw-bersicht").Parent, "Old");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("Old/&ANw-bersicht"), "a");
  EXPECT_EQ(OnServer("Old/&ANw-bersicht"), "a");
  EXPECT_EQ(Stored("Workshop"), "w*.");
  EXPECT_EQ(OnServer("Workshop"), "w*.");

  // What was moved out of the folder outlives it.
  Change("Workshop", "w", "INBOX");
  EXPECT_EQ(Run(DeleteFolder, {.mailbox_id = "Workshop"}), "Workshop");
  EXPECT_EQ(Folders(), "Old Old/&ANw-bersicht");
  EXPECT_EQ(Stored("INBOX"), "b w*.");
  EXPECT_EQ(OnServer("INBOX"), "b w*.");
}

TEST_F(FolderOperationFlowTest, ALocalFolderComesToTheServerWithThoseAboveIt) {
  Start("");
  AddLocalFolders();
  // A does not exist on the server either, so it has to be created before A/B.
  EXPECT_EQ(Run(RunFolderOperation, {.mailbox_id = "A/B", .local_mailbox_id = "A/B"}), "A/B");
  const auto synced = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, synced);  // forgets what the server does not have
  synced.Wait();
  // Both have left the state that they were inserted with, while C below still has it and for that
  // reason survived the sync.
  for (const std::string id : {"A", "A/B"}) EXPECT_EQ(cache::GetMailboxById(account_, id).SyncState, 3) << id;
  EXPECT_EQ(cache::GetMailboxById(account_, "C").SyncState, 4);
  EXPECT_EQ(Run(DeleteFolder, {.mailbox_id = "A/B"}), "A/B");  // it is there
  // C was never on the server, so its deletion has to work without one.
  server_.Kill();
  EXPECT_EQ(Run(DeleteFolder, {.mailbox_id = "C"}), "C");
  EXPECT_EQ(cache::GetMailboxById(account_, "C").Id, "");
}

TEST_F(FolderOperationFlowTest, ALocalFolderComesToTheServerUnderItsNewName) {
  Start("a");
  AddLocalFolders();
  server_.Stop();
  // Queued for a folder that the server does not have yet and that is renamed before it gets
  // there.
  Change("INBOX", "a", "A/B");
  // C exists only locally, but its name is taken all the same.
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "A", .display_name = "C"}), "");
  // Works with the server stopped, because neither A nor A/B is known to it.
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "A", .display_name = "New"}), "New");
  server_.Start();
  EXPECT_EQ(Run(RunFolderOperation, {.mailbox_id = "New/B", .local_mailbox_id = "New/B"}), "New/B");
  Replay();
  EXPECT_TRUE(IsReplayed());
  // The queued move still said A/B and has followed the rename of the parent to New/B.
  EXPECT_EQ(OnServer("New/B"), "a");
  EXPECT_EQ(Stored("New/B"), "a");
}

// Some servers do not list what is only a part of other names.
TEST_F(FolderOperationFlowTest, ALocalFolderTakesThoseAlongThatTheServerHasBelowIt) {
  server_.Deliver(kUser, "Up/Down", MakeMessage("d"));
  Start("");
  List("Up/Down");
  ASSERT_TRUE(client_->OnDb(
      [&] { return storage::GetMailboxProvider(account_)->UpdateSyncState("Up", entity::kNotOnServer); }));
  UpdateCache();
  server_.Stop();
  // Up alone could be renamed locally, but Up/Down needs the server. The whole rename fails, and
  // the child keeps its id.
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Up", .display_name = "New"}), "");
  EXPECT_EQ(cache::GetMailboxById(account_, "Up/Down").Id, "Up/Down");
  server_.Start();
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Up", .display_name = "New"}), "New");
  EXPECT_EQ(Folders(), "New New/Down Work");
  EXPECT_EQ(OnServer("New/Down"), "d");
  EXPECT_EQ(Stored("New/Down"), "d");
}

TEST_F(FolderOperationFlowTest, MailRulesFollowTheirFolders) {
  Start("");
  // The same steps for IMAP, where the id is a path, and for POP3, where it is a number. Hence the
  // ids that Create returns are used from here on, and account_ is switched for the helpers.
  for (const int64_t account : {account_, client_->AddPOPAccount(server_, kUser, "secret")}) {
    account_ = account;
    const std::string job = Create("", "Job"), jobless = Create("", "Jobless");
    // "Jobless" begins with "Job", so a rename that compared only the beginning of names would
    // change its rule too.
    test::SetMovingRules(account, {"Job", "Job/Büro", "Jobless", "Later"});
    const std::string other = Create("", "Other");
    // A question mark stands behind a target that has no folder. Job/Büro and Later get theirs
    // further down, one by creation and the other by a rename.
    EXPECT_EQ(test::DescribeTargets(account), "Job Job/Büro? Jobless Later?");
    Create(job, "Büro");
    EXPECT_EQ(test::DescribeTargets(account), "Job Job/Büro Jobless Later?");
    Run(RenameFolder, {.mailbox_id = job, .display_name = "Play"});
    Run(RenameFolder, {.mailbox_id = other, .display_name = "Later"});
    EXPECT_EQ(test::DescribeTargets(account), "Play Play/Büro Jobless Later");
    Run(DeleteFolder, {.mailbox_id = jobless});
    // The rule for the deleted folder is kept with its name, but without a folder.
    EXPECT_EQ(test::DescribeTargets(account), "Play Play/Büro Jobless? Later");
  }
}

TEST_F(FolderOperationFlowTest, OfflineNothingChanges) {
  Start("");
  server_.Kill();
  // Leaves a change in the queue that the deletion of Work would have to wait for; with the server
  // gone it has to fail, not hang.
  Change("Work", "w", "INBOX");
  EXPECT_EQ(Create("", "New"), "");
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "Work", .display_name = "Play"}), "");
  EXPECT_EQ(Run(DeleteFolder, {.mailbox_id = "Work"}), "");
  server_.Start();
  EXPECT_EQ(Folders(), "Work");
}

TEST_F(FolderOperationFlowTest, EveryoneHearsWhenTheAccountGoes) {
  Start("");
  const auto created = client_->Expect<FolderOperationCallback>();
  // Not awaited before the account goes, so the removal can overtake it. The caller must then get
  // an error and not wait forever.
  CreateFolder(account_, {}, {.display_name = "New"}, 2, created);
  const auto removed = client_->Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoRemove(account_, true, removed);
  EXPECT_TRUE(std::get<1>(created.Wait()));
  removed.Wait();
}

TEST_F(FolderOperationFlowTest, POP3FoldersAreOnlyHere) {
  Start("");
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  // POP3 has no folders on the server, so ids are numbers counted from 1000, and a rename changes
  // only the display name.
  EXPECT_EQ(Create("", "One"), "1000");
  EXPECT_EQ(Create("1000", "Two"), "1001");
  EXPECT_EQ(Run(RenameFolder, {.mailbox_id = "1001", .display_name = "Three"}), "1001");
  EXPECT_EQ(cache::GetMailboxById(account_, "1001").DisplayName, "Three");
  EXPECT_EQ(Run(DeleteFolder, {.mailbox_id = "1001"}), "1001");
  EXPECT_EQ(cache::GetMailboxById(account_, "1001").Id, "");
  EXPECT_EQ(Run(RunFolderOperation, {.mailbox_id = "1000"}), "1000");

  // The last run of the client has ended while they waited for mails to leave them.
  EXPECT_EQ(Create("", "Full"), "1001");
  client_->OnDb([&] {
    const auto mail = std::make_shared<entity::MailMeta>();
    mail->Mailbox = "1001";
    auto* const mailboxes = storage::GetMailboxProvider(account_);
    // Both folders are marked, but only 1001 has a mail in it.
    return storage::GetMailMetaProvider(account_)->InsertMailMetas({mail}) && mailboxes->SetUnwanted("1000", true) &&
           mailboxes->SetUnwanted("1001", true);
  });
  DeleteUnwantedFolders(account_);
  // The empty folder is deleted. The one with a mail stays, and its mark is taken away as well, so
  // it is not deleted later when it happens to be empty.
  EXPECT_TRUE(test::RunUntil([this] { return cache::GetMailboxById(account_, "1000").Id.empty(); }));
  EXPECT_TRUE(client_->OnDb([&] {
    std::vector<std::string> unwanted;
    return storage::GetMailboxProvider(account_)->GetUnwanted(&unwanted) && unwanted.empty();
  }));
  EXPECT_EQ(cache::GetMailboxById(account_, "1001").DisplayName, "Full");
}

// Levels joined by another character, below a folder that the server prescribes.
TEST(FolderPathTest, FollowsTheServer) {
  const test::TemporaryFolder profile;
  // With this namespace the server joins levels by a dot and keeps all folders below INBOX, so "A"
  // has to become "INBOX.A" and its child "INBOX.A.B".
  test::Dovecot server("namespace inbox {\n  separator = .\n  prefix = INBOX.\n}\n");
  server.AddUser(kUser, "secret");
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  const auto create = [&](const std::string& parent, const std::string& name) {
    const auto done = client.Expect<FolderOperationCallback>();
    CreateFolder(account, {}, {.parent_id = parent, .display_name = name}, 2, done);
    return std::get<0>(done.Wait()).mailbox_id;
  };
  EXPECT_EQ(create("", "A"), "INBOX.A");
  EXPECT_EQ(create("INBOX.A", "B"), "INBOX.A.B");
  EXPECT_EQ(cache::GetMailboxById(account, "INBOX.A.B").Parent, "INBOX.A");
  const auto renamed = client.Expect<FolderOperationCallback>();
  RenameFolder(account, {.mailbox_id = "INBOX.A", .display_name = "C"}, 2, renamed);
  EXPECT_EQ(std::get<0>(renamed.Wait()).mailbox_id, "INBOX.C");
  // The child was stored under the old path and has to be moved along with its parent.
  EXPECT_EQ(cache::GetMailboxById(account, "INBOX.C.B").Parent, "INBOX.C");
}

// A folder that a server keeps loses its mails only when the server wants it to be empty.
TEST(DeleteFolderTest, MailsGoOnlyWithTheFolder) {
  // Only the first refusal asks for an empty mailbox. The third has the word merely in the
  // folder's name, and the last means the folders below it, so in both the mails must stay.
  const struct {
    const char *folder, *refusal;
    bool deleted;
  } kCases[] = {{"Work", "Mailbox is not empty", true},
                {"Work", "Permission denied", false},
                {"Empty boxes", "Permission denied for Empty boxes", false},
                {"Parent", "Directory not empty", false}};
  for (const auto& test : kCases) {
    // Written by the server's handler while the client runs, hence atomic, and declared before the
    // server so that it outlives it.
    std::atomic<bool> emptied = false;
    const test::ScriptedIMAP server([&](const std::string& command, test::Peer&) -> std::string {
      if (command.starts_with("LOGIN") || command.starts_with("SELECT") || command == "CAPABILITY") return "";
      if (command.contains("STORE")) emptied = true;
      // Refuses until a STORE has marked mails as deleted. In the first case the client empties
      // Work and its second DELETE succeeds; in the others no STORE may ever come.
      if (command.starts_with("DELETE") && !emptied) return std::string("$ NO ") + test.refusal + "\r\n";
      return "$ OK\r\n";
    });
    const test::TemporaryFolder profile;
    test::Client client(profile.path());
    auto config = std::make_shared<entity::IMAPServerConfig>();
    config->host = "127.0.0.1";
    config->port = server.port();
    config->sslType = entity::ConnectionSecurity::Clear;
    config->user = kUser;
    config->pass = "secret";
    entity::AccountInfo account{.meta = {.type = entity::kImap, .name = "anna", .email = kUser}};
    account.config.Type = entity::kImap;
    account.config.Email = kUser;
    account.config.IMAPServerConfig = config;
    const auto done = client.Expect<FolderOperationCallback>();
    const int64_t id = client.AddAccount(account);
    // Gives Parent a child, which is the reason for its "Directory not empty".
    cache::UpdateMailboxes(id,
                           {{.account_id = id, .Id = "Parent/Child", .Parent = "Parent", .Type = entity::kUserFolder}});
    DeleteFolder(id, {.mailbox_id = test.folder}, 3, done);
    EXPECT_EQ(std::get<1>(done.Wait()) == nullptr, test.deleted) << test.refusal;
    // Deleted and emptied go together: a failed deletion must have left the mails alone.
    EXPECT_EQ(emptied, test.deleted) << test.refusal;
  }
}

}  // namespace
}  // namespace qx
