#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "model/notify/delegates.h"
#include "model/settings/config_service.h"
#include "platform/base/exit_manager.h"

namespace config {

// The settings of the application and of every active account. UI thread.
class ConfigServiceManager final {
 public:
  static ConfigServiceManager* GetInstance() { return platform::Lazy<ConfigServiceManager>::Get(); }

  // What the start has loaded on QX_DB.
  void Initialize(const ConfigValueMap& app_values, const std::map<int64_t, ConfigValueMap>& account_values);
  void SetAccountService(int64_t account_id, const ConfigValueMap& loaded);
  ConfigService* GetAppService() const { return app_service_.get(); }  // null before Initialize
  ConfigService* GetAccountService(int64_t account_id) const;          // null: the account is not active
  void FlushAll();                                                     // at the end, before the databases are closed

 private:
  friend class platform::Lazy<ConfigServiceManager>;
  ConfigServiceManager();

  std::unique_ptr<ConfigService> app_service_;
  std::map<int64_t, std::unique_ptr<ConfigService>> account_services_;
  notify::AccountNotificationDelegate account_events_;
};

ConfigService* GetAppConfigService();                        // null before the start has loaded it
ConfigService* GetAccountConfigService(int64_t account_id);  // null: the account is not active

// Of the application. Before its service is there: false, 0, "", and nothing is set.
bool GetAppBool(std::string_view key);
int32_t GetAppInt(std::string_view key);
std::string GetAppString(std::string_view key);
void SetAppBool(std::string_view key, bool value);
void SetAppInt(std::string_view key, int32_t value);
void SetAppString(std::string_view key, const std::string& value);

// Set a text and have it written; the second under the machine's key, and not when it cannot be sealed.
void StoreAppText(std::string_view key, const std::string& text);
void StoreSealedAppText(std::string_view key, const std::string& text);
void StoreAccountText(int64_t account_id, std::string_view key, const std::string& text);

// QX_DB. What is stored of the settings that exist. False: the database is not open.
bool LoadAppConfigValues(ConfigValueMap* values);
bool LoadAccountConfigValues(int64_t account_id, ConfigValueMap* values);

}  // namespace config
