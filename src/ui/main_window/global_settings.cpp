/*
 * Loads and stores groups of settings, each a loader paired with a maker of savers.
 * SaveGlobalSettings calls the makers on the calling thread and then posts the tasks they return
 * to the database thread, to run in one transaction.
 */
#include "ui/main_window/global_settings.h"

#include <vector>

#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "ui/base/account_setting.h"
#include "ui/base/window_hooks.h"
#include "ui/editor/mail_write_configs.h"
#include "ui/fields/calendar_settings.h"
#include "ui/mail_page/folder_tree_state.h"

namespace ui {
namespace {

std::vector<SettingsGroup> GetGroups() {
  return {{LoadAccountSettings, MakeAccountSettingsSaveTask},
          {LoadCalendarSettings, SaveCalendarSettings},
          {LoadMailWriteConfigs, MakeMailWriteConfigsSaver},
          {LoadAccountListStatus, MakeAccountListStatusSaver}};
}

}  // namespace

void LoadGlobalSettings() {
  for (const SettingsGroup& group : GetGroups()) {
    if (group.load) group.load();
  }
}

void SaveGlobalSettings() {
  // Before the savers are made, so that accounts that are gone are no longer in what they store.
  PruneAccountSettings(cache::GetActiveAccountIds(false));
  std::vector<platform::Task> actions;
  // Made now and not in the posted task, so that they can read the settings on this thread.
  for (const SettingsGroup& group : GetGroups()) {
    if (group.make_saver) actions.push_back(group.make_saver());
  }
  shared::PostTaskToDb([actions = std::move(actions)]() mutable {
    // A group that fails says so itself, and costs the others nothing.
    const bool stored = storage::MainStorage::GetInstance()->ExecuteInTransaction([&actions] {
      for (platform::Task& action : actions) {
        if (action) action();
      }
      return true;
    });
    if (!stored) LOG(ERROR) << "The settings of the windows were not stored.";
  });
}

}  // namespace ui
