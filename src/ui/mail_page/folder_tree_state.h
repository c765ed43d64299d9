#pragma once

#include <string>

#include "platform/base/task.h"

// Which folders of the tree are open and how they are sorted, as it is stored; see MailTabPage::GetTreeState. UI
// thread.
namespace ui {

const std::string& GetAccountListStatus();
void SetAccountListStatus(std::string state);

// For the settings of the windows (main_window/global_settings.h).
void LoadAccountListStatus();
platform::Task MakeAccountListStatusSaver();

}  // namespace ui
