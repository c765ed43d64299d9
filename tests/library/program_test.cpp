/*
 * Runs the whole program in child processes and watches it from outside, by its exit codes, its
 * files and its log. A test usually calls Start, waits for a line in the log, sends a signal and
 * collects the exit code. The runs of a test share one home and one log file, so the log has to be
 * deleted before a test waits for the same line again. Settings reach the program through the
 * environment of the test, which a child copies when it is forked.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "storage/app/main_storage.h"
#include "tests/support/test_support.h"

// The real program, off-screen, with a home of its own.
namespace {

class ProgramTest : public testing::Test {
 protected:
  ProgramTest() {
    setenv("HOME", home_.path().c_str(), 1);
    setenv("XDG_DATA_HOME", (home_ / "data").c_str(), 1);
    setenv("XDG_RUNTIME_DIR", (home_ / "run").c_str(), 1);
    // The XDG rules ask for a runtime folder that only its user can enter.
    mkdir((home_ / "run").c_str(), 0700);
    // Outside a desktop session, whatever the tests run in.
    setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
  }
  // Ends what a failed test has left running. The body runs before the members are destroyed, so
  // no process is still writing when home_ is removed.
  ~ProgramTest() override {
    for (pid_t process : started_) {
      if (kill(process, SIGKILL) == 0) waitpid(process, nullptr, 0);
    }
  }

  pid_t Start(std::vector<std::string> arguments = {}) {
    const std::string program =
        platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kProgram), "quorvane");
    // The pointers lead into program and arguments, which both live until the child has called
    // execv. The list must end with a null pointer.
    std::vector<char*> words = {const_cast<char*>(program.c_str())};
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    const pid_t process = fork();
    if (process == 0) {
      execv(program.c_str(), words.data());
      // _exit leaves out the exit handlers and buffered output that the child has copied from the
      // test. 127 is also what a shell answers for a command that it can't find.
      _exit(127);
    }
    started_.push_back(process);
    return process;
  }

  // Each commit of the program waits for the disk, behind what all other tests write.
  static constexpr int kPatience = 60;

  // The exit code; minus the signal; -1000: it still runs.
  int Wait(pid_t process, int seconds = kPatience) {
    for (const int64_t end = platform::TicksMs() + seconds * 1000; platform::TicksMs() < end; usleep(10000)) {
      int status = 0;
      if (waitpid(process, &status, WNOHANG) != process) continue;
      // Once collected, the number may be given to another process, which the destructor must not
      // kill.
      std::erase(started_, process);
      // A process ended by SIGKILL gives -9, so signals can't be mistaken for exit codes.
      return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }
    return -1000;
  }

  void End(pid_t process) {
    kill(process, SIGTERM);
    EXPECT_EQ(Wait(process), 0);
    // Otherwise the next WaitForLog would find the lines of this run.
    platform::DeletePath(root_ + "/logs/app.log", false);
  }

  // Stores one account for each kind, before the program runs. Their folders.
  std::vector<std::string> AddAccounts(const std::vector<entity::AccountKind>& kinds) {
    const platform::ExitManager exit_manager;
    shared::RegisterPathProvider(root_ + "/data");
    storage::MainStorage* main = storage::MainStorage::GetInstance();
    EXPECT_TRUE(main->Initialize());
    std::vector<std::string> folders;
    for (const entity::AccountKind kind : kinds) {
      entity::AccountInfo account;
      account.meta.type = account.config.Type = kind;
      account.meta.email = account.config.Email = "li" + std::to_string(folders.size()) + "@example.com";
      account.meta.data_path = root_ + "/data/" + account.meta.email;
      // All four are filled whatever the kind is, so that no kind needs a case of its own.
      SetServer(&account.config.RoravServerConfig);
      SetServer(&account.config.IMAPServerConfig);
      SetServer(&account.config.POPServerConfig);
      SetServer(&account.config.ActiveSyncServerConfig);
      EXPECT_TRUE(main->AddAccount(&account));
      folders.push_back(account.meta.data_path);
    }
    return folders;
  }
  // The account points to const settings, so a new object is filled first and then put in place.
  template <class Config>
  static void SetServer(std::shared_ptr<const Config>* server) {
    auto config = std::make_shared<Config>();
    config->user = "li";
    config->pass = "secret";
    *server = config;
  }
  // Ids of the accounts that the running program has loaded.
  std::string LoadedAccounts() {
    constexpr std::string_view kLoaded = "Prepare cache account id ";
    const std::string log = Log();
    std::string ids;
    // Takes one character after each mark, so this works for ids up to 9. The ids come in the
    // order of the log, and a log of two runs would give those of both.
    for (size_t at = log.find(kLoaded); at != log.npos; at = log.find(kLoaded, at + 1)) ids += log[at + kLoaded.size()];
    return ids;
  }

  std::string Log() { return test::ReadText(root_ + "/logs/app.log"); }
  bool WaitForLog(const std::string& text, int seconds = kPatience) {
    const int64_t end = platform::TicksMs() + seconds * 1000;
    // The log is read at least once, so 0 seconds means a single look.
    do {
      if (Log().find(text) != std::string::npos) return true;
      usleep(10000);
    } while (platform::TicksMs() < end);
    ADD_FAILURE() << "No \"" << text << "\" in the log:\n" << Log();
    return false;
  }

  test::TemporaryFolder home_;
  const std::string root_ = home_ / "data/Brellin/Quorvane";
  std::vector<pid_t> started_;
};

TEST_F(ProgramTest, StartsHandsOverAndEndsInOrder) {
  const pid_t first = Start();
  ASSERT_TRUE(WaitForLog("First window painted"));
  EXPECT_EQ(Wait(Start({"mailto:li@example.com"})), 0);
  EXPECT_EQ(Wait(first, 0), -1000);  // the first one goes on
  kill(first, SIGTERM);
  EXPECT_EQ(Wait(first), 0);
  // Each of T1 to T6 must have its line; their order isn't compared.
  for (int i = 1; i <= 6; ++i) EXPECT_NE(Log().find("T" + std::to_string(i) + " exited."), std::string::npos) << i;
}

TEST_F(ProgramTest, OfSeveralStartsAtOnceOneGoesOn) {
  for (int i = 0; i < 3; ++i) Start();
  for (int i = 0; i < 2; ++i) {
    int status = -1;
    // Takes whichever child ends first. Erasing it leaves the one that goes on as the only entry
    // of started_.
    std::erase(started_, waitpid(-1, &status, 0));
    EXPECT_EQ(status, 0);
  }
  ASSERT_TRUE(WaitForLog("First window painted"));
  End(started_.at(0));
}

TEST_F(ProgramTest, StartsAgainAfterAKillAtAnyMoment) {
  // The moments reach from 5 ms after the start up to a full second, and the later runs find
  // whatever the killed ones have left.
  for (int ms : {5, 40, 120, 300, 600, 1000}) {
    const pid_t process = Start();
    usleep(ms * 1000);
    kill(process, SIGKILL);
    EXPECT_EQ(Wait(process), -SIGKILL);
  }
  // A killed run may have got as far as painting its window, and its line would end the wait below
  // too early.
  platform::DeletePath(root_ + "/logs/app.log", false);
  const pid_t last = Start();
  ASSERT_TRUE(WaitForLog("First window painted"));
  kill(last, SIGINT);
  EXPECT_EQ(Wait(last), 0);
}

TEST_F(ProgramTest, AccountsThatCannotBeLoadedKeepTheirDataAndStopNobody) {
  const auto folders = AddAccounts({entity::kWebmail, entity::kImap, entity::kPop, entity::kActiveSync, entity::kImap,
                                    entity::kPop});  // every kind, and two more
  // Ids count from 1, so folders[4] belongs to account 5 and folders[5] to account 6. The damaged
  // file keeps its size, but every byte is an 'x'.
  const std::string database = folders[4] + "/mail.db", good = test::ReadText(database), damaged(good.size(), 'x');
  test::WriteText(database, damaged);
  ASSERT_TRUE(platform::MovePath(folders[5], home_ / "away"));
  const pid_t first = Start();
  ASSERT_TRUE(WaitForLog("First window painted"));
  EXPECT_EQ(LoadedAccounts(), "1234");
  End(first);
  // The program may neither replace the file that it can't read nor make the missing folder anew,
  // or the data could not come back later.
  EXPECT_EQ(test::ReadText(database), damaged);
  EXPECT_FALSE(platform::PathExists(folders[5]));
  EXPECT_TRUE(platform::PathExists(folders[0] + "/search.db"));

  test::WriteText(database, good);
  ASSERT_TRUE(platform::MovePath(home_ / "away", folders[5]));
  const pid_t second = Start();
  ASSERT_TRUE(WaitForLog("First window painted"));
  // With file and folder back, all six load, so the failure has left no lasting mark on the
  // accounts.
  EXPECT_EQ(LoadedAccounts(), "123456");
  End(second);
}

TEST_F(ProgramTest, TheEndOfTheDisplaySavesEverything) {
  const std::string number = home_ / "display";
  const pid_t server = fork();
  if (server == 0) {
    // Opened without O_CLOEXEC, so the descriptor stays open in Xvfb, which picks a free display
    // and writes its number there.
    const int file = open(number.c_str(), O_WRONLY | O_CREAT, 0600);
    execlp("Xvfb", "Xvfb", "-displayfd", std::to_string(file).c_str(), "-nolisten", "tcp", nullptr);
    _exit(127);
  }
  started_.push_back(server);
  // The line break shows that the number is complete. If Xvfb can't be started, the assertion ends
  // the wait after 30 seconds.
  for (const int64_t end = platform::TicksMs() + 30000; !test::ReadText(number).ends_with('\n'); usleep(10000)) {
    ASSERT_LT(platform::TicksMs(), end);
  }
  const std::string display = ":" + test::ReadText(number);
  // Cuts the line break off: ":99\n" becomes ":99".
  setenv("DISPLAY", display.substr(0, display.size() - 1).c_str(), 1);
  setenv("QT_QPA_PLATFORM", "xcb", 1);
  const pid_t process = Start();
  // The child already has its copy, so only that one start uses the X server.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  ASSERT_TRUE(WaitForLog("First window painted"));
  kill(server, SIGKILL);
  EXPECT_EQ(Wait(process), 1);
  // The process is over and writes nothing more, so one look is enough.
  EXPECT_TRUE(WaitForLog("Main storage closed.", 0));
  // SQLite removes this file when the last connection closes in order, so its absence shows that
  // the database was closed.
  EXPECT_FALSE(platform::PathExists(root_ + "/data/app.db-wal"));
}

TEST_F(ProgramTest, AProfileThatCannotBeWrittenEndsTheStart) {
  // Made first, so that the failure can still be logged while data can't be a folder.
  platform::CreateFolder(root_ + "/logs");
  // A file in the way stops even root, which missing permissions would not.
  test::WriteText(root_ + "/data", "a file where the folder should be");
  const pid_t process = Start();
  ASSERT_TRUE(WaitForLog("The start failed: 无法写入文件夹"));
  EXPECT_EQ(Wait(process, 0), -1000);  // the message waits for the user
  kill(process, SIGTERM);
  // A start that has failed ends with 1 on SIGTERM, where a running program ends with 0.
  EXPECT_EQ(Wait(process), 1);
}

}  // namespace
