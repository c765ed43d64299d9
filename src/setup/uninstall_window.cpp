#include "setup/uninstall_window.h"

#include "install/master_preferences.h"
#include "install/result.h"
#include "install/setup_entry.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "setup/msg_box.h"
#include "setup/setup_thread_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"

namespace ui {

UninstallWindow::UninstallWindow() {
  installer::SetupNotifier::GetInstance()->AddObserver(this);
}

UninstallWindow::~UninstallWindow() {
  installer::SetupNotifier::GetInstance()->RemoveObserver(this);
}

void UninstallWindow::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick,
                                                   [this](const EventArgs& args) { return OnClick(args); });
  SetTitleText("STRID_UNINSTALL");
  auto* const keep = FindControl<CheckBox>("ckb_local_data");
  const auto warn = [this](const EventArgs& args) {
    const bool deletes = args.type == kEventUnSelect;
    FindControl("warning")->SetVisible(deletes);
    SetFocus(FindControl(deletes ? "btn_cancel" : "btn_uninstall"));
    return true;
  };
  keep->AttachEvent(kEventSelect, warn);
  keep->AttachEvent(kEventUnSelect, warn);
  FitToContent();
  SetFocus(FindControl("btn_uninstall"));
}

bool UninstallWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down || event.key != platform::kKeyEscape) return InstallerWindowEx::OnKey(event);
  Close(1);
  return true;
}

bool UninstallWindow::OnClick(const EventArgs& args) {
  const std::string& name = args.sender->GetName();
  if (name == "btn_uninstall") StartUninstall();
  if (name == "btn_cancel" || name == "btn_ok") Close(1);
  return true;
}

void UninstallWindow::SetTitleText(const std::string& id) {
  const std::string text = GetStringById(id);
  FindControl<Label>("title")->SetText(text);
  platform::SetTitle(GetHandle(), text);
}

void UninstallWindow::ShowPage(const std::string& name) {
  for (const char* page : {"uninstall_ready", "uninstall_going", "uninstall_over"}) {
    FindControl(page)->SetVisible(name == page);
  }
}

void UninstallWindow::SetProgress(int percent) {
  FindControl<Progress>("progress_bar")->SetValue(percent);
}

void UninstallWindow::StartUninstall() {
  SetProgress(0);
  ShowPage("uninstall_going");
  SetTitleText("STRID_UNINSTALL_TITLE");
  DoUninstall();
}

void UninstallWindow::DoUninstall() {
  uninstalling_ = true;
  FindControl("closebtn")->SetVisible(false);
  progress_.Start([this](int percent) { SetProgress(percent); });
  installer::MasterPreferences::ForThisProcess()->SetBool("delete_user_data",
                                                          !FindControl<CheckBox>("ckb_local_data")->IsSelected());
  installer::SetupThreadManager::GetInstance()->PostTask(installer::kSetupThread, [] { installer::RunSetup(true); });
}

void UninstallWindow::OnProgress(int percent) {
  constexpr int kMost = 99;
  progress_.SetTarget(std::min(percent, kMost));
}

void UninstallWindow::OnSetupFinish(int status) {
  LOG(INFO) << "ui::UninstallWindow::OnSetupFinish: " << status;
  DidUninstall(status);
}

void UninstallWindow::DidUninstall(int status) {
  uninstalling_ = false;
  FindControl("closebtn")->SetVisible(true);
  progress_.Stop();
  if (status == installer::kUninstalled) {
    ShowPage("uninstall_over");
    SetTitleText("STRID_UNINSTALL");
    SetFocus(FindControl("btn_ok"));
    return;
  }
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconWrong);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_UNINSTALL_FAILED");
  box->SetButtonTexts("STRID_RETRY", "STRID_CANCEL", "");
  box->ShowModal(GetHandle(), ToWeakCallback([this](int result) {
                   if (result != MsgBox::kYes) return Close(1);
                   SetProgress(0);
                   DoUninstall();
                 }));
}

void UninstallWindow::OnClose() {
  if (!uninstalling_) InstallerWindowEx::OnClose();
}

void UninstallWindow::OnFinalMessage() {
  platform::RunLoop::QuitAll(0);
  InstallerWindowEx::OnFinalMessage();
}

}  // namespace ui
