#pragma once

#include <string>

namespace installer {

// The client that is installed; "" for none.
std::string GetInstalledAppPath();     // its folder
std::string GetInstalledClientPath();  // its launcher
std::string GetInstalledSetupPath();   // the setup that came with it

bool FindClientProcess();    // the installed client runs
void KillClientProcesses();  // asks it to end, which saves what is being written; after 10 s it is stopped

// An update that could not replace the running launcher left the new one beside it: its time comes when the client
// ends. False: there is none, or the old one stays.
bool SwapLauncherExecutable(const std::string& folder);

// As the user of the desktop, also when we run as root. It gets on the way what setup itself was given for it.
bool LaunchClient();

bool SetChannel(const std::string& channel);  // through which this copy reached the user

// One setup for each user, whatever session he is in. False: another one runs. It is free again when the process ends.
bool AcquireInstallerMutex();
bool ReleaseInstallerMutex();
// platform::InstanceChannel: whatever comes there asks the window of the running setup to the front.
constexpr char kSetupWindowChannel[] = "BrellinQuorvaneInstallerWindow";

}  // namespace installer
