/*
 * Keeps one AccountSetting per account id in a map that lasts as long as the process, and turns it
 * into JSON text and back. Loading and saving both walk the fields through ForEachValue, so the
 * two directions share one list of keys. The map has no lock, which is why the save task carries
 * finished text and does not touch the map.
 */
#include "ui/base/account_setting.h"

#include <map>
#include <string>

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "storage/app/app_config_provider.h"

namespace ui {
namespace {

using shared::Json;

std::map<int64_t, std::shared_ptr<AccountSetting>>& GetSettings() {
  static std::map<int64_t, std::shared_ptr<AccountSetting>> settings;
  return settings;
}

// A new field of AccountSetting is neither stored nor read until it has a line here.
template <class Visit>
void ForEachValue(AccountSetting* setting, const Visit& visit) {
  visit("IsPreloadMailOnce", &setting->IsPreloadMailOnce);
  visit("SetDefaultCapacity", &setting->SetDefaultCapacity);
  visit("HasChangeBackupCapacity", &setting->HasChangeBackupCapacity);
  visit("HasCleanMailSpace", &setting->HasCleanMailSpace);
  visit("NotShowSpaceTip", &setting->NotShowSpaceTip);
  visit("Capacity", &setting->Capacity);
}

}  // namespace

std::shared_ptr<AccountSetting> GetAccountSetting(int64_t account) {
  // An unknown account gets an empty slot here, filled on the next line, so merely asking adds an
  // entry that the next save writes.
  std::shared_ptr<AccountSetting>& setting = GetSettings()[account];
  if (!setting) setting = std::make_shared<AccountSetting>();
  return setting;
}

void LoadAccountSettings() {
  const std::string text = config::GetAppString("AccountSetting");
  if (text.empty()) return;
  const Json stored = shared::JsonRead(text);
  for (const Json& entry : stored.items()) {
    const int64_t account = entry.Get("AccountId", int64_t{0});
    // An entry without an id reads as 0 and is dropped here.
    if (account <= 0) continue;
    const auto setting = std::make_shared<AccountSetting>();
    ForEachValue(setting.get(), [&entry](const char* key, auto* value) { entry.Get(key, value); });
    // Replaces the pointer: whoever already holds the former object changes something that is no
    // longer saved.
    GetSettings()[account] = setting;
  }
}

platform::Task MakeAccountSettingsSaveTask() {
  Json list = Json::MakeArray();
  for (const auto& [account, setting] : GetSettings()) {
    Json entry;
    entry.Set("AccountId", Json::Number(account));
    ForEachValue(setting.get(), [&entry](const char* key, const auto* value) { entry.Set(key, *value); });
    list.Add(std::move(entry));
  }
  // The text is made now, on the calling thread; changes after this need a new task.
  return [text = shared::JsonWrite(list)] {
    storage::AppConfigProvider* const provider = storage::GetAppConfigProvider();
    if (!provider || !provider->SetAccountSetting(text)) LOG(ERROR) << "The settings of the accounts were not stored.";
  };
}

void PruneAccountSettings(const std::set<int64_t>& accounts) {
  std::erase_if(GetSettings(), [&](const auto& entry) { return !accounts.contains(entry.first); });
}

}  // namespace ui
