#pragma once

#include <string>

#include "install/setup_notifier.h"
#include "setup/installer_window_ex.h"
#include "setup/progress_strategy.h"

namespace ui {

// Removes the client, and the user's mail only when he says so.
class UninstallWindow final : public InstallerWindowEx, private installer::SetupObserver {
 public:
  UninstallWindow();
  ~UninstallWindow() override;

  std::string GetWindowClassName() const override { return "UninstallWindow"; }
  std::string GetSkinFolder() const override { return "uninstall"; }
  std::string GetSkinFile() const override { return "uninstall.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnClose() override;

 protected:
  void OnFinalMessage() override;

 private:
  bool OnClick(const EventArgs& args);
  void SetTitleText(const std::string& id);
  void ShowPage(const std::string& name);
  void SetProgress(int percent);

  // The steps, in the order in which they run.
  void StartUninstall();
  void DoUninstall();
  void OnProgress(int percent) override;
  void OnSetupFinish(int status) override;
  void DidUninstall(int status);

  bool uninstalling_ = false;
  ProgressStrategy progress_;
};

}  // namespace ui
