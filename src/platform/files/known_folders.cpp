/*
 * Finds the folders of the user, the program and this library. GetKnownFolder picks a helper by
 * kind, and the helpers call it again for the folders they build on: downloads need the
 * configuration folder, which may need the home folder. Home itself asks for no other, so this
 * ends. Environment variables come first, then fallbacks, and an empty string means that nothing
 * was found. No result is kept, so a changed environment shows at the next call.
 */
#include "platform/files/known_folders.h"

#include <dlfcn.h>
#include <limits.h>
#include <link.h>
#include <pwd.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <vector>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// Relative ones are to be ignored, says the rule for these variables.
std::string FromEnvironment(const char* name) {
  const char* value = getenv(name);
  return value && value[0] == '/' ? CleanPath(value) : "";
}

// Without a home the result is empty and not the bare `name`, which would be taken as relative to
// the working folder.
std::string OrBelowHome(std::string folder, std::string_view name) {
  if (!folder.empty()) return folder;
  const std::string home = GetKnownFolder(KnownFolder::kHome);
  return home.empty() ? "" : JoinPath(home, name);
}

std::string HomeFolder() {
  // HOME wins over the user database, so a user can redirect everything that is built on it.
  if (std::string home = FromEnvironment("HOME"); !home.empty()) return home;
  std::vector<char> buffer(1 << 14);
  passwd entry, *found = nullptr;
  getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found);
  // `pw_dir` points into `buffer`; the returned string is a copy made before that goes away.
  // `found` stays null for a user without an entry.
  return found && found->pw_dir ? found->pw_dir : "";
}

// Desktop and downloads are named in a file of lines such as XDG_DESKTOP_DIR="$HOME/Schreibtisch".
std::string UserFolder(std::string_view key, std::string_view fallback) {
  const std::string file = JoinPath(GetKnownFolder(KnownFolder::kConfig), "user-dirs.dirs");
  // The line break in front lets the first line match as well. As `start` begins with one too, a
  // line such as #XDG_DESKTOP_DIR="..." is passed over.
  const std::string text = "\n" + ReadFile(file, 1 << 16).value_or("");
  const std::string start = "\n" + std::string(key) + "=\"";
  std::string folder;
  // Searched from the end, so the last of several lines for one key counts.
  if (const size_t found = text.rfind(start); found != text.npos) {
    for (size_t i = found + start.size(); i < text.size() && text[i] != '"' && text[i] != '\n'; ++i) {
      // A backslash is dropped and the character after it taken as it is, so \" does not end the
      // value.
      if (text[i] == '\\' && i + 1 < text.size()) ++i;
      folder += text[i];
    }
  }
  constexpr std::string_view home = "$HOME";
  // "$HOME/Schreibtisch" leaves "/Schreibtisch", which JoinPath puts below the home folder;
  // "$HOME" alone leaves nothing and gives the home folder itself.
  if (folder.starts_with(home)) return OrBelowHome("", folder.substr(home.size()));
  return OrBelowHome(folder.starts_with('/') ? folder : "", fallback);
}

std::string TemporaryFolder() {
  const std::string folder = FromEnvironment("TMPDIR");
  return IsFolder(folder) ? folder : "/tmp";
}

std::string RuntimeFolder() {
  if (std::string folder = FromEnvironment("XDG_RUNTIME_DIR"); IsFolder(folder)) return folder;
  const std::string folder = JoinPath(TemporaryFolder(), "quorvane-" + std::to_string(getuid()));
  // The result is not looked at, because the folder may be there from an earlier run. The check
  // below decides in both cases.
  mkdir(folder.c_str(), 0700);
  // Anybody may have put something else there.
  struct stat status;
  // lstat does not follow a link, so a link fails as not being a folder. Any right for group or
  // others fails too: 0750 & 077 is 050.
  if (lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == getuid() &&
      (status.st_mode & 077) == 0) {
    return folder;
  }
  LOG(ERROR) << "Not a folder of this user only: " << folder;
  return {};
}

std::string LibraryFile() {
  // The name of the program itself is empty there.
  Dl_info info;
  link_map* library = nullptr;
  char path[PATH_MAX];
  // The address of a function in this code leads to the loaded object that holds it, be it a
  // library or the program.
  if (dladdr1(reinterpret_cast<void*>(&GetProgramFile), &info, reinterpret_cast<void**>(&library), RTLD_DL_LINKMAP) &&
      library && library->l_name[0] && realpath(library->l_name, path)) {
    return path;
  }
  return GetProgramFile();
}

}  // namespace

std::string GetProgramFile() {
  char path[PATH_MAX];
  const ssize_t size = readlink("/proc/self/exe", path, sizeof path);
  // readlink writes no closing zero, so the length has to come from `size`. A failure gives "".
  std::string file(path, size < 0 ? 0 : size);
  // An update has put another file into its place.
  constexpr std::string_view replaced = " (deleted)";
  // "/opt/app (deleted)" becomes "/opt/app", unless a file really has the longer name.
  if (file.ends_with(replaced) && !PathExists(file)) file.resize(file.size() - replaced.size());
  return file;
}

std::string GetKnownFolder(KnownFolder folder) {
  switch (folder) {
    case KnownFolder::kHome:
      return HomeFolder();
    case KnownFolder::kDesktop:
      return UserFolder("XDG_DESKTOP_DIR", "Desktop");
    case KnownFolder::kDownloads:
      return UserFolder("XDG_DOWNLOAD_DIR", "Downloads");
    case KnownFolder::kData:
      return OrBelowHome(FromEnvironment("XDG_DATA_HOME"), ".local/share");
    case KnownFolder::kConfig:
      return OrBelowHome(FromEnvironment("XDG_CONFIG_HOME"), ".config");
    case KnownFolder::kRuntime:
      return RuntimeFolder();
    case KnownFolder::kTemp:
      return TemporaryFolder();
    case KnownFolder::kProgram:
      return FolderOf(GetProgramFile());
    case KnownFolder::kLibrary:
      return FolderOf(LibraryFile());
  }
  return {};
}

}  // namespace platform
