/*
 * Shows a dialog whose buttons open help pages or lead back, and reports through a callback how it
 * ended. The callback waits in done_; GoBack and OnFinalMessage both take it out by exchange, so
 * the first of them answers and the other finds nothing to call. Return does the same as the back
 * button.
 */
#include "ui/login_window/qq_error_window.h"

#include "engine/usage/statistics.h"
#include "shared/service_settings.h"
#include "shared/win.h"
#include "ui/framework/control.h"

namespace ui {
namespace {

std::string GetPage(const char* name) {
  return shared::GetServiceText(std::string("qq_mail.") + name);
}

}  // namespace

QQErrorWindow::QQErrorWindow(Callback done)
    : DialogWindow(kName, "login_window", "qq_error_window.xml"), done_(std::move(done)) {}

void QQErrorWindow::InitWindow() {
  // A box is shown only if the service settings hold a text for its page, since its button opens
  // that text as a URL.
  FindControl("box_imap")->SetVisible(!GetPage("guide").empty());
  FindControl("box_safety")->SetVisible(!GetPage("safety").empty());
  FindControl("btn_back")->SetFocus();
}

void QQErrorWindow::OnClick(const std::string& name) {
  if (name == "btn_back") {
    GoBack();
  } else if (name == "btn_open_imap") {
    shared::win::SafeOpenUrlOnWokerPool(GetPage("guide"));
    qx::Statistics::IncreaseCount("op_qq_login_old_open_imap");
  } else if (name == "btn_open_qq_safety") {
    shared::win::SafeOpenUrlOnWokerPool(GetPage("safety"));
  } else if (name == "btn_cancel") {
    Close();
  }
}

bool QQErrorWindow::OnKey(const platform::KeyEvent& event) {
  if (!event.down || event.repeated || event.key != platform::kKeyReturn) return DialogWindow::OnKey(event);
  GoBack();
  return true;
}

void QQErrorWindow::GoBack() {
  // Taken out before Close, so that OnFinalMessage cannot report false for a window that has
  // already led back.
  const Callback done = std::exchange(done_, nullptr);
  Close();
  if (done) done(true);
}

void QQErrorWindow::OnFinalMessage() {
  const Callback done = std::exchange(done_, nullptr);
  DialogWindow::OnFinalMessage();
  if (done) done(false);
}

void ShowQQErrorWindow(WindowId owner, QQErrorWindow::Callback done) {
  // The new callback is dropped here without a call.
  if (DialogWindow::ActivateOpen(QQErrorWindow::kName)) return;
  auto* const window = new QQErrorWindow(std::move(done));
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
