/*
 * Runs the entry point of setup with various command lines and checks its exit codes and what it
 * leaves on the disk. Most tests go through Start, which sets up the command line and an exit
 * manager before it calls the entry. What a run installs or writes stays in the Home of its test,
 * so later runs in the same test build on earlier ones and their order matters. The last test
 * instead calls the step that makes a folder and gives up root.
 */
#include "install/setup_entry.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "install/install_service.h"
#include "install/setup_util.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/files/file_lock.h"
#include "platform/system/desktop_user.h"
#include "tests/install/faults.h"
#include "tests/install/package.h"

namespace installer {
namespace {

// A run of setup of its own.
int Start(const std::vector<const char*>& words, const std::function<bool(bool install)>& show_ui = {}) {
  return RunWithFault(Fault::kNone, 0, [&] {
    std::vector<const char*> all = {"setup"};
    all.insert(all.end(), words.begin(), words.end());
    platform::CommandLine::Start(static_cast<int>(all.size()), all.data());
    const platform::ExitManager exit_manager;
    return RunSetupEntry(show_ui);
  });
}

TEST(SetupEntryTest, SilentRunsAnswerWhatTheyCameTo) {
  const Home home;
  const std::string package = "--install-archive=" + home.MakePackage("1.0.0.1");
  EXPECT_EQ(Start({"--silent-install"}), kNoArchive);
  test::WriteText(home / "prefs", R"({"distribution": {"product_dir": "opt"}})");
  // The string made here lives until the whole expression ends, so the pointer from c_str() holds
  // while Start runs. The next run has the same package without the preferences and succeeds, so
  // it is the relative product_dir that fails this one.
  EXPECT_EQ(Start({"--silent-install", package.c_str(), ("--installerdata=" + home / "prefs").c_str()}),
            kSystemCallFailed);
  EXPECT_EQ(Start({"--silent-install", package.c_str()}), 0);
  EXPECT_EQ(Start({"--silent-install", "--install-archive=/nowhere"}), kNoArchive);
  // Needs the program that the successful run above has installed.
  EXPECT_EQ(Start({("--register-chrome-browser=" + home.installed("quorvane")).c_str()}), 0);
  EXPECT_NE(Start({"--register-chrome-browser=/nowhere"}), 0);
}

TEST(SetupEntryTest, AWindowDecidesWhatARunCameTo) {
  const Home home;
  const auto end_with = [](bool shown, int status) {
    return [=](bool install) {
      InstallService::GetInstance()->set_status(status);
      return shown && install;
    };
  };
  // Once a window was shown, kInstallFailed becomes 0, while kNewerVersionStays goes through as
  // the exit code.
  EXPECT_EQ(Start({}, end_with(true, kInstallFailed)), 0);
  EXPECT_EQ(Start({}, end_with(true, kNewerVersionStays)), kNewerVersionStays);
  EXPECT_EQ(Start({}, end_with(false, kNoOutcome)), kNoOutcome);
  EXPECT_EQ(Start({"--uninstall", "--silent-install"}, [](bool install) { return !install; }), 0);
  EXPECT_FALSE(std::filesystem::exists(home / "home/.config/Brellin"));

  platform::FileLock other;
  ASSERT_EQ(other.Take(home / "run/BrellinQuorvaneInstallerMutexName.lock"), platform::FileLock::kTaken);
  EXPECT_EQ(Start({"--silent-install"}), kOtherInstallerRuns);
  // One that runs in another session.
  std::filesystem::create_directory(home / "home/.config/Brellin");
  ASSERT_EQ(other.TakeFolder(home / "home/.config/Brellin"), platform::FileLock::kTaken);
  EXPECT_EQ(Start({"--silent-install"}), kOtherInstallerRuns);
}

TEST(SetupEntryTest, OfALongLogTheEndIsKept) {
  const Home home;
  // 3 MiB of dashes and 8 more bytes, 3,145,736 in all.
  const std::string log = home / "run/quorvane_installer.log", lines = std::string(3 << 20, '-') + "the end\n";
  test::WriteText(log, lines);
  // --disable-logging wins over --verbose-logging: the file must stay as it is, to the byte.
  Start({"--silent-install", "--disable-logging", "--verbose-logging"});
  EXPECT_EQ(test::ReadText(log), lines);
  Start({"--silent-install"});
  // The new log starts with the last 512 KiB of the old one, here from byte 2,621,448 on.
  EXPECT_TRUE(test::ReadText(log).starts_with(lines.substr(lines.size() - (1 << 19))));
}

// As root.
TEST(SetupEntryTest, AFolderThatTheSystemGrantsBelongsToTheUser) {
  if (geteuid() != 0) GTEST_SKIP() << "needs the right to become another user";
  const test::TemporaryFolder folder;
  // The other user has to pass through this folder to reach those inside it.
  std::filesystem::permissions(folder.path(), std::filesystem::perms(0755));
  std::filesystem::create_directory(folder / "there");
  // pkexec passes the ID of the user who called it in this variable.
  const test::Environment environment(test::Environment::Values{{"PKEXEC_UID", "65534"}});
  const auto become = [&](const std::string& path) {
    return RunWithFault(Fault::kNone, 0, [&] {
      return platform::MakeFolderAndBecomeUser(path) && geteuid() == 65534 && access(path.c_str(), W_OK) == 0 ? 1 : 0;
    });
  };
  EXPECT_EQ(become(folder / "opt/mine"), 1);
  // A folder that is there already must not be handed over.
  EXPECT_EQ(become(folder / "there"), 0);
  // The first call has made opt, so this path could be resolved; it has to be refused all the
  // same.
  EXPECT_EQ(become(folder / "opt/../other"), 0);
}

}  // namespace
}  // namespace installer
