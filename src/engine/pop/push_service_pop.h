#pragma once

#include "engine/arrival/push_service.h"
#include "platform/base/exit_manager.h"

namespace qx {

// A POP3 server never tells of anything.
class PushServicePOP final : public PushService {
 public:
  static PushServicePOP* GetInstance() { return platform::Lazy<PushServicePOP>::Get(); }

 private:
  friend class platform::Lazy<PushServicePOP>;
};

}  // namespace qx
