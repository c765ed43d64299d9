/*
 * Sets up and tears down the state that all windows share, and keeps the callback that makes
 * controls for elements the toolkit doesn't know.
 */
#include "ui/framework/framework.h"

#include "platform/base/log.h"
#include "platform/files/path.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/timer_manager.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

CreateControlCallback create_control_callback;

}  // namespace

void InitUiFramework(const std::string& default_folder, const std::string& override_folder,
                     const std::string& language_folder, CreateControlCallback create_control) {
  SetResourceFolders(default_folder, override_folder);
  create_control_callback = std::move(create_control);
  // Must come before global.xml is read, or it would wipe what that fills in. On a repeated start
  // it also makes font numbers begin at 0 again.
  ClearGlobalResources();
  WindowBuilder().Create("global.xml", {}, nullptr);  // makes no controls, but fills the tables
  const std::string texts = platform::JoinPath(language_folder, "zh_CN/gdstrings.ini");
  // Missing texts are only logged; the start goes on without them.
  if (!LoadLanguageFromFile(texts)) LOG(ERROR) << "No texts in " << texts;
}

void ShutdownUiFramework() {
  // Timers end first, while the pictures and tables that their callbacks may use still exist.
  TimerManager::GetInstance()->Shutdown();
  ClearImageCache();
  ClearGlobalResources();
  create_control_callback = {};
  SetResourceFolders({}, {});
  CloseResourcePackage();
}

Control* CreateControlByCallback(const std::string& element) {
  return create_control_callback ? create_control_callback(element) : nullptr;
}

}  // namespace ui
