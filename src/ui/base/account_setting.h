#pragma once

#include <cstdint>
#include <memory>
#include <set>

#include "platform/base/task.h"

namespace ui {

// What windows remember of each mail account: what was said and chosen about the room that its mails take. Kept in
// memory and stored with the global settings. UI thread.
struct AccountSetting {
  bool IsPreloadMailOnce = false;
  bool SetDefaultCapacity = false;
  bool HasChangeBackupCapacity = false;
  bool HasCleanMailSpace = false;
  bool NotShowSpaceTip = false;
  int32_t Capacity = 2;
};

std::shared_ptr<AccountSetting> GetAccountSetting(int64_t account);  // a new one has the values above
void LoadAccountSettings();                                          // at the start
platform::Task MakeAccountSettingsSaveTask();                        // for QX_DB; writes the values of now
void PruneAccountSettings(const std::set<int64_t>& accounts);        // forgets all others

}  // namespace ui
