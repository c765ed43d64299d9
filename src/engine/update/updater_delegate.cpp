#include "engine/update/updater_delegate.h"

#include "engine/update/quorvane_updater.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"

namespace updater {
namespace {

constexpr char kSkippedVersion[] = "SkipInstallVersion";

}  // namespace

bool UpdaterDelegate::ShouldRemind(const std::string& version) const {
  if (version.empty()) return true;
  if (version == session_skip_version_) {
    LOG(INFO) << "OnRemindVersion: Not remind during this session.";
    return false;
  }
  if (version == config::GetAppString(kSkippedVersion)) {
    LOG(INFO) << "OnRemindVersion: Skip version " << version;
    return false;
  }
  return true;
}

void UpdaterDelegate::RemindLater() {
  QuorvaneUpdater* const updater = QuorvaneUpdater::GetInstance();
  session_skip_version_ = updater->GetVersion();
  updater->Reset();
}

void UpdaterDelegate::SkipThisVersion() {
  QuorvaneUpdater* const updater = QuorvaneUpdater::GetInstance();
  const std::string version = updater->GetVersion();
  if (!version.empty()) config::StoreAppText(kSkippedVersion, version);
  updater->Reset();
}

}  // namespace updater
