/*
 * Keeps one desktop entry per program in the `autostart` folder of the user's configuration; the
 * file is the only state, so writing it turns the start on and deleting it turns it off.
 */
#include "platform/system/autostart.h"

#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/desktop_entry.h"

namespace platform {
namespace {

std::string EntryPath(const std::string& name) {
  return JoinPath(JoinPath(GetKnownFolder(KnownFolder::kConfig), "autostart"), name + ".desktop");
}

}  // namespace

bool HasAutostart(const std::string& name) {
  const std::optional<DesktopEntry> entry = ReadDesktopEntry(EntryPath(name));
  // An entry marked hidden counts as off, though its file exists.
  return entry && !entry->hidden;
}

bool SetAutostart(const std::string& name, const std::string& shown, const std::vector<std::string>& command) {
  const std::string path = EntryPath(name);
  return CreateFolder(FolderOf(path)) && WriteDesktopEntry(path, {.name = shown, .command = command});
}

bool RemoveAutostart(const std::string& name) {
  const std::string path = EntryPath(name);
  const bool deleted = DeletePath(path, false);
  // The folder can be empty only once the file is gone; the result tells of the file alone.
  DeleteEmptyFolders(FolderOf(path), FolderOf(path));
  return deleted;
}

}  // namespace platform
