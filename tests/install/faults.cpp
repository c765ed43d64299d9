/*
 * Makes a chosen file operation of a child process fail or end it. The functions at the bottom
 * replace those of the C library, ask Change or Write whether to go on, and then enter the kernel
 * by syscall, since a call by name would come back here. Change and Write pass what counts to
 * Meet, which takes one step off for each.
 */
#include "tests/install/faults.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace installer {
namespace {

Fault fault = Fault::kNone;
int steps_left = 0, writes = 0;

// False: no room for what is about to be written.
bool Meet() {
  // With step 3 the countdown gives 2, 1, 0, and the third change meets the fault. Later ones go
  // below zero, where a full disk still refuses and one full for a moment lets them pass.
  if (fault == Fault::kNone || --steps_left > 0) return true;
  if (fault == Fault::kDiskFullForAMoment && steps_left < 0) return true;
  if (fault == Fault::kKilled) _exit(kEnded);
  errno = ENOSPC;
  return false;
}

// Changes of names count in the installation; what happens beside it is of no interest.
bool Change(const char* path) {
  return !strstr(path, "/Application") || Meet();
}

// There are many more writes, and databases look after themselves.
bool Write(int file) {
  constexpr int kEvery = 10;
  if (file == STDERR_FILENO || file == STDOUT_FILENO) return true;
  const bool is_full = fault == Fault::kDiskFull && steps_left <= 0;
  // One write in ten counts as a step, but once the disk is full each one is refused. The counter
  // runs on from the parent's writes.
  return (!is_full && ++writes % kEvery != 0) || Meet();
}

}  // namespace

// The fault is set after the fork, so the caller never meets it. _exit skips the exit handlers
// inherited from the test program. Results pass through an exit status and keep their low eight
// bits; death by a signal gives its negative number.
int RunWithFault(Fault wanted, int step, const std::function<int()>& work) {
  const pid_t child = fork();
  if (child == 0) {
    steps_left = step;
    fault = wanted;
    const int result = work();
    fault = Fault::kNone;
    _exit(result);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

}  // namespace installer

// In place of the system's, also for the libraries.
#define HOOK extern "C" __attribute__((visibility("default")))

HOOK int rename(const char* from, const char* to) noexcept {
  installer::Change(to);  // needs no room
  return static_cast<int>(syscall(SYS_rename, from, to));
}
HOOK int renameat2(int from_folder, const char* from, int to_folder, const char* to, unsigned flags) noexcept {
  installer::Change(to);
  return static_cast<int>(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
}
HOOK int mkdir(const char* path, mode_t mode) noexcept {
  return installer::Change(path) ? static_cast<int>(syscall(SYS_mkdir, path, mode)) : -1;
}
HOOK int link(const char* from, const char* to) noexcept {
  return installer::Change(from) ? static_cast<int>(syscall(SYS_link, from, to)) : -1;
}
HOOK int unlink(const char* path) noexcept {
  // Deleting counts as a step but goes through on a full disk, like a rename.
  installer::Change(path);
  return static_cast<int>(syscall(SYS_unlink, path));
}
HOOK ssize_t write(int file, const void* data, size_t size) {
  return installer::Write(file) ? syscall(SYS_write, file, data, size) : -1;
}
HOOK ssize_t pwrite(int file, const void* data, size_t size, off_t offset) {
  return installer::Write(file) ? syscall(SYS_pwrite64, file, data, size, offset) : -1;
}
HOOK ssize_t pwrite64(int file, const void* data, size_t size, off_t offset) {
  return installer::Write(file) ? syscall(SYS_pwrite64, file, data, size, offset) : -1;
}
