/*
 * Sorts the addresses of an enterprise address book by department; each SetAddressBook replaces
 * the former book whole, and a department without members yields a shared empty set.
 */
#include "model/cache/drq_contacts_cache.h"

namespace cache {

void DRQContactsCache::SetAddressBook(storage::DRQOrganisation organisation,
                                      const std::vector<storage::DRQCard>& cards) {
  loaded_ = true;
  organisation_ = std::move(organisation);
  members_.clear();
  for (const storage::DRQCard& card : cards) {
    // A card without a department is in no set and cannot be found here.
    if (!card.department_id.empty()) members_[card.department_id].insert(card.email);
  }
}

const std::set<std::string>& DRQContactsCache::GetDepartmentMembers(std::string_view department_id) const {
  static const std::set<std::string> none;
  const auto found = members_.find(department_id);
  return found == members_.end() ? none : found->second;
}

}  // namespace cache
