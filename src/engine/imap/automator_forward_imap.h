#pragma once

#include <memory>
#include <string>

#include "engine/arrival/automator_forward.h"
#include "storage/mail/server_ids.h"

namespace qx {

// Sends the message as the server has it, without its request for a read receipt. The mail may have moved since the job
// was made, and may move while it is fetched.
class AutomatorForwardIMAP final : public AutomatorForward {
 public:
  using AutomatorForward::AutomatorForward;

 private:
  struct Place {
    storage::ServerPlace on_server;
    bool moving = false;  // here it lies in another mailbox
  };
  void FindPlace(std::function<void(const Place& place)> reply);

  // The steps, in the order in which they run.
  void DoRun() override;
  void DidFindPlace(const storage::ServerPlace& place);
  void Seek();
  void DidFetchMessage(const shared::ErrorPtr& error, std::shared_ptr<std::string> message);
  void DidMissMessage(const shared::ErrorPtr& error);

  storage::ServerPlace place_;
  bool sought_ = false;
};

}  // namespace qx
