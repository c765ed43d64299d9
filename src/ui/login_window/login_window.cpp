#include "ui/login_window/login_window.h"

#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "platform/base/ascii.h"
#include "platform/window/screen.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/address_text.h"
#include "shared/mail_address_auto_completion.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "shared/typed_address.h"
#include "ui/base/main_window_base.h"
#include "ui/base/quit.h"
#include "ui/base/service_page.h"
#include "ui/base/window_util.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/login_window/auto_completion_window.h"
#include "ui/login_window/entrance_window.h"
#include "ui/login_window/picture_side.h"
#include "ui/login_window/proxy_page.h"
#include "ui/login_window/reback_pass_window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/login_window/server_page.h"
#include "ui/maintenance/relocation_box.h"
#include "ui/utils/mail_window_util.h"
#include "ui/web_login/oauth_window.h"

namespace ui {
namespace {

constexpr int kPlainFont = 6, kDotsFont = 5;

bool NeedsAppPassword(const std::string& domain) {
  return platform::EqualsIgnoringCase(domain, "icloud.com") || platform::EqualsIgnoringCase(domain, "yahoo.com") ||
         shared::IsGmailDomain(domain);
}

}  // namespace

LoginWindow::LoginWindow(LoginCallback done) : done_(std::move(done)) {
  SetWindowId(kName);
  GetTrayIcon()->AddObserver(this);
}

LoginWindow::~LoginWindow() {
  EndWebLogin(false);
  if (qq_login_) qq_login_->Close();
  GetTrayIcon()->RemoveObserver(this);
}

void LoginWindow::AddCallback(LoginCallback done) {
  if (!done) return;
  done_ = [first = std::move(done_), second = std::move(done)](bool success, const std::string& address) {
    if (first) first(success, address);
    second(success, address);
  };
}

void LoginWindow::InitWindow() {
  SetTextId("STRID_LOGIN_ADD_ACCOUNT");
  account_edit_ = FindControl<RichEdit>("account_edit");
  password_edit_ = FindControl<RichEdit>("password_edit");
  account_edit_->SetNoSpace();
  SetPasswordStyle(password_edit_);
  account_edit_->AttachTextChange([this](const EventArgs&) {
    OnAddressChanged();
    SuggestAddresses();
    return true;
  });
  account_edit_->AttachSetFocus([this](const EventArgs&) {
    SuggestAddresses();
    return true;
  });
  account_edit_->AttachKillFocus([this](const EventArgs&) {
    if (completion_) completion_->Hide();
    return true;
  });
  password_edit_->AttachTextChange([this](const EventArgs&) {
    OnPasswordChanged();
    return true;
  });
  for (const EventType type : {kEventSetFocus, kEventKillFocus}) {
    password_edit_->AttachEvent(type, [this](const EventArgs&) {
      ShowCapsLock();
      return true;
    });
  }
  static_cast<Box*>(GetRoot())->AttachBubbledEvent(
      kEventClick, [this](const EventArgs& args) { return OnClick(args.sender->GetName()); });
  for (const char* name : {"reminder_edit1", "reminder_edit2", "tips_edit1", "tips_edit2"}) {
    FindControl(name)->AttachEvent(kEventLinkClick, [this](const EventArgs& args) { return OnLink(args); });
  }
  shared::MailAddressAutoCompletion::GetInstance();                     // reads its list
  FindControl("btn_proxy")->SetVisible(cache::GetAccountCount() == 0);  // later it is among the settings
  ShowProxyState();
  FindControl("btn_sign_in")->SetVisible(HasServicePage("mail_registration"));
  FindControl("btn_forget_pass")->SetVisible(HasRebackPassPages());
  ShowCloudState();
  account_edit_->SetFocus();
  FitPictureSide(this);
}

void LoginWindow::SetAddress(const std::string& address) {
  account_edit_->SetText(address);
  account_edit_->SetSel(-1, -1);
  FocusField();
}

void LoginWindow::OfferAddress(const std::string& address) {
  ShowCloudState();
  if (!address.empty() && !relogin_ && !busy_) SetAddress(address);
}

void LoginWindow::SetRelogin(int64_t account) {
  relogin_ = account;
  ShowCloudState();
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  SetTextId("STRID_LOGIN_VERIFY_FAILED");
  FindControl<Label>("label_title")->SetTextId("STRID_LOGIN_VERIFY_FAILED");
  FindControl<Label>("label_note")->SetTextId("STRID_LOGIN_CONTINUE_FILL_PASSWORD_TIPS");
  SetAddress(meta ? meta->email : "");
  account_edit_->SetEnabled(false);
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (config && config->IMAPServerConfig && SignsInWithOAuth(*config)) {
    FindProvider(shared::GetMailDomain(GetAddress()), config->IMAPServerConfig->host);
    // The window has nothing to ask before the provider has.
    if (provider_) shared::PostTaskToMain(ToWeakCallback([this] { DoLogin(); }));
  }
  // It opens a dialog, which a locked client would hold back while this window waits for it.
  if (IsShownWhenLocked()) FindControl("btn_forget_pass")->SetVisible(false);
  CloseOnAccountEvent(account);
}

void LoginWindow::ShowBackToEntrance() {
  const bool goes_on = cache::GetAppCloudCache()->HasAnyBinding();  // what is left to do is to add an account
  FindControl("bb_to_entrance")->SetVisible(!goes_on);
}

std::string LoginWindow::GetAddress() const {
  return shared::ReadTypedAddress(account_edit_->GetText());
}

void LoginWindow::FocusField() {
  if (provider_ && !account_edit_->GetText().empty()) return FindControl("btn_login")->SetFocus();
  (account_edit_->GetText().empty() ? account_edit_ : password_edit_)->SetFocus();
}

// The form.

bool LoginWindow::OnClick(const std::string& name) {
  if (name == "btn_login" || name == "btn_config_ok") {
    DoLogin();
  } else if (name == "btn_open_severs_config") {
    ShowServerPage(true);
  } else if (name == "btn_stop_login" || (name == "btn_config_cancel" && busy_)) {
    StopLogin();
  } else if (name == "btn_config_cancel") {
    ShowServerPage(false);
  } else if (name == "btn_proxy" || name == "btn_proxy_cancel") {
    ShowProxyPage(name == "btn_proxy");
  } else if (name == "bb_to_entrance") {
    ShowEntranceWindow();
    shared::PostTaskToMain(ToWeakCallback([this] { Destroy(); }));
  } else if (name == "btn_sign_in") {
    OpenServicePage("mail_registration");
    qx::Statistics::IncreaseCount("op_register_email_clicked_count");
  } else if (name == "btn_text_button") {
    by_qq_pages_ ? ShowQQCodeEntry(true) : OpenQQLogin();
  } else if (name == "btn_add_again") {
    AddAgain();
  } else if (name == "btn_forget_pass") {
    ShowRebackPassWindow(GetHandle());
    qx::Statistics::IncreaseCount("op_forget_pass_clicked_count");
  } else if (name == "btn_logout_tavik") {
    AskForCloudLogout();
  } else {
    constexpr std::string_view kCloudLogins[] = {"btn_phone", "btn_wechat", "btn_qq", "btn_weibo"};
    const auto* const found = std::ranges::find(kCloudLogins, name);
    if (found != std::end(kCloudLogins)) LogInToCloud(static_cast<int>(found - kCloudLogins) + 1);
  }
  return true;
}

void LoginWindow::OnAddressChanged() {
  constexpr char kPadding[] = "35,0,11,0", kPaddingBesideButton[] = "35,0,84,0";
  HideMessages();
  const std::string address = GetAddress();
  const bool complete = !shared::GetMailDomain(address).empty();
  const int64_t removed = relogin_ ? 0 : GetOfferedAccount();
  SetProvider(std::nullopt);
  ShowQQCodeEntry(false);
  by_qq_code_ = false;
  if (removed || restored_) OfferRestoring(removed);
  if (complete && !relogin_ && !removed) FindProvider(shared::GetMailDomain(address));
  const bool may_type_servers = complete && !relogin_ && !removed && !provider_;
  FindControl("btn_open_severs_config")->SetVisible(may_type_servers);
  account_edit_->SetAttribute("padding", may_type_servers ? kPaddingBesideButton : kPadding);
  const bool needs_code = shared::IsQQMailDomain(shared::GetMailDomain(address));
  password_edit_->SetPromptTextId(needs_code ? "STRID_LOGIN_QQ_RETRY_TIPS" : "STRID_PASSWORD");
  if (complete && !removed) ShowAddressTips(shared::GetMailDomain(address));
  if (address.empty()) password_edit_->SetText("");
}

// Some services take another password than their web pages do.
void LoginWindow::ShowAddressTips(const std::string& domain) {
  if (!relogin_ && cache::FindAccountByEmail(GetAddress())) {
    ShowTips(GetStringById("STRID_LOGIN_ACCOUNT_EXIST_TIPS"));
  } else if (shared::IsQQMailDomain(domain)) {
    ShowTips(GetStringById("STRID_LOGIN_QQ_RETRY_TIPS_EX"));
    FindQQLogin();
  } else if (NeedsAppPassword(domain) && !provider_) {
    ShowTips(GetStringById("STRID_LOGIN_YAHOO_ICLOUD_REMIND1"), GetStringById("STRID_LOGIN_YAHOO_ICLOUD_REMIND2"));
  }
}

void LoginWindow::SuggestAddresses() {
  const std::string typed = GetAddress();
  std::vector<std::string> addresses;
  if (!typed.empty() && account_edit_->IsFocused()) {
    shared::MailAddressAutoCompletion::GetInstance()->GetSuggestions(typed, 0, &addresses);
  }
  const auto is_typed = [&](const std::string& address) { return platform::EqualsIgnoringCase(address, typed); };
  if (std::ranges::any_of(addresses, is_typed)) addresses.clear();
  if (!completion_) {
    if (addresses.empty()) return;
    completion_ = AutoCompletionWindow::Make(
        GetHandle(), ToWeakCallback([this](const std::string& address) { SetAddress(address); }));
    if (!completion_) return;
  }
  const Rect field = account_edit_->GetPos();
  const Point corner = platform::ToScreen(GetHandle(), {field.left, field.top});
  completion_->ShowBelow(addresses, {corner.x, corner.y, corner.x + field.width(), corner.y + field.height()});
}

void LoginWindow::OnMove(Point screen) {
  if (completion_) completion_->Hide();  // it would stay behind
  WindowEx::OnMove(screen);
}

void LoginWindow::OnPasswordChanged() {
  password_edit_->SetFont(password_edit_->GetTextLength() > 0 ? kDotsFont : kPlainFont);
  FindControl("error_box")->SetVisible(false);
}

void LoginWindow::ShowCapsLock() {
  FindControl("ctr_capslock")->SetVisible(password_edit_->IsFocused() && platform::IsCapsLockOn());
}

bool LoginWindow::OnKey(const platform::KeyEvent& event) {
  if (event.key == platform::kKeyCapsLock) ShowCapsLock();
  if (completion_ && completion_->OnOwnerKey(event)) return true;
  const bool on_proxy_page = proxy_page_ && proxy_page_->IsVisible();
  if (event.down && event.key == platform::kKeyEscape && busy_) {
    StopLogin();
    return true;
  }
  if (event.down && event.key == platform::kKeyEscape && (on_proxy_page || IsServerPageOpen())) {
    on_proxy_page ? ShowProxyPage(false) : ShowServerPage(false);  // what is typed stays
    return true;
  }
  if (event.down && event.key == platform::kKeyEscape && FindControl("bb_to_entrance")->IsVisible()) {
    return OnClick("bb_to_entrance");  // closing would end the client
  }
  if (event.down && !event.repeated && event.key == platform::kKeyReturn) {
    Control* const focus = GetFocusControl();
    if (on_proxy_page && dynamic_cast<RichEdit*>(focus)) {
      Control* const apply = FindControl("btn_proxy_ok");
      if (apply->IsEnabled()) apply->Activate();
      return true;
    }
    if (focus == account_edit_ && password_edit_->GetTextLength() == 0 && !provider_ && !by_qq_pages_) {
      password_edit_->SetFocus();
      return true;
    }
    if (dynamic_cast<RichEdit*>(focus)) {
      DoLogin();
      return true;
    }
  }
  return OnShortcut(event) || WindowEx::OnKey(event);
}

// The page with the servers.

ServerPage* LoginWindow::GetServerPage() {
  if (!server_page_) {
    server_page_ = new ServerPage;
    server_page_->SetVisible(false);
    FindControl<Box>("pages")->Add(server_page_);
  }
  return server_page_;
}

bool LoginWindow::IsServerPageOpen() const {
  return server_page_ && server_page_->IsVisible();
}

void LoginWindow::ShowServerPage(bool show) {
  if (show == IsServerPageOpen()) return;
  if (show) GetServerPage()->Suggest(GetAddress(), password_edit_->GetText(), nullptr);
  FindControl("main_page")->SetVisible(!show);
  server_page_->SetVisible(show);
  HideMessages();
  show ? server_page_->FocusFirstField() : FocusField();
}

// The page of the proxy.

void LoginWindow::ShowProxyPage(bool show) {
  if (!proxy_page_) {
    proxy_page_ = new ProxyPage;
    proxy_page_->SetVisible(false);
    FindControl<Box>("pages")->Add(proxy_page_);
    proxy_page_->SetAppliedCallback([this] {
      ShowProxyState();
      ShowProxyPage(false);
    });
  }
  FindControl("main_page")->SetVisible(!show);
  proxy_page_->SetVisible(show);
  HideMessages();
  show ? proxy_page_->Open() : FocusField();
}

void LoginWindow::ShowProxyState() {
  FindControl("box_proxy_applied")->SetVisible(proxy::CustomProxyManager::GetInstance()->HasProxy());
}

// Closing.

void LoginWindow::ActivateWindow() {
  if (web_login_) return web_login_->ActivateWindow();
  qq_login_ ? qq_login_->ActivateWindow() : WindowEx::ActivateWindow();
}

void LoginWindow::OnTrayClick() {
  if (cache::GetAccountCount() == 0) ActivateWindow();
}

// Without an account there is nothing behind this window.
bool LoginWindow::OnCloseRequest() {
  MainWindowBase* const main = GetMainWindow();
  if (relogin_ || only_restores_ || cache::GetAccountCount() > 0 || (main && platform::IsVisible(main->GetHandle())))
    return false;
  main ? main->Quit() : QuitApplication();
  return true;
}

void LoginWindow::OnFinalMessage() {
  const LoginCallback done = std::exchange(done_, nullptr);
  WindowEx::OnFinalMessage();
  if (done) done(false, "");
}

// Opening.

void ShowLoginWindow(LoginCallback done, const std::string& address, platform::Show how) {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName)) {
    return open->ActivateWindow();
  }
  if (!CheckDiskBeforeAddAccount()) return;
  auto* const window = new LoginWindow(std::move(done));
  if (!window->Create({.rect = CalcPopupAnchor(0)})) return;
  window->CenterWindow();
  if (!address.empty()) window->SetAddress(address);
  window->ShowWindow(true, how);
}

void ShowFirstLoginWindow(platform::Show how) {
  ShowLoginWindow({}, {}, how);
  if (auto* const window = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName)) {
    window->ShowBackToEntrance();
  }
}

void ShowLoginWindowForAddress(WindowId owner, LoginCallback done, const std::string& address) {
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<LoginWindow>(LoginWindow::kName)) {
    open->OfferAddress(address);
    return open->ActivateWindow();
  }
  if (!CheckDiskBeforeAddAccount()) return;
  auto* const window = new LoginWindow(std::move(done));
  if (!window->Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return;
  if (!address.empty()) window->SetAddress(address);
  window->ShowAsModal();
}

namespace {

LoginWindow* MakeReloginWindow(LoginCallback done, const std::string& address, bool shown_when_locked) {
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(address);
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<LoginWindow>(address)) {
    // What the user has typed before he went must not open the lock for another.
    if (shown_when_locked && !open->IsShownWhenLocked()) {
      open->Destroy();
    } else {
      open->AddCallback(std::move(done));
      open->ActivateWindow();
      return nullptr;
    }
  }
  if (!account) {
    if (done) done(false, "");
    return nullptr;
  }
  auto* const window = new LoginWindow(std::move(done));
  window->SetWindowId(address);
  window->SetShownWhenLocked(shown_when_locked);
  const WindowId owner = GetMainWindowHWND();
  if (!window->Create({.owner = owner, .rect = CalcPopupAnchor(owner)})) return nullptr;
  window->SetRelogin(account->meta.id);
  return window;
}

}  // namespace

void ShowReloginWindow(LoginCallback done, const std::string& address, bool shown_when_locked) {
  LoginWindow* const window = MakeReloginWindow(std::move(done), address, shown_when_locked);
  if (!window) return;
  window->CenterWindowOnMonitor(GetMainWindow());
  window->ShowWindow();
}

void ShowReloginWindowModal(const std::string& address) {
  if (LoginWindow* const window = MakeReloginWindow({}, address, false)) window->ShowAsModal();
}

}  // namespace ui
