#include "setup/setup_ui.h"

#include "install/install_service.h"
#include "install/language_selector.h"
#include "install/setup_entry.h"
#include "install/setup_util.h"
#include "platform/base/log.h"
#include "platform/base/run_loop.h"
#include "platform/files/files.h"
#include "platform/system/instance_channel.h"
#include "platform/system/process.h"
#include "platform/window/desktop_loop.h"
#include "setup/msg_box.h"
#include "setup/setup_thread_manager.h"
#include "setup/setup_window.h"
#include "setup/skin_package.h"
#include "setup/uninstall_window.h"
#include "ui/framework/framework.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/resource_package.h"

namespace installer {
namespace {

// Another setup that was started asks for our window.
std::unique_ptr<platform::InstanceChannel> ListenToOthers() {
  auto channel = std::make_unique<platform::InstanceChannel>();
  channel->Listen(kSetupWindowChannel, [](const std::string&) {
    for (const char* name : {"SetupWindow", "UninstallWindow", "MsgBox"}) {
      if (auto* window = ui::InstallerWindowRegistry::GetInstance()->FindWindow(name)) window->ActivateWindow();
    }
    return true;
  });
  return channel;
}

enum class Next { kInstall, kUninstall, kNothing, kFailure };

// The installed client is newer than this setup. `channel`: the one that the installed setup listens to next.
Next AskAboutNewerVersion(std::unique_ptr<platform::InstanceChannel>* channel) {
  auto* const box = new ui::MsgBox;
  box->SetIconType(ui::MsgBox::kIconWarning);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SETUP_QUORVANE_HAS_INSTALLED");
  box->SetButtonTexts("STRID_OPEN_NEW_APP", "STRID_UNINSTALL", "");
  const int result = box->DoModal(0);
  if (result == ui::MsgBox::kNotShown) return Next::kFailure;
  if (result == ui::MsgBox::kYes) {
    InstallService::GetInstance()->set_launch_handled(LaunchClientAfterInstall());
    return Next::kNothing;
  }
  if (result != ui::MsgBox::kNo) {
    InstallService::GetInstance()->set_status(kNewerVersionStays);
    return Next::kNothing;
  }
  const std::string setup = GetInstalledSetupPath();
  if (!setup.empty() && platform::PathExists(setup)) {
    channel->reset();
    ReleaseInstallerMutex();
    if (platform::StartProcess({setup, "--uninstall", "--verbose-logging"}) != 0) return Next::kNothing;
    if (!AcquireInstallerMutex()) {
      InstallService::GetInstance()->set_status(kOtherInstallerRuns);
      return Next::kFailure;
    }
    *channel = ListenToOthers();
  }
  LOG(ERROR) << "Couldn't find setup.exe in version dir. so we use this setup to uninstall.";
  return Next::kUninstall;
}

// Until it is closed.
bool ShowFirst(ui::InstallerWindowEx* window) {
  platform::RunLoop loop;
  if (!window->Create({})) return false;
  window->CenterWindow();
  platform::ShowWindow(window->GetHandle(), platform::Show::kNormal);
  loop.Run();
  return true;
}

}  // namespace

std::string GetLanguageFolder() {
  return LanguageSelector::GetInstance()->offset() == 0 ? "default/lang/en/" : "default/lang/zh_CN/";
}

bool LoadSkinPackage() {
  if (ui::IsResourcePackageOpen()) return true;
  if (!ui::OpenResourcePackage(GetSkinPackage())) return false;
  ui::InitUiFramework("default", "", "default/lang", {});
  return ui::LoadLanguageFromFile(GetLanguageFolder() + "gdstrings.ini");
}

bool ShowSetupUI(bool install) {
  const platform::DesktopLoop desktop;
  if (!desktop.ok() || !LoadSkinPackage()) return false;
  std::unique_ptr<platform::InstanceChannel> channel = ListenToOthers();
  Next next = install ? Next::kInstall : Next::kUninstall;
  if (install && InstallService::GetInstance()->install_type() == InstallService::kDown) {
    next = AskAboutNewerVersion(&channel);
  }
  bool shown = next == Next::kNothing;
  SetupThreadManager* const threads = SetupThreadManager::GetInstance();
  if ((next == Next::kInstall || next == Next::kUninstall) && threads->Start()) {
    shown = next == Next::kInstall ? ShowFirst(new ui::SetupWindow) : ShowFirst(new ui::UninstallWindow);
    threads->Stop();
  }
  ui::ShutdownUiFramework();
  return shown;
}

}  // namespace installer
