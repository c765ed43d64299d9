/*
 * Finds out whether the running program is the registered installation, checks a downloaded
 * installer against its Package and runs it. RunInstaller keeps a fixed order: stop if something
 * newer is registered, take over the folder, check the file, run it, then compare the registered
 * version with the offered one. An incremental run that fails leaves a mark in the current user's
 * registry, which a later success clears.
 */
#include "engine/update/installation.h"

#include "engine/update/machine_state.h"
#include "install/installer_state.h"
#include "model/cache/accounts.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/own_files.h"
#include "platform/files/path.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"

namespace updater {
namespace {

using platform::Registry;
using platform::RegistryRoot;
using platform::crypto::HashKind;
using shared::DottedVersion;

constexpr char kInstallationKey[] = "Software\\Brellin\\Quorvane\\installation";
constexpr char kIncrementalFailed[] = "incremental_failed";
constexpr uint32_t kNumberType = 4;
// The number 1 in four bytes, lowest first. The length has to be given, or the string would end at
// the first zero byte.
const std::string kOne("\1\0\0\0", 4);

void DropInstaller(const std::string& file) {
  // The file goes first, as the folder cannot be empty before.
  platform::DeletePath(file, false);
  platform::DeletePath(platform::FolderOf(file), false);  // when it is empty
}

// In any letter case.
bool HasDigest(const std::string& file, HashKind kind, std::string expected) {
  for (char& c : expected) c = c >= 'A' && c <= 'F' ? c + 32 : c;
  const auto digest = platform::crypto::HashFileHex(kind, file);
  if (!digest) LOG(ERROR) << "error read file : " << file;
  if (digest && *digest != expected) LOG(ERROR) << "The digest is " << *digest << ", not " << expected;
  // A file that could not be read has no digest, and an empty optional equals no string.
  return digest == expected;
}

// All that the document names, and at least one.
bool IsWhole(const std::string& file, const Package& package) {
  if (package.md5.empty() && package.sha256.empty()) return false;
  return (package.sha256.empty() || HasDigest(file, HashKind::kSha256, package.sha256)) &&
         (package.md5.empty() || HasDigest(file, HashKind::kMd5, package.md5));
}

}  // namespace

std::optional<Installation> FindInstallation() {
  const installer::InstalledState found = installer::ReadInstalledVersion();
  const std::string own = platform::GetKnownFolder(platform::KnownFolder::kProgram);
  // A copy that runs from another folder is not the registered installation and gets none.
  if (found.app_path.empty() || !found.version || !platform::IsSameFile(found.app_path, own)) return std::nullopt;
  return Installation{found.app_path, *found.version};
}

bool IsNewerInstalled() {
  const auto installation = FindInstallation();
  return installation && installation->version > MachineState::GetInstance()->app_version();
}

bool CanInstallSilently() {
  const auto installation = FindInstallation();
  return installation && platform::CanCreateIn(installation->folder);
}

bool ReadIncrementalFailed() {
  const auto value =
      Registry::GetInstance()->GetValue(RegistryRoot::kCurrentUser, kInstallationKey, kIncrementalFailed);
  return !value || value->type != kNumberType || value->data != kOne;
}

bool WriteIncrementalFailed() {
  Registry* const registry = Registry::GetInstance();
  // The key has to exist before a value can be set in it.
  return registry->CreateKey(RegistryRoot::kCurrentUser, kInstallationKey) != Registry::kFailed &&
         registry->SetValue(RegistryRoot::kCurrentUser, kInstallationKey, {kIncrementalFailed, kNumberType, kOne});
}

bool ClearIncrementalFailed() {
  Registry* const registry = Registry::GetInstance();
  if (!registry->KeyExists(RegistryRoot::kCurrentUser, kInstallationKey)) return false;
  registry->DeleteValue(RegistryRoot::kCurrentUser, kInstallationKey, kIncrementalFailed);
  // The value is looked up again instead of relying on the result of DeleteValue, so one that was
  // not there to begin with counts as cleared.
  return !registry->GetValue(RegistryRoot::kCurrentUser, kInstallationKey, kIncrementalFailed);
}

std::vector<std::string> GetAccountDomains() {
  std::vector<std::string> domains;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    const std::string& email = account->meta.email;
    // The last @ counts, since a quoted local part may hold one itself. An address with nothing
    // behind it is skipped.
    const size_t at = email.rfind('@');
    if (at != email.npos && at + 1 < email.size()) domains.push_back(email.substr(at + 1));
  }
  return domains;
}

PackageState CheckInstaller(const std::string& file, const Package& package) {
  if (!platform::PathExists(file)) return PackageState::kMissing;
  // The test of !version below is needed: an unreadable file version and an unparsable package
  // version would both be empty optionals and compare equal.
  PackageState state = PackageState::kUsable;
  if (!IsWhole(file, package)) {
    LOG(ERROR) << "CanUseDownloadedInstaller: Installer digest not match.";
    state = PackageState::kDamaged;
  } else if (const auto version = installer::GetProgramVersion(file);
             !version || version != DottedVersion::Parse(package.version)) {
    LOG(ERROR) << "CanUseDownloadedInstaller: Installer version not match.";
    state = PackageState::kOtherVersion;
  }
  // A file that failed either check does not stay, so the next call finds it missing unless it was
  // fetched again.
  if (state != PackageState::kUsable) platform::DeletePath(file, false);
  return state;
}

bool RunInstaller(const std::string& file, const Package& package, bool is_incremental) {
  // The offer may have waited while the user installed a newer version himself.
  const auto offered = DottedVersion::Parse(package.version);
  // An empty version ranks below any other, so with nothing registered the installer goes on. The
  // true below means that nothing is left to do.
  if (offered && installer::ReadInstalledVersion().version > offered) {
    DropInstaller(file);
    return true;
  }
  // From here on nobody else can change it.
  const bool ready = platform::MakeOwnFolder(platform::FolderOf(file)) &&
                     CheckInstaller(file, package) == PackageState::kUsable && platform::AllowToRun(file);
  // Leaves the registry alone: the incremental mark stands for a run that failed, not for a file
  // that was refused.
  if (!ready) return false;
  std::vector<std::string> command = platform::CommandLine::Parse("setup " + package.command_line).words();
  // Added after the parsing, so that spaces in the path cannot split it.
  command.insert(command.begin(), file);
  const int exit_code = platform::RunProcess(command).value_or(-1);
  // A window that was closed ends well, too.
  const auto registered = installer::ReadInstalledVersion().version;
  // Both must hold: exit code 0 with 1.2 still registered, when 1.3 was offered, is a failure. The
  // file then stays where it is.
  if (exit_code != 0 || registered != offered) {
    LOG(ERROR) << "Error Install. exit_code:" << exit_code << ", installed is "
               << (registered ? registered->ToString() : "nothing");
    if (is_incremental) WriteIncrementalFailed();
    return false;
  }
  // The success of a full installer clears the mark, too.
  ClearIncrementalFailed();
  DropInstaller(file);
  return true;
}

}  // namespace updater
