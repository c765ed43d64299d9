/*
 * Drives the windows that move the data folder and tidy the storage, mostly into the cases where
 * they must refuse, stop or fail. The preparing window judges a folder before a move; the
 * relocation window is then built directly with made-up accounts, so that a move can be stopped or
 * run out of space without the judgement in between. After a failed move the tests look at the
 * disk as well as at the text: the target must be empty again.
 */
#include <filesystem>

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "tests/support/becomes.h"
#include "tests/ui/support/window_test.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/maintenance/relocation_prepare_window.h"
#include "ui/maintenance/relocation_window.h"
#include "ui/maintenance/storage_optimization_window.h"
#include "ui/msgbox/msg_box.h"

namespace test {
namespace {

class MaintenanceTest : public WindowTest {
 protected:
  // Waits until the checking page has gone, then returns the name of the page that took its place,
  // or an empty string if none of the four is shown. The window stays open for further looks, so a
  // call of Cancel() belongs after it.
  std::string Prepare(const std::string& folder) {  // the page that is shown at last
    ui::ShowRelocationPrepareWindow(host_->GetHandle(), folder);
    auto* const window = FindOpen<ui::RelocationPrepareWindow>();
    EXPECT_TRUE(RunUntil([&] { return !IsShown(window, "check_capacity"); }));
    for (const char* page : {"capacity_enough", "capacity_strained", "capacity_scarcity", "invalid_dest_folder"}) {
      if (IsShown(window, page)) return page;
    }
    return "";
  }
  void Cancel() {
    Click(FindOpen<ui::RelocationPrepareWindow>(), "btn_cancel");
    // Waiting for the end matters: the next Prepare() looks a window up by its type and could find
    // the old one.
    EXPECT_TRUE(RunUntil([] { return !FindOpen<ui::RelocationPrepareWindow>(); }));
  }

  HostWindow* const host_ = HostWindow::Open();
};

TEST_F(MaintenanceTest, AFolderIsLookedAtBeforeTheDataMoveThere) {
  AddAccount("anna@example.org");
  const TemporaryFolder target;
  EXPECT_EQ(Prepare(target.path()), "capacity_enough");
  // An empty folder is taken as it is, so the path shown ends with the folder itself and no folder
  // is added to it.
  EXPECT_TRUE(TextOf(FindOpen<ui::RelocationPrepareWindow>(), "rch_reloc_to").ends_with(target.path()));
  SavePicture(FindOpen<ui::RelocationPrepareWindow>()->GetHandle(), "relocation_prepare");
  Cancel();

  // Among other files they get a folder of their own, which goes when it is not used.
  WriteText(target / "letter.txt", "");
  EXPECT_EQ(Prepare(target.path()), "capacity_enough");
  // The folder is made during the check already, before anybody agrees to the move. Cancelling
  // therefore has to take it away again.
  EXPECT_TRUE(platform::IsFolder(target / "QuorvaneData"));
  Cancel();
  EXPECT_FALSE(platform::PathExists(target / "QuorvaneData"));

  const std::string data = shared::GetPath(shared::paths::DIR_DATA);
  platform::CreateFolder(data + "/images/deep");
  // Three reasons to refuse: the target lies within the data that would move, it does not exist,
  // or it is on no fixed disk, as /dev/shm is kept in memory.
  const std::pair<std::string, const char*> refused[] = {{data + "/images/deep", "STRID_RELOCATION_INSIDE_DATA"},
                                                         {target / "missing", "STRID_LMD_LOAD_PATH_ERROR"},
                                                         {"/dev/shm", "STRID_RELOCATION_NOT_FIXED"}};
  for (const auto& [folder, reason_id] : refused) {
    EXPECT_EQ(Prepare(folder), "invalid_dest_folder") << folder;
    EXPECT_EQ(TextOf(FindOpen<ui::RelocationPrepareWindow>(), "invalid_reason"), ui::GetStringById(reason_id));
    SavePicture(FindOpen<ui::RelocationPrepareWindow>()->GetHandle(), "relocation_invalid");
    Cancel();
  }
}

// The user closes the window while the move runs and confirms it. The result page must then count
// no moved account, the sources must keep their content and the target must hold no half copy.
TEST_F(MaintenanceTest, AStoppedMoveSaysSo) {
  const TemporaryFolder target;
  storage::RelocationInfo info;
  for (int i = 1; i <= 3; ++i) {  // accounts that nobody knows
    const std::string folder = profile_ / "account" + std::to_string(i);
    platform::CreateFolder(folder);
    WriteText(folder + "/mail.db", "data");
    info.accounts.push_back({1000 + i, folder});
  }
  // The preparing window is left out here, so nothing has checked the target or the accounts.
  auto* const window = new ui::RelocationWindow(info, target.path());
  ASSERT_TRUE(window->CreateOver(0));
  window->ShowWindow();
  window->Start();
  SavePicture(window->GetHandle(), "relocation");
  // Closing comes soon after Start() and does not end the window: it brings up a question, and
  // after a yes the result page.
  act::Close(window->GetHandle());
  ASSERT_TRUE(FindOpen<ui::MsgBox>()) << "it asks first";
  Click(FindOpen<ui::MsgBox>(), "btn_yes");
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "relocation_finish"); }));
  EXPECT_TRUE(TextOf(window, "result_text").starts_with("已移动0个"));
  SavePicture(window->GetHandle(), "relocation_finish");
  for (const auto& account : info.accounts) EXPECT_EQ(ReadText(account.folder + "/mail.db"), "data");
  EXPECT_TRUE(platform::ListFolder(target.path()).empty());
}

TEST_F(MaintenanceTest, AMoveToAFullDiskSaysSo) {
  // The preparing window would refuse this place, but the relocation window takes it when it is
  // built directly.
  const std::string target = platform::CreateTemporaryFolder("/dev/shm", "full-");
  const std::string folder = profile_ / "account";
  platform::CreateFolder(folder);
  WriteText(folder + "/mail.db", "");
  // Growing the file leaves it sparse: its length is the free space of the target plus 1 GiB, so
  // it can't fit there, yet it takes next to no room where it lies.
  std::filesystem::resize_file(folder + "/mail.db", platform::FreeBytes(target) + (int64_t{1} << 30));  // a hole
  auto* const window = new ui::RelocationWindow({.accounts = {{1001, folder}}}, target);
  ASSERT_TRUE(window->CreateOver(0));
  window->ShowWindow();
  window->Start();
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "relocation_finish"); }));
  EXPECT_EQ(TextOf(window, "failed_reason"), "目标磁盘的空间不足");
  EXPECT_TRUE(IsShown(window, "failed_reason"));
  SavePicture(window->GetHandle(), "relocation_full");
  // A copy that ran out of space must not stay behind.
  EXPECT_TRUE(platform::ListFolder(target).empty());
  platform::DeletePath(target, true);
}

TEST_F(MaintenanceTest, WhatCannotBeTidiedCanBeTriedAgain) {
  int closed = 0;
  // The button with the text for trying again stands for a failed run here, so the wait below is
  // for the failure.
  ui::ShowStorageOptimizationWindow([&] { ++closed; }, 1, "abc");
  auto* const window = FindOpen<ui::StorageOptimizationWindow>();
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "btn_ok"); }));
  EXPECT_EQ(TextOf(window, "btn_ok"), "重试");
  SavePicture(window->GetHandle(), "storage_optimization");
  Click(window, "btn_ok");
  // The second try has to end at the same button, with the window still open.
  ASSERT_TRUE(RunUntil([&] { return IsShown(window, "btn_ok"); }));
  Click(window, "btn_cancel");
  // A count and not a flag, so that a call at the retry as well would show as 2. The callback may
  // come some time after the click, hence the wait.
  EXPECT_TRUE(Becomes([&] { return closed; }, 1));
}

}  // namespace
}  // namespace test
