/*
 * Gives each added path the next lower id from a random start; ids stay unique because no entry is
 * ever removed, so size() counts them.
 */
#include "engine/pages/mail_virtual_part_mapper.h"

namespace qx {

int64_t MailVirtualPartMapper::AddPath(const std::string& path) {
  const std::lock_guard guard(lock_);
  const int64_t id = first_ - static_cast<int64_t>(paths_.size());
  paths_[id] = path;
  return id;
}

bool MailVirtualPartMapper::GetPath(int64_t id, std::string* path) const {
  const std::lock_guard guard(lock_);
  const auto found = paths_.find(id);
  if (found == paths_.end()) return false;
  *path = found->second;
  return true;
}

}  // namespace qx
