#pragma once

#include <memory>

#include "engine/arrival/automator_forward.h"
#include "entity/mail.h"

namespace qx {

// Writes the stored mail anew, from the user to the receiver: the server may have it no more.
class AutomatorForwardPOP3 final : public AutomatorForward {
 public:
  using AutomatorForward::AutomatorForward;

 private:
  void DoRun() override;
  void DidLoadMail(const std::shared_ptr<entity::Mail>& mail);
};

}  // namespace qx
