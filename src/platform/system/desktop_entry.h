#pragma once

#include <optional>
#include <string>
#include <vector>

namespace platform {

// A program in the desktop's menus, among the programs for a type of file, or in the autostart folder.
struct DesktopEntry {
  std::string name, comment, icon;   // icon: path or name
  std::vector<std::string> command;  // "%u" and "%F" stay as they are
  std::vector<std::string> mime_types, categories;
  std::string window_class;  // of its windows, where this is not the entry's name
  bool no_display = false, hidden = false;
};

std::optional<DesktopEntry> ReadDesktopEntry(const std::string& path);
bool WriteDesktopEntry(const std::string& path, const DesktopEntry& entry, bool executable = false);

}  // namespace platform
