#include "ui/base/quit.h"

#include "engine/sending/mail_send_service.h"
#include "install/setup_util.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/files/known_folders.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/thread_manager.h"
#include "shared/win.h"
#include "ui/base/main_window_base.h"
#include "ui/base/resume_point.h"
#include "ui/base/unsaved_mails.h"
#include "ui/base/windows_manager.h"

namespace ui {
namespace {

void QuitInOrder() {
  MainWindowBase* const window = GetMainWindow();
  window ? window->Quit() : QuitApplication();
}

// A mail that is being sent gets some time. One that is cut off all the same is told of at the next start.
void RunAfterSending(std::function<void()> next) {
  constexpr int64_t kPatienceMs = 30'000;
  if (!GetMainWindow() || !qx::IsSendingMails()) return next();
  const auto once = [next = std::move(next), done = std::make_shared<bool>(false)] {
    if (!std::exchange(*done, true)) next();
  };
  qx::AwaitSentMails([once](bool) { shared::PostTaskToMain(once); });
  shared::PostDelayedTask(shared::QX_MAIN, once, kPatienceMs);
}

// `drafts`: those that were open.
void SaveAndReLaunch(const platform::CommandLine& line, const std::shared_ptr<std::vector<entity::MailKey>>& drafts) {
  const auto relaunch = [=] {
    if (!GetUnsavedMails().empty()) return SaveAndReLaunch(line, drafts);  // begun while the others were saved
    platform::CommandLine next = proxy::WithCommandLineProxy(line);
    ResumePoint::Take(*drafts).AddTo(&next);
    QuitInOrder();
    // Or the version before an update would start once more.
    installer::SwapLauncherExecutable(platform::GetKnownFolder(platform::KnownFolder::kProgram));
    shared::win::ReLaunchApp(next);
  };
  const auto did_save = [relaunch](bool all_saved) {
    if (all_saved) {
      shared::PostTaskToMain([relaunch] { RunAfterSending(relaunch); });
    } else {
      LOG(WARNING) << "No relaunch: a draft is not saved";
    }
  };
  shared::PostTaskToMain([=] { SaveAllDrafts(did_save, drafts); });
}

}  // namespace

void QuitApplication() {
  WindowsManager::GetInstance()->DestroyAllWindows();
  platform::RunLoop::QuitAll(0);
}

// Always in a task of its own: the window that answers last is still at work. What the user has just done in a page,
// such as moving an event, is still on its way here.
void QuitWithSession() {
  constexpr int64_t kPatienceMs = 3000, kOnItsWayMs = 200;
  shared::PostDelayedTask(shared::QX_MAIN, QuitInOrder, kPatienceMs);
  SaveAllDrafts([](bool all_saved) {
    if (!all_saved) LOG(ERROR) << "The session ends, and a draft is not saved";
    shared::PostDelayedTask(shared::QX_MAIN, QuitInOrder, kOnItsWayMs);
  });
}

void ReLaunchAppHelper(const platform::CommandLine& line) {
  SaveAndReLaunch(line, std::make_shared<std::vector<entity::MailKey>>());
}

void ReLaunchApp() {
  ReLaunchAppHelper(GetRelaunchCommandLine());
}

platform::CommandLine GetRelaunchCommandLine() {
  return platform::CommandLine(platform::CommandLine::ForProcess().program());
}

}  // namespace ui
