#pragma once

#include <functional>
#include <string_view>

#include "install/setup_notifier.h"
#include "setup/installer_window_ex.h"
#include "setup/progress_strategy.h"

namespace ui {

// A window that has the computer changed: it runs the job, shows how far that is and cannot be closed meanwhile. The
// program ends with it.
class JobWindow : public InstallerWindowEx, private installer::SetupObserver {
 public:
  void OnClose() override;

 protected:
  JobWindow();
  ~JobWindow() override;
  void OnFinalMessage() override;

  void StartJob(bool uninstall);
  virtual void ShowProgress(int percent) = 0;  // up to 99: all of it only shows after success
  virtual void DidEnd(int status) = 0;         // an installer::Result
  // Says what has failed. Without another attempt the window closes.
  void AskWhetherToRetry(std::string_view text_id, std::function<void()> retry);

 private:
  void OnProgress(int percent) override;
  void OnSetupFinish(int status) override;

  bool is_working_ = false;
  ProgressStrategy progress_;
};

}  // namespace ui
