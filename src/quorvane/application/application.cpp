/*
 * Takes the program from start to exit. Run starts the threads and ICU, then enters the main loop,
 * whose first task opens the lifespan works, shows the UI and finally starts the browser engine. A
 * step that fails reports through Fail, which sets the exit code, and the way out still leads
 * through Shutdown. Flags note what has been started, so that only that is stopped.
 */
#include "quorvane/application/application.h"

#include <unicode/uclean.h>

#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "quorvane/application/lifespan_works.h"
#include "shared/thread_manager.h"
#include "shared/version.h"

namespace qx {
namespace {

// Set only on the thread that creates the Application; GetCurrent() gives null on others. It must
// also be destroyed there, or the pointer would stay behind.
thread_local Application* current = nullptr;

}  // namespace

Application::Application(Frontend frontend) : frontend_(std::move(frontend)) {
  current = this;
}

Application::~Application() {
  current = nullptr;
}

Application* Application::GetCurrent() {
  return current;
}

void Application::Quit() {
  if (run_loop_) run_loop_->Quit();
}

int Application::Run() {
  std::shared_ptr<void> loop = frontend_.make_loop ? frontend_.make_loop() : std::make_shared<platform::PlainLoop>();
  // Nothing has been started yet, so there is nothing to shut down.
  if (!loop) return 1;
  VLOG(1) << "Starting thread manager...";
  shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
  auto* threads = shared::ThreadManager::GetInstance();
  if (threads->Start()) {
    VLOG(1) << "Entering main loop...";
    if (InitializeICU()) DoRunAsHost();
  } else {
    LOG(ERROR) << "Failed to start thread manager";
    Fail("系统资源不足，关闭其他程序后重试");
  }
  Shutdown();
  return exit_code_;
}

bool Application::InitializeICU() {
  UErrorCode status = U_ZERO_ERROR;
  u_init(&status);
  if (U_SUCCESS(status)) return true;
  LOG(ERROR) << "InitializeICU failed.";
  Fail("系统的语言数据（ICU）无法读取，重新安装后重试");
  return false;
}

void Application::DoRunAsHost() {
  platform::RunLoop loop;
  run_loop_ = &loop;
  // Posted and not called, so that the loop is already running when the works open and Quit() has
  // something to end.
  platform::TaskRunner::Current()->Post(weak_.Bind([this] { DoAsyncInitWorks(); }));
  loop.Run();
  // The loop is a local; a Quit() after this point must find null.
  run_loop_ = nullptr;
}

void Application::DoAsyncInitWorks() {
  std::string reason;
  if (!OpenWorks(GetLifespanWorks(), &reason)) {
    Fail(reason);
    return Quit();
  }
  RunWaitingTasks();
  InitializeAfterStart();
}

// What the works posted here meanwhile fills the caches that everything after this reads.
void Application::RunWaitingTasks() {
  platform::RunLoop loop;
  // Queued behind the tasks that are already waiting, so these run before the inner loop ends.
  // What they post themselves comes after it and is left to the main loop.
  platform::TaskRunner::Current()->Post([&loop] { loop.Quit(); });
  loop.Run();
}

// The browser engine takes longer to start than all the rest, so the first window is painted before it.
void Application::InitializeAfterStart() {
  DispatchStartupWorks();
  if (frontend_.start_ui) {
    // Set before the call, so Shutdown also stops a UI that asked to quit while starting.
    ui_started_ = true;
    frontend_.start_ui();
  }
  constexpr int64_t kPaintMs = 1;
  platform::TaskRunner::Current()->PostDelayed(kPaintMs, weak_.Bind([this] {
    if (!HostInitializeCef()) Quit();
  }));
}

bool Application::HostInitializeCef() {
  if (!frontend_.start_browser) return true;
  browser_started_ = frontend_.start_browser();
  if (browser_started_) return true;
  LOG(ERROR) << "HostInitializeCef"
             << " failed";
  Fail("显示邮件的浏览器组件无法启动，重新安装后重试");
  return false;
}

void Application::DispatchStartupWorks() {
  LOG(INFO) << "Initialization done";
}

// Also runs after a failed start, so CloseWorks must cope with works that were never opened. The
// threads stop last, since the parts before them may still need them while closing.
void Application::Shutdown() {
  CloseWorks(GetLifespanWorks());
  if (browser_started_) frontend_.stop_browser();
  if (ui_started_) frontend_.stop_ui();
  VLOG(1) << "Leave main loop";
  shared::ThreadManager::GetInstance()->Stop();
  VLOG(1) << "Thread manager stopped";
}

// Only records and shows the failure; ending the loop is left to the caller.
void Application::Fail(const std::string& reason) {
  exit_code_ = 1;
  LOG(ERROR) << "The start failed: " << reason;
  if (frontend_.show_failure) frontend_.show_failure(reason);
}

}  // namespace qx
