/*
 * Tries the file functions on a real file system, mostly on their failures: full disks, missing
 * rights, links, pipes and a process killed while writing. Each test works in its own temporary
 * folder and then looks at what is left there, usually with Names, because a failed call must
 * neither harm old content nor leave pieces. Whatever changes limits or the user for good runs
 * through InChild in a forked process, which reports failed expectations by its exit status.
 */
#include "platform/files/files.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/run_loop.h"
#include "platform/files/file.h"
#include "platform/files/own_files.h"
#include "platform/files/path.h"
#include "platform/files/saved_files.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

using test::ReadText;
using test::WriteText;

// Serves as both user and group id when the tests are run by root.
constexpr int kNobody = 65534;

class FilesTest : public testing::Test {
 protected:
  // Runs `work` in a process of its own, whose limits and user it may change. False: something there failed.
  static bool InChild(const std::function<void()>& work) {
    const pid_t child = fork();
    if (child == 0) {
      work();
      // HasFailure sees the child's own copy of the test result, which includes failures from
      // before the fork. _exit runs no destructors, so the child does not tear down folder_, which
      // the parent still uses.
      _exit(HasFailure() ? 1 : 0);
    }
    // Only a normal exit with code 0 leaves 0 here; death by a signal counts as a failure too.
    int status = -1;
    return waitpid(child, &status, 0) == child && status == 0;
  }

  // Nothing of an unfinished write or copy stays behind.
  std::vector<std::string> Names(const std::string& folder) {
    // The listing goes into subfolders and gives names such as sub/out, relative to the folder. A
    // folder has no fixed order, so they are sorted for comparison.
    std::vector<std::string> names;
    for (const FileInfo& info : ListFolder(folder, true)) names.push_back(info.name);
    std::sort(names.begin(), names.end());
    return names;
  }

  test::TemporaryFolder folder_;
};

using List = std::vector<std::string>;

TEST_F(FilesTest, WhatIsRunLaterIsNobodyElses) {
  const std::string folder = folder_ / "new/packages", file = folder + "/package", link = folder_ / "link";
  ASSERT_TRUE(MakeOwnFolder(folder));
  WriteText(file, "#!/bin/sh");
  // Opens both to everybody; the same calls must then take the rights of others away again, not
  // merely accept what exists.
  chmod(folder.c_str(), 0777);
  chmod(file.c_str(), 0666);
  EXPECT_TRUE(MakeOwnFolder(folder) && AllowToRun(file));
  EXPECT_EQ(GetFileInfo(folder)->mode & 0777, 0700u);
  EXPECT_EQ(GetFileInfo(file)->mode & 0777, 0700u);
  ASSERT_EQ(symlink(folder.c_str(), link.c_str()), 0);
  // Each of the four must be refused: a link even to a good folder, a file in place of a folder, a
  // folder in place of a program, and a missing file.
  EXPECT_FALSE(MakeOwnFolder(link) || MakeOwnFolder(file) || AllowToRun(folder) || AllowToRun(folder_ / "nothing"));
}

TEST_F(FilesTest, KilledWhileWritingItHoldsOneContentWhole) {
  const std::string path = folder_ / "settings";
  // The two differ in letter and length, so a mixture, a cut file or an empty one equals neither.
  const std::string contents[] = {std::string(3'000'000, 'a'), std::string(2'000'000, 'b')};
  ASSERT_TRUE(WriteFile(path, contents[0]));
  for (int round = 0; round < 15; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      for (int i = 0;; ++i) WriteFile(path, contents[i % 2]);
    }
    // The delay grows from 3 ms to 26.8 ms over the 15 rounds, so that the kill hits the writer at
    // different points.
    usleep(3000 + round * 1700);
    kill(child, SIGKILL);
    ASSERT_EQ(waitpid(child, nullptr, 0), child);
    const std::string found = ReadText(path);
    ASSERT_TRUE(found == contents[0] || found == contents[1]) << found.size();
  }
}

TEST_F(FilesTest, FullDiskIsReportedAndLosesNothing) {
  const std::string old = "the old content", large(100'000, 'x');
  WriteText(folder_ / "old", old);
  WriteText(folder_ / "large", large);
  EXPECT_TRUE(InChild([&] {
    // A write beyond the limit would otherwise kill the process by this signal; ignored, it lets
    // the write fail with an error as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    // The hard limit is lowered too, which an ordinary process cannot undo; hence the child.
    const rlimit limit = {50'000, 50'000};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    EXPECT_FALSE(WriteFile(folder_ / "old", large));
    EXPECT_FALSE(CopyPath(folder_ / "large", folder_ / "old"));
    // The small file would fit and the large one does not, so the copy fails part way and must be
    // removed as a whole.
    EXPECT_FALSE(CopyPath(folder_.path(), folder_.path() + "-copy"));
    EXPECT_FALSE(PathExists(folder_.path() + "-copy"));
    File file;
    ASSERT_TRUE(file.Open(folder_ / "part", File::kCreate));
    // File writes straight to the name it was given, so part stays behind, unlike the target of
    // WriteFile or CopyPath. Close reports the failure once more, for callers who check only
    // there.
    EXPECT_FALSE(file.Write(large));
    EXPECT_FALSE(file.Close());
  }));
  EXPECT_EQ(ReadText(folder_ / "old"), old);
  EXPECT_EQ(Names(folder_.path()), (List{"large", "old", "part"}));
}

TEST_F(FilesTest, ReadOnlyFolderRefusesEverything) {
  ASSERT_TRUE(CreateFolder(folder_ / "locked"));
  WriteText(folder_ / "locked/file", "text");
  // Everybody may write the file itself, so the refusals below come from its folder.
  ASSERT_EQ(chmod((folder_ / "locked/file").c_str(), 0666), 0);
  ASSERT_TRUE(SetReadOnly(folder_ / "locked", true));
  EXPECT_TRUE(IsReadOnly(folder_ / "locked"));
  const bool root = geteuid() == 0;  // whom no mode stops
  if (root) {
    // The child gives up root and must still be able to create the copy in the outer folder.
    ASSERT_EQ(chown(folder_.path().c_str(), kNobody, kNobody), 0);
    ASSERT_EQ(chown((folder_ / "locked").c_str(), kNobody, kNobody), 0);
  }
  EXPECT_TRUE(InChild([&] {
    ASSERT_TRUE(!root || setgid(kNobody) + setuid(kNobody) == 0);
    const std::string locked = folder_ / "locked";
    EXPECT_FALSE(CanCreateIn(locked));
    EXPECT_FALSE(WriteFile(locked + "/file", "new"));
    EXPECT_FALSE(CreateFolder(locked + "/a/b"));
    EXPECT_EQ(CreateTemporaryFile(locked, "a", ".txt"), "");
    EXPECT_EQ(CreateTemporaryFolder(locked, "a"), "");
    EXPECT_FALSE(CopyPath(locked + "/file", locked + "/copy"));
    EXPECT_FALSE(MovePath(locked + "/file", folder_ / "moved"));
    // If /dev/shm is another disk, moving means copying and then deleting. The original cannot be
    // deleted here, so the copy has to go again.
    EXPECT_FALSE(MovePath(locked + "/file", "/dev/shm/" + NameOf(folder_.path())));
    EXPECT_FALSE(PathExists("/dev/shm/" + NameOf(folder_.path())));
    EXPECT_FALSE(DeletePath(locked, true));
    // It can be copied as a whole, and the copy is read-only again.
    EXPECT_TRUE(CopyPath(locked, folder_ / "copy"));
    EXPECT_FALSE(CanCreateIn(folder_ / "copy"));
  }));
  EXPECT_EQ(Names(folder_.path()), (List{"copy", "copy/file", "locked", "locked/file"}));
  EXPECT_EQ(ReadText(folder_ / "locked/file"), "text");
  // While the folders are read-only, an ordinary user could not delete what is in them.
  ASSERT_TRUE(SetReadOnly(folder_ / "locked", false));
  ASSERT_TRUE(SetReadOnly(folder_ / "copy", false));
}

TEST_F(FilesTest, LinksLeadNobodyOut) {
  WriteText(folder_ / "treasure", "gold");
  ASSERT_TRUE(CreateFolder(folder_ / "outside/inner"));
  WriteText(folder_ / "outside/inner/file", "gold");
  ASSERT_TRUE(CreateFolder(folder_ / "tree/sub"));
  const std::string tree = folder_ / "tree";
  ASSERT_EQ(symlink((folder_ / "outside").c_str(), (tree + "/sub/out").c_str()), 0);
  // This link leads back to the tree, so a walk that followed links would go round in circles.
  ASSERT_EQ(symlink("..", (tree + "/sub/up").c_str()), 0);
  ASSERT_EQ(symlink("nowhere", (tree + "/broken").c_str()), 0);
  EXPECT_EQ(Names(tree), (List{"broken", "sub", "sub/out", "sub/up"}));
  // The information tells that the path is a link, while PathExists asks for what it leads to and
  // finds nothing.
  EXPECT_TRUE(GetFileInfo(tree + "/broken")->link);
  EXPECT_FALSE(PathExists(tree + "/broken"));
  // For a link that leads somewhere, folder describes the target.
  EXPECT_TRUE(GetFileInfo(tree + "/sub/out")->folder);

  ASSERT_TRUE(CopyPath(tree, folder_ / "copy"));
  EXPECT_EQ(Names(folder_ / "copy"), Names(tree));
  EXPECT_TRUE(GetFileInfo(folder_ / "copy/sub/out")->link);

  // With the slash at the end the system would take the path for the folder behind the link. Only
  // the link may go, as the listing of outside shows below.
  EXPECT_TRUE(DeletePath(folder_ / "copy/sub/out/", true));
  EXPECT_TRUE(DeletePath(tree, true));
  EXPECT_FALSE(PathExists(tree));
  EXPECT_EQ(Names(folder_ / "outside"), (List{"inner", "inner/file"}));

  // Writing goes to what the link leads to, even if that is not there yet.
  ASSERT_EQ(symlink("treasure", (folder_ / "link").c_str()), 0);
  ASSERT_EQ(symlink("outside/later", (folder_ / "early").c_str()), 0);
  // A mode that differs from the 0600 of new files, to see that rewriting through the link keeps
  // it.
  ASSERT_EQ(chmod((folder_ / "treasure").c_str(), 0640), 0);
  EXPECT_TRUE(WriteFile(folder_ / "link", "silver"));
  EXPECT_TRUE(WriteFile(folder_ / "early", "new"));
  EXPECT_TRUE(GetFileInfo(folder_ / "link")->link);
  EXPECT_EQ(ReadText(folder_ / "treasure"), "silver");
  EXPECT_EQ(GetFileInfo(folder_ / "treasure")->mode & 0777, 0640u);
  EXPECT_EQ(ReadText(folder_ / "outside/later"), "new");
  EXPECT_EQ(GetFileInfo(folder_ / "outside/later")->mode & 0777, 0600u);
}

TEST_F(FilesTest, WhatTheUserSavesHasTheRightsOfHisOtherFiles) {
  const std::string own = folder_ / "own", saved = folder_ / "saved";
  ASSERT_TRUE(WriteFile(own, "x"));
  const auto save = [&] {
    EXPECT_TRUE(SaveForUser(saved, [&] { return CopyPath(own, saved); }));
    return GetFileInfo(saved)->mode & 0777;
  };
  // A new file for the user gets 0666 less the umask: without the bits of 027 this is 0640,
  // although the copied file has 0600.
  const mode_t before = umask(027);
  EXPECT_EQ(save(), 0640u);
  // The umask belongs to the whole process, so it is put back for the code that follows.
  umask(before);
  ASSERT_EQ(chmod(saved.c_str(), 0600), 0);
  EXPECT_EQ(save(), 0600u) << "of a file that is replaced";
  EXPECT_EQ(GetFileInfo(own)->mode & 0777, 0600u);
}

TEST_F(FilesTest, TakesEveryNameTheSystemTakes) {
  // Bytes that are no UTF-8, the longest usual name, a line break, a leading dash and a backslash.
  // With 255 bytes there is no room to form a temporary name by adding to it.
  const std::string names[] = {"\xff\xfe no text", std::string(255, 'n'), "line\nbreak", "-rf", "a\\b"};
  for (const std::string& name : names) {
    ASSERT_TRUE(WriteFile(folder_ / name, name));
    EXPECT_TRUE(CopyPath(folder_ / name, folder_ / "copy"));
    EXPECT_EQ(ReadFile(folder_ / "copy", 1000), name);
    EXPECT_TRUE(DeletePath(folder_ / "copy", false));
    EXPECT_EQ(Names(folder_.path()), List{name});
    EXPECT_TRUE(DeletePath(folder_ / name, false));
  }
}

TEST_F(FilesTest, MovesToAnotherDisk) {
  const std::string other = CreateTemporaryFolder("/dev/shm", "quorvane-test-");
  // Only different devices make the move a copy; on one disk a rename would do and the test would
  // show nothing.
  if (other.empty() || GetFileInfo(other)->device == GetFileInfo(folder_.path())->device) {
    GTEST_SKIP() << "no second disk";
  }
  ASSERT_TRUE(CreateFolder(folder_ / "tree/empty"));
  WriteText(folder_ / "tree/program", "text");
  ASSERT_EQ(chmod((folder_ / "tree/program").c_str(), 0751), 0);
  // Access time first, then modification time: 1,234,567 s and 890,000,000 ns are the
  // 1,234,567,890 ms expected below.
  const timespec times[] = {{1, 0}, {1'234'567, 890'000'000}};
  ASSERT_EQ(utimensat(-1, (folder_ / "tree/program").c_str(), times, 0), 0);
  // The folder comes last, because creating entries in it changes its time. Whoever copies it has
  // to keep the same order.
  ASSERT_EQ(utimensat(-1, (folder_ / "tree").c_str(), times, 0), 0);

  // Not over what is there.
  ASSERT_TRUE(CreateFolder(other + "/full/of"));
  EXPECT_FALSE(MovePath(folder_ / "tree", other + "/full"));
  EXPECT_EQ(Names(folder_.path()), (List{"tree", "tree/empty", "tree/program"}));
  EXPECT_EQ(Names(other), (List{"full", "full/of"}));

  EXPECT_TRUE(MovePath(folder_ / "tree", other + "/moved"));
  EXPECT_EQ(Names(folder_.path()), List());
  const auto program = GetFileInfo(other + "/moved/program");
  ASSERT_TRUE(program);
  EXPECT_EQ(program->mode & 07777, 0751u);
  EXPECT_EQ(program->modified_ms, 1'234'567'890);
  EXPECT_EQ(GetFileInfo(other + "/moved")->modified_ms, 1'234'567'890);
  EXPECT_EQ(ReadText(other + "/moved/program"), "text");
  EXPECT_TRUE(DeletePath(other, true));
}

TEST_F(FilesTest, CopiesWholeOrNotAtAll) {
  ASSERT_TRUE(CreateFolder(folder_ / "tree/sub"));
  WriteText(folder_ / "tree/file", "text");
  // A copy into its own source would find itself and grow without end.
  EXPECT_FALSE(CopyPath(folder_ / "tree", folder_ / "tree/sub/copy"));
  EXPECT_FALSE(CopyPath(folder_ / "tree", folder_ / "tree"));
  EXPECT_FALSE(CopyPath(folder_ / "tree/file", folder_ / "tree/sub"));  // a file does not replace a folder
  EXPECT_FALSE(CopyPath(folder_ / "missing", folder_ / "tree/file"));
  ASSERT_EQ(mkfifo((folder_ / "tree/sub/pipe").c_str(), 0600), 0);  // whose reading would wait for ever
  // The pipe makes the whole copy fail; even the ordinary file next to it may not remain in the
  // target.
  EXPECT_FALSE(CopyPath(folder_ / "tree", folder_ / "copy"));
  EXPECT_FALSE(ReadFile(folder_ / "tree/sub/pipe", 10));
  EXPECT_FALSE(WriteFile(folder_ / "tree/sub/pipe", "text"));
  EXPECT_EQ(Names(folder_.path()), (List{"tree", "tree/file", "tree/sub", "tree/sub/pipe"}));
  EXPECT_EQ(ReadText(folder_ / "tree/file"), "text");
  EXPECT_FALSE(DeletePath(folder_ / "tree", false));
  // What is not there counts as deleted, even if its parent is missing too.
  EXPECT_TRUE(DeletePath(folder_ / "missing/file", true));
}

TEST_F(FilesTest, ReadOnlyFileIsNotWritten) {
  WriteText(folder_ / "file", "old");
  ASSERT_TRUE(SetReadOnly(folder_ / "file", true));
  // The folder would allow replacing the file, and root may write in spite of the mode, so
  // WriteFile has to heed the mode itself.
  EXPECT_FALSE(WriteFile(folder_ / "file", "new"));
  ASSERT_TRUE(SetReadOnly(folder_ / "file", false));
  EXPECT_FALSE(IsReadOnly(folder_ / "file"));
  EXPECT_TRUE(WriteFile(folder_ / "file", "new"));
  EXPECT_EQ(ReadFile(folder_ / "file", 3), "new");
  // Content over the limit gives nothing, not its first 2 bytes; exactly 3 of 3 is allowed above.
  EXPECT_EQ(ReadFile(folder_ / "file", 2), std::nullopt);
  EXPECT_GT(ReadFile("/proc/self/maps", 1 << 24).value_or("").size(), 0u);  // says that its size is 0
}

TEST_F(FilesTest, FindsNamesThatDifferInCase) {
  ASSERT_TRUE(CreateFolder(folder_ / "Mail/Entwürfe"));
  ASSERT_TRUE(CreateFolder(folder_ / "mail"));
  WriteText(folder_ / "Mail/Entwürfe/1.EML", "");
  // The folder mail matches exactly but is empty, so the search must go on into Mail. The letter Ü
  // shows that case is ignored beyond ASCII.
  EXPECT_EQ(FindIgnoringCase(folder_.path(), "mail/ENTWÜRFE/1.eml"), folder_ / "Mail/Entwürfe/1.EML");
  // Both Mail and mail fit; the exact name wins.
  EXPECT_EQ(FindIgnoringCase(folder_.path(), "mail"), folder_ / "mail");
  EXPECT_EQ(FindIgnoringCase(folder_.path(), "mail/2.eml"), "");
  // Parts that lead upwards find nothing, though the folder Mail exists there.
  EXPECT_EQ(FindIgnoringCase(folder_ / "mail", "../Mail"), "");
}

TEST_F(FilesTest, KnowsARunningProgram) {
  PlainLoop loop;
  // A copy of its own, so that other sleep processes on the machine do not count.
  ASSERT_TRUE(CopyPath("/bin/sleep", folder_ / "sleep"));
  EXPECT_FALSE(IsRunningProgram(folder_ / "sleep"));
  const pid_t child = fork();
  if (child == 0) {
    execl((folder_ / "sleep").c_str(), "sleep", "30", nullptr);
    _exit(1);
  }
  // After the fork the child still runs the test program until execl takes effect, so the answer
  // has to be awaited.
  EXPECT_TRUE(test::RunUntil([&] { return IsRunningProgram(folder_ / "sleep"); }));
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  EXPECT_FALSE(IsRunningProgram(folder_ / "sleep"));
}

TEST_F(FilesTest, FileReadsAndWritesAnywhere) {
  const std::string path = folder_ / "file";
  char buffer[10] = {};
  File file;
  EXPECT_FALSE(file.Open(path, File::kUpdate));
  ASSERT_TRUE(file.Open(path, File::kCreate));
  // WriteAt leaves the position of Write alone: 12345 becomes 1x345, and the 6 still goes to the
  // end, giving 1x3456.
  EXPECT_TRUE(file.Write("12345") && file.WriteAt(1, "x") && file.Write("6"));
  EXPECT_EQ(file.ReadAt(3, buffer, sizeof buffer), 3);
  EXPECT_EQ(std::string_view(buffer), "456");
  EXPECT_EQ(file.ReadAt(100, buffer, 1), 0);
  EXPECT_TRUE(file.Close(true));
  EXPECT_EQ(file.ReadAt(0, buffer, 1), -1);

  ASSERT_TRUE(file.Open(path, File::kAppend));
  EXPECT_TRUE(file.Write("7"));
  // Appending files take no writes at a place; the failure also makes the following Close fail,
  // while the 7 is kept.
  EXPECT_FALSE(file.WriteAt(0, "lost"));
  EXPECT_FALSE(file.Close());
  // kUpdate starts at the beginning and cuts nothing off: 1x34567 becomes 0x34567.
  ASSERT_TRUE(file.Open(path, File::kUpdate));
  EXPECT_TRUE(file.Write("0"));
  EXPECT_TRUE(file.Close());
  EXPECT_EQ(ReadText(path), "0x34567");
  ASSERT_TRUE(file.Open(path, File::kRead));
  EXPECT_EQ(file.size(), 7);
  EXPECT_FALSE(file.Write("8"));
  EXPECT_FALSE(file.Open(folder_.path(), File::kRead));

  const auto mapped = MappedFile::Open(path);
  ASSERT_TRUE(mapped);
  EXPECT_EQ(mapped->data(), "0x34567");
  WriteText(folder_ / "empty", "");
  // The system refuses to map 0 bytes, so an empty file needs its own way to an object with empty
  // data; null is for failures.
  EXPECT_EQ(MappedFile::Open(folder_ / "empty")->data(), "");
  EXPECT_EQ(MappedFile::Open(folder_.path()), nullptr);
}

}  // namespace
}  // namespace platform
