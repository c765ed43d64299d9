#include "engine/import/old_address_book.h"

#include <gmock/gmock.h>

#include "tests/engine/import/old_client.h"

namespace migration {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

OldAddressBook Read(const test::OldAddressBookWriter& writer, const std::string& missing = {}) {
  const test::TemporaryFolder folder;
  writer.Write(folder / "address");
  platform::DeletePath(folder / missing, false);
  const auto find = [&](const char* name) { return platform::FindIgnoringCase(folder.path(), name); };
  OldAddressBook book;
  ReadOldAddressBook(
      find("address.indx"), find("address.mbox"), "li", [] { return false; }, &book);
  return book;
}

std::vector<std::string> NamesOf(const OldAddressBook& book) {
  std::vector<std::string> names;
  for (const entity::ContactDetail& contact : book.contacts) names.push_back(contact.fn.value);
  return names;
}

std::string MakeContinuation(int32_t size, int32_t next) {
  std::string block(512, '\0');
  test::Put<int32_t>(&block, 0, -1);
  test::Put<int32_t>(&block, 4, size);
  test::Put<int32_t>(&block, 8, next);
  return block;
}

TEST(OldAddressBookTest, AContactSaysAllThatItSaid) {
  test::OldAddressBookWriter writer;
  writer.Add("陆远", "lu@example.com,lu@example.org",
             "Name:陆\r\nNickName:阿远\r\nMobile:139\r\nofficeTel:010-1\r\nCompany:山雀\r\nOfPosition:编辑\r\n"
             "Province:江苏\r\nCity:苏州\r\nPostCode:215000\r\nEmails:lu@example.com,lu@example.org\r\n"
             "BackInfo:一\r\nBackInfo:二\r\nBirthday:5-1\r\nHomePage:http://lu.example:80/a\r\n");
  const OldAddressBook book = Read(writer);
  ASSERT_EQ(book.contacts.size(), 1u);
  const entity::ContactDetail& contact = book.contacts[0];
  EXPECT_EQ(contact.fn.value, "陆(阿远)");
  EXPECT_EQ(contact.tels.size(), 2u);
  EXPECT_EQ(contact.emails.size(), 2u);
  EXPECT_EQ(contact.org.organization, "山雀");
  EXPECT_EQ(contact.title.value, "编辑");
  ASSERT_EQ(contact.addresses.size(), 1u);
  EXPECT_EQ(contact.addresses[0].street, "江苏苏州,215000");
  EXPECT_EQ(contact.note.value, "一\n二;生日：5-1;个人网站：http://lu.example:80/a");
  EXPECT_EQ(Read(writer).contacts[0].uid.value, contact.uid.value);
}

TEST(OldAddressBookTest, WhatIsDamagedHarmsNoneOfTheOthers) {
  test::OldAddressBookWriter writer;
  // Its rest lies behind the next contact; a scan that went on from there would miss that one.
  writer.Add("Anna", "a@example.org,b@example.org", "Name:Anna\n", {}, 1 << 24 | 2);
  writer.Add("Bert", "bert1@example.org", "Name:Bert\n");
  writer.index_ += MakeContinuation(488, -1);
  writer.Add("Too long", "x@example.org", "Name:x\n", MakeContinuation(4000, -1), 1 << 24 | 4);
  writer.Add("Circle", "c1@example.org", "Name:Circle\n", {}, 100u << 24 | 2);
  writer.Add("Cut", "cut1@example.org", "Name:Cut\n", {}, 1 << 24 | 4000);
  writer.Add("Carl", "carl1@example.org", "Name:Carl\n");
  std::string endless(512, 'x');
  test::Put<int32_t>(&endless, 0, writer.CountBlocks());
  test::Put<int32_t>(&endless, 0x0D, 0);
  endless[4] = 0;
  writer.index_ += endless;
  const OldAddressBook book = Read(writer);
  EXPECT_THAT(NamesOf(book), ElementsAre("Anna", "Bert", "Circle", "Carl"));
  EXPECT_THAT(book.damaged, ElementsAre("Too long", "Cut", "#8"));
}

TEST(OldAddressBookTest, WhatAMissingOrCutFileHeldIsNamed) {
  test::OldAddressBookWriter writer;
  writer.Add("Anna", "anna1@example.org", "Name:Anna\n");
  writer.Add("bo", "bo@example.org", "Name:bo\n");  // collected by the program
  writer.Add("Bert", "bert1@example.org", "Name:Bert\n");
  EXPECT_THAT(Read(writer, "address.mbox").damaged, ElementsAre("Anna", "Bert"));
  EXPECT_THAT(Read(writer, "address.indx").damaged, ElementsAre("Anna", "bo", "Bert"));
  writer.index_.resize(writer.index_.size() - 512 + 0x12 + 6);
  EXPECT_THAT(Read(writer).damaged, ElementsAre("#2"));
  EXPECT_THAT(NamesOf(Read(writer)), ElementsAre("Anna"));
  writer.Add("Carl", "carl1@example.org", "Name:Carl\nEmails:carl1@example.org\n");
  writer.index_.resize(1024);
  EXPECT_THAT(Read(writer).damaged, ElementsAre("bo", "Bert"));
  EXPECT_THAT(NamesOf(Read(writer)), ElementsAre("Anna", "Carl"));
  EXPECT_THAT(Read({}).damaged, IsEmpty());
}

TEST(OldAddressBookTest, EntriesThatTheProgramCollectedStayBehind) {
  test::OldAddressBookWriter writer;
  writer.Add("li", "li@example.org", "Name:li\n");
  writer.Add("li@example.org", "li@example.org", "Name:x\n");
  writer.Add("", "wang@example.org", "Name:y\n");
  EXPECT_THAT(Read(writer).contacts, IsEmpty());
  writer.index_[512 + 0x11] = 4;  // the user has put it there
  EXPECT_THAT(NamesOf(Read(writer)), ElementsAre("li"));
}

TEST(OldAddressBookTest, GroupsCountTheEntriesThatWereRead) {
  test::OldAddressBookWriter writer;
  writer.Add("Anna", "anna1@example.org", "Name:Anna\n");
  writer.Add("同事", "a,b", "Members:0 2 -1 7 x 99999999999999999999\n");
  writer.Add("Bert", "bert1@example.org", "Name:Bert\n");
  const OldAddressBook book = Read(writer);
  ASSERT_EQ(book.groups.size(), 1u);
  EXPECT_EQ(book.groups[0].name, "同事");
  EXPECT_THAT(book.groups[0].members, ElementsAre(book.contacts[0].uid.value, book.contacts[1].uid.value));
  writer.texts_[0] = 'x';  // nobody takes the place of one that is damaged
  EXPECT_THAT(Read(writer).groups.at(0).members, ElementsAre(book.contacts[1].uid.value));
}

}  // namespace
}  // namespace migration
