#include "engine/uplink/sync_mail.h"

#include <charconv>
#include <deque>
#include <map>

#include "engine/people/promotion_filter.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/uplink_service.h"
#include "entity/mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 2;

// Callers may hold records that are older than the last change.
template <class Wanted>
entity::MailMetas Select(const entity::MailMetas& mails, Wanted wanted) {
  entity::MailMetas selected;
  for (const entity::MailMetaPtr& mail : mails) {
    entity::MailMetaPtr current = ChangesInParts::GetInstance()->GetCurrent(mail);
    if (wanted(*current)) selected.push_back(std::move(current));
  }
  return selected;
}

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
  if (changes.front().account_kind == entity::kPop) return ApplyToStore(account, changes);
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

void QueueFlagChange(const entity::MailMetas& mails, entity::SyncType type) {
  std::map<int64_t, std::vector<entity::SyncInfo>> changes;  // by account
  for (const entity::MailMetaPtr& mail : mails) changes[mail->account_id].push_back(MakeChange(*mail, type));
  for (const auto& [account, of_account] : changes) {
    Sync(of_account);
    UpdateCache(of_account, mails);
    if (type == entity::kDeleteMail) search::SearchIndexUtil::RemoveIndex(account, GetMailIds(of_account));
    MailboxUtil::GetMailboxUnreads(account);
  }
}

template <class Mails, class Wanted>
void ChangeInParts(Mails mails, entity::SyncType type, Wanted wanted) {
  ChangesInParts::GetInstance()->Run(
      std::move(mails), [=](const entity::MailMetas& part) { QueueFlagChange(Select(part, wanted), type); });
}

bool NeedsFlagChange(const entity::MailMeta& mail, entity::SyncType type) {
  const bool of_star = type == entity::kStarMail || type == entity::kUnstarMail;
  const bool wanted = type == entity::kStarMail || type == entity::kUnreadMail;
  return (of_star ? mail.Starred : mail.Unread) != wanted;
}

template <class Mails>
void ChangeFlag(Mails mails, entity::SyncType type) {
  ChangeInParts(std::move(mails), type, [type](const entity::MailMeta& mail) {
    return NeedsFlagChange(mail, type) || ChangesInParts::GetInstance()->has_left_changes();
  });
}

void MovePart(int64_t account, const entity::MailMetas& mails, const std::string& asked_target) {
  const std::string target = cache::GetPresentMailboxId(account, asked_target);
  const entity::MailMetas moved =
      Select(mails, [&](const entity::MailMeta& mail) { return mail.account_id == account && mail.Mailbox != target; });
  if (moved.empty()) return;
  std::vector<entity::SyncInfo> changes;
  for (const entity::MailMetaPtr& mail : moved) {
    changes.push_back(MakeChange(*mail, entity::kMoveMail));
    changes.back().MailboxDest = target;
  }
  Sync(changes);
  search::SearchIndexUtil::MoveIndex(account, UpdateCache(changes, moved));
  MailboxUtil::GetMailboxUnreads(account);
}

void ApplyPart(int64_t account, entity::SyncType type, const storage::LongChanges::Part& part) {
  if (type == entity::kMoveMail) return MovePart(account, part.mails, part.target);
  QueueFlagChange(Select(part.mails,
                         [type](const entity::MailMeta& mail) {
                           return type == entity::kDeleteMail || NeedsFlagChange(mail, type);
                         }),
                  type);
}

struct LongPass {
  SyncMail::SelectCallback select;
  int64_t last = 0;
  std::deque<int64_t> unnoted;
};

// False: there are no more.
bool ReadUnnoted(storage::MailMetaProvider* provider, std::deque<int64_t>* rest, entity::MailMetas* mails) {
  constexpr size_t kMost = 250;
  while (mails->empty() && !rest->empty()) {
    const auto end = rest->begin() + std::min(kMost, rest->size());
    const std::vector<int64_t> ids(rest->begin(), end);
    rest->erase(rest->begin(), end);
    provider->GetMailMetasByIds(ids, mails);
  }
  return !mails->empty();
}

// Notes first what is to be done: from then on it outlives the client. On a full disk it is done all the same, as it is
// with few mails: the user may delete their folder next.
void RunLongChange(int64_t account, entity::SyncType type, const std::string& target, SyncMail::SelectCallback select,
                   std::vector<std::string> mailboxes = {}) {
  const auto pass = std::make_shared<LongPass>(LongPass{.select = std::move(select)});
  const auto read = [=]() -> ChangesInParts::Step {
    const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    if (!storage) return {};
    storage::LongChanges* const changes = storage->sync_provider()->long_changes();
    storage::LongChanges::Part part{.target = storage->sync_provider()->GetPresentMailbox(target)};
    if (const SyncMail::SelectCallback selects = std::exchange(pass->select, nullptr)) {
      const std::vector<int64_t> mails = selects();
      if (!changes->Add(type, part.target, mails)) {
        LOG(ERROR) << "A change of many mails cannot be noted";
        pass->unnoted.assign(mails.begin(), mails.end());
      }
    }
    if (!ReadUnnoted(storage->mailmeta_provider(), &pass->unnoted, &part.mails) &&
        !changes->ReadPart(type, storage->mailmeta_provider(), &pass->last, &part)) {
      return {};
    }
    return [=] { ApplyPart(account, type, part); };
  };
  if (!mailboxes.empty() && type == entity::kMoveMail) mailboxes.push_back(target);
  ChangesInParts::GetInstance()->RunStored(read, account, std::move(mailboxes));
}

bool IsNumber(const std::string& text) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size();
}

void NotifyPromotionListChanged(int64_t account) {
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnPromotionListChanged, account);
}

}  // namespace

void SyncMail::MarkFlagged(entity::MailMetas mails) {
  ChangeFlag(std::move(mails), entity::kStarMail);
}

void SyncMail::MarkUnflagged(entity::MailMetas mails) {
  ChangeFlag(std::move(mails), entity::kUnstarMail);
}

void SyncMail::MarkRead(entity::MailMetas mails) {
  ChangeFlag(std::move(mails), entity::kReadMail);
}

void SyncMail::MarkUnread(entity::MailMetas mails) {
  ChangeFlag(std::move(mails), entity::kUnreadMail);
}

void SyncMail::Mark(entity::SyncType type, MailsInParts mails) {
  ChangeFlag(std::move(mails), type);
}

void SyncMail::DeleteMails(entity::MailMetas mails) {
  ChangeInParts(std::move(mails), entity::kDeleteMail, [](const entity::MailMeta&) { return true; });
}

void SyncMail::ChangeMany(int64_t account, entity::SyncType type, const std::string& target, SelectCallback select,
                          std::vector<std::string> mailboxes) {
  RunLongChange(account, type, target, std::move(select), std::move(mailboxes));
}

void SyncMail::GoOn(int64_t account) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        std::map<entity::SyncType, std::vector<std::string>> mailboxes;
        std::vector<entity::SyncType> types;
        storage::SyncProvider* const provider = storage::GetSyncProvider(account);
        if (provider) provider->long_changes()->GetTypes(&types);
        for (const entity::SyncType type : types) provider->long_changes()->GetMailboxes(type, &mailboxes[type]);
        return mailboxes;
      },
      [account](const std::map<entity::SyncType, std::vector<std::string>>& mailboxes) {
        for (const auto& [type, of_type] : mailboxes) RunLongChange(account, type, "", nullptr, of_type);
      });
}

void MarkMoved(entity::MailMetas mails, const std::string& target) {
  constexpr size_t kMany = 1000;
  if (mails.empty()) return;
  if (target.empty()) {
    LOG(ERROR) << "MarkMoved: Move to null mailbox";
    return;
  }
  if (mails.front()->account_kind == entity::kWebmail && !IsNumber(target)) {
    LOG(ERROR) << "MarkMoved: Error mailbox " << target;
  }
  const int64_t account = mails.front()->account_id;
  if (mails.size() > kMany) {
    const auto all = std::make_shared<const entity::MailMetas>(std::move(mails));
    return SyncMail::ChangeMany(account, entity::kMoveMail, target, [account, all] {
      std::vector<int64_t> ids;
      for (const entity::MailMetaPtr& mail : *all) {
        if (mail->account_id == account) ids.push_back(mail->LocalId);
      }
      return ids;
    });
  }
  ChangesInParts::GetInstance()->Run(
      std::move(mails), [account, target](const entity::MailMetas& part) { MovePart(account, part, target); });
}

void RemoveMailsCompletely(int64_t account, const std::vector<int64_t>& mails) {
  if (mails.empty()) return;
  shared::PostTaskToDb([account, mails] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    if (storage && !storage->RecycleMails(mails)) LOG(ERROR) << "Mails cannot be removed";
  });
  std::vector<entity::SyncInfo> changes;
  for (const int64_t mail : mails) {
    changes.push_back({.account_id = account, .MailId = mail, .Type = entity::kDeleteMail});
  }
  UpdateCache(changes);
  search::SearchIndexUtil::RemoveIndex(account, mails);
  MailboxUtil::GetMailboxUnreads(account);
}

void MarkPromotion(int64_t account, const std::set<std::string>& senders) {
  if (senders.empty()) return;
  PromotionFilter::GetInstance()->AddToBlackList(account, senders);
  NotifyPromotionListChanged(account);
}

void UnmarkPromotion(int64_t account, const std::set<std::string>& senders) {
  if (senders.empty()) return;
  PromotionFilter::GetInstance()->AddToWhiteList(account, senders);
  NotifyPromotionListChanged(account);
}

}  // namespace qx
