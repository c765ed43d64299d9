/*
 * Starts real programs, mostly small shell scripts, and checks what they see, how they end and how
 * they are stopped. Results come back through files in a temporary folder or through exit codes.
 * When a program cannot be started, `RunProcess` gives no value and `StartProcess` gives 0. Tests
 * that change the user need root and are skipped otherwise.
 */
#include "platform/system/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/time.h"
#include "platform/files/known_folders.h"
#include "platform/system/library.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

std::vector<std::string> Shell(const std::string& script) {
  return {"sh", "-c", script};
}

TEST(ProcessTest, StartsWithoutOurFilesSignalsAndTerminal) {
  test::TemporaryFolder folder;
  const int leaked = open("/dev/null", O_RDONLY);  // without O_CLOEXEC
  // The shell finally kills itself with SIGPIPE, which works only if the child did not inherit
  // that signal as ignored. The expected result is 128 + 13 = 141.
  const std::string script =
      "pwd > out; ls /proc/self/fd | wc -l >> out; ps -o sid= -p $$ >> out; echo $$ >> out; "
      "kill -PIPE $$";
  EXPECT_EQ(RunProcess(Shell(script), {.folder = folder.path()}), 128 + SIGPIPE);
  std::istringstream lines(test::ReadText(folder / "out"));
  std::string pwd, files, session, process;
  lines >> pwd >> files >> session >> process;
  EXPECT_EQ(pwd, folder.path());
  EXPECT_EQ(files, "4");  // the three and the folder that `ls` reads
  // A process whose session id equals its own id leads a new session and so has left our terminal.
  EXPECT_EQ(session, process);
  close(leaked);
}

TEST(ProcessTest, ArgumentsArriveAsTheyAre) {
  test::TemporaryFolder folder;
  const std::string odd = "a b \"$(id)\" ; * ' \n\\";
  // The second `sh` becomes `$0` and `odd` becomes `$1`. `printf %s` adds no newline, so the file
  // must match byte for byte.
  EXPECT_EQ(RunProcess({"sh", "-c", "printf %s \"$1\" > out; exit 7", "sh", odd}, {.folder = folder.path()}), 7);
  EXPECT_EQ(test::ReadText(folder / "out"), odd);
  EXPECT_EQ(RunProcess({"/nowhere/program"}), std::nullopt);
  EXPECT_EQ(StartProcess({"no-such-program"}), 0);
  EXPECT_EQ(StartProcess({}), 0);
  EXPECT_EQ(StartProcess({"true"}, {.folder = folder / "none"}), 0);
}

TEST(ProcessTest, StopsWhatDoesNotListen) {
  test::TemporaryFolder folder;
  // `ready` appears only after the trap is set, so the test cannot try to stop the shell before it
  // ignores SIGTERM.
  const int stubborn = StartProcess(Shell("trap '' TERM; touch ready; while :; do sleep 0.05; done"),
                                    {.low_priority = true, .folder = folder.path()});
  ASSERT_GT(stubborn, 0);
  while (!std::filesystem::exists(folder / "ready")) usleep(1000);
  EXPECT_FALSE(WaitForProcess(stubborn, 20));
  const auto find = [&] {
    const std::vector<ProcessInfo> all = ListProcesses();
    const auto found = std::find_if(all.begin(), all.end(), [&](auto& process) { return process.id == stubborn; });
    return found == all.end() ? "" : found->name + " " + found->program;
  };
  // /bin/sh is often a link to another shell, and the listed program is the resolved path.
  EXPECT_EQ(find(), "sh " + std::filesystem::canonical("/bin/sh").string());
  EXPECT_EQ(getpriority(PRIO_PROCESS, static_cast<id_t>(stubborn)), 19);
  // The shell ignores SIGTERM, so success here takes a signal that cannot be ignored.
  EXPECT_TRUE(StopProcess(stubborn, 100));
  EXPECT_EQ(find(), "");
  EXPECT_TRUE(WaitForProcess(stubborn, 0));
  EXPECT_NE(kill(stubborn, 0), 0);  // nothing stays behind in the system's list
}

// Runs `work` in a child process that is another user.
int RunAsNobody(const std::function<int()>& work) {
  const pid_t child = fork();
  // The group goes first, because after `setuid` the process no longer has the right to change it.
  // 99 tells a failed change of user from a result of `work`.
  if (child == 0) _exit(setgid(65534) == 0 && setuid(65534) == 0 ? work() : 99);
  int status = 0;
  waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

TEST(ProcessTest, RootIsAskedForAndMayBeRefused) {
  if (geteuid() != 0) GTEST_SKIP() << "needs the right to become another user";
  test::TemporaryFolder folder;
  chmod(folder.path().c_str(), 0777);
  // Stands in for the program that asks for the password.
  test::WriteText(folder / "pkexec", "#!/bin/sh\nsleep 0.2\n[ \"$2\" = refuse ] && exit 126\nexec \"$@\"\n");
  chmod((folder / "pkexec").c_str(), 0755);
  setenv("PATH", (folder.path() + ":" + getenv("PATH")).c_str(), 1);
  EXPECT_EQ(RunAsNobody([&] {
              const ProcessOptions as_root{.as_root = true, .folder = folder.path()};
              // Each failed check sets its own bit, and the sum becomes the exit code: 5 would
              // mean the first and the third.
              int failed = 0;
              if (StartProcess({"sleep", "refuse"}, as_root) != 0) failed |= 1;
              if (RunProcess({"true", "refuse"}, as_root)) failed |= 2;
              if (StartProcess({"/nowhere/program"}, as_root) != 0) failed |= 4;
              const int started = StartProcess({"sleep", "30"}, as_root);
              const std::string name = test::ReadText("/proc/" + std::to_string(started) + "/comm");
              if (started == 0 || name != "sleep\n" || !StopProcess(started, 1000)) failed |= 8;
              return failed;
            }),
            0);
}

TEST(ProcessTest, ReturnsToTheUserWhoAskedForRoot) {
  if (geteuid() != 0) GTEST_SKIP() << "needs to be root";
  test::TemporaryFolder folder;
  chmod(folder.path().c_str(), 0777);
  setenv("PKEXEC_UID", "65534", 1);
  const ProcessOptions as_user{.as_desktop_user = true, .folder = folder.path()};
  EXPECT_EQ(RunProcess(Shell("echo $(id -u) $(id -g) $(id -G) $USER > out"), as_user), 0);
  // The third number lists all groups: a single 65534 shows that none of root's was kept.
  EXPECT_EQ(test::ReadText(folder / "out"), "65534 65534 65534 nobody\n");
}

TEST(ProcessTest, ReadsTheVersionOfAProgramWithoutRunningIt) {
  test::TemporaryFolder folder;
  const std::string program = folder / "program";
  // Seven characters and three zero bytes; the version read has to end at the first zero.
  test::WriteText(folder / "version", std::string("1.2.3.4\0\0\0", 10));
  EXPECT_EQ(GetProgramVersion("/bin/true"), "");
  ASSERT_EQ(RunProcess({"objcopy", "--add-section", ".qxversion=" + folder / "version", "/bin/true", program}), 0);
  EXPECT_EQ(GetProgramVersion(program), "1.2.3.4");
  // Damaged: whatever the numbers say, nothing is read outside the file.
  const std::string whole = test::ReadText(program);
  // 64 bytes is the size of a 64-bit ELF header. Each round damages one byte of a fresh copy. The
  // result is not compared, since not every byte matters to the reader.
  for (size_t i = 0; i < 64; ++i) {
    std::string damaged = whole;
    damaged[i] = '\xFF';
    test::WriteText(program, damaged);
    GetProgramVersion(program);
  }
  for (const std::string& text : {whole.substr(0, 50), whole.substr(0, whole.size() - 100), std::string("text")}) {
    test::WriteText(program, text);
    EXPECT_EQ(GetProgramVersion(program), "");
  }
}

TEST(LibraryTest, FindsFunctions) {
  auto* const absolute = reinterpret_cast<int (*)(int)>(LoadFunction("libc.so.6", "abs"));
  ASSERT_TRUE(absolute);
  EXPECT_EQ(absolute(-3), 3);
  EXPECT_FALSE(LoadFunction("libc.so.6", "no_such_function"));
  EXPECT_FALSE(LoadFunction("/nowhere/library.so", "abs"));
}

}  // namespace
}  // namespace platform
