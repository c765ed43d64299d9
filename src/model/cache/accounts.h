#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "entity/account.h"

// The records of the active accounts. What is handed out never changes: a change makes a new record. UI thread.
namespace cache {

using AccountInfoPtr = std::shared_ptr<const entity::AccountInfo>;
using AccountMetaPtr = std::shared_ptr<const entity::AccountMeta>;
using AccountConfigPtr = std::shared_ptr<const entity::AccountConfig>;

int GetAccountCount();
AccountInfoPtr GetAccount(int64_t account_id);  // null: there is none; so are the next two
AccountMetaPtr GetAccountMeta(int64_t account_id);
AccountConfigPtr GetAccountConfig(int64_t account_id);
AccountInfoPtr FindAccountByEmail(std::string_view address);  // letter case does not count; null: none
// The account itself; but when its webmail server has logged it in under the address of another one, that one.
AccountInfoPtr ResolveWebmailAccount(int64_t account_id);
std::vector<AccountInfoPtr> GetAccounts();  // by id, as all lists here
std::vector<int64_t> GetAccountIds();
std::vector<entity::AccountKey> GetAccountKeys();
std::vector<entity::AccountKey> GetAuthenticatedAccountKeys();  // whose login works
// Whose rows are valid; with -1, the local address book and calendars, when asked.
std::set<int64_t> GetActiveAccountIds(bool with_all_marker);
bool HasContactServer(int64_t account_id);
std::vector<std::string> GetVelmarkCookies(int64_t account_id);

// The following change the record in memory only. Nothing happens for an account that is gone.
bool ChangeAccount(int64_t account_id, const std::function<void(entity::AccountInfo* info)>& change);  // false: gone
void SetAccountName(int64_t account_id, const std::string& name);
void SetEnableCalendar(int64_t account_id, bool on);
void SetRemindNewMails(int64_t account_id, bool on);
void SetCalendarAllowedOptions(int64_t account_id, int64_t options);
void SetActiveSyncConfig(int64_t account_id, std::shared_ptr<const entity::ActiveSyncServerConfig> config);
void SetCalendarConfig(int64_t account_id, const entity::CalendarConfig* config);  // null: none any more
void SetWebMailSettings(int64_t account_id, const entity::WebMailSettings* settings);
void SetContactConfigCtag(int64_t account_id, bool enterprise, const std::string& ctag);
void SetContactConfigPath(int64_t account_id, bool enterprise, const std::string& path);
void SetVelmarkCookies(int64_t account_id, const std::vector<std::string>& cookies);

// Whether the login works. A change is stored, too.
void UpdateAccountAuthentication(int64_t account_id, bool authenticated);

}  // namespace cache
