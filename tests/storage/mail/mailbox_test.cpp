/*
 * Checks how folder rows are stored for the account kinds and how special folders and folder paths
 * are worked out. The first two tests write through the MailboxProvider of an account that the
 * fixture adds, then read back what the row has kept. The tests of names need no storage: they
 * hand lists of Mailbox to free functions and compare the types, or the paths and ids, that come
 * out.
 */
#include "storage/mail/mailbox_names.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

using MailboxProviderTest = AccountFixture;

TEST_F(MailboxProviderTest, RowsOfEachKind) {
  // ReadMailboxes returns false while an account has no folder. Each kind gets an account of its
  // own, so exactly one row is there after the insert.
  for (const entity::AccountKind kind : kEveryAccountKind) {
    MailboxProvider* mailboxes = AddAccount(kind)->mailbox_provider();
    entity::Mailboxes all;
    EXPECT_FALSE(mailboxes->ReadMailboxes(&all));
    entity::Mailbox mailbox{
        .Id = "a/b", .Parent = "a", .DisplayName = "b", .Type = entity::kUserFolder, .SyncState = entity::kOnServer};
    mailbox.Selectable = false;
    // Larger than 2,147,483,647, so a signed 32-bit value on the way would give back another
    // number.
    mailbox.UidValid = 4'000'000'000;
    mailbox.ActiveSyncKey = "key";
    ASSERT_TRUE(mailboxes->InsertMailbox(mailbox) && mailboxes->SetRemind("a/b", false));
    // The empty arguments leave the name "b" alone. The row moves to the id "c", and "a/b" finds
    // nothing afterwards.
    ASSERT_TRUE(mailboxes->UpdateMailboxPath("a/b", "c", "", ""));
    ASSERT_TRUE(mailboxes->ReadMailboxes(&all));
    ASSERT_EQ(all.size(), 1u);
    EXPECT_EQ(ToText(all[0]), "<Mailbox account: " + std::to_string(all[0].account_id) + ", mailbox:c, name:b>");
    EXPECT_EQ(all[0].Remind, 3);
    // Selectable was inserted as false, yet kinds 1 and 3 read back true. UidValid comes back for
    // kind 2 alone and ActiveSyncKey for kind 4 alone.
    EXPECT_EQ(all[0].Selectable, kind == 1 || kind == 3);
    EXPECT_EQ(all[0].UidValid, kind == 2 ? 4'000'000'000 : 0);
    EXPECT_EQ(all[0].ActiveSyncKey, kind == 4 ? "key" : "");
    EXPECT_FALSE(mailboxes->HasMailbox("a/b") || mailboxes->HasMailbox(""));
    uint32_t validity = 0;
    if (kind != 2) continue;
    EXPECT_TRUE(mailboxes->UpdateImapState("c", 1, true) && mailboxes->GetUidValidity("c", &validity));
    EXPECT_EQ(validity, 4'000'000'000);  // which the state leaves alone
  }
}

TEST_F(MailboxProviderTest, AFolderThatIsRenamedOrMadeAnewIsWantedAgain) {
  MailboxProvider* const mailboxes = AddAccount(entity::kImap)->mailbox_provider();
  std::vector<std::string> unwanted;
  // A new name, a new path and a new insert after deletion each drop the mark. Nothing touches
  // "old", which shows that the mark is otherwise kept.
  for (const char* const id : {"renamed", "moved", "anew", "old"}) {
    ASSERT_TRUE(mailboxes->InsertMailbox({.Id = id, .DisplayName = id}) && mailboxes->SetUnwanted(id, true));
  }
  EXPECT_TRUE(mailboxes->UpdateDisplayName("renamed", "new") && mailboxes->UpdateMailboxPath("moved", "new", "", "") &&
              mailboxes->DeleteMailbox("anew") && mailboxes->InsertMailbox({.Id = "anew"}));
  EXPECT_TRUE(mailboxes->GetUnwanted(&unwanted));
  EXPECT_EQ(unwanted, std::vector<std::string>{"old"});
}

// One folder at most gets each special type here, and the others become 20. The place in the list
// does not decide: "Sent" wins over the earlier "Sent Messages", and "draft" over the earlier
// "Drafts".
TEST(MailboxNamesTest, SpecialFoldersByName) {
  struct Case {
    std::vector<std::pair<const char*, int32_t>> given;  // name, type
    std::vector<int32_t> types;
  };
  const Case cases[] = {
      {{{"INBOX", 0}, {"Sent Messages", 0}, {"Sent", 0}, {"Trash", 0}, {"Mine", 0}}, {1, 20, 3, 4, 20}},
      {{{"Sent", 0}, {"Gesendet", 3}}, {20, 3}},  // the server said which
      {{{"Drafts", 0}, {"draft", 0}, {"垃圾邮件", 0}, {"Junk", 0}}, {20, 2, 5, 20}},
      {{{"Deleted Items", 0}, {"Papierkorb", 0}, {"Gesendete Objekte", 0}, {"a|b", 0}}, {4, 20, 3, 20}},
  };
  for (const Case& test : cases) {
    entity::Mailboxes mailboxes;
    for (const auto& [name, type] : test.given) {
      mailboxes.push_back(
          {.account_kind = entity::kImap, .Id = name, .DisplayName = name, .Type = entity::MailboxType{type}});
    }
    AssignSpecialMailboxTypes(&mailboxes);
    std::vector<int32_t> types;
    for (const entity::Mailbox& mailbox : mailboxes) types.push_back(mailbox.Type);
    EXPECT_EQ(types, test.types);
  }
  // It has no display name, so its id must be what earns it the type -20.
  entity::Mailboxes own = {{.account_kind = entity::kImap, .Id = "LocalDraft-66FC671D-F26A-4D27-8197-FFA522E48D81"}};
  AssignSpecialMailboxTypes(&own);
  EXPECT_EQ(own[0].Type, -20);
}

// An unknown parent ends a path like no parent at all. Folders 4 and 5 are each other's parent,
// and the walk stops before it comes back to its start: 4 is "b/a" and 5 is "a/b". Folder 6, of
// type kSent, gets no path.
TEST(MailboxNamesTest, PathsEndWhereParentsGoInCircles) {
  const entity::Mailboxes mailboxes = {
      {.Id = "1", .DisplayName = "top", .Type = entity::kUserFolder},
      {.Id = "2", .Parent = "1", .DisplayName = "sub", .Type = entity::kUserFolder},
      {.Id = "3", .Parent = "missing", .DisplayName = "alone", .Type = entity::kUserFolder},
      {.Id = "4", .Parent = "5", .DisplayName = "a", .Type = entity::kUserFolder},
      {.Id = "5", .Parent = "4", .DisplayName = "b", .Type = entity::kUserFolder},
      {.Id = "6", .DisplayName = "sent", .Type = entity::kSent},
  };
  const std::map<std::string, std::string> ids = {
      {"top", "1"}, {"top/sub", "2"}, {"alone", "3"}, {"b/a", "4"}, {"a/b", "5"}};
  EXPECT_EQ(BuildMailboxTree(mailboxes), ids);
  std::map<std::string, entity::Mailbox> by_id;
  for (const entity::Mailbox& mailbox : mailboxes) by_id[mailbox.Id] = mailbox;
  std::map<std::string, std::string> paths;
  // The second function maps ids to paths, so the expectation is turned round. No path occurs
  // twice, so no entry is lost.
  for (const auto& [path, id] : ids) paths[id] = path;
  EXPECT_EQ(BuildMailboxTreeFromMap(by_id), paths);
}

}  // namespace
}  // namespace storage
