/*
 * Runs the cloud login as two steps in one edit field, first the phone number and then the code,
 * with waits_for_code_ telling which of them the field holds. Clicks lead to the controller, whose
 * answers come back through weak_ and either show an error or fetch the related addresses and
 * finish. The window hides while the page of another service or the check of an address is open,
 * and the result of that decides whether it shows again. Finish and OnFinalMessage both empty
 * done_ before they post it, so that the caller hears one result.
 */
#include "ui/login_window/tavik_login_window.h"

#include <algorithm>

#include "engine/cloud/cloud_login.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/window/window.h"
#include "protocol/base/error_meaning.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_command.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/tavik_security_auth_window.h"
#include "ui/login_window/tavik_third_login_window.h"
#include "ui/msgbox/msg_box.h"
#include "ui/msgbox/need_upgrade_box.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

using enum cache::CloudBinding::Kind;

constexpr int kWaitSeconds = 59;  // before another code can be sent
// ShowError answers these two with a box before it looks for a text, so they are not in the table
// below.
constexpr uint32_t kBoundElsewhere = 420, kTooOld = 409;

// Texts that say what the cloud account has refused.
const char* FindErrorText(uint32_t code) {
  // The codes have this meaning only in the cloud's own error domain, which ShowError tests first.
  // 201 finds the text for an invalid code; one that is not listed, such as 500, gets the default.
  constexpr std::pair<uint32_t, const char*> kTexts[] = {
      {201, "STRID_CLOUD_LOGIN_ERR_INVALID_CODE"},  {407, "STRID_CLOUD_LOGIN_ERR_SEND_LIMIT"},
      {408, "STRID_CLOUD_LOGIN_ERR_FREQUENTLY"},    {417, "STRID_CLOUD_LOGIN_ERR_INVALID_CODE_TOO_MANY"},
      {430, "STRID_CLOUD_LOGIN_ERR_UNBIND_MOBILE"},
  };
  const auto found = std::ranges::find(kTexts, code, &std::pair<uint32_t, const char*>::first);
  return found == std::end(kTexts) ? "STRID_CLOUD_LOGIN_ERR_DEFAULT" : found->second;
}

void ShowInbox(int64_t account) {
  MainWindowBase* const main = GetMainWindow();
  if (!main) return;
  main->ShowMainWindow();
  main->SwitchToTab(kTabMail);
  if (MailTabPage* const page = main->GetMailPage()) {
    page->SelectMailbox(account, cache::GetMailboxByType(account, entity::kInbox).Id, 0);
  }
}

}  // namespace

TavikLoginWindow::TavikLoginWindow(int kind, std::string old_mobile, TavikLogin::Callback done)
    : DialogWindow(kName, "login_window", "tavik_login_window.xml"),
      kind_(kind),
      old_mobile_(std::move(old_mobile)),
      done_(std::move(done)),
      controller_([this](const xqp::cloud::BindStep& step) { ShowSecurityAuth(&step); }) {}

void TavikLoginWindow::InitWindow() {
  edit_ = FindControl<RichEdit>("rchedt_edit");
  // Keeps digits only, also from pasted text: "138 00" becomes "13800". Setting the cleaned text
  // brings the handler back with nothing left to remove, and that second round clears the error
  // and sets the button.
  edit_->AttachTextChange([this](const EventArgs&) {
    std::string digits = edit_->GetText();
    std::erase_if(digits, [](char letter) { return letter < '0' || letter > '9'; });
    if (digits != edit_->GetText()) {
      edit_->SetText(digits);
      return true;  // which tells of the change again
    }
    ShowErrorText("");
    FindControl("btn_login")->SetEnabled(!digits.empty());
    return true;
  });
  edit_->AttachReturn([this](const EventArgs&) {
    // Return obeys the state of the button, so it cannot start a second login while SetBusy has
    // the button disabled and hidden.
    if (FindControl("btn_login")->IsActivatable()) OnLoginClicked();
    return true;
  });
  FindControl("btn_add_acount_first")->SetVisible(cache::GetAccountCount() == 0);
  ShowPhoneStep();
}

void TavikLoginWindow::Begin() {
  kind_ == kMobile ? edit_->SetFocus() : StartThirdLogin(kind_);
}

// waits_for_code_ must already be that of the new step, since the visible controls and the
// button's text follow from it. The button starts disabled because the field is emptied; typing a
// digit enables it.
void TavikLoginWindow::ShowStep(const char* title, const std::string& subtitle, const char* prompt, const char* icon) {
  FindControl<Label>("lab_title")->SetTextId(title);
  FindControl<Label>("lab_sub_title")->SetText(subtitle);
  FindControl("icon_edit")->SetBkImage(icon);
  FindControl("btn_resend_verify_code")->SetVisible(waits_for_code_);
  FindControl("btn_modify_phone_num")->SetVisible(waits_for_code_);
  const bool logs_in = old_mobile_.empty() && !qx::HasCloudLogin();  // also when that has expired
  FindControl("box_other_login_type")->SetVisible(!waits_for_code_ && logs_in && HasThirdLogin());
  FindControl<Button>("btn_login")->SetTextId(waits_for_code_ ? "STRID_LOGIN_LOGIN" : "STRID_TAVIK_GET_VERIFY_CODE");
  FindControl("btn_login")->SetEnabled(false);
  edit_->SetPromptTextId(prompt);
  edit_->SetText("");
  edit_->SetFocus();
  ShowErrorText("");
}

void TavikLoginWindow::ShowPhoneStep() {
  // A count left from the code step would otherwise go on behind this one.
  timer_.Stop();
  waits_for_code_ = false;
  // Logged in by another service but without a phone: the number is then bound to that account,
  // and the title says so. An old number goes before this, as it means a change.
  const bool binds_first = qx::HasCloudLogin() && !cache::GetAppCloudCache()->IsBound(kMobile);
  const char* const title = !old_mobile_.empty() ? "STRID_CLOUD_BIND_WINDOW_BTN_CHANGE_MOBILE"
                            : binds_first        ? "STRID_CLOUD_BIND_WINDOW_BTN_BIND_MOBILE"
                                                 : "STRID_TAVIK_LOGIN_QUORVANE";
  ShowStep(title, GetStringById("STRID_TAVIK_INTRODUCTION_TIPS"), "STRID_TAVIK_INPUT_PHONE_NUM",
           "../public/icon/phone.svg");
}

void TavikLoginWindow::ShowCodeStep() {
  waits_for_code_ = true;
  ShowStep("STRID_TAVIK_INPUT_SMS_CODE",
           FormatString(GetStringById("STRID_TAVIK_SMS_CODE_HAS_SEND_TO"), controller_.mobile()),
           "STRID_TAVIK_INPUT_SMS_CODE", "../public/icon/chat-square-dots.svg");
  StartTime();
}

void TavikLoginWindow::StartTime() {
  // One more than the wait, because the direct call of CountDown below takes one off at once. The
  // button thus starts with "(59)" instead of staying without a number for the first second, and
  // is free after 59 ticks.
  countdown_ = kWaitSeconds + 1;
  FindControl("btn_resend_verify_code")->SetMouseEnabled(false);
  timer_.StartRepeating(1000, [this] { CountDown(); });
  CountDown();
}

void TavikLoginWindow::CountDown() {
  auto* const resend = FindControl<Button>("btn_resend_verify_code");
  const bool waits = --countdown_ > 0;
  resend->SetStateTextColor(kStateNormal, waits ? "summary" : "sk_theme_text");
  resend->SetText(GetStringById("STRID_TAVIK_RESEND_SMS_CODE") +
                  (waits ? "(" + std::to_string(countdown_) + ")" : std::string()));
  if (waits) return;
  timer_.Stop();
  resend->SetMouseEnabled(true);
}

void TavikLoginWindow::OnClick(const std::string& name) {
  if (name == "btn_login") OnLoginClicked();
  // The count is tested here as well, so that a click cannot send a code before the wait is over,
  // whatever the button lets through.
  if (name == "btn_resend_verify_code" && countdown_ <= 0) SendCode(controller_.mobile());
  if (name == "btn_modify_phone_num") ShowPhoneStep();
  if (name == "btn_tavik_reback") ShowSecurityAuth(nullptr);
  if (name == "btn_wechat") StartThirdLogin(kWeixin);
  if (name == "btn_qq") StartThirdLogin(kQQ);
  if (name == "btn_weibo") StartThirdLogin(kWeibo);
  if (name == "btn_add_acount_first") Finish({.result = TavikLogin::kAddAccount});
}

// The steps of a login.

void TavikLoginWindow::OnLoginClicked() {
  const std::string text = edit_->GetText();
  if (waits_for_code_) {
    SetBusy(true);
    return controller_.VerifySMS(text, weak_.Bind([this](const shared::ErrorPtr& error) { DidLogIn(error); }));
  }
  // Both tests of the number come before SendCode, so a wrong or unchanged one costs no message
  // and leaves the phone step as it is.
  if (const std::string wrong = TavikLoginController::CheckMobileNumber(text); !wrong.empty()) {
    return ShowErrorText(wrong);
  }
  if (text == old_mobile_) return ShowErrorText("STRID_CLOUD_BIND_WINDOW_CAN_NOT_CHANGE_SAME_MOBILE");
  controller_.SetOldMobile(old_mobile_);
  SendCode(text);
}

void TavikLoginWindow::SendCode(const std::string& mobile) {
  // Read before ShowCodeStep sets the flag: true means that this is a resend from the code step,
  // false that the number was just entered.
  const bool again = waits_for_code_;
  controller_.SendSMS(mobile, weak_.Bind([=, this](const shared::ErrorPtr& error) {
    // Success needs no answer, as the code step already shows. A failure counts only while that
    // step is still open for the same number; after a return to the phone step or a change of
    // number it would disturb the new attempt.
    if (error && waits_for_code_ && controller_.mobile() == mobile) DidNotSendCode(error, again);
  }));
  // Must follow SendSMS, which stores the number that the subtitle shows.
  ShowCodeStep();
}

// None is on its way, so there is nothing to wait for. That of the last time may still be good.
void TavikLoginWindow::DidNotSendCode(const shared::ErrorPtr& error, bool again) {
  if (again) {
    LetCodeBeSent();
  } else {
    // Back to where the number was entered, with the number put in again since ShowStep empties
    // the field. The error is shown last, because a change of the text clears it.
    ShowPhoneStep();
    edit_->SetText(controller_.mobile());
  }
  ShowError(error);
}

void TavikLoginWindow::LetCodeBeSent() {
  // CountDown takes this to 0 at once, which stops the timer, removes the number from the button
  // and lets it be clicked.
  countdown_ = 1;
  CountDown();
}

void TavikLoginWindow::SetBusy(bool busy) {
  FindControl("main_page")->SetEnabled(!busy);
  // An empty field keeps the button disabled even when the work is over.
  FindControl("btn_login")->SetEnabled(!busy && edit_->GetTextLength() > 0);
  FindControl("btn_login")->SetVisible(!busy);
  FindControl("btnbox_logging")->SetVisible(busy);
  if (!busy) edit_->SetFocus();
}

void TavikLoginWindow::DidLogIn(const shared::ErrorPtr& error) {
  if (!error) return FetchRelatedAndFinish();
  SetBusy(false);
  // With a lost answer it is not known whether the cloud has accepted the code, so the user may
  // ask for a new one without waiting. Other errors leave the count running.
  if (!mail::IsAnswerLost(*error)) return ShowError(error);
  LetCodeBeSent();  // the other one may be spent
  ShowErrorText("STRID_CLOUD_LOGIN_ERR_NO_ANSWER");
}

void TavikLoginWindow::FetchRelatedAndFinish() {
  // An error here is ignored, since the login itself has succeeded; the caller then gets whatever
  // addresses came with the answer.
  qx::CloudService::GetRelateEmails(
      weak_.Bind([this](const shared::ErrorPtr&, const std::vector<std::string>& addresses) {
        Finish({.result = TavikLogin::kLoggedIn, .addresses = addresses});
      }));
}

// On the page of the cloud account, which shows that of the other service.
void TavikLoginWindow::StartThirdLogin(int kind) {
  ShowWindow(false);
  const auto done = [this, kind](const std::string& access_info, const TavikThirdLoginWindow::Reply& reply) {
    answer_page_ = reply;
    // Without access info there is no login to go on with. A window that began with the phone
    // shows again; one opened just for the other service has no step of its own to return to, so
    // it ends, with kAddAccount when the client has no mail account.
    if (access_info.empty()) {
      if (kind_ == kMobile) return ShowWindow();
      return cache::GetAccountCount() == 0 ? Finish({.result = TavikLogin::kAddAccount}) : Close(1);
    }
    controller_.ThirdLogin(kind, access_info,
                           weak_.Bind([this](const shared::ErrorPtr& error) { DidLogInOnPage(error); }));
  };
  ShowTavikThirdLoginWindow(GetHandle(), kind, weak_.Bind(done));
}

void TavikLoginWindow::DidLogInOnPage(const shared::ErrorPtr& error) {
  if (!error) return FetchRelatedAndFinish();
  // Undoes the busy state that the retry from ShowBindExistsBox sets, as its answer comes here
  // too.
  SetBusy(false);
  if (!answer_page_) return;  // the user has left it
  answer_page_(error);
  if (cloud::IsCloudError(error, kBoundElsewhere)) ShowBindExistsBox();
}

// What is said.

void TavikLoginWindow::ShowError(const shared::ErrorPtr& error) {
  // The codes below belong to the cloud's domain; the same number from elsewhere would mean
  // something else.
  if (error->domain != cloud::kCloudErrorDomain) return ShowErrorText(TavikLoginController::GetNetErrorTextId());
  if (error->code == kBoundElsewhere) return ShowBindExistsBox();
  if (error->code == kTooOld) return ShowNeedUpgradeMsgBox(GetHandle());
  ShowErrorText(FindErrorText(error->code));
  edit_->SetSelAll();
  edit_->SetFocus();
}

void TavikLoginWindow::ShowErrorText(const std::string& id) {
  auto* const label = FindControl<Label>("lab_error_tips");
  // Runs at each change of the text, so it leaves early when there is nothing to hide.
  if (id.empty() && !label->IsVisible()) return;
  if (!id.empty()) label->SetTextId(id);
  label->SetVisible(!id.empty());
  edit_->SetClass(id.empty() ? "right_field" : "wrong_field");
}

void TavikLoginWindow::ShowBindExistsBox() {
  // Indexed by the kind of the login, so the order must follow the values of
  // cache::CloudBinding::Kind.
  constexpr const char* kNames[] = {"", "STRID_CLOUD_BIND_WINDOW_MOBILE", "STRID_CLOUD_BIND_WINDOW_WEIXIN",
                                    "STRID_CLOUD_BIND_WINDOW_QQ", "STRID_CLOUD_BIND_WINDOW_WEIBO"};
  auto* const box = new MsgBox;
  box->SetIconType(MsgBox::kIconNone);
  box->SetTitleById("STRID_TIPS");
  box->SetSubject(
      FormatString(GetStringById("STRID_CLOUD_BIND_CLOUD_EXISTS_TIPS"), GetStringById(kNames[controller_.kind()])));
  box->SetButtonTexts("", "STRID_CLOUD_BIND_CONTINUE", "STRID_CLOUD_BIND_LATER");
  // During a login by another service this window is hidden, so the box belongs over the page of
  // that service when one is open.
  const auto* const page =
      WindowsManager::GetInstance()->FindWindow<TavikThirdLoginWindow>(TavikThirdLoginWindow::kName);
  box->ShowModal(page ? page->GetHandle() : GetHandle(), weak_.Bind([this](int result) {
    // Only kNo goes on, taking the login over by force, and its answer comes to the callback of
    // the refused attempt. Any other result ends the window with kClosed.
    if (result != MsgBox::kNo) return Finish({});
    SetBusy(true);
    controller_.RetryBind();
  }));
}

// The check whether a cloud account is his.

void TavikLoginWindow::ShowSecurityAuth(const xqp::cloud::BindStep* step) {
  const bool asked = step == nullptr;
  // The cloud can ask for the check in the middle of a login. The page must be usable again if
  // DidProve brings this window back.
  SetBusy(false);
  ShowWindow(false);
  const auto done = weak_.Bind([this, asked](int result, const std::string& text) { DidProve(result, text, asked); });
  const WindowId owner = platform::GetOwner(GetHandle());
  LetMailsBeRead(true);
  if (asked) return ShowTavikSecurityAuthWindow(owner, done);
  ShowTavikSecurityAuthWindowForVerify(owner, controller_.mobile(), *step, done);
}

// The mail that he is to open lies behind the windows that this one keeps from him.
void TavikLoginWindow::LetMailsBeRead(bool on) {
  if (on) {
    // Remembers just the owners that are disabled now, so that turning this off disables those and
    // no others. Of an enabled and a disabled owner, held_ gets the second alone. A repeated call
    // with true finds them enabled and adds none twice.
    for (WindowId id = platform::GetOwner(GetHandle()); id; id = platform::GetOwner(id)) {
      if (!platform::IsEnabled(id)) held_.push_back(id);
    }
  }
  for (const WindowId id : held_) platform::SetEnabled(id, on);
  if (!on) held_.clear();
}

void TavikLoginWindow::DidProve(int result, const std::string& text, bool asked) {
  // The check stays open while the mail is read, so this callback can come again and the owners
  // must stay enabled until then.
  if (result == SecurityAuthView::kReadsMail) return OnShowAuthMail(text);
  LetMailsBeRead(false);
  // When the cloud demanded the check, closing it leaves no login to continue, and the window
  // closes too. A check that the user opened himself leads back to this window.
  if (result == SecurityAuthView::kClosed && !asked) return Close(1);
  ShowWindow();
  // Here the text is put in the field as the phone number; for kRebuilt below it is the account
  // that the controller stores.
  if (result == SecurityAuthView::kVerified) {
    ShowPhoneStep();
    edit_->SetText(text);
  }
  if (result != SecurityAuthView::kRebuilt) return;
  SetBusy(true);
  controller_.DidRebuild(text);
}

void TavikLoginWindow::OnShowAuthMail(const std::string& address) {
  // Three cases: the address is in the client, and its inbox opens; there are other accounts, and
  // the login for this address opens while the check goes on; there is none, and both windows end
  // so that the caller can add this account.
  if (const cache::AccountInfoPtr account = cache::FindAccountByEmail(address)) return ShowInbox(account->meta.id);
  if (cache::GetAccountCount() > 0) return ShowLoginWindowForAddress(GetMainWindowHWND(), {}, address);
  LetMailsBeRead(false);
  if (auto* const check =
          WindowsManager::GetInstance()->FindWindow<TavikSecurityAuthWindow>(TavikSecurityAuthWindow::kName)) {
    check->Close(1);
  }
  Finish({.result = TavikLogin::kAddThisAccount, .address = address});
}

void TavikLoginWindow::Finish(TavikLogin login) {
  // Emptied first, so that OnFinalMessage, which follows from Close, does not report kClosed as
  // well. The task holds copies and not this window, which may be gone when it runs.
  if (const TavikLogin::Callback done = std::exchange(done_, nullptr)) {
    shared::PostTaskToMain([done, login = std::move(login)] { done(login); });
  }
  if (answer_page_) answer_page_(nullptr);
  Close(1);
}

void TavikLoginWindow::OnFinalMessage() {
  // Still set only if the window went without Finish, as by the Close in DidProve. The default
  // result then says kClosed.
  if (const TavikLogin::Callback done = std::exchange(done_, nullptr)) {
    shared::PostTaskToMain([done] { done({}); });
  }
  DialogWindow::OnFinalMessage();
}

bool HasCloudAccountService() {
  return xqp::HasChannelServices();
}

void ShowTavikLoginWindow(WindowId owner, int kind, const std::string& old_mobile, TavikLogin::Callback done) {
  if (DialogWindow::ActivateOpen(TavikLoginWindow::kName)) return;
  auto* const window = new TavikLoginWindow(kind, old_mobile, std::move(done));
  if (!window->CreateOver(owner)) return;
  window->CenterWindow();
  owner ? window->ShowAsModal() : window->ShowWindow();
  // Comes after the window is shown: for another kind than the phone it hides the window again,
  // which showing it later would undo.
  window->Begin();
}

}  // namespace ui
