#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "storage/contacts/drq_address_book.h"

namespace cache {

// Who works where, of an account with an enterprise address book.
class DRQContactsCache {
 public:
  void SetAddressBook(storage::DRQOrganisation organisation, const std::vector<storage::DRQCard>& cards);
  bool IsLoaded() const { return loaded_; }
  const storage::DRQOrganisation& GetOrganization() const { return organisation_; }
  const std::set<std::string>& GetDepartmentMembers(std::string_view department_id) const;  // their addresses

 private:
  bool loaded_ = false;
  storage::DRQOrganisation organisation_;
  std::map<std::string, std::set<std::string>, std::less<>> members_;  // by department
};

}  // namespace cache
