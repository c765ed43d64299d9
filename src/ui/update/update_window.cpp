/*
 * Leads the update dialog through its pages, of which one is visible at a time. The window
 * observes the updater from its constructor to its destructor; InitWindow starts a check, and from
 * then on the reported states choose the page, while clicks on update and retry call back into the
 * updater. waiting_ marks an open offer, which the destructor withdraws. retries_ stays set once
 * retry was pressed, and a version found after that is installed without another offer.
 */
#include "ui/update/update_window.h"

#include "engine/update/installation.h"
#include "platform/base/log.h"
#include "shared/version.h"
#include "ui/base/quit.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/update/news_text.h"
#include "ui/update/update_msg_box.h"

namespace ui {
namespace {

using updater::QuorvaneUpdater;

// In the order of Page, which is the index: kDownload is 3 and gives "update_download". A new page
// needs its name at the same place here.
constexpr const char* kPages[] = {"update_check",   "update_newest",  "update_introduce",  "update_download",
                                  "update_install", "update_success", "update_check_fail", "update_fail"};

UpdateWindow* FindUpdateWindow() {
  return WindowsManager::GetInstance()->FindWindow<UpdateWindow>(UpdateWindow::kName);
}

std::string NameVersion(const std::string& version) {
  return version.empty() ? "" : FormatString(GetStringById("STRID_UPDATE_VERSION"), version);
}

}  // namespace

UpdateWindow::UpdateWindow() : DialogWindow(kName, "update", "update.xml") {
  QuorvaneUpdater::GetInstance()->AddObserver(this);
}

UpdateWindow::~UpdateWindow() {
  QuorvaneUpdater* const updater = QuorvaneUpdater::GetInstance();
  // The observer goes first, so that nothing Reset may report reaches a window that is being
  // destroyed.
  updater->RemoveObserver(this);
  // An open offer has nobody left to answer it. In other states the updater is not reset and goes
  // on without the window.
  if (waiting_) updater->Reset();
  updater->SetManual(false);
}

void UpdateWindow::InitWindow() {
  FindControl<Label>("version_newest")->SetText(NameVersion(shared::GetAppVersion()));
  Check();
}

void UpdateWindow::ShowPage(Page page) {
  page_ = page;
  for (int i = 0; i < kPageCount; ++i) FindControl(kPages[i])->SetVisible(i == page);
  // A second try would otherwise begin with the numbers at which the first one stopped.
  if (page == kDownload) OnDownloadProgress(0);
  // Who has gone on to write a mail must not press a button here with his next Enter.
  const platform::WindowId active = platform::GetActiveWindow();
  if (!active || active == GetHandle() || !platform::IsVisible(GetHandle())) FocusButton();
}

void UpdateWindow::OnActivate(bool active) {
  DialogWindow::OnActivate(active);
  // Makes up for the focus that ShowPage leaves alone while another window is active.
  if (active) FocusButton();
}

void UpdateWindow::FocusButton() {
  Control* const shown = FindControl(kPages[page_]);
  // The order is the preference: the first button that the page has and shows gets the focus. On a
  // page with btn_retry and btn_cancel that is btn_retry, unless ShowError has hidden it.
  for (const char* name : {"btn_known", "btn_update", "btn_relaunch_now", "btn_retry", "btn_cancel"}) {
    Control* const button = FindSubControlByName(shown, name);
    if (button && button->IsVisible()) return button->SetFocus();
  }
}

void UpdateWindow::Check() {
  ShowPage(kCheck);
  QuorvaneUpdater* const updater = QuorvaneUpdater::GetInstance();
  if (updater->CheckForUpdate(true)) {
    VLOG(1) << "Manual update is successfully started.";
  } else {  // one runs: this window joins it
    // The news and versions are filled in before the state is handled, since kWaitingForUser may
    // show them at once.
    OnProductInfo(updater->GetProductInfo());
    OnStateChanged(updater->GetState(), QuorvaneUpdater::kNoError);
  }
}

void UpdateWindow::Offer() {
  waiting_ = true;
  ShowPage(kIntroduce);
}

void UpdateWindow::StartUpdate() {
  waiting_ = false;
  ShowPage(kDownload);
  QuorvaneUpdater::GetInstance()->StartUpdate();
}

// What the updater tells.

void UpdateWindow::OnStateChanged(int state, int error) {
  // Each report ends the wait for the user; Offer sets it again if the state is kWaitingForUser.
  waiting_ = false;
  if (error != QuorvaneUpdater::kNoError) return ShowError(state, error);
  switch (state) {
    case QuorvaneUpdater::kNoUpdate:
      return ShowPage(kNewest);
    case QuorvaneUpdater::kWaitingForUser:
      // StartUpdate goes straight to the download page, so after a retry the way is check,
      // download, install.
      return retries_ ? StartUpdate() : Offer();
    case QuorvaneUpdater::kDownloading:
      return ShowPage(kDownload);
    case QuorvaneUpdater::kInstalling:
      FindControl("asks_for_rights")->SetVisible(!updater::CanInstallSilently());
      return ShowPage(kInstall);
    case QuorvaneUpdater::kInstalled: {
      // The version is that of the installation found, not of GetAppVersion, which stands for the
      // running program. Without an installation the label is empty.
      const auto installation = updater::FindInstallation();
      FindControl<Label>("version_installed")
          ->SetText(NameVersion(installation ? installation->version.ToString() : ""));
      return ShowPage(kSuccess);
    }
  }
}

void UpdateWindow::ShowError(int state, int error) {
  // Relies on the order of the updater's states: beyond kNoUpdate the check was over, so the error
  // belongs to the update and is shown on kFail, otherwise on kCheckFail.
  const bool checked = state > QuorvaneUpdater::kNoUpdate;
  const bool untrusted = error == QuorvaneUpdater::kNotUsable || error == QuorvaneUpdater::kWrongDigest;
  // Of the errors during a check, only a failed download and the two untrusted ones get a failure
  // page.
  if (!checked && !untrusted && error != QuorvaneUpdater::kNotDownloaded) return ShowPage(kNewest);
  const char* const other = checked ? "STRID_UPDATE_UNCHANGED" : "STRID_UPDATE_NO_NETWORK";
  FindControl<Label>(checked ? "fail_reason" : "check_fail_reason")
      ->SetTextId(untrusted ? "STRID_UPDATE_UNTRUSTED" : other);
  // The same forged list would come again; another try may bring a package whole.
  FindSubControlByName(FindControl(kPages[kCheckFail]), "btn_retry")->SetVisible(!untrusted);
  ShowPage(checked ? kFail : kCheckFail);
}

void UpdateWindow::OnProductInfo(const QuorvaneUpdater::ProductInfo& info) {
  ShowNews(FindControl<RichEdit>("re_introduce"), info.introduction);
  FindControl<Label>("version_offered")
      ->SetText(FormatString(GetStringById("STRID_UPDATE_VERSIONS"), info.version, shared::GetAppVersion()));
}

void UpdateWindow::OnDownloadProgress(int percent) {
  FindControl<Label>("download_progress")
      ->SetText(FormatString(GetStringById("STRID_UPDATE_UPDATE_DOWNLOAD"), percent));
  FindControl<Progress>("progress_bar")->SetValue(percent);
}

// What the user does.

void UpdateWindow::OnClick(const std::string& name) {
  // Update and retry return early because they go on in this window; the other buttons reach the
  // Close at the end.
  if (name == "btn_update") return StartUpdate();
  if (name == "btn_retry") {
    retries_ = true;
    return Check();
  }
  if (name == "btn_relaunch_now") ReLaunchApp();
  if (name.starts_with("btn_")) Close(1);
}

void ShowUpdateWindow() {
  if (DialogWindow::ActivateOpen(UpdateWindow::kName)) return;
  CloseUpdateMsgBox();  // this window says the same, and more
  auto* const window = new UpdateWindow;
  // A window that could not be created must not be centred or shown.
  if (!window->CreateOver(0)) return;
  window->CenterWindow();
  window->ShowWindow();
}

void CloseUpdateWindow() {
  if (UpdateWindow* const window = FindUpdateWindow()) window->Close(1);
}

bool IsUpdateWindowAtWork() {
  return FindUpdateWindow() || QuorvaneUpdater::GetInstance()->IsManual();
}

}  // namespace ui
