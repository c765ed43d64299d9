#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>

#include "engine/people/promotion_rules.h"
#include "entity/mail_meta.h"
#include "model/cache/promotion_caches.h"
#include "platform/base/exit_manager.h"

namespace qx {

// Tells advertising from other mail, by the server's rule and lists and by the senders that the user has named. Keeps
// all of that in the promotion caches and, sealed, in the settings. UI thread.
class PromotionFilter {
 public:
  using Addresses = cache::UserPromotionCache::Addresses;
  static PromotionFilter* GetInstance() { return platform::Lazy<PromotionFilter>::Get(); }

  // Without a rule a mail is what the user says of its sender, or else its record.
  bool CheckMail(const entity::MailMetaPtr& mail) const;
  void CheckMails(entity::MailMetas* mails) const;  // a record whose IsPromotion changes is replaced by a copy
  // The same for one account, as things are now, and on any thread.
  using Check = std::function<bool(const entity::MailMeta& mail)>;
  Check MakeCheck(int64_t account) const;

  // As stored in the settings.
  void LoadRule(std::string_view stored);
  void LoadSysLists(std::string_view stored);
  void LoadUserLists(int64_t account, std::string_view stored);

  // What the server has sent. A rule that cannot be read is dropped, with its key, so that it is fetched again.
  void SetRule(const std::string& sync_key, const std::string& rule);
  void SetSysLists(const std::string& sync_key, cache::SystemPromotionCache::Lists lists);
  void SetUserLists(int64_t account, const std::string& down_sync_key, Addresses white, Addresses black);
  // The same, but what the user has said since the last upload counts. False: no list has changed.
  bool MergeUserLists(int64_t account, const std::string& down_sync_key, Addresses white, Addresses black);
  void SetUserUpSyncFlag(int64_t account, const std::string& flag);

  // What the user says; it waits for its upload from then on.
  void AddToWhiteList(int64_t account, const Addresses& addresses) { MoveAddresses(account, addresses, {}); }
  void AddToBlackList(int64_t account, const Addresses& addresses) { MoveAddresses(account, {}, addresses); }

  // "0": nothing has come yet.
  std::string GetRuleSyncKey() const;
  std::string GetSysListSyncKey() const;
  std::string GetUserDownSyncKey(int64_t account) const;
  std::string GetUserUpSyncFlag(int64_t account) const;  // "": nothing waits
  void GetUserLists(int64_t account, Addresses* white, Addresses* black) const;

 private:
  void UseRule(const std::string& sync_key, const std::string& rule);
  void MoveAddresses(int64_t account, const Addresses& to_white, const Addresses& to_black);

  void SaveUserLists(int64_t account) const;

  PromotionRules rules_;
  std::map<int64_t, Addresses> unsent_;  // by account, of whom the user has spoken since the last upload
};

}  // namespace qx
