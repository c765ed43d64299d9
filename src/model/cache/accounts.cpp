/*
 * Reads and changes the records of the active accounts that CacheManager holds. Readers get shared
 * pointers to immutable records, which stay as they are when the account changes or goes. Writers
 * go through ChangeAccount, which copies the record, edits the copy and puts it in place. The
 * parts of a configuration that are shared pointers themselves are replaced in the same way and
 * not edited. Only UpdateAccountAuthentication also writes to the database, by a task.
 */
#include "model/cache/accounts.h"

#include "entity/account_state.h"
#include "entity/account_traits.h"
#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/services.h"
#include "platform/base/ascii.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"

namespace cache {
namespace {

// The common loop of the key lists; matches sees the configuration alone. The order is that of
// GetAccounts.
template <class Matches>
std::vector<entity::AccountKey> SelectAccountKeys(Matches matches) {
  std::vector<entity::AccountKey> keys;
  for (const AccountInfoPtr& account : GetAccounts()) {
    if (matches(account->config)) keys.push_back(account->meta.key());
  }
  return keys;
}

// The new record for a changed one that others may still hold.
template <class T>
std::shared_ptr<T> Copy(const std::shared_ptr<const T>& record) {
  // A missing record gives a new one with default values, on which SetVelmarkCookies relies for
  // the first cookies.
  return record ? std::make_shared<T>(*record) : std::make_shared<T>();
}

// Changes one of the two address book configurations, the enterprise one or the ordinary one. An
// account without that configuration does not get one by this.
template <class Change>
void ChangeContactConfig(int64_t account_id, bool enterprise, Change change) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) {
    // A reference into the copy that ChangeAccount made, so that the assignment below lands in the
    // new record.
    auto& config = enterprise ? info->config.EPContactConfig : info->config.ContactConfig;
    if (!config) return;
    auto changed = Copy(config);
    change(changed.get());
    config = std::move(changed);
  });
}

}  // namespace

int GetAccountCount() {
  return CacheManager::GetInstance()->account_count();
}

AccountInfoPtr GetAccount(int64_t account_id) {
  const AccountCache* cache = GetAccountCache(account_id);
  return cache ? cache->GetAccountInfo() : nullptr;
}

AccountMetaPtr GetAccountMeta(int64_t account_id) {
  const AccountInfoPtr account = GetAccount(account_id);
  // The pointer leads to a part but shares ownership of the whole record, so it stays valid after
  // the account has been changed or removed.
  return account ? AccountMetaPtr(account, &account->meta) : nullptr;
}

AccountConfigPtr GetAccountConfig(int64_t account_id) {
  const AccountInfoPtr account = GetAccount(account_id);
  return account ? AccountConfigPtr(account, &account->config) : nullptr;
}

AccountInfoPtr FindAccountByEmail(std::string_view address) {
  const AccountCache* cache = CacheManager::GetInstance()->FindAccountCacheByEmail(address);
  return cache ? cache->GetAccountInfo() : nullptr;
}

// Follows a shared login to the account that the server really logged in. If account A holds a
// token with the address of account B, the result is B; if no active account has that address, it
// is A.
AccountInfoPtr ResolveWebmailAccount(int64_t account_id) {
  const AccountInfoPtr account = GetAccount(account_id);
  // Null for an unknown account, and no token is looked up for types that do not share a login.
  if (!account || !entity::TraitsOf(account->meta.type).shares_login) return account;
  const std::string address = qx::GetServices().logins->FindTokenAddress(account_id);
  // No token, or one with the account's own address in whatever letter case, needs no search.
  if (address.empty() || platform::EqualsIgnoringCase(address, account->meta.email)) return account;
  const AccountInfoPtr other = FindAccountByEmail(address);
  return other ? other : account;
}

// The list holds its own pointers, so callers may change accounts while they walk through it. They
// then still see the records from before.
std::vector<AccountInfoPtr> GetAccounts() {
  std::vector<AccountInfoPtr> accounts;
  for (const auto& cache : CacheManager::GetInstance()->GetAccountCaches()) accounts.push_back(cache->GetAccountInfo());
  return accounts;
}

std::vector<int64_t> GetAccountIds() {
  std::vector<int64_t> ids;
  for (const AccountInfoPtr& account : GetAccounts()) ids.push_back(account->meta.id);
  return ids;
}

std::vector<entity::AccountKey> GetAccountKeys() {
  return SelectAccountKeys([](const entity::AccountConfig&) { return true; });
}

std::vector<entity::AccountKey> GetAuthenticatedAccountKeys() {
  return SelectAccountKeys([](const entity::AccountConfig& config) { return config.Authentication; });
}

// With accounts 3 and 5, of which only 3 is active, the result is {3}, or {-1, 3} with the marker.
std::set<int64_t> GetActiveAccountIds(bool with_all_marker) {
  std::set<int64_t> ids;
  if (with_all_marker) ids.insert(-1);
  for (const AccountInfoPtr& account : GetAccounts()) {
    if (account->meta.valid == entity::kAccountActive) ids.insert(account->meta.id);
  }
  return ids;
}

// A configuration with an empty host counts as no server.
bool HasContactServer(int64_t account_id) {
  const AccountConfigPtr config = GetAccountConfig(account_id);
  return config && config->ContactConfig && !config->ContactConfig->host.empty();
}

std::vector<std::string> GetVelmarkCookies(int64_t account_id) {
  const AccountConfigPtr config = GetAccountConfig(account_id);
  // Returns a copy of the cookies; an account without this configuration gives an empty list.
  return config && config->VelmarkConfig ? config->VelmarkConfig->cookies : std::vector<std::string>();
}

// The one way by which the functions here alter a record. The change runs synchronously on a copy,
// which then replaces the record. Do not change the same account again from within the callback:
// the copy was taken before, and putting it in place would undo the inner change.
bool ChangeAccount(int64_t account_id, const std::function<void(entity::AccountInfo* info)>& change) {
  AccountCache* cache = GetAccountCache(account_id);
  if (!cache) return false;
  entity::AccountInfo info = *cache->GetAccountInfo();
  change(&info);
  cache->SetAccountInfo(std::move(info));
  return true;
}

void SetAccountName(int64_t account_id, const std::string& name) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->meta.name = name; });
}

void SetEnableCalendar(int64_t account_id, bool on) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.EnableCalendar = on; });
}

void SetRemindNewMails(int64_t account_id, bool on) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.RemindNewMails = on; });
}

void SetCalendarAllowedOptions(int64_t account_id, int64_t options) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.CalendarAllowedOptions = options; });
}

void SetActiveSyncConfig(int64_t account_id, std::shared_ptr<const entity::ActiveSyncServerConfig> config) {
  // The pointer is shared and not copied, which the const type permits.
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.ActiveSyncServerConfig = config; });
}

void SetCalendarConfig(int64_t account_id, const entity::CalendarConfig* config) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) {
    // Copies the caller's object, which need only last for the call. Null takes the configuration
    // away.
    info->config.CalendarConfig = config ? std::make_shared<const entity::CalendarConfig>(*config) : nullptr;
  });
}

void SetWebMailSettings(int64_t account_id, const entity::WebMailSettings* settings) {
  // Unlike in SetCalendarConfig, null leaves the present settings alone.
  if (!settings) return;
  ChangeAccount(account_id, [&](entity::AccountInfo* info) {
    info->config.WebMailSettings = std::make_shared<const entity::WebMailSettings>(*settings);
  });
}

void SetContactConfigCtag(int64_t account_id, bool enterprise, const std::string& ctag) {
  ChangeContactConfig(account_id, enterprise, [&](entity::ContactConfig* config) { config->ctag = ctag; });
}

void SetContactConfigPath(int64_t account_id, bool enterprise, const std::string& path) {
  ChangeContactConfig(account_id, enterprise, [&](entity::ContactConfig* config) { config->path = path; });
}

void SetVelmarkCookies(int64_t account_id, const std::vector<std::string>& cookies) {
  ChangeAccount(account_id, [&](entity::AccountInfo* info) {
    // Starts from the present configuration, so that its other fields are kept.
    auto config = Copy(info->config.VelmarkConfig);
    config->cookies = cookies;
    info->config.VelmarkConfig = std::move(config);
  });
}

void UpdateAccountAuthentication(int64_t account_id, bool authenticated) {
  const AccountConfigPtr config = GetAccountConfig(account_id);
  // An unchanged value ends here, so repeated reports of the same result make no new record and no
  // database task.
  if (!config || config->Authentication == authenticated) return;
  ChangeAccount(account_id, [&](entity::AccountInfo* info) { info->config.Authentication = authenticated; });
  // The memory is already up to date when the task is posted. It captures copies, as it runs after
  // this call, and looks up the provider only then; without one, nothing is stored.
  shared::PostTaskToDb([=] {
    if (auto* provider = storage::GetAccountConfigProvider(account_id)) provider->SetAuthentication(authenticated);
  });
}

}  // namespace cache
