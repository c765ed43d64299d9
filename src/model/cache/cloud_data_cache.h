#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "entity/signature.h"

namespace cache {

inline const std::string& IdOf(const cloud::Signature& signature) {
  return signature.id;
}
inline const std::string& IdOf(const cloud::MailTemplate& mail_template) {
  return mail_template.uid;
}

// Signatures, or mail templates of one kind, with how each stands to its copy in the cloud account: 1 in step, 2 being
// uploaded, 3 being deleted there, 4 changed here, 5 deleted here, 0 stored before there was a cloud.
template <class T>
class CloudDataCache {
 public:
  using ItemPtr = std::shared_ptr<const T>;
  using Items = std::vector<ItemPtr>;
  using States = std::map<std::string, int, std::less<>>;

  Items GetAllItems() const {  // by id
    Items items;
    for (const auto& [id, item] : items_) items.push_back(item);
    return items;
  }
  ItemPtr GetItem(std::string_view id) const {  // null: none
    const auto found = items_.find(id);
    return found == items_.end() ? nullptr : found->second;
  }
  void UpdateItems(const Items& items) {  // adds or replaces
    for (const ItemPtr& item : items) items_.insert_or_assign(IdOf(*item), item);
    pending_ = true;
  }
  void RemoveItems(const std::vector<std::string>& ids) {
    for (const std::string& id : ids) items_.erase(id);
    pending_ = true;
  }

  // Also of items that were removed here and not there yet.
  const States& states() const { return states_; }
  int GetState(std::string_view id) const {  // 0: none stored
    const auto found = states_.find(id);
    return found == states_.end() ? 0 : found->second;
  }
  void SetState(const std::string& id, int state) {
    states_[id] = state;
    CheckPending();
  }
  void RemoveStates(const std::vector<std::string>& ids) {
    for (const std::string& id : ids) states_.erase(id);
    CheckPending();
  }

  bool HasPendingChanges() const { return pending_; }  // something may have to be uploaded
  bool IsReady() const { return ready_; }              // what is stored has been loaded
  void SetReady() { ready_ = true; }

 private:
  void CheckPending() {
    pending_ = std::ranges::any_of(states_, [](const auto& entry) { return entry.second < 1 || entry.second > 3; });
  }

  bool ready_ = false, pending_ = false;
  std::map<std::string, ItemPtr, std::less<>> items_;
  States states_;
};

}  // namespace cache
