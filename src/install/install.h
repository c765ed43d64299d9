#pragma once

#include <string>

namespace platform {
class CommandLine;
}

namespace installer {

class InstallerState;
class MasterPreferences;

// Puts the client into its folder, or another version of it beside the one that is there, and then its launcher in the
// place of the old one: at each moment one of the two starts. Only then the desktop is told. `setup`: the program that
// comes along, to repair and to remove. Blocks; answers a Result.
int InstallProducts(const InstallerState& state, const std::string& setup, const platform::CommandLine& line,
                    const MasterPreferences& preferences);

}  // namespace installer
