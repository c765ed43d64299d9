#include "engine/update/quorvane_updater.h"

#include "engine/update/machine_state.h"
#include "engine/update/updater_delegate.h"
#include "platform/base/log.h"
#include "platform/base/worker_pool.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"

namespace updater {
namespace {

std::string GetPublicKey() {
  return platform::crypto::Base64Decode(shared::GetServiceText("update_key")).value_or("");
}

Audience MakeAudience() {
  const MachineState& machine = *MachineState::GetInstance();
  return {
      .os_version = machine.os_version(), .app_version = machine.app_version(), .account_domains = GetAccountDomains()};
}

bool IsNewer(const std::string& version) {
  const auto offered = shared::DottedVersion::Parse(version);
  return offered && *offered > MachineState::GetInstance()->app_version();
}

// Only a clear no counts.
bool IsHit(const std::string& answer) {
  const shared::Json root = shared::JsonRead(answer);
  if (!root.IsObject()) LOG(WARNING) << "Ip query result is not valid json";
  const bool hit = root.Get("hit", true);
  LOG(INFO) << "ip query result is set to :" << (hit ? "true" : "false");
  return hit;
}

}  // namespace

bool IsUpdatable() {
  return protocol::HasServiceEndpoint(protocol::Service::kDownloads) && !GetPublicKey().empty() && FindInstallation();
}

QuorvaneUpdater::QuorvaneUpdater() {
  downloader_.SetDownloadDir(platform::JoinPath(shared::GetRootDir(), "Update/Download"));
}

std::string QuorvaneUpdater::GetInstallerPath() const {
  return platform::JoinPath(downloader_.download_dir(), kInstallerName);
}

// What observers hear.

void QuorvaneUpdater::Enter(State state) {
  state_ = state;
  observers_.Notify([state](Observer& observer) { observer.OnStateChanged(state, kNoError); });
}

void QuorvaneUpdater::Fail(Error error) {
  observers_.Notify([state = state_, error](Observer& observer) { observer.OnStateChanged(state, error); });
  End();
}

void QuorvaneUpdater::EndWithoutUpdate() {
  Enter(kNoUpdate);
  End();
}

void QuorvaneUpdater::End() {
  state_ = kIdle;
  package_.reset();
  agreed_ = false;
}

// The check.

bool QuorvaneUpdater::CheckForUpdate(bool manual) {
  if (state_ != kIdle && state_ != kInstalled) return false;
  manual_ = manual;
  installed_ = installed_ || IsNewerInstalled();
  if (installed_) {
    Enter(kInstalled);
    return true;
  }
  Enter(kRequested);
  Enter(kFetchingConfig);
  downloader_.FetchConfig([this](const std::string& text, bool success) { DidFetchConfig(text, success); });
  return true;
}

void QuorvaneUpdater::DidFetchConfig(const std::string& text, bool success) {
  if (!success) return Fail(kNotDownloaded);
  Enter(kConfigReceived);
  const ConfigParser parser(text, GetPublicKey(), MakeAudience());
  if (!parser.IsValid()) return Fail(kNotUsable);
  is_incremental_ = parser.GetIncremental() && ReadIncrementalFailed();
  package_ = is_incremental_ ? parser.GetIncremental() : parser.GetFull();
  if (!package_) {
    if (parser.HasUpdate()) LOG(INFO) << "Hit incremental update, but policy doesn't allowed.";
    Fail(parser.HasUpdate() ? kOnlyIncremental : kNotMeantForUs);
    return EndWithoutUpdate();
  }
  if (!IsNewer(package_->version)) {
    // A client that ended while it installed this version has left the installer.
    shared::PostTaskToFile([folder = downloader_.download_dir()] { platform::DeletePath(folder, true); });
    return EndWithoutUpdate();
  }
  if (!package_->needs_ip_check) return Offer();
  Enter(kAskingLocation);
  downloader_.QueryIpCity([this](const std::string& answer, bool) { DidQueryIpCity(answer); });
}

void QuorvaneUpdater::DidQueryIpCity(const std::string& answer) {
  IsHit(answer) ? Offer() : EndWithoutUpdate();
}

void QuorvaneUpdater::Offer() {
  info_ = {package_->introduction, shared::DottedVersion::Parse(package_->version)->ToString()};
  observers_.Notify([info = info_](Observer& observer) { observer.OnProductInfo(info); });
  Enter(kAvailable);
  manual_ ? Enter(kWaitingForUser) : Prepare();
}

void QuorvaneUpdater::StartUpdate() {
  if (state_ != kWaitingForUser) return;  // a box of an offer that is over
  agreed_ = !manual_;
  Prepare();
}

void QuorvaneUpdater::Reset() {
  if (state_ == kWaitingForUser) End();  // what runs goes on
}

// The installer.

void QuorvaneUpdater::Prepare() {
  state_ = kLookingForInstaller;
  const auto look = [file = GetInstallerPath(), package = *package_] { return CheckInstaller(file, package); };
  const auto did_look = [this](PackageState found) { DidLookForInstaller(found); };
  shared::PostTaskForResult(shared::QX_FILE, look, weak_.Bind(did_look));
}

void QuorvaneUpdater::DidLookForInstaller(PackageState found) {
  found == PackageState::kUsable ? UseInstaller() : Download();
}

void QuorvaneUpdater::Download() {
  Enter(kDownloading);
  last_percent_ = 0;
  downloader_.Start(
      package_->url, [this](int64_t received, int64_t total) { OnProgress(received, total); },
      [this](const std::string& file) { DidDownload(file); });
}

void QuorvaneUpdater::OnProgress(int64_t received, int64_t total) {
  if (total <= 0) return;
  const int percent = static_cast<int>(std::min<int64_t>(received * 100 / total, 100));
  if (percent <= last_percent_) return;
  last_percent_ = percent;
  observers_.Notify([percent](Observer& observer) { observer.OnDownloadProgress(percent); });
}

void QuorvaneUpdater::DidDownload(const std::string& file) {
  if (file.empty()) return Fail(kNotDownloaded);
  const auto check = [file, package = *package_] { return CheckInstaller(file, package); };
  const auto did_check = [this](PackageState state) { DidCheckInstaller(state); };
  shared::PostTaskForResult(shared::QX_FILE, check, weak_.Bind(did_check));
}

void QuorvaneUpdater::DidCheckInstaller(PackageState state) {
  if (state == PackageState::kUsable) return UseInstaller();
  Fail(state == PackageState::kMissing ? kNotDownloaded : state == PackageState::kDamaged ? kWrongDigest : kNotUsable);
}

void QuorvaneUpdater::UseInstaller() {
  Enter(kInstallerReady);
  if (manual_ || agreed_ || CanInstallSilently()) return Install();
  if (!UpdaterDelegate::GetInstance()->ShouldRemind(package_->version)) return End();
  Enter(kWaitingForUser);
}

void QuorvaneUpdater::Install() {
  Enter(kInstalling);
  const auto run = [file = GetInstallerPath(), package = *package_, incremental = is_incremental_] {
    return RunInstaller(file, package, incremental);
  };
  platform::WorkerPool::PostForResult(run, weak_.Bind([this](bool installed) { DidInstall(installed); }));
}

void QuorvaneUpdater::DidInstall(bool installed) {
  installed_ = installed;
  if (!installed) {
    LOG(ERROR) << "DidInstall: Install fail.";
    return Fail(kNotInstalled);
  }
  LOG(INFO) << "DidInstall: Install success.";
  Enter(kInstalled);
  End();
}

}  // namespace updater
