#include "install/shortcuts.h"

#include "install/app_distribution.h"
#include "platform/base/log.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/desktop_entry.h"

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

std::vector<std::string> FindShortcuts(ShortcutLocation location, const std::string& target) {
  std::vector<std::string> found;
  const std::string folder = GetFolder(location);
  if (folder.empty() || !platform::IsFolder(folder)) return found;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    if (file.folder || !file.name.ends_with(kExtension)) continue;
    std::string path = JoinPath(folder, file.name);
    const auto entry = platform::ReadDesktopEntry(path);
    if (!entry || entry->command.empty()) continue;
    const std::string& program = entry->command.front();
    if (platform::IsInside(program, target) || platform::IsSameFile(program, target)) found.push_back(std::move(path));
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
  return platform::CreateFolder(folder) && platform::WriteDesktopEntry(path,
                                                                       {.name = name,
                                                                        .comment = spec.description,
                                                                        .icon = spec.icon,
                                                                        .command = std::move(command),
                                                                        .categories = {"Network", "Email"},
                                                                        .window_class = "quorvane"},
                                                                       location == kDesktop);
}

bool DeleteShortcuts(ShortcutLocation location, const std::string& target) {
  bool done = true;
  for (const std::string& path : FindShortcuts(location, target)) {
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

bool HasMenuShortcut(const std::string& target) {
  return !FindShortcuts(kStartMenuFolder, target).empty() || !FindShortcuts(kStartMenu, target).empty();
}

}  // namespace installer
