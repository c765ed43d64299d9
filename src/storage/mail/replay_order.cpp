/*
 * Keeps changes in a map sorted by place, with two indexes that lead to them by mail and by row.
 * Insert and Take must change all three together, or an index would lead to an entry that is gone.
 */
#include "storage/mail/replay_order.h"

namespace storage {

ReplayOrder::Place ReplayOrder::Insert(Place place, entity::SyncInfo change) {
  by_mail_.emplace(change.MailId, place);
  by_row_[change.LocalId] = place;
  changes_.emplace(place, std::move(change));
  return place;
}

std::optional<entity::SyncInfo> ReplayOrder::Take(Place place) {
  const auto found = changes_.find(place);
  if (found == changes_.end()) return std::nullopt;
  entity::SyncInfo change = std::move(found->second);
  by_mail_.erase({change.MailId, place});
  by_row_.erase(change.LocalId);
  changes_.erase(found);
  return change;
}

ReplayOrder::Iterator ReplayOrder::FindRow(int64_t local_id) {
  const auto found = by_row_.find(local_id);
  return found == by_row_.end() ? changes_.end() : changes_.find(found->second);
}

ReplayOrder::Iterator ReplayOrder::Find(uint8_t type, int64_t mail_id, const std::string* mailbox) {
  Iterator result = changes_.end();
  ForMail(mail_id, [&](Iterator entry) {
    // ForMail goes by rising place and cannot be stopped, so the first match is kept and later
    // ones are passed over.
    if (result != changes_.end() || entry->second.Type != type) return;
    if (!mailbox || entry->second.Mailbox == *mailbox) result = entry;
  });
  return result;
}

}  // namespace storage
