/*
 * Checks where the known folders are found and which volumes are listed. The folder tests point
 * environment variables at temporary folders and ask again after each change, so GetKnownFolder
 * must not keep old answers. These variables hold for the whole process, so each test sets or
 * clears those it depends on. The volume test runs against the real mounts of the machine and
 * checks only what must hold on any of them.
 */
#include "platform/files/known_folders.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/volumes.h"
#include "tests/support/test_support.h"

namespace platform {
namespace {

TEST(KnownFoldersTest, FollowTheEnvironmentAndTheDesktop) {
  test::TemporaryFolder home;
  setenv("HOME", home.path().c_str(), 1);
  for (const char* name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_RUNTIME_DIR"}) unsetenv(name);
  EXPECT_EQ(GetKnownFolder(KnownFolder::kHome), home.path());
  EXPECT_EQ(GetKnownFolder(KnownFolder::kData), home / ".local/share");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kDesktop), home / "Desktop");

  ASSERT_TRUE(CreateFolder(home / "configuration"));
  setenv("XDG_CONFIG_HOME", (home / "configuration").c_str(), 1);
  // A relative value is ignored, so the data folder stays at its default in the home folder.
  setenv("XDG_DATA_HOME", "relative", 1);
  // The first line is a comment and must not win. In the second, $HOME is replaced and the escaped
  // quotes become plain ones, giving My "Desk" in the home folder.
  test::WriteText(home / "configuration/user-dirs.dirs",
                  "# XDG_DESKTOP_DIR=\"/wrong\"\nXDG_DESKTOP_DIR=\"$HOME/My \\\"Desk\\\"\"\n"
                  "XDG_DOWNLOAD_DIR=\"/data/downloads\"\n");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kConfig), home / "configuration");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kData), home / ".local/share");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kDesktop), home / "My \"Desk\"");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kDownloads), "/data/downloads");

  EXPECT_EQ(NameOf(GetProgramFile()), "platform_files_test");
  EXPECT_EQ(GetKnownFolder(KnownFolder::kProgram), FolderOf(GetProgramFile()));
  // Holds as long as the tested code is built into the test program or lies beside it.
  EXPECT_EQ(GetKnownFolder(KnownFolder::kLibrary), FolderOf(GetProgramFile()));
}

TEST(KnownFoldersTest, RuntimeFolderBelongsToThisUserOnly) {
  test::TemporaryFolder temporary;
  setenv("TMPDIR", temporary.path().c_str(), 1);
  unsetenv("XDG_RUNTIME_DIR");
  const std::string folder = GetKnownFolder(KnownFolder::kRuntime);
  EXPECT_EQ(FolderOf(folder), temporary.path());
  EXPECT_EQ(GetFileInfo(folder)->mode & 0777, 0700u);
  // Rights for the group make the existing folder unacceptable; the answer is empty, and the
  // rights are not quietly repaired.
  ASSERT_EQ(chmod(folder.c_str(), 0770), 0);
  EXPECT_EQ(GetKnownFolder(KnownFolder::kRuntime), "");
  ASSERT_TRUE(DeletePath(folder, true));
  ASSERT_TRUE(CreateFolder(temporary / "theirs"));
  // Even a link to a folder of the same user is refused in this place.
  ASSERT_EQ(symlink("theirs", folder.c_str()), 0);
  EXPECT_EQ(GetKnownFolder(KnownFolder::kRuntime), "");
}

TEST(VolumesTest, ListsPlacesForFilesOnce) {
  std::set<uint64_t> devices;
  int systems = 0;
  for (const Volume& volume : ListVolumes()) {
    // One device may be mounted in several places; insert tells whether it was seen before.
    EXPECT_TRUE(devices.insert(volume.device).second) << volume.mount_point;
    EXPECT_FALSE(IsInside(volume.mount_point, "/proc") || IsInside(volume.mount_point, "/sys/kernel"))
        << volume.mount_point;
    EXPECT_GE(volume.total_bytes, volume.free_bytes);
    // Adds 1 for each volume that holds the system; there must be exactly one.
    systems += volume.holds_system;
  }
  EXPECT_EQ(systems, 1);
  test::TemporaryFolder folder;
  const auto volume = GetVolumeOf(folder.path());
  ASSERT_TRUE(volume);
  EXPECT_EQ(volume->device, GetFileInfo(folder.path())->device);
  EXPECT_TRUE(IsInside(folder.path(), volume->mount_point));
  EXPECT_TRUE(volume->writable);
  EXPECT_GT(FreeBytes(folder.path()), 0);
  EXPECT_EQ(FreeBytes("/proc"), -1) << "it counts no space, and is not full";
  // No volume for files lies behind /proc, though the path exists.
  EXPECT_EQ(GetVolumeOf("/proc/self"), std::nullopt);
  const auto memory = GetVolumeOf("/dev/shm");
  EXPECT_TRUE(!memory || memory->kind == Volume::kMemory);
}

}  // namespace
}  // namespace platform
