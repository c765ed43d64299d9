#pragma once

#include <string>

namespace platform {
class CommandLine;
}

namespace installer {

class InstallerState;

// Takes the client away: first from the desktop, then its files, and last what says that it is installed, so that an
// interrupted run can be done once more. The user's data goes when `delete_data`. Blocks; answers a Result.
int UninstallProducts(const InstallerState& state, const platform::CommandLine& line, bool delete_data);

// What the client has written, and the folders that are empty then.
bool DeleteUserData();

}  // namespace installer
