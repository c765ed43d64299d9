#include "shared/profile.h"

#include "platform/files/files.h"
#include "shared/ini_file.h"
#include "shared/paths.h"

namespace shared {

std::string ReadDataPathFromProfile() {
  IniFile profile;
  if (GetRootDir().empty() || !profile.Load(GetPath(paths::FILE_PROFILE_INI))) return {};
  const std::string folder = profile.GetValue("DataPath");
  return !folder.empty() && platform::IsFolder(folder) ? folder : "";
}

}  // namespace shared
