/*
 * Checks how the folder list here follows the one on the server, first with a table for
 * MergeMailboxes alone, then with whole synchronisations against a live server. Those tests change
 * folders behind the client's back, with ChangeOnServer or with raw commands through RunElsewhere,
 * and synchronise. Then they look at the cached folders, the stored mails and the targets of the
 * moving rules, which have to agree on what was renamed, deleted or kept.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "engine/folders/folder_service.h"
#include "engine/imap/merge_mailboxes.h"
#include "engine/sending/mail_send_service.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/engine_harness/local_folder.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// The set puts the entries in byte order and drops doubles, so "Mine/Old:20" comes before
// "Mine:20", as a slash sorts before a colon. Mailboxes whose type is not above 0 are left out.
std::string DescribeFolders(const entity::Mailboxes& mailboxes) {
  std::set<std::string> texts;
  for (const entity::Mailbox& mailbox : mailboxes) {
    if (mailbox.Type > 0) texts.insert(mailbox.Id + ":" + std::to_string(mailbox.Type));
  }
  std::string all;
  for (const std::string& text : texts) all += (all.empty() ? "" : " ") + text;
  return all;
}

// Stored mailboxes and the folders that the server lists, and what changes.
TEST(MergeMailboxesTest, FindsWhatDiffers) {
  // The state decides what the merge makes of a folder. In the cases below 0 is reported as
  // changed once the server lists it, 3 is in step, and 4 lives only here, so its absence from the
  // server does not remove it.
  const auto stored = [](const std::string& id, int type, int state) {
    return entity::Mailbox{.account_id = 1,
                           .account_kind = entity::kImap,
                           .Id = id,
                           .Type = entity::MailboxType{type},
                           .SyncState = static_cast<entity::MailboxState>(state)};
  };
  // Types are 1 for the inbox, 2 for drafts, 3 for sent mails and 20 for a folder without a role.
  // A role comes from the server's flag, or from the name where there is no flag, as with Sent
  // Items. A drafts role that is taken is not given twice: Drafts becomes 20 while Notes holds 2,
  // but New gets 2 because Old is gone.
  const struct {
    const char* name;
    entity::Mailboxes stored;
    std::vector<mail::IMAPFolder> remote;
    const char *added, *changed, *removed;
  } kCases[] = {
      {"roles, also of folders that something else is told about",
       {stored("INBOX", 1, 0)},
       {{"INBOX", '/', 16}, {"Entw&APw-rfe", '/', mail::kFolderDrafts | mail::kFolderUnmarked}, {"Sent Items", '/'}},
       "Entw&APw-rfe:2 Sent Items:3",
       "INBOX:1",
       ""},
      {"the same inbox in other letters", {stored("INBOX", 1, 3)}, {{"inbox", '/'}, {"INBOX", '/'}}, "", "", ""},
      {"gone, but for what is only here",
       {stored("INBOX", 1, 3), stored("Gone", 20, 3), stored("Made", 20, 0), stored("Mine", 20, 4)},
       {{"INBOX", '/', 16}},
       "",
       "",
       "Gone:20 Made:20"},
      {"only here, and on the server again", {stored("Mine", 20, 4)}, {{"Mine", '/'}}, "", "Mine:20", ""},
      {"the user's choice of a drafts folder counts",
       {stored("Notes", 2, 3)},
       {{"Notes", '/'}, {"Drafts", '/', mail::kFolderDrafts}},
       "Drafts:20",
       "",
       ""},
      {"a folder that holds no mail", {}, {{"Sent", '/', mail::kFolderNoSelect}}, "Sent:20", "", ""},
      {"drafts were renamed elsewhere",
       {stored("Old", 2, 3)},
       {{"New", '/', mail::kFolderDrafts}},
       "New:2",
       "",
       "Old:2"},
  };
  for (const auto& test : kCases) {
    const MergedMailboxes merged = MergeMailboxes({1, entity::kImap}, test.remote, test.stored);
    EXPECT_EQ(DescribeFolders(merged.added), test.added) << test.name;
    EXPECT_EQ(DescribeFolders(merged.changed), test.changed) << test.name;
    EXPECT_EQ(DescribeFolders(merged.removed), test.removed) << test.name;
  }
}

class SyncFoldersFlowTest : public UplinkFixture {
 protected:
  std::string Sync() {
    const auto synced = client_->Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    const auto& [account, mailboxes, error] = synced.Wait();
    EXPECT_FALSE(error) << shared::ToText(error);
    EXPECT_EQ(DescribeFolders(mailboxes), DescribeFolders(cache::GetMailboxes(account_)));
    return DescribeFolders(mailboxes);
  }
  // Bypasses the folder service, so the cached list stays as it was until the next
  // synchronisation. True means that the server accepted the change.
  bool ChangeOnServer(mail::FolderKind kind, const std::string& path) {
    auto operation = std::make_shared<mail::IMAPFolderOperation>(CreateReceivingSessionInfo(account_), 3);
    operation->SetOperationKind(kind);
    operation->SetFolders({path});
    const auto changed = client_->Expect<mail::IMAPFolderOperation::Callback>();
    operation->SetCallback(changed);
    mail::GetIMAPOperationManager()->Add(operation);
    return !std::get<0>(changed.Wait());
  }
};

TEST_F(SyncFoldersFlowTest, FollowsTheServerAndMakesWhatItLacks) {
  Start("a");
  EXPECT_EQ(Sync(), "&g0l6P3ux-:2 INBOX:1 Sent:3 Trash:4 Work:20");

  EXPECT_TRUE(ChangeOnServer(mail::FolderKind::Create, "Plans/2026"));
  EXPECT_TRUE(ChangeOnServer(mail::FolderKind::Delete, "Work"));
  // Both are started before either has been waited for, and the second must still end with the
  // list that the cache holds.
  const auto first = client_->Expect<SyncFoldersCallback>(), second = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, first);
  SyncFolders(account_, 2, second);
  first.Wait();
  EXPECT_EQ(DescribeFolders(std::get<1>(second.Wait())), DescribeFolders(cache::GetMailboxes(account_)));
  EXPECT_EQ(cache::GetMailboxById(account_, "Plans/2026").Parent, "Plans");
  // For a folder it does not have, the cache answers with a mailbox whose Id is empty.
  EXPECT_EQ(cache::GetMailboxById(account_, "Work").Id, "");
  EXPECT_EQ(Stored("Work"), "");
  EXPECT_EQ(Stored("INBOX"), "a");

  server_.Kill();
  // A listing that fails must not pass for one without folders: the error is reported and the
  // cached folders stay.
  const auto failed = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, failed);
  EXPECT_TRUE(std::get<2>(failed.Wait()));
  EXPECT_FALSE(cache::GetMailboxById(account_, "Plans/2026").Id.empty());
}

TEST_F(SyncFoldersFlowTest, OfADeletedFolderWithOthersBelowItNoMailStays) {
  Start("a");
  Sync();
  // An IMAP server keeps the name of a deleted folder that has others below it, but the name can
  // no longer be selected. So Work stays in the list while its mails have to go.
  RunElsewhere({"CREATE Work/Below", "DELETE Work"});
  Sync();
  EXPECT_TRUE(test::Becomes([this] { return Stored("Work"); }, testing::IsEmpty()));
  EXPECT_FALSE(cache::GetMailboxById(account_, "Work").Selectable);
  EXPECT_TRUE(cache::GetMailboxById(account_, "Work/Below").Selectable);
  EXPECT_EQ(Stored("INBOX"), "a");
}

// Also where the server gives it a new UIDVALIDITY: its messages tell.
TEST_F(SyncFoldersFlowTest, WhatWasDoneOfflineInAFolderOutlivesItsRenamingElsewhere) {
  // In the first case the server itself renames the folder. In the second the other client makes a
  // new one, copies all messages into it and deletes the old one, so only the messages tell that
  // Plans has become Later.
  const struct {
    std::vector<std::string> commands;
    const char *from, *to;
  } cases[] = {
      {{"RENAME Work Plans"}, "Work", "Plans"},
      {{"CREATE Later", "SELECT Plans", "COPY 1:* Later", "UNSELECT", "RENAME Plans/Below Later/Below", "DELETE Plans"},
       "Plans",
       "Later"},
  };
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  server_.Deliver(kUser, "Work", MakeMessage("y"));
  RunElsewhere({"CREATE Work/Below"});
  Start("ab");
  Sync();
  List("Work/Below");
  std::string gone, moved;
  for (const auto& [commands, from, to] : cases) {
    SCOPED_TRACE(to);
    test::SetMovingRules(account_, {from});
    // With the server down the changes stay in the queue, and Pass lets them fail once. The folder
    // has to be renamed before Replay, or they would still find it under its old name.
    server_.Stop();
    const bool first = from == std::string("Work");
    Change(from, first ? "x" : "y", "star");
    Change(from, first ? "w" : "x", "Trash");
    Change("INBOX", first ? "a" : "b", from);
    Pass();
    server_.Start();
    RunElsewhere(commands);
    Replay();
    EXPECT_TRUE(IsReplayed());
    Sync();
    // First x is starred, w thrown away and a brought in, which turns w, x and y into "a x* y".
    // Then y is starred, x thrown away and b brought in, which leaves "a b y*".
    const std::string expected = first ? "a x* y" : "a b y*";
    EXPECT_EQ(Stored(to), expected);
    EXPECT_EQ(OnServer(to), expected);
    EXPECT_EQ(Stored("Trash"), first ? "w." : "w. x*");
    EXPECT_EQ(cache::GetMailboxById(account_, from).Id, "");
    EXPECT_EQ(test::DescribeTargets(account_), to);
    AwaitTexts({to});
  }
  EXPECT_EQ(cache::GetMailboxById(account_, "Later/Below").Parent, "Later");
}

// Rules and moves would bring new mails to where another client throws the folder away, or into one for which it has
// taken out a few of its mails.
TEST_F(SyncFoldersFlowTest, AFolderThatAnotherClientThrowsAwayIsNotTakenForARenamedOne) {
  // Work holds three mails each time, so the last case copies one of three. In none of the cases
  // may the rule move on to the other folder: it stays with Work, described as "Work?".
  const std::vector<std::string> cases[] = {
      {"RENAME Work Trash/Work"},
      {"CREATE Junk", "SELECT Work", "COPY 1:* Junk", "UNSELECT", "DELETE Work"},
      {"CREATE Kept", "SELECT Work", "COPY 1 Kept", "UNSELECT", "DELETE Work"},
  };
  for (const char* subject : {"x", "y"}) server_.Deliver(kUser, "Work", MakeMessage(subject));
  Start("a");
  for (const std::vector<std::string>& commands : cases) {
    SCOPED_TRACE(commands.front());
    Sync();
    List("Work");
    AwaitTexts({"Work"});
    test::SetMovingRules(account_, {"Work"});
    RunElsewhere(commands);
    Sync();
    EXPECT_EQ(test::DescribeTargets(account_), "Work?");
    EXPECT_EQ(cache::GetMailboxById(account_, "Work").Id, "");
    EXPECT_EQ(Stored("Work"), "");
    // Made anew with three mails, so that the next case starts as the first one did.
    RunElsewhere({"CREATE Work"});
    for (const char* subject : {"p", "q", "r"}) server_.Deliver(kUser, "Work", MakeMessage(subject));
  }
}

// Somebody else deletes a folder in which a mail waits for its upload.
TEST_F(SyncFoldersFlowTest, KeepsWhatTheServerNeverHad) {
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  Start("");
  Sync();
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "Work");
  const auto waiting = std::ranges::find(mails, "x", &entity::MailMeta::Subject);
  ASSERT_NE(waiting, mails.end());
  // The RemoteId -2 marks x as a mail that still waits for its upload, unlike w, which the server
  // has had.
  EXPECT_TRUE(
      client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetRemoteId((*waiting)->LocalId, "-2"); }));
  notify::MailNotificationDelegate observer;
  std::vector<entity::MailKey> gone;
  observer.OnMailsDeleted = [&](const std::vector<entity::MailKey>& keys) { gone = keys; };
  EXPECT_TRUE(ChangeOnServer(mail::FolderKind::Delete, "Work"));
  Sync();
  // Only w is reported as deleted. Because x remains, Work is not removed but turns into a folder
  // that lives only here, with state 4.
  EXPECT_EQ(gone, std::vector{(*std::ranges::find(mails, "w", &entity::MailMeta::Subject))->key()});
  EXPECT_EQ(cache::GetMailboxById(account_, "Work").SyncState, 4);
  EXPECT_EQ(Stored("Work"), "x");
}

TEST_F(SyncFoldersFlowTest, AVanishedFolderLeavesItsRoleAndItsDraftsToTheNext) {
  server_.Deliver(kUser, "Drafts", MakeMessage("k"));
  Start("");
  Sync();
  List("Drafts");
  const int64_t backup = client_->ReadStoredMails(account_, "Drafts").at(0)->LocalId;
  EXPECT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetAsBackup({backup}); }));
  EXPECT_TRUE(ChangeOnServer(mail::FolderKind::Delete, "Drafts"));
  // Its upload finds no folder.
  const auto draft = std::make_shared<entity::Mail>();
  draft->meta =
      std::make_shared<entity::MailMeta>(entity::MailMeta{.account_id = account_, .account_kind = entity::kImap});
  draft->meta->Subject = "d";
  draft->meta->Froms.mail = kUser;
  draft->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
  draft->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
  const auto saved = client_->Expect<WriteMailCallback>();
  SaveDraft(false, draft, {}, saved);
  ASSERT_TRUE(std::get<0>(saved.Wait()));
  Replay();

  // Drafts stays for the sake of the backup k, but as a plain folder with type 20. The drafts role
  // passes to another folder, and the waiting upload of d follows it there.
  EXPECT_EQ(Sync(), "&g0l6P3ux-:2 Drafts:20 INBOX:1 Sent:3 Trash:4 Work:20");
  Replay();
  EXPECT_EQ(Stored("Drafts"), "k");
  EXPECT_EQ(Stored("&g0l6P3ux-"), "d.");
  EXPECT_EQ(OnServer("&g0l6P3ux-"), "d.");
}

TEST_F(SyncFoldersFlowTest, LocalFoldersAreMadeOnTheServer) {
  Start("");
  EXPECT_TRUE(test::StoreLocalFolder(client_.get(), account_, "Mine") &&
              test::StoreLocalFolder(client_.get(), account_, "Mine/Old") &&
              test::StoreLocalFolder(client_.get(), account_, "a\tb"));
  test::SetMovingRules(account_, {"Mine", "Mine/Old", "a\tb", "Work"});
  const auto sync_local = [&] {
    const auto done = client_->Expect<SyncLocalFoldersCallback>();
    SyncLocalFolders(account_, 2, done);
    return done.Wait();
  };
  // An unreachable server is an error and leaves the rules untouched. The refusal of one folder,
  // the name with the tab, is not an error, but takes that folder out of the rules while it stays
  // in the list.
  server_.Kill();
  EXPECT_TRUE(std::get<2>(sync_local()));
  EXPECT_EQ(test::DescribeTargets(account_), "Mine Mine/Old a\tb Work");  // nobody has refused anything
  server_.Start();
  const auto [account, created_any, error] = sync_local();
  EXPECT_EQ(test::DescribeTargets(account_), "Mine Mine/Old Work");
  EXPECT_TRUE(created_any);
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(cache::GetMailboxById(account_, "Mine/Old").SyncState, 3);
  EXPECT_EQ(Sync(), "&g0l6P3ux-:2 INBOX:1 Mine/Old:20 Mine:20 Sent:3 Trash:4 Work:20 a\tb:20");

  const auto again = client_->Expect<SyncLocalFoldersCallback>();
  SyncLocalFolders(account_, 2, again);
  EXPECT_FALSE(std::get<1>(again.Wait()));
  EXPECT_FALSE(std::get<2>(again.Wait()));  // nobody can make that one
}

TEST_F(SyncFoldersFlowTest, POP3ServersHaveNoFolders) {
  Start("");
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  const auto synced = client_->Expect<SyncFoldersCallback>();
  SyncFolders(account, 2, synced);
  EXPECT_FALSE(std::get<2>(synced.Wait()));
  const auto gone = client_->Expect<SyncFoldersCallback>();
  // No account has this id, which is an error, unlike an account that merely has no folders on its
  // server.
  SyncFolders(account + 1, 2, gone);
  EXPECT_TRUE(std::get<2>(gone.Wait()));
}

}  // namespace
}  // namespace qx
