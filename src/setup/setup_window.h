#pragma once

#include <string>

#include "install/setup_notifier.h"
#include "setup/installer_window_ex.h"
#include "setup/progress_strategy.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {

// Installs or updates the client: asks where and how, runs the job, shows how far it is and starts the client. With the
// switch "migration-path", of the earlier product's updater, nobody is asked.
class SetupWindow final : public InstallerWindowEx, private installer::SetupObserver {
 public:
  SetupWindow();
  ~SetupWindow() override;

  std::string GetWindowClassName() const override { return "SetupWindow"; }
  std::string GetSkinFolder() const override { return "setup"; }
  std::string GetSkinFile() const override { return "setup.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;
  void OnClose() override;

 protected:
  void OnFinalMessage() override;

 private:
  bool OnInstallClick(const EventArgs& args);
  void AskAboutRunningClient();
  void ShowSettings(bool show);
  void ShowHead(bool low);
  void BrowseFolder();

  // The steps, in the order in which they run.
  void EndClientAndInstall();
  void StartInstall();
  bool CheckInstallPath();
  void ShowPathError(const std::string& id);  // "": none
  void DoInstall();
  void OnProgress(int percent) override;
  void OnSetupFinish(int status) override;
  void DidInstall(int status);
  void FinishInstall();
  void OnInstallSucceeded();

  void SetProgressText(int percent);
  void ShowPage(const std::string& name);

  Button *install_ = nullptr, *browse_ = nullptr, *close_ = nullptr;
  CheckBox *agree_ = nullptr, *auto_run_ = nullptr, *quick_run_ = nullptr, *default_client_ = nullptr;
  RichEdit* address_ = nullptr;
  Label* error_ = nullptr;
  Box* settings_ = nullptr;
  bool installing_ = false;
  bool migration_mode_ = false;
  ProgressStrategy progress_;
};

}  // namespace ui
