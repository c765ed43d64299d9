#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/update/config_parser.h"

namespace updater {

// As the installer has registered it.
struct Installation {
  std::string folder;
  shared::DottedVersion version;
};
std::optional<Installation> FindInstallation();  // that of the client that runs; none: it was only built, or copied
bool IsNewerInstalled();                         // than the client that runs: it comes with the next start
bool CanInstallSilently();                       // the user may change the installation: nobody has to ask him

// Whether the last incremental package has not failed.
bool ReadIncrementalFailed();
bool WriteIncrementalFailed();
bool ClearIncrementalFailed();

std::vector<std::string> GetAccountDomains();  // of the active accounts. UI thread

enum class PackageState { kMissing, kDamaged, kOtherVersion, kUsable };
// Takes a while. What is not usable is deleted.
PackageState CheckInstaller(const std::string& file, const Package& package);

// Checks the file once more, lets it run and waits for its end. True: its version is installed, or a newer one. On
// failure the file stays for the next time.
bool RunInstaller(const std::string& file, const Package& package, bool is_incremental);

}  // namespace updater
