#include "ui/login_window/tavik_third_login_window.h"

#include "engine/cloud/cloud_service.h"
#include "platform/http/url.h"
#include "protocol/cloud/cloud_command.h"
#include "shared/service_settings.h"
#include "shared/text.h"
#include "ui/base/windows_manager.h"
#include "ui/msgbox/msg_box.h"
#include "ui/msgbox/need_upgrade_box.h"

namespace ui {
namespace {

constexpr char kResultPage[] = "/a/u.do";

std::string GetHost() {
  std::string host = shared::GetServiceText("web_services.cloud_login");
  if (host.ends_with('/')) host.pop_back();
  return host.empty() || host.contains("://") ? host : "https://" + host;
}

std::string GetQueryValue(const std::string& url, std::string_view name) {
  const auto address = platform::http::Url::Parse(url);
  const std::string query = address ? address->query() : "";
  for (const std::string_view part : shared::SplitAndTrim(query, '&')) {
    if (part.starts_with(name) && part.substr(name.size()).starts_with('=')) {
      return std::string(part.substr(name.size() + 1));
    }
  }
  return {};
}

}  // namespace

TavikThirdLoginWindow::TavikThirdLoginWindow(int kind, Callback done)
    : WebLoginWindow(kName, kName), kind_(kind), done_(std::move(done)) {}

std::string TavikThirdLoginWindow::GetPage() const {
  return GetHost() + "/linkedin/thirdlogin/login.do?state=" + qx::GetBindTypeName(kind_) + "&product=11";
}

void TavikThirdLoginWindow::InitWindow() {
  WebLoginWindow::InitWindow();
  ShowPage({.url = GetPage(), .service = "Quorvane 云帐号"});
}

// Only the service itself hands in a login.
bool TavikThirdLoginWindow::IsResult(const std::string& url, const std::string&) const {
  const auto address = platform::http::Url::Parse(url);
  return address && IsOnHost(url, GetHost()) && address->path().ends_with(kResultPage) &&
         GetQueryValue(url, "key") == shared::GetServiceText("cloud_login_key");
}

void TavikThirdLoginWindow::OnResult(const std::string& url) {
  const std::string access_info = GetQueryValue(url, "info");
  if (access_info.empty()) return LoadPage(GetPage());
  ShowFinishing("");
  if (done_) done_(access_info, ToWeakCallback([this](const shared::ErrorPtr& error) { DidLogIn(error); }));
}

void TavikThirdLoginWindow::DidLogIn(const shared::ErrorPtr& error) {
  constexpr uint32_t kTooOld = 409, kBoundElsewhere = 420;
  if (!error) {
    done_ = nullptr;
    return Close(1);
  }
  if (cloud::IsCloudError(error, kBoundElsewhere)) return;
  LoadPage(GetPage());
  if (cloud::IsCloudError(error, kTooOld)) return ShowNeedUpgradeMsgBox(GetHandle());
  auto* const box = new MsgBox;
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_CLOUD_LOGIN_ERR_DEFAULT");
  box->SetButtonTexts("STRID_OK", "", "");
  box->ShowModal(GetHandle());
}

void TavikThirdLoginWindow::OnFinalMessage() {
  const Callback done = std::exchange(done_, nullptr);
  WebLoginWindow::OnFinalMessage();
  if (done) done("", {});
}

bool HasThirdLogin() {
  return !GetHost().empty();
}

void ShowTavikThirdLoginWindow(WindowId owner, int kind, TavikThirdLoginWindow::Callback done) {
  if (auto* const open =
          WindowsManager::GetInstance()->FindWindow<TavikThirdLoginWindow>(TavikThirdLoginWindow::kName)) {
    return open->ActivateWindow();
  }
  (new TavikThirdLoginWindow(kind, std::move(done)))->OpenBeside(owner, {420, 432});
}

}  // namespace ui
