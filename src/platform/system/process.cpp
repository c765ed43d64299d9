/*
 * Starts, awaits, stops and lists processes on Linux. StartProcess, StartProcessWell and
 * RunProcess all start theirs through Spawn and differ in who asks for the result: RunProcess
 * itself, StartProcessWell if the child ends in time, and otherwise CollectEnded, which goes
 * through the ids in `started`. A child whose exit code is wanted must stay out of `started` until
 * then, or CollectEnded on another thread could take the result first. Waiting and stopping by id
 * go through ProcessHandle, which holds a pidfd.
 */
#include "platform/system/process.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <mutex>

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/system/desktop_user.h"

namespace platform {
namespace {

// Ours, with what differs for the other user.
std::vector<std::string> MakeEnvironment(const std::optional<DesktopUser>& user) {
  std::vector<std::string> variables;
  if (user) {
    const std::string runtime = "/run/user/" + std::to_string(user->id);
    variables = {"HOME=" + user->home, "USER=" + user->name, "LOGNAME=" + user->name, "XDG_RUNTIME_DIR=" + runtime,
                 "DBUS_SESSION_BUS_ADDRESS=unix:path=" + runtime + "/bus"};
  }
  // Only these first entries are compared below; the vector grows behind them. Without a user it
  // is 0 and our environment is copied whole.
  const size_t own = variables.size();
  for (char** variable = environ; *variable; ++variable) {
    const std::string_view text = *variable;
    // With the "=", so that "HOME=" does not also match a variable whose name merely begins with
    // HOME.
    const std::string_view name = text.substr(0, text.find('=') + 1);
    if (std::none_of(variables.begin(), variables.begin() + own,
                     [&](auto& other) { return other.starts_with(name); })) {
      variables.emplace_back(text);
    }
  }
  return variables;
}

// The pointers lead into `texts`, which must outlive them unchanged. The null at the end is how
// exec finds the end of the list.
std::vector<char*> ToPointers(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

void LowerPriority(pid_t process) {
  // The class stands above 13 bits of level, hence 3 << 13. The C library has no function for this
  // call, so it goes through syscall.
  constexpr int kWhoProcess = 1, kIdleClass = 3 << 13;
  setpriority(PRIO_PROCESS, static_cast<id_t>(process), 19);
  syscall(SYS_ioprio_set, kWhoProcess, process, kIdleClass);
}

// When we are root already, pkexec is not used, and none of its exit codes may be looked for.
// Spawn, StartProcess and RunProcess ask here so that they agree.
bool AsksForRoot(const ProcessOptions& options) {
  return options.as_root && geteuid() != 0;
}

// Returns the child's id, or 0 if it could not be started. If both another user and root are asked
// for and a desktop user is found, the user's prefix wins.
pid_t Spawn(std::vector<std::string> command, const ProcessOptions& options) {
  if (command.empty()) return 0;
  const std::string program = command[0];
  const std::optional<DesktopUser> user = options.as_desktop_user ? FindDesktopUser() : std::nullopt;
  std::vector<std::string> prefix;
  if (AsksForRoot(options)) prefix = {"pkexec"};
  if (user)
    prefix = {"setpriv", "--reuid=" + std::to_string(user->id), "--regid=" + std::to_string(user->group),
              "--init-groups", "--"};
  // With a prefix, the spawn succeeds as soon as pkexec or setpriv is found, so a missing program
  // has to be noticed here. Without one, posix_spawnp reports it.
  if (!prefix.empty() && !HasProgram(program)) {
    LOG(ERROR) << "There is no program " << program;
    return 0;
  }
  command.insert(command.begin(), prefix.begin(), prefix.end());

  std::string folder = options.folder;
  if (folder.empty()) folder = user ? user->home : GetKnownFolder(KnownFolder::kHome);
  // Only the default gives way to "/". A folder the caller named is kept, and the start fails if
  // it cannot be entered.
  if (options.folder.empty() && !IsFolder(folder)) folder = "/";

  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addchdir_np(&files, folder.c_str());
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  // Everything from 3 up is closed in the child; standard output and error remain ours.
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, all;
  sigemptyset(&none);
  sigfillset(&all);
  // The mask of blocked signals is inherited as well; a child that starts with SIGTERM blocked
  // could not be asked to stop.
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);  // we ignore SIGPIPE, and that would be inherited
  // A session of its own, or Ctrl+C in our terminal ends it as well; but pkexec may have to ask in that terminal.
  posix_spawnattr_setflags(&attributes, static_cast<short>(POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF |
                                                           (AsksForRoot(options) ? 0 : POSIX_SPAWN_SETSID)));

  std::vector<std::string> environment = MakeEnvironment(user);
  pid_t process = 0;
  // Both pointer vectors are temporaries that live until the call returns, which is long enough.
  // The error comes as the result, not in errno, so it is put there for PLOG below.
  const int error = posix_spawnp(&process, command[0].c_str(), &files, &attributes, ToPointers(command).data(),
                                 ToPointers(environment).data());
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  if (error != 0) {
    errno = error;
    PLOG(ERROR) << "Start " << program << " in " << folder;
    return 0;
  }
  if (options.low_priority) LowerPriority(process);
  return process;
}

// An end by SIGKILL, which is 9, gives 137, as in a shell.
int ExitCode(int status) {
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// pkexec's own answers: dismissed, and not allowed or failed.
bool IsRefusal(int exit_code) {
  return exit_code == 126 || exit_code == 127;
}

// pkexec turns into the program as soon as the user has agreed.
bool WaitForConsent(pid_t process) {
  const std::string name_file = "/proc/" + std::to_string(process) + "/comm";
  do {
    poll(nullptr, 0, 20);  // also before the first look: it may still bear our name
    int status = 0;
    // This takes the result, so the id is no longer a child of ours when StartProcess adds it;
    // CollectEnded then drops it.
    if (waitpid(process, &status, WNOHANG) == process) return !IsRefusal(ExitCode(status));
  } while (ReadFile(name_file, 64) == "pkexec\n");
  return true;
}

// Processes that StartProcess started. An ended one stays in the system's list until somebody asks for its result.
std::mutex started_lock;
std::vector<pid_t> started;

void CollectEnded() {
  std::lock_guard guard(started_lock);
  // 0 means still running. The id itself means it has ended and is now cleared away; -1 means it
  // is no child of ours any more. Both leave the list.
  std::erase_if(started, [](pid_t process) { return waitpid(process, nullptr, WNOHANG) != 0; });
}

// A process that is waited for or stopped, safe from another one that gets its number.
class ProcessHandle {
 public:
  explicit ProcessHandle(int id) : descriptor_(static_cast<int>(syscall(SYS_pidfd_open, id, 0))) {
    // These two mean that there is no such process, which Wait reports as ended. After any other
    // error nothing is known, and Wait returns false.
    if (descriptor_ < 0 && errno != ESRCH && errno != EINVAL) {
      PLOG(ERROR) << "Open process " << id;
      failed_ = true;
    }
  }
  ~ProcessHandle() {
    if (descriptor_ >= 0) close(descriptor_);
  }
  // A copy would close the same descriptor twice.
  ProcessHandle(const ProcessHandle&) = delete;

  // A pidfd becomes readable when its process ends, whether or not it is our child. With a timeout
  // of 0 it looks once.
  bool Wait(int64_t timeout_ms) const {
    if (descriptor_ < 0) return !failed_;
    const int64_t end = TicksMs() + timeout_ms;
    for (;;) {
      pollfd ended = {descriptor_, POLLIN, 0};
      // Worked out anew each round, since a signal may interrupt poll, and a wait longer than
      // poll's int can hold takes several rounds.
      const int64_t left = std::clamp<int64_t>(end - TicksMs(), 0, INT32_MAX);
      const int count = poll(&ended, 1, static_cast<int>(left));
      if (count > 0) CollectEnded();
      if (count > 0 || left == 0) return count > 0;
    }
  }
  bool Signal(int signal) const { return syscall(SYS_pidfd_send_signal, descriptor_, signal, nullptr, 0) == 0; }

 private:
  const int descriptor_;
  bool failed_ = false;
};

}  // namespace

// For a PATH of "/a:/b" it tries /a, removes 3 characters and tries /b, where no colon is left and
// the search ends.
bool HasProgram(const std::string& name) {
  if (name.find('/') != std::string::npos) return access(name.c_str(), X_OK) == 0;
  const char* path = getenv("PATH");
  std::string_view folders = path ? path : "/usr/bin:/bin";
  for (;;) {
    const size_t end = folders.find(':');
    if (access(JoinPath(folders.substr(0, end), name).c_str(), X_OK) == 0) return true;
    if (end == std::string_view::npos) return false;
    folders.remove_prefix(end + 1);
  }
}

int StartProcess(const std::vector<std::string>& command, const ProcessOptions& options) {
  CollectEnded();
  const pid_t process = Spawn(command, options);
  if (process == 0 || (AsksForRoot(options) && !WaitForConsent(process))) return 0;
  std::lock_guard guard(started_lock);
  started.push_back(process);
  return process;
}

// Until the patience is over the child is not in `started`, so the CollectEnded inside Wait leaves
// its exit code for the waitpid here. One that still runs is handed over to the list.
bool StartProcessWell(const std::vector<std::string>& command, int64_t patience_ms) {
  const pid_t process = Spawn(command, {});
  if (process == 0) return false;
  const bool ended = ProcessHandle(process).Wait(patience_ms);
  int status = 0;
  if (ended && waitpid(process, &status, WNOHANG) == process) return ExitCode(status) == 0;
  std::lock_guard guard(started_lock);
  started.push_back(process);
  return true;
}

std::optional<int> RunProcess(const std::vector<std::string>& command, const ProcessOptions& options) {
  const pid_t process = Spawn(command, options);
  if (process == 0) return {};
  int status = 0;
  while (waitpid(process, &status, 0) < 0) {
    // A signal that interrupts the wait is no failure; it waits again.
    if (errno != EINTR) return {};
  }
  if (AsksForRoot(options) && IsRefusal(ExitCode(status))) return {};
  return ExitCode(status);
}

bool WaitForProcess(int id, int64_t timeout_ms) {
  return ProcessHandle(id).Wait(timeout_ms);
}

// One handle serves all the steps, so SIGKILL reaches the same process as SIGTERM even if the
// number has been given away meanwhile.
bool StopProcess(int id, int64_t patience_ms) {
  constexpr int64_t kKillMs = 5000;  // the system tidies up a large process
  const ProcessHandle process(id);
  if (process.Wait(0)) return true;
  if (!process.Signal(SIGTERM)) {
    PLOG(ERROR) << "Stop process " << id;
    return false;
  }
  if (process.Wait(patience_ms)) return true;
  process.Signal(SIGKILL);
  return process.Wait(kKillMs);
}

std::vector<ProcessInfo> ListProcesses() {
  CollectEnded();
  std::vector<ProcessInfo> processes;
  for (const FileInfo& entry : ListFolder("/proc")) {
    // Folders named by digits alone are processes; /proc holds other entries too.
    if (entry.name.find_first_not_of("0123456789") != std::string::npos) continue;
    const std::string folder = "/proc/" + entry.name;
    // "12 (name) S …"; the name may hold anything.
    const std::string state = ReadFile(folder + "/stat", 4096).value_or("");
    // The first "(" and the last ")" enclose the name even if it has brackets itself: "12 (a) b)
    // S" gives "a) b". An ended process, state Z, is skipped, and so is one that vanished before
    // it was read.
    const size_t begin = state.find('('), end = state.rfind(')');
    if (begin == std::string::npos || end == std::string::npos || state.compare(end, 3, ") Z") == 0) continue;
    ProcessInfo process = {atoi(entry.name.c_str()), state.substr(begin + 1, end - begin - 1), ""};
    char program[4096];
    const ssize_t length = readlink((folder + "/exe").c_str(), program, sizeof program);
    // readlink writes no zero at the end, so the length it returns has to be used.
    if (length > 0) process.program.assign(program, static_cast<size_t>(length));
    // Linux appends these 10 characters once the file of a running program has been removed or
    // replaced.
    if (process.program.ends_with(" (deleted)")) process.program.resize(process.program.size() - 10);
    // The system keeps 15 characters of it.
    const std::string file_name = NameOf(process.program);
    // Only a name of exactly 15 characters may have been cut. It must also begin the file's name,
    // since a process can bear another name than its file.
    if (process.name.size() == 15 && file_name.starts_with(process.name)) process.name = file_name;
    processes.push_back(std::move(process));
  }
  return processes;
}

}  // namespace platform
