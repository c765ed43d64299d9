#include "install/installed_files.h"

#include "platform/files/files.h"
#include "platform/files/path.h"

namespace installer {

using platform::JoinPath;

bool WriteListOfFiles(const std::string& folder) {
  std::string list = std::string(kListOfFiles) + "\n";
  for (const platform::FileInfo& file : platform::ListFolder(folder, true)) {
    if (!file.folder && file.name != kListOfFiles) list += file.name + "\n";
  }
  return platform::WriteFile(JoinPath(folder, kListOfFiles), list);
}

bool DeleteInstalledFiles(const std::string& folder) {
  constexpr int64_t kLongestList = 16 << 20;
  const std::string list_file = JoinPath(folder, kListOfFiles);
  const auto list = platform::PathExists(list_file) ? platform::ReadFile(list_file, kLongestList) : std::nullopt;
  if (!list) return platform::DeletePath(folder, true);  // of a run that did not get far
  // The list goes last: whoever is interrupted can begin again.
  bool done = true;
  for (std::string_view rest = std::string_view(*list).substr(list->find('\n') + 1); !rest.empty();) {
    const std::string path = JoinPath(folder, rest.substr(0, rest.find('\n')));
    rest.remove_prefix(std::min(rest.find('\n') + 1, rest.size()));
    if (platform::IsInside(path, folder) && platform::CleanPath(path) == path)
      done &= platform::DeletePath(path, false);
  }
  if (!done || !platform::DeletePath(list_file, false)) return false;
  std::vector<platform::FileInfo> left = platform::ListFolder(folder, true);
  for (size_t i = left.size(); i > 0; --i) {
    const std::string path = JoinPath(folder, left[i - 1].name);
    if (left[i - 1].folder && !left[i - 1].link && platform::ListFolder(path).empty())
      platform::DeletePath(path, false);
  }
  return !platform::ListFolder(folder).empty() || platform::DeletePath(folder, false);
}

}  // namespace installer
