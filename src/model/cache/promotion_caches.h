#pragma once

#include <array>
#include <set>
#include <string>

#include "platform/base/ascii.h"

namespace cache {

// What the product's server says about advertising mail.
class SystemPromotionCache {
 public:
  enum List { kDomainWhiteList, kSubjectWhiteList, kDomainBlackList, kAddressBlackList, kListCount };
  using Lists = std::array<std::set<std::string>, kListCount>;

  const std::string& GetRule() const { return rule_; }
  const std::string& GetRuleSyncKey() const { return rule_sync_key_; }
  void SetRule(const std::string& sync_key, const std::string& rule);
  void ClearRule() { SetRule("0", ""); }

  const std::string& GetSysListSyncKey() const { return sys_list_sync_key_; }
  const std::set<std::string>& GetSysList(int list) const;
  bool IsInSysList(List list, const std::string& text, bool ignore_case) const;
  void SetSysLists(const std::string& sync_key, Lists lists);

 private:
  std::string rule_, rule_sync_key_, sys_list_sync_key_;
  Lists sys_lists_;
  std::array<std::set<std::string, platform::LessIgnoringCase>, kListCount> folded_lists_;  // they may be long
};

// Whose mails the user of one account calls advertising, and whose not.
class UserPromotionCache {
 public:
  using Addresses = std::set<std::string>;

  const Addresses& white_list() const { return white_list_; }
  const Addresses& black_list() const { return black_list_; }
  void MoveAddresses(const Addresses& to_white, const Addresses& to_black);
  void SetLists(const std::string& down_sync_key, Addresses white, Addresses black);
  void Clear() { SetLists("0", {}, {}); }

  const std::string& GetDownSyncKey() const { return down_sync_key_; }
  // When the lists changed last, in seconds; "": nothing waits for its upload.
  const std::string& GetUpSyncFlag() const { return up_sync_flag_; }
  void SetUpSyncFlag(const std::string& flag) { up_sync_flag_ = flag; }

 private:
  Addresses white_list_, black_list_;
  std::string down_sync_key_, up_sync_flag_;
};

}  // namespace cache
