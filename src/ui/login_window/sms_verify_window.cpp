/*
 * Confirms a login by a code sent to the user's phone, with a second way for when no message
 * arrives. SmsCheck gets the phone number, passes its client to an SMSVerifyWindow, and shows the
 * login window again before it reports the result. The SMS window stays hidden until its first
 * request for a code has been answered. It then switches between two views, and no_sms_ says which
 * of them the OK button and the errors belong to.
 */
#include "ui/login_window/sms_verify_window.h"

#include "platform/base/log.h"
#include "shared/service_settings.h"
#include "shared/win.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using protocol::SmsVerifyClient;

constexpr int kWaitSeconds = 90;  // before another code can be sent
constexpr char kPhoneChangedPage[] = "pages.phone_number_changed", kServiceNumber[] = "sms_number";

}  // namespace

SMSVerifyWindow::SMSVerifyWindow(std::unique_ptr<SmsVerifyClient> client, std::string mobile, Callback done)
    : DialogWindow(kName, "login_window", "SMS/sms_verify.xml"),
      client_(std::move(client)),
      mobile_(std::move(mobile)),
      done_(std::move(done)) {}

void SMSVerifyWindow::InitWindow() {
  code_ = FindControl<RichEdit>("edit_verify_code");
  code_->SetNoSpace();
  // New input makes the old error obsolete, and OK needs at least one character.
  code_->AttachTextChange([this](const EventArgs&) {
    ShowError(0);
    FindControl("btn_ok")->SetEnabled(code_->GetTextLength() > 0);
    return true;
  });
  for (const char* const name : {"mobile_number", "lb_recv_no_msg_normal_phone_num", "lb_recv_no_msg_vip_phone_num"}) {
    FindControl<Label>(name)->SetText(mobile_);
  }
  for (const char* const name : {"lb_service_number", "lb_service_number_vip"}) {
    FindControl<Label>(name)->SetText(shared::GetServiceText(kServiceNumber));
  }
  // Without a page in the settings there is nothing for this button to open.
  FindControl("btn_phone_number_changed")->SetVisible(!shared::GetServiceText(kPhoneChangedPage).empty());
  FindControl("btn_ok")->SetEnabled(false);
  code_->SetFocus();
  // InitWindow does not show the window; the answer to this request does, in ShowAfterSent.
  client_->SendCode([this](int error) { ShowAfterSent(error); });
}

// Shows the window after a failure as well, so that the user sees the reason and can take the
// other way. The wait for another code starts only if one was sent.
void SMSVerifyWindow::ShowAfterSent(int error) {
  if (error == SmsVerifyClient::kVerified) {
    LOG(INFO) << "ShowAfterSent: Get msg success and show window";
    EnableTimer();
  } else {
    LOG(ERROR) << "ShowAfterSent: Get msg failed and show window";
    ShowError(error);
  }
  CenterWindow();
  // SmsCheck hides the login window here, just before this one takes its place.
  if (before_show_) before_show_();
  ShowWindow();
}

void SMSVerifyWindow::SendCode() {
  ShowError(0);
  // The wait starts with the request and not with its answer, and an error does not shorten it.
  EnableTimer();
  client_->SendCode([this](int error) { ShowError(error); });
}

void SMSVerifyWindow::EnableTimer() {
  // One more than the wait, because CountDown is called at once and subtracts before it shows: 91
  // becomes 90 immediately, 89 follows a second later, and after 90 seconds 0 is reached and the
  // button is enabled again.
  countdown_ = kWaitSeconds + 1;
  FindControl("btn_get_verify_code")->SetEnabled(false);
  timer_.StartRepeating(1000, [this] { CountDown(); });
  CountDown();
}

void SMSVerifyWindow::CountDown() {
  auto* const button = FindControl<Button>("btn_get_verify_code");
  if (--countdown_ > 0) {
    return button->SetText(GetStringById("STRID_SMS_VERIFY_SEND") + "(" + std::to_string(countdown_) + ")");
  }
  timer_.Stop();
  button->SetText(GetStringById("STRID_SMS_VERIFY_RESEND"));
  button->SetEnabled(true);
}

void SMSVerifyWindow::OnClick(const std::string& name) {
  if (name == "btn_cancel") Close(1);
  if (name == "btn_phone_number_changed")
    shared::win::SafeOpenUrlOnWokerPool(shared::GetServiceText(kPhoneChangedPage));
  if (name == "btn_ok") OnOk();
  if (name == "btn_get_verify_code") SendCode();
  if (name == "btn_left_bottom_text") no_sms_ ? ShowNormalView() : ShowNoSmsView();
}

bool SMSVerifyWindow::OnKey(const platform::KeyEvent& event) {
  const bool on_button = dynamic_cast<Button*>(GetFocusControl());  // which takes the key itself
  if (!event.down || event.repeated || event.key != platform::kKeyReturn || on_button) {
    return DialogWindow::OnKey(event);
  }
  // Needs no check of the button here, as OnOk makes it.
  OnOk();
  return true;
}

// The two ways.

void SMSVerifyWindow::ShowNormalView() {
  no_sms_ = false;
  FindControl("box_normal")->SetVisible(true);
  FindControl("box_receicve_no_msg_normal")->SetVisible(false);
  FindControl("box_receicve_no_msg_vip")->SetVisible(false);
  FindControl<Label>("label_title")->SetTextId("STRID_SMS_VERIFY");
  FindControl<Button>("btn_left_bottom_text")->SetTextId("STRID_SMS_VERIFY_NOT_RECV");
  FindControl<Button>("btn_ok")->SetTextId("STRID_SMS_VERIFY_OK");
  // Both views use the same button under different conditions, so its state is worked out again on
  // each change.
  FindControl("btn_ok")->SetEnabled(code_->GetTextLength() > 0);
  ShowError(0);
  FitToContent();
  code_->SetFocus();
}

void SMSVerifyWindow::ShowNoSmsView() {
  no_sms_ = true;
  FindControl("box_normal")->SetVisible(false);
  FindControl("box_receicve_no_msg_vip")->SetVisible(client_->vip());
  FindControl("box_receicve_no_msg_normal")->SetVisible(!client_->vip());
  FindControl<Label>("label_title")->SetTextId("STRID_RECV_NO_MSG_TITLE");
  FindControl<Button>("btn_left_bottom_text")->SetTextId("STRID_RECV_NO_MSG_BACK");
  FindControl<Button>("btn_ok")->SetTextId("STRID_RECV_NO_MSG_OK");
  // A vip can confirm at once; the others need the uplink code, which may still be on its way.
  FindControl("btn_ok")->SetEnabled(client_->vip() || !uplink_code_.empty());
  ShowError(0);
  FitToContent();
  FindControl("btn_ok")->SetFocus();
  if (!client_->vip()) ShowPhoneSteps();
}

void SMSVerifyWindow::ShowPhoneSteps() {
  FindControl<RichEdit>("rich_normal_mail_tips")->SetText(GetStringById("STRID_RECV_NO_MSG_DONE_TIPS"));
  // A code that has arrived is used again. After a failure it is empty, and the next visit to this
  // view asks once more.
  if (!uplink_code_.empty()) return;
  client_->GetUplinkCode([this](int error, const std::string& code) {
    uplink_code_ = code;
    FindControl<Label>("lb_recv_no_msg_normal_code")->SetText(code);
    // The user may have gone back before the answer came. The code is kept for later, but the OK
    // button and the error now belong to the normal view.
    if (!no_sms_) return;
    FindControl("btn_ok")->SetEnabled(!code.empty());
    ShowError(error);
  });
}

// What the user says.

void SMSVerifyWindow::OnOk() {
  // The Return key gets here without the button, so its state is checked.
  if (!FindControl("btn_ok")->IsActivatable()) return;
  // Nothing is verified in this case: the caller gets kSentByUser and has to go on from there.
  if (no_sms_ && client_->vip()) return Finish(kSentByUser);
  ShowError(0);
  SetBusy(true);
  const auto done = [this](int error) { DidVerify(error); };
  if (!no_sms_) return client_->VerifyCode(code_->GetText(), done);
  FindControl<RichEdit>("rich_normal_mail_tips")->SetText(GetStringById("STRID_RECV_NO_MSG_NORMAL_5"));
  client_->VerifyUplinkCode(uplink_code_, done);
}

void SMSVerifyWindow::SetBusy(bool busy) {
  FindControl("btn_ok")->SetVisible(!busy);
  FindControl("btn_verifying")->SetVisible(busy);
  // The view must not change during a check, as DidVerify uses no_sms_ to know which of the two
  // was answered.
  FindControl("btn_left_bottom_text")->SetEnabled(!busy);
  code_->SetEnabled(!busy);
}

void SMSVerifyWindow::DidVerify(int error) {
  if (error == SmsVerifyClient::kVerified) return Finish(kVerified);
  SetBusy(false);
  if (no_sms_) {
    FindControl<RichEdit>("rich_normal_mail_tips")->SetText(GetStringById("STRID_RECV_NO_MSG_DONE_TIPS"));
  } else {
    code_->SetText("");
    code_->SetFocus();
  }
  // Comes last, because the handler for text changes hides the error and the code has just been
  // cleared.
  ShowError(error);
}

void SMSVerifyWindow::ShowError(int error) {
  auto* const reason = FindControl<Label>("label_verify_tips");
  const bool wrong = error != SmsVerifyClient::kVerified;
  // Nothing is shown and nothing has to be, so the window is not fitted anew at each typed
  // character.
  if (!wrong && !reason->IsVisible()) return;
  reason->SetText(wrong ? protocol::SmsVerifyResultText(error) : "");
  reason->SetVisible(wrong);
  code_->SetClass(wrong ? "wrong_field" : "right_field");
  FitToContent();
}

void SMSVerifyWindow::Finish(int result) {
  // Taken out before Close, so that OnFinalMessage finds done_ empty and does not report kClosed
  // as a second result. The local copy also stays valid whatever closing does to the window.
  const Callback done = std::exchange(done_, nullptr);
  Close(1);
  if (done) done(result);
}

// Reports kClosed when the window goes without a result, as after a cancel. The callback is moved
// to a local first, since the members may be gone after the call of the base class.
void SMSVerifyWindow::OnFinalMessage() {
  const Callback done = std::exchange(done_, nullptr);
  DialogWindow::OnFinalMessage();
  if (done) done(kClosed);
}

WeakReference<SMSVerifyWindow> ShowSMSVerifyWindow(std::unique_ptr<SmsVerifyClient> client, const std::string& mobile,
                                                   SMSVerifyWindow::Callback done, bool shown_when_locked) {
  auto* const window = new SMSVerifyWindow(std::move(client), mobile, std::move(done));
  window->SetShownWhenLocked(shown_when_locked);
  // The window returned is not visible yet, which leaves the caller time to set what runs before
  // it is shown.
  return window->CreateOver(GetMainWindowHWND()) ? window : nullptr;
}

// The check of a login.

void SmsCheck::Start(WindowEx* login, const std::string& address, const std::string& cookies, Callback done) {
  // Only one check runs at a time; the callback of an earlier one is dropped without being called.
  Cancel();
  login_ = login;
  done_ = std::move(done);
  client_ = std::make_unique<SmsVerifyClient>(address, cookies);
  client_->GetMobile(weak_.Bind([this](int error, const std::string& mobile) { DidGetMobile(error, mobile); }));
}

void SmsCheck::DidGetMobile(int error, const std::string& mobile) {
  if (error != SmsVerifyClient::kVerified) {
    LOG(ERROR) << "SMSAuth get mobile failure. code " << error;
    // done_ is emptied before the call, so the callback may start another check.
    return std::exchange(done_, nullptr)(kNoPhone);
  }
  LOG(INFO) << "SMSAuth get mobile success.";
  // Runs for every result, a closed window included, so the login window comes back in each case.
  // login_ is not owned: it has to live until then, or Cancel has to be called.
  const auto did_verify = [this](int result) {
    login_->ShowWindow();
    std::exchange(done_, nullptr)(result);
  };
  // The client now belongs to the SMS window, and client_ is empty.
  window_ = ShowSMSVerifyWindow(std::move(client_), mobile, weak_.Bind(did_verify), login_->IsShownWhenLocked());
  // The login window is hidden only when the other appears, so the user keeps a window while the
  // code is requested.
  if (window_) window_->SetBeforeShow(weak_.Bind([this] { login_->ShowWindow(false); }));
}

void SmsCheck::Cancel() {
  done_ = nullptr;
  client_ = nullptr;
  // Has to precede Close: the closing window reports kClosed, which would otherwise show the login
  // window and call the emptied done_.
  weak_.Invalidate();
  if (window_) window_->Close(1);
  window_ = nullptr;
}

}  // namespace ui
