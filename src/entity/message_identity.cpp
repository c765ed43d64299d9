/*
 * Takes two records for one message if their ids are equal and not empty and their dates, where
 * both are known, fall into the same second.
 */
#include "entity/message_identity.h"

namespace entity {

bool IsSameMessage(const MessageIdentity& one, const MessageIdentity& other) {
  constexpr int64_t kSecond = 1000;  // a header tells no less
  const bool has_its_date = one.date == 0 || other.date == 0 || one.date / kSecond == other.date / kSecond;
  return has_its_date && !one.message_id.empty() && one.message_id == other.message_id;
}

}  // namespace entity
