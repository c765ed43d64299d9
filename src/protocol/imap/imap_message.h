#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "entity/mail.h"
#include "protocol/mime/part.h"

namespace mail {

// What a fetch tells about one message.
struct IMAPMessage {
  uint32_t uid = 0;
  uint32_t flags = 0;
  uint64_t size = 0;
  int64_t internal_date = 0;  // ms
  std::string header;         // the fetched header fields, raw
  mime::Part structure;       // type "": not fetched
  // Row, contents without bodies, attachments without files; ids of the account and mailbox are set. After a fetch of
  // flags only the row's RemoteId, Size, Unread, Starred and Replied.
  std::shared_ptr<entity::Mail> ToMail(const entity::AccountKey& account, const std::string& mailbox) const;
};

}  // namespace mail
