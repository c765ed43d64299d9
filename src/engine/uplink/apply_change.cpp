#include "engine/uplink/apply_change.h"

#include <map>
#include <vector>

#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/uplink_service.h"
#include "entity/account_traits.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/update_cache.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 2;

entity::SyncInfo MakeChange(const entity::MailMeta& mail, entity::SyncType type) {
  return {.account_id = mail.account_id,
          .account_kind = mail.account_kind,
          .MailId = mail.LocalId,
          .RemoteId = mail.RemoteId,
          .Mailbox = mail.Mailbox,
          .Type = type};
}

std::vector<int64_t> GetMailIds(const std::vector<entity::SyncInfo>& changes) {
  std::vector<int64_t> ids;
  for (const entity::SyncInfo& change : changes) ids.push_back(change.MailId);
  return ids;
}

void ApplyToStore(int64_t account, const std::vector<entity::SyncInfo>& changes) {
  shared::PostTaskToDb([account, changes] {
    storage::SyncProvider* const provider = storage::GetSyncProvider(account);
    if (!provider || !provider->ApplyAll(changes)) LOG(ERROR) << "Changes of mails cannot be stored";
  });
}

// Before the caches change and anybody hears of it: what observers read on QX_DB is new then. All changes are of one
// account and type.
void Sync(const std::vector<entity::SyncInfo>& changes) {
  const int64_t account = changes.front().account_id;
  if (!entity::TraitsOf(changes.front().account_kind).learns_changes) return ApplyToStore(account, changes);
  SyncUplinkService service;
  switch (changes.front().Type) {
    case entity::kReadMail:
    case entity::kUnreadMail:
      return service.QueueRead(account, kPriority, changes);
    case entity::kDeleteMail:
      return service.QueueDelete(account, kPriority, changes);
    default:
      return service.QueueStar(account, kPriority, changes);
  }
}

}  // namespace

entity::MailMetas SelectCurrent(const entity::MailMetas& mails,
                                const std::function<bool(const entity::MailMeta& mail)>& wanted) {
  entity::MailMetas selected;
  for (const entity::MailMetaPtr& mail : mails) {
    entity::MailMetaPtr current = ChangesInParts::GetInstance()->GetCurrent(mail);
    if (wanted(*current)) selected.push_back(std::move(current));
  }
  return selected;
}

bool NeedsFlagChange(const entity::MailMeta& mail, entity::SyncType type) {
  const bool of_star = type == entity::kStarMail || type == entity::kUnstarMail;
  const bool wanted = type == entity::kStarMail || type == entity::kUnreadMail;
  return (of_star ? mail.Starred : mail.Unread) != wanted;
}

void ApplyFlagChange(const entity::MailMetas& mails, entity::SyncType type) {
  std::map<int64_t, std::vector<entity::SyncInfo>> changes;  // by account
  for (const entity::MailMetaPtr& mail : mails) changes[mail->account_id].push_back(MakeChange(*mail, type));
  for (const auto& [account, of_account] : changes) {
    Sync(of_account);
    UpdateCache(of_account, mails);
    if (type == entity::kDeleteMail) search::SearchIndexUtil::RemoveIndex(account, GetMailIds(of_account));
    MailboxUtil::GetMailboxUnreads(account);
  }
}

entity::MailMetas ApplyMove(int64_t account, const entity::MailMetas& mails, const std::string& asked_target) {
  const std::string target = cache::GetPresentMailboxId(account, asked_target);
  const entity::MailMetas moved = SelectCurrent(
      mails, [&](const entity::MailMeta& mail) { return mail.account_id == account && mail.Mailbox != target; });
  if (moved.empty()) return {};
  std::vector<entity::SyncInfo> changes;
  for (const entity::MailMetaPtr& mail : moved) {
    changes.push_back(MakeChange(*mail, entity::kMoveMail));
    changes.back().MailboxDest = target;
  }
  Sync(changes);
  search::SearchIndexUtil::MoveIndex(account, UpdateCache(changes, moved));
  MailboxUtil::GetMailboxUnreads(account);
  return moved;
}

}  // namespace qx
