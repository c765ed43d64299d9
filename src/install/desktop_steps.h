#pragma once

#include "install/installer_state.h"

namespace installer {

struct DesktopSteps {
  const InstallerState& state;
  const MasterPreferences& preferences;
  const platform::CommandLine& line;
  Version version;
  int result = 0;  // of the files
};

// After the files are in their place: menu, mail links, file types, start with the session. What fails here is logged
// and no failure of the installation.
void TellDesktop(const DesktopSteps& steps);

}  // namespace installer
