#include "library/frontend.h"

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/system/session.h"
#include "platform/web/web_engine.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/dialogs.h"
#include "shared/paths.h"
#include "shared/version.h"
#include "ui/start_window/start_window.h"

namespace library {
namespace {

// The main thread's loop, and the quitting that the desktop or a signal asks for.
class MainLoop final : public platform::SessionObserver {
 public:
  MainLoop() { platform::SessionObservers().Add(this); }
  ~MainLoop() override { platform::SessionObservers().Remove(this); }
  bool ok() const { return loop_.ok(); }

 private:
  void OnSessionEnding() override {
    LOG(INFO) << "Asked to end";
    platform::CloseDialogs(0);
    platform::RunLoop::QuitAll(0);
  }
  platform::DesktopLoop loop_;
};

std::shared_ptr<void> MakeLoop() {
  platform::web::RegisterScheme("quorvane");
  auto loop = std::make_shared<MainLoop>();
  if (loop->ok()) return loop;
  LOG(ERROR) << "There is no display";
  return nullptr;
}

bool StartBrowser() {
  return platform::web::StartEngine({
      .cache_folder = shared::GetPath(shared::paths::DIR_WEB_CACHE),
      .data_folder = shared::GetPath(shared::paths::DIR_WEB_USER_DATA),
      .accept_language = "zh-CN,zh;q=0.8,en-US;q=0.5,en;q=0.3",
      .product_token = shared::GetProductToken(),
  });
}

}  // namespace

qx::Frontend MakeFrontend() {
  return {
      .make_loop = MakeLoop,
      .start_browser = StartBrowser,
      .stop_browser = platform::web::StopEngine,
      .start_ui = ui::OpenStartWindow,
      .stop_ui = ui::CloseStartWindow,
      .show_failure = [](const std::string& reason) { platform::ShowErrorBox("Quorvane", reason); },
  };
}

}  // namespace library
