/*
 * Runs the contacts storage against real database files in a temporary folder: saving vCards,
 * reading and searching what is derived from them, deleting, and opening files that are damaged or
 * have an older layout. A card goes in through ContactsStorage, which gives it a CID, and
 * providers taken from the same storage read the results back. Initialize has to come before a
 * provider is used, and Close before the file is changed by a second connection or by DamagePages.
 * The last two tests do without an open storage: they format postal addresses and write and read
 * an address book file.
 */
#include "storage/contacts/contacts_storage.h"

#include <gtest/gtest.h>

#include "platform/files/files.h"
#include "shared/paths.h"
#include "storage/base/damaged_databases.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contact_tables.h"
#include "storage/contacts/contact_text.h"
#include "storage/contacts/contact_view_provider.h"
#include "storage/contacts/drq_address_book.h"
#include "storage/contacts/qun_providers.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/storage/damage.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

// The storage is handed over closed. Tests call Initialize themselves, so that they can first put
// an older database in place or look at the state before it.
class ContactsStorageTest : public testing::Test {
 protected:
  // The folder has to be registered before a test calls Initialize, because the tests expect to
  // find the database at folder_ / "contacts.db".
  void SetUp() override {
    shared::RegisterPathProvider(folder_.path());
    contacts_ = ContactsStorage::GetInstance();
  }
  // Runs before the members are destroyed, so the database is closed while its folder still
  // exists. Close must also bear a storage that was not initialized, as after PostalAddresses.
  void TearDown() override {
    contacts_->Close();
    shared::RegisterPathProvider("");
  }

  // The lines come without a newline at their end, which is added here: "FN:a" gives a card of
  // four lines, with FN:a as the third.
  static entity::VCard MakeCard(const std::string& lines, int64_t account_id = 7) {
    return {.AccountId = account_id,
            .Type = entity::kPersonalContact,
            .Raw = "BEGIN:VCARD\nVERSION:3.0\n" + lines + "\nEND:VCARD\n"};
  }
  // SaveContact writes the new CID into the card it is given, so the id is read after the call. A
  // failed save is reported but does not end the test.
  int64_t Save(const std::string& lines, int64_t account_id = 7) {
    entity::VCard card = MakeCard(lines, account_id);
    EXPECT_TRUE(contacts_->SaveContact(&card, true));
    return card.CID;
  }

  // Built first and therefore destroyed last, after the folder. The storage below is borrowed from
  // its singleton and is not deleted here.
  platform::ExitManager exit_manager_;
  const test::TemporaryFolder folder_;
  ContactsStorage* contacts_ = nullptr;
};

// A card takes about 550 bytes, so some seven fit on a page of 4096 and a hundred fill about
// fifteen, well above the five that DamagePages asks for. With fifteen pages, place 0.5 is index
// 7, in the middle of the table.
TEST_F(ContactsStorageTest, ADamagedPageCostsOnlyItsCards) {
  ASSERT_TRUE(contacts_->Initialize());
  constexpr int64_t kCards = 100;
  for (int i = 0; i < kCards; ++i) Save("FN:Li\nUID:" + std::to_string(i) + "\nNOTE:" + std::string(500, 'n'));
  contacts_->Close();
  DamagePages(folder_ / "contacts.db", "VCard", {0.5});
  // Asks for one card at a time, so that an unreadable card costs one miss and does not end a scan
  // of the whole table. The ids run from 1 because the table is new.
  const auto count = [&] {
    std::vector<entity::VCard> cards;
    for (int64_t id = 1; id <= kCards; ++id) {
      entity::VCard card;
      if (contacts_->vcard_provider()->GetVCard(id, &card)) cards.push_back(card);
    }
    return static_cast<int64_t>(cards.size());
  };
  for (const bool marked : {true, false}) {  // the first start meets the damage, the second mends it
    ASSERT_TRUE(contacts_->Initialize());
    // One page holds about seven cards, so a loss of twenty or more would mean that readable pages
    // were given up too.
    EXPECT_GT(count(), kCards - 20);
    contacts_->Close();
    EXPECT_EQ(IsMarkedForRescue(folder_ / "contacts.db"), marked);
  }
  // The mended database does not replace the evidence: the damaged file is kept under another
  // path, which the last report names.
  EXPECT_TRUE(platform::PathExists(TakeDamagedDatabases().back().kept_as));
}

TEST_F(ContactsStorageTest, CardsAreReadAndFound) {
  ASSERT_TRUE(contacts_->Initialize());
  const int64_t li = Save(
      "FN:Li Wei\nUID:li\nEMAIL:li@example.com\nEMAIL:wei_li@example.org\nTEL:123\nORG:Maker;Unit\nMARKED:1\n"
      "ADR:;;Street 1;Town;;12345;Land");
  const int64_t friends = Save("FN:Friends\nX-QX-ADDRESSBOOK-KIND:group\nX-QX-ADDRESSBOOK-MEMBER:li\nUID:g");
  // Has no FN, so the name is put together from N, family name first: Bo;Al becomes "Al Bo". The
  // address begins with "wei" to tell the searches below apart.
  Save("N:Bo;Al;;;\nEMAIL:weird@example.com");

  entity::ContactEx contact;
  ASSERT_TRUE(contacts_->contact_ex_provider()->GetByCid(li, &contact));
  EXPECT_EQ(contact.Name, "Li Wei");
  EXPECT_EQ(contact.NameIndex, "L");
  EXPECT_TRUE(contact.Starred);
  EXPECT_FALSE(contact.InComplete);
  std::vector<entity::ContactExData> values;
  // The address leaves out empty parts and the postal code, so ";;Street 1;Town;;12345;Land" reads
  // "Street 1, Town, Land". The second part of ORG is found in Data[1].
  ASSERT_TRUE(contacts_->contact_ex_data_provider()->GetByCids({li, friends}, {3, 4, 5}, &values));
  ASSERT_EQ(values.size(), 4u);
  EXPECT_EQ(values[2].Data[0], "Street 1, Town, Land");
  EXPECT_EQ(values[3].Data[1], "Unit");
  std::map<int64_t, std::string> uids;
  ASSERT_TRUE(contacts_->contact_ex_provider()->GetUidsByType(true, &uids));
  EXPECT_EQ(uids, (std::map<int64_t, std::string>{{friends, "g"}}));
  ASSERT_TRUE(contacts_->contact_ex_provider()->MatchContacts("wei", false, 0, &values));
  EXPECT_EQ(values.size(), 1u);

  // One row for each address; what is typed stands for itself.
  ContactViewProvider* view = contacts_->contact_view_provider();
  std::vector<entity::ContactView> found;
  ASSERT_TRUE(view->GetAll(&found));
  // Two rows for the addresses of Li Wei and one for Al Bo. The group has no address and so no
  // row.
  EXPECT_EQ(found.size(), 3u);
  EXPECT_EQ(found[2].Name, "Al Bo");
  ASSERT_TRUE(view->MatchEmail("WEI", &found));
  EXPECT_EQ(found.size(), 2u);
  ASSERT_TRUE(view->MatchEmail("wei_", &found));
  EXPECT_EQ(found.size(), 1u);
  // Whole addresses are compared without regard to case, and an unknown one adds nothing and is no
  // error.
  ASSERT_TRUE(view->GetByEmails({"LI@example.com", "nobody@example.com"}, &found));
  EXPECT_EQ(found.size(), 1u);

  // A changed card replaces what was read from the old one, also when it cannot be read any more.
  entity::VCard card;
  ASSERT_TRUE(contacts_->vcard_provider()->GetVCard(li, &card));
  card.Raw = "BEGIN:VCARD\nKIND:group\nEND:VCARD";
  // Saving succeeds although no contact can be made from this text. The raw card stays in its
  // table with ProcessFlag 1, while the contact read from the old text is gone.
  ASSERT_TRUE(contacts_->SaveContact(&card, true));
  EXPECT_FALSE(contacts_->contact_ex_provider()->GetByCid(li, &contact));
  EXPECT_FALSE(contacts_->RebuildContact(&card));
  ASSERT_TRUE(contacts_->vcard_provider()->GetVCard(li, &card));
  EXPECT_EQ(card.ProcessFlag, 1);
  // Without a CID there is no stored card to rebuild from, so the call has to refuse.
  card.CID = 0;
  EXPECT_FALSE(contacts_->RebuildContact(&card));
}

TEST_F(ContactsStorageTest, NamesOfFormerVersionsAreFoundWithoutTheirAccents) {
  ASSERT_TRUE(contacts_->Initialize());
  Save("FN:Jürgen Groß\nORG:Inn;Büro");
  contacts_->Close();
  {
    Connection2 former;
    ASSERT_TRUE(former.Open(folder_ / "contacts.db"));
    // Puts the row of the name into the state of a former version, by blanking the two columns
    // that SpellNames fills again. The block ends before Initialize, so this connection is closed
    // by then.
    ASSERT_TRUE(former.Execute("UPDATE ContactExData SET Data2='', Data3='' WHERE Data1 LIKE 'J%'"));
  }
  ASSERT_TRUE(contacts_->Initialize());
  // A search without a match still returns true; the number of rows tells the two apart.
  const auto find = [this](const char* text) {
    std::vector<entity::ContactExData> found;
    EXPECT_TRUE(contacts_->contact_ex_provider()->MatchContacts(text, false, 0, &found));
    return found.size();
  };
  EXPECT_EQ(find("jurgen"), 0u);
  // Until this call "jurgen" finds nothing. Afterwards ü is found as u and ß as ss, so "gross"
  // finds Groß.
  EXPECT_TRUE(contacts_->contact_ex_provider()->SpellNames());
  EXPECT_EQ(find("jurgen"), 1u);
  EXPECT_EQ(find("gross"), 1u);
  // The unit Büro gets no such spelling; this is for names.
  EXPECT_EQ(find("buro"), 0u);
  // SQLite's own LIKE ignores case for ASCII letters alone, so finding ü by Ü needs more than
  // that.
  EXPECT_EQ(find("JÜRGEN"), 1u);
}

TEST_F(ContactsStorageTest, DeletedAndDetached) {
  ASSERT_TRUE(contacts_->Initialize());
  const int64_t known = Save("FN:a\nEMAIL:a@b.c"), unknown = Save("FN:b\nEMAIL:b@b.c"), other = Save("FN:c", 8);
  VCardSyncProvider* cards = contacts_->vcard_provider();
  // An etag marks a card as known to the server. The card named unknown gets none, and that
  // decides what deleting leaves behind.
  ASSERT_TRUE(cards->SetEtag(known, "1") && cards->SetEtag(other, "2"));
  // The card with an etag stays as an empty row of status 2, so that the deletion can still be
  // sent. The one without has nothing to tell the server and disappears at once.
  ASSERT_TRUE(contacts_->DeleteContacts({known, unknown}, false));
  std::vector<entity::VCard> rows;
  ASSERT_TRUE(cards->GetVCardsOfAccount(7, false, std::nullopt, false, &rows));
  ASSERT_EQ(rows.size(), 1u);  // until it is deleted on the server
  EXPECT_EQ(rows[0].Status, 2);
  EXPECT_EQ(rows[0].Raw, "");
  std::vector<entity::ContactView> view;
  ASSERT_TRUE(contacts_->contact_view_provider()->GetAll(&view));
  EXPECT_TRUE(view.empty());

  // Cards of both accounts move to account -1. The one from account 8 loses its etag and waits for
  // upload, as if it were new.
  ASSERT_TRUE(contacts_->DetachAccounts({7, 8}));
  ASSERT_TRUE(cards->GetVCardsOfAccount(-1, false, entity::kCardToBeUploaded, true, &rows));
  ASSERT_EQ(rows.size(), 1u);  // the deleted one does not come back
  EXPECT_EQ(rows[0].CID, other);
  EXPECT_EQ(rows[0].Etag, "");
  ASSERT_TRUE(contacts_->DeleteAccountContacts(-1));
  ASSERT_TRUE(cards->GetVCardsOfAccount(-1, false, std::nullopt, true, &rows));
  EXPECT_TRUE(rows.empty());
}

// Work has one member, of account 7, and goes with it. Friends also has Bo of account 8, so it
// stays, moves to account -1 and gets a new UID.
TEST_F(ContactsStorageTest, AGroupOfSeveralAccountsOutlivesOne) {
  ASSERT_TRUE(contacts_->Initialize());
  const std::string group = "UID:g\nX-QX-ADDRESSBOOK-KIND:group\nX-QX-ADDRESSBOOK-MEMBER:";
  Save("FN:Ann\nUID:a", 7);
  Save("FN:Bo\nUID:b", 8);
  Save("FN:Work\n" + group + "a", 7);
  const int64_t friends = Save("FN:Friends\n" + group + "a\nX-QX-ADDRESSBOOK-MEMBER:b", 7);
  ASSERT_TRUE(contacts_->DeleteAccountContacts(7));
  std::vector<entity::ContactEx> groups;
  ASSERT_TRUE(contacts_->contact_ex_provider()->GetContactsByType(3, &groups));
  ASSERT_EQ(groups.size(), 1u);
  EXPECT_EQ(groups[0].CID, friends);
  EXPECT_EQ(groups[0].AccountId, -1);
  EXPECT_NE(groups[0].Uid, "g");  // that comes back when the account does
}

TEST_F(ContactsStorageTest, CollectedAddresses) {
  LocalContactProvider* addresses = contacts_->local_contact_provider();
  // There is no provider before Initialize, so the pointer has to be fetched again afterwards.
  EXPECT_EQ(addresses, nullptr);
  ASSERT_TRUE(contacts_->Initialize());
  addresses = contacts_->local_contact_provider();
  // The rows get the ids 1 to 3 in this order, and the second call relies on 3. Bo appears twice
  // because the account is part of what makes a row distinct.
  ASSERT_TRUE(addresses->InsertAll({{.AccountId = 7, .Name = "50%_off", .Email = "a@b.c", .Date = 10},
                                    {.AccountId = 7, .Name = "Bo", .Email = "bo@b.c", .Date = 30},
                                    {.AccountId = 8, .Name = "Bo", .Email = "bo@b.c", .Date = 20}}));
  // Used again: the same row, never an older date. With its id a row is replaced.
  ASSERT_TRUE(addresses->InsertAll({{.AccountId = 7, .Name = "50%_off", .Email = "a@b.c", .Date = 40},
                                    {.AccountId = 7, .Name = "Bo", .Email = "bo@b.c", .Date = 5},
                                    {.LocalId = 3, .AccountId = 8, .Name = "Bob", .Email = "bo@b.c", .Date = 20}}));
  std::vector<entity::ContactAddress> found;
  // The dates are now 40, 30 and 20: the first row rose from 10, the second ignored the older 5.
  ASSERT_TRUE(addresses->GetNewest(2, &found));
  ASSERT_EQ(found.size(), 2u);
  EXPECT_EQ(found[0].Date, 40);
  EXPECT_EQ(found[1].Date, 30);
  // Both characters stand for themselves and match "50%_off" alone; as wildcards they would match
  // any text that is not empty.
  ASSERT_TRUE(addresses->MatchContacts("%_", &found));
  EXPECT_EQ(found.size(), 1u);
  ASSERT_TRUE(addresses->MatchContacts("b", &found));  // inside of names, at the begin of addresses
  EXPECT_EQ(found.size(), 2u);
  // The first call drops the row dated 20. The second allows more rows than there are and changes
  // nothing.
  ASSERT_TRUE(addresses->KeepNewest(2) && addresses->KeepNewest(5));
  ASSERT_TRUE(addresses->ReadAll(&found));
  EXPECT_EQ(found.size(), 2u);
  // Account 9 has no such row, which is no failure. Without an account the address is deleted
  // wherever it occurs.
  ASSERT_TRUE(addresses->Delete("bo@b.c", 9) && addresses->Delete("bo@b.c", std::nullopt));
  ASSERT_TRUE(addresses->DeleteByAccount(7) && addresses->ReadAll(&found));
  EXPECT_TRUE(found.empty());
  EXPECT_TRUE(QueryRecentContacts(5, &found));
}

TEST_F(ContactsStorageTest, MailGroups) {
  ASSERT_TRUE(contacts_->Initialize());
  QunProvider* groups = contacts_->qun_provider();
  ASSERT_TRUE(groups->Save({{.Address = "team@g.c", .Name = "Our Team", .Pinyin = "ourteam"}}));
  std::vector<entity::QunProfile> found;
  EXPECT_TRUE(groups->MatchQuns("team", &found));
  EXPECT_EQ(found.size(), 1u);
  // No quota was given above, so 3 is the default.
  EXPECT_EQ(found[0].Quota, 3);
  EXPECT_FALSE(groups->MatchQuns("", &found));
  QunMemberProvider* members = contacts_->qun_member_provider();
  for (const char* name : {"Old", "New"}) {
    // Group and address together identify a member: the second save overwrites the name instead of
    // adding a row.
    ASSERT_TRUE(members->Save({{.QunAddress = "team@g.c", .Email = "a@b.c", .Name = name}}));
  }
  std::vector<entity::QunMember> all;
  ASSERT_TRUE(members->GetMembers("team@g.c", &all));
  ASSERT_EQ(all.size(), 1u);
  EXPECT_EQ(all[0].Name, "New");
}

TEST_F(ContactsStorageTest, FilesOfEarlierVersions) {
  {
    Connection2 old;
    ASSERT_TRUE(old.Open(folder_ / "contacts.db"));
    // The contact with CID 5 has a card to be read from again, the one with CID 6 has none. The
    // upgrade must not treat them alike.
    ASSERT_TRUE(old.Execute(
        "CREATE TABLE VCard(CID INTEGER PRIMARY KEY AUTOINCREMENT, AccountId INTEGER, Status INTEGER, Type INTEGER, "
        "Etag TEXT, Href TEXT, Raw TEXT, MergeTag INTEGER);"
        "CREATE TABLE ContactEx(LocalId INTEGER PRIMARY KEY AUTOINCREMENT, CID INTEGER, AccountId INTEGER, NameIndex "
        "TEXT, Name TEXT, ContactType INTEGER, Starred INTEGER, InComplete INTEGER, Grouping TEXT, DisplayTag INTEGER, "
        "Timestamp INTEGER);"
        "CREATE TABLE ContactExData(LocalId INTEGER PRIMARY KEY AUTOINCREMENT, CID INTEGER, AccountId INTEGER, "
        "ContactType INTEGER, MimeId INTEGER, Data0 TEXT, Data1 TEXT, Data2 TEXT, Data3 TEXT, Data4 TEXT, Data5 TEXT, "
        "Data6 TEXT, Data7 TEXT, Data8 TEXT, Data9 TEXT, Timestamp INTEGER);"
        "INSERT INTO VCard(CID, AccountId, Status, Type, Raw) VALUES(5, 7, 0, 1, 'BEGIN:VCARD\nFN:a\nEND:VCARD');"
        "INSERT INTO ContactEx(CID, Name, ContactType) VALUES(5, 'a', 1), (6, 'b', 2);"
        "PRAGMA user_version=1"));
  }
  ASSERT_TRUE(contacts_->Initialize());
  std::vector<entity::ContactEx> contacts;
  ASSERT_TRUE(contacts_->contact_ex_provider()->GetAllContacts(&contacts));
  // Contact 5 was dropped, and its card now waits as unprocessed until RebuildContact makes the
  // contact anew. Contact 6 could not be made again and is kept.
  ASSERT_EQ(contacts.size(), 1u);
  EXPECT_EQ(contacts[0].Name, "b");
  std::vector<entity::VCardPtr> cards;
  ASSERT_TRUE(contacts_->vcard_provider()->GetUnprocessedRows(&cards));
  ASSERT_EQ(cards.size(), 1u);
  ASSERT_TRUE(contacts_->RebuildContact(cards[0].get()));
  EXPECT_FALSE(contacts_->vcard_provider()->HasUnprocessedRows());
  EXPECT_TRUE(contacts_->qun_provider()->Save({{.Address = "g"}}));  // the table was missing

  contacts_->Close();
  contacts_->Close();
  // The upgrade must not run twice: a second pass would drop the rebuilt contact and leave one row
  // instead of two. Closing twice before is allowed.
  ASSERT_TRUE(contacts_->Initialize());
  ASSERT_TRUE(contacts_->contact_ex_provider()->GetAllContacts(&contacts));
  EXPECT_EQ(contacts.size(), 2u);
}

TEST_F(ContactsStorageTest, PostalAddresses) {
  // The full Chinese address runs from the country down to the street without separators. With
  // neither locality nor region it is joined by commas, street first, although the text is
  // Chinese.
  EXPECT_EQ(FormatContactAddress({.street = "南山路", .locality = "深圳", .region = "广东", .country = "中国"}),
            "中国广东深圳南山路");
  EXPECT_EQ(FormatContactAddress({.street = "南山路", .country = "中国"}), "南山路, 中国");
}

// Turns the calls of the reader into strings, so that their order and content can be compared in
// one step.
class Reader final : public DRQAddressBookVistor {
 public:
  // The sum checks three values at once: id 3, 2 full cards and time 1000 give 1005. The lite card
  // is not counted.
  void OnHeader(int, int id, int cards, int64_t time) override { Add(std::to_string(id + cards + time)); }
  void OnCard(const DRQCard& card) override { Add("card " + card.email + " " + card.department_id); }
  void OnLiteCard(const DRQCard& card) override { Add("lite " + card.email); }
  void OnOrganisation(const DRQOrganisation& it) override { Add(it.name + " " + it.departments.at(0).name); }
  std::vector<std::string> told;

 private:
  void Add(std::string text) { told.push_back(std::move(text)); }
};

TEST_F(ContactsStorageTest, EnterpriseAddressBook) {
  const std::string path = folder_ / "book";
  // The format separates fields by tabs and records by newlines, so a name holding both, and a
  // backslash followed by t, comes back intact only if all three are escaped.
  const DRQOrganisation maker = {3, "A\tB\n\\t", "example.com", "e", {{"1", "0", "Sales"}}};
  ASSERT_TRUE(WriteDRQAddressBook(path, 1000, {{"a@b.c", "1"}, {"d@e.f", "1"}}, {{"g@h.i", ""}}, maker));
  Reader reader;
  ASSERT_TRUE(ReadDRQAddressBook(path, &reader));
  EXPECT_EQ(reader.told,
            (std::vector<std::string>{"1005", "card a@b.c 1", "card d@e.f 1", "lite g@h.i", "A\tB\n\\t Sales"}));
  const std::string whole = test::ReadText(path);
  reader.told.clear();
  // In turn: an empty file, a missing last character, a card before the header, an unknown kind of
  // line at the end, and another digit after "header" and its tab, which is the character at index
  // 7.
  for (const std::string& broken : {std::string(), whole.substr(0, whole.size() - 1), "card\ta\tb\n" + whole,
                                    whole + "other\t1\n", "header\t2" + whole.substr(8)}) {
    test::WriteText(path, broken);
    EXPECT_FALSE(ReadDRQAddressBook(path, &reader)) << broken;
  }
  // Even where the fault is in the last line nothing was reported, so the file has to be checked
  // as a whole before the first call to the visitor.
  EXPECT_TRUE(reader.told.empty());
}

}  // namespace
}  // namespace storage
