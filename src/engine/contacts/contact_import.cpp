#include "engine/contacts/contact_import.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <set>

#include "engine/contacts/contact_fields.h"
#include "engine/contacts/group_card.h"
#include "engine/contacts/sync_contact.h"
#include "entity/vcard.h"
#include "model/lookup/contact_factory.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/csv_reader.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"

namespace qx {
namespace {

using FilePtr = std::shared_ptr<ContactFile>;

constexpr uint8_t kPersonal = 1, kGroup = 3, kToBeUploaded = 1;  // entity::VCard

FilePtr ReadCardFiles(const std::vector<std::string>& paths) {
  constexpr int64_t kLargest = 256 << 20;
  const auto all = std::make_shared<ContactFile>();
  for (const std::string& path : paths) {
    const std::optional<std::string> bytes = platform::ReadFile(path, kLargest);
    if (!bytes) return nullptr;
    ContactFile file = ReadContactCards(*bytes);
    std::ranges::move(file.contacts, std::back_inserter(all->contacts));
    all->failed += file.failed;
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
  SeparateAddresses(values, &fields);
  const auto file = std::make_shared<ContactFile>();
  while (reader.ReadNext(&values)) {
    entity::ContactDetail contact(kPersonal);
    if (ReadContactRecord(values, fields, &contact)) {
      file->contacts.push_back(std::move(contact));
    } else if (std::ranges::any_of(values, [](const std::string& value) { return !value.empty(); })) {
      ++file->failed;
    }
  }
  return file;
}

// Storing. It goes on without whoever has asked for it.

bool StoreContact(const entity::ContactDetail& contact, StoredContacts* stored) {
  entity::VCard row{
      .AccountId = kLocalBook, .Status = kToBeUploaded, .Type = kPersonal, .Href = contact.uid.value + ".vcf"};
  vcard::WriteVCard(contact, &row.Raw);
  return storage::ContactsStorage::GetInstance()->SaveContact(&row, true) && ReadStoredContact(row.CID, stored);
}

struct Storing {
  FilePtr file;
  int64_t group = 0;
  size_t next = 0;
  StoredContacts stored;
  std::function<void(int64_t imported, int64_t failed)> done;
};

void StoreSome(Storing* storing) {
  constexpr size_t kAtOnce = 200;  // nobody else's work waits for long
  const std::vector<entity::ContactDetail>& contacts = storing->file->contacts;
  const size_t end = std::min(storing->next + kAtOnce, contacts.size());
  StoredContacts some;
  int64_t failed = 0;
  const bool committed = storage::ContactsStorage::GetInstance()->ExecuteInTransaction([&] {
    for (size_t i = storing->next; i < end; ++i) failed += !StoreContact(contacts[i], &some);
    if (storing->group <= 0 || some.contacts.empty()) return true;
    const ContactInfos members = some.contacts;
    storing->stored.groups.clear();
    const bool joined = EditGroupCard(
        storing->group,
        [&](entity::ContactDetail* card) {
          for (const ContactInfoPtr& member : members) card->AddMember(member->contact.Uid);
        },
        &storing->stored);
    if (!joined) LOG(ERROR) << "Import contacts: the group is gone";  // they are not
    return true;
  });
  storing->file->failed += committed ? failed : static_cast<int64_t>(end - storing->next);
  if (committed) std::ranges::move(some.contacts, std::back_inserter(storing->stored.contacts));
  storing->next = end;
}

// Those of the file. One whose name is known gains the new members.
void StoreGroups(Storing* storing) {
  std::vector<entity::ContactEx> rows;
  if (storing->file->groups.empty()) return;
  if (!storage::ContactsStorage::GetInstance()->contact_ex_provider()->GetContactsByType(kGroup, &rows)) {
    LOG(ERROR) << "Import contacts: the groups cannot be read";
    return;
  }
  std::map<std::string, int64_t> known;
  for (const entity::ContactEx& row : rows) {
    int64_t& group = known[row.Name];
    if (group == 0 || row.AccountId == kLocalBook) group = row.CID;
  }
  std::set<std::string> imported;
  for (const ContactInfoPtr& contact : storing->stored.contacts) imported.insert(contact->contact.Uid);
  for (auto& [name, members] : storing->file->groups) {
    std::erase_if(members, [&](const std::string& uid) { return !imported.contains(uid); });
    const auto group = known.find(name);
    if (members.empty() || (group != known.end() && group->second == storing->group)) continue;  // it has them all
    const auto add = [&members](entity::ContactDetail* card) {
      for (const std::string& member : members) card->AddMember(member);
    };
    const bool stored = group == known.end() ? CreateGroupCard(name, members, &storing->stored)
                                             : EditGroupCard(group->second, add, &storing->stored);
    if (!stored) LOG(ERROR) << "Import contacts: a group was not stored";
  }
}

void Store(const std::shared_ptr<Storing>& storing) {
  shared::PostTaskAndReply(
      shared::QX_DB,
      [storing] {
        StoreSome(storing.get());
        if (storing->next == storing->file->contacts.size()) StoreGroups(storing.get());
      },
      [storing] {
        if (storing->next < storing->file->contacts.size()) return Store(storing);
        const StoredContacts& stored = storing->stored;
        if (!stored.contacts.empty()) ContactFactory::UpdateContactViews({}, stored.contacts);
        if (!stored.groups.empty()) ContactFactory::UpdateGroups({}, stored.groups);
        storing->done(static_cast<int64_t>(stored.contacts.size()), storing->file->failed);
      });
}

}  // namespace

ContactImport::ContactImport(DoneCallback done, GroupCallback ask_group)
    : done_(std::move(done)), ask_group_(std::move(ask_group)) {}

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
    fields.empty() ? done_(nullptr, -1, -1) : DoReadRecords(path, std::move(fields));
  }));
}

void ContactImport::DoReadRecords(const std::string& path, std::vector<int> fields) {
  shared::PostTaskForResult(
      shared::QX_FILE, [path, fields = std::move(fields)] { return ReadRecords(path, fields); },
      weak_.Bind([this](const FilePtr& file) { DidRead(file); }));
}

void ContactImport::DidRead(FilePtr file) {
  if (!file) return Fail("no contacts");
  if (file->contacts.empty()) return done_(nullptr, 0, file->failed);
  ask_group_(weak_.Bind([this, file](int64_t group) { DoStore(file, group); }));
}

void ContactImport::DoStore(FilePtr file, int64_t group) {
  const auto storing = std::make_shared<Storing>(Storing{.file = std::move(file), .group = group});
  storing->done = weak_.Bind([this](int64_t imported, int64_t failed) { done_(nullptr, imported, failed); });
  Store(storing);
}

void ContactImport::Fail(const char* reason) {
  LOG(ERROR) << "Import contacts: " << reason;
  done_(shared::MakeLogicError(0, "ContactImport", reason), 0, 0);
}

}  // namespace qx
