#pragma once

#include <cstdint>
#include <string_view>

#include "entity/mail_meta.h"

namespace entity {

// What tells a message from others wherever it lies: each mail has it, and so has what a server says of one.
struct MessageIdentity {
  MessageIdentity(std::string_view id, int64_t orig_date) : message_id(id), date(orig_date) {}
  MessageIdentity(const MailMeta& mail) : MessageIdentity(mail.MessageId, mail.OrigDate) {}

  std::string_view message_id;  // "": nothing tells it
  int64_t date = 0;             // in its header, in ms; 0: not known
};

inline bool HasSameDate(const MessageIdentity& one, const MessageIdentity& other) {
  constexpr int64_t kSecond = 1000;  // a header tells no less
  return one.date == 0 || other.date == 0 || one.date / kSecond == other.date / kSecond;
}

// Scanners, faxes and scripts give all that they send one Message-ID, but not one date.
inline bool IsSameMessage(const MessageIdentity& one, const MessageIdentity& other) {
  return HasSameDate(one, other) && !one.message_id.empty() && one.message_id == other.message_id;
}

}  // namespace entity
