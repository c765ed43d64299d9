/*
 * Checks a folder the user chose as the new home of the data, and relaunches the client with that
 * path if he agrees. Start tests the volume, then has the account folders read on the database
 * thread. OnAccountsLoaded settles the final folder and queues in pending_ what lies on another
 * disk. MeasureNext and OnMeasured take turns until the queue is empty, adding up required_bytes_,
 * and EvaluateCapacity compares the sum with the free space. Each outcome ends in SetState, which
 * shows one page and its buttons.
 */
#include "ui/maintenance/relocation_prepare_window.h"

#include <algorithm>

#include "entity/account_state.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/files/volumes.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "ui/base/quit.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/maintenance/disk_check.h"
#include "ui/utils/file_dialogs.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

// Indexed by State, so the order must be that of the enum, without kStateCount.
constexpr const char* kPages[] = {"check_capacity", "capacity_enough", "capacity_strained", "capacity_scarcity",
                                  "invalid_dest_folder"};  // by state

// Gives 0 when the file system tells nothing about the path, so 0 is no real device here.
uint64_t DeviceOf(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  return info ? info->device : 0;
}

}  // namespace

RelocationPrepareWindow::RelocationPrepareWindow(const std::string& folder)
    : DialogWindow(kName, "relocation", "prepare_window.xml"), destination_(qx::NormalizeRelocationPath(folder)) {}

void RelocationPrepareWindow::InitWindow() {
  SetTextId("STRID_RELOCATION_TITLE");
  SetState(kChecking);
}

void RelocationPrepareWindow::SetState(State state) {
  // The text is filled in only now because ChooseSubfolder may have changed destination_ since the
  // window opened.
  if (state == kEnough) {
    FindControl<RichEdit>("rch_reloc_to")
        ->SetText(FormatString(GetStringById("STRID_RELOCATION_PREPARE_CAPACITY_ENOUGH"), destination_));
  }
  for (int i = 0; i < kStateCount; ++i) FindControl(kPages[i])->SetVisible(i == state);
  FindControl("btn_action")->SetVisible(state == kEnough);
  FindControl("btn_continue")->SetVisible(state == kStrained);
  FindControl("btn_reselect")->SetVisible(state != kChecking);
  // The focus goes to the cautious choice: in kStrained both btn_continue and btn_reselect are
  // shown, and btn_reselect gets it.
  const char* const next = state == kEnough ? "btn_action" : state == kChecking ? "btn_cancel" : "btn_reselect";
  FindControl(next)->SetFocus();
}

void RelocationPrepareWindow::Refuse(const char* reason_id) {
  FindControl<Label>("invalid_reason")->SetTextId(reason_id);
  SetState(kInvalid);
}

// Needs a created window, as a refusal writes to its controls at once. The tests go from the
// general to the particular, so the user reads the first reason that applies; a path without a
// known volume is refused as not fixed.
void RelocationPrepareWindow::Start() {
  const auto volume = platform::GetVolumeOf(destination_);
  if (!destination_.starts_with('/') || !platform::IsFolder(destination_)) return Refuse("STRID_LMD_LOAD_PATH_ERROR");
  if (!volume || volume->kind != platform::Volume::kFixed) return Refuse("STRID_RELOCATION_NOT_FIXED");
  if (!volume->writable) return Refuse("STRID_RELOCATION_NOT_WRITABLE");
  shared::PostTaskForResult(
      shared::QX_DB, LoadAccountPaths,
      ToWeakCallback([this](const std::vector<Account>& accounts) { OnAccountsLoaded(accounts); }));
}

// Runs on the database thread and is static, so it cannot touch the window's members. Without a
// provider the list stays empty, and the check goes on with the data folder alone.
std::vector<RelocationPrepareWindow::Account> RelocationPrepareWindow::LoadAccountPaths() {
  std::vector<entity::AccountMeta> rows;
  std::vector<Account> accounts;
  auto* const provider = storage::MainStorage::GetInstance()->account_meta_provider();
  if (provider) provider->ReadAll(&rows);
  for (const entity::AccountMeta& row : rows) {
    if (row.valid != entity::kAccountDeleted) accounts.push_back({row.id, qx::NormalizeRelocationPath(row.data_path)});
  }
  return accounts;
}

void RelocationPrepareWindow::OnAccountsLoaded(const std::vector<Account>& accounts) {
  // The subfolder comes first, so that IsAllowed judges the path that will really be used.
  if (!ChooseSubfolder(accounts)) return Refuse("STRID_RELOCATION_NOT_WRITABLE");
  if (!IsAllowed(accounts)) return Refuse("STRID_RELOCATION_INSIDE_DATA");
  const uint64_t device = DeviceOf(destination_);
  for (const Account& account : accounts) {
    account_folders_.push_back(account.folder);
    // What is already on the target disk takes no additional room there, so only folders on
    // another device are measured. The loop fills account_folders_ completely before the first
    // measurement hands it over.
    if (DeviceOf(account.folder) != device) pending_.push_back(account);
  }
  const std::string data = qx::NormalizeRelocationPath(shared::GetPath(shared::paths::DIR_DATA));
  if (DeviceOf(data) != device) pending_.push_back({qx::EnumFiles::kAppData, data});
  pending_.empty() ? SetState(kEnough) : MeasureNext();
}

// Appends a subfolder to destination_ unless the folder can be used as it is: it is the present
// data folder, the direct parent of an account's folder, or an empty folder that is not the root
// of a disk. A mount point gets the subfolder even when empty. False means that the subfolder
// could not be created.
bool RelocationPrepareWindow::ChooseSubfolder(const std::vector<Account>& accounts) {
  const std::string data = qx::NormalizeRelocationPath(shared::GetPath(shared::paths::DIR_DATA));
  const auto volume = platform::GetVolumeOf(destination_);
  const bool whole_disk = volume && volume->mount_point == destination_;
  const bool is_ours = destination_ == data || std::ranges::any_of(accounts, [this](const Account& account) {
                         return platform::FolderOf(account.folder) == destination_;
                       });
  if (is_ours || (!whole_disk && platform::ListFolder(destination_).empty())) return true;
  destination_ = platform::JoinPath(destination_, "QuorvaneData");
  // An existing subfolder is taken over, but not noted in made_folder_, so OnFinalMessage leaves
  // it alone.
  if (platform::IsFolder(destination_)) return true;
  if (!platform::CreateFolder(destination_)) return false;
  made_folder_ = destination_;
  return true;
}

// The data cannot move into themselves. The data folder itself is let through, since accounts kept
// elsewhere may be gathered there; a folder below it, or inside an account's folder, is refused.
bool RelocationPrepareWindow::IsAllowed(const std::vector<Account>& accounts) const {
  const std::string data = qx::NormalizeRelocationPath(shared::GetPath(shared::paths::DIR_DATA));
  if (destination_ != data && platform::IsInside(destination_, data)) return false;
  return std::ranges::none_of(
      accounts, [this](const Account& account) { return platform::IsInside(destination_, account.folder); });
}

void RelocationPrepareWindow::MeasureNext() {
  // A copy, because pop_front destroys the element.
  const Account next = pending_.front();
  pending_.pop_front();
  size_calculator_ = std::make_unique<qx::EnumFiles>();
  size_calculator_->SetPaths(next.id, next.folder, destination_, account_folders_);
  size_calculator_->CalcSize(ToWeakCallback([this](int64_t bytes) { OnMeasured(bytes); }));
}

// One failed measurement ends the check as kScarce, even with folders still in pending_, since the
// sum would be too low. Otherwise two folders of 3 and 2 GiB leave required_bytes_ at 5 GiB.
void RelocationPrepareWindow::OnMeasured(int64_t bytes) {
  if (bytes < 0) {
    LOG(ERROR) << "Cacl failed.";
    return SetState(kScarce);
  }
  required_bytes_ += bytes;
  pending_.empty() ? EvaluateCapacity() : MeasureNext();
}

void RelocationPrepareWindow::EvaluateCapacity() {
  const int64_t free = platform::FreeBytes(destination_);
  if (free <= 0) {
    LOG(ERROR) << "Fail to amount of free disk: " << destination_;
    return SetState(kScarce);
  }
  // What counts is the room left after the move. With 10 GiB free and 4 GiB required, 6 GiB are
  // held against the scarce level first and then the strained one. The result may be negative when
  // the data do not fit.
  const int64_t remaining = free - required_bytes_;
  SetState(remaining < GetRelocationThreshold(kLevelScarce)     ? kScarce
           : remaining < GetRelocationThreshold(kLevelStrained) ? kStrained
                                                                : kEnough);
}

void RelocationPrepareWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name == "btn_action") StartRelocation();
  if (name == "btn_reselect") ReSelect();
  // Accepting the tight fit does not start the move yet: it leads to the page of kEnough, where
  // btn_action does.
  if (name == "btn_continue") SetState(kEnough);
}

void RelocationPrepareWindow::StartRelocation() {
  // Set before closing: the new folder is still empty, as the move takes place after the relaunch,
  // and OnFinalMessage would delete it.
  started_ = true;
  platform::CreateFolder(destination_);
  platform::CommandLine line = GetRelaunchCommandLine();
  line.Append("relocation-path", destination_);
  ReLaunchAppHelper(line);
  Close(1);
}

void RelocationPrepareWindow::ReSelect() {
  // Posted, so that the choice of a folder does not run inside this click.
  // ShowRelocationPrepareWindow opens no second window while one of this name is open.
  shared::PostTaskToMain(ChooseRelocationFolder);
  Close(1);
}

void RelocationPrepareWindow::OnFinalMessage() {
  // Removes only a folder that this window made, that no relaunch is going to use, and that has
  // nothing in it.
  const bool unused = !started_ && !made_folder_.empty() && platform::ListFolder(made_folder_).empty();
  if (unused) platform::DeletePath(made_folder_, false);
  DialogWindow::OnFinalMessage();
}

void ShowRelocationPrepareWindow(WindowId owner, const std::string& folder) {
  if (DialogWindow::ActivateOpen(RelocationPrepareWindow::kName)) return;
  auto* const window = new RelocationPrepareWindow(folder);
  if (!window->CreateOver(owner)) return;
  window->ShowAsModal();
  // Comes last, because a refusal may change the page before Start returns.
  window->Start();
}

void ChooseRelocationFolder() {
  const WindowId owner = GetMainWindowHWND();  // the window may be gone when the user has chosen
  const std::string folder = shared::win::BrowseForFolder(GetStringById("STRID_RELOCATION_BROWSER_FOLDER"), {}, owner);
  if (!folder.empty() && platform::IsWindow(owner)) ShowRelocationPrepareWindow(owner, folder);
}

}  // namespace ui
