#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "model/lookup/flow_types.h"
#include "platform/base/weak.h"

namespace qx {

// Pages of mails from the store, newest first. before: received date in ms; 0: from the newest. filter: a MailFilter.
class LocalMailFlow {
 public:
  void ListMails(int64_t account, const std::string& mailbox, int64_t before, int limit, int filter,
                 ListMailCallback callback);
  // Starred ones of all mailboxes but drafts, deleted mail, spam and advertisements.
  void ListStars(int64_t account, int64_t before, int limit, int filter, ListMailCallback callback);

 private:
  platform::WeakBinder weak_;
};

}  // namespace qx
