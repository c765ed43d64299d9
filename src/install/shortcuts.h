#pragma once

#include <string>
#include <vector>

namespace installer {

// A quick launch bar and a task bar that programs may change are nothing that a desktop here has: nothing to do there.
enum ShortcutLocation { kDesktop, kQuickLaunch, kStartMenu, kStartMenuFolder, kTaskbar, kSendTo };

struct ShortcutSpec {
  std::string target;
  std::vector<std::string> arguments;
  std::string description, icon;
  std::string name;  // "": the product's
};

enum ShortcutOperation { kCreateAlways, kCreateUnlessPresent, kReplaceExisting };
bool WriteShortcut(ShortcutLocation location, const ShortcutSpec& spec, ShortcutOperation operation);
// All that start this launcher, or the setup of one of its versions. The desktop's entry for mails is none of them.
bool DeleteShortcuts(ShortcutLocation location, const std::string& launcher);
bool HasMenuShortcut(const std::string& launcher);

}  // namespace installer
