#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/base/run_loop.h"
#include "platform/base/weak.h"

namespace qx {

// What the engine needs of a desktop. The library fills it; tests and tools run without one.
struct Frontend {
  // Makes the calling thread the UI thread as long as the result lives. Null: there is no display.
  std::function<std::shared_ptr<void>()> make_loop;
  std::function<bool()> start_browser;
  std::function<void()> stop_browser;
  std::function<void()> start_ui;  // the first window
  std::function<void()> stop_ui;
  std::function<void(const std::string& reason)> show_failure;  // of a start; waits for the user
};

// Runs the client in the main process: loop, threads, works of the start, windows, and all of it back in order. Main
// thread.
class Application {
 public:
  explicit Application(Frontend frontend);
  ~Application();
  static Application* GetCurrent();  // null on other threads

  int Run();  // the exit code: 0, or 1 when the start failed
  void Quit();

 private:
  // The steps, in the order in which they run.
  bool InitializeICU();
  void DoRunAsHost();
  void DoAsyncInitWorks();
  void RunWaitingTasks();
  void InitializeAfterStart();
  bool HostInitializeCef();
  void DispatchStartupWorks();
  void Shutdown();
  void Fail(const std::string& reason);

  const Frontend frontend_;
  int exit_code_ = 0;
  platform::RunLoop* run_loop_ = nullptr;  // the innermost of ours
  bool browser_started_ = false, ui_started_ = false;
  platform::WeakBinder weak_;
};

}  // namespace qx
