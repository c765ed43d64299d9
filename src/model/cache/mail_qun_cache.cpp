/*
 * Keeps mail groups by address as records that are replaced, not altered. The setters for info and
 * members go through Change, which copies the record, edits the copy and stores it, so whoever
 * holds a MailQunPtr goes on seeing the state he got. FindOwnAccount also asks the cache manager
 * which addresses belong to an account of the user.
 */
#include "model/cache/mail_qun_cache.h"

#include "model/cache/account_cache.h"
#include "model/cache/cache_manager.h"

namespace cache {

MailQunPtr MailQunCache::GetQun(std::string_view address) const {
  const auto found = quns_.find(address);
  return found == quns_.end() ? nullptr : found->second;
}

void MailQunCache::RemoveQun(std::string_view address) {
  const auto found = quns_.find(address);
  if (found != quns_.end()) quns_.erase(found);
}

std::shared_ptr<const entity::QunProfile> MailQunCache::GetQunInfo(std::string_view address) const {
  const MailQunPtr qun = GetQun(address);
  return qun ? qun->info : nullptr;
}

void MailQunCache::SetQunInfo(const std::string& address, std::shared_ptr<const entity::QunProfile> info) {
  Change(address, [&](MailQunEntity* qun) { qun->info = std::move(info); });
}

MailQunEntity::Members MailQunCache::GetMembers(std::string_view address) const {
  const MailQunPtr qun = GetQun(address);
  return qun ? qun->members : MailQunEntity::Members();
}

void MailQunCache::AddMember(const std::string& address, const entity::QunMember& member) {
  // The key is the address as written, so other capitals make another member.
  Change(address, [&](MailQunEntity* qun) { qun->members[member.Email] = member; });
}

void MailQunCache::RemoveMember(const std::string& address, const std::string& member) {
  // Change would make a group that is not there, hence the check.
  if (GetQun(address)) Change(address, [&](MailQunEntity* qun) { qun->members.erase(member); });
}

void MailQunCache::SetMemberName(const std::string& address, const std::string& member, const std::string& name) {
  const MailQunPtr qun = GetQun(address);
  // Both checks keep a mere renaming from adding something: Change would make the group, and
  // operator[] a member with nothing but a name.
  if (!qun || !qun->members.contains(member)) return;
  Change(address, [&](MailQunEntity* changed) { changed->members[member].Name = name; });
}

// Starts from a copy, or from an empty group if the address is unknown, and stores the result even
// if the change did nothing.
void MailQunCache::Change(const std::string& address, const std::function<void(MailQunEntity* qun)>& change) {
  const MailQunPtr old = GetQun(address);
  auto qun = old ? std::make_shared<MailQunEntity>(*old) : std::make_shared<MailQunEntity>();
  change(qun.get());
  quns_[address] = std::move(qun);
}

MailQunCache::OwnAccount MailQunCache::FindOwnAccount(std::string_view address) const {
  const MailQunPtr qun = GetQun(address);
  if (!qun) return {};
  const auto find_account = [](const std::string& user) -> int64_t {
    const AccountCache* cache = user.empty() ? nullptr : GetCacheManager()->FindAccountCacheByUserName(user);
    return cache ? cache->GetAccountInfo()->meta.id : 0;
  };
  // The owner comes first, even if a member with an account precedes him by address. Without info
  // only the members are tried, in the order of their addresses.
  if (qun->info) {
    if (const int64_t id = find_account(qun->info->OwnerEmail))
      return {id, qun->info->OwnerName, qun->info->OwnerEmail};
  }
  for (const auto& [email, member] : qun->members) {
    if (const int64_t id = find_account(email)) return {id, member.Name, email};
  }
  return {};
}

}  // namespace cache
