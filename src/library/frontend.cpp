#include "library/frontend.h"

#include <cstdio>

#include "platform/base/log.h"
#include "platform/web/web_engine.h"
#include "platform/window/canvas.h"
#include "platform/window/desktop_loop.h"
#include "platform/window/dialogs.h"
#include "quorvane/config/config_service_manager.h"
#include "shared/paths.h"
#include "shared/version.h"
#include "ui/application/ui_resources.h"
#include "ui/start_window/start_window.h"

namespace library {
namespace {

std::shared_ptr<void> MakeLoop() {
  platform::web::RegisterScheme("quorvane");
  auto loop = std::make_shared<platform::DesktopLoop>();
  if (loop->ok()) return loop;
  LOG(ERROR) << "There is no display";
  // No window can say it.
  fprintf(stderr, "Quorvane cannot reach the display. Start it in a desktop session, or with \"xvfb-run\".\n");
  return nullptr;
}

bool StartBrowser() {
  return platform::web::StartEngine({
      .gpu = config::GetAppBool("EnableGPU"),
      .cache_folder = shared::GetPath(shared::paths::DIR_WEB_CACHE),
      .data_folder = shared::GetPath(shared::paths::DIR_WEB_USER_DATA),
      .accept_language = "zh-CN,zh;q=0.8,en-US;q=0.5,en;q=0.3",
      .product_token = shared::GetProductToken(),
  });
}

// The fonts of the system are read when the first text is measured.
void PrepareUi() {
  for (const bool bold : {false, true}) platform::MeasureText("邮箱 A", platform::GetFont({.bold = bold}), 0);
}

void StartUi() {
  qx::ApplyDisplayScale(0);
  qx::SelectSkin("");
  qx::InitUIResources();
  ui::OpenStartWindow();
}

void StopUi() {
  ui::CloseStartWindow();
  qx::ReleaseUIResources();
}

}  // namespace

qx::Frontend MakeFrontend() {
  return {
      .make_loop = MakeLoop,
      .start_browser = StartBrowser,
      .stop_browser = platform::web::StopEngine,
      .prepare_ui = PrepareUi,
      .start_ui = StartUi,
      .stop_ui = StopUi,
      .show_failure = [](const std::string& reason) { platform::ShowErrorBox("Quorvane", reason); },
      .close_dialogs = [] { platform::CloseDialogs(0); },
      .windows = {.activate =
                      [](const std::string& name) { return name == "EntranceWindow" && ui::ActivateStartWindow(); }},
  };
}

}  // namespace library
