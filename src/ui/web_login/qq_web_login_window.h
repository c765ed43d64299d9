#pragma once

#include <functional>
#include <string>

#include "shared/json.h"
#include "ui/web_login/web_login_window.h"

namespace ui {

// QQ mail lets other programs in with an authorisation code alone, which its web pages give once IMAP is switched on.
// This window signs the user in there, leads to the settings, and takes the code from the page. UI thread.
class QQWebLoginWindow final : public WebLoginWindow {
 public:
  static constexpr char kName[] = "QQWebLoginWindow";
  using Reply = std::function<void(const std::string& error)>;  // a text id; "": the account works
  // Once for each code that the page gives; the reply has to follow. At last with nothing: the window has gone.
  using Completion = std::function<void(const std::string& address, const std::string& credential, const Reply& reply)>;

  static bool IsOffered();  // this installation knows the pages

  QQWebLoginWindow(std::string id, std::string address, Completion completion, bool reverify);

 private:
  enum LoginType { kUnknown = -1, kPassword = 0, kIndependentPassword = 1, kAuthCode = 2 };

  void InitWindow() override;
  bool IsResult(const std::string& url, const std::string& from) const override;
  void OnResult(const std::string& url) override;
  void OnPageEnd(const std::string& url, int http_status) override;
  void OnFinalMessage() override;

  void OpenSettings();
  bool OnJsEvent(const shared::Json& event);  // false: it lacks something
  bool Login(const shared::Json& login, const char* credential, int type);
  void DidVerifyAuthCode(const std::string& error);
  void CallJs(const char* function, const std::string& argument);
  bool IsQQPage(const std::string& url) const;

  std::string address_;
  Completion completion_;
  const bool reverify_;
  int login_type_ = kUnknown;
  std::string session_;  // "sid=…"
  platform::Timer closing_;
};

// One window for each address and purpose.
WeakReference<QQWebLoginWindow> ShowQQWebLoginWindow(WindowId owner, const std::string& address,
                                                     QQWebLoginWindow::Completion completion, bool reverify);

}  // namespace ui
