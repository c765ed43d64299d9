#pragma once

#include "engine/arrival/push_service.h"
#include "platform/base/exit_manager.h"

namespace qx {

// The maker's push service tells of new mail. Accounts of which it does not know are looked at by and by.
class PushServiceRorav final : public PushService {
 public:
  static PushServiceRorav* GetInstance() { return platform::Lazy<PushServiceRorav>::Get(); }

 private:
  friend class platform::Lazy<PushServiceRorav>;
  PushServiceRorav();
  void DoRegister(int64_t account) override;
  void DoUnregister(int64_t account) override;
  void OnNewMails(const std::vector<std::string>& users) const;
};

}  // namespace qx
