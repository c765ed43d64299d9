/*
 * Lets a process that was started as root make one folder for the user behind it and then go on as
 * that user. FindDesktopUser takes the user from the environment and the user database.
 * MakeFolderAndBecomeUser does all that needs root first, then changes groups and user, and last
 * the environment.
 */
#include "platform/system/desktop_user.h"

#include <errno.h>
#include <grp.h>
#include <pwd.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"

namespace platform {
namespace {

// Others have to get through them.
bool CreateOpenFolder(const std::string& path) {
  if (IsFolder(path)) return true;
  const std::string parent = FolderOf(path);
  // The umask may take bits away from what mkdir is given, so chmod sets them again.
  return !parent.empty() && CreateOpenFolder(parent) && mkdir(path.c_str(), 0755) == 0 &&
         chmod(path.c_str(), 0755) == 0;
}

}  // namespace

std::optional<DesktopUser> FindDesktopUser() {
  const char* id = getenv("PKEXEC_UID");
  if (!id) id = getenv("SUDO_UID");
  if (geteuid() != 0 || !id) return {};
  char buffer[4096];
  passwd entry, *found = nullptr;
  getpwuid_r(static_cast<uid_t>(strtoul(id, nullptr, 10)), &entry, buffer, sizeof buffer, &found);
  // Also when the buffer is too small for the user's record.
  if (!found) return {};
  return DesktopUser{found->pw_uid, found->pw_gid, found->pw_name, found->pw_dir};
}

bool MakeFolderAndBecomeUser(const std::string& folder) {
  const std::optional<DesktopUser> user = FindDesktopUser();
  if (!user || !folder.starts_with('/') || CleanPath(folder) != folder) return false;
  // Only what did not exist a moment ago is given away.
  if (!CreateOpenFolder(FolderOf(folder)) || mkdir(folder.c_str(), 0700) != 0) {
    PLOG(ERROR) << "Create " << folder;
    return false;
  }
  // Does not follow a link, should one have taken the folder's place.
  if (lchown(folder.c_str(), user->id, user->group) != 0) {
    PLOG(ERROR) << "Give away " << folder;
    rmdir(folder.c_str());
    return false;
  }
  // The user comes last, since the right to change groups goes with root. All three ids are set,
  // so no saved one is left to return by.
  if (initgroups(user->name.c_str(), user->group) != 0 || setresgid(user->group, user->group, user->group) != 0 ||
      setresuid(user->id, user->id, user->id) != 0) {
    PLOG(FATAL) << "Go on as " << user->name;
  }
  const std::string runtime = "/run/user/" + std::to_string(user->id);
  // The environment is still the one root was started with; home and session bus have to be the
  // user's for what follows.
  setenv("HOME", user->home.c_str(), 1);
  setenv("USER", user->name.c_str(), 1);
  setenv("LOGNAME", user->name.c_str(), 1);
  setenv("XDG_RUNTIME_DIR", runtime.c_str(), 1);
  setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + runtime + "/bus").c_str(), 1);
  return true;
}

}  // namespace platform
