#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "engine/import/migration_context.h"
#include "platform/base/weak.h"

namespace migration {

struct OldAddressBook;

// Brings over one address book: that of an account, or the one that all of them shared. On the import's thread.
class ContactsMigrateHelper {
 public:
  // `folder`: of the account, whose record is stored when its contacts are; with account 0 the data folder, and the
  // contacts go to the first account. True: they are stored, or there is nothing to take over.
  void Migrate(int64_t account, const std::string& folder, ContextPtr context, std::function<void(bool stored)> done);

 private:
  // The steps, in the order in which they run.
  void DidFindAccount(int64_t account);
  void DidListBook(int64_t account, int64_t book);

  ContextPtr context_;
  bool common_ = false;
  std::string folder_;
  std::shared_ptr<OldAddressBook> old_book_;
  std::function<void(bool stored)> done_;
  platform::WeakBinder binder_;
};

}  // namespace migration
