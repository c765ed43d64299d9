/*
 * Runs the starter program that stands at the front of a download. The fixture builds a download
 * from that starter, an archive with setup and an archive with the files to install, with a shell
 * script in the place of setup. The script can write what it was given into the file said and ends
 * with a chosen code, so a test can compare both and look into the temporary folder for what is
 * left.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "platform/system/process.h"
#include "tests/install/package.h"

namespace {

// The archive, its length and a mark.
std::string Behind(const std::string& archive, const std::string& mark) {
  // Eight bytes, lowest first: 300 gives 2C 01 and six zeros. Standing behind the archive, length
  // and mark let a reader start at the end of the file.
  std::string length(8, '\0');
  for (int i = 0; i < 8; ++i) length[i] = static_cast<char>(archive.size() >> (8 * i));
  return archive + length + mark;
}

// A download whose setup is a script: it says what it was given, and ends with 7.
class StartSetupTest : public testing::Test {
 protected:
  StartSetupTest() {
    std::filesystem::create_directory(folder_ / "tmp");
    const std::string version = "Quorvane-Bin/1.0.0.1/";
    // What setup needs ends with qt.rcc; client behind it must not be unpacked, and the script's
    // ls shows that it was not.
    installer::WriteArchive(folder_ / "inner", {{version + "A/library", "what setup needs"},
                                                {version + "Installer/qt.rcc", "the last of it"},
                                                {version + "client", "all else"}});
    content_ = Pack(
        "pwd >\"$SAID\"; cd \"$(dirname \"$0\")/..\"\n"
        "{ cat A/library; ls; echo \"$@\"; } >>\"$SAID\"\nexit 7\n");
  }

  std::string Pack(const std::string& script) {
    // Pack may run more than once in a test, so the earlier archive goes first.
    std::filesystem::remove(folder_ / "setup");
    installer::WriteArchive(folder_ / "setup", {{"setup", "#!/bin/sh\n" + script}});
    const std::string packed = std::string(32, '-') + test::ReadText(folder_ / "inner");  // the head of the outer one
    return test::ReadText(getenv("START_SETUP")) + Behind(test::ReadText(folder_ / "setup"), "QXSETUP1") +
           Behind(packed, "QXARCHIV");
  }

  static void WriteProgram(const std::string& path, const std::string& content) {
    test::WriteText(path, content);
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  }
  std::optional<int> Run(const std::string& content, const std::string& option = "--silent-install") {
    WriteProgram(download_, content);
    return platform::RunProcess({download_, option}, {.folder = folder_.path()});
  }

  const test::TemporaryFolder folder_;
  const test::Environment environment_{{{"TMPDIR", folder_ / "tmp"}, {"SAID", folder_ / "said"}}};
  const std::string download_ = folder_ / "download";
  std::string content_;
};

TEST_F(StartSetupTest, RunsSetupWithWhatItNeedsAndLeavesNothing) {
  EXPECT_EQ(Run(content_), 7);
  // The first line is the caller's folder, so setup starts where the download was started. The
  // library's text has no line end, so the A of ls follows it directly.
  EXPECT_EQ(test::ReadText(folder_ / "said"),
            folder_.path() + "\nwhat setup needsA\nInstaller\n--install-archive=" + download_ + " --silent-install\n");
  EXPECT_TRUE(std::filesystem::is_empty(folder_ / "tmp"));
}

TEST_F(StartSetupTest, TheNextOneClearsWhatAKilledOneHasLeft) {
  const std::string left = folder_ / "tmp/quorvane-setup-left", used = folder_ / "tmp/quorvane-setup-used";
  for (const std::string& folder : {left, used}) {
    std::filesystem::create_directory(folder);
    // A real program, so that one of the two folders can have its setup running.
    std::filesystem::copy_file("/usr/bin/sleep", folder + "/setup");
  }
  const int setup = platform::StartProcess({used + "/setup", "60"});  // its starter was killed, it was not
  EXPECT_EQ(Run(content_), 7);
  EXPECT_FALSE(std::filesystem::exists(left));
  EXPECT_TRUE(std::filesystem::exists(used));
  EXPECT_TRUE(platform::StopProcess(setup, 5000));
  EXPECT_EQ(Run(content_), 7);
  EXPECT_TRUE(std::filesystem::is_empty(folder_ / "tmp"));
}

TEST_F(StartSetupTest, ADownloadThatEndedEarlyRunsNothing) {
  // Without its last byte the closing mark is damaged, so nothing may start.
  EXPECT_EQ(Run(content_.substr(0, content_.size() - 1)), 13);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "said"));
}

// Some desktops have no other box than one that breaks no lines.
TEST_F(StartSetupTest, WhoseSystemIsTooOldOrLacksALibraryReadsAllOfWhatToDo) {
  std::filesystem::create_directory(folder_ / "bin");
  // PATH holds this program alone, hence /bin/mv. The last argument is kept as the text, and the
  // renaming makes said appear complete at once for the wait below.
  WriteProgram(folder_ / "bin/xmessage",
               "#!/bin/sh\nfor text; do :; done\necho \"$text\" >\"$SAID.part\"\n"
               "/bin/mv \"$SAID.part\" \"$SAID\"\n");
  const test::Environment desktop{{{"PATH", folder_ / "bin"}, {"DISPLAY", ":1"}}};
  for (const auto& [code, hint] : {std::pair(127, "libegl1"), std::pair(1, "newer")}) {
    SCOPED_TRACE(hint);
    // Otherwise the wait would find the text of the round before.
    std::filesystem::remove(folder_ / "said");
    EXPECT_EQ(Run(Pack("exit " + std::to_string(code) + "\n"), "--verbose-logging"), code);
    ASSERT_TRUE(test::RunUntil([&] { return std::filesystem::exists(folder_ / "said"); }));
    std::istringstream text(test::ReadText(folder_ / "said"));
    bool gives_hint = false;
    for (std::string line; std::getline(text, line);) {
      EXPECT_LT(line.size(), 80u);
      gives_hint |= line.contains(hint);
    }
    EXPECT_TRUE(gives_hint);
  }
}

}  // namespace
