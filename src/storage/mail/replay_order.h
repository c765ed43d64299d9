#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "entity/mailbox.h"

namespace storage {

// Changes in the order of their replay, which are also found by their mail and their row: after a time offline there
// are thousands.
class ReplayOrder {
 public:
  using Place = int64_t;  // an entry keeps it until it leaves

  Place PushBack(entity::SyncInfo change) { return Insert(++last_, std::move(change)); }
  Place PushFront(entity::SyncInfo change) { return Insert(--first_, std::move(change)); }
  std::optional<entity::SyncInfo> Take(Place place);
  entity::SyncInfo TakeFront() { return *Take(begin()->first); }

  // The first change of this type and mail. mailbox null: in any. end(): none.
  using Iterator = std::map<Place, entity::SyncInfo>::iterator;
  Iterator Find(uint8_t type, int64_t mail_id, const std::string* mailbox = nullptr);
  Iterator FindRow(int64_t local_id);
  // Every change of the mail.
  template <class Visit>
  void ForMail(int64_t mail_id, Visit visit) {
    for (auto entry = by_mail_.lower_bound({mail_id, INT64_MIN}); entry != by_mail_.end() && entry->first == mail_id;) {
      visit(changes_.find((entry++)->second));
    }
  }

  bool empty() const { return changes_.empty(); }
  size_t size() const { return changes_.size(); }
  Iterator begin() { return changes_.begin(); }
  Iterator end() { return changes_.end(); }

 private:
  Place Insert(Place place, entity::SyncInfo change);

  std::map<Place, entity::SyncInfo> changes_;
  std::set<std::pair<int64_t, Place>> by_mail_;
  std::map<int64_t, Place> by_row_;  // no hash table: that stands still for long when it grows
  Place first_ = 0, last_ = 0;
};

}  // namespace storage
