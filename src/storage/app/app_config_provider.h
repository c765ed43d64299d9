#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/base/kv_provider.h"

namespace storage {

// Settings of the application that storages and the start read directly. What is missing is "" or 0; a setter answers
// whether the value was stored.
class AppConfigProvider final : public KVProvider {  // table AppConfig
 public:
  using KVProvider::KVProvider;
  bool Initialize() override;
  bool Upgrade();  // seals what earlier versions stored in the clear

  std::string GetAccountListStatus() const { return GetText("AccountListStatus"); }
  bool SetAccountListStatus(const std::string& text) { return Set("AccountListStatus", text); }
  std::string GetAccountSetting() const { return GetText("AccountSetting"); }
  bool SetAccountSetting(const std::string& text) { return Set("AccountSetting", text); }
  std::string GetCalendarSetting() const { return GetText("CalendarSetting"); }
  bool SetCalendarSetting(const std::string& text) { return Set("CalendarSetting", text); }
  std::string GetFakeDeviceId() const { return GetText("FakeDeviceId"); }
  bool SetFakeDeviceId(const std::string& text) { return Set("FakeDeviceId", text); }
  std::string GetMailWriteConfigs() const { return GetText("MailWriteConfigs"); }
  bool SetMailWriteConfigs(const std::string& text) { return Set("MailWriteConfigs", text); }
  std::string GetMigrationContext() const { return GetText("MigrationContext"); }
  bool SetMigrationContext(const std::string& text) { return Set("MigrationContext", text); }
  std::string GetSelectSkin() const { return GetText("SelectSkin"); }
  std::string GetSysSetting() const { return GetText("SysSetting"); }

  // Where folders of new accounts are made; "" for the client's own data folder.
  std::string GetDataPath() const { return GetText("DataPath"); }
  bool SetDataPath(const std::string& path) { return Set("DataPath", path); }
  bool RemoveDataPath() { return Remove("DataPath"); }

  std::string GetLockPassword() const { return GetText("LockPassword"); }  // sealed by the application lock
  bool SetLockPassword(const std::string& sealed) { return Set("LockPassword", sealed); }
  bool RemoveLockPassword() { return Remove("LockPassword"); }
  int32_t GetLockStatus() const { return GetNumber<int32_t>("LockStatus"); }
  bool SetLockStatus(int32_t status) { return Set("LockStatus", status); }
  uint32_t GetUnlockFailures() const { return GetNumber<uint32_t>("UnlockFailures"); }
  bool SetUnlockFailures(uint32_t count) { return Set("UnlockFailures", count); }

  int32_t GetCustomProxyChoice() const { return GetNumber<int32_t>("CustomProxyChoice"); }
  bool SetCustomProxyChoice(int32_t choice) { return Set("CustomProxyChoice", choice); }
  std::string GetCustomProxyConfig() const;
  bool SetCustomProxyConfig(const std::string& text);  // stored under the machine key

  int64_t GetGenerateAlertsDate() const { return GetNumber<int64_t>("GenerateAlertsDate"); }
  bool SetGenerateAlertsDate(int64_t date) { return Set("GenerateAlertsDate", date); }

  std::string GetRoravPK() const;
  bool SetRoravPK(const std::string& key);  // "" leaves the stored one

  // "3.7.1" is 3, 7, 1; empty for anything that is no version.
  std::vector<uint32_t> GetForceChangedCorpConfigVersion() const;
  bool SetForceChangedCorpConfigVersion(const std::string& version) {
    return Set("ForceChangedCorpConfigVersion", version);
  }

 private:
  std::string GetText(std::string_view key) const;
  template <class T>
  T GetNumber(std::string_view key) const {
    T value = 0;
    Get(key, &value);
    return value;
  }
};

// Of app.db; null while that is not open. QX_DB.
AppConfigProvider* GetAppConfigProvider();
void SetAppConfigProvider(AppConfigProvider* provider);  // for its owner, and tests without app.db

}  // namespace storage
