/*
 * Carries out the move: it takes the accounts from queue_ one at a time, then the remaining app
 * data. Next begins an account, MeasureCurrent and MoveCurrent work on it, and OnItemDone counts
 * the result and leads back to Next. When all accounts have succeeded, RelocationOthers closes the
 * database and moves the rest. Sizes, progress and results come back through callbacks, with work_
 * holding the current job and cancelled_ the user's wish to stop. Each path ends in ShowFinish,
 * and closing that page starts the client again.
 */
#include "ui/maintenance/relocation_window.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "ui/base/quit.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/string_util.h"
#include "ui/msgbox/msg_box.h"
#include "ui/skin/ui_resources.h"

namespace ui {

RelocationWindow::RelocationWindow(const storage::RelocationInfo& info, const std::string& destination)
    : DialogWindow(kName, "relocation", "relocation_window.xml"), destination_(destination) {
  // Those that are only renamed come first.
  for (const Account& account : info.accounts) {
    // Pushing to the front reverses the order of those on the target disk: with A elsewhere and B
    // and C on the target disk, the queue becomes C, B, A.
    IsOnTargetDisk(account.folder) ? queue_.push_front(account) : queue_.push_back(account);
  }
  // Deleted accounts are not moved and do not count in total_, but their folders are kept out of
  // the app data all the same.
  for (const auto* accounts : {&info.accounts, &info.deleted_accounts}) {
    for (const Account& account : *accounts) left_out_.push_back(account.folder);
  }
  total_ = static_cast<int>(queue_.size());
}

void RelocationWindow::InitWindow() {
  SetTextId("STRID_RELOCATION_TITLE");
  SetPage(kProgress);
}

void RelocationWindow::Start() {
  LOG(INFO) << "Relocation to: " << destination_;
  Next();
}

// Asks the file system anew at each call. If either folder cannot be read the answer is false, and
// the account takes the longer way with measuring.
bool RelocationWindow::IsOnTargetDisk(const std::string& folder) const {
  const auto source = platform::GetFileInfo(folder), target = platform::GetFileInfo(destination_);
  return source && target && source->device == target->device;
}

// A negative figure means that the free space is not known, and the move is tried. While
// item_bytes_ is 0, as for accounts on the target disk, this holds for whatever figure comes back,
// so their failure is not blamed on lack of room.
bool RelocationWindow::HasRoom() const {
  const int64_t free = platform::FreeBytes(destination_);
  return free < 0 || free >= item_bytes_;
}

// The accounts.

void RelocationWindow::Next() {
  // The rest follows only if no account failed. With no accounts at all 0 equals 0, and the rest
  // is moved straight away.
  if (queue_.empty()) return succeeded_ == total_ ? RelocationOthers() : ShowFinish();
  current_ = queue_.front();
  queue_.pop_front();
  ++index_;
  ShowItem(FormatString(GetStringById("STRID_RELOCATION_ON_PROGRESS"), index_, total_));
  MeasureCurrent();
}

void RelocationWindow::MeasureCurrent() {
  // No size is needed on the same disk, and item_bytes_ stays at the 0 that ShowItem has set.
  if (IsOnTargetDisk(current_.folder)) return MoveCurrent();
  work_ = std::make_unique<qx::EnumFiles>();
  work_->SetPaths(current_.id, current_.folder, destination_);
  work_->CalcSize(ToWeakCallback([this](int64_t bytes) { OnCurrentMeasured(bytes); }));
}

void RelocationWindow::OnCurrentMeasured(int64_t bytes) {
  // For an account a size of 0 is a failure too, whereas OnOthersMeasured accepts it.
  if (bytes <= 0) {
    LOG(ERROR) << "Fail to cacl size: " << current_.folder;
    return OnItemDone(false);
  }
  SetItemSize(bytes);
  HasRoom() ? MoveCurrent() : OnItemDone(false);
}

void RelocationWindow::MoveCurrent() {
  // An account that already lies directly in the destination counts as moved, so a repeated run
  // does not fail on it.
  if (platform::FolderOf(qx::NormalizeRelocationPath(current_.folder)) == destination_) return OnItemDone(true);
  work_ = std::make_unique<qx::EnumFiles>();
  work_->SetPaths(current_.id, current_.folder, destination_);
  // The user may have stopped while the size was being taken. That cancelled the previous job, and
  // this new one has to be told as well.
  if (cancelled_) work_->Cancel();
  work_->MoveAccountData(ToWeakCallback([this](int64_t bytes) { SetDone(bytes); }),
                         ToWeakCallback([this](bool moved) { OnItemDone(moved); }));
}

void RelocationWindow::OnItemDone(bool moved) {
  // Adds 1 or 0. An account that was completed before the stop took hold still counts as moved.
  succeeded_ += moved;
  lacked_room_ |= !moved && !HasRoom();
  cancelled_ ? ShowFinish() : Next();
}

// The rest. Once app.db is closed nothing may open it: it is about to move.

void RelocationWindow::RelocationOthers() {
  const std::string data = qx::NormalizeRelocationPath(shared::GetPath(shared::paths::DIR_DATA));
  // The data folder is already the destination, so the database can stay open and nothing is left
  // to do.
  if (data == destination_) return ShowFinish();
  ShowItem(GetStringById("STRID_RELOCATION_OTHER_FILES"));
  // Measuring waits for the answer, so the database is closed before its files are touched.
  shared::PostTaskForResult(
      shared::QX_DB, [] { return storage::RelocationStorage::GetInstance()->Close(), true; },
      ToWeakCallback([this](bool) { MeasureOthers(); }));
}

void RelocationWindow::MeasureOthers() {
  work_ = std::make_unique<qx::EnumFiles>();
  work_->SetPaths(qx::EnumFiles::kAppData, shared::GetPath(shared::paths::DIR_DATA), destination_, left_out_);
  work_->CalcSize(ToWeakCallback([this](int64_t bytes) { OnOthersMeasured(bytes); }));
}

void RelocationWindow::OnOthersMeasured(int64_t bytes) {
  // A stop during the closing of the database found no job for the rest to cancel, so the flag is
  // looked at again here.
  if (bytes < 0 || cancelled_) return OnOthersMoved(false);
  SetItemSize(bytes);
  if (!HasRoom()) return OnOthersMoved(false);
  // The same job goes on from measuring to moving, with the paths and the left-out folders it was
  // given in MeasureOthers.
  work_->MoveAppData(ToWeakCallback([this](int64_t done) { SetDone(done); }),
                     ToWeakCallback([this](bool moved) { OnOthersMoved(moved); }));
}

void RelocationWindow::OnOthersMoved(bool moved) {
  others_failed_ = !moved;
  lacked_room_ |= !moved && !HasRoom();
  ShowFinish();
}

// Of three accounts with two moved, the text names 2 and 1. If all accounts moved but the rest did
// not, the text is the one for all, while the icon and the reason tell of the failure.
void RelocationWindow::ShowFinish() {
  const bool all = succeeded_ == total_ && !others_failed_;
  const int left = total_ - succeeded_;
  FindControl<Label>("result_text")
      ->SetText(left > 0 ? FormatString(GetStringById("STRID_RELOCATION_FINISH"), succeeded_, left)
                         : FormatString(GetStringById("STRID_RELOCATION_FINISH_ALL"), succeeded_));
  FindControl("result_icon")->SetClass(all ? "icon_success" : "icon_failure");
  // The first cause that applies wins: a stop by the user, then lack of room, then the app data.
  // An account that failed for another reason leaves this empty, and the label is hidden.
  const std::string reason = cancelled_       ? "STRID_RELOCATION_FAILED_REASON2"
                             : lacked_room_   ? "STRID_RELOCATION_NO_ROOM"
                             : others_failed_ ? "STRID_RELOCATION_OTHERS_STAY"
                                              : "";
  FindControl<Label>("failed_reason")->SetTextId(reason);
  FindControl("failed_reason")->SetVisible(!all && !reason.empty());
  SetPage(kFinish);
  ActivateWindow();
  FindControl("btn_ok")->SetFocus();
}

// What is shown.

void RelocationWindow::SetPage(Page page) {
  constexpr const char* kPages[] = {"relocation_progress", "relocation_rollback", "relocation_finish"};
  page_ = page;
  for (int i = 0; i < kPageCount; ++i) FindControl(kPages[i])->SetVisible(i == page);
  // The window can be minimized while work goes on and closed when it is over, never both.
  FindControl("minbtn")->SetVisible(page != kFinish);
  FindControl("closebtn")->SetVisible(page == kFinish);
}

void RelocationWindow::ShowItem(const std::string& text) {
  FindControl<Label>("reloc_index")->SetText(text);
  SetItemSize(0);
}

void RelocationWindow::SetItemSize(int64_t bytes) {
  constexpr int64_t kUnknownSize = 100;
  item_bytes_ = bytes;
  // The bar needs a maximum above zero even while the size is not known.
  FindControl<Progress>("progress_bar")->SetMaxValue(bytes > 0 ? bytes : kUnknownSize);
  SetDone(0);
}

void RelocationWindow::SetDone(int64_t bytes) {
  constexpr int64_t kMiB = 1 << 20;
  FindControl<Progress>("progress_bar")->SetValue(static_cast<double>(bytes));
  auto* const size = FindControl<Label>("reloc_size");
  size->SetVisible(item_bytes_ > kMiB);
  // Whole MiB, rounded down: 3.5 of 10 MiB reads (3M/10M). Items of up to 1 MiB show no figures,
  // as they would say little.
  size->SetText(FormatString("(%lldM/%lldM)", bytes / kMiB, item_bytes_ / kMiB));
}

// The user.

void RelocationWindow::OnClick(const std::string& name) {
  if (name == "btn_ok") Close(1);
  if (name == "btn_give_up") AskStop();
}

void RelocationWindow::AskStop() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_RELOCATION_QUERY_STOP");
  box->SetButtonTexts("STRID_OK", "", "STRID_CANCEL");
  box->SetIconType(MsgBox::kIconWarning);
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) { OnStopAnswer(result); }));
}

void RelocationWindow::OnStopAnswer(int result) {
  // The work goes on behind the question, so the finish page may have come before the answer. An
  // answer given after that, or after an earlier stop, changes nothing.
  if (result != MsgBox::kYes || page_ != kProgress) return;
  SetPage(kRollback);
  // Set besides cancelling the job, because the later steps read it to decide whether to go on.
  cancelled_ = true;
  if (work_) work_->Cancel();
}

bool RelocationWindow::OnCloseRequest() {
  if (page_ == kFinish) {
    ReLaunchApp();
    return false;
  }
  // During kRollback the user has already decided, so he is not asked again.
  if (page_ == kProgress) AskStop();
  return true;
}

// Where the window cannot be shown, the client is started again, so the user is not left without
// it. An empty destination is explained in a message first, and the relaunch waits for its answer.
void ShowRelocation(const storage::RelocationInfo& info, const std::string& destination) {
  qx::ApplyDisplayScale(info.custom_dpi);
  qx::SelectSkin(info.skin);
  if (!qx::InitUIResources()) return ReLaunchApp();
  if (destination.empty()) {
    auto* const box = new MsgBox;
    box->SetTitleById("STRID_TIPS");
    box->SetSubjectById("STRID_RELOCATION_INVALID_RELOCATION");
    box->SetButtonTexts("STRID_OK", "", "");
    box->SetIconType(MsgBox::kIconWarning);
    return box->Show([](int) { ReLaunchApp(); });
  }
  auto* const window = new RelocationWindow(info, destination);
  if (!window->CreateOver(0)) return ReLaunchApp();
  window->CenterWindow();
  window->ShowWindow();
  window->Start();
}

}  // namespace ui
