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

// Scanners, faxes and scripts give all that they send one Message-ID, but not one date.
bool IsSameMessage(const MessageIdentity& one, const MessageIdentity& other);

}  // namespace entity
