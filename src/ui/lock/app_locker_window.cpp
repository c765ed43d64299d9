/*
 * Runs the dialog of the lock code: it takes digits, has the locker check or store the code, and
 * falls back on proving an account. purpose_ stays what the window was opened for, while mode_
 * changes as SwitchMode moves between asking for a code and verifying an account. Typed text
 * passes from OnText through OnDigit to OnCode, which acts by mode once four digits are in. An
 * account check runs from VerifyAccount to OnAccountVerified, which removes the lock on success.
 * The locker counts the failed trials, so several of these windows share them.
 */
#include "ui/lock/app_locker_window.h"

#include <algorithm>

#include "engine/lock/app_locker.h"
#include "entity/account_traits.h"
#include "platform/base/log.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/login_window/server_form.h"
#include "ui/msgbox/msg_box.h"
#include "ui/toast/toast_window.h"
#include "ui/tray/tray_icon.h"
#include "ui/utils/mail_window_util.h"

namespace ui {
namespace {

constexpr size_t kCodeLength = 4;
constexpr int kMaxTrials = 5;

qx::AppLocker* GetLocker() {
  return qx::AppLocker::GetInstance();
}

void ShowLockToast(const char* text_id) {
  if (const WindowId window = GetMainWindowHWND()) ShowToast(window, ToastWindow::kIconOk, text_id);
}

// Above the main window, which comes with the unlocking.
void OfferNewCode() {
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_GUIDE_REOPEN_LOCK");
  box->SetButtonTexts("STRID_BUTTON_ENABLE_LOCK", "", "STRID_CANCEL");
  box->ShowModal(GetMainWindowHWND(), [](int result) {
    if (result == MsgBox::kYes) ShowAppLockerWindow(0, AppLockerWindow::kSetCode);
  });
}

}  // namespace

std::string AppLockerWindow::GetName(Mode purpose) {
  // The number keeps windows of different purposes apart, since ShowAppLockerWindow looks for an
  // open one by this name.
  return "AppLockerWindow" + std::to_string(purpose);
}

AppLockerWindow::AppLockerWindow(Mode purpose)
    : DialogWindow(GetName(purpose), "app_locker", "app_locker_window.xml"), purpose_(purpose), mode_(purpose) {}

void AppLockerWindow::InitWindow() {
  constexpr int64_t kFrontMs = 500;  // the desktop may still be busy with what asked for the code
  auto* const password = FindControl<RichEdit>("password_edit");
  SetPasswordStyle(password);
  // Editing the password takes away the message about the last failure, and only then is the
  // window fitted anew.
  password->AttachTextChange([this](const EventArgs&) {
    if (!FindControl("error_box")->IsVisible()) return true;
    FindControl("error_box")->SetVisible(false);
    FitToContent();
    return true;
  });
  Begin();
  // The callback is weak because the window may be closed within the half second, and one that is
  // hidden by then is not activated.
  shared::PostDelayedTask(shared::QX_MAIN, ToWeakCallback([this] {
                            if (platform::IsVisible(GetHandle())) ActivateWindow();
                          }),
                          kFrontMs);
}

void AppLockerWindow::Begin() {
  // When the trials are used up, or the code cannot be checked here, only an account is left as
  // proof. Opening for kSetCode is not diverted.
  const bool needs_account = GetLocker()->GetFailedTrials() >= kMaxTrials || !GetLocker()->CanCheckCode();
  SwitchMode(purpose_ != kSetCode && needs_account ? kVerifyAccount : purpose_);
}

void AppLockerWindow::SwitchMode(Mode mode) {
  constexpr const char* kTitles[] = {"STRID_TITLE_SET_LOCK", "STRID_TITLE_UNLOCK", "STRID_TITLE_VERIFY",
                                     "STRID_TITLE_HINT", "STRID_TITLE_HINT"};  // by mode
  // Modes count from 1 and the titles from 0, so kUnlock, which is 2, takes the second. A new mode
  // needs an entry in the table.
  const char* const title = kTitles[mode - 1];
  mode_ = mode;
  SetTextId(title);
  FindControl<Label>("title")->SetTextId(title);
  FindControl("title")->SetVisible(mode != kUnlock);
  FindControl("illustration_pic")->SetVisible(mode == kUnlock);
  FindControl("area_password")->SetVisible(IsAskingForCode());
  FindControl("forget")->SetVisible(mode != kSetCode);
  for (const char* name : {"area_email_verify", "btn_yes", "btn_cancel"}) {
    FindControl(name)->SetVisible(!IsAskingForCode());
  }
  // ShowAccount gives the focus to a control in the area made visible above. The size is fitted
  // last, when it is settled what shows.
  IsAskingForCode() ? AskForCode(GetGuideText()) : ShowAccount();
  FitToContent();
}

bool AppLockerWindow::OnKey(const platform::KeyEvent& event) {
  // The digits are kept in entered_ and not in an edit control, so deleting is done here. Repeats
  // count, and a held key clears them one by one.
  if (event.down && IsAskingForCode() && (event.key == platform::kKeyBackspace || event.key == platform::kKeyDelete)) {
    if (!entered_.empty()) entered_.pop_back();
    ShowDigits();
    return true;
  }
  // Repeats are left out, so a held return key does not send the password off again.
  if (event.down && !event.repeated && event.key == platform::kKeyReturn && FindControl("password_edit")->IsFocused()) {
    VerifyAccount();
    return true;
  }
  return DialogWindow::OnKey(event);
}

bool AppLockerWindow::OnText(const platform::TextEvent& event) {
  if (!IsAskingForCode()) return DialogWindow::OnText(event);
  for (const char character : event.text) {
    // Where char is signed, bytes above 127 would be negative and pass unnoticed without the cast.
    // With it they reach OnDigit, which warns, while spaces and control characters are skipped.
    if (static_cast<unsigned char>(character) > ' ') OnDigit(character);
  }
  return true;
}

void AppLockerWindow::OnClick(const std::string& name) {
  if (name == "btn_close" || name == "btn_cancel") Close(1);
  if (name == "btn_yes") VerifyAccount();
  if (name == "forget") SwitchMode(kVerifyAccount);
}

// Without a tray this window is the only way back into a locked client. Whoever opens it next finds it as new.
bool AppLockerWindow::OnCloseRequest() {
  // False lets the window close. True keeps it, reset to its beginning and minimized.
  if (purpose_ != kUnlock || !GetLocker()->IsLocked() || GetTrayIcon()->IsVisible()) return false;
  verifier_ = nullptr;
  // VerifyAccount disables the button until an answer comes, and the verifier that would bring it
  // has just been dropped.
  FindControl("btn_yes")->SetEnabled(true);
  FindControl<RichEdit>("password_edit")->SetText("");
  Begin();
  ShowWindow(true, platform::Show::kMinimized);
  return true;
}

// The code.

std::string AppLockerWindow::GetGuideText() const {
  if (mode_ == kSetCode) {
    return GetStringById(changing_ ? "STRID_GUIDE_INPUT_NEW_PASS" : "STRID_GUIDE_SET_PASSWORD");
  }
  if (mode_ == kChangeCode) return GetStringById("STRID_GUIDE_INPUT_OLD_PASS");
  // The number of trials left is told from the second failure on: after 2 of 5 it is 3.
  const int failures = GetLocker()->GetFailedTrials();
  return failures > 1 ? FormatString(GetStringById("STRID_GUIDE_TRIALS_WARN_INIT"), kMaxTrials - failures)
                      : GetStringById("STRID_GUIDE_INPUT_PASSWORD");
}

void AppLockerWindow::AskForCode(const std::string& text) {
  auto* const label = FindControl<Label>("text");
  label->SetText(text);
  label->SetVisible(true);
  // Emptied before ShowDigits, which takes the state of the boxes from its length.
  entered_.clear();
  ShowDigits();
}

void AppLockerWindow::ShowDigits() {
  FindControl("input_warning")->SetVisible(false);
  for (size_t i = 0; i < kCodeLength; ++i) {
    // With two digits entered, boxes 0 and 1 are pushed, box 2 is hot as the next to fill, and box
    // 3 is normal.
    FindControl("password" + std::to_string(i))
        ->SetState(i < entered_.size()    ? kStatePushed
                   : i == entered_.size() ? kStateHot
                                          : kStateNormal);
  }
}

void AppLockerWindow::OnDigit(char digit) {
  if (digit < '0' || digit > '9') return FindControl("input_warning")->SetVisible(true);
  entered_ += digit;
  ShowDigits();
  // entered_ is emptied before the code is handled, so whatever mode follows starts without
  // digits.
  if (entered_.size() == kCodeLength) OnCode(std::exchange(entered_, {}));
}

void AppLockerWindow::OnCode(const std::string& code) {
  if (mode_ == kSetCode) return OnNewCode(code);
  // They may have been typed into another of these windows.
  if (GetLocker()->GetFailedTrials() >= kMaxTrials) return SwitchMode(kVerifyAccount);
  if (mode_ == kChangeCode) {
    if (!GetLocker()->VerifyCode(code, nullptr)) return OnWrongCode();
    // Set before SwitchMode, which takes its guide text by this flag, and read again in OnNewCode.
    changing_ = true;
    return SwitchMode(kSetCode);
  }
  const bool unlocks = mode_ == kUnlock;
  if (!(unlocks ? GetLocker()->Unlock(code, nullptr) : GetLocker()->DisableLock(code, nullptr))) return OnWrongCode();
  LOG(INFO) << (unlocks ? "AppLocker: Unlock success!" : "AppLocker: Delete lock success!");
  if (!unlocks) ShowLockToast("STRID_TOAST_APP_LOCK_CLOSE");
  // OnCloseRequest holds an unlocking window back while the client is locked and has no tray icon,
  // so this comes after the unlocking.
  Close(1);
}

void AppLockerWindow::OnNewCode(const std::string& code) {
  if (first_entry_.empty()) {
    first_entry_ = code;
    return AskForCode(GetStringById("STRID_GUIDE_REINPUT"));
  }
  // The first entry is taken out whatever the result, so after 1234 and 1235 both have to be typed
  // again. The same holds when the locker refuses the code below.
  if (std::exchange(first_entry_, {}) != code) return AskForCode(GetStringById("STRID_GUIDE_NOT_MATCH"));
  // The lock may have been removed since the old code was typed; a new one has to be told to everybody.
  const bool changes = changing_ && GetLocker()->IsEnabled();
  if (!(changes ? GetLocker()->ChangeCode(code) : GetLocker()->EnableLock(code))) {
    LOG(ERROR) << "AppLocker: The code was refused";
    return AskForCode(GetStringById("STRID_GUIDE_SET_FAILED"));
  }
  LOG(INFO) << (changes ? "AppLocker: Change success!" : "AppLocker: Set success!");
  ShowLockToast("STRID_TOAST_APP_LOCK_OPEN");
  Close(1);
}

void AppLockerWindow::OnWrongCode() {
  const int failures = GetLocker()->GetFailedTrials();
  if (failures >= kMaxTrials) {
    LOG(INFO) << "AppLocker: Verify trials exceed.";
    return SwitchMode(kVerifyAccount);
  }
  AskForCode(failures > 1 ? FormatString(GetStringById("STRID_GUIDE_TRIALS_WARN"), kMaxTrials - failures)
                          : GetStringById("STRID_GUIDE_VERIFY_FAIL"));
}

// The account.

AppLockerWindow::VerifyKind AppLockerWindow::GetVerifyKind(const entity::AccountInfo& account) {
  // The order of these checks decides what an account counts as; which account is preferred
  // follows from the order of the enumerators in SelectVerifyAccount.
  if (entity::TraitsOf(account.meta.type).shares_login) return kWebmail;
  if (account.config.Enterprise) return kEnterprise;
  if (SignsInWithOAuth(account.config)) return kRelogin;
  return shared::IsQQMailDomain(shared::GetMailDomain(account.meta.email)) ? kAuthCode : kPassword;
}

void AppLockerWindow::SelectVerifyAccount() {
  account_ = nullptr;
  const auto ids = cache::GetAccountIds();
  // Once every account has been silent, all of them get another turn; a single account is
  // therefore chosen again.
  if (std::ranges::all_of(ids, [this](int64_t id) { return silent_.contains(id); })) silent_.clear();
  for (const int64_t id : ids) {
    const cache::AccountInfoPtr account = silent_.contains(id) ? nullptr : cache::GetAccount(id);
    // The lowest kind wins, and among equals the first account stays: of kPassword, kEnterprise
    // and kEnterprise the second is taken. verify_kind_ is compared only once account_ is set, as
    // before that it is left over from an earlier choice.
    if (!account || (account_ && GetVerifyKind(*account) >= verify_kind_)) continue;
    account_ = account;
    verify_kind_ = GetVerifyKind(*account);
  }
}

void AppLockerWindow::ShowAccount() {
  SelectVerifyAccount();
  if (!account_) {
    LOG(ERROR) << "AppLocker: No account available for verifying";
    return Close(1);
  }
  const bool by_password = verify_kind_ != kRelogin;
  const bool is_from_here = GetLocker()->CanCheckCode();
  FindControl<Label>("text")->SetTextId(is_from_here ? "STRID_GUIDE_EXCEED_TRIAL" : "STRID_GUIDE_CODE_OF_OTHER");
  // Who came here by choice, with trials left and a code that can be checked, needs no
  // explanation.
  FindControl("text")->SetVisible(!is_from_here || GetLocker()->GetFailedTrials() >= kMaxTrials);
  FindControl<Label>("account_label")->SetText(account_->meta.email);
  FindControl("box_password_edit")->SetVisible(by_password);
  FindControl("tip_auth_key")->SetVisible(verify_kind_ == kAuthCode);
  FindControl<Button>("btn_yes")->SetTextId(by_password ? "STRID_OK" : "STRID_BUTTON_VERIFY_GMAIL");
  FindControl(by_password ? "password_edit" : "btn_yes")->SetFocus();
}

void AppLockerWindow::VerifyAccount() {
  // The disabled button also marks a check under way: the return key leads here too and must not
  // start a second one.
  if (!account_ || !FindControl("btn_yes")->IsEnabled()) return;
  LOG(INFO) << "Applocker: About to verify " << entity::LogAccountKey(account_->meta.key());
  if (verify_kind_ == kRelogin) {
    // The login has a window of its own. This one stays hidden until OnAccountVerified shows it
    // again after a failure or closes it.
    ShowWindow(false);
    return ShowReloginWindow(ToWeakCallback([this](bool succeeded, const std::string&) {
                               OnAccountVerified(succeeded, qx::AccountVerifier::kOtherFailure);
                             }),
                             account_->meta.email, IsShownWhenLocked());
  }
  const std::string password = FindControl<RichEdit>("password_edit")->GetText();
  // Returns before the button is disabled, since without a check nothing would enable it again.
  if (password.empty()) return;
  FindControl("btn_yes")->SetEnabled(false);
  verifier_ = std::make_unique<qx::AccountVerifier>(*account_, password);
  verifier_->Verify(ToWeakCallback([this](bool verified, int result) { OnAccountVerified(verified, result); }));
}

void AppLockerWindow::OnAccountVerified(bool verified, int result) {
  constexpr const char* kReasons[] = {"", "STRID_LOGIN_ERROR_UNKOWN_EX", "STRID_TIP_ERROR_AUTH",
                                      "STRID_LOGIN_ERROR_NET_LINK", "STRID_LOGIN_ERROR_DEFAULT"};  // by result
  FindControl("btn_yes")->SetEnabled(true);
  if (verified) {
    LOG(INFO) << "Applocker: Verify email password success.";
    // The lock goes first, because OnCloseRequest may keep an unlocking window open as long as the
    // client is locked.
    GetLocker()->RemoveLock();
    OfferNewCode();
    return Close(1);
  }
  // Noted before AskForOtherAccount, which may select an account of another kind.
  const bool by_login = verify_kind_ == kRelogin;
  FindControl<Label>("login_tips")->SetTextId(by_login ? "STRID_LOGIN_ERROR_UNKOWN" : kReasons[result]);
  // A wrong password is an answer, so the account stays; after other failures another one gets its
  // turn. The call follows the setting of the text because it may replace it.
  if (!by_login && result != qx::AccountVerifier::kWrongPassword) AskForOtherAccount();
  FindControl("error_box")->SetVisible(true);
  FindControl("tip_auth_key")->SetVisible(false);
  FitToContent();
  if (!by_login) return FindControl("password_edit")->SetFocus();
  FindControl<Button>("btn_yes")->SetTextId("STRID_BUTTON_REVERIFY_GMAIL");
  ShowWindow();
}

// A provider may have closed for good, and the code may have been set on another computer.
void AppLockerWindow::AskForOtherAccount() {
  // Held here because ShowAccount replaces account_.
  const cache::AccountInfoPtr silent = account_;
  silent_.insert(silent->meta.id);
  ShowAccount();
  // With no other account to turn to, the same one comes back, and its password and the reason of
  // the failure stay. Otherwise the field is cleared, as its password belonged to the account
  // before.
  if (!account_ || account_->meta.id == silent->meta.id) return;
  FindControl<RichEdit>("password_edit")->SetText("");
  FindControl<Label>("login_tips")
      ->SetText(FormatString(GetStringById("STRID_GUIDE_OTHER_ACCOUNT"), silent->meta.email));
}

// It is hidden while the account logs in in a window of its own, which may lie behind others.
void AppLockerWindow::ComeForward() {
  if (platform::IsVisible(GetHandle())) return ActivateWindow();
  // The login window is found by the address of the account. If there is none, this window is
  // shown again itself.
  auto* const login = account_ ? WindowsManager::GetInstance()->FindWindow<LoginWindow>(account_->meta.email) : nullptr;
  login ? login->ActivateWindow() : ShowWindow();
}

void ShowAppLockerWindow(WindowId owner, AppLockerWindow::Mode mode) {
  auto* const open = WindowsManager::GetInstance()->FindWindow<AppLockerWindow>(AppLockerWindow::GetName(mode));
  // A second request for the same purpose brings the open window forward, with what has been
  // entered so far.
  if (open) return open->ComeForward();
  auto* const window = new AppLockerWindow(mode);
  if (!window->CreateOver(owner)) return;
  if (owner) return window->ShowAsModal();
  window->CenterWindow();
  window->ShowWindow();
}

}  // namespace ui
