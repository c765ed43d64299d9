#pragma once

#include <string>

#include "setup/job_window.h"

namespace ui {

// Removes the client, and the user's mail only when he says so.
class UninstallWindow final : public JobWindow {
 public:
  std::string GetWindowClassName() const override { return "UninstallWindow"; }
  std::string GetSkinFolder() const override { return "uninstall"; }
  std::string GetSkinFile() const override { return "uninstall.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  bool OnClick(const EventArgs& args);
  void SetTitleText(const std::string& id);
  void ShowPage(const std::string& name);
  void ShowProgress(int percent) override;

  // The steps, in the order in which they run.
  void StartUninstall();
  void DoUninstall();
  void DidEnd(int status) override;
};

}  // namespace ui
