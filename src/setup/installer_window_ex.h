#pragma once

#include <map>
#include <string>

#include "ui/framework/window_impl_base.h"

namespace ui {

// Base of the windows of setup. Made with `new`; deletes itself.
class InstallerWindowEx : public WindowImplBase {
 public:
  WindowId Create(const WindowOptions& options) override;
  virtual std::string GetWindowId() const { return GetWindowClassName(); }

  void ShowModalFake();  // over its owner, which is disabled until the window goes. Returns at once
  void ActivateWindow();

  void OnFocus(bool focused) override;
  void OnClose() override;
  void Destroy() override;

 protected:
  void OnFinalMessage() override;
  void FitToContent();  // whose height changed

 private:
  void ReleaseOwner();

  WindowId held_owner_ = 0;
};

// The open windows of setup by class name and id.
class InstallerWindowRegistry {
 public:
  static InstallerWindowRegistry* GetInstance();
  bool AddWindow(const std::string& name, const std::string& id, InstallerWindowEx* window);  // the first one stays
  void RemoveWindow(const std::string& name, const std::string& id, const InstallerWindowEx* window);
  InstallerWindowEx* FindWindow(const std::string& name) const;  // null: none

 private:
  std::map<std::string, std::map<std::string, InstallerWindowEx*>> windows_;
};

}  // namespace ui
