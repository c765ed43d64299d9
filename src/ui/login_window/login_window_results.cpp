/*
 * Runs a login from the button to its result and tells the user what went wrong. DoLogin checks
 * the input and picks the way: the QQ pages, a provider's page, or the controller with a password
 * or typed servers. DidLogin may first have to ask for an SMS check or another host, and otherwise
 * ends in Finish, ShowFailure or a new try on the web. busy_ is set meanwhile, so a second login
 * cannot start. ShowFailure writes the error before ShowHelp adds a link to it, and OnLink acts on
 * the link's data.
 */
#include "engine/usage/perf_stat.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/win.h"
#include "ui/base/main_window_base.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/auto_completion_window.h"
#include "ui/login_window/login_host_box.h"
#include "ui/login_window/login_window.h"
#include "ui/login_window/server_page.h"
#include "ui/mail_write_window/compose.h"
#include "ui/remind/feedback_remind_window.h"

namespace ui {
namespace {

// Link data that is not a page: ShowHelp puts these words behind its links, and OnLink compares
// them before it opens anything else as a URL.
constexpr char kServersLink[] = "OpenSeverConfigPage", kFeedbackLink[] = "FeedBack";
constexpr char kFirstLine[] = "reminder_edit1", kSecondLine[] = "reminder_edit2";

void ShowInbox(int64_t account) {
  MainWindowBase* const window = GetMainWindow();
  MailTabPage* const page = window ? window->GetMailPage() : nullptr;
  if (page) page->SelectMailbox(account, cache::GetMailboxByType(account, entity::kInbox).Id, 0);
}

}  // namespace

// The login.

void LoginWindow::DoLogin() {
  if (busy_) return;
  const std::string address = GetAddress(), password = password_edit_->GetText();
  if (!IsServerPageOpen()) {
    if (address.empty()) return account_edit_->SetFocus();
    // A password may be missing where a provider's page or the QQ pages will supply the
    // credential.
    if (password.empty() && !provider_ && !by_qq_pages_) return password_edit_->SetFocus();
  }
  if (shared::GetMailDomain(address).empty()) {
    ShowServerPage(false);
    ShowError(GetStringById("STRID_LOGIN_ERROR_EMAIL"));
    account_edit_->SetFocus();
    if (completion_) completion_->Hide();  // it would cover the error
    return;
  }
  // What is there already is not added again; but its password may be a new one.
  int64_t relogin = relogin_;
  // A known account with Authentication set ends the login at once, with its inbox shown.
  // Otherwise its id goes into relogin, so that the request is for this account and not for a
  // second one with the same address.
  if (const cache::AccountInfoPtr known = relogin ? nullptr : cache::FindAccountByEmail(address)) {
    if (known->config.Authentication) {
      ShowInbox(known->meta.id);
      return Finish(known->meta.email);
    }
    relogin = known->meta.id;
  }
  // Kept in a member because the web and QQ ways build their requests later, in DidWebLogin and
  // DidQQLogin.
  relogin_account_ = relogin;
  if (by_qq_pages_ && !IsServerPageOpen()) return OpenQQLogin();
  if (provider_ && !IsServerPageOpen()) return OpenWebLogin();
  LoginController::Request request{
      .address = address, .password = password, .relogin = relogin, .restored = restored_, .replaced = replaced_};
  if (IsServerPageOpen()) {
    std::optional<std::vector<qx::DetectInfo>> servers = server_page_->Read(address, password);
    // Without servers from the page there is no request; the window is not busy yet, so there is
    // nothing to undo.
    if (!servers) return;
    request.servers = std::move(*servers);
  }
  if (by_qq_code_ && !relogin_) qx::Statistics::IncreaseCount("op_qq_login_old_login");
  HideMessages();
  SetBusy(true);
  login_start_ = platform::TicksMs();
  controller_.Login(std::move(request), [this](const LoginController::Result& result) { DidLogin(result); });
}

void LoginWindow::SetBusy(bool busy) {
  busy_ = busy;
  FindControl("btn_login")->SetVisible(!busy);
  FindControl("btnbox_logging")->SetVisible(busy);
  FindControl("btn_stop_login")->SetVisible(busy);
  FindControl("box_login_edits")->SetEnabled(!busy);
  // The box has just been enabled as a whole, but the address must stay fixed where the account is
  // given.
  if (!busy && (relogin_ || only_restores_)) account_edit_->SetEnabled(false);
  if (server_page_) server_page_->SetBusy(busy);
}

void LoginWindow::StopLogin() {
  // If the controller has nothing to cancel, the controls stay as they are.
  if (!controller_.Cancel()) return;
  sms_check_.Cancel();
  SetBusy(false);
  IsServerPageOpen() ? server_page_->FocusFirstField() : FocusField();
}

void LoginWindow::DidLogin(const LoginController::Result& result) {
  // This question and the one for another host leave the window busy: the login is only paused,
  // and its next result comes here again.
  if (result.failure.help == LoginFailure::kSms) {
    return sms_check_.Start(this, GetAddress(), result.failure.cookies,
                            std::bind_front(&LoginWindow::DidCheckSms, this));
  }
  if (result.failure.help == LoginFailure::kOtherHost) return AskForHost(result.failure.host);
  SetBusy(false);
  EndWebLogin(!result.account);
  // SetProvider makes DoLogin take the web way this time. SetBusy(false) must have run before, or
  // DoLogin would return at its first line.
  if (result.failure.help == LoginFailure::kWebLogin) {
    SetProvider(result.provider);
    return DoLogin();
  }
  qx::PerfStat::GetInstance()->RecordSetupAccount(GetAddress(), !result.account);
  if (result.account && by_qq_code_) {
    qx::Statistics::IncreaseCount("op_qq_login_old_login_success");
    qx::Statistics::IncreaseCount(saw_qq_guide_ ? "op_qq_login_old_login_success_other"
                                                : "op_qq_login_old_login_success_direct");
  }
  if (result.account) {
    const cache::AccountMetaPtr account = cache::GetAccountMeta(result.account);
    if (account) qx::PerfStat::GetInstance()->RecordVerifyAccountTime(account->email, account->type, login_start_);
    return Finish(account ? account->email : GetAddress());
  }
  // The servers go to the page before ShowFailure, which may be what opens it.
  if (result.servers && !IsServerPageOpen()) {
    GetServerPage()->Suggest(GetAddress(), password_edit_->GetText(), &*result.servers);
  }
  ShowFailure(result.failure);
}

// Runs while the window is still busy from the login that asked for the check. A passed check
// continues that login in the controller; anything else ends it, and only a missing phone gets a
// message.
void LoginWindow::DidCheckSms(int result) {
  if (result == SMSVerifyWindow::kVerified || result == SMSVerifyWindow::kSentByUser) {
    return controller_.LoginAfterSms(result == SMSVerifyWindow::kVerified,
                                     [this](const LoginController::Result& login) { DidLogin(login); });
  }
  SetBusy(false);
  if (result == SmsCheck::kNoPhone) ShowFailure({.text_id = "STRID_LOGIN_ERROR_GET_SMS_PHONE_FAILED"});
}

void LoginWindow::AskForHost(const std::string& host) {
  const auto did_login = [this](const LoginController::Result& result) { DidLogin(result); };
  // The callback has its own copy of host, since the reference belongs to a result that may be
  // gone when the user answers.
  AskForLoginHostModal(GetHandle(), GetAddress(), host, qx::LoginPurpose::kMails,
                       ToWeakCallback([this, host, did_login](bool may_have_login) {
                         controller_.LoginAtHost(host, may_have_login, did_login);
                       }));
}

void LoginWindow::Finish(const std::string& address) {
  const WeakFlag alive = GetWeakFlag();
  // Emptying done_ first means that it is called at most once. The callback may destroy this
  // window, so nothing here is touched afterwards unless the flag is still valid.
  if (const LoginCallback done = std::exchange(done_, nullptr)) done(true, address);
  if (!alive.expired()) Close(1);
}

// What is said.

void LoginWindow::ShowFailure(const LoginFailure& failure) {
  const bool no_servers_known = failure.help == LoginFailure::kServers && !failure.server_type;
  // That the user may set. A removed account keeps its own, unless they cannot be read any more.
  const bool has_servers = !relogin_ && !provider_ && (!restored_ || no_servers_known);
  // A removed account, say 7 in restored_, whose failure names a server_type gets no servers page
  // and, for kServers, no link to it either. Without a server_type the page opens for it too.
  if (no_servers_known && has_servers) ShowServerPage(true);
  if (failure.help == LoginFailure::kProxy) {  // also behind the servers; a locked client keeps its settings
    FindControl("btn_proxy")->SetVisible(!WindowsManager::GetInstance()->IsLocked());
  }
  // An open servers page shows the failure itself, so the error box and the focus below are left
  // alone.
  if (IsServerPageOpen()) return server_page_->ShowError(failure);
  other_has_logged_in_ = !failure.text.empty();
  ShowError(failure.text.empty() ? GetStringById(failure.text_id) : failure.text);
  if (failure.help != LoginFailure::kServers || has_servers) ShowHelp(failure);
  // With a provider the password field is hidden, so the focus goes to the button.
  if (provider_) return FindControl("btn_login")->SetFocus();
  const bool needs_code = failure.help == LoginFailure::kAppPassword;
  if (needs_code && shared::IsQQMailDomain(shared::GetMailDomain(GetAddress()))) ShowQQGuide();
  RichEdit* const field = failure.help == LoginFailure::kAddress ? account_edit_ : password_edit_;
  field->SetFocus();
  field->SetSelAll();
}

// Below the error, or in its place. What no page or address is known for is not offered.
void LoginWindow::ShowHelp(const LoginFailure& failure) {
  switch (failure.help) {
    case LoginFailure::kServers:
      return ShowErrorLink(kSecondLine, "STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED2",
                           "STRID_LOGIN_SERVER_CONFIG_VERIFY_FAILED3", kServersLink);
    case LoginFailure::kWebMail:
    case LoginFailure::kAppPassword: {
      const bool app_password = failure.help == LoginFailure::kAppPassword;
      return ShowErrorLink(kSecondLine, "STRID_LOGIN_ERROR_TPIS2", "STRID_LOGIN_ERROR_TPIS3", failure.page,
                           app_password ? "STRID_LOGIN_GET_AUTH_CODE" : "STRID_LOGIN_ERROR_TPIS4");
    }
    case LoginFailure::kNetwork:
      FindControl<RichEdit>(kSecondLine)->SetText(GetStringById("STRID_LOGIN_ERROR_IP_REJECT2"));
      return FindControl(kSecondLine)->SetVisible(true);
    case LoginFailure::kUnlock:
      return ShowErrorLink(kFirstLine, "STRID_LOGIN_ERROR_AUTHE_LOCKED1", "STRID_LOGIN_ERROR_AUTHE_LOCKED2",
                           failure.page);
    case LoginFailure::kFeedback:
      if (IsShownWhenLocked()) return;  // the windows for it are held back
      return ShowErrorLink(kFirstLine, "STRID_LOGIN_ERROR_UNKOWN1", "STRID_LOGIN_ERROR_UNKOWN2",
                           CanWriteFeedback() ? kFeedbackLink : "");
    default:
      return;
  }
}

void LoginWindow::ShowError(const std::string& text) {
  FindControl("tips_box")->SetVisible(false);
  FindControl("error_box")->SetVisible(true);
  FindControl(kSecondLine)->SetVisible(false);
  FindControl<RichEdit>(kFirstLine)->SetText(text);
}

// Writes a text, a link and, if given, a tail into one line. On kFirstLine this replaces the error
// from ShowError, while kSecondLine, which ShowError has hidden, appears below it. Empty data
// leaves the line untouched, so the error stays alone.
void LoginWindow::ShowErrorLink(const char* line_name, const char* before_id, const char* link_id,
                                const std::string& data, const char* after_id) {
  if (data.empty()) return;
  auto* const line = FindControl<RichEdit>(line_name);
  line->SetText(GetStringById(before_id));
  line->SetSel(-1, -1);
  line->AppendLinkText(GetStringById(link_id), "sk_theme_text", data);
  if (after_id) line->AppendText(GetStringById(after_id), false);
  line->SetVisible(true);
}

void LoginWindow::ShowTips(const std::string& first, const std::string& second) {
  FindControl("error_box")->SetVisible(false);
  FindControl("tips_box")->SetVisible(true);
  FindControl<RichEdit>("tips_edit1")->SetText(first);
  FindControl<RichEdit>("tips_edit2")->SetText(second);
  FindControl("tips_edit2")->SetVisible(!second.empty());
}

void LoginWindow::HideMessages() {
  FindControl("error_box")->SetVisible(false);
  FindControl("tips_box")->SetVisible(false);
}

bool LoginWindow::OnLink(const EventArgs& args) {
  std::string data;
  if (!static_cast<RichEdit*>(args.sender)->GetLinkAtPoint(GetMousePos(), &data)) return true;
  if (data == kServersLink) {
    ShowServerPage(true);
  } else if (data == kFeedbackLink) {
    if (!GetMainWindow() || !WriteFeedback()) ShowFeedbackRemindWindow(GetHandle());
  } else {
    shared::win::SafeOpenUrlOnWokerPool(data);
  }
  return true;
}

}  // namespace ui
