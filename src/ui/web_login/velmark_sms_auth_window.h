#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "ui/web_login/web_login_window.h"

namespace ui {

// The enterprise mail asks for a code that it sends to the user's telephone, on a page made for telephones. At its end
// the page leaves the cookies of a session. UI thread.
class VelmarkSMSAuthWindow final : public WebLoginWindow {
 public:
  static constexpr char kName[] = "VelmarkSMSAuthWindow";
  using Callback = std::function<void(const std::vector<std::string>& cookies)>;  // none: the user has left

  // marker: the path of the address at which it ends, on the page's own host.
  VelmarkSMSAuthWindow(std::string id, std::string url, const std::string& marker, std::string cookies);
  void AddCaller(const void* caller, Callback callback) { callers_[caller] = std::move(callback); }

 private:
  void InitWindow() override;
  bool IsResult(const std::string& url, const std::string& from) const override;
  void OnResult(const std::string& url) override;
  void OnPageStart(const std::string& url) override;
  void OnFinalMessage() override;
  void TakeCookies(int attempts);
  void Report(const std::vector<std::string>& cookies);

  const std::string url_, end_, cookies_;
  std::map<const void*, Callback> callers_;
  platform::Timer waiting_;
};

// Callers for the same account share one window, and each is answered once.
void ShowVelmarkSMSAuthWindow(WindowId owner, int64_t account, const std::string& url, const std::string& marker,
                              const std::string& cookies, const void* caller, VelmarkSMSAuthWindow::Callback callback);

}  // namespace ui
