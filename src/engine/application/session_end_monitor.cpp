#include "engine/application/session_end_monitor.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"

namespace qx {

SessionEndMonitor::SessionEndMonitor(std::function<void()> quit) : quit_(std::move(quit)) {
  platform::SessionObservers().Add(this);
}

SessionEndMonitor::~SessionEndMonitor() {
  platform::SessionObservers().Remove(this);
  Release();
}

void SessionEndMonitor::Hold() {
  platform::HoldSessionEnd("Quorvane正在保存数据...");
}

void SessionEndMonitor::Release() {
  platform::ReleaseSessionEnd();
}

// The user may still call the end of the session off, and then works on.
void SessionEndMonitor::OnSaveRequested() {
  LOG(INFO) << "Asked to save";
  config::ConfigServiceManager::GetInstance()->FlushAll();
}

void SessionEndMonitor::OnSessionEnding() {
  LOG(INFO) << "Asked to end";
  ending_ = true;
  quit_();
}

}  // namespace qx
