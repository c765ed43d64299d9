/*
 * Keeps one ConfigService for the application and one for each account handed to it, behind free
 * functions that cope with a service that is not there. Values come in two steps: LoadConfigValues
 * reads a provider into a map, then Initialize or SetAccountService gives such a map to a new
 * service. The manager has no lock of its own, so its calls must stay on one thread.
 */
#include "model/settings/config_service_manager.h"

#include "model/settings/key_tables.h"
#include "shared/security.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"

namespace config {
namespace {

// Fills the map with stored values only: a key that the provider does not deliver is left out
// rather than given its default. A map that stays empty is still a success; only a null provider
// gives false.
bool LoadConfigValues(const storage::KVProvider* provider, const ConfigValueMap& keys, ConfigValueMap* values) {
  values->clear();
  if (!provider) return false;
  for (const auto& [key, standard] : keys) {
    // The copy of the default chooses the type to read: "MailZoom" has 100, so Get receives a
    // pointer to an integer.
    ConfigValue value = standard;
    if (std::visit([&](auto& typed) { return provider->Get(key, &typed); }, value)) values->emplace(key, value);
  }
  return true;
}

}  // namespace

ConfigServiceManager::ConfigServiceManager() {
  account_events_.OnAccountRemoved = [this](const entity::AccountMeta& account) {
    // This destroys the service, so a pointer from GetAccountService must not be kept beyond the
    // removal of its account.
    account_services_.erase(account.id);
  };
}

void ConfigServiceManager::Initialize(const ConfigValueMap& app_values,
                                      const std::map<int64_t, ConfigValueMap>& account_values) {
  app_service_ = std::make_unique<ConfigService>(GetAppKeyTable(), storage::GetAppConfigProvider);
  app_service_->ApplyLoadedValues(app_values);
  for (const auto& [account_id, values] : account_values) SetAccountService(account_id, values);
}

void ConfigServiceManager::SetAccountService(int64_t account_id, const ConfigValueMap& loaded) {
  // A new account gets an empty slot here; for a known one the assignment below destroys the
  // former service, and pointers to it end.
  auto& service = account_services_[account_id];
  // The id is captured by value because the service keeps the function after this call has
  // returned.
  service = std::make_unique<ConfigService>(GetAccountKeyTable(),
                                            [account_id] { return storage::GetAccountConfigProvider(account_id); });
  service->ApplyLoadedValues(loaded);
}

ConfigService* ConfigServiceManager::GetAccountService(int64_t account_id) const {
  const auto found = account_services_.find(account_id);
  return found == account_services_.end() ? nullptr : found->second.get();
}

void ConfigServiceManager::FlushAll() {
  for (const auto& [account_id, service] : account_services_) service->Flush();
  if (app_service_) app_service_->Flush();
}

ConfigService* GetAppConfigService() {
  return ConfigServiceManager::GetInstance()->GetAppService();
}

ConfigService* GetAccountConfigService(int64_t account_id) {
  return ConfigServiceManager::GetInstance()->GetAccountService(account_id);
}

bool GetAppBool(std::string_view key) {
  const ConfigService* service = GetAppConfigService();
  return service && service->GetBool(key);
}

int32_t GetAppInt(std::string_view key) {
  const ConfigService* service = GetAppConfigService();
  return service ? service->GetInt(key) : 0;
}

std::string GetAppString(std::string_view key) {
  const ConfigService* service = GetAppConfigService();
  return service ? service->GetString(key) : "";
}

void SetAppBool(std::string_view key, bool value) {
  if (ConfigService* service = GetAppConfigService()) service->SetBool(key, value);
}

void SetAppInt(std::string_view key, int32_t value) {
  if (ConfigService* service = GetAppConfigService()) service->SetInt(key, value);
}

void SetAppString(std::string_view key, const std::string& value) {
  if (ConfigService* service = GetAppConfigService()) service->SetString(key, value);
}

namespace {

// Unlike SetAppString, this also calls Serialize, after the value is set so that it is included.
// Without a service the text is dropped.
void StoreText(ConfigService* service, std::string_view key, const std::string& text) {
  if (!service) return;
  service->SetString(key, text);
  service->Serialize();
}

}  // namespace

void StoreAppText(std::string_view key, const std::string& text) {
  StoreText(GetAppConfigService(), key, text);
}

void StoreSealedAppText(std::string_view key, const std::string& text) {
  // An empty result counts as failure: the key keeps its former value, and the plain text is never
  // stored in its place.
  if (const std::string sealed = shared::EncryptWithMachineKey(text); !sealed.empty()) StoreAppText(key, sealed);
}

void StoreAccountText(int64_t account_id, std::string_view key, const std::string& text) {
  StoreText(GetAccountConfigService(account_id), key, text);
}

// Needs no ConfigServiceManager, so it can run before Initialize, which takes its result.
bool LoadAppConfigValues(ConfigValueMap* values) {
  return LoadConfigValues(storage::GetAppConfigProvider(), GetAppKeyTable(), values);
}

bool LoadAccountConfigValues(int64_t account_id, ConfigValueMap* values) {
  return LoadConfigValues(storage::GetAccountConfigProvider(account_id), GetAccountKeyTable(), values);
}

}  // namespace config
