#include "shared/keys.h"

#include "platform/files/known_folders.h"
#include "platform/files/path.h"

namespace shared {

IniFile LoadKeys() {
  IniFile file;
  file.Load(platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "data/keys.ini"));
  return file;
}

}  // namespace shared
