#pragma once

#include <functional>

namespace installer {

// A whole run of setup behind its `main`, which has started the command line and the exit manager: log, rights, one
// setup at a time, silent runs. `show_ui` runs the windows until they are closed. The answer is the exit code.
//   It sets InstallService's status to kNewerVersionStays when the user left the box about a newer version, and answers
//   false when it could show nothing.
int RunSetupEntry(const std::function<bool(bool install)>& show_ui);

// The job, on a thread that may wait. Tells SetupNotifier how far it is, and it and InstallService what it came to.
void RunSetup(bool uninstall);

// Starts the installed client. False: it did not start.
bool LaunchClientAfterInstall();

}  // namespace installer
