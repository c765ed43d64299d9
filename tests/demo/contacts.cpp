/*
 * Fills an account's address book with fixed sample people and the groups they belong to.
 * MakeContacts goes through kPeople once, and StorePerson turns each entry into a card, saves it
 * and returns its UID. The UIDs are gathered by group name, and the group cards are written last,
 * because they refer to their members by UID. All of it runs on the database thread's side of the
 * client, through OnDb and within one transaction.
 */
#include "tests/demo/contacts.h"

#include <map>
#include <set>
#include <string>

#include "engine/contacts/group_card.h"
#include "entity/vcard.h"
#include "platform/base/ids.h"
#include "storage/contacts/contacts_storage.h"

namespace {

// Constants and not texts in the table, since a group is found by its name: one differing
// character would make a second group.
constexpr char kPrint[] = "印刷与物流", kReaders[] = "读书会会员", kAuthors[] = "作者与译者", kFamily[] = "家人",
               kAbroad[] = "Friends abroad";

// An empty text means that the person has no such field, and StorePerson leaves it out. The
// entries are filled by position, so a new field belongs at the end, and an entry that skips one
// has to write "" for it. Organisations and people with a single name have it in given, with an
// empty family.
struct Person {
  const char *family, *given, *email, *phone = "", *company = "", *title = "";
  std::initializer_list<const char*> groups = {};
  const char *address = "", *note = "", *second_email = "";
};

// Some of them write the sample mails.
const Person kPeople[] = {
    {"沈",
     "若兰",
     "shen.ruolan@example.com",
     "010-5550 0142",
     "北岸印厂",
     "设计与打样",
     {kPrint, kReaders},
     "北岸路 6 号 二楼打样间",
     "下午两点以后回信最快。喜欢哑粉纸，不喜欢覆膜。\n每年十一月底收下一年的日历稿。",
     "ruolan@letterbox.example"},
    {"王", "磊", "wanglei@example.com", "138 0013 8000", "北岸印厂", "对账", {kPrint}},
    {"",
     "Anna Keller",
     "anna@example.org",
     "+49 30 555 0117",
     "Lesesaal",
     "Buyer",
     {kAbroad, kReaders},
     "Torstr. 12, Berlin",
     "Reads Chinese, answers in English."},
    {"Rossi", "Marta", "marta.rossi@example.net", "+39 06 555 0190", "", "Translator", {kAbroad, kAuthors}},
    {"陈", "思远", "chen.siyuan@example.com", "139 1234 5678", "山雀书店", "文案", {kReaders}},
    {"Baker", "Tom", "tom.baker@example.org", "+44 20 5550 0123", "Frame & Light", "Photographer", {kAbroad}},
    {"李", "娜", "lina@example.com", "136 5550 0110", "山雀书店", "行政"},
    {"Weber", "Jonas", "jonas@example.net", "+49 40 555 0166", "", "", {kAbroad}},
    {"陈", "予安", "chenyuan@example.com", "137 5550 0102", "", "", {kReaders}},
    {"何", "以宁", "heyining@example.com", "", "南窗出版社", "编辑", {kAuthors}},
    {"何", "牧之", "muzhi@example.com", "135 5550 0177", "", "", {kReaders}},
    {"林", "溪", "linxi@example.com", "139 5550 0121", "", "", {kFamily}, "湖滨路 18 号 3 单元"},
    {"林", "建国", "linjianguo@example.com", "138 5550 0101", "", "", {kFamily}, "", "爸爸。生日三月九日。"},
    {"刘", "子墨", "zimo@example.com", "", "", "", {kReaders, kAuthors}},
    {"石", "楠", "shinan@example.com", "", "城市图书馆", "馆际互借", {kReaders}},
    {"苏", "晚照", "suwanzhao@example.com", "", "", "作者", {kAuthors}},
    {"王", "一诺", "yinuo@example.com", "133 5550 0155", "", "", {kReaders}},
    {"温", "言", "wenyan@example.com", "", "", "作者", {kAuthors}, "", "来访时住桥头旅馆，要安静的房间。"},
    {"许", "南乔", "nanqiao@example.com", "132 5550 0188", "", "", {kReaders}},
    {"周", "妈妈", "zhou@example.com", "138 5550 0102", "", "", {kFamily}},
    {"赵", "一鸣", "yiming@example.com", "", "城际货运", "调度", {kPrint}},
    {"顾", "盼", "gupan@example.com", "", "", "插画", {kAuthors}},
    {"白", "露", "bailu@example.com", "", "", "", {kReaders}},
    {"杜", "若", "duruo@example.com", "", "", "", {kReaders}},
    {"方", "圆", "fangyuan@example.com", "", "方圆纸行", "经理", {kPrint}, "纸张市场 B12"},
    {"江", "小白", "jiang@example.com", "", "", "", {kReaders}},
    {"孔", "令仪", "lingyi@example.com", "", "", "", {kReaders}},
    {"欧阳", "晴", "ouyang@example.com", "", "", "译者", {kAuthors}},
    {"钱", "多多", "qian@example.com", "", "城南会计", "会计"},
    {"唐", "棠", "tangtang@example.com", "", "", "", {kReaders}},
    {"袁", "野", "yuanye@example.com", "", "", "", {kReaders}},
    {"", "物业服务中心", "wuye@example.com", "010-5550 0100"},
    {"", "城际货运客服", "service@freight.example.com", "400-555-0199", "城际货运", "", {kPrint}},
    {"", "山海书店", "news@shanhai.example.com"},
    {"Dubois", "Élodie", "elodie@example.net", "", "Éditions du Pont", "Éditrice", {kAbroad}},
    {"Ivanov", "Pavel", "pavel@example.net", "", "", "", {kAbroad}},
    {"Nguyen", "Mai", "mai@example.org", "", "", "Designer"},
    {"O'Brien", "Kate", "kate@example.org", "+353 1 555 0134", "", "", {kAbroad}},
    {"Schmidt", "Vera", "vera@example.net", "", "", "", {kAbroad}},
    {"", "24h Locksmith", "help@locks.example.org", "+44 20 5550 0999"},
};

// In UTF-8 the bytes of a character outside ASCII are 0x80 or above, thus negative as signed char.
// Both names have to begin with one: "Dubois" keeps "Élodie" from passing. An empty family begins
// with the closing zero and fails the test, too. This tells the two kinds of names in this table
// apart and does not recognise the script in general.
bool IsChinese(const Person& person) {
  return static_cast<signed char>(person.family[0]) < 0 && static_cast<signed char>(person.given[0]) < 0;
}

// Its UID.
std::string StorePerson(const Person& person, int64_t account) {
  entity::ContactDetail card(entity::kPersonalContact);
  // The space stands only between two names in the western order; a lone given name gets none.
  const std::string uid = platform::NewGuid(), between = IsChinese(person) || !*person.family ? "" : " ";
  card.SetUid(uid);
  // "沈" and "若兰" become "沈若兰", family first; "Rossi" and "Marta" become "Marta Rossi".
  card.SetFormattedName(IsChinese(person) ? person.family + std::string(person.given)
                                          : person.given + between + person.family);
  card.SetName(person.family);
  card.n.given = person.given;
  for (const char* const email : {person.email, person.second_email}) {
    // Most people have no second address, and an empty one must not become an entry of the card.
    if (*email) card.AddEmail(email);
  }
  if (*person.phone) card.AddTel(person.phone);
  if (*person.company) card.SetOrganization(person.company, "");
  if (*person.title) card.SetTitle(person.title);
  if (*person.address) card.AddAddress({.street = person.address});
  if (*person.note) card.SetNote(person.note);
  // The card exists only on this side so far, so its row is marked as waiting for upload, under a
  // file name made from its UID.
  entity::VCard row{.AccountId = account,
                    .Status = entity::kCardToBeUploaded,
                    .Type = entity::kPersonalContact,
                    .Href = uid + ".vcf"};
  // The row carries the whole card as text in Raw, so this has to come after the last change to
  // the card and before the row is saved.
  vcard::WriteVCard(card, &row.Raw);
  // An empty text tells that the card could not be saved.
  return storage::ContactsStorage::GetInstance()->SaveContact(&row, false) ? uid : "";
}

}  // namespace

void MakeContacts(test::Client* client, int64_t account) {
  client->OnDb([&] {
    return storage::ContactsStorage::GetInstance()->ExecuteInTransaction([&] {
      // Both containers are sorted and hold a name or UID once, so a person in several groups
      // appears once in each of them.
      std::map<std::string, std::set<std::string>> groups;
      for (const Person& person : kPeople) {
        const std::string uid = StorePerson(person, account);
        for (const char* const group : person.groups) groups[group].insert(uid);
      }
      qx::StoredContacts stored;
      // A group exists only if somebody in the table names it, so no group card is empty of
      // entries.
      for (const auto& [name, members] : groups) qx::CreateGroupCard(name, members, &stored);
      return true;
    });
  });
}
