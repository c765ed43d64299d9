#include "platform/system/sound.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/system/process.h"

namespace platform {

bool PlaySoundFile(const std::string& path) {
  if (!PathExists(path)) {
    LOG(ERROR) << "There is no sound " << path;
    return false;
  }
  for (const char* player : {"pw-play", "paplay", "aplay"}) {
    if (HasProgram(player)) return StartProcess({player, path}) != 0;
  }
  LOG(WARNING) << "No program here plays sounds.";
  return false;
}

}  // namespace platform
