#pragma once

#include <cstdint>
#include <map>

#include "entity/mail_address.h"

namespace cache {

// The one way in which the sending side tells the mail lists and the current search how far it is. The caller tells the
// observers afterwards.
class SendStatusCache {
 public:
  void UpdateSendStatus(const std::map<MailId, int64_t>& states);  // as in MailListEntry
};

}  // namespace cache
