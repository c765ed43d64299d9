#pragma once

#include <optional>
#include <string>

namespace platform {

// Who started us as root through pkexec or sudo. None: nobody, or we are not root.
struct DesktopUser {
  unsigned id = 0, group = 0;
  std::string name, home;
};
std::optional<DesktopUser> FindDesktopUser();

// What root is needed for when a user has chosen a place that is not his: a new folder there that belongs to him, all
// that follows goes on as him. Before anything else of the process. False: it stays root, and nothing was made; so is
// it when there is something at `folder`.
bool MakeFolderAndBecomeUser(const std::string& folder);

}  // namespace platform
