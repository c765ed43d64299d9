#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/contacts/contact_files.h"
#include "engine/contacts/sync_contact.h"
#include "platform/base/weak.h"
#include "shared/error.h"

namespace qx {

constexpr uint8_t kBrought = 2;  // entity::VCard::MergeTag of a person whom an import has added

// Puts people into an address book, each once. Who is there already, by his name and one of his addresses, stays and
// gets what he lacks; without an address only who says all of it already is the same one. QX_DB, within a transaction.
class BookWriter {
 public:
  BookWriter(int64_t book, entity::CardStatus status);  // status: of what is new
  bool Has(const entity::ContactDetail& contact) const;
  bool Add(const entity::ContactDetail& contact, StoredContacts* stored);
  std::string FindUid(const std::string& uid) const;  // the one that a contact has there, which was added with this

 private:
  std::vector<int64_t> FindByAddress(const entity::ContactDetail& contact) const;
  bool Join(const entity::ContactDetail& contact, const std::string& text, int64_t cid, bool differs) const;

  const int64_t book_;
  const entity::CardStatus status_;
  std::multimap<std::string, int64_t> known_;       // contact ids, by name and all addresses
  std::multimap<std::string, int64_t> by_address_;  // of those that were there already, by name and one of them
  std::set<int64_t> met_;                           // whom it was given
  std::map<std::string, std::string> uids_;         // of those that were there already
};

// Brings the contacts of a file into an address book, and into a group if the user likes. Those that are there already
// stay one: a file may come a second time. It asks while it runs, and answers once. Whoever destroys it hears nothing
// more; what was being stored is still stored, and shown. UI thread.
class ContactImport {
 public:
  // An error: the file cannot be read. -1 and -1: the user gave up.
  using DoneCallback = std::function<void(const shared::ErrorPtr& error, int64_t imported, int64_t failed)>;
  using GroupCallback = std::function<void(std::function<void(int64_t group)> go_on)>;  // 0: none
  // The names of the columns; the answer has a ContactField for each, or nothing: the user gives up.
  using FieldsCallback =
      std::function<void(const std::vector<std::string>& columns, std::function<void(std::vector<int> fields)> go_on)>;

  // book: as in GetBookForImport.
  ContactImport(DoneCallback done, GroupCallback ask_group, int64_t book = -1);

  void ImportVCF(std::vector<std::string> paths);
  void ImportCSV(const std::string& path, FieldsCallback ask_fields);

 private:
  // The steps, in the order in which they run.
  void DidReadColumns(const std::string& path, const std::vector<std::string>& columns,
                      const FieldsCallback& ask_fields);
  void DoReadRecords(const std::string& path, std::vector<int> fields);
  void DidRead(std::shared_ptr<ContactFile> file);  // null: it cannot be read
  void DoStore(std::shared_ptr<ContactFile> file, int64_t group);

  void Fail(const char* reason);

  const DoneCallback done_;
  const GroupCallback ask_group_;
  const int64_t book_;
  platform::WeakBinder weak_;
};

}  // namespace qx
