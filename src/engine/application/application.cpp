#include "engine/application/application.h"

#include <unicode/uclean.h>

#include "engine/application/connect_rooms.h"
#include "engine/application/lifespan_works.h"
#include "engine/application/run_modes.h"
#include "engine/application/session_end_monitor.h"
#include "engine/application/startup_state.h"
#include "engine/application/startup_works.h"
#include "engine/pages/scheme_handler.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/usage/statistics.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "protocol/base/operation_manager.h"
#include "shared/channel_name.h"
#include "shared/paths.h"
#include "shared/profile.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "shared/win.h"

namespace qx {
namespace {

thread_local Application* current = nullptr;

// What the browser engine kept does not outlive a change of the system under it.
void ResetWebFolderOnVersionChange() {
  const std::string stamp = shared::win::GetOSVersionString();
  const std::string web = shared::GetPath(shared::paths::DIR_WEB);
  const std::string stamp_file = shared::GetPath(shared::paths::FILE_STARTUP);
  if (platform::ReadFile(stamp_file, 65536) == stamp) return;
  if (platform::IsFolder(web)) {
    if (platform::DeletePath(web, true)) {
      LOG(INFO) << "Delete web dir success!";
    } else {
      PLOG(ERROR) << "Delete web dir failed: " << web;
    }
  }
  platform::CreateFolder(platform::FolderOf(stamp_file));
  platform::WriteFile(stamp_file, stamp);
}

}  // namespace

Application::Application(Frontend frontend, std::unique_ptr<Services> services) : frontend_(std::move(frontend)) {
  SetServices(std::move(services));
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
  if (!loop) return 1;
  if (frontend_.set_display_end) frontend_.set_display_end([this] { EndWithDisplay(); });
  ConnectRooms();
  session_end_monitor_ = std::make_unique<SessionEndMonitor>([this] { EndWithSession(); });
  if (BecomeTheOnlyOne() && FindData() && LockData()) {
    ResetWebFolderOnVersionChange();
    VLOG(1) << "Starting thread manager...";
    shared::SetAppVersionGetter(shared::CurrentModuleVersionGetter);
    if (shared::ThreadManager::GetInstance()->Start()) {
      VLOG(1) << "Entering main loop...";
      if (InitializeICU()) DoRunAsHost();
    } else {
      LOG(ERROR) << "Failed to start thread manager";
      Fail("系统资源不足，关闭其他程序后重试");
    }
    Shutdown();
  }
  data_lock_.Release();
  startup_command_host_.reset();
  session_end_monitor_.reset();
  if (frontend_.set_display_end) frontend_.set_display_end({});
  return exit_code_;
}

// Before anything is opened: of two starts at the same moment only one may go on.
bool Application::BecomeTheOnlyOne() {
  startup_command_host_ = std::make_unique<StartupCommandHost>(frontend_.windows);
  if (startup_command_host_->Create()) return true;
  LOG(WARNING) << "Another copy has just started";
  const std::string line = platform::CommandLine::ForProcess().ToString();
  if (platform::InstanceChannel::Send(shared::kInstanceChannelName, line) == true) return false;
  const std::string folder = platform::GetKnownFolder(platform::KnownFolder::kRuntime);
  Fail(platform::CanCreateIn(folder) ? "Quorvane 正在启动，请稍后重试" : "无法写入文件夹 " + folder);
  return false;
}

// Without its disk the client would greet a new user, and whatever he did then would be missing when the disk is back.
bool Application::FindData() {
  std::string missing = shared::FindMissingDataPath();
  for (; !missing.empty(); missing = shared::FindMissingDataPath()) {
    LOG(ERROR) << "The data are not there: " << missing;
    const std::string reason = "找不到存放邮件的文件夹 " + missing + "。连接它所在的磁盘后重试";
    bool again = false;
    if (frontend_.ask_to_retry) RunDialog([&] { again = frontend_.ask_to_retry(reason); });
    if (again) continue;
    exit_code_ = 1;
    return false;
  }
  shared::RememberDataDisk();
  const std::string folder = shared::ReadDataPathFromProfile();
  if (folder.empty()) return true;
  shared::RegisterPathProvider(folder);  // its disk may have come since the process began
  StartupState::GetInstance()->first_run = !platform::PathExists(shared::GetPath(shared::paths::FILE_APP_DB));
  return true;
}

// Clients find each other by the folder of the session, which differs after "su" or in a container; the data do not.
bool Application::LockData() {
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  if (folder.empty() || !platform::CreateFolder(folder) ||
      data_lock_.Take(platform::JoinPath(folder, "lock")) != platform::FileLock::kHeldByOther) {
    return true;  // what is wrong with the folder is found when it is used
  }
  Fail("Quorvane 已在另一个会话中运行，正在使用 " + folder);
  return false;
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
  if (!CheckRelocation() && !CheckDBOptimization()) {
    platform::TaskRunner::Current()->Post(weak_.Bind([this] { DoAsyncInitWorks(); }));
  }
  loop.Run();
  run_loop_ = nullptr;
}

bool Application::CheckRelocation() {
  if (!frontend_.show_relocation) return false;
  const std::string destination = GetRelocationDestination(platform::CommandLine::ForProcess());
  if (destination.empty()) return false;
  run_mode_ = kRelocation;
  shared::PostTaskForResult(shared::QX_DB, QueryRelocation, weak_.Bind([=, this](const storage::RelocationInfo& info) {
    DidQueryRelocation(info, destination);
  }));
  return true;
}

void Application::DidQueryRelocation(const storage::RelocationInfo& info, const std::string& destination) {
  ui_started_ = true;
  frontend_.show_relocation(info, CanRelocate(info, destination) ? destination : "");
}

bool Application::CheckDBOptimization() {
  if (!frontend_.show_db_optimization) return false;
  const auto job = GetDBOptimization(platform::CommandLine::ForProcess());
  if (!job) return false;
  run_mode_ = kDBOptimization;
  const auto show = [this, job](const storage::RelocationInfo& info) {
    ui_started_ = true;
    frontend_.show_db_optimization(info, job->kind, job->value);
  };
  shared::PostTaskForResult(shared::QX_DB, ReadLook, weak_.Bind(show));
  return true;
}

void Application::DoAsyncInitWorks() {
  std::string reason;
  if (!OpenWorks(GetLifespanWorks(), &reason, frontend_.prepare_ui)) {
    Fail(reason);
    return Quit();
  }
  RunWaitingTasks();
  if (session_end_monitor_->ending()) return;
  // The engine is only looked for here. Before the first window, which may ask for a page at once.
  if (!HostInitializeCef() || !OpenUiResources() || !StartAppLocker()) return Quit();
  InitializeAfterStart();
}

// What the works posted here meanwhile fills the caches that everything after this reads.
void Application::RunWaitingTasks() {
  platform::RunLoop loop;
  platform::TaskRunner::Current()->Post([&loop] { loop.Quit(); });
  loop.Run();
}

bool Application::OpenUiResources() {
  if (!frontend_.open_ui_resources || frontend_.open_ui_resources()) return true;
  Fail("界面资源（package.zip）缺失或已损坏，重新安装后重试");
  return false;
}

// Before the first window, so that a locked client shows nothing even for a moment.
bool Application::StartAppLocker() {
  AppLocker* locker = AppLocker::GetInstance();
  if (frontend_.get_lock_desktop) locker->SetDesktop(frontend_.get_lock_desktop());
  if (locker->Start()) return true;
  Fail("邮箱已加锁，此版本无法输入解锁密码。请用设置密码的版本解锁并关闭安全锁，数据没有改动");
  return false;
}

// The first window is painted before anything else starts.
void Application::InitializeAfterStart() {
  if (frontend_.start_ui) {
    ui_started_ = true;
    frontend_.start_ui();
  }
  platform::Task rest = weak_.Bind([this] { InitializeAfterFirstPaint(); });
  if (frontend_.after_first_paint) return frontend_.after_first_paint(std::move(rest));
  platform::TaskRunner::Current()->Post(std::move(rest));
}

void Application::InitializeAfterFirstPaint() {
  DispatchStartupWorks();
  session_end_monitor_->Hold();
  startup_command_host_->Open();
}

bool Application::HostInitializeCef() {
  if (!frontend_.start_browser) return true;
  const std::string reason = frontend_.start_browser();
  browser_started_ = reason.empty();
  internal::SchemeHandlerFactory::Install();
  if (browser_started_) return true;
  LOG(ERROR) << "HostInitializeCef"
             << " failed";
  Fail(reason);
  return false;
}

void Application::EndWithSession() {
  if (frontend_.close_dialogs) frontend_.close_dialogs();
  if (!ui_started_ || !frontend_.end_with_session) return platform::RunLoop::QuitAll(0);
  if (!std::exchange(saving_for_end_, true)) frontend_.end_with_session();
}

// No window can be used any more, and no loop around this call is returned to. What the user was writing is saved here.
void Application::EndWithDisplay() {
  if (!run_loop_) return;  // nothing is open yet, or all is saved
  LOG(WARNING) << "The display has ended, and the client with it";
  if (ui_started_ && frontend_.end_with_session) {
    platform::RunLoop loop;
    if (!std::exchange(saving_for_end_, true)) frontend_.end_with_session();
    loop.Run();
  }
  DispatchFinalizationWorks();
}

void Application::Shutdown() {
  DispatchFinalizationWorks();
  if (browser_started_) frontend_.stop_browser();
  if (ui_started_ && frontend_.stop_ui) frontend_.stop_ui();
  VLOG(1) << "Leave main loop";
  shared::ThreadManager::GetInstance()->Stop();
  VLOG(1) << "Thread manager stopped";
}

// The user's data first: the end of the session waits a few seconds at most.
void Application::DispatchFinalizationWorks() {
  if (run_mode_ == kRelocation) {
    CloseWorks({{shared::QX_DB, {}, [] { storage::RelocationStorage::GetInstance()->Close(); }}});
  } else if (run_mode_ == kNormal) {
    ChangesInParts::GetInstance()->Finish();
    config::ConfigServiceManager::GetInstance()->FlushAll();
    GetServices().import->Quit();
    cache::GetPhotoCache()->Save();
    Statistics::SaveStat();
    // A mail that is being sent gets its few seconds, and is written down as sent.
    mail::AsyncMailOperationManager::Shutdown();
    CloseWorks(GetLifespanWorks());
  }
  session_end_monitor_->Release();
}

void Application::Fail(const std::string& reason) {
  exit_code_ = 1;
  LOG(ERROR) << "The start failed: " << reason;
  if (frontend_.show_failure) RunDialog([&] { frontend_.show_failure(reason); });
}

// In a loop of ours, without which no task would run, and no request to end be heard.
void Application::RunDialog(const std::function<void()>& show) {
  platform::RunLoop loop;
  platform::WeakBinder binder;
  platform::TaskRunner::Current()->Post(binder.Bind([&] {
    show();
    loop.Quit();
  }));
  loop.Run();
}

}  // namespace qx
