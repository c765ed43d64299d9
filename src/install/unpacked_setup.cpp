#include "install/unpacked_setup.h"

#include <algorithm>

#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/process.h"

namespace installer {
namespace {

// Setup outlives the program that has started it. What runs as root does not say where it lies.
bool RunsIn(const std::string& folder) {
  return std::ranges::any_of(platform::ListProcesses(), [&](const platform::ProcessInfo& process) {
    return process.program.empty() ? process.name == "setup" : platform::IsInside(process.program, folder);
  });
}

}  // namespace

void DeleteLeftSetups() {
  // The folder of a session, where it may lie, too, goes with that.
  for (const auto known : {platform::KnownFolder::kTemp, platform::KnownFolder::kData}) {
    const std::string place = platform::GetKnownFolder(known);
    if (!platform::IsFolder(place)) continue;  // a new user has no folder for data yet
    for (const platform::FileInfo& entry : platform::ListFolder(place)) {
      if (!entry.folder || entry.link || !entry.name.starts_with(kUnpackedSetup)) continue;
      const std::string folder = platform::JoinPath(place, entry.name);
      platform::FileLock lock;  // whoever has just made his folder locks it before anything lies in it
      const bool is_left = !platform::ListFolder(folder).empty() &&
                           lock.TakeFolder(folder) == platform::FileLock::kTaken && !RunsIn(folder);
      if (is_left) platform::DeletePath(folder, true);
    }
  }
}

}  // namespace installer
