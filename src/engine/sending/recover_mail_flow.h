#pragma once

#include <functional>
#include <vector>

#include "entity/mail_address.h"

namespace qx {

// Finds what the user was writing when the last run ended: the main window opens it again. What was being sent then is
// settled with the databases, before anything can be sent (storage::SettleOutgoingMails).
class RecoverMailFlow {
 public:
  static void Recover(std::function<void(const std::vector<cache::MailId>& drafts)> callback);
};

}  // namespace qx
