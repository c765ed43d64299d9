#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/application/startup_command.h"
#include "engine/lock/app_locker.h"
#include "model/settings/services.h"
#include "platform/base/run_loop.h"
#include "platform/base/weak.h"
#include "platform/files/file_lock.h"
#include "storage/app/relocation_storage.h"

namespace qx {

class SessionEndMonitor;

// What the engine needs of a desktop. The library fills it; tests and tools run without one.
struct Frontend {
  // Makes the calling thread the UI thread as long as the result lives. Null: there is no display.
  std::function<std::shared_ptr<void>()> make_loop;
  // Takes what to do when the display ends before the client. The process ends when that returns.
  std::function<void(std::function<void()> end)> set_display_end;
  std::function<std::string()> start_browser;  // why it cannot start; "": it does
  std::function<void()> stop_browser;
  std::function<void()> prepare_ui;         // what needs no settings and takes long, while the databases open
  std::function<bool()> open_ui_resources;  // before the first window. False: none can open
  std::function<AppLockerDesktop()> get_lock_desktop;     // asked before the first window
  std::function<void()> start_ui;                         // the first window
  std::function<void(platform::Task)> after_first_paint;  // runs it then, or soon when nothing is shown
  std::function<void()> end_with_session;  // saves what the user is writing, then ends the loops; within seconds
  std::function<void()> stop_ui;
  std::function<void(const std::string& reason)> show_failure;  // of a start; waits for the user
  std::function<bool(const std::string& reason)> ask_to_retry;  // the same for what he can mend. False: he gives up
  std::function<void()> close_dialogs;                          // those that wait for the user
  StartupCommandWindows windows;

  // Windows of jobs that need the databases closed. Each starts the client anew when it is done. Without them the
  // client starts as always.
  // Moves the accounts and the rest of the data. destination "": tells the user that they cannot go there.
  std::function<void(const storage::RelocationInfo& info, const std::string& destination)> show_relocation;
  // Compacts the databases. kind, value: see GetDBOptimization.
  std::function<void(const storage::RelocationInfo& info, int kind, const std::string& value)> show_db_optimization;
};

// Runs the client in the main process: loop, threads, works of the start, windows, and all of it back in order. Main
// thread.
class Application {
 public:
  Application(Frontend frontend, std::unique_ptr<Services> services);
  ~Application();
  static Application* GetCurrent();  // null on other threads

  int Run();  // the exit code: 0, or 1 when the start failed
  void Quit();

 private:
  // The steps, in the order in which they run.
  bool BecomeTheOnlyOne();
  bool FindData();
  bool LockData();
  bool InitializeICU();
  void DoRunAsHost();
  bool CheckRelocation();
  void DidQueryRelocation(const storage::RelocationInfo& info, const std::string& destination);
  bool CheckDBOptimization();
  void DoAsyncInitWorks();
  void RunWaitingTasks();
  bool OpenUiResources();
  bool StartAppLocker();
  void InitializeAfterStart();
  void InitializeAfterFirstPaint();
  bool HostInitializeCef();
  void EndWithSession();
  void EndWithDisplay();
  void Shutdown();
  void DispatchFinalizationWorks();
  void Fail(const std::string& reason);
  void RunDialog(const std::function<void()>& show);

  const Frontend frontend_;
  int exit_code_ = 0;
  enum RunMode { kNormal, kRelocation, kDBOptimization } run_mode_ = kNormal;
  platform::RunLoop* run_loop_ = nullptr;  // the innermost of ours
  bool browser_started_ = false, ui_started_ = false, saving_for_end_ = false;
  // As long as the loop lives.
  std::unique_ptr<SessionEndMonitor> session_end_monitor_;
  std::unique_ptr<StartupCommandHost> startup_command_host_;
  platform::FileLock data_lock_;
  platform::WeakBinder weak_;
};

}  // namespace qx
