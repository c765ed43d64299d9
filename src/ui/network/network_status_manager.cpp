/*
 * Reduces network events to an online or offline state and tells the observers when it flips. An
 * event that finds a connection counts at once; one that finds none is checked again after a
 * delay. Both paths, like a direct query, end in UpdateState, the one place that changes the
 * state.
 */
#include "ui/network/network_status_manager.h"

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/connection_name.h"
#include "ui/remind/gdpr_notify_window.h"

namespace ui {
namespace {

constexpr int64_t kOfflineAfterMs = 3000, kPrivacyNoticeMs = 10'000;

}  // namespace

// It is made before the first paint, so it looks only when it is first asked.
NetworkStatusManager::NetworkStatusManager() {
  if (platform::CommandLine::ForProcess().Has("loopback-online")) platform::SetLoopbackCounts(true);
  platform::NetworkObservers().Add(this);
}

NetworkStatusManager::~NetworkStatusManager() {
  platform::NetworkObservers().Remove(this);
}

NetworkStatusManager::State NetworkStatusManager::GetConnectionState() {
  // This does not wait for the delayed check: asked within the three seconds, it announces offline
  // at once.
  UpdateState();
  return state_;
}

void NetworkStatusManager::OnNetworkChanged(platform::ConnectionType type) {
  LOG(INFO) << "OnNetworkChanged: Connection type change to " << shared::GetConnectionTypeName(type);
  ActionNetworkChanged();
}

void NetworkStatusManager::ActionNetworkChanged() {
  // Each event restarts the wait: with losses at 0 and 2 seconds, the check comes at 5.
  offline_check_.Stop();
  if (probe_() != platform::ConnectionType::kNone) return UpdateState();
  offline_check_.Start(kOfflineAfterMs, [this] { UpdateState(); });
}

void NetworkStatusManager::UpdateState() {
  const State state = probe_() == platform::ConnectionType::kNone ? kOffline : kOnline;
  if (state == kOnline) ShowGdprProtocol();
  // Stored before the observers hear of it, so one that asks for the state meanwhile causes no
  // second round unless the connection changed again.
  if (std::exchange(state_, state) == state) return;
  observers_.Notify([state](Observer& observer) { observer.OnNetworkStatusChanged(state == kOffline); });
}

void NetworkStatusManager::ShowGdprProtocol() {
  privacy_notice_.Start(kPrivacyNoticeMs, ShowGDPRNotifyWindow);
}

}  // namespace ui
