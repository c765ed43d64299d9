/*
 * Brings contacts from vCard files or a table into one address book. ContactImport leads through
 * the steps: files are read on QX_FILE, callbacks ask for the fields of a table and for a group,
 * and Store then works on QX_DB in batches, each posted by the reply to the one before. A
 * BookWriter compares each contact with those in the book and either joins it to one or saves a
 * new one. After the last batch the groups are stored, the views updated and a synchronization
 * requested. The tasks share one Storing, which holds the progress.
 */
#include "engine/contacts/contact_import.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>

#include "engine/contacts/contact_fields.h"
#include "engine/contacts/group_card.h"
#include "engine/contacts/sync_contact_flow.h"
#include "entity/contact_value_kinds.h"
#include "entity/vcard.h"
#include "model/lookup/contact_factory.h"
#include "model/lookup/contact_order.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/csv_reader.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

using FilePtr = std::shared_ptr<ContactFile>;

FilePtr ReadCardFiles(const std::vector<std::string>& paths) {
  constexpr int64_t kLargest = 256 << 20;
  const auto all = std::make_shared<ContactFile>();
  for (const std::string& path : paths) {
    const std::optional<std::string> bytes = platform::ReadFile(path, kLargest);
    // One file that cannot be read ends the whole import, and nothing of the others is stored.
    if (!bytes) return nullptr;
    ContactFile file = ReadContactCards(*bytes);
    std::ranges::move(file.contacts, std::back_inserter(all->contacts));
    all->failed += file.failed;
    // Groups of one name in several files become one. The UIDs are newly made, so members from
    // different files do not collide.
    for (auto& [name, members] : file.groups) all->groups[name].merge(members);
  }
  return all->contacts.empty() && all->failed == 0 ? nullptr : all;
}

std::vector<std::string> ReadColumns(const std::string& path) {
  shared::CsvReader reader;
  std::vector<std::string> columns;
  if (!reader.Init(path) || !reader.ReadFirst(&columns)) return {};
  return columns;
}

FilePtr ReadRecords(const std::string& path, std::vector<int> fields) {
  shared::CsvReader reader;
  std::vector<std::string> values;
  if (!reader.Init(path) || !reader.ReadFirst(&values)) return nullptr;
  // The header is read again for this, as it tells where one address ends; fields is a copy that
  // may be changed.
  SeparateAddresses(values, &fields);
  const auto file = std::make_shared<ContactFile>();
  while (reader.ReadNext(&values)) {
    entity::ContactDetail contact(entity::kPersonalContact);
    if (ReadContactRecord(values, fields, &contact)) {
      file->contacts.push_back(std::move(contact));
    } else if (std::ranges::any_of(values, [](const std::string& value) { return !value.empty(); })) {
      ++file->failed;
    }
  }
  return file;
}

// The same person twice has the same key: of name and addresses or, without any, of name and telephones.
std::string MakeKey(std::string_view name, const std::set<std::string>& addresses,
                    const std::set<std::string>& telephones) {
  // The set sorts the values and they are lowercased, so neither order nor case matters: "Anna
  // Berg" with "B" and "a" gives "Anna Berg\na\nb". The case of the name does count.
  std::set<std::string> values;
  for (const std::string& one : addresses.empty() ? telephones : addresses) values.insert(platform::ToLowerAscii(one));
  std::string key(shared::TrimAscii(name));
  for (const std::string& value : values) key += '\n' + value;
  return key;
}

std::string MakeKey(const entity::ContactDetail& contact) {
  std::set<std::string> addresses, telephones;
  for (const auto& email : contact.emails) addresses.insert(email.value);
  for (const auto& tel : contact.tels) telephones.insert(tel.value);
  return MakeKey(contact.fn.value, addresses, telephones);
}

// A name form that each address is also kept under, so that it can be looked up without a name.
constexpr char kAnyName[] = "";

// Programs differ in whether a blank stands between the names, and in which comes first.
std::set<std::string> GetNameForms(std::string_view name) {
  constexpr size_t kLongest = 200;  // they are kept for each address
  if (name.size() > kLongest) return {kAnyName};
  std::string first, last;
  // "Anna Maria Berg" gives "annamariaberg" and "bergannamaria"; "BergAnna" gives "berganna",
  // which is also a form of "Anna Berg".
  for (const std::string_view word : shared::SplitAndTrim(name, ' ')) {
    first += last;
    last = platform::ToLowerAscii(word);
  }
  return {kAnyName, first + last, last + first};
}

// Each is read and compared.
void AddNamesakes(const std::multimap<std::string, int64_t>& people, const std::string& key,
                  std::vector<int64_t>* namesakes) {
  constexpr size_t kMost = 50;
  // The limit holds for the vector as a whole, over several calls, because Join reads a card from
  // storage for each entry.
  for (auto [one, end] = people.equal_range(key); one != end && namesakes->size() < kMost; ++one) {
    namesakes->push_back(one->second);
  }
}

// Storing. It goes on without whoever has asked for it.

struct Storing {
  FilePtr file;
  int64_t group = 0, book = kLocalBook;
  size_t next = 0;
  // Made in the first batch, since its constructor reads the storage and belongs on QX_DB.
  std::optional<BookWriter> writer;
  StoredContacts stored;
  std::function<void(int64_t imported, int64_t failed)> done;
};

void StoreSome(Storing* storing) {
  constexpr size_t kAtOnce = 200;  // nobody else's work waits for long
  if (storing->next == 0) storing->writer.emplace(storing->book, entity::kCardToBeUploaded);
  const std::vector<entity::ContactDetail>& contacts = storing->file->contacts;
  const size_t end = std::min(storing->next + kAtOnce, contacts.size());
  StoredContacts some;
  int64_t failed = 0;
  const bool committed = storage::ContactsStorage::GetInstance()->ExecuteInTransaction([&] {
    // A contact that fails is counted and does not undo the others. If the transaction itself
    // fails, the whole batch counts as failed and some is dropped. 450 contacts go in three
    // batches, which end at 200, 400 and 450.
    for (size_t i = storing->next; i < end; ++i) failed += !storing->writer->Add(contacts[i], &some);
    return true;
  });
  storing->file->failed += committed ? failed : static_cast<int64_t>(end - storing->next);
  if (committed) std::ranges::move(some.contacts, std::back_inserter(storing->stored.contacts));
  storing->next = end;
}

// Once for all of them: its card is as long as the file.
void JoinGroup(Storing* storing) {
  if (storing->group <= 0 || storing->stored.contacts.empty()) return;
  std::set<std::string> members;
  // The UIDs of the stored contacts, which may differ from the imported ones where a contact was
  // joined to one already there.
  for (const ContactInfoPtr& contact : storing->stored.contacts) members.insert(contact->contact.Uid);
  const auto add = [&members](entity::ContactDetail* card) { AddGroupMembers(members, card); };
  if (!EditGroupCard(storing->group, add, &storing->stored)) {
    LOG(ERROR) << "Import contacts: the group is gone";  // they are not
  }
}

// Those of the file. One whose name is known gains the new members.
void StoreGroups(Storing* storing) {
  std::vector<entity::ContactEx> rows;
  if (storing->file->groups.empty()) return;
  if (!storage::ContactsStorage::GetInstance()->contact_ex_provider()->GetContactsByType(entity::kContactGroup,
                                                                                         &rows)) {
    LOG(ERROR) << "Import contacts: the groups cannot be read";
    return;
  }
  std::map<std::string, int64_t> known;
  for (const entity::ContactEx& row : rows) {
    int64_t& group = known[row.Name];
    // Of several groups with this name one in the target book wins, whatever the order of the
    // rows; without such the first stays.
    if (group == 0 || row.AccountId == storing->book) group = row.CID;
  }
  std::set<std::string> imported;
  for (const ContactInfoPtr& contact : storing->stored.contacts) imported.insert(contact->contact.Uid);
  for (auto& [name, in_file] : storing->file->groups) {
    std::set<std::string> members;
    // The file's groups hold the UIDs given while reading; FindUid turns them into those of the
    // stored contacts. What was not stored is then removed, so that no group gains a member that
    // does not exist.
    for (const std::string& uid : in_file) members.insert(storing->writer->FindUid(uid));
    std::erase_if(members, [&](const std::string& uid) { return !imported.contains(uid); });
    const auto group = known.find(name);
    if (members.empty() || (group != known.end() && group->second == storing->group)) continue;  // it has them all
    const auto add = [&members](entity::ContactDetail* card) { AddGroupMembers(members, card); };
    const bool stored = group == known.end() ? CreateGroupCard(name, members, &storing->stored, storing->book)
                                             : EditGroupCard(group->second, add, &storing->stored);
    if (!stored) LOG(ERROR) << "Import contacts: a group was not stored";
  }
}

// Task and reply use storing in turn. Both test next: the groups wait for the last batch, and
// until then the reply posts another one.
void Store(const std::shared_ptr<Storing>& storing) {
  shared::PostTaskAndReply(
      shared::QX_DB,
      [storing] {
        StoreSome(storing.get());
        if (storing->next < storing->file->contacts.size()) return;
        JoinGroup(storing.get());
        StoreGroups(storing.get());
      },
      [storing] {
        if (storing->next < storing->file->contacts.size()) return Store(storing);
        const StoredContacts& stored = storing->stored;
        if (!stored.contacts.empty()) ContactFactory::UpdateContactViews({}, stored.contacts);
        if (!stored.groups.empty()) ContactFactory::UpdateGroups({}, stored.groups);
        SyncContactService::SyncLater(stored);
        storing->done(static_cast<int64_t>(stored.contacts.size()), storing->file->failed);
      });
}

}  // namespace

// Reads the whole book once, so that keys can be looked up later without a query for each contact.
// The indexes know nothing of what others change in the book afterwards.
BookWriter::BookWriter(int64_t book, entity::CardStatus status) : book_(book), status_(status) {
  const storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  std::vector<entity::ContactEx> contacts;
  storage->contact_ex_provider()->GetContactsByType(entity::kPersonalContact, &contacts);
  std::erase_if(contacts, [&](const entity::ContactEx& contact) { return contact.AccountId != book; });
  std::set<int64_t> cids;
  for (const entity::ContactEx& contact : contacts) cids.insert(contact.CID);
  std::vector<entity::ContactExData> values;
  storage->contact_ex_data_provider()->GetByCids(cids, {entity::kPhoneValue, entity::kEmailValue}, &values);
  std::map<int64_t, std::set<std::string>> addresses, telephones;
  for (const auto& value : values) {
    (value.MimeId == entity::kEmailValue ? addresses : telephones)[value.CID].insert(value.Data[0]);
  }
  for (const entity::ContactEx& contact : contacts) {
    // known_ goes by the name and all addresses, or telephones; by_address_ by each address under
    // each form of the name. "Anna Berg" with two addresses gets one entry in the first and six in
    // the second.
    known_.emplace(MakeKey(contact.Name, addresses[contact.CID], telephones[contact.CID]), contact.CID);
    const std::set<std::string> names = GetNameForms(contact.Name);
    for (const std::string& address : addresses[contact.CID]) {
      for (const std::string& name : names) by_address_.emplace(MakeKey(name, {address}, {}), contact.CID);
    }
  }
}

bool BookWriter::Has(const entity::ContactDetail& contact) const {
  // Compares keys and reads no card, so Add may still save a contact of its own where this says
  // true.
  return known_.contains(MakeKey(contact)) || !FindByAddress(contact).empty();
}

// Whom the import knows by addresses alone is whoever has them all, if nobody else has one: they may be of two people.
std::vector<int64_t> BookWriter::FindByAddress(const entity::ContactDetail& contact) const {
  std::vector<int64_t> people;
  std::set<int64_t> owners;  // 0: of an address that nobody has, or several
  for (const auto& email : contact.emails) {
    if (email.value.empty()) continue;
    const auto [first, end] = by_address_.equal_range(MakeKey(kAnyName, {email.value}, {}));
    // If contact 7 alone has both addresses of the import, owners is {7}. If nobody has the
    // second, or two people do, it is {0, 7}, and the name must agree too.
    owners.insert(first != end && std::next(first) == end ? first->second : 0);
  }
  const bool has_one_owner = owners.size() == 1 && !owners.contains(0);
  for (const auto& email : contact.emails) {
    if (email.value.empty()) continue;
    std::set<std::string> names = GetNameForms(contact.fn.value);
    const bool is_named = GetNameKind(contact.fn.value, email.value) == NameKind::kNamed;
    // Without kAnyName a name of more than 200 bytes has no form left and finds nobody. The result
    // may hold a contact more than once, as each address is looked up.
    if (is_named || !has_one_owner) names.erase(kAnyName);
    for (const std::string& name : names) AddNamesakes(by_address_, MakeKey(name, {email.value}, {}), &people);
  }
  // known_ is not filtered so: an exact repetition within the import can still join the first.
  std::erase_if(people, [&](int64_t cid) { return met_.contains(cid); });  // the import tells them apart
  return people;
}

std::string BookWriter::FindUid(const std::string& uid) const {
  const auto known = uids_.find(uid);
  // uids_ has only contacts that were joined to a stored one; one saved anew keeps its UID.
  return known == uids_.end() ? uid : known->second;
}

// Whether the stored contact is this one. With an address it gets what it lacks; else it must say all of it already.
// differs: asks for one that has another birthday, or other numbers, which may have changed. But where the import has
// both, they are father and son.
bool BookWriter::Join(const entity::ContactDetail& contact, const std::string& text, int64_t cid, bool differs) const {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  entity::VCard row;
  if ((differs && met_.contains(cid)) || !storage->vcard_provider()->GetVCard(cid, &row)) return false;
  // AreOfTwo has to answer what differs asks for: false accepts cards that do not contradict each
  // other, true those that do.
  if (vcard::AreOfTwo(vcard::Traits(row.Raw), vcard::Traits(text)) != differs) return false;
  std::string joined = vcard::MergeCards(row.Raw, {text});
  // Compared with the stored card merged with nothing, so that changes the merging makes by itself
  // do not count as news.
  if (joined == vcard::MergeCards(row.Raw, {})) return true;
  // Here the import would add something, which a contact without an e-mail address may not do; Add
  // then looks further.
  if (contact.emails.empty()) return false;
  row.Raw = std::move(joined);
  if (status_ == entity::kCardToBeUploaded) row.Status = status_;
  return storage->SaveContact(&row, true);
}

bool BookWriter::Add(const entity::ContactDetail& contact, StoredContacts* stored) {
  entity::VCard row{.AccountId = book_,
                    .Status = status_,
                    .Type = entity::kPersonalContact,
                    .Href = contact.uid.value + ".vcf",
                    .MergeTag = kBrought};
  vcard::WriteVCard(contact, &row.Raw);
  std::vector<int64_t> alike, others = FindByAddress(contact);
  AddNamesakes(known_, MakeKey(contact), &alike);
  // From the surest match to the weakest: same key, then same address, then same key although
  // birthday or numbers differ. The first that Join accepts is taken; if there is none, the
  // contact is saved as a new one.
  for (const auto& [people, differs] : {std::pair(&alike, false), {&others, false}, {&alike, true}}) {
    const auto known = std::ranges::find_if(*people, [&](int64_t cid) { return Join(contact, row.Raw, cid, differs); });
    if (known == people->end()) continue;
    met_.insert(*known);
    if (!ReadStoredContact(*known, stored)) return false;
    // The contact just read stands at the end of stored. StoreGroups needs this pair, through
    // FindUid, to name the right member.
    uids_[contact.uid.value] = stored->contacts.back()->contact.Uid;
    return true;
  }
  if (!storage::ContactsStorage::GetInstance()->SaveContact(&row, true) || !ReadStoredContact(row.CID, stored)) {
    return false;
  }
  // A later contact of the import with the same key finds this one. by_address_ gets no entry, as
  // it holds just what the book had at the start.
  known_.emplace(MakeKey(contact), row.CID);
  met_.insert(row.CID);
  return true;
}

ContactImport::ContactImport(DoneCallback done, GroupCallback ask_group, int64_t book)
    : done_(std::move(done)), ask_group_(std::move(ask_group)), book_(book) {}

void ContactImport::ImportVCF(std::vector<std::string> paths) {
  shared::PostTaskForResult(
      shared::QX_FILE, [paths = std::move(paths)] { return ReadCardFiles(paths); },
      weak_.Bind([this](const FilePtr& file) { DidRead(file); }));
}

void ContactImport::ImportCSV(const std::string& path, FieldsCallback ask_fields) {
  shared::PostTaskForResult(
      shared::QX_FILE, [path] { return ReadColumns(path); },
      weak_.Bind([this, path, ask_fields = std::move(ask_fields)](const std::vector<std::string>& columns) {
        DidReadColumns(path, columns, ask_fields);
      }));
}

void ContactImport::DidReadColumns(const std::string& path, const std::vector<std::string>& columns,
                                   const FieldsCallback& ask_fields) {
  constexpr size_t kMostColumns = 500;  // of address books have up to 200; each becomes a row of a window
  if (columns.empty()) return Fail("no columns");
  if (columns.size() > kMostColumns) return Fail("too many columns for an address book");
  if (std::ranges::find(columns, "") != columns.end()) return Fail("a column without a name");
  ask_fields(columns, weak_.Bind([this, path](std::vector<int> fields) {
    // An empty answer ends the import with -1 for both counts and no error, which sets it apart
    // from Fail, with its error and zeros.
    fields.empty() ? done_(nullptr, -1, -1) : DoReadRecords(path, std::move(fields));
  }));
}

void ContactImport::DoReadRecords(const std::string& path, std::vector<int> fields) {
  shared::PostTaskForResult(
      shared::QX_FILE, [path, fields = std::move(fields)] { return ReadRecords(path, fields); },
      weak_.Bind([this](const FilePtr& file) { DidRead(file); }));
}

void ContactImport::DidRead(FilePtr file) {
  // Null if a file could not be read or held nothing. Where all contacts failed, their number is
  // reported and no group is asked for.
  if (!file) return Fail("no contacts");
  if (file->contacts.empty()) return done_(nullptr, 0, file->failed);
  ask_group_(weak_.Bind([this, file](int64_t group) { DoStore(file, group); }));
}

void ContactImport::DoStore(FilePtr file, int64_t group) {
  const auto storing = std::make_shared<Storing>(Storing{.file = std::move(file), .group = group, .book = book_});
  // The callback is bound through weak_, while the tasks keep storing alive by themselves.
  storing->done = weak_.Bind([this](int64_t imported, int64_t failed) { done_(nullptr, imported, failed); });
  Store(storing);
}

void ContactImport::Fail(const char* reason) {
  LOG(ERROR) << "Import contacts: " << reason;
  done_(shared::MakeLogicError(0, "ContactImport", reason), 0, 0);
}

}  // namespace qx
