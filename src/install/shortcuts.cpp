#include "install/shortcuts.h"

#include "install/app_distribution.h"
#include "install/shell_util.h"
#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/process.h"

namespace installer {
namespace {

using platform::JoinPath;
using platform::KnownFolder;

constexpr char kExtension[] = ".desktop";

// "": there is no such place.
std::string GetFolder(ShortcutLocation location) {
  const std::string data = platform::GetKnownFolder(KnownFolder::kData);
  switch (location) {
    case kDesktop:
      return platform::GetKnownFolder(KnownFolder::kDesktop);
    case kStartMenu:
      return JoinPath(data, "applications");
    case kStartMenuFolder:
      return JoinPath(JoinPath(data, "applications"), AppDistribution::GetMenuFolder());
    case kSendTo:
      return JoinPath(data, "Thunar/sendto");
    default:
      return {};
  }
}

bool IsLauncher(const std::string& program, const std::string& launcher) {
  return program == launcher || platform::IsSameFile(program, launcher);
}

bool IsSetupBeside(const std::string& program, const std::string& launcher) {
  return platform::IsInside(program, platform::FolderOf(launcher)) && program.ends_with("/Installer/setup");
}

// With the name that people know.
std::string GetShownText(std::string text) {
  const std::string product = AppDistribution::GetVisibleName();
  const size_t place = text.find(product);
  return place == text.npos ? text : text.replace(place, product.size(), AppDistribution::GetDesktopName());
}

// XFCE warns of a program on the desktop unless the file's metadata have its checksum.
void MakeTrusted(const std::string& path) {
  constexpr int64_t kPatienceMs = 5000, kLargest = 1 << 20;
  constexpr char kSetter[] = "gio";
  const std::optional<std::string> text = platform::ReadFile(path, kLargest);
  if (!text || !platform::HasProgram(kSetter)) return;
  const std::string checksum = platform::crypto::HashHex(platform::crypto::HashKind::kSha256, *text);
  if (!platform::StartProcessWell({kSetter, "set", path, "metadata::xfce-exe-checksum", checksum}, kPatienceMs)) {
    LOG(WARNING) << "The desktop keeps no metadata of " << path;
  }
}

template <class Predicate>
std::vector<std::string> FindShortcuts(ShortcutLocation location, const Predicate& is_wanted) {
  std::vector<std::string> found;
  const std::string folder = GetFolder(location);
  if (folder.empty() || !platform::IsFolder(folder)) return found;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    if (file.folder || !file.name.ends_with(kExtension) || file.name == ShellUtil::kDesktopEntryName) continue;
    std::string path = JoinPath(folder, file.name);
    const auto entry = platform::ReadDesktopEntry(path);
    if (entry && !entry->command.empty() && is_wanted(entry->command.front())) found.push_back(std::move(path));
  }
  return found;
}

}  // namespace

bool WriteShortcut(ShortcutLocation location, const ShortcutSpec& spec, ShortcutOperation operation) {
  const std::string folder = GetFolder(location);
  if (folder.empty()) return location == kQuickLaunch || location == kTaskbar;
  if (location == kDesktop && !platform::IsFolder(folder)) return true;  // nobody would show it
  std::string name = spec.name.empty() ? AppDistribution::GetVisibleName() : spec.name;
  if (name.ends_with(kExtension)) name.resize(name.size() - strlen(kExtension));
  const std::string path = JoinPath(folder, name + kExtension);
  const bool exists = platform::PathExists(path);
  if (operation == kCreateUnlessPresent && exists) return true;
  if (operation == kReplaceExisting && !exists) return false;
  std::vector<std::string> command = {spec.target};
  command.insert(command.end(), spec.arguments.begin(), spec.arguments.end());
  const bool written =
      platform::CreateFolder(folder) && platform::WriteDesktopEntry(path,
                                                                    {.name = GetShownText(name),
                                                                     .comment = GetShownText(spec.description),
                                                                     .icon = spec.icon,
                                                                     .command = std::move(command),
                                                                     .categories = {"Network", "Email"},
                                                                     .window_class = "quorvane"},
                                                                    location == kDesktop);
  if (written && location == kDesktop) MakeTrusted(path);
  return written;
}

bool DeleteShortcuts(ShortcutLocation location, const std::string& launcher) {
  const auto is_ours = [&](const std::string& program) {
    return IsLauncher(program, launcher) || IsSetupBeside(program, launcher);
  };
  bool done = true;
  for (const std::string& path : FindShortcuts(location, is_ours)) {
    if (platform::DeletePath(path, false)) continue;
    LOG(ERROR) << "Failed to remove " << path;
    done = false;
  }
  // Folders that hold nothing else; the one of all menu entries stays.
  const std::string folder = GetFolder(location);
  if (location == kStartMenuFolder) platform::DeleteEmptyFolders(folder, folder);
  if (location == kSendTo) platform::DeleteEmptyFolders(folder, platform::FolderOf(folder));
  return done;
}

bool HasMenuShortcut(const std::string& launcher) {
  const auto is_launcher = [&](const std::string& program) { return IsLauncher(program, launcher); };
  return !FindShortcuts(kStartMenuFolder, is_launcher).empty() || !FindShortcuts(kStartMenu, is_launcher).empty();
}

}  // namespace installer
