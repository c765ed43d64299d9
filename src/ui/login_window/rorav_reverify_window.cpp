/*
 * Asks for a new password and logs in again with it, going through an SMS check when the server
 * wants one. DoLogin hands the password to controller_, whose result comes to DidLogin; that
 * closes the window, starts sms_check_ or shows an error, and DidCheckSms leads back into the
 * login. The window stays busy through this whole loop. The callbacks gathered in done_ hear true
 * after a successful login, otherwise false from OnFinalMessage.
 */
#include "ui/login_window/rorav_reverify_window.h"

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "platform/window/screen.h"
#include "shared/service_settings.h"
#include "shared/win.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/server_form.h"

namespace ui {
namespace {

constexpr char kRecoveryPage[] = "pages.password_recovery";

}  // namespace

RoravReverifyWindow::RoravReverifyWindow(const entity::AccountMeta& account, Callback done)
    : DialogWindow(account.email, "login_window", "rorav_reverify_window.xml"),
      account_(account.id),
      done_(std::move(done)) {}

void RoravReverifyWindow::AddCallback(Callback done) {
  if (!done) return;
  // Each addition wraps what was there: A, then B, then C becomes a call of (A, B) followed by C,
  // so they are heard in the order of joining. The first may be empty, as the window can be made
  // without a callback.
  done_ = [first = std::move(done_), second = std::move(done)](bool verified) {
    if (first) first(verified);
    second(verified);
  };
}

void RoravReverifyWindow::InitWindow() {
  auto* const tip = FindControl<Label>("lab_email_tip");
  // The text from the XML is a pattern into which the address, the id of this window, is put.
  tip->SetText(FormatString(tip->GetText(), GetWindowId()));
  tip->SetToolTipText(tip->GetText());
  password_ = FindControl<RichEdit>("password_edit");
  SetPasswordStyle(password_);
  // Typing also takes away the error of the last attempt, as it no longer fits the text.
  password_->AttachTextChange([this](const EventArgs&) {
    FindControl("btn_ok")->SetEnabled(password_->GetTextLength() > 0);
    ShowError("");
    return true;
  });
  for (const EventType type : {kEventSetFocus, kEventKillFocus}) {
    // Caps lock matters only while the field has the focus, so the hint is worked out anew
    // whenever that changes.
    password_->AttachEvent(type, [this](const EventArgs&) {
      ShowCapsLock();
      return true;
    });
  }
  FindControl("btn_forget_pass")->SetVisible(!shared::GetServiceText(kRecoveryPage).empty());
  FindControl("btn_ok")->SetEnabled(false);
  CloseOnAccountEvent(account_);
  password_->SetFocus();
}

void RoravReverifyWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name == "btn_ok") DoLogin();
  if (name != "btn_forget_pass") return;
  shared::win::SafeOpenUrlOnWokerPool(shared::GetServiceText(kRecoveryPage));
  qx::Statistics::IncreaseCount("op_forget_pass_clicked_count");
}

bool RoravReverifyWindow::OnKey(const platform::KeyEvent& event) {
  if (event.key == platform::kKeyCapsLock) ShowCapsLock();
  // Return logs in only from the password field; elsewhere the base class handles it, for instance
  // for a focused button.
  if (!event.down || event.repeated || event.key != platform::kKeyReturn || !password_->IsFocused()) {
    return DialogWindow::OnKey(event);
  }
  // Asks the button, so that Return does no more than a click could. The key is used up either
  // way.
  if (FindControl("btn_ok")->IsActivatable()) DoLogin();
  return true;
}

void RoravReverifyWindow::ShowCapsLock() {
  FindControl("ctr_capslock")->SetVisible(password_->IsFocused() && platform::IsCapsLockOn());
}

void RoravReverifyWindow::DoLogin() {
  ShowError("");
  SetBusy(true);
  controller_.Login({.address = GetWindowId(), .password = password_->GetText(), .relogin = account_},
                    [this](const LoginController::Result& result) { DidLogin(result); });
}

void RoravReverifyWindow::DidLogin(const LoginController::Result& result) {
  if (result.account) {
    // Emptied before Close, so that OnFinalMessage has nothing left to answer with false. The call
    // comes from the local copy, after the window has been told to close.
    const Callback done = std::exchange(done_, nullptr);
    Close(1);
    if (done) done(true);
    return;
  }
  // Returns without SetBusy(false): the field stays locked until DidCheckSms has its result.
  if (result.failure.help == LoginFailure::kSms) {
    return sms_check_.Start(this, GetWindowId(), result.failure.cookies,
                            std::bind_front(&RoravReverifyWindow::DidCheckSms, this));
  }
  SetBusy(false);
  const bool refused = result.failure.text_id == "STRID_LOGIN_ERROR_AUTHFAIL";  // the address is known to be right
  ShowError(refused ? "STRID_LOGIN_ERROR_PASSWORLD" : result.failure.text_id);
}

void RoravReverifyWindow::DidCheckSms(int result) {
  // Both results go on with the login, and the flag tells the controller which it was. The new
  // result comes to DidLogin again, which may ask for another check.
  if (result == SMSVerifyWindow::kVerified || result == SMSVerifyWindow::kSentByUser) {
    return controller_.LoginAfterSms(result == SMSVerifyWindow::kVerified,
                                     [this](const LoginController::Result& login) { DidLogin(login); });
  }
  SetBusy(false);
  // Other results, such as giving up, just unlock the field without an error.
  if (result == SmsCheck::kNoPhone) ShowError("STRID_LOGIN_ERROR_GET_SMS_PHONE_FAILED");
}

void RoravReverifyWindow::SetBusy(bool busy) {
  FindControl("btn_ok")->SetVisible(!busy);
  FindControl("ctl_logging")->SetVisible(busy);
  password_->SetEnabled(!busy);
  // Comes after the field is enabled again, so that the user can type at once.
  if (!busy) password_->SetFocus();
}

void RoravReverifyWindow::ShowError(const std::string& text_id) {
  Control* const box = FindControl("error_box");
  // The text handler calls this at each keystroke; with no error showing there is nothing to clear
  // and no need to fit the window again.
  if (text_id.empty() && !box->IsVisible()) return;
  FindControl<Label>("login_tips")->SetTextId(text_id);
  box->SetVisible(!text_id.empty());
  password_->SetClass(text_id.empty() ? "right_field" : "wrong_field");
  // With the old password selected, the next key replaces it.
  if (!text_id.empty()) password_->SetSelAll();
  FitToContent();
}

void RoravReverifyWindow::OnFinalMessage() {
  const Callback done = std::exchange(done_, nullptr);
  DialogWindow::OnFinalMessage();
  if (done) done(false);
}

void ShowRoravReverifyWindow(int64_t id, RoravReverifyWindow::Callback done, platform::Show how) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(id);
  // Without the account no window opens, and done is dropped without a call.
  if (!account) return;
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<RoravReverifyWindow>(account->email)) {
    // One window serves all who ask: the new callback joins those waiting, even if the window is
    // not brought forward.
    open->AddCallback(std::move(done));
    return how == platform::Show::kNormal ? open->ActivateWindow() : void();
  }
  auto* const window = new RoravReverifyWindow(*account, std::move(done));
  if (!window->CreateOver(0)) return;
  window->CenterWindowOnMonitor(GetMainWindow());
  window->ShowWindow(true, how);
}

}  // namespace ui
