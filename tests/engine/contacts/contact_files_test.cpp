/*
 * Reads contacts from the text of files and from rows of tables and compares them with what a
 * person would expect. Cards go through ReadContactCards, which takes raw bytes; rows go through
 * ReadContactRecord, which takes the cells with a parallel list of field kinds. Those kinds come
 * from GuessContactField, one heading at a time, and SeparateAddresses then corrects the whole
 * list. Describe flattens a contact into one string, so that one comparison covers names,
 * addresses of mail, telephones and the note.
 */
#include "engine/contacts/contact_files.h"

#include <gmock/gmock.h>

#include "engine/contacts/contact_fields.h"
#include "shared/charset.h"

namespace {

// The order is full name, family name, given name, then emails, telephones and a note if there is
// one. A telephone without parameters shows as "|=1". Postal addresses and the company are left
// out, so a test that cares for them must check them itself.
std::string Describe(const entity::ContactDetail& card) {
  std::string text = card.fn.value + "|" + card.n.family + "|" + card.n.given;
  for (const auto& email : card.emails) text += "|" + email.value;
  for (const auto& tel : card.tels) text += "|" + tel.params + "=" + tel.value;
  return text + (card.note.value.empty() ? "" : "|" + card.note.value);
}

TEST(ContactFilesTest, CardsOfOtherProgramsAreReadAsTheirAuthorsMeant) {
  // The bytes are converted at run time and carry no CHARSET, so the reader has nothing but the
  // bytes themselves to tell the encoding by.
  const std::string gbk = [] {
    std::string bytes;
    shared::ConvertUtf8ToCharset("BEGIN:VCARD\nVERSION:3.0\nFN:沈青禾 北岸印厂的设计师\nN:沈;青禾\nEND:VCARD\n", "gbk",
                                 &bytes);
    return bytes;
  }();
  // Cards without FN or N get the missing part from what is there: 沈 and 青禾 join to 沈青禾 without a
  // space, an FN alone becomes the family name as well, and with neither the name is what stands
  // before the @, as ann. The byte order mark and the "tel:" of a URI must not reach the values.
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
       "ann|ann||ann@b.example|=+86-10"}};
  for (const auto& [bytes, expected] : kCases) {
    const qx::ContactFile file = qx::ReadContactCards(bytes);
    ASSERT_EQ(file.contacts.size(), 1u) << expected;
    EXPECT_EQ(Describe(file.contacts[0]), expected);
  }
}

TEST(ContactFilesTest, ABrokenCardCostsOnlyItselfAndGroupsAreNoPeople) {
  // Five cards begin here. Two become contacts, one is counted as failed and the two groups count
  // as neither. B has no END:VCARD and is still read.
  const qx::ContactFile file = qx::ReadContactCards(
      "BEGIN:VCARD\nFN:A\nBEGIN:VCARD\nNOTE:\nEND:VCARD\njunk\nBEGIN:VCARD\nKIND:group\nFN:Friends\nEND:VCARD\n"
      "BEGIN:VCARD\nX-ADDRESSBOOKSERVER-KIND:group\nFN:More\nEND:VCARD\nBEGIN:VCARD\nFN:B\n");
  ASSERT_EQ(file.contacts.size(), 2u);
  EXPECT_EQ(file.contacts[1].fn.value, "B");
  EXPECT_EQ(file.failed, 1);
}

TEST(ContactFilesTest, ARecordOfATableBecomesOneCard) {
  using namespace qx;
  entity::ContactDetail card(entity::kPersonalContact);
  // Cells and kinds match by position. "SMTP" and "Mobile" sit in columns of emails and telephones
  // but are neither, so they are dropped. One cell may hold several addresses, parted by colons,
  // quotes or line breaks. The name is empty, so "a" comes from the first address.
  ASSERT_TRUE(ReadContactRecord({"", "SMTP", "a@b.example ::: \"c@d.example\r\ne@f.example", "Road 1", "Town", "1",
                                 "Second road", "Mobile", "Two\r\nlines"},
                                {kNameField, kEmailField, kEmailField, kAddressField, kAddressField, kTelephoneField,
                                 kAddressField, kTelephoneField, kNoteField},
                                &card));
  EXPECT_EQ(Describe(card), "a|a||a@b.example|c@d.example|e@f.example|=1|Two\nlines");
  // Neighbouring address columns are joined with a space. The one behind the telephone column
  // begins a second address, even without kNextAddressField.
  ASSERT_EQ(card.addresses.size(), 2u);
  EXPECT_EQ(card.addresses[0].street, "Road 1 Town");

  const std::vector<int> names = {kNameField, kGivenNameField, kMiddleNameField, kFamilyNameField};
  // An empty full name is put together from the parts, with spaces in the order given, middle,
  // family, or family first and unspaced for Chinese. A full name that is there wins, unless it
  // only repeats the given name: "Ann" with the family name "Lee" becomes "Ann Lee".
  const std::pair<std::vector<std::string>, const char*> kNames[] = {
      {{"", "Ann", "B.", "Lee"}, "Ann B. Lee|Lee|Ann"},
      {{"", "青禾", "", "沈"}, "沈青禾|沈|青禾"},
      {{"Dr. Ann Lee", "Ann", "", "Lee"}, "Dr. Ann Lee|Lee|Ann"},
      {{"Ann", "", "", "Lee"}, "Ann Lee|Lee|Ann"},
      {{"Harbour Press", "", "", ""}, "Harbour Press|Harbour Press|"}};
  for (const auto& [values, expected] : kNames) {
    entity::ContactDetail named(entity::kPersonalContact);
    EXPECT_TRUE(ReadContactRecord(values, names, &named));
    EXPECT_EQ(Describe(named), expected);
  }
  entity::ContactDetail empty(entity::kPersonalContact);
  // The "x" belongs to no field, so nothing remains to make a contact of.
  EXPECT_FALSE(ReadContactRecord({"", "x"}, {kNameField, kNoField}, &empty));
}

// The heads of tables as the common address books write them.
TEST(ContactFilesTest, ColumnsAreKnownByTheirNames) {
  using namespace qx;
  // Each pair holds the headings and the kinds expected after both calls. "Hotel" and "Estate"
  // contain "tel" and "state" and must stay without a field, while "WorkTel" is a telephone.
  // "Assistant's Name" and 经理姓名 name somebody else than the contact.
  const std::pair<std::vector<std::string>, std::vector<int>> kTables[] = {
      {{"Title", "First Name", "Middle Name", "Last Name", "Suffix", "Company", "Department", "Job Title",
        "Business Street", "Business City", "Home Street", "Home Country/Region", "Assistant's Name", "Mobile Phone",
        "E-mail Address", "E-mail Display Name", "Notes"},
       {kNoField, kGivenNameField, kMiddleNameField, kFamilyNameField, kNoField, kCompanyField, kDepartmentField,
        kPositionField, kAddressField, kAddressField, kNextAddressField, kAddressField, kNoField, kTelephoneField,
        kEmailField, kNoField, kNoteField}},
      {{"Name Prefix", "Phonetic First Name", "Organization Name", "Organization Title", "E-mail 1 - Value",
        "Address 1 - Label", "Address 1 - Formatted", "Address 1 - City", "Address 2 - City"},
       {kNoField, kNoField, kCompanyField, kPositionField, kEmailField, kNoField, kNoField, kAddressField,
        kNextAddressField}},
      {{"Name", "Mailing Address", "MailingCity", "Email", "Hotel", "WorkTel", "Estate", "Postal_Address"},
       {kNameField, kAddressField, kAddressField, kEmailField, kNoField, kTelephoneField, kNoField, kAddressField}},
      {{"姓", "名", "单位", "职务", "电子邮件地址", "移动电话", "商务地址 街道", "住宅地址 国家/地区", "国家",
        "经理姓名"},
       {kFamilyNameField, kGivenNameField, kCompanyField, kPositionField, kEmailField, kTelephoneField, kAddressField,
        kNextAddressField, kAddressField, kNoField}}};
  for (const auto& [columns, expected] : kTables) {
    std::vector<int> fields;
    for (const std::string& column : columns) fields.push_back(GuessContactField(column));
    // A single heading cannot tell that it opens a second address. Only beside "Business Street"
    // does "Home Street" become kNextAddressField, and "Home Country/Region" then continues that
    // address.
    SeparateAddresses(columns, &fields);
    EXPECT_EQ(fields, expected) << columns.front();
  }
}

}  // namespace
