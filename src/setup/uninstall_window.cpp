/*
 * Asks whether to uninstall, runs the job and shows how it ended, on three pages of one skin of
 * which one is visible at a time. A click leads through StartUninstall and DoUninstall to the job,
 * whose status comes back in DidEnd. The check box is read when the job starts, so its state on
 * the first page decides what happens to the mail.
 */
#include "setup/uninstall_window.h"

#include "install/master_preferences.h"
#include "install/result.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/progress.h"

namespace ui {

void UninstallWindow::InitWindow() {
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(kEventClick,
                                                   [this](const EventArgs& args) { return OnClick(args); });
  SetTitleText("STRID_UNINSTALL");
  auto* const keep = FindControl<CheckBox>("ckb_local_data");
  const auto warn = [this](const EventArgs& args) {
    // The box means "keep", so taking the tick away is what deletes. The focus then moves to the
    // cancel button, and back when the tick returns.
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
  // A name outside this list would hide all three pages.
  for (const char* page : {"uninstall_ready", "uninstall_going", "uninstall_over"}) {
    FindControl(page)->SetVisible(name == page);
  }
}

void UninstallWindow::ShowProgress(int percent) {
  FindControl<Progress>("progress_bar")->SetValue(percent);
}

void UninstallWindow::StartUninstall() {
  ShowPage("uninstall_going");
  SetTitleText("STRID_UNINSTALL_TITLE");
  DoUninstall();
}

void UninstallWindow::DoUninstall() {
  // Must be set before StartJob. The box says "keep" and the preference "delete", hence the
  // negation.
  installer::MasterPreferences::ForThisProcess()->SetBool("delete_user_data",
                                                          !FindControl<CheckBox>("ckb_local_data")->IsSelected());
  StartJob(true);
}

void UninstallWindow::DidEnd(int status) {
  if (status != installer::kUninstalled) {
    // The retry enters at DoUninstall, since the page and title of the running job still stand.
    return AskWhetherToRetry("STRID_UNINSTALL_FAILED", [this] { DoUninstall(); });
  }
  ShowPage("uninstall_over");
  SetTitleText("STRID_UNINSTALL");
  SetFocus(FindControl("btn_ok"));
}

}  // namespace ui
