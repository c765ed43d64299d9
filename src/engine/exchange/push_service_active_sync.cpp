#include "engine/exchange/push_service_active_sync.h"

namespace qx {

PushServiceActiveSync::PushServiceActiveSync() {
  platform::NetworkObservers().Add(this);
  login_events_.OnAccountVerified = [this](const entity::AccountMeta& account) {
    if (IsRegistered(account.id)) DoRegister(account.id);
  };
}

PushServiceActiveSync::~PushServiceActiveSync() {
  platform::NetworkObservers().Remove(this);
}

void PushServiceActiveSync::DoRegister(int64_t account) {
  std::unique_ptr<ActiveSyncPing>& ping = pings_[account];
  if (!ping) ping = std::make_unique<ActiveSyncPing>(account);
  ping->Start();
}

void PushServiceActiveSync::DoUnregister(int64_t account) {
  pings_.erase(account);
}

// One that waits on the old network would hear nothing, and one that has failed there waits for minutes.
void PushServiceActiveSync::OnNetworkChanged(platform::ConnectionType type) {
  if (type == platform::ConnectionType::kNone) return;
  for (const auto& [account, ping] : pings_) ping->Start();
}

}  // namespace qx
