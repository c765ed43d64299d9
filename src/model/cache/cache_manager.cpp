/*
 * Holds one AccountCache per account id and one block of caches for the whole client, and hands
 * out plain pointers to them. The free functions for the whole client go through Shared(), those
 * for one account through FindAccountCache(), and both paths check that the caller is on QX_MAIN.
 * The pointers own nothing: one for an account is good only while its AccountCache lives, so code
 * that has to outlast a removal takes the shared pointers of GetAccountCaches().
 */
#include "model/cache/cache_manager.h"

#include "model/cache/account_cache.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/calendar_cache.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/cache/photo_cache.h"
#include "model/cache/search_mail_cache.h"
#include "model/cache/send_status_cache.h"
#include "platform/base/ascii.h"
#include "shared/thread_check.h"

namespace cache {

// Complete only in this file, so that the header needs no more than forward declarations of the
// cache classes. For the same reason the constructor and the destructor of CacheManager are
// defined here: the unique_ptr needs the whole type to delete it.
struct SharedCaches {
  AppCloudCache app_cloud;
  CalendarCache calendars;
  ContactsCache contacts;
  MailQunCache mail_quns;
  std::unique_ptr<PhotoCache> photos;
  SearchMailCache search_mails, search_mails2;
  SendStatusCache send_status;
  CloudDataCache<cloud::Signature> signatures;
  CloudDataCache<cloud::MailTemplate> own_templates, common_templates;
  SystemPromotionCache system_promotion;
};

// Makes the shared caches along with the manager, except photos, which stays null until
// SetPhotoCache().
CacheManager::CacheManager() : shared_(std::make_unique<SharedCaches>()) {}

CacheManager::~CacheManager() = default;

void CacheManager::AddAccountCache(const entity::AccountInfo& account) {
  shared::CheckThread(shared::QX_MAIN);
  // For an unknown id the index operator inserts a null pointer, which the next line takes as the
  // sign to make the cache. A second call with the same id changes nothing, so pointers already
  // handed out stay valid, but new data in account is not taken over either.
  auto& cache = accounts_[account.meta.id];
  if (!cache) cache = std::make_shared<AccountCache>(account);
}

void CacheManager::RemoveAccountCache(int64_t account_id) {
  shared::CheckThread(shared::QX_MAIN);
  // Gives up the manager's share only; a list from GetAccountCaches() that is still held keeps the
  // object alive.
  accounts_.erase(account_id);
  // Calendars are stored by their own id in a shared cache, so erasing the account's entry does
  // not reach them.
  shared_->calendars.RemoveCalendarsOfAccount(account_id);
}

void CacheManager::SetPhotoCache(std::unique_ptr<PhotoCache> photos) {
  // A photo cache set before is destroyed here, and pointers to it with it.
  shared_->photos = std::move(photos);
}

AccountCache* CacheManager::FindAccountCache(int64_t account_id) const {
  shared::CheckThread(shared::QX_MAIN);
  const auto found = accounts_.find(account_id);
  return found == accounts_.end() ? nullptr : found->second.get();
}

AccountCache* CacheManager::FindAccountCacheByEmail(std::string_view address) const {
  shared::CheckThread(shared::QX_MAIN);
  // Goes through the accounts by ascending id, so the lowest id wins if two have the same address.
  for (const auto& [id, cache] : accounts_) {
    if (platform::EqualsIgnoringCase(cache->GetAccountInfo()->meta.email, address)) return cache.get();
  }
  return nullptr;
}

AccountCache* CacheManager::FindAccountCacheByUserName(std::string_view name) const {
  shared::CheckThread(shared::QX_MAIN);
  for (const auto& [id, cache] : accounts_) {
    // An exact comparison: unlike in the search by address, letter case counts.
    if (cache->GetAccountInfo()->config.GetUserName() == name) return cache.get();
  }
  return nullptr;
}

std::vector<std::shared_ptr<AccountCache>> CacheManager::GetAccountCaches() const {
  shared::CheckThread(shared::QX_MAIN);
  std::vector<std::shared_ptr<AccountCache>> caches;
  // Copies the shared pointers, so a caller may add or remove accounts while going through the
  // list.
  for (const auto& [id, cache] : accounts_) caches.push_back(cache);
  return caches;
}

void CacheManager::AddRemovedAccount(const entity::AccountMeta& account) {
  // Keeps each id in the list once and moves it to the end: with 1, 2, 3 stored, adding 1 gives 2,
  // 3, 1.
  EraseRemovedAccount(account.id);
  removed_accounts_.push_back(account);
}

void CacheManager::EraseRemovedAccount(int64_t account_id) {
  std::erase_if(removed_accounts_,
                [account_id](const entity::AccountMeta& account) { return account.id == account_id; });
}

namespace {

SharedCaches* Shared() {
  shared::CheckThread(shared::QX_MAIN);
  return CacheManager::GetInstance()->shared();
}

}  // namespace

AppCloudCache* GetAppCloudCache() {
  return &Shared()->app_cloud;
}
CalendarCache* GetCalendarCache() {
  return &Shared()->calendars;
}
ContactsCache* GetContactsCache() {
  return &Shared()->contacts;
}
MailQunCache* GetMailQunCache() {
  return &Shared()->mail_quns;
}
PhotoCache* GetPhotoCache() {
  return Shared()->photos.get();
}
SearchMailCache* GetSearchMailCache() {
  return &Shared()->search_mails;
}
SearchMailCache* GetSearchMailCache2() {
  return &Shared()->search_mails2;
}
SendStatusCache* GetSendStatusCache() {
  return &Shared()->send_status;
}
CloudDataCache<cloud::Signature>* GetSignatureCache() {
  return &Shared()->signatures;
}
CloudDataCache<cloud::MailTemplate>* GetMailTemplateCache(int kind) {
  if (kind == 0) return &Shared()->own_templates;
  return kind == 1 ? &Shared()->common_templates : nullptr;
}
SystemPromotionCache* GetSystemPromotionCache() {
  return &Shared()->system_promotion;
}

AccountCache* GetAccountCache(int64_t account_id) {
  return CacheManager::GetInstance()->FindAccountCache(account_id);
}
// An unknown account gives null instead of a crash, and the accessors below pass it on in the same
// way, so callers have to test the result.
AccountCloudCache* GetAccountCloudCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetAccountCloudCache() : nullptr;
}
DRQContactsCache* GetDRQContactsCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetDRQContactsCache() : nullptr;
}
MailboxCache* GetMailboxCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetMailboxCache() : nullptr;
}
MailListCache* GetMailListCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetMailListCache() : nullptr;
}
MailManageRulesCache* GetMailManageRulesCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetMailManageRulesCache() : nullptr;
}
UserPromotionCache* GetUserPromotionCache(int64_t account_id) {
  AccountCache* account = GetAccountCache(account_id);
  return account ? account->GetUserPromotionCache() : nullptr;
}

}  // namespace cache
