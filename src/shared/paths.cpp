/*
 * Builds the paths of the program's folders and files from a table of parents and names, and
 * starts the log with them. GetPath climbs from a key to its parent until it reaches the root or a
 * registered data folder, then joins the names on the way back. An empty path means that there is
 * no place, and it passes down to whatever lies below. RegisterPathProvider changes only what is
 * asked for afterwards.
 */
#include "shared/paths.h"

#include <atomic>
#include <charconv>
#include <mutex>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"

namespace shared {
namespace {

std::mutex lock;
std::string data_folder;  // under the lock

struct Place {
  paths parent;  // DIR_ROOT itself has none
  const char* name;
};

Place GetPlace(paths key) {
  using enum paths;
  // Parents must lead to DIR_ROOT without a circle, or GetPath would not return.
  switch (key) {
    case DIR_ROOT:
      break;
    case DIR_DATA:
      return {DIR_ROOT, "data"};
    case DIR_LOGS:
      return {DIR_ROOT, "logs"};
    case DIR_TMP:
      return {DIR_ROOT, "tmp"};
    case DIR_BLACKHOLE:
      return {DIR_ROOT, "blackhole"};
    case DIR_WEB:
      return {DIR_ROOT, "web"};
    case DIR_WEB_CACHE:
      return {DIR_WEB, "cache"};
    case DIR_WEB_USER_DATA:
      return {DIR_WEB, "userdata"};
    case FILE_APP_DB:
      return {DIR_DATA, "app.db"};
    case FILE_APP_LOG:
      return {DIR_LOGS, "app.log"};
    case FILE_WEB_LOG:
      return {DIR_LOGS, "web.log"};
    case DIR_DUMPS:
      return {DIR_ROOT, "dumps"};
    case DIR_FILTERS:
      return {DIR_DATA, "filters"};
    case FILE_STARTUP:
      return {DIR_ROOT, "startup"};
    case FILE_PROFILE_INI:
      return {DIR_ROOT, "profile.ini"};
    case DIR_IMAGES:
      return {DIR_DATA, "images"};
  }
  return {DIR_ROOT, nullptr};
}

int ReadLevel(const platform::CommandLine& line, const char* name, int most) {
  const std::string text = line.Value(name);
  int level = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), level);
  // The whole text must be a number within the range. "2x", a missing switch and a level above
  // `most` all give 0; nothing is cut down to `most`.
  return error == std::errc() && end == text.data() + text.size() && level >= 0 && level <= most ? level : 0;
}

}  // namespace

std::string GetRootDir() {
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kData);
  return folder.empty() ? "" : platform::JoinPath(folder, "Brellin/Quorvane");
}

std::string GetPath(paths key) {
  if (key == paths::DIR_ROOT) return GetRootDir();
  if (key == paths::DIR_DATA) {
    // The guard ends with this block, before GetPath calls itself: a std::mutex must not be locked
    // twice by one thread. FILE_APP_DB, DIR_FILTERS and DIR_IMAGES come through here too and so
    // follow a registered folder.
    std::lock_guard guard(lock);
    if (!data_folder.empty()) return data_folder;
  }
  const Place place = GetPlace(key);
  const std::string parent = place.name ? GetPath(place.parent) : "";
  return parent.empty() ? "" : platform::JoinPath(parent, place.name);
}

void RegisterPathProvider(const std::string& folder) {
  std::lock_guard guard(lock);
  data_folder = folder;
}

std::string GetLogFilePath(const platform::CommandLine& line) {
  const std::string file = line.Value("log-file");
  return file.empty() ? GetPath(paths::FILE_APP_LOG) : file;
}

void InitLogging(const platform::CommandLine& line) {
  static std::atomic<bool> done = false;
  // The exchange lets one caller through, even when two threads arrive together.
  if (done.exchange(true)) return;
  // GetPath creates nothing, so the folder has to be made before the log opens its files there.
  platform::CreateFolder(GetPath(paths::DIR_LOGS));
  platform::StartLog({.file = GetLogFilePath(line),
                      .web_file = GetPath(paths::FILE_WEB_LOG),
                      .least = static_cast<platform::LogLevel>(ReadLevel(line, "log-level", 3)),
                      .verbose = ReadLevel(line, "v", 9)});
}

}  // namespace shared
