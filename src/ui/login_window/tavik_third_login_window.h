#pragma once

#include <functional>
#include <string>

#include "shared/error.h"
#include "ui/web_login/web_login_window.h"

namespace ui {

// The way into the cloud account through an account of another service, on the page of the cloud account. UI thread.
class TavikThirdLoginWindow final : public WebLoginWindow {
 public:
  static constexpr char kName[] = "TavikThirdLoginWindow";
  // Without an error it closes the window; else that says so, and shows the page again for another attempt. When the
  // account belongs to another cloud account, the window waits: the caller asks the user.
  using Reply = std::function<void(const shared::ErrorPtr& error)>;
  // access_info: what the page has given, as it stands in its address; "" and no reply: the user has left.
  using Callback = std::function<void(const std::string& access_info, const Reply& reply)>;

  TavikThirdLoginWindow(int kind, Callback done);  // kind: a cache::CloudBinding::Kind

 private:
  void InitWindow() override;
  bool IsResult(const std::string& url, const std::string& from) const override;
  void OnResult(const std::string& url) override;
  void OnFinalMessage() override;
  std::string GetPage() const;
  void DidLogIn(const shared::ErrorPtr& error);

  const int kind_;
  Callback done_;
};

bool HasThirdLogin();  // such a page is known
void ShowTavikThirdLoginWindow(WindowId owner, int kind, TavikThirdLoginWindow::Callback done);

}  // namespace ui
