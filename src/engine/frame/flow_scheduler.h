#pragma once

#include <cstdint>
#include <string_view>

#include "entity/account.h"
#include "shared/error.h"

namespace qx {

// Base of all schedulers. A scheduler owns the flows of one kind (see flow_table.h), takes the requests for them, and
// lives as long as the flow manager.
class FlowScheduler {
 public:
  virtual ~FlowScheduler() = default;
  // The account was removed. Its number may come back with another one, so nothing of it may stay.
  virtual void OnAccountEvent(const entity::AccountMeta& account) {}
};

// A scheduler that is one flow without end.
template <class Flow>
class FlowSchedulerWrapper final : public FlowScheduler, public Flow {};

// The answer to requests for an account that is gone. `function`: who answers.
shared::ErrorPtr MakeNoAccountError(std::string_view function);

// While an account is brought over from the earlier product its mails are not listed on the server, or they would come
// twice. Null: go on; else the answer to the request. `warning` goes into the log.
shared::ErrorPtr RefuseWhileMigrating(int64_t account, std::string_view warning);

}  // namespace qx
