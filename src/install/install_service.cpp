#include "install/install_service.h"

#include "install/app_distribution.h"
#include "install/install_util.h"
#include "install/installer_state.h"
#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/disk_util.h"

namespace installer {

InstallService* InstallService::GetInstance() {
  return platform::Lazy<InstallService>::Get();
}

InstallService::InstallService() {
  DetermineInstallType();
  CheckInstallPath();
}

void InstallService::DetermineInstallType() {
  const InstalledState installed = ReadInstalledVersion();
  if (!installed.app_path.empty() && platform::CanCreateIn(installed.app_path)) {
    installed_version_ = installed.version;
    if (!installed_version_) {
      installed_version_ =
          GetProgramVersion(platform::JoinPath(installed.app_path, AppDistribution::GetProgramFileName()));
    }
  }
  if (!installed_version_) {
    install_type_ = kNew;
    const std::string programs = InstallUtil::GetProgramFilesFolder();
    if (!programs.empty() && platform::CanCreateIn(shared::FindExistingFolder(programs))) {
      install_path_ = platform::JoinPath(programs, AppDistribution::GetMakerShortName());
    }
    return;
  }
  install_path_ = platform::FolderOf(installed.app_path);
  if (platform::EqualsIgnoringCase(platform::NameOf(installed.app_path), "Application")) {
    install_path_ = platform::FolderOf(install_path_);
  }
  setup_version_ = GetProgramVersion(platform::GetProgramFile());
  if (!setup_version_) {
    LOG(ERROR) << "cannot read version of self.";
    return;
  }
  LOG(INFO) << "setup version : " << setup_version_->ToString() << " old version: " << installed_version_->ToString();
  install_type_ = *setup_version_ < *installed_version_ ? kDown : *setup_version_ == *installed_version_ ? kEqual : kUp;
}

void InstallService::CheckInstallPath() {
  LOG(INFO) << "Checking Install path: " << install_path_ << " with install type: " << install_type_
            << "(1.new 2.down 3.eq 4.up)";
  const std::string place = install_path_.empty() ? "" : shared::FindPathWithFreeSpace(install_path_, kNeededMb);
  if (place.empty()) {
    LOG(ERROR) << "Couldn't find a suitable free space path";
  } else if (install_type_ == kNew) {
    install_path_ = place;
  } else if (place != install_path_) {
    LOG(ERROR) << "Not full new install.Not permit to change install path";
  }
}

}  // namespace installer
