/*
 * Starts the real launcher as a process of its own, beside a small library in place of the client,
 * and checks exit codes, error texts and the record that the library writes. The tests steer both
 * through environment variables that child processes inherit, so a variable must be set or removed
 * before the start that it is meant for. Each test has its own folder for the programs, the record
 * and the runtime files.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include "platform/base/command_line.h"
#include "platform/base/time.h"
#include "platform/system/process.h"
#include "tests/support/test_support.h"

namespace {

// The launcher beside a library that stands in for the client.
class LauncherTest : public testing::Test {
 protected:
  void SetUp() override {
    // LAUNCHER and ENTRY must be set, since no path can be made from a null pointer.
    std::filesystem::copy_file(getenv("LAUNCHER"), folder_ / "quorvane");
    std::filesystem::copy_file(getenv("ENTRY"), folder_ / "libquorvane.so");
    setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1);
    setenv("RECORD", record_.c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }

  std::vector<std::string> Command(std::vector<std::string> arguments = {}) {
    arguments.insert(arguments.begin(), folder_ / "quorvane");
    return arguments;
  }
  bool WaitForRecord(const std::string& text) {
    // Looks up to 2000 times, 5 ms apart, so for about ten seconds. The whole record has to match,
    // not just a part of it.
    for (int i = 0; i < 2000 && test::ReadText(record_) != text; ++i) usleep(5000);
    return test::ReadText(record_) == text;
  }

  test::TemporaryFolder folder_;
  const std::string record_ = folder_ / "record";
  const platform::ProcessOptions here_{.folder = folder_.path()};
};

TEST_F(LauncherTest, RunsTheLibraryAndReturnsItsExitCode) {
  // The library returns 40 plus its two log flags, so 42 is what comes out when both are 1.
  EXPECT_EQ(platform::RunProcess(Command()), 42);
}

TEST_F(LauncherTest, ASecondStartHandsItsCommandLineOver) {
  setenv("LISTEN", "1", 1);
  const int first = platform::StartProcess(Command());
  // The first client writes this only after it has begun to listen, so the second start finds it.
  ASSERT_TRUE(WaitForRecord("started\n"));
  test::WriteText(folder_ / "a b.eml", "");
  test::WriteText(folder_ / "--odd", "");
  unsetenv("QT_QPA_PLATFORM");  // the running client has a display
  EXPECT_EQ(platform::RunProcess(Command({"a b.eml", "--send-as-attachment", "--x=1 \"2\"", "mailto:a@b.c?subject=d e",
                                          "missing", "--", "--odd"}),
                                 here_),
            0);
  ASSERT_TRUE(platform::WaitForProcess(first, 5000));
  const std::string record = test::ReadText(record_);
  // sizeof counts the closing zero, so it is 8, which is also the length of "started" with its
  // line break.
  const auto line = platform::CommandLine::Parse(record.substr(sizeof "started"));
  EXPECT_TRUE(line.Has("send-as-attachment"));
  EXPECT_EQ(line.Value("x"), "1 \"2\"");
  // Names of existing files arrive as full paths, because the receiver may have another current
  // folder. The address and the missing name stay as they were, and after "--" even --odd is a
  // file.
  EXPECT_EQ(line.arguments(),
            (std::vector<std::string>{folder_ / "a b.eml", "mailto:a@b.c?subject=d e", "missing", folder_ / "--odd"}));
}

TEST_F(LauncherTest, WaitsForTheClientThatStartsItAnew) {
  // Writes its word after 0.4 seconds and without a line break. A launcher that didn't wait would
  // put "started" first.
  const int ending = platform::StartProcess({"sh", "-c", "sleep 0.4; printf 'ended ' >> \"$RECORD\""});
  EXPECT_EQ(platform::RunProcess(Command({"--wait-for-relaunch=" + std::to_string(ending)})), 42);
  EXPECT_EQ(test::ReadText(record_), "ended started\n");
}

TEST_F(LauncherTest, SaysWhatIsMissing) {
  const auto run = [&] {
    // The second "sh" becomes $0 and the path $1, so the path needs no quoting of its own. The
    // exit code follows the error text as the last line.
    const std::string script = "\"$1\" 2> errors; echo $?  >> errors";
    platform::RunProcess({"sh", "-c", script, "sh", folder_ / "quorvane"}, here_);
    return test::ReadText(folder_ / "errors");
  };
  for (const char* name : {"QT_QPA_PLATFORM", "DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(name);
  std::string errors = run();
  EXPECT_TRUE(errors.find("needs a display") != std::string::npos && errors.ends_with("\n1\n")) << errors;
  // With a display again, only the missing library can stop the launcher.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  std::filesystem::remove(folder_ / "libquorvane.so");
  errors = run();
  EXPECT_TRUE(errors.find("libquorvane.so is missing") != std::string::npos && errors.ends_with("\n1\n")) << errors;
}

}  // namespace
