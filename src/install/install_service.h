#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "install/result.h"
#include "shared/dotted_version.h"

namespace installer {

// What one run has found out, decided and come to; shared by its entry, the job and the windows.
class InstallService {
 public:
  enum InstallType { kUndecided, kNew, kDown, kEqual, kUp };  // this setup, held against what is installed

  static constexpr int64_t kNeededMb = 500;

  static InstallService* GetInstance();
  InstallService();  // looks, and writes nothing

  InstallType install_type() const { return install_type_; }
  const std::string& install_path() const { return install_path_; }  // above "Quorvane/Application"; "" for none

  // The windows say whether the client has started, as far as it should.
  bool launch_handled() const { return launch_handled_; }
  void set_launch_handled(bool handled) { launch_handled_ = handled; }
  int status() const { return status_; }
  void set_status(int result) { status_ = result; }

 private:
  void DetermineInstallType();
  void CheckInstallPath();

  InstallType install_type_ = kUndecided;
  std::optional<shared::DottedVersion> installed_version_, setup_version_;
  std::string install_path_;
  bool launch_handled_ = true;
  int status_ = kNoOutcome;
};

}  // namespace installer
