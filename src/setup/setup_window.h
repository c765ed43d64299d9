#pragma once

#include <string>

#include "setup/job_window.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {

// Installs or updates the client: asks where and how, runs the job, shows how far it is and starts the client. With the
// switch "migration-path", of the earlier product's updater, nobody is asked.
class SetupWindow final : public JobWindow {
 public:
  std::string GetWindowClassName() const override { return "SetupWindow"; }
  std::string GetSkinFolder() const override { return "setup"; }
  std::string GetSkinFile() const override { return "setup.xml"; }
  void InitWindow() override;
  bool OnKey(const platform::KeyEvent& event) override;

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
  void DidEnd(int status) override;
  void FinishInstall();
  void OnInstallSucceeded();

  void ShowProgress(int percent) override;
  void ShowPage(const std::string& name);

  Button *install_ = nullptr, *browse_ = nullptr;
  CheckBox *agree_ = nullptr, *auto_run_ = nullptr, *quick_run_ = nullptr, *default_client_ = nullptr;
  RichEdit* address_ = nullptr;
  Label* error_ = nullptr;
  Box* settings_ = nullptr;
  bool migration_mode_ = false;
};

}  // namespace ui
