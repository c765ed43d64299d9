/*
 * Holds the state of the folder tree as one string in memory, which is loaded from the settings
 * and stored again by a task.
 */
#include "ui/mail_page/folder_tree_state.h"

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "storage/app/app_config_provider.h"

namespace ui {
namespace {

std::string account_list_status;

}  // namespace

const std::string& GetAccountListStatus() {
  return account_list_status;
}

void SetAccountListStatus(std::string state) {
  account_list_status = std::move(state);
}

void LoadAccountListStatus() {
  account_list_status = config::GetAppString("AccountListStatus");
}

platform::Task MakeAccountListStatusSaver() {
  // The task has its own copy, so later changes to the string do not reach it.
  return [state = account_list_status] {
    if (!storage::GetAppConfigProvider()->SetAccountListStatus(state)) LOG(ERROR) << "The folder tree was not stored.";
  };
}

}  // namespace ui
