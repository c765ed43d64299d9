#pragma once

#include <string>

#include "engine/arrival/automator_forward.h"
#include "storage/mail/server_ids.h"

namespace qx {

// The server sends for its own addresses only: the message goes on as the user's, with all else that it has.
class AutomatorForwardRORAV final : public AutomatorForward {
 public:
  using AutomatorForward::AutomatorForward;

 private:
  // The steps, in the order in which they run.
  void DoRun() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void DidFetchMessage(const shared::ErrorPtr& error, std::string message);
  void DidSend(const shared::ErrorPtr& error);
};

}  // namespace qx
