/*
 * Holds the rule and the lists that sort advertising mail, each set replaced as a whole, the
 * downloaded ones with their sync key. The system lists are kept twice, as they came and in an
 * order that ignores case, so both kinds of lookup are quick.
 */
#include "model/cache/promotion_caches.h"

namespace cache {

void SystemPromotionCache::SetRule(const std::string& sync_key, const std::string& rule) {
  rule_sync_key_ = sync_key;
  rule_ = rule;
}

const std::set<std::string>& SystemPromotionCache::GetSysList(int list) const {
  static const std::set<std::string> none;
  return list >= 0 && list < kListCount ? sys_lists_[list] : none;
}

bool SystemPromotionCache::IsInSysList(List list, const std::string& text, bool ignore_case) const {
  return ignore_case ? folded_lists_[list].contains(text) : sys_lists_[list].contains(text);
}

void SystemPromotionCache::SetSysLists(const std::string& sync_key, Lists lists) {
  sys_list_sync_key_ = sync_key;
  // Has to come before the move, which empties `lists`. Entries that differ only in case become
  // one here.
  for (int i = 0; i < kListCount; ++i) folded_lists_[i] = {lists[i].begin(), lists[i].end()};
  sys_lists_ = std::move(lists);
}

void UserPromotionCache::MoveAddresses(const Addresses& to_white, const Addresses& to_black) {
  for (const std::string& address : to_white) {
    white_list_.insert(address);
    black_list_.erase(address);
  }
  // Runs last, so an address that is in both arguments ends up in the black list alone.
  for (const std::string& address : to_black) {
    black_list_.insert(address);
    white_list_.erase(address);
  }
}

void UserPromotionCache::SetLists(const std::string& down_sync_key, Addresses white, Addresses black) {
  down_sync_key_ = down_sync_key;
  white_list_ = std::move(white);
  black_list_ = std::move(black);
}

}  // namespace cache
