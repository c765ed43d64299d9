/*
 * Checks how the folder list of the earlier client becomes mailboxes of an account, and which old
 * number each mailbox stands for. Map reads a list and makes all its folders anew, while the last
 * test hands in mailboxes that the account has already. Describe writes the outcome as lines, so
 * that names, types, parents and numbers are compared at once.
 */
#include "engine/import/folder_list.h"

#include <gtest/gtest.h>

namespace migration {
namespace {

// "1 收件箱 1<1", one folder after the other: id, name, type, and the number there.
std::string Describe(const MappedFolders& folders) {
  std::string result;
  for (const entity::Mailbox& mailbox : folders.mailboxes) {
    const auto number = folders.numbers.find(mailbox.Id);
    result += mailbox.Id + " " + mailbox.DisplayName + " " + std::to_string(mailbox.Type);
    if (number != folders.numbers.end()) result += "<" + std::to_string(number->second);
    if (!mailbox.Parent.empty()) result += " in " + mailbox.Parent;
    result += "\n";
  }
  return result;
}

std::string Map(entity::AccountKind kind, const std::string& list) {
  return Describe(MapFolders({7, kind}, ReadFolderList(list)));
}

TEST(FolderList, EachKindOfAccountNamesItsFolders) {
  // A row holds number, parent, a mark and name, and the last one is too short and is skipped.
  // Drafts come out although no row names them. Only webmail has no parents, so there the path
  // goes into the name. The slash in A/B& becomes a wide one, and the IMAP ids are in modified
  // UTF-7, where a plain & is written &-.
  const std::string list =
      "1\t-1\t1\tInbox\r\n2\t-1\t1\tOut\r\n4\t-1\t1\tSent\r\n10\t-1\t1\tA/B&\r\n11\t10\t0\tChild\r\nbroken\t1\r\n";
  EXPECT_EQ(Map(entity::kPop, list),
            "1 Inbox 1<1\n3 Sent 3<4\n1000 A／B& 20<10\n1001 Child 20<11 in 1000\n2 草稿箱 2<3\n");
  EXPECT_EQ(Map(entity::kWebmail, list),
            "1 Inbox 1<1\n3 Sent 3<4\n-1000 A／B& 20<10\n-1001 A／B&｜Child 20<11\n2 草稿箱 2<3\n");
  EXPECT_EQ(Map(entity::kImap, list),
            "INBOX INBOX 0<1\nSent Sent 0<4\nA&,w8-B&- A／B& 0<10\nA&,w8-B&-/Child Child 0<11 in A&,w8-B&-\n"
            "&g0l6P3ux- 草稿箱 2<3\n");
}

TEST(FolderList, EveryFolderHasItsOwnPlace) {
  // A name that is taken gets the first free number: the second A becomes A2, because A1 is a
  // folder of the list, and the last becomes A3. Of two folders that name each other as parent,
  // the first loses its parent and the second keeps it.
  const std::tuple<entity::AccountKind, std::string, std::string> cases[] = {
      {entity::kWebmail, "10\t-1\t0\tA\r\n11\t-1\t0\tA\r\n12\t-1\t0\tA1\r\n13\t0\t0\tA",
       "-1000 A 20<10\n-1001 A2 20<11\n-1002 A1 20<12\n-1003 A3 20<13\n"},
      // What the server has keeps its name.
      {entity::kImap, "10\t-1\t0\tA\r\n11\t-1\t1\tA\r\n12\t-1\t1\tInbox\r\n1\t-1\t1\tx",
       "A1 A1 0<10\nA A 0<11\nInbox1 Inbox1 0<12\nINBOX INBOX 0<1\n"},
      // Circles, a parent that is missing, no name, and names in the charset of then.
      {entity::kPop, "10\t11\t0\tA\r\n11\t10\t0\tB\r\n12\t12\t0\tC\r\n13\t99\t0\t\r\n14\t13\t0\t\xBA\xBA",
       "1000 A 20<10\n1001 B 20<11 in 1000\n1002 C 20<12\n1003 未命名 20<13\n1004 汉 20<14 in 1003\n"},
      {entity::kWebmail, "10\t-1\t0\t订阅邮件\r\n11\t-1\t0\t发件箱\r\n12\t-1\t0\t收件箱\r\n1\t-1\t0\tIn",
       "18 订阅邮件 18<10\n-1001 发件箱 20<11\n-1002 收件箱 20<12\n1 In 1<1\n"},
  };
  for (const auto& [kind, list, expected] : cases) EXPECT_EQ(Map(kind, list), expected);
}

TEST(FolderList, FoldersThatTheAccountHasTakeTheMails) {
  const auto mailbox = [](const char* id, entity::MailboxType type, const char* name = "", const char* parent = "") {
    return entity::Mailbox{.Id = id, .Parent = parent, .DisplayName = name, .Type = type};
  };
  const std::string list =
      "1\t-1\t1\tI\r\n4\t-1\t1\tSent\r\n5\t-1\t1\tSpam\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine\r\n12\t10\t0\tDone";
  // made holds only the folders that had to be created, numbers also those that were found. In the
  // second case Done exists as 1001, but inside Mine. The old one lies in Work, which is 1002, so
  // it is made anew as 1003.
  const struct {
    entity::AccountKind kind;
    entity::Mailboxes known;
    std::string made;
    std::map<std::string, int32_t> numbers;
  } cases[] = {
      {entity::kImap,
       {mailbox("INBOX", entity::kInbox), mailbox("Sent Items", entity::kSent), mailbox("Work", entity::kUserFolder),
        mailbox("Work.Done", entity::kUserFolder, "Done", "Work")},
       "Spam Spam 20<5\nMine Mine 20<11\n",
       {{"INBOX", 1}, {"Sent Items", 4}, {"Spam", 5}, {"Work", 10}, {"Mine", 11}, {"Work.Done", 12}}},
      // The numbers are those of other folders here.
      {entity::kPop,
       {mailbox("1", entity::kInbox), mailbox("3", entity::kSent), mailbox("5", entity::kSpam),
        mailbox("1000", entity::kUserFolder, "Mine"), mailbox("1001", entity::kUserFolder, "Done", "1000"),
        mailbox("1002", entity::kUserFolder, "Work")},
       "1003 Done 20<12 in 1002\n",
       {{"1", 1}, {"3", 4}, {"5", 5}, {"1002", 10}, {"1000", 11}, {"1003", 12}}},
  };
  for (const auto& each : cases) {
    const MappedFolders mapped = MapFoldersInto({7, each.kind}, ReadFolderList(list), each.known);
    EXPECT_EQ(Describe(mapped), each.made);
    EXPECT_EQ(mapped.numbers, each.numbers);
  }
}

}  // namespace
}  // namespace migration
