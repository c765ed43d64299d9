#include "install/desktop_steps.h"

#include "install/app_distribution.h"
#include "install/master_preferences.h"
#include "install/result.h"
#include "install/setup_notifier.h"
#include "install/setup_util.h"
#include "install/shell_util.h"
#include "install/shortcuts.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/autostart.h"

namespace installer {
namespace {

using platform::JoinPath;

void CreateShortcutAndLog(ShortcutLocation location, const ShortcutSpec& spec, ShortcutOperation operation) {
  const bool done = WriteShortcut(location, spec, operation);
  if (!done) {
    LOG(WARNING) << "Failed: shortcut " << location << " to " << spec.target
                 << (operation == kReplaceExisting ? " (maybe the shortcut doesn't exist?)" : "");
  }
}

void InstallShortcuts(const DesktopSteps& steps, ShortcutOperation operation) {
  const auto unwanted = [&](const char* key) { return steps.preferences.GetBool(key).value_or(false); };
  if (unwanted("do_not_create_any_shortcuts")) return;
  const ShortcutSpec client = {.target = steps.state.launcher(),
                               .description = AppDistribution::GetShortDescription(),
                               .icon = ShellUtil::GetIconFile()};
  if (!unwanted("do_not_create_desktop_shortcut") || operation == kReplaceExisting) {
    CreateShortcutAndLog(kDesktop, client, operation);
  }
  CreateShortcutAndLog(kStartMenuFolder, client, operation);
  ShortcutSpec sender = client;
  sender.arguments = {"--send-as-attachment", "%F"};
  CreateShortcutAndLog(kSendTo, sender, operation);
  const std::string setup = JoinPath(steps.state.SetupFolder(steps.version), "setup");
  if (!platform::PathExists(setup)) return;
  CreateShortcutAndLog(kStartMenuFolder,
                       {.target = setup,
                        .arguments = {"--uninstall", "--verbose-logging"},
                        .description = AppDistribution::GetUninstallShortcutName(),
                        .icon = ShellUtil::GetIconFile(),
                        .name = AppDistribution::GetUninstallShortcutName()},
                       operation);
}

// The client would draw it when it starts; until then the menu had none.
void InstallIcon(const DesktopSteps& steps) {
  const std::string source = JoinPath(steps.state.PathOf(steps.version.ToString()), "quorvane.png");
  const std::string icon = ShellUtil::GetIconFile();
  if (platform::PathExists(source) && platform::CreateFolder(platform::FolderOf(icon)))
    platform::CopyPath(source, icon);
}

void RegisterAsMailClient(const DesktopSteps& steps, bool make_default) {
  const std::string program = steps.state.launcher();
  VLOG(1) << "Registering Quorvane as mail client: " << program;
  const bool done = make_default
                        ? ShellUtil::SetAsDefaultMailClient(ShellUtil::kCurrentUser | ShellUtil::kLocalMachine, program)
                        : ShellUtil::RegisterMailClient(program);
  if (!done) LOG(ERROR) << "Register as mail client failed.";
}

void SetAutoRun(const DesktopSteps& steps) {
  const std::optional<bool> wanted = steps.preferences.GetBool("auto_run");
  if (!wanted) return;
  const std::string name = AppDistribution::GetVisibleName();
  if (*wanted &&
      !platform::SetAutostart(name, AppDistribution::GetDesktopName(), {steps.state.launcher(), "--auto-run"})) {
    LOG(ERROR) << "RegisterAutoRunOnStartup fail.";
  } else if (!*wanted && !platform::RemoveAutostart(name)) {
    LOG(ERROR) << "UnRegisterAutoRunOnStartup fail.";
  }
}

}  // namespace

void TellDesktop(const DesktopSteps& steps) {
  const bool silent = steps.line.Has("silent-install");
  const bool is_new = steps.result == kFirstInstall || steps.result == kRepaired || !steps.state.installed().version;
  InstallIcon(steps);
  InstallShortcuts(steps, is_new ? kCreateAlways : kReplaceExisting);
  SetupNotifier::GetInstance()->NotifyProgress(90);

  const auto wants = [&](const char* key) { return steps.preferences.GetBool(key).value_or(false); };
  const bool over_another = steps.result == kRepaired || steps.result == kUpdated || steps.result == kDowngraded;
  RegisterAsMailClient(
      steps, (over_another && wants("make_quorvane_default_for_user")) || (wants("make_quorvane_default") && !silent));
  if (!silent || steps.line.Has("quorvane-channel")) {
    const std::string channel = steps.line.Value("quorvane-channel");
    if (!SetChannel(channel)) LOG(ERROR) << "Set channel failed: " << channel;
  }
  if (!silent) SetAutoRun(steps);
}

}  // namespace installer
