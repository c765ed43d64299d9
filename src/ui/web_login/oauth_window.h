#pragma once

#include <functional>
#include <string>

#include "platform/crypto/crypto.h"
#include "protocol/services/oauth_provider.h"
#include "ui/web_login/web_login_window.h"

namespace ui {

// Asks the provider of an account, on its own page, for the permission to read and send mails. UI thread.
class OAuthWindow final : public WebLoginWindow {
 public:
  static constexpr char kName[] = "OauthWindow";
  enum Result {
    kAuthorised = 0,  // with the code that stands for the permission
    kReturned = 1,    // back to where the window came from
    kClosed = 2,
    kDenied = 3,   // the user refused on the page
    kUnusable = 4  // the provider's page has a fault
  };
  // address: who has logged in, as far as the page tells. After kAuthorised the window tells that the login is being
  // finished, until whoever opened it ends it; when the user closes it first, kClosed follows.
  using Callback = std::function<void(int result, const std::string& code, const std::string& address)>;

  OAuthWindow(oauth::Provider provider, std::string address, Callback done);
  void End();  // closes it without another word
  using WebLoginWindow::AskFor;

 private:
  void InitWindow() override;
  bool IsResult(const std::string& url, const std::string& from) const override;
  void OnResult(const std::string& url) override;
  void OnPageStart(const std::string& url) override;
  void OnPageEnd(const std::string& url, int http_status) override;
  void OnFinalMessage() override;

  void Open(const std::string& isolated_script, std::optional<platform::web::WebProxy> proxy);
  std::shared_ptr<qx::AppHost> MakeWatcherHost();
  bool IsApprovalPage(const std::string& url) const;
  void TakeAnswer(std::string_view result, Result without_code);  // "code=…&state=…"
  void DidGetAuthCode(const std::string& code);
  void Finish(int result);

  const oauth::Provider provider_;
  const std::string mark_ = platform::crypto::ToHex(platform::crypto::RandomBytes(16));  // comes back with the result
  std::string address_;
  Callback done_;
};

// One for each address: while it is open, it comes to the front and the rest is ignored.
WeakReference<OAuthWindow> ShowOAuthWindow(WindowId owner, const std::string& address, const oauth::Provider& provider,
                                           OAuthWindow::Callback done, bool shown_when_locked = false);

}  // namespace ui
