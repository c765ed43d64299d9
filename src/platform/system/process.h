#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct ProcessOptions {
  bool low_priority = false;     // processor and disk
  bool as_root = false;          // through pkexec, which asks the user: waits for him. Refused counts as not started
  bool as_desktop_user = false;  // when we run as root: the user who asked for it
  std::string folder;            // working folder; "" = home
};

bool HasProgram(const std::string& name);  // a path, or a name that PATH leads to

// Without a shell; `command` is the program and its arguments. It keeps none of our files but the two outputs, and
// outlives us. 0: not started.
int StartProcess(const std::vector<std::string>& command, const ProcessOptions& options = {});
// Blocks until it has ended or run for this long. False: not started, or it has ended with a failure by then.
bool StartProcessWell(const std::vector<std::string>& command, int64_t patience_ms);
// Blocks. The exit code, or 128 and the signal that ended it. None: not started.
std::optional<int> RunProcess(const std::vector<std::string>& command, const ProcessOptions& options = {});

bool WaitForProcess(int id, int64_t timeout_ms);  // any process of the user; true: it has ended
bool StopProcess(int id, int64_t patience_ms);    // asks, waits, then kills. False: it still runs

struct ProcessInfo {
  int id = 0;
  std::string name, program;  // program: its file; "" when it may not be read
};
std::vector<ProcessInfo> ListProcesses();

// The text in the section ".qxversion" of a program or library, which is not run; "".
std::string GetProgramVersion(const std::string& path);

}  // namespace platform
