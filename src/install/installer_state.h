#pragma once

#include <optional>
#include <string>

#include "install/language_selector.h"
#include "shared/dotted_version.h"

namespace platform {
class CommandLine;
}

namespace installer {

class MasterPreferences;
using Version = shared::DottedVersion;

std::optional<Version> GetProgramVersion(const std::string& program);  // which is not run

// What an earlier installation left in the registry; without a version there is none.
struct InstalledState {
  std::string app_path;
  std::optional<Version> version;
  std::optional<Version> old_version;  // of the launcher that still runs after an update
};
InstalledState ReadInstalledVersion();

// Below the folder for programs, or another one: "…/Quorvane/Application".
std::string GetProductInstallPath();
std::string GetProductInstallPathUnder(const std::string& base);

// Beside the version in the registry: the topmost folder that was made for the installation.
constexpr char kFirstFolderValue[] = "FirstFolder";
constexpr char kNewLauncher[] = "new_quorvane", kOldLauncher[] = "old_quorvane";

// What one run does, and where.
class InstallerState {
 public:
  InstallerState(const MasterPreferences& preferences, bool uninstall);

  const InstalledState& installed() const { return installed_; }
  const std::string& target_path() const { return target_path_; }  // of launcher and versions; "": none that can be
  std::string PathOf(std::string_view name) const;                 // in there
  std::string launcher() const;
  std::optional<Version> InstalledVersion() const;  // the one that the launcher starts now
  std::string SetupFolder(const Version& version) const;

  // Of versions that no launcher starts any more.
  void DeleteOldVersionDirectory(const Version& added, const std::optional<Version>& existing) const;
  void StoreInstallerResult(int result, MessageId message) const;  // for the updater

 private:
  InstalledState installed_;
  std::string target_path_;
};

// The client makes its cache of web pages anew.
void DeleteWebDirAndStartupFile();

}  // namespace installer
