/*
 * Fills the table of functions through which the engine drives the display, the browser and the
 * windows. The local functions are its larger entries, one for each stage from the loop to the end
 * of the UI; the rest point straight at platform and ui functions. The order of the stages is up
 * to the caller. Failures come back as values: a null loop, a text for the user from StartBrowser,
 * false from OpenUiResources.
 */
#include "library/frontend.h"

#include <cstdio>

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/base/task_runner.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/web/web_engine.h"
#include "platform/window/canvas.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/dialogs.h"
#include "platform/window/screen.h"
#include "shared/paths.h"
#include "shared/version.h"
#include "ui/application/connect_windows.h"
#include "ui/application/startup_report.h"
#include "ui/application/startup_window.h"
#include "ui/base/quit.h"
#include "ui/base/window_hooks.h"
#include "ui/base/windows_manager.h"
#include "ui/lock/app_locker_window.h"
#include "ui/mail_page/mail_page.h"
#include "ui/main_window/global_settings.h"
#include "ui/main_window/main_window.h"
#include "ui/maintenance/relocation_window.h"
#include "ui/maintenance/storage_optimization_window.h"
#include "ui/skin/ui_resources.h"
#include "ui/tray/tray_icon.h"

namespace library {
namespace {

// The shared_ptr<void> hides the type of the loop but still destroys it as a DesktopLoop. Null
// means that no display could be reached.
std::shared_ptr<void> MakeLoop() {
  platform::web::RegisterScheme("quorvane");
  auto loop = std::make_shared<platform::DesktopLoop>();
  if (loop->ok()) return loop;
  LOG(ERROR) << "There is no display";
  // No window can say it.
  fprintf(stderr, "Quorvane cannot reach the display. Start it in a desktop session, or with \"xvfb-run\".\n");
  return nullptr;
}

// Returns an empty text on success, otherwise the reason to show to the user.
std::string StartBrowser() {
  const bool started = platform::web::StartEngine({
      .gpu = config::GetAppBool("EnableGPU"),
      .cache_folder = shared::GetPath(shared::paths::DIR_WEB_CACHE),
      .data_folder = shared::GetPath(shared::paths::DIR_WEB_USER_DATA),
      .dictionary_folder =
          platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "res/dictionaries"),
      .accept_language = "zh-CN,zh;q=0.8,en-US;q=0.5,en;q=0.3",
      .product_token = shared::GetProductToken(),
  });
  if (started) return "";
  // The refusal to root has a text of its own, since a new installation would not cure it.
  return platform::web::IsRefusedToRoot() ? "出于安全原因，Quorvane 不能以 root 身份运行，请用普通用户启动"
                                          : "显示邮件的浏览器组件无法启动，重新安装后重试";
}

// The fonts of the system are read when the first text is measured.
void PrepareUi() {
  // Regular and bold are separate fonts, so each is measured once. The sample has Chinese and
  // Latin characters, so that both scripts are looked up.
  for (const bool bold : {false, true}) platform::MeasureText("邮箱 A", platform::GetFont({.bold = bold}), 0);
}

// Both entries are callbacks: no window is made and no idle time is read until the engine calls
// them.
qx::AppLockerDesktop GetLockDesktop() {
  return {.show_unlock_window = [] { ui::ShowAppLockerWindow(0, ui::AppLockerWindow::kUnlock); },
          .idle_ms = platform::GetIdleMs};
}

// The windows, the scale and the skin are set before the resources are opened; only that last step
// decides the result.
bool OpenUiResources() {
  ui::ConnectWindows();
  qx::ApplyDisplayScale(0);
  qx::SelectSkin("");
  return qx::InitUIResources();
}

void StartUi() {
  ui::LoadGlobalSettings();
  // A factory: each call makes a new page.
  ui::GetWindowHooks().make_mail_page = [] { return new ui::MailPage; };
  ui::RunStartupMigrationIfNeed();
}

// Puts off the tray icon, the autorun setting and the start of the engine until the main window
// has painted, so that they do not delay it. The engine comes last in the task. The lambda is
// mutable because it owns start_engine and calls it.
void AfterFirstPaint(platform::Task start_engine) {
  platform::Task rest = [start_engine = std::move(start_engine)]() mutable {
    ui::InitTrayIcon();
    ui::SyncAutoRunConfig();
    ui::OfferToDesktop();
    ui::ReportStart();
    start_engine();
  };
  if (ui::MainWindow* window = ui::MainWindow::Get()) return window->AfterFirstPaint(std::move(rest));
  // With no main window there is no paint to wait for. The work is posted, not run within this
  // call.
  platform::TaskRunner::Current()->Post(std::move(rest));
}

void StopUi() {
  ui::WindowsManager::GetInstance()->DestroyAllWindows();
  ui::GetTrayIcon()->Uninit();
}

}  // namespace

// The entries are functions to be called later, except the windows of the startup commands: these
// are fetched right here, before the application is constructed.
qx::Frontend MakeFrontend() {
  return {
      .make_loop = MakeLoop,
      .set_display_end = platform::SetDisplayEnd,
      .start_browser = StartBrowser,
      .stop_browser = platform::web::StopEngine,
      .prepare_ui = PrepareUi,
      .open_ui_resources = OpenUiResources,
      .get_lock_desktop = GetLockDesktop,
      .start_ui = StartUi,
      .after_first_paint = AfterFirstPaint,
      .end_with_session = ui::QuitWithSession,
      .stop_ui = StopUi,
      .show_failure = [](const std::string& reason) { platform::ShowErrorBox("Quorvane", reason); },
      .ask_to_retry = [](const std::string& reason) { return platform::AskInBox("Quorvane", reason, "重试", "退出"); },
      .close_dialogs = [] { platform::CloseDialogs(0); },
      .windows = ui::GetStartupCommandWindows(),
      .show_relocation = ui::ShowRelocation,
      .show_db_optimization = ui::ShowStorageOptimization,
  };
}

}  // namespace library
