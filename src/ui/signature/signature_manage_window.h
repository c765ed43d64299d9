#pragma once

// SignatureManageWindow lists the signatures and sets the one of an account, SignatureEditWindow writes one. A mail
// takes the signature of its account when it is begun (GetSignatureContent).

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/pages/js_module.h"
#include "model/notify/delegates.h"
#include "ui/base/dialog_window.h"
#include "ui/signature/signature_controller.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

// The window in which the user makes, changes and deletes signatures, and chooses the one of an account. The choice
// counts once he confirms it; what he did to the signatures is done at once. UI thread.
class SignatureManageWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "SignatureManageWindow";
  using ChosenCallback = std::function<void(int64_t account, const std::string& id)>;  // "": none

  SignatureManageWindow(int64_t account, ChosenCallback chosen);

 private:
  void InitWindow() override;
  void CreatePage();
  void OnClick(const std::string& name) override;

  // What the page asks for.
  void OnPageRequest(const std::string& request, const qx::JsQueryPtr& query);
  void EditSignature(const std::string& id);
  void AskDeleteSignature(const std::string& id);

  // What the page shows.
  void InitWebuiData();
  void Push(const char* message, const shared::Json& value);
  void Select(const std::string& id);
  void ApplyLimit();
  void OnCreated(const std::vector<std::string>& ids);
  void OnUpdated(const std::vector<std::string>& ids);
  void OnDeleted(const std::vector<std::string>& ids);

  const int64_t account_;
  const ChosenCallback chosen_;
  std::string selected_;
  CefWebView* view_ = nullptr;
  std::unique_ptr<WebViewControllerBase> scripts_;
  notify::CloudNotificationDelegate cloud_;
  notify::CloudDataDelegate signatures_{notify::NotificationCenter::GetInstance()->signatures()};
};

// Over `owner`, which waits for it. `chosen`: the user has confirmed.
void ShowSignatureManageWindow(platform::WindowId owner, int64_t account,
                               SignatureManageWindow::ChosenCallback chosen = {});

}  // namespace ui
