#pragma once

#include <cstddef>
#include <map>
#include <string>

namespace entity {

// Folders whose ids are others since the start of the client. Whoever has asked for something before, or does so by a
// list that is not yet told, names them as they were.
class MailboxRenames {
 public:
  void Add(const std::string& old_id, const std::string& new_id) {
    for (auto& [id, present] : new_ids_) {
      if (present == old_id) present = new_id;  // another folder may get the name in between
    }
    new_ids_[old_id] = new_id;
    new_ids_.erase(new_id);
  }
  // exists(id): such a folder is there, so it is the one that is meant.
  template <class Exists>
  std::string GetPresentId(const std::string& id, Exists exists) const {
    const auto renamed = new_ids_.find(id);
    return renamed == new_ids_.end() || exists(id) ? id : renamed->second;
  }

 private:
  std::map<std::string, std::string> new_ids_;
};

}  // namespace entity
