#pragma once

#include <memory>

#include "model/notify/delegates.h"
#include "ui/cloud_profile/cloud_portrait.h"
#include "ui/tips/arrow_window.h"

namespace ui {

// Both point at the portrait in the corner of the main window.

// Who the user is in the cloud account, and what he can change of it.
class SimpleProfileWindow final : public ArrowWindow {
 public:
  explicit SimpleProfileWindow(const Rect& target);
  bool OnKey(const platform::KeyEvent& event) override { return OnShortcut(event) || ArrowWindow::OnKey(event); }

 private:
  void InitContent() override;
  void InitData() override;
  void OnClick(const std::string& name);
  void ShowJob();
  void ShowLogins();
  void ShowMembership();

  std::unique_ptr<CloudPortrait> portrait_;
  notify::CloudNotificationDelegate cloud_;
};

// For a client without accounts, where the logout is all that there is to do.
class LogoutArrowWindow final : public ArrowWindow {
 public:
  LogoutArrowWindow() : ArrowWindow(kLeft, kNearTop) {}
  bool OnKey(const platform::KeyEvent& event) override { return OnShortcut(event) || ArrowWindow::OnKey(event); }

 private:
  void InitContent() override;
};

void ShowSimpleProfileWindow(WindowId owner, const Rect& target);
void ShowLogoutArrowWindow(WindowId owner, const Rect& target);

}  // namespace ui
