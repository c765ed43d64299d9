#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {
class CommandLine;
}

namespace shared {

// Whether other mail programs run here; the usage statistics ask.
bool IsProcessRunning(std::string_view name);  // with or without ".exe", in any letter case
bool IsZephyrineRunning();
bool IsVirodedRunning();
bool IsOutlookRunning();
bool IsVirodedRegistered();

namespace win {

std::string GetOSVersionString();  // "12.0.0": the distribution's

// In the user's browser or mail program; returns at once. Only http, https, ftp and mailto.
void SafeOpenUrlOnWokerPool(const std::string& url);
void SetLinkFailureCallback(std::function<void()> callback);  // told on the UI thread when nothing opens a link
// With the program that is set for it. What would run when it is opened is shown in its folder instead.
bool ShellOpenFile(const std::string& path);
bool OpenFolderAndSelectFile(const std::string& folder, const std::vector<std::string>& names);

// "00-1A-…" or "001A…" of the adapters that are up, without loopback and virtual ones.
std::vector<std::string> GetMacAddresses(bool dashes);

// The entry that starts the client with the desktop session.
bool HasAutoRunEntry();
bool AddAutoRunEntry();
bool RemoveAutoRunEntry();

// True for the first caller on this computer; the name stays taken until this process ends.
bool TryCreateRelaunchMutex();
// Starts the client anew, which waits for this process to end; its further words are those of `line`. Once.
void ReLaunchApp(const platform::CommandLine& line);

}  // namespace win
}  // namespace shared
