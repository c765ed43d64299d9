/*
 * Warns that a disk is short of room, in one of two wordings chosen by type_, and offers the way
 * to the settings where the data can be moved. CheckDiskBeforeAddAccount compares the room on the
 * data folder's disk with a threshold and opens the box itself when there is too little.
 * ShowRelocationBox keeps to a single box. Both buttons close it, and only the change button goes
 * on to the settings.
 */
#include "ui/maintenance/relocation_box.h"

#include "model/cache/accounts.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "ui/base/main_window_base.h"
#include "ui/base/sys_setting.h"
#include "ui/framework/label.h"
#include "ui/maintenance/disk_check.h"
#include "ui/utils/mail_window_util.h"

namespace ui {

void RelocationBox::InitWindow() {
  SetTextId("STRID_TIPS");
  const bool usage = type_ == kUsage;
  FindControl<Label>("tip1")->SetTextId(usage ? "STRID_RELOCATION_TIPS_USAGE_TIP1"
                                              : "STRID_RELOCATION_TIPS_ADD_ACCOUNT_TIP1");
  FindControl<Label>("tip2")->SetTextId(usage ? "STRID_RELOCATION_TIPS_USAGE_TIP2"
                                              : "STRID_RELOCATION_TIPS_ADD_ACCOUNT_TIP2");
  FindControl("no_more")->SetVisible(usage);
  // Builds both handlers: ticking the box stores false for CheckDiskNotify, clearing it stores
  // true again.
  const auto remember = [](bool notify) {
    return [notify](const EventArgs&) {
      SetSysSetting(&config::SysSettingConfigValue::CheckDiskNotify, notify);
      return true;
    };
  };
  FindControl("no_more")->AttachSelect(remember(false));
  FindControl("no_more")->AttachUnSelect(remember(true));
}

void RelocationBox::OnClick(const std::string& name) {
  if (name != "btn_change" && name != "btn_cancel") return;
  Close(1);
  // With no account the main window is not even looked up, so the change button then just closes
  // the box.
  MainWindowBase* const window = cache::GetAccountCount() > 0 ? GetMainWindow() : nullptr;
  if (name == "btn_change" && window) window->GotoSettingsLabel("relocation");
}

void ShowRelocationBox(WindowId owner, RelocationBox::Type type) {
  if (DialogWindow::ActivateOpen(RelocationBox::kName)) return;
  auto* const box = new RelocationBox(type);
  if (box->CreateOver(owner)) box->ShowAsModal();
}

bool CheckDiskBeforeAddAccount() {
  const std::string folder = config::GetAppString("DataPath");
  // Without accounts there is nothing to move, and the first one chooses its disk itself.
  if (folder.empty() || cache::GetAccountCount() == 0) return true;
  if (!folder.starts_with('/')) {
    LOG(ERROR) << "Fault path: " << folder;
    return true;
  }
  const int64_t free = platform::FreeBytes(folder);
  // A result of zero or less does not hold the user back; only a known shortage does.
  if (free <= 0 || free >= GetRelocationThreshold(kLevelAddAccount)) return true;
  ShowRelocationBox(GetMainWindowHWND(), RelocationBox::kAddAccount);
  return false;
}

}  // namespace ui
