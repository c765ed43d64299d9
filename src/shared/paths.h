#pragma once

#include <string>

namespace platform {
class CommandLine;
}

namespace shared {

// The client's own folders and files. Nobody else builds these paths by hand.
enum class paths {
  DIR_ROOT = 8888,    // <data of the user>/Brellin/Quorvane
  DIR_DATA,           // the folder that profile.ini names, else root/data
  DIR_LOGS,           // root/logs
  DIR_TMP,            // root/tmp
  DIR_BLACKHOLE,      // root/blackhole
  DIR_WEB,            // root/web
  DIR_WEB_CACHE,      // root/web/cache
  DIR_WEB_USER_DATA,  // root/web/userdata
  FILE_APP_DB,        // data/app.db
  FILE_APP_LOG,       // logs/app.log
  FILE_WEB_LOG,       // logs/web.log
  DIR_DUMPS,          // root/dumps
  DIR_FILTERS,        // data/filters
  FILE_STARTUP,       // root/startup: stamp of the system's version
  FILE_PROFILE_INI,   // root/profile.ini
  DIR_IMAGES,         // data/images
};

// "" when the user has no data folder. Computes only: whoever writes there makes the folder.
std::string GetPath(paths key);
std::string GetRootDir();
// Once, before anybody asks: the data folder lies elsewhere. "": it does not.
void RegisterPathProvider(const std::string& data_folder);

std::string GetLogFilePath(const platform::CommandLine& line);  // switch "log-file", else FILE_APP_LOG
// Once; later calls do nothing. The switch "log-level" (0 to 3) hides lesser lines, "v" shows verbose ones.
void InitLogging(const platform::CommandLine& line);

}  // namespace shared
