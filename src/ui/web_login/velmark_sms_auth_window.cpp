#include "ui/web_login/velmark_sms_auth_window.h"

#include "engine/cloud/velmark_core.h"
#include "platform/base/log.h"
#include "platform/http/url.h"
#include "ui/base/windows_manager.h"
#include "ui/framework/global_resources.h"

namespace ui {
namespace {

constexpr char kTelephone[] =
    "Mozilla/5.0 (iPhone; CPU iPhone OS 11_4_1 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/11.0 "
    "Mobile/15E148 Safari/604.1";

std::string GetEnd(const std::string& page, const std::string& path) {
  const size_t host = page.find("://");
  return host == page.npos ? "" : page.substr(0, page.find_first_of("/?#", host + 3)) + path;
}

// What stands behind the path may be the session, and is another one each time.
std::string CutQuery(const std::string& url) {
  return url.substr(0, url.find_first_of("?#"));
}

}  // namespace

VelmarkSMSAuthWindow::VelmarkSMSAuthWindow(std::string id, std::string url, const std::string& marker,
                                           std::string cookies)
    : WebLoginWindow(kName, std::move(id)),
      url_(std::move(url)),
      end_(GetEnd(url_, marker)),
      cookies_(std::move(cookies)) {}

void VelmarkSMSAuthWindow::InitWindow() {
  WebLoginWindow::InitWindow();
  ShowPage({.url = url_,
            .service = "企业邮箱",
            .note = "验证通过后，云附件存放在企业邮箱的空间里",
            .user_agent = kTelephone,
            .cookies = cookies_});
}

void VelmarkSMSAuthWindow::OnPageStart(const std::string& url) {
  LOG(INFO) << "Velmark SMS page " << CutQuery(url);
}

bool VelmarkSMSAuthWindow::IsResult(const std::string& url, const std::string&) const {
  return IsSamePage(url, end_);
}

void VelmarkSMSAuthWindow::OnResult(const std::string&) {
  constexpr int kAttempts = 30;
  ShowWaiting();
  TakeCookies(kAttempts);
}

// The browser tells of them a moment later.
void VelmarkSMSAuthWindow::TakeCookies(int attempts) {
  constexpr int64_t kPauseMs = 100;
  const std::vector<std::string> cookies = GetCookies(end_);
  if (qx::VelmarkCore::AcceptCookies(cookies)) {
    Report(cookies);
    return Close();
  }
  if (attempts == 0) return ShowLoadFailed("");
  waiting_.Start(kPauseMs, [this, attempts] { TakeCookies(attempts - 1); });
}

void VelmarkSMSAuthWindow::Report(const std::vector<std::string>& cookies) {
  for (const auto& [caller, callback] : std::exchange(callers_, {})) callback(cookies);
}

void VelmarkSMSAuthWindow::OnFinalMessage() {
  const auto callers = std::exchange(callers_, {});
  WebLoginWindow::OnFinalMessage();
  for (const auto& [caller, callback] : callers) callback({});
}

void ShowVelmarkSMSAuthWindow(WindowId owner, int64_t account, const std::string& url, const std::string& marker,
                              const std::string& cookies, const void* caller, VelmarkSMSAuthWindow::Callback callback) {
  const std::string id = std::string(VelmarkSMSAuthWindow::kName) + "+" + CutQuery(url) + "+" + std::to_string(account);
  if (auto* const open = WindowsManager::GetInstance()->FindWindow<VelmarkSMSAuthWindow>(id)) {
    open->AddCaller(caller, std::move(callback));
    return open->ActivateWindow();
  }
  auto* const window = new VelmarkSMSAuthWindow(id, url, marker, cookies);
  window->AddCaller(caller, callback);
  if (!window->OpenBeside(owner, {420, 560})) callback({});
}

}  // namespace ui
