#include "shared/profile.h"

#include "platform/files/files.h"
#include "shared/ini_file.h"
#include "shared/paths.h"

namespace shared {
namespace {

std::string ReadDataPath() {
  IniFile profile;
  return !GetRootDir().empty() && profile.Load(GetPath(paths::FILE_PROFILE_INI)) ? profile.GetValue("DataPath") : "";
}

}  // namespace

std::string ReadDataPathFromProfile() {
  const std::string folder = ReadDataPath();
  return !folder.empty() && platform::IsFolder(folder) ? folder : "";
}

std::string FindMissingDataPath() {
  const std::string folder = ReadDataPath();
  return !folder.empty() && !platform::IsFolder(folder) ? folder : "";
}

}  // namespace shared
