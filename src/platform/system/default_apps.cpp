/*
 * Finds and changes which program opens a type of file, as the mimeapps.list files and the desktop
 * entries tell it. Each call reads the files anew, so nothing is kept that could grow stale.
 * GetDefaultApp goes through the lists of the user and the system in order of weight, and takes a
 * name only if FindDesktopEntry finds a file for it. SetDefaultApp and ForgetApp write only to the
 * lists in the user's config folder.
 */
#include "platform/system/default_apps.h"

#include <stdlib.h>

#include <set>

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/key_file.h"

namespace platform {
namespace {

constexpr char kListName[] = "mimeapps.list", kDefaults[] = "Default Applications", kAdded[] = "Added Associations";

// The parts between colons; an unset or empty variable counts as `otherwise`. Empty parts are
// dropped: "/a::/b" gives "/a" and "/b". The last part has no colon after it, so both cuts are
// limited to the size of the text.
std::vector<std::string> SplitVariable(const char* name, std::string_view otherwise) {
  const char* value = getenv(name);
  std::string_view text = value && *value ? value : otherwise;
  std::vector<std::string> parts;
  while (!text.empty()) {
    const size_t end = std::min(text.find(':'), text.size());
    if (end > 0) parts.emplace_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return parts;
}

// Where entries lie, the user's first.
std::vector<std::string> EntryFolders() {
  std::vector<std::string> folders = SplitVariable("XDG_DATA_DIRS", "/usr/local/share:/usr/share");
  folders.insert(folders.begin(), GetKnownFolder(KnownFolder::kData));
  for (std::string& folder : folders) folder = JoinPath(folder, "applications");
  return folders;
}

// The desktop's own first, which few people have.
std::vector<std::string> ListNames() {
  std::vector<std::string> names;
  // "One:Two" gives "one-mimeapps.list", "two-mimeapps.list" and then "mimeapps.list".
  for (std::string desktop : SplitVariable("XDG_CURRENT_DESKTOP", "")) {
    for (char& c : desktop) c = static_cast<char>(tolower(static_cast<unsigned char>(c)));
    names.push_back(desktop + "-" + kListName);
  }
  names.push_back(kListName);
  return names;
}

// The lists of preferences, the one that counts most first.
std::vector<KeyFile> LoadLists() {
  std::vector<std::string> folders = SplitVariable("XDG_CONFIG_DIRS", "/etc/xdg");
  folders.insert(folders.begin(), GetKnownFolder(KnownFolder::kConfig));
  for (std::string& folder : EntryFolders()) folders.push_back(std::move(folder));
  std::vector<KeyFile> lists;
  // The folder weighs more than the name: a plain list in the user's folder comes before a
  // desktop's own list in a system folder.
  for (const std::string& folder : folders) {
    for (const std::string& name : ListNames()) {
      if (KeyFile list; list.Load(JoinPath(folder, name))) lists.push_back(std::move(list));
    }
  }
  return lists;
}

}  // namespace

std::string FindDesktopEntry(const std::string& name) {
  for (const std::string& folder : EntryFolders()) {
    if (std::string path = JoinPath(folder, name); PathExists(path)) return path;
  }
  return {};
}

std::string GetDefaultApp(const std::string& mime_type) {
  const std::vector<KeyFile> lists = LoadLists();
  for (const KeyFile& list : lists) {
    // Names whose entry is gone are passed over, so a program that was uninstalled gives way to
    // the next one in the list.
    for (const std::string& name : list.GetList(kDefaults, mime_type)) {
      if (std::string path = FindDesktopEntry(name); !path.empty()) return path;
    }
  }
  // Nobody chose: the first that the user added, then the first that offers itself.
  std::set<std::string> removed;
  // `removed` grows along the way, so a removal counts for its own list and those after it, but
  // not for earlier ones: the user can take out what the system added, the system cannot take out
  // what the user added. The caches below come last and obey all removals.
  for (const KeyFile& list : lists) {
    for (const std::string& name : list.GetList("Removed Associations", mime_type)) removed.insert(name);
    for (const std::string& name : list.GetList(kAdded, mime_type)) {
      if (std::string path = FindDesktopEntry(name); !path.empty() && !removed.contains(name)) return path;
    }
  }
  for (const std::string& folder : EntryFolders()) {
    KeyFile cache;
    cache.Load(JoinPath(folder, "mimeinfo.cache"));
    for (const std::string& name : cache.GetList("MIME Cache", mime_type)) {
      // The entry is searched in all folders, not just beside this cache, so the user's own entry
      // of the same name wins.
      if (std::string path = FindDesktopEntry(name); !path.empty() && !removed.contains(name)) return path;
    }
  }
  return {};
}

// Looks only at the first name of the user's own lists, and does not check that its entry exists.
// GetDefaultApp may therefore give another program while this is true.
bool IsChosenApp(const std::string& mime_type, const std::string& entry_name) {
  return std::ranges::any_of(ListNames(), [&](const std::string& name) {
    KeyFile list;
    list.Load(JoinPath(GetKnownFolder(KnownFolder::kConfig), name));
    const std::vector<std::string> names = list.GetList(kDefaults, mime_type);
    return !names.empty() && names.front() == entry_name;
  });
}

bool SetDefaultApp(const std::string& mime_type, const std::string& entry_name) {
  const std::string entry = FindDesktopEntry(entry_name), folder = GetKnownFolder(KnownFolder::kConfig);
  if (entry.empty()) {
    LOG(ERROR) << "There is no " << entry_name;
    return false;
  }
  for (const std::string& name : ListNames()) {
    const std::string path = JoinPath(folder, name);
    KeyFile list;
    if (!list.Load(path) && PathExists(path)) return false;  // or the rest of it would be lost
    // A desktop's own list is changed only if it already names a default for this type, because it
    // would then outrank the plain list. The plain one is written in any case.
    if (name != kListName && list.GetList(kDefaults, mime_type).empty()) continue;
    // The earlier ones stay behind it, for when it goes.
    std::vector<std::string> names = list.GetList(kDefaults, mime_type);
    // Taken out first, so that it moves to the front and is not there twice: choosing c in "a;b;c"
    // gives "c;a;b".
    std::erase(names, entry_name);
    names.insert(names.begin(), entry_name);
    list.SetList(kDefaults, mime_type, names);
    // A failure stops here; lists written in earlier rounds keep the change.
    if (!CreateFolder(folder) || !list.Save(path)) return false;
  }
  // Reads all lists again and compares paths, so true means that the choice has taken effect, not
  // just that it was saved.
  return GetDefaultApp(mime_type) == entry;
}

bool ForgetApp(const std::string& entry_name, const std::string& mime_type) {
  bool done = true;
  for (const std::string& name : ListNames()) {
    const std::string path = JoinPath(GetKnownFolder(KnownFolder::kConfig), name);
    KeyFile list;
    if (!list.Load(path)) continue;
    bool changed = false;
    // Both groups, since GetDefaultApp falls back to the added ones when no default is left.
    for (const char* group : {kDefaults, kAdded}) {
      for (const std::string& type : list.GetKeys(group)) {
        std::vector<std::string> names = list.GetList(group, type);
        // The type is tested first, so names of other types are not touched. Without a hit
        // `changed` stays as it was, and a file without any hit is not written.
        if ((!mime_type.empty() && type != mime_type) || std::erase(names, entry_name) == 0) continue;
        changed = true;
        if (names.empty()) {
          list.Remove(group, type);
        } else {
          list.SetList(group, type, names);
        }
      }
    }
    // A list with nothing left in it is deleted. One failure makes the result false, but the
    // remaining lists still get their turn.
    if (changed) done &= list.HoldsNothing() ? DeletePath(path, false) : list.Save(path);
  }
  return done;
}

}  // namespace platform
