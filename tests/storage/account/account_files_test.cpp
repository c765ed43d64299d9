/*
 * Checks where the files of an account lie on disk. Vfs spreads numbered files over subfolders and
 * takes them in by moving them. The data root functions choose the drive for new data from a list
 * of volumes, which the test describes by hand, so that the result does not depend on the real
 * drives.
 */
#include <gtest/gtest.h>

#include "platform/base/run_loop.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/account/data_root.h"
#include "storage/account/vfs.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

constexpr int64_t kGiB = 1 << 30;

TEST(VfsTest, FilesGoInAndOut) {
  platform::ExitManager exit_manager;
  platform::PlainLoop loop;
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  const test::TemporaryFolder folder;
  Vfs vfs(folder / "parts");
  ASSERT_TRUE(vfs.Initialize());
  // The subfolder is the id modulo 256 as two hexadecimal digits: 300 - 256 = 44, which is 2C.
  EXPECT_EQ(vfs.PathOf(300), folder / "parts/2C/300");
  EXPECT_EQ(vfs.PathOf(5), folder / "parts/05/5");
  test::WriteText(folder / "a", "first");
  test::WriteText(folder / "b", "second");
  ASSERT_TRUE(vfs.Put(300, folder / "a") && vfs.Put(5, folder / "b"));
  EXPECT_FALSE(vfs.Put(6, folder / "a"));  // it has moved

  EXPECT_EQ(test::ReadText(vfs.PathOf(300)), "first");
  EXPECT_TRUE(vfs.Delete(5));
  EXPECT_FALSE(platform::PathExists(vfs.PathOf(5)));
  shared::ThreadManager::GetInstance()->Stop();
}

TEST(DataRootTest, TheBestDriveThatCanBeUsed) {
  const test::TemporaryFolder folder;
  for (const char* name : {"large", "small", "stick", "system"}) platform::CreateFolder(folder / name);
  // Only the folder is real. Kind, device and free space are made up, and each volume claims a
  // size of 100 GiB.
  const auto volume = [&](const char* name, platform::Volume::Kind kind, uint64_t device, int64_t free) {
    return platform::Volume{kind, folder / name, device, free, 100 * kGiB, true, false};
  };
  const auto choose = [&](const std::vector<platform::Volume>& volumes, int64_t system_free) {
    const std::string root =
        ChooseDataDrive(ListDataDrives(volumes, 1, kGiB), {folder / "system/data", system_free}, kGiB);
    // Cuts off the temporary folder and the slash after it, so that results compare as short
    // relative paths.
    return root.empty() ? root : root.substr(folder.path().size() + 1);
  };
  using platform::Volume;
  const Volume system = volume("system", Volume::kFixed, 1, 100 * kGiB);
  const Volume stick = volume("stick", Volume::kRemovable, 2, 90 * kGiB);
  const Volume small = volume("small", Volume::kFixed, 3, 4 * kGiB);
  const Volume large = volume("large", Volume::kFixed, 4, 6 * kGiB);
  // No folder of this name was created, so its 50 GiB must not win.
  const Volume missing = volume("missing", Volume::kFixed, 5, 50 * kGiB);
  // The removable stick is passed over despite its 90 GiB. A fixed drive with 6 GiB free is
  // preferred to the system drive, while one with 4 GiB is taken only when the system drive has
  // run down to 2.
  EXPECT_EQ(choose({system, stick, small, large, missing}, 100 * kGiB), "large/QuorvaneData");
  EXPECT_EQ(choose({system, stick, small}, 100 * kGiB), "system/data");
  EXPECT_EQ(choose({system, small}, 2 * kGiB), "small/QuorvaneData");
  EXPECT_EQ(choose({stick}, 0), "system/data");  // better than no place
  EXPECT_EQ(platform::GetFileInfo(folder / "large/QuorvaneData")->mode & 0777, 0700u);

  // A file of the user's that has the folder's name stays.
  test::WriteText(folder / "stick/QuorvaneData", "mine");
  // Now a fixed drive with ample space, it would win if the file did not stand in the way of the
  // folder.
  EXPECT_EQ(choose({volume("stick", Volume::kFixed, 2, 90 * kGiB)}, 2 * kGiB), "system/data");
  EXPECT_EQ(test::ReadText(folder / "stick/QuorvaneData"), "mine");
}

}  // namespace
}  // namespace storage
