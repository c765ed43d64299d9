/*
 * Keeps one account's record next to its caches, all with the same lifetime. The record is an
 * immutable snapshot: a change comes in as a whole new one through SetAccountInfo, while readers
 * may keep the old. The caches are members that are changed in place through the pointers handed
 * out.
 */
#pragma once

#include <memory>

#include "entity/account.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/drq_contacts_cache.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/cache/mailbox_cache.h"
#include "model/cache/promotion_caches.h"

namespace cache {

// One active account: its record, and what is known of it in memory. Most callers are better served by
// model/cache/accounts.h and the accessors of model/cache/cache_manager.h.
class AccountCache {
 public:
  explicit AccountCache(entity::AccountInfo info) { SetAccountInfo(std::move(info)); }
  // Without copies, and so without moves, the pointers from the getters stay valid as long as the
  // object lives.
  AccountCache(const AccountCache&) = delete;

  // The reference shows a later record after SetAccountInfo; copy the pointer to hold on to one
  // state.
  const std::shared_ptr<const entity::AccountInfo>& GetAccountInfo() const { return info_; }
  void SetAccountInfo(entity::AccountInfo info) {
    // The key is read before info is moved from in the next line. The cloud cache needs it to save
    // under the right account.
    cloud_cache_.SetAccount(info.meta.key());
    info_ = std::make_shared<const entity::AccountInfo>(std::move(info));
  }

  AccountCloudCache* GetAccountCloudCache() { return &cloud_cache_; }
  DRQContactsCache* GetDRQContactsCache() { return &drq_contacts_cache_; }
  MailboxCache* GetMailboxCache() { return &mailbox_cache_; }
  MailListCache* GetMailListCache() { return &mail_list_cache_; }
  MailManageRulesCache* GetMailManageRulesCache() { return &manage_rules_cache_; }
  UserPromotionCache* GetUserPromotionCache() { return &user_promotion_cache_; }

 private:
  std::shared_ptr<const entity::AccountInfo> info_;
  AccountCloudCache cloud_cache_;
  DRQContactsCache drq_contacts_cache_;
  MailboxCache mailbox_cache_;
  MailListCache mail_list_cache_;
  MailManageRulesCache manage_rules_cache_;
  UserPromotionCache user_promotion_cache_;
};

}  // namespace cache
