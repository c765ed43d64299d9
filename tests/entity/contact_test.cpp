/*
 * Checks how vCard text becomes a ContactDetail and text again, and how several versions of one
 * card are joined. Most tests send text through vcard::ReadLines, perhaps edit the contact, and
 * compare what vcard::WriteVCard makes of it; Rewrite does both steps at once. Text that was
 * written once must come out the same the next time, or cards would go on changing with each pass.
 * MergeCards, MergeEdits and AreOfTwo work on card text directly, without a ContactDetail in the
 * tests.
 */
#include <gtest/gtest.h>

#include "entity/vcard.h"
#include "entity/vcard_lines.h"

namespace entity {
namespace {

// One pass of reading and writing with nothing edited in between. A failed read marks the test as
// failed but does not stop it, so the caller still gets the text of whatever was read.
std::string Rewrite(const std::string& text) {
  ContactDetail contact;
  EXPECT_TRUE(vcard::ReadLines(text, &contact));
  std::string again;
  vcard::WriteVCard(contact, &again);
  return again;
}

// One card with many peculiarities at once: a property name in small letters, escaped separators,
// a grouped line, a quoted colon among the parameters and properties the client has no field for.
TEST(VCardTest, CardsOfAnAddressBookServer) {
  const std::string text =
      "BEGIN:VCARD\r\n"
      "VERSION:3.0\r\n"
      "PRODID:-//Example Contacts//EN\r\n"
      "n;charset=utf-8:O'Neil;Ann\\;Marie;;Dr.;\r\n"
      "FN:Dr. Ann O'Neil\r\n"
      "ORG:Example\\, Inc.;Sales\r\n"
      "item1.EMAIL;TYPE=INTERNET;X-NOTE=\"a:b\":ann@example.com\r\n"
      "EMAIL:ann@work.example\r\n"
      "item1.X-ABLabel:_$!<HomePage>!$_\r\n"
      "TEL;TYPE=CELL:+49 30 1234\r\n"
      "ADR;TYPE=HOME:;;Main St. 5\\, left;Berlin;;10115;Germany\r\n"
      "NOTE:C:\\\\new\\nsecond line\r\n"
      "X-CUSTOM:a\\,b;c\\n\r\n"
      "UID:u-1\r\n"
      "END:VCARD\r\n";
  ContactDetail contact(kPersonalContact);
  ASSERT_TRUE(vcard::ReadLines(text, &contact));
  // No line here makes the card a group, so the type given to the constructor stays.
  EXPECT_EQ(contact.type, kPersonalContact);
  // The comparison is exact: PRODID, NOTE and the X- lines add no flag of their own, and the two
  // EMAIL lines and the TEL line share one.
  EXPECT_EQ(contact.flags, vcard::kBegin | vcard::kVersion | vcard::kName | vcard::kFormattedName |
                               vcard::kOrganization | vcard::kEmailOrTel | vcard::kAddress | vcard::kUid | vcard::kEnd);
  // The escaped semicolon belongs to the given name and does not begin the next part. Were it
  // taken for a separator, "Marie" would become the given name's neighbour and "Dr." would slip
  // out of the prefix.
  EXPECT_EQ(contact.n.given, "Ann;Marie");
  EXPECT_EQ(contact.n.prefix, "Dr.");
  EXPECT_EQ(contact.org.organization, "Example, Inc.");
  EXPECT_EQ(contact.org.unit, "Sales");
  ASSERT_EQ(contact.emails.size(), 2u);
  EXPECT_EQ(contact.emails[0].group, "item1");
  // The parameters stay as one string, quotes included. The colon in "a:b" does not end them,
  // since the value begins at the first colon outside quotes.
  EXPECT_EQ(contact.emails[0].params, "TYPE=INTERNET;X-NOTE=\"a:b\"");
  EXPECT_EQ(contact.emails[0].value, "ann@example.com");
  EXPECT_EQ(contact.addresses.at(0).street, "Main St. 5, left");
  EXPECT_EQ(contact.addresses[0].country, "Germany");
  // Escapes have to be resolved in one pass from left to right. The card has two backslashes
  // before "new", which give one backslash and leave the n alone; the later single backslash with
  // n gives the line break.
  EXPECT_EQ(contact.note.value, "C:\\new\nsecond line");
  EXPECT_FALSE(contact.IsNameFromAddress());

  // What the client does not interpret comes back byte for byte, and nothing changes any more.
  const std::string written = Rewrite(text);
  // The line breaks around the searched text make sure that a whole line matches and not a part of
  // a longer one.
  EXPECT_NE(written.find("\r\nitem1.EMAIL;TYPE=INTERNET;X-NOTE=\"a:b\":ann@example.com\r\n"), written.npos);
  EXPECT_NE(written.find("\r\nX-CUSTOM:a\\,b;c\\n\r\n"), written.npos);
  EXPECT_NE(written.find("\r\nNOTE:C:\\\\new\\nsecond line\r\n"), written.npos);
  // The first pass may rearrange the card, the second must not.
  EXPECT_EQ(Rewrite(written), written);
  // ORG has more parts here than the organization and the unit; the third has to survive with its
  // comma still escaped.
  EXPECT_NE(Rewrite("ORG:Inn;Kitchen;Night\\, late").find("\r\nORG:Inn;Kitchen;Night\\, late\r\n"), written.npos);
}

// Loosely written input is accepted: a byte order mark, bare line feeds, an empty line, a quote
// that is never closed, a line without a colon, and no END.
TEST(VCardTest, CardsOfAPhone) {
  ContactDetail contact;
  ASSERT_TRUE(
      vcard::ReadLines("\xEF\xBB\xBF"
                       "BEGIN:VCARD\nVERSION:2.1\nN:李伟\nADR;HOME:北京\nORG:示例公司\n\n"
                       "TEL;TYPE=\"HOME:12\nNOTE:long\n  and\n\t folded\nnonsense\nTITLE:\\",
                       &contact));
  // The byte order mark must not stick to the first line, or BEGIN would not be recognized.
  EXPECT_EQ(contact.flags & vcard::kBegin, vcard::kBegin);
  // A value without any semicolon is not taken for the first part: the name goes to the given
  // name, and the address below to the street.
  EXPECT_EQ(contact.n.given, "李伟");
  EXPECT_EQ(contact.addresses.at(0).street, "北京");
  EXPECT_EQ(contact.org.organization, "示例公司");
  EXPECT_EQ(contact.tels.at(0).value, "12");
  // Unfolding removes the line break and exactly one space or tab. Of the two spaces before "and"
  // one remains, as does the space after the tab, which gives "long and folded".
  EXPECT_EQ(contact.note.value, "long and folded");
  EXPECT_EQ(contact.title.value, "\\");
  // The line "nonsense" has no colon and is dropped instead of being kept as an unknown property.
  EXPECT_TRUE(contact.others.empty());
}

// The contact offers 100 numbers and 100 addresses, but the 50 beyond that of each kind must still
// be written.
TEST(VCardTest, AllNumbersStayHoweverFewOfThemAreShown) {
  std::string text = "FN:x\r\n";
  for (int i = 0; i < 150; ++i) text += "TEL:" + std::to_string(i) + "\r\nADR:;;" + std::to_string(i) + ";;;;\r\n";
  ContactDetail contact;
  ASSERT_TRUE(vcard::ReadLines(text, &contact));
  EXPECT_EQ(contact.tels.size(), 100u);
  EXPECT_EQ(contact.addresses.size(), 100u);
  const std::string written = Rewrite(text);
  for (int i = 0; i < 150; ++i) {
    // With the line breaks on both sides, "TEL:1" is not found by mistake in "TEL:10".
    EXPECT_TRUE(written.contains("\r\nTEL:" + std::to_string(i) + "\r\n")) << i;
    EXPECT_TRUE(written.contains("\r\nADR:;;" + std::to_string(i) + ";;;;\r\n")) << i;
  }
}

// Each with an edit of the name: what the card says besides stays in the words of the program that wrote it.
TEST(VCardTest, AnEditLeavesTheOtherLinesAsTheyCame) {
  // The second of a pair is the line expected after the edit; null means that the first must come
  // back unchanged.
  const std::pair<const char*, const char*> kLines[] = {
      {"UID:urn:uuid:4fbe8971-0bc3", nullptr},
      {"UID:a\\,b;c", nullptr},
      {"ORG:Frame\\, Light & Co.;Print\\; Web;", nullptr},
      {"N:Stevenson;John;Philip,Paul;Dr.;Jr.,M.D.", nullptr},
      {"ADR;type=HOME:;;Main St 5\\nBack door\\; left;Ljubljana;;1000;Slovenia", nullptr},
      {"NOTE:At 10:30 see https://example.com/x", nullptr},
      // Once written by this client, and then by a server that took the backslashes for text.
      {"NOTE:At 10\\:30", "NOTE:At 10:30"},
      {"UID:urn\\:uuid\\:4fbe", "UID:urn:uuid:4fbe"},
      {"X-QX-ADDRESSBOOK-MEMBER:urn\\\\:uuid\\\\:4fbe", "X-QX-ADDRESSBOOK-MEMBER:urn:uuid:4fbe"}};
  for (const auto& [line, expected] : kLines) {
    ContactDetail contact;
    ASSERT_TRUE(vcard::ReadLines(std::string("FN:Old\r\n") + line, &contact));
    // The colon in the new name must be written without a backslash.
    contact.SetFormattedName("New: name");
    std::string text;
    vcard::WriteVCard(contact, &text);
    // The whole list is compared, so no line may be added, lost or moved. BEGIN and VERSION are
    // supplied by the writer, and the last, empty entry is what follows the final line break.
    EXPECT_EQ(vcard::SplitLines(text), (std::vector<std::string>{"BEGIN:VCARD", "VERSION:3.0", "FN:New: name",
                                                                 expected ? expected : line, "END:VCARD", ""}));
  }
}

// Version 2.1 text is decoded: =0D=0A turns into an escaped line break, =3B into an escaped
// semicolon, and a bare WORK into TYPE=WORK. From version 4.0 the tel: and data: forms are turned
// into plain values, and PREF=1 becomes TYPE=pref.
TEST(VCardTest, CardsOfOtherVersionsAreReadAndWrittenAsOurs) {
  const std::pair<const char*, std::vector<std::string>> kCards[] = {
      {"BEGIN:VCARD\r\nVERSION:2.1\r\nFN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=E5=BC=A0=E4=B8=89\r\n"
       "NOTE;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=E7=AC=AC=0D=0A=\r\n=E7=AC=AC=3B=E4=BA=8C\r\n"
       "TEL;WORK;VOICE:1\r\nEMAIL:san@example.com\r\nPHOTO;ENCODING=BASE64;JPEG:QUI=\r\n\r\nEND:VCARD",
       {"FN:张三", "EMAIL:san@example.com", "TEL;TYPE=WORK;TYPE=VOICE:1", "NOTE:第\\n第\\;二",
        "PHOTO;ENCODING=b;TYPE=JPEG:QUI="}},
      {"BEGIN:VCARD\r\nVERSION:4.0\r\nFN:Ada\r\nTEL;VALUE=uri;PREF=1;TYPE=\"voice,home\":tel:+44-20\r\n"
       "PHOTO:data:image/png;base64,QUI=\r\nX-CUSTOM;X-P=\"a:b;c\":keep\\, me\r\nEND:VCARD",
       {"FN:Ada", "TEL;TYPE=pref;TYPE=voice,home:+44-20",
        "PHOTO;ENCODING=b;TYPE=png:QUI=", "X-CUSTOM;X-P=\"a:b;c\":keep\\, me"}}};
  for (const auto& [text, expected] : kCards) {
    std::vector<std::string> lines = vcard::SplitLines(Rewrite(text));
    // BEGIN and VERSION at the front, END and the empty rest at the back are the same for both
    // cards and are cut off before comparing.
    lines.erase(lines.begin(), lines.begin() + 2);
    lines.resize(lines.size() - 2);
    EXPECT_EQ(lines, expected);
    // A card that was merely put into our notation must not count as edited, or the client would
    // send changes that nobody made.
    EXPECT_EQ(vcard::MergeEdits(text, text, Rewrite(text)), vcard::MergeCards(text, {})) << "nothing was edited";
  }
  ContactDetail group;
  // A group of version 4.0 is refused as a whole instead of being read as a person called "Club".
  EXPECT_FALSE(vcard::ReadLines("BEGIN:VCARD\r\nVERSION:4.0\r\nKIND:group\r\nFN:Club\r\nEND:VCARD", &group));
}

// Of several titles, companies or notes the last one is shown, and the edit replaces that one
// only. The earlier ones are written before it, so that the next reading shows the same one again.
// The empty ORG line disappears.
TEST(VCardTest, AnEditKeepsTheTitlesAndNotesThatAreNotShown) {
  ContactDetail contact;
  ASSERT_TRUE(
      vcard::ReadLines("FN:Bo\nTITLE:Boss\\, retired\nORG:;\nNOTE:one\nTITLE:Cook\nORG:Inn\nNOTE:two", &contact));
  EXPECT_EQ(contact.title.value, "Cook");
  contact.SetTitle("Chef");
  std::string text;
  vcard::WriteVCard(contact, &text);
  EXPECT_EQ(text,
            "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Bo\r\nTITLE:Boss\\, retired\r\nNOTE:one\r\nORG:Inn\r\nTITLE:Chef\r\n"
            "NOTE:two\r\nEND:VCARD\r\n");
  EXPECT_EQ(Rewrite(text), text);
}

// Each case has the lines, the name shown and the lines after the edit. The first name wins,
// unless another is marked as preferred; a blank one is passed over and not written. The shown
// name goes to the top and the others behind the note.
TEST(VCardTest, AnEditKeepsTheNamesThatAreNotShown) {
  for (const auto& [names, shown, edited] :
       std::vector<std::array<std::string, 3>>{{"FN:Nele Wolke\r\nFN;LANGUAGE=en:Nele Cloud\r\n", "Nele Wolke",
                                                "FN:Nele\r\nNOTE:x\r\nFN;LANGUAGE=en:Nele Cloud\r\n"},
                                               {"FN:Nele Cloud\r\nFN;TYPE=pref:Nele Wolke\r\n", "Nele Wolke",
                                                "FN;TYPE=pref:Nele\r\nNOTE:x\r\nFN:Nele Cloud\r\n"},
                                               {"FN: \r\nFN:Nele Wolke\r\n", "Nele Wolke", "FN:Nele\r\nNOTE:x\r\n"}}) {
    ContactDetail contact;
    ASSERT_TRUE(vcard::ReadLines(names + "NOTE:x", &contact));
    EXPECT_EQ(contact.fn.value, shown);
    contact.SetFormattedName("Nele");
    std::string text;
    vcard::WriteVCard(contact, &text);
    EXPECT_EQ(text, "BEGIN:VCARD\r\nVERSION:3.0\r\n" + edited + "END:VCARD\r\n");
    EXPECT_EQ(Rewrite(text), text);
  }
}

// The first card is the base. Its empty N is filled from the next card that has one, while its
// birthday stays and the differing one is kept under an X-QX-OTHER name. "Bo " with a space is no
// other name, and the empty lines of the last card add nothing.
TEST(VCardTest, AMergedCardHasOneNameAndRemembersTheOthers) {
  const std::string_view other = "FN:Bo \nN;LANGUAGE=en:Li;Robert;;;\nBDAY:1990-01-02";
  const std::string merged =
      vcard::MergeCards("FN:Bo\nN:;;;;\nBDAY:1990-02-01\nEND:VCARD", {"FN:Bo\nN:Li;Bo;;;", other, "FN:\nN:;"});
  const std::string others = "X-QX-OTHER-N;LANGUAGE=en:Li;Robert;;;\r\nX-QX-OTHER-BDAY:1990-01-02\r\nEND:VCARD\r\n";
  EXPECT_EQ(merged, "FN:Bo\r\nN:Li;Bo;;;\r\nBDAY:1990-02-01\r\n" + others);
  // Merging a card in again must not pile up the same remembered lines.
  EXPECT_EQ(vcard::MergeCards(merged, {other}), merged);
  EXPECT_TRUE(Rewrite(merged).ends_with(others));
}

// Each edit was sent, and nobody knows whether it came there.
TEST(VCardTest, EditsAfterLostAnswersAreNotTakenForTheWorkOfOthers) {
  const auto make = [](const std::string& lines) { return "BEGIN:VCARD\r\nFN:Bo\r\n" + lines + "END:VCARD\r\n"; };
  // The known text is a row of cards, one for each state that was sent, and the server may hold
  // either of them.
  const std::string known = make("NOTE:first\r\nTEL:1\r\n") + make("NOTE:second\r\nTEL:1\r\nTEL:2\r\n");
  const std::string third = make("TEL:1\r\nTEL:2\r\nNOTE:third\r\n");
  for (const char* there : {"NOTE:first\r\nTEL:1\r\n", "NOTE:second\r\nTEL:1\r\nTEL:2\r\n"}) {
    EXPECT_EQ(vcard::MergeEdits(known, make(there), third), third) << there;
  }
  // TEL:1 is in both known states but not on the server, so somebody else took it out. It stays
  // out, although our edit still has it.
  EXPECT_EQ(vcard::MergeEdits(known, make("NOTE:second\r\nTEL:2\r\n"), third), make("TEL:2\r\nNOTE:third\r\n"));
  // Going back to an earlier note is an edit like others: "first" is known, too, yet it must
  // replace "second".
  EXPECT_EQ(vcard::MergeEdits(known, make("NOTE:second\r\n"), make("NOTE:first\r\n")), make("NOTE:first\r\n"));
  // One of two names is edited here while a number was added there. Both changes are kept, and the
  // second name stays in its place.
  EXPECT_EQ(vcard::MergeEdits(make("FN:Anna\r\nFN:安娜\r\n"), make("FN:Anna\r\nFN:安娜\r\nTEL:1\r\n"),
                              make("FN:Berta\r\nFN:安娜\r\n")),
            make("FN:Berta\r\nFN:安娜\r\nTEL:1\r\n"));
  // Of several companies another one is shown, or one that was only remembered.
  for (const auto& [before, edited] : {std::pair{"ORG:Bar\r\nORG:Inn\r\n", "ORG:Bar\r\nORG:Pub\r\n"},
                                       {"ORG:Bar\r\nX-QX-OTHER-ORG:Inn\r\n", "ORG:Inn\r\nX-QX-OTHER-ORG:Inn\r\n"}}) {
    EXPECT_EQ(vcard::MergeEdits(make(before), make(before + std::string("TEL:1\r\n")), make(edited)),
              make(edited + std::string("TEL:1\r\n")));
  }
}

// Number spellings are evened out, and one number in common is enough. A birthday without a year
// fits one with the same day, and an empty one contradicts nothing. Two different birthdays,
// however, outweigh a common number.
TEST(VCardTest, TwoWithOneNameAndAddressMayBeTwoPeople) {
  const struct {
    const char *one, *other;
    bool two;
  } cases[] = {{"TEL:+49 171 1234567", "TEL:0171/1234567\nNOTE:x", false},
               {"TEL:1\nTEL:2", "TEL:2\nTEL:3", false},
               {"TEL:1", "TEL:2", true},
               {"BDAY:1950-05-05", "BDAY:--0505", false},
               {"BDAY:", "BDAY:1985-06-06", false},
               {"BDAY:1950-05-05\nTEL:1", "BDAY:19850606\nTEL:1", true}};
  for (const auto& [one, other, two] : cases) {
    EXPECT_EQ(vcard::AreOfTwo(vcard::Traits(one), vcard::Traits(other)), two) << one << " " << other;
  }
}

// The group mark and the members have to come from the written lines alone, since the contact that
// reads them starts as a person.
TEST(VCardTest, Groups) {
  ContactDetail group(kContactGroup);
  group.SetFormattedName("Friends");
  group.SetKind("group");
  group.AddMember("u-1");
  group.AddMember("u-2");
  std::string text;
  vcard::WriteVCard(group, &text);
  ContactDetail read(kPersonalContact);
  ASSERT_TRUE(vcard::ReadLines(text, &read));
  EXPECT_EQ(read.type, kContactGroup);
  EXPECT_EQ(read.GetMembers(), (std::set<std::string>{"u-1", "u-2"}));
  // A phone has taken out the one and added another; it knows only its own lines.
  text.replace(text.find("urn:uuid:u-1"), 12, "urn:uuid:u-3");
  // A fresh contact makes sure that no member of the first reading is left over.
  read = ContactDetail(kPersonalContact);
  ASSERT_TRUE(vcard::ReadLines(text, &read));
  EXPECT_EQ(read.type, kContactGroup);
  EXPECT_EQ(read.GetMembers(), (std::set<std::string>{"u-2", "u-3"}));
  EXPECT_FALSE(vcard::ReadLines("", &read));
}

TEST(VCardTest, LongLinesAreFoldedBetweenCharacters) {
  ContactDetail contact;
  contact.SetNote(std::string(69, 'x') + "😀" + std::string(100, 'y'));  // unit 75 is the character's first half
  // Two million characters must pass through folding and unfolding without a loss.
  contact.others.push_back({.name = "PHOTO", .value = std::string(2000000, 'a')});
  std::string text;
  vcard::WriteVCard(contact, &text);
  // The fold comes before the emoji, not within it, and adds one space that the reading below
  // takes away again.
  EXPECT_NE(text.find("x\r\n 😀"), text.npos);
  ContactDetail read;
  ASSERT_TRUE(vcard::ReadLines(text, &read));
  EXPECT_EQ(read.note.value, contact.note.value);
  EXPECT_EQ(read.others.at(0).value, contact.others[0].value);
}

TEST(ContactDetailTest, NamesThatAreOnlyTheAddress) {
  const auto is_from_address = [](const char* name, std::vector<const char*> addresses) {
    ContactDetail contact;
    contact.SetFormattedName(name);
    for (const char* address : addresses) contact.AddEmail(address);
    return contact.IsNameFromAddress();
  };
  EXPECT_TRUE(is_from_address("", {"li@example.com"}));
  EXPECT_TRUE(is_from_address("Li", {}));
  EXPECT_TRUE(is_from_address("li", {"li@example.com"}));
  EXPECT_TRUE(is_from_address("li@example.com", {"li@example.com"}));
  EXPECT_FALSE(is_from_address("Li", {"li@example.com"}));
  EXPECT_FALSE(is_from_address("li", {"li@example.com", "li@work.example"}));
}

}  // namespace
}  // namespace entity
