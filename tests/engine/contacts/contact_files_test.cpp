#include "engine/contacts/contact_files.h"

#include <gmock/gmock.h>

#include "engine/contacts/contact_fields.h"
#include "shared/charset.h"

namespace {

std::string Describe(const entity::ContactDetail& card) {
  std::string text = card.fn.value + "|" + card.n.family + "|" + card.n.given;
  for (const auto& email : card.emails) text += "|" + email.value;
  for (const auto& tel : card.tels) text += "|" + tel.params + "=" + tel.value;
  return text + (card.note.value.empty() ? "" : "|" + card.note.value);
}

TEST(ContactFilesTest, CardsOfOtherProgramsAreReadAsTheirAuthorsMeant) {
  const std::string gbk = [] {
    std::string bytes;
    shared::ConvertUtf8ToCharset("BEGIN:VCARD\nVERSION:3.0\nFN:沈青禾 北岸印厂的设计师\nN:沈;青禾\nEND:VCARD\n", "gbk",
                                 &bytes);
    return bytes;
  }();
  const std::pair<std::string, const char*> kCases[] = {
      {gbk, "沈青禾 北岸印厂的设计师|沈|青禾"},
      // 2.1: quoted-printable with soft line ends, kinds without a name
      {"BEGIN:VCARD\r\nVERSION:2.1\r\nN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=E6=B2=88;=E9=9D=92=\r\n=E7=A6=BE\r\n"
       "TEL;CELL;VOICE:123\r\nNOTE;ENCODING=QUOTED-PRINTABLE:a=0D=0Ab\r\nEND:VCARD\r\n",
       "沈青禾|沈|青禾|TYPE=CELL;TYPE=VOICE=123|a\nb"},
      // A fold within a character
      {"BEGIN:VCARD\r\nFN:\xE6\xB2\r\n \x88\xE9\x9D\x92\r\nEMAIL:a@b.example\r\nEND:VCARD", "沈青|沈青||a@b.example"},
      {"\xEF\xBB\xBF"
       "BEGIN:VCARD\nVERSION:4.0\nTEL;VALUE=uri:tel:+86-10\nEMAIL:ann@b.example\nEND:VCARD",
       "ann|ann||ann@b.example|VALUE=uri=+86-10"}};
  for (const auto& [bytes, expected] : kCases) {
    const qx::ContactFile file = qx::ReadContactCards(bytes);
    ASSERT_EQ(file.contacts.size(), 1u) << expected;
    EXPECT_EQ(Describe(file.contacts[0]), expected);
  }
}

TEST(ContactFilesTest, ABrokenCardCostsOnlyItselfAndGroupsAreNoPeople) {
  const qx::ContactFile file = qx::ReadContactCards(
      "BEGIN:VCARD\nFN:A\nBEGIN:VCARD\nNOTE:\nEND:VCARD\njunk\nBEGIN:VCARD\nKIND:group\nFN:Friends\nEND:VCARD\n"
      "BEGIN:VCARD\nX-ADDRESSBOOKSERVER-KIND:group\nFN:More\nEND:VCARD\nBEGIN:VCARD\nFN:B\n");
  ASSERT_EQ(file.contacts.size(), 2u);
  EXPECT_EQ(file.contacts[1].fn.value, "B");
  EXPECT_EQ(file.failed, 1);
}

TEST(ContactFilesTest, ARecordOfATableBecomesOneCard) {
  using namespace qx;
  entity::ContactDetail card(1);
  ASSERT_TRUE(
      ReadContactRecord({"", "SMTP", "a@b.example ::: c@d.example", "Road 1", "Town", "1", "Second road", "Mobile"},
                        {kNameField, kEmailField, kEmailField, kAddressField, kAddressField, kTelephoneField,
                         kAddressField, kTelephoneField},
                        &card));
  EXPECT_EQ(Describe(card), "a|a||a@b.example|c@d.example|=1");
  ASSERT_EQ(card.addresses.size(), 2u);
  EXPECT_EQ(card.addresses[0].street, "Road 1 Town");
  entity::ContactDetail empty(1);
  EXPECT_FALSE(ReadContactRecord({"", "x"}, {kNameField, kNoField}, &empty));
}

}  // namespace
