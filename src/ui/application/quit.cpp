/*
 * Ends the client or starts it anew, saving drafts first. The end of a session waits for them at
 * most three seconds and then quits regardless, while a relaunch is given up when a draft cannot
 * be saved.
 */
#include "ui/application/quit.h"

#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "protocol/proxy/custom_proxy_manager.h"
#include "shared/thread_manager.h"
#include "shared/win.h"
#include "ui/base/windows_manager.h"
#include "ui/main_window/main_window.h"
#include "ui/main_window/unsaved_mails.h"

namespace ui {
namespace {

// Leaves quitting to the main window if there is one.
void QuitInOrder() {
  MainWindow* const window = GetMainWindow();
  window ? window->Quit() : QuitApplication();
}

}  // namespace

void QuitApplication() {
  WindowsManager::GetInstance()->DestroyAllWindows();
  platform::RunLoop::QuitAll(0);
}

// Always in a task of its own: the window that answers last is still at work.
void QuitWithSession() {
  constexpr int64_t kPatienceMs = 3000;
  // Posted before the saving begins, so a save that hangs cannot hold up the end of the session.
  shared::PostDelayedTask(shared::QX_MAIN, QuitInOrder, kPatienceMs);
  SaveAllDrafts([](bool all_saved) {
    if (!all_saved) LOG(ERROR) << "The session ends, and a draft is not saved";
    shared::PostTaskToMain(QuitInOrder);
  });
}

// Saves, then looks for unsaved mails once more in a later task, and starts over with the same
// command line until none is left.
void ReLaunchAppHelper(const platform::CommandLine& line) {
  const auto relaunch = [line] {
    if (!GetUnsavedMails().empty()) return ReLaunchAppHelper(line);  // begun while the others were saved
    QuitInOrder();
    shared::win::ReLaunchApp(proxy::WithCommandLineProxy(line));
  };
  shared::PostTaskToMain([relaunch] {
    SaveAllDrafts([relaunch](bool all_saved) {
      if (all_saved) {
        shared::PostTaskToMain(relaunch);
      } else {
        LOG(WARNING) << "No relaunch: a draft is not saved";
      }
    });
  });
}

void ReLaunchApp() {
  ReLaunchAppHelper(GetRelaunchCommandLine());
}

platform::CommandLine GetRelaunchCommandLine() {
  return platform::CommandLine(platform::CommandLine::ForProcess().program());
}

}  // namespace ui
