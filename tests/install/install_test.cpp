/*
 * Runs the installer's own functions on a home folder made for the test and compares return codes,
 * file lists and contents. Install and Uninstall each stand for one run of the setup program;
 * GetWorkingVersion and ListFiles tell what it left on disk. Tests of interrupted runs go through
 * RunWithFault, whose child takes its memory with it and leaves just the files. The library and
 * setup of a package hold their version as text, so reading them tells where they came from.
 */
#include "install/install.h"

#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "install/delete_later.h"
#include "install/install_service.h"
#include "install/installer_state.h"
#include "install/master_preferences.h"
#include "install/result.h"
#include "install/setup_util.h"
#include "install/shell_util.h"
#include "install/uninstall.h"
#include "platform/base/command_line.h"
#include "platform/base/exit_manager.h"
#include "platform/files/file_lock.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/sql/connection.h"
#include "platform/system/autostart.h"
#include "platform/system/default_apps.h"
#include "platform/system/desktop_entry.h"
#include "platform/system/process.h"
#include "shared/paths.h"
#include "tests/install/faults.h"
#include "tests/install/package.h"

namespace installer {
namespace {

using platform::PathExists;

// Gives each test a home folder of its own and the steps the tests share.
class InstallTest : public testing::Test {
 protected:
  // Passes the same line to the preferences and to InstallProducts, as both read switches from it.
  // The setup program is expected beside the package, and the result is the code of
  // InstallProducts.
  static int Install(const std::string& package, const std::string& more = {}) {
    const auto line = platform::CommandLine::Parse("setup --install-archive=" + package + " " + more);
    const MasterPreferences preferences(line);
    return InstallProducts(InstallerState(preferences, false), platform::FolderOf(package) + "/setup", line,
                           preferences);
  }
  static int Uninstall(bool delete_data = false) {
    const auto line = platform::CommandLine::Parse("setup --uninstall");
    return UninstallProducts(InstallerState(MasterPreferences(line), true), line, delete_data);
  }
  // What starts now, if it is whole.
  std::string GetWorkingVersion() const {
    // The launcher names the version, and two files in that version's folder must fit it: the
    // library by its text, the other by its length of 100'000 bytes. An empty result means that
    // the launcher points to something missing or damaged.
    const std::string version = platform::GetProgramVersion(home_.installed("quorvane"));
    return test::ReadText(home_.installed(version + "/libquorvane.so")) == "client " + version &&
                   test::ReadText(home_.installed(version + "/lib/ü 1.so")).size() == 100'000
               ? version
               : "";
  }
  // That of the computer, for who has chosen none.
  std::string MakeOtherReader() const {
    const std::string folder = home_ / "share/applications";
    std::filesystem::create_directories(folder);
    // This entry and its cache lie beside the folder that ListFiles looks at, so they do not show
    // in the comparisons.
    test::WriteText(folder + "/other.desktop", "[Desktop Entry]\nExec=/bin/true\n");
    test::WriteText(folder + "/mimeinfo.cache", "[MIME Cache]\nx-scheme-handler/mailto=other.desktop\n");
    return folder + "/other.desktop";
  }
  // Collects names from the whole tree below the user's home. Changed contents do not show here;
  // tests that care read the files themselves.
  std::set<std::string> ListFiles() const {
    std::set<std::string> names;
    for (const auto& file : platform::ListFolder(home_ / "home", true)) names.insert(file.name);
    return names;
  }

  // Declared first, so it is built before the exit manager and outlives it.
  const Home home_;
  const platform::ExitManager exit_manager_;
};

// Installs, checks and removes the program in two places, the second with characters that need
// escaping. After each round the names under home and the two settings files must be as they were.
TEST_F(InstallTest, ComesAndGoesWithoutATrace) {
  const std::string mine = "# mine\n[Default Applications]\ntext/plain=a.desktop\nx-scheme-handler/mailto=b.desktop;\n";
  const std::string mimeapps = home_ / "home/.config/mimeapps.list", reader = home_ / "home/.config/xfce4/helpers.rc";
  std::filesystem::create_directories(home_ / "home/.config/xfce4");
  // Both files name another mail reader beforehand, so that taking over and giving back are both
  // put to the test.
  test::WriteText(mimeapps, mine);
  test::WriteText(reader, "MailReader=b\n");
  const std::set<std::string> before = ListFiles();
  const std::string package = home_.MakePackage("1.0.0.1");
  // Space, percent, quote and dollar all have a meaning in the Exec line of a desktop entry.
  for (const std::string& folder : {home_ / "home/.local/opt/Brellin", home_ / "home/my/100% \"x\" $a"}) {
    const std::string target = folder + "/Quorvane/Application";
    // The quote in the folder's name would otherwise end the JSON string below.
    const std::string text = std::regex_replace(folder, std::regex("\""), "\\\"");
    test::WriteText(home_ / "prefs", R"({"distribution": {"auto_run": true, "product_dir": ")" + text + "\"}}");
    EXPECT_EQ(Install(package, "--make-quorvane-default --installerdata=" + home_ / "prefs"), kFirstInstall);
    EXPECT_EQ(GetInstalledClientPath(), target + "/quorvane");
    EXPECT_EQ(platform::GetProgramVersion(GetInstalledClientPath()), "1.0.0.1");
    EXPECT_EQ(GetInstalledSetupPath(), target + "/1.0.0.1/Installer/setup");
    EXPECT_EQ(test::ReadText(GetInstalledSetupPath()), "setup 1.0.0.1");
    EXPECT_TRUE(platform::HasAutostart("BrellinQuorvane"));
    const std::string removal = "home/.local/share/applications/BrellinQuorvane/卸载BrellinQuorvane.desktop";
    EXPECT_EQ(platform::ReadDesktopEntry(home_ / removal).value_or(platform::DesktopEntry()).name, "卸载Quorvane");
    EXPECT_EQ(ShellUtil::GetMailClientDefaultState(GetInstalledClientPath()), ShellUtil::kDefault);
    EXPECT_FALSE(PathExists(folder + "/Quorvane/Temp"));

    EXPECT_EQ(Uninstall(), kUninstalled);
    EXPECT_EQ(ListFiles(), before) << folder;
    EXPECT_EQ(test::ReadText(mimeapps) + test::ReadText(reader), mine + "MailReader=b\n") << folder;
  }
  // With nothing left to remove, a further run says so instead of reporting success.
  EXPECT_EQ(Uninstall(), kNotInstalled);
}

// Without the switch that makes it the default, the program may take what nobody opened, here
// message/rfc822, but has to leave mailto with the reader that had it.
TEST_F(InstallTest, WhoeverOpenedAddressesGoesOnWithIt) {
  const std::set<std::string> before = ListFiles();
  const std::string other = MakeOtherReader();
  EXPECT_EQ(Install(home_.MakePackage("1.0.0.1")), kFirstInstall);
  // Stands for the cache a desktop would build, in which the new program claims mailto. It must be
  // gone after the removal too, as the list of files is compared.
  test::WriteText(home_ / "home/.local/share/applications/mimeinfo.cache",
                  "[MIME Cache]\nx-scheme-handler/mailto=quorvane.desktop\n");
  EXPECT_EQ(platform::GetDefaultApp("x-scheme-handler/mailto"), other);
  EXPECT_EQ(platform::GetDefaultApp("message/rfc822"), home_ / "home/.local/share/applications/quorvane.desktop");
  EXPECT_EQ(Uninstall(), kUninstalled);
  EXPECT_EQ(ListFiles(), before);
}

// Puts files of the user's in the program folder, in a version's lib folder and in the temporary
// folder, then takes them through a broken repair, a repair, an update and a removal.
TEST_F(InstallTest, WhatTheUserPutThereStays) {
  const std::string package = home_.MakePackage("1.0.0.1");
  const std::string parent = platform::FolderOf(home_.installed()), shortcut = home_ / "home/Desktop/mine.desktop";
  const std::string files[] = {home_.installed("notes.txt"), home_.installed("1.0.0.1/lib/mine.so"),
                               parent + "/Temp/sources/draft"};
  const auto expect_files = [&](const char* after) {
    for (const std::string& file : files) EXPECT_EQ(test::ReadText(file), "mine") << file << " after " << after;
    // The two entries are the program folder and Temp, each kept by a file of the user's; a third
    // would be a leftover.
    EXPECT_EQ(platform::ListFolder(parent).size(), 2U) << after;
  };
  EXPECT_EQ(Install(package), kFirstInstall);
  for (const std::string& file : files) {
    std::filesystem::create_directories(platform::FolderOf(file));
    test::WriteText(file, "mine");
  }
  // Its command points into the program folder, but at the user's own file, so the removal may not
  // take it for a shortcut of the program.
  test::WriteText(shortcut, "[Desktop Entry]\nExec=" + files[0] + "\n");
  // Gives the next run something to repair, and that run is ended at its third change.
  test::WriteText(home_.installed("1.0.0.1/libquorvane.so"), "damaged");
  EXPECT_EQ(RunWithFault(Fault::kKilled, 3, [&] { return Install(package); }), kEnded);
  EXPECT_EQ(Install(package, "--app-in-same-dir"), kRepaired);
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
  expect_files("a repair");
  EXPECT_EQ(Install(home_.MakePackage("1.0.0.2")), kUpdated);
  // The old version's files go here and not in the update itself, which makes this call part of
  // the check.
  DeleteAfterRebootHelper::DeletePending();
  EXPECT_FALSE(PathExists(home_.installed("1.0.0.1/libquorvane.so")));
  expect_files("an update");
  EXPECT_EQ(Uninstall(), kUninstalled);
  EXPECT_FALSE(PathExists(home_.installed("quorvane")));
  EXPECT_FALSE(PathExists(home_.installed("1.0.0.2")));
  EXPECT_TRUE(PathExists(shortcut));
  expect_files("the end");
}

// A second copy outside the installed folder is registered first and loses mailto to the installed
// one. After the removal it must be the default again, though one more reader is at hand.
TEST_F(InstallTest, AnotherCopyTakesOverWhatTheRemovedOneOpened) {
  const std::string other = home_ / "build/quorvane";
  std::filesystem::create_directories(home_ / "build");
  std::filesystem::copy("/bin/true", other);
  MakeOtherReader();
  EXPECT_TRUE(ShellUtil::RegisterMailClient(other));
  EXPECT_EQ(Install(home_.MakePackage("1.0.0.1"), "--make-quorvane-default"), kFirstInstall);
  EXPECT_EQ(Uninstall(), kUninstalled);
  EXPECT_EQ(ShellUtil::GetMailClientDefaultState(other), ShellUtil::kDefault);
}

// A held lock in the data folder means that a client is running. The web folder has to outlast the
// first call and go with the second, after the lock is released.
TEST_F(InstallTest, TheFolderOfPagesStaysUnderAClientThatRunsFromElsewhere) {
  shared::RegisterPathProvider("");
  const std::string web = shared::GetPath(shared::paths::DIR_WEB), data = shared::GetPath(shared::paths::DIR_DATA);
  for (const std::string& folder : {web, data}) std::filesystem::create_directories(folder);
  platform::FileLock client;
  ASSERT_EQ(client.Take(data + "/lock"), platform::FileLock::kTaken);
  DeleteWebDirAndStartupFile();
  EXPECT_TRUE(PathExists(web));
  client.Release();
  DeleteWebDirAndStartupFile();
  EXPECT_FALSE(PathExists(web));
}

// The stored value is no list that can be read. Adding to it and dropping from it must both fail
// and leave it as it is, since writing a fresh list would lose whatever it held.
TEST_F(InstallTest, AListOfDeletionsThatCannotBeReadIsNotReplaced) {
  constexpr auto kRoot = platform::RegistryRoot::kLocalMachine;
  constexpr char kKey[] = "SYSTEM\\CurrentControlSet\\Control\\Session Manager",
                 kName[] = "PendingFileRenameOperations";
  auto* const registry = platform::Registry::GetInstance();
  registry->CreateKey(kRoot, kKey);
  registry->SetValue(kRoot, kKey, {kName, 1, "?"});
  EXPECT_FALSE(DeleteAfterRebootHelper::ScheduleForDeletion("/a"));
  EXPECT_FALSE(DeleteAfterRebootHelper::DropPendingDeletions("/a"));
  EXPECT_EQ(registry->GetValue(kRoot, kKey, kName)->data, "?");
}

// Follows an update made while the old client runs: the new launcher waits beside the old one
// until SwapLauncherExecutable puts it in place, and the old version's folder goes once nothing
// runs from it. Going back to the older version is tried last.
TEST_F(InstallTest, ARunningClientGoesOnWithItsOwnVersion) {
  const std::string first = home_.MakePackage("1.0.0.1"), second = home_.MakePackage("1.0.0.2");
  EXPECT_EQ(Install(first), kFirstInstall);
  const int client = platform::StartProcess({home_.installed("quorvane"), "100"});
  ASSERT_NE(client, 0);
  // The same version cannot be repaired under a running client, while a newer one can be laid
  // beside it.
  EXPECT_EQ(Install(first), kSameVersionRuns);
  for (const char* what : {"an update", "the same one once more"}) {
    EXPECT_EQ(Install(second), kUpdatedWhileRunning) << what;
    EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
    // Until the swap the new version shows just in the waiting launcher; a second update must find
    // that state and keep it.
    EXPECT_EQ(platform::GetProgramVersion(home_.installed(kNewLauncher)), "1.0.0.2");
  }
  EXPECT_TRUE(DeleteAfterRebootHelper::ScheduleForDeletion(home_.installed("1.0.0.2")));  // as if it had once gone
  DeleteAfterRebootHelper::DeletePending();
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
  EXPECT_TRUE(SwapLauncherExecutable(home_.installed()));
  // The first swap used up the waiting launcher, so there is nothing left to put in place.
  EXPECT_FALSE(SwapLauncherExecutable(home_.installed()));
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.2");
  KillClientProcesses();
  EXPECT_TRUE(platform::WaitForProcess(client, 0));
  // The version is in place already, so installing it again counts as a repair.
  EXPECT_EQ(Install(second), kRepaired);
  DeleteAfterRebootHelper::DeletePending();
  EXPECT_FALSE(PathExists(home_.installed("1.0.0.1")));
  EXPECT_EQ(Install(first), kDowngraded);
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
}

// The damaged text has 14 characters like the right one, so comparing lengths would not find it.
TEST_F(InstallTest, RepairsADamagedFileOfTheSameLength) {
  const std::string package = home_.MakePackage("1.0.0.1");
  EXPECT_EQ(Install(package), kFirstInstall);
  test::WriteText(home_.installed("1.0.0.1/libquorvane.so"), "cliemt 1.0.0.1");
  EXPECT_EQ(GetWorkingVersion(), "");
  EXPECT_EQ(Install(package), kRepaired);
  EXPECT_EQ(GetWorkingVersion(), "1.0.0.1");
}

// Puts the data folder into a folder with a letter of the user's and lists four account paths in
// the database: a real one, one outside QuorvaneData, the root and NULL. Deleting the data may
// follow just the first.
TEST_F(InstallTest, OnlyWhatTheClientWroteIsDeletedWithTheData) {
  EXPECT_EQ(Install(home_.MakePackage("1.0.0.1")), kFirstInstall);
  const std::string moved = home_ / "home/Documents", account = home_ / "disk/QuorvaneData/me@example.com";
  const std::string fake = home_ / "disk/me@home";
  for (const std::string& folder : {moved + "/images", account, fake}) std::filesystem::create_directories(folder);
  for (const std::string& file : {moved + "/letter.odt", moved + "/images/1.png", account + "/mail.db", fake + "/mine",
                                  home_ / "disk/QuorvaneData/.directory"}) {
    test::WriteText(file, "x");
  }
  {
    // The block closes the database before the removal has to read and delete it.
    platform::sql::Connection database;
    ASSERT_TRUE(database.Open(moved + "/app.db"));
    ASSERT_TRUE(database.Execute("CREATE TABLE Account (DataPath TEXT); INSERT INTO Account VALUES ('" + account +
                                 "'), ('" + fake + "'), ('/'), (NULL)"));
  }
  shared::RegisterPathProvider(moved);
  std::filesystem::create_directories(shared::GetRootDir() + "/web");
  platform::FileLock client;  // one that runs from elsewhere
  ASSERT_EQ(client.Take(moved + "/lock"), platform::FileLock::kTaken);
  // While the lock is held, the program goes but the data stays, and the code tells the two apart.
  EXPECT_EQ(Uninstall(true), kUninstalledButData);
  EXPECT_TRUE(PathExists(account + "/mail.db"));
  client.Release();
  // Sets the outcome of the first run as the status from which the second goes on to the data.
  InstallService::GetInstance()->set_status(kUninstalledButData);
  EXPECT_EQ(Uninstall(true), kUninstalled);
  shared::RegisterPathProvider("");
  EXPECT_FALSE(PathExists(home_ / "disk/QuorvaneData") || PathExists(shared::GetRootDir()));
  EXPECT_TRUE(PathExists(fake + "/mine"));
  // The database, the lock and the images folder must be gone from here, and the letter alone is
  // left.
  ASSERT_EQ(platform::ListFolder(moved).size(), 1U);
  EXPECT_EQ(platform::ListFolder(moved)[0].name, "letter.odt");
}

// Ends a first installation at changes 1, 4, 7 and so on until one run gets through. After each, a
// new run must install or repair, and a removal must leave the files as they were.
TEST_F(InstallTest, NothingStaysOfAFirstInstallationThatWasEnded) {
  const std::set<std::string> before = ListFiles();
  const std::string package = home_.MakePackage("1.0.0.1");
  int step = 1;
  // Starts as kEnded so that the loop is entered.
  for (int result = kEnded; result == kEnded; step += 3) {
    result = RunWithFault(Fault::kKilled, step, [&] { return Install(package); });
    // Runs without a fault also go to a child, so that nothing an earlier run kept in memory helps
    // or hinders them.
    const int again = RunWithFault(Fault::kNone, 0, [&] { return Install(package); });
    ASSERT_TRUE(again == kFirstInstall || again == kRepaired) << "change " << step << ", result " << again;
    ASSERT_EQ(RunWithFault(Fault::kNone, 0, [] { return Uninstall(); }), kUninstalled) << "change " << step;
    ASSERT_EQ(ListFiles(), before) << "change " << step;
  }
  // Step has been raised once more by now: if the run at 7 got through, this prints 10.
  std::cout << step << " changes\n";
}

// Runs its tests once for each fault named at the end, with the fixture's home folder and helpers.
class InstallFaultTest : public InstallTest, public testing::WithParamInterface<Fault> {};

// Interrupts an update at each change in turn. Straight after the fault either version may be the
// working one, but one must be whole; the next run has to bring the new version and clear Temp.
TEST_P(InstallFaultTest, OneVersionWorksAndTheNextRunMendsTheRest) {
  const std::string first = home_.MakePackage("1.0.0.1"), second = home_.MakePackage("1.0.0.2");
  const std::string home = home_ / "home", kept = home_ / "kept";
  EXPECT_EQ(RunWithFault(Fault::kNone, 0, [&] { return Install(first); }), kFirstInstall);
  // The installed state is kept aside and copied back under the same path for each step, which
  // spares a new installation and gives each step the same start.
  std::filesystem::rename(home, kept);
  int step = 1;
  for (bool met = true; met; ++step) {
    std::filesystem::remove_all(home);
    std::filesystem::copy(kept, home, std::filesystem::copy_options::recursive);
    const int result = RunWithFault(GetParam(), step, [&] { return Install(second); });
    // The first step at which the update reports success ends the loop, the fault then lying
    // beyond its last change.
    met = result != kUpdated;
    ASSERT_NE(GetWorkingVersion(), "") << "change " << step << ", result " << result;
    const int again = RunWithFault(Fault::kNone, 0, [&] { return Install(second); });
    // Which of the two comes depends on how far the interrupted run got before the new version
    // counted as installed.
    ASSERT_TRUE(again == kUpdated || again == kRepaired) << "change " << step << ", result " << again;
    ASSERT_EQ(GetWorkingVersion(), "1.0.0.2") << "change " << step;
    ASSERT_FALSE(PathExists(home_ / "home/.local/opt/Brellin/Quorvane/Temp")) << "change " << step;
  }
  std::cout << step << " changes\n";
}

// Does the same for a removal, at each third change. The list taken before the installation is the
// measure, so shortcuts and settings files count as well as the program folder.
TEST_P(InstallFaultTest, ARemovalThatWasCutShortIsFinishedByTheNext) {
  const std::set<std::string> before = ListFiles();
  const std::string package = home_.MakePackage("1.0.0.1");
  const std::string home = home_ / "home", kept = home_ / "kept";
  ASSERT_EQ(RunWithFault(Fault::kNone, 0, [&] { return Install(package, "--make-quorvane-default"); }), kFirstInstall);
  std::filesystem::rename(home, kept);
  int step = 1;
  for (bool met = true; met; step += 3) {
    std::filesystem::remove_all(home);
    std::filesystem::copy(kept, home, std::filesystem::copy_options::recursive);
    // The code alone does not end the loop: a run that reports success but leaves a file behind
    // was still cut short.
    met = RunWithFault(GetParam(), step, [&] { return Uninstall(); }) != kUninstalled || ListFiles() != before;
    const int again = RunWithFault(Fault::kNone, 0, [&] { return Uninstall(); });
    // The first run may have got so far that the second finds no installation, but the files must
    // be right in that case too.
    ASSERT_TRUE(again == kUninstalled || again == kNotInstalled) << "change " << step << ", result " << again;
    ASSERT_EQ(ListFiles(), before) << "change " << step << ", result " << again;
  }
  std::cout << step << " changes\n";
}

// The names become part of the test names, where GoogleTest wants them unique and free of odd
// characters.
INSTANTIATE_TEST_SUITE_P(, InstallFaultTest, testing::Values(Fault::kKilled, Fault::kDiskFull),
                         [](const auto& info) { return info.param == Fault::kKilled ? "Killed" : "DiskFull"; });

}  // namespace
}  // namespace installer
