/*
 * Runs whole imports of files into the storage and looks at which people and groups are there
 * afterwards. Most tests import twice, because the question is when a card of the second file is
 * the same person as one that is stored. Import writes the file and waits for the end, then
 * ReadCards and Groups read the result back from account -1. State stays between imports within a
 * test unless the test deletes it.
 */
#include "engine/contacts/contact_import.h"

#include <gmock/gmock.h>

#include "platform/files/files.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/engine/contacts/contact_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class ContactImportTest : public test::ContactTest {
 protected:
  // Each call overwrites the same file. The question for an int64_t is answered at once with 0, so
  // no user is needed. The import must bring at least one card and fail on none, so this does not
  // suit files with unreadable cards.
  void Import(const std::string& cards) {
    const std::string path = profile_.path() + "/some.vcf";
    ASSERT_TRUE(platform::WriteFile(path, cards));
    const auto done = client_.Expect<qx::ContactImport::DoneCallback>();
    qx::ContactImport import(done, [](const std::function<void(int64_t)>& go_on) { go_on(0); });
    import.ImportVCF({path});
    const auto& [error, imported, failed] = done.Wait();
    EXPECT_TRUE(!error && imported > 0 && failed == 0);
  }
  // Groups are stored as cards, too, and would otherwise be counted as people. Tests rely on the
  // order of the rows, in which the person stored first comes first.
  std::vector<std::string> ReadCards() {  // of people
    std::vector<entity::VCard> rows;
    client_.OnDb([&] { return Storage()->vcard_provider()->GetVCardsOfAccount(-1, false, std::nullopt, true, &rows); });
    std::vector<std::string> cards;
    for (const entity::VCard& row : rows) {
      if (row.Type == kPersonal) cards.push_back(row.Raw);
    }
    return cards;
  }
  // "Group: member, …"
  std::vector<std::string> Groups() {
    // Members are kept as UIDs and looked up among the stored people, so a UID that nobody has
    // does not show. Names go through a set and the texts are sorted, which makes the result
    // independent of the order in the database.
    return client_.OnDb([] {
      std::vector<std::string> texts;
      std::vector<entity::ContactEx> groups, contacts;
      Storage()->contact_ex_provider()->GetContactsByType(kGroup, &groups);
      Storage()->contact_ex_provider()->GetContactsByType(kPersonal, &contacts);
      for (const entity::ContactEx& group : groups) {
        entity::VCard row;
        Storage()->vcard_provider()->GetVCard(group.CID, &row);
        const std::set<std::string> members = Storage()->MakeContactDetail(&row)->GetMembers();
        std::set<std::string> names;
        for (const entity::ContactEx& contact : contacts) {
          if (members.contains(contact.Uid)) names.insert(contact.Name);
        }
        std::string& text = texts.emplace_back(group.Name + ":");
        for (const std::string& name : names) text += " " + name;
      }
      std::ranges::sort(texts);
      return texts;
    });
  }
};

TEST_F(ContactImportTest, TheGroupsOfAFileComeWithTheirMembers) {
  // The group stands before its member and writes the UID as A-1 instead of a-1; both must still
  // meet. The escaped comma keeps "Ships, boats" one category, and myContacts becomes no group at
  // all.
  Import(
      "BEGIN:VCARD\nKIND:group\nFN:Club\nMEMBER:urn:uuid:A-1\nMEMBER:urn:uuid:nobody\nEND:VCARD\n"
      "BEGIN:VCARD\nFN:Ann\nUID:urn:uuid:a-1\nCATEGORIES:Friends,Ships\\, boats,myContacts\nEND:VCARD\n"
      "BEGIN:VCARD\nFN:Bob\nCATEGORIES:Friends\nEND:VCARD\n");
  EXPECT_THAT(Groups(), ElementsAre("Club: Ann", "Friends: Ann Bob", "Ships, boats: Ann"));
  // A category whose group exists already adds to it: Cid joins Friends, and the members from the
  // first file stay.
  Import("BEGIN:VCARD\nFN:Cid\nCATEGORIES:Friends\nEND:VCARD\n");
  EXPECT_THAT(Groups(), ElementsAre("Club: Ann", "Friends: Ann Bob Cid", "Ships, boats: Ann"));
}

TEST_F(ContactImportTest, AFileThatComesTwiceMakesNobodyTwice) {
  // The end is kept apart so that the second import can add TEL:3 to the same card.
  const std::string ann = "BEGIN:VCARD\nFN:Ann\nEMAIL:ann@x.example\nTEL:1\nCATEGORIES:Friends\n", end = "END:VCARD\n";
  const std::string bob = "BEGIN:VCARD\nFN:Bob\nTEL:2\nEND:VCARD\n";  // without an address
  Import(ann + end + bob);
  Import(ann + "TEL:3\n" + end + bob + "BEGIN:VCARD\nFN:Ann\nEMAIL:other@x.example\nEND:VCARD\n");
  EXPECT_THAT(Groups(), ElementsAre("Friends: Ann"));
  const std::vector<std::string> cards = ReadCards();
  // Ann with both numbers, Bob, and the Ann with another address. Bob has no address and is
  // recognised because his card is the same in name and number.
  ASSERT_EQ(cards.size(), 3u);
  EXPECT_THAT(cards[0], testing::AllOf(HasSubstr("TEL:1"), HasSubstr("TEL:3")));
}

// Whoever is in a file twice with other numbers is two people. Who is here with another number may have changed it.
TEST_F(ContactImportTest, FatherAndSonStayTwoAndAPersonWithANewNumberIsOne) {
  const std::string head = "BEGIN:VCARD\nFN:Hans\nEMAIL:a@x\nEMAIL:Berg@x\n", end = "END:VCARD\n";
  Import(head + "TEL:11\n" + end);
  // A space after the name, the other order of the addresses and their case must not make this
  // another person than the one in head.
  const std::string father = "BEGIN:VCARD\nFN:Hans \nEMAIL:berg@x\nEMAIL:A@x\nTEL:22\nBDAY:1950-05-05\n" + end;
  const std::string son = head + "TEL:33\nBDAY:1985-06-06\n" + end;
  // The first round starts with one Hans: the father joins him and the son is added. The second
  // brings the same two in the other order, and each must find his own card again, so there are
  // still two.
  for (const std::string& file : {father + son, son + father}) {
    Import(file);
    std::vector<std::string> cards = ReadCards();
    ASSERT_EQ(cards.size(), 2u);
    EXPECT_THAT(cards[0], testing::AllOf(HasSubstr("TEL:11"), HasSubstr("TEL:22"), HasSubstr("BDAY:1950-05-05")));
    EXPECT_THAT(cards[1], testing::AllOf(HasSubstr("TEL:33"), Not(HasSubstr("TEL:22"))));
  }
}

// A name may be written in another way, or be none. Two who share the address of their office stay two.
TEST_F(ContactImportTest, OneAddressIsEnoughUnlessTheNumbersSayOtherwise) {
  // The lines of the stored card, those of the file, and how many people there must be after both
  // imports.
  struct Case {
    std::string here, imported;
    size_t people;
  };
  // Ends one card and begins another, so that a case can have two people in its file.
  const std::string next = "END:VCARD\nBEGIN:VCARD\nFN:Li Wei\n";
  // A name equal to the start of the address, as "a" for a@x, counts as no name, so it fits Li
  // Wei, but not when Li Wei and Li Na share a@x: then there are three. In the office cases each
  // side has an address or a number that the other lacks, and they stay two. Without an address, a
  // further note is enough to keep them apart.
  const Case cases[] = {
      {"EMAIL:a@x\nEMAIL:b@x\nTEL:1\n", "EMAIL:A@x\n", 1},
      {"EMAIL:a@x\n", "EMAIL:b@x\nEMAIL:a@x\nTEL:1\n", 1},
      {"TEL:1\nN:Li;Wei;;;\n", "TEL:1\nN:Li Wei;;;;\nORG:;\nTITLE:\n", 1},
      {"EMAIL:a@x\n", "FN:Wei Li\nEMAIL:a@x\nTEL:1\n", 1},
      {"EMAIL:a@x\n", "FN:LiWei\nEMAIL:a@x\n", 1},
      {"EMAIL:a@x\n", "FN:a\nEMAIL:a@x\nTEL:1\n", 1},
      {"EMAIL:a@x\n", "FN:Anna\nEMAIL:a@x\n", 2},
      {"EMAIL:a@x\n", "FN:a\nEMAIL:a@x\nEMAIL:b@x\n", 2},  // b@x may be somebody else's
      {"EMAIL:a@x\nEMAIL:b@x\n", "FN:a\nEMAIL:b@x\nEMAIL:a@x\nEMAIL:\n", 1},
      {"EMAIL:a@x\nEND:VCARD\nBEGIN:VCARD\nFN:Li Na\nEMAIL:a@x\n", "FN:a\nEMAIL:a@x\n", 3},
      {"EMAIL:office@x\nEMAIL:a@x\nTEL:1\n", "EMAIL:office@x\nEMAIL:b@x\nTEL:2\n", 2},
      {"EMAIL:office@x\nEMAIL:a@x\n", "EMAIL:office@x\nEMAIL:a@x\n" + next + "EMAIL:office@x\nEMAIL:b@x\n", 2},
      {"EMAIL:\nTEL:1\n", "EMAIL:\nTEL:1\nNOTE:son\n", 2},
  };
  for (const auto& [here, imported, people] : cases) {
    Import("BEGIN:VCARD\nFN:Li Wei\n" + here + "END:VCARD\n");
    // The file's card is named Li Wei as well, unless the case begins with a name of its own.
    Import("BEGIN:VCARD\n" + std::string(imported.starts_with("FN") ? "" : "FN:Li Wei\n") + imported + "END:VCARD\n");
    const std::vector<std::string> cards = ReadCards();
    EXPECT_EQ(cards.size(), people) << here << imported;
    // Joining must neither lose nor invent anything: each value is in the one card exactly if one
    // of the two sides had it.
    if (people == 1) {
      for (const char* const value : {"a@x", "b@x", "TEL:1"}) {
        EXPECT_EQ((here + imported).contains(value), cards[0].contains(value)) << cards[0];
      }
    }
    // All cases share one database, so the next one needs it empty.
    client_.OnDb([] { return Storage()->DeleteAccountContacts(-1); });
  }
}

// Each column would be a row of a window.
TEST_F(ContactImportTest, ATableOfCountlessColumnsIsRefusedBeforeAnyoneIsAsked) {
  const std::string path = profile_.path() + "/wide.csv";
  std::string head = "Name";
  // With "Name" this makes 100,001 columns, parted by semicolons.
  for (int i = 0; i < 100'000; ++i) head += ";c";
  ASSERT_TRUE(platform::WriteFile(path, head + "\nAnn\n"));
  const auto done = client_.Expect<qx::ContactImport::DoneCallback>();
  qx::ContactImport import(done, [](const std::function<void(int64_t)>& go_on) { go_on(0); });
  import.ImportCSV(path, [](const std::vector<std::string>& columns, const std::function<void(std::vector<int>)>& go_on) {
    // Being asked at all is the failure. The answer is still given, so that the import can end and
    // the wait below does not hang.
    ADD_FAILURE() << columns.size();
  go_on({});
});
const auto& [error, imported, failed] = done.Wait();
EXPECT_TRUE(error);
}  // namespace

}  // namespace
