#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "entity/account.h"
#include "entity/signature.h"
#include "platform/base/exit_manager.h"

// The model in memory: what windows and flows read many times a second. Flows, services and the start read the
// databases on QX_DB and put the results in here when their replies come back; the caches themselves read nothing and
// tell nobody. All of them live on the UI thread.
namespace cache {

class AccountCache;
class AccountCloudCache;
class AppCloudCache;
class CalendarCache;
template <class T>
class CloudDataCache;
class ContactsCache;
class DRQContactsCache;
class MailboxCache;
class MailListCache;
class MailManageRulesCache;
class MailQunCache;
class PhotoCache;
class SearchMailCache;
class SendStatusCache;
class SystemPromotionCache;
class UserPromotionCache;
struct SharedCaches;

class CacheManager {
 public:
  static CacheManager* GetInstance() { return platform::Lazy<CacheManager>::Get(); }

  void AddAccountCache(const entity::AccountInfo& account);               // one that is there stays as it is
  void RemoveAccountCache(int64_t account_id);                            // and the account's calendars
  AccountCache* FindAccountCache(int64_t account_id) const;               // null: there is none; so are the next two
  AccountCache* FindAccountCacheByEmail(std::string_view address) const;  // letter case does not count
  AccountCache* FindAccountCacheByUserName(std::string_view name) const;
  std::vector<std::shared_ptr<AccountCache>> GetAccountCaches() const;  // by id
  size_t account_count() const { return accounts_.size(); }

  // Accounts that were removed from the client with their data kept, the latest last.
  const std::vector<entity::AccountMeta>& removed_accounts() const { return removed_accounts_; }
  void AddRemovedAccount(const entity::AccountMeta& account);
  void EraseRemovedAccount(int64_t account_id);

  // The only one that is made elsewhere: it comes before the client starts.
  void SetPhotoCache(std::unique_ptr<PhotoCache> photos);

  SharedCaches* shared() const { return shared_.get(); }  // for the accessors below

 private:
  friend class platform::Lazy<CacheManager>;
  CacheManager();
  ~CacheManager();

  std::map<int64_t, std::shared_ptr<AccountCache>> accounts_;
  std::vector<entity::AccountMeta> removed_accounts_;
  const std::unique_ptr<SharedCaches> shared_;
};
inline CacheManager* GetCacheManager() {
  return CacheManager::GetInstance();
}

// Those of the whole client. Never null.
AppCloudCache* GetAppCloudCache();
CalendarCache* GetCalendarCache();
ContactsCache* GetContactsCache();
MailQunCache* GetMailQunCache();
PhotoCache* GetPhotoCache();
SearchMailCache* GetSearchMailCache();
SearchMailCache* GetSearchMailCache2();  // of a second search at the same time
SendStatusCache* GetSendStatusCache();
CloudDataCache<cloud::Signature>* GetSignatureCache();
CloudDataCache<cloud::MailTemplate>* GetMailTemplateCache(int kind);  // 0 own, 1 common; null for any other
SystemPromotionCache* GetSystemPromotionCache();

// Those of one account. Null: the account has no cache.
AccountCache* GetAccountCache(int64_t account_id);
AccountCloudCache* GetAccountCloudCache(int64_t account_id);
DRQContactsCache* GetDRQContactsCache(int64_t account_id);
MailboxCache* GetMailboxCache(int64_t account_id);
MailListCache* GetMailListCache(int64_t account_id);
MailManageRulesCache* GetMailManageRulesCache(int64_t account_id);
UserPromotionCache* GetUserPromotionCache(int64_t account_id);

}  // namespace cache
