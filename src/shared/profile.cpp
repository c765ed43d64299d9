#include "shared/profile.h"

#include "platform/files/files.h"
#include "platform/files/volumes.h"
#include "shared/ini_file.h"
#include "shared/paths.h"

namespace shared {
namespace {

constexpr char kDataPath[] = "DataPath";
constexpr char kDataDisk[] = "DataDisk";  // the same folder, when a disk was mounted right there at the last start

std::string ReadDataPath(bool is_there) {
  IniFile profile;
  if (GetRootDir().empty() || !profile.Load(GetPath(paths::FILE_PROFILE_INI))) return {};
  const std::string folder = profile.GetValue(kDataPath);
  if (folder.empty()) return {};
  // What such a disk leaves behind is an empty folder.
  const bool has_lost_disk =
      profile.GetValue(kDataDisk) == folder && platform::ListFolder(folder).empty() && !platform::IsMountPoint(folder);
  return (platform::IsFolder(folder) && !has_lost_disk) == is_there ? folder : "";
}

}  // namespace

std::string ReadDataPathFromProfile() {
  return ReadDataPath(true);
}

std::string FindMissingDataPath() {
  return ReadDataPath(false);
}

void RememberDataDisk() {
  IniFile profile;
  if (GetRootDir().empty() || !profile.Load(GetPath(paths::FILE_PROFILE_INI))) return;
  const std::string folder = profile.GetValue(kDataPath);
  const std::string disk = !folder.empty() && platform::IsMountPoint(folder) ? folder : "";
  if (disk == profile.GetValue(kDataDisk)) return;
  profile.SetValue(kDataDisk, disk);
  profile.Save();
}

}  // namespace shared
