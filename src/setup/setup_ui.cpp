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

enum class Next { kInstall, kUninstall, kNothing };

// The installed client is newer than this setup.
Next AskAboutNewerVersion() {
  auto* const box = new ui::MsgBox;
  box->SetIconType(ui::MsgBox::kIconWarning);
  box->SetTitleById("STRID_TIPS");
  box->SetSubjectById("STRID_SETUP_QUORVANE_HAS_INSTALLED");
  box->SetButtonTexts("STRID_OPEN_NEW_APP", "STRID_UNINSTALL", "");
  const int result = box->DoModal(0);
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
    ReleaseInstallerMutex();
    if (platform::StartProcess({setup, "--uninstall", "--verbose-logging"}) != 0) return Next::kNothing;
    AcquireInstallerMutex();
  }
  LOG(ERROR) << "Couldn't find setup.exe in version dir. so we use this setup to uninstall.";
  return Next::kUninstall;
}

void ShowFirst(ui::InstallerWindowEx* window) {
  if (!window->Create({})) return platform::RunLoop::QuitAll(0);
  window->CenterWindow();
  platform::ShowWindow(window->GetHandle(), platform::Show::kNormal);
}

void ShowSetupWindow() {
  ShowFirst(new ui::SetupWindow);
}

void ShowUninstallWindow() {
  ShowFirst(new ui::UninstallWindow);
}

// Another setup that was started asks for it.
bool RaiseWindow() {
  for (const char* name : {"SetupWindow", "UninstallWindow"}) {
    if (auto* window = ui::InstallerWindowRegistry::GetInstance()->FindWindow(name)) window->ActivateWindow();
  }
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
  Next next = install ? Next::kInstall : Next::kUninstall;
  if (install && InstallService::GetInstance()->install_type() == InstallService::kDown) next = AskAboutNewerVersion();
  SetupThreadManager* const threads = SetupThreadManager::GetInstance();
  if (next != Next::kNothing && threads->Start()) {
    platform::InstanceChannel channel;
    channel.Listen(kSetupWindowChannel, [](const std::string&) { return RaiseWindow(); });
    platform::RunLoop loop;
    next == Next::kInstall ? ShowSetupWindow() : ShowUninstallWindow();
    loop.Run();
    threads->Stop();
  }
  ui::ShutdownUiFramework();
  return true;
}

}  // namespace installer
