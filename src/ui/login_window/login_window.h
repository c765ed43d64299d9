#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "ui/base/window_ex.h"
#include "ui/login_window/login_controller.h"
#include "ui/login_window/sms_verify_window.h"
#include "ui/login_window/tavik_login_window.h"
#include "ui/tray/tray_icon.h"
#include "ui/web_login/qq_web_login_window.h"

namespace ui {

class AutoCompletionWindow;
class OAuthWindow;
class RichEdit;
class ProxyPage;
class ServerPage;

// How a login ended, once. Without success the address is empty.
using LoginCallback = std::function<void(bool success, const std::string& address)>;

// The window that adds a mail account, and that asks for the new password of one whose login is refused. It belongs to
// its functions below. UI thread.
//
//   login_window.cpp          how it is made, its form, closing
//   login_window_results.cpp  the login, and what is said when it fails
//   login_window_import.cpp   accounts that were removed, and whose data are still there
//   login_window_web.cpp      accounts whose password is asked for on the provider's own page
//   login_window_cloud.cpp    the cloud account
class LoginWindow final : public WindowEx, private TrayIcon::TrayIconObserver {
 public:
  static constexpr char kName[] = "LoginWindow";

  explicit LoginWindow(LoginCallback done);
  ~LoginWindow() override;

  void AddCallback(LoginCallback done);  // hears it after the others

  // After Create.
  void SetAddress(const std::string& address);
  void OfferAddress(const std::string& address);  // chosen in another window. What runs already goes on
  void SetRelogin(int64_t account);               // its address stays, and it is not added but renewed
  void SetRestoring(const std::string& address);  // an account that was removed; who closes the window does without it
  void ShowBackToEntrance();
  void ActivateWindow();        // or that of the provider's page, which stands for it
  void LogInToCloud(int kind);  // of cache::AppCloudCache; this window is away meanwhile

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "login_window"; }
  std::string GetSkinFile() const override { return "login_window.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  void OnTrayClick() override;
  bool OnCloseRequest() override;
  void OnFinalMessage() override;
  void OnMove(Point screen) override;

  // The form.
  bool OnClick(const std::string& name);
  void OnAddressChanged();
  void OnPasswordChanged();
  void ShowAddressTips(const std::string& domain);
  void SuggestAddresses();
  void ShowCapsLock();
  void FocusField();
  std::string GetAddress() const;

  // The login.
  void DoLogin();
  void SetBusy(bool busy);
  void StopLogin();
  void DidLogin(const LoginController::Result& result);
  void DidCheckSms(int result);
  void AskForHost(const std::string& host);
  void Finish(const std::string& address);

  // An account that was removed, whose data are still there.
  int64_t FindDeactivatedAccount() const;  // with the typed address; 0: none
  int64_t GetOfferedAccount();             // the same, unless it is to be replaced
  void OfferRestoring(int64_t account);    // 0: no more
  void AddAgain();
  void AskToReplace(int64_t account, std::optional<int64_t> mails);

  // The provider's own page.
  void FindProvider(const std::string& domain, const std::string& server = {});
  void SetProvider(std::optional<oauth::Provider> provider);
  void OpenWebLogin();
  void DidWebLogin(int result, const std::string& code, const std::string& address);
  void EndWebLogin(bool come_back);

  // QQ mail's, which give the user a code in place of the password.
  void FindQQLogin();
  void ShowQQAuthCodeMode();
  void ShowQQCodeEntry(bool has_pages);
  void OpenQQLogin();
  void DidQQLogin(const std::string& address, const std::string& credential, const QQWebLoginWindow::Reply& reply);
  void ShowQQGuide();
  // The cloud account.
  void ShowCloudState();
  void DidLogInToCloud(const TavikLogin& login);
  void AskForCloudLogout();

  // What is said.
  void ShowFailure(const LoginFailure& failure);
  void ShowError(const std::string& text);
  void ShowTips(const std::string& first, const std::string& second = {});
  void ShowHelp(const LoginFailure& failure);
  void ShowErrorLink(const char* line_name, const char* before_id, const char* link_id, const std::string& data,
                     const char* after_id = nullptr);
  void HideMessages();
  bool OnLink(const EventArgs& args);

  // The page with the servers.
  ServerPage* GetServerPage();
  void ShowServerPage(bool show);
  bool IsServerPageOpen() const;

  // That of the proxy.
  void ShowProxyPage(bool show);
  void ShowProxyState();

  LoginCallback done_;
  LoginController controller_;
  SmsCheck sms_check_;
  int64_t relogin_ = 0, relogin_account_ = 0;  // the second: also one whose address was typed anew
  int64_t restored_ = 0;                       // the button brings it back
  int64_t replaced_ = 0;                       // what is kept of it goes when a new one stands in its place
  bool only_restores_ = false;
  bool busy_ = false;
  int64_t login_start_ = 0;                  // platform::TicksMs
  std::optional<oauth::Provider> provider_;  // asks for the password itself
  WeakReference<OAuthWindow> web_login_;
  WeakReference<QQWebLoginWindow> qq_login_;
  bool by_qq_pages_ = false;          // the button opens them
  bool by_qq_code_ = false;           // there are none: he types a code of theirs, which is counted
  bool saw_qq_guide_ = false;         // that says how he gets it
  bool other_has_logged_in_ = false;  // there, the last time
  RichEdit *account_edit_ = nullptr, *password_edit_ = nullptr;
  ServerPage* server_page_ = nullptr;  // made when it is needed first
  ProxyPage* proxy_page_ = nullptr;    // the same
  WeakReference<AutoCompletionWindow> completion_;
};

// Adds an account. There is one such window; while it is open, it comes to the front, and `done` is ignored.
void ShowLoginWindow(LoginCallback done = {}, const std::string& address = {},
                     platform::Show how = platform::Show::kNormal);
// For a client without accounts: it leads back to the entrance, where earlier data can be loaded.
void ShowFirstLoginWindow(platform::Show how = platform::Show::kNormal);
void ShowLoginWindowForAddress(WindowId owner, LoginCallback done, const std::string& address);  // modal
// Brings back an account that was removed. An import waits for it, and `done` is dropped when it comes to nothing.
void ShowRestoringWindow(WindowId owner, LoginCallback done, const std::string& address);

// Renews the login of an account; one window for each, which answers all who asked for it. The first may show while the
// client is locked.
void ShowReloginWindow(LoginCallback done, const std::string& address, bool shown_when_locked);
void ShowReloginWindowModal(const std::string& address);

}  // namespace ui
