#include "install/installed_files.h"

#include <set>

#include "platform/files/files.h"
#include "platform/files/many_files.h"
#include "platform/files/path.h"

namespace installer {
namespace {

using platform::JoinPath;

// Empty without a list: then nothing there is ours. None: it cannot be read.
std::optional<std::set<std::string>> ReadListOfFiles(const std::string& folder) {
  constexpr int64_t kLongestList = 16 << 20;
  const std::string list_file = JoinPath(folder, kListOfFiles);
  std::set<std::string> names;
  if (!platform::PathExists(list_file)) return names;
  const auto list = platform::ReadFile(list_file, kLongestList);
  if (!list) return {};
  for (size_t begin = 0, end = 0; (end = list->find('\n', begin)) != std::string::npos; begin = end + 1) {
    names.insert(list->substr(begin, end - begin));
  }
  return names;
}

}  // namespace

bool WriteListOfFiles(const std::string& folder) {
  std::string list = std::string(kListOfFiles) + "\n";
  for (const platform::FileInfo& file : platform::ListFolder(folder, true)) {
    if (!file.folder && file.name != kListOfFiles) list += file.name + "\n";
  }
  return platform::WriteFile(JoinPath(folder, kListOfFiles), list);
}

bool KeepUsersFiles(const std::string& old_folder, const std::string& new_folder) {
  if (!platform::IsFolder(old_folder)) return true;
  const auto installed = ReadListOfFiles(old_folder).value_or(std::set<std::string>());
  return std::ranges::all_of(platform::ListFolder(old_folder, true), [&](const platform::FileInfo& file) {
    const std::string path = JoinPath(new_folder, file.name);
    if ((file.folder && !file.link) || installed.contains(file.name) || platform::GetFileInfo(path)) return true;
    return platform::CreateFolder(platform::FolderOf(path)) &&
           platform::LinkOrCopyFile(JoinPath(old_folder, file.name), path);
  });
}

bool DeleteInstalledFiles(const std::string& folder) {
  const auto installed = ReadListOfFiles(folder);
  bool done = installed.has_value();
  for (const std::string& name : installed.value_or(std::set<std::string>())) {
    const std::string path = JoinPath(folder, name);
    if (name != kListOfFiles && platform::IsInside(path, folder) && platform::CleanPath(path) == path)
      done &= platform::DeletePath(path, false);
  }
  // The list goes last: whoever is interrupted can begin again.
  if (!done || !platform::DeletePath(JoinPath(folder, kListOfFiles), false)) return false;
  std::vector<platform::FileInfo> left = platform::ListFolder(folder, true);
  for (size_t i = left.size(); i > 0; --i) {
    const std::string path = JoinPath(folder, left[i - 1].name);
    if (left[i - 1].folder && !left[i - 1].link && platform::ListFolder(path).empty())
      platform::DeletePath(path, false);
  }
  return !platform::ListFolder(folder).empty() || platform::DeletePath(folder, false);
}

}  // namespace installer
