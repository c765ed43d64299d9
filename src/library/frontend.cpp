#include "library/frontend.h"

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/system/instance_channel.h"
#include "platform/system/session.h"
#include "platform/web/web_engine.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/dialogs.h"
#include "shared/channel_name.h"
#include "shared/paths.h"
#include "shared/version.h"
#include "ui/start_window/start_window.h"

namespace library {
namespace {

// The main thread's loop, with what reaches the client from outside: a second start, the end of the session, a signal.
class MainLoop final : public platform::SessionObserver {
 public:
  MainLoop() { platform::SessionObservers().Add(this); }
  ~MainLoop() override { platform::SessionObservers().Remove(this); }
  // False: another copy runs, or there is no display.
  bool Start() {
    if (!loop_.ok()) {
      LOG(ERROR) << "There is no display";
      return false;
    }
    // Before anything is opened: of two starts at the same moment only one may go on.
    const auto received = [](const std::string& line) {
      LOG(INFO) << "Another start: " << platform::CommandLine::Parse(line).words().size() << " words";
      ui::ActivateStartWindow();
      return true;
    };
    if (channel_.Listen(shared::kInstanceChannelName, received)) return true;
    LOG(WARNING) << "Another copy has just started";
    platform::InstanceChannel::Send(shared::kInstanceChannelName, platform::CommandLine::ForProcess().ToString());
    return false;
  }

 private:
  void OnSessionEnding() override {
    LOG(INFO) << "Asked to end";
    platform::CloseDialogs(0);
    platform::RunLoop::QuitAll(0);
  }
  platform::DesktopLoop loop_;
  platform::InstanceChannel channel_;
};

std::shared_ptr<void> MakeLoop() {
  platform::web::RegisterScheme("quorvane");
  auto loop = std::make_shared<MainLoop>();
  return loop->Start() ? loop : nullptr;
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
