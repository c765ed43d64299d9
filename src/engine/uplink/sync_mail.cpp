/*
 * Turns what the user does to mails into changes of the store, the caches and the search index.
 * Flag changes and deletions pass through ChangesInParts, which hands the mails back in parts, and
 * each part goes through SelectCurrent before ApplyFlagChange gets it. Moves take the same way to
 * ApplyMove, or become one LongChange when they are very many. Mails that the server has lost and
 * the lists of advertising senders are handled here directly.
 */
#include "engine/uplink/sync_mail.h"

#include <charconv>

#include "engine/people/promotion_filter.h"
#include "engine/uplink/apply_change.h"
#include "engine/uplink/changes_in_parts.h"
#include "engine/uplink/long_change.h"
#include "entity/account_traits.h"
#include "entity/mailbox.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

template <class Mails, class Wanted>
void ChangeInParts(Mails mails, entity::SyncType type, Wanted wanted) {
  ChangesInParts::GetInstance()->Run(
      std::move(mails), [=](const entity::MailMetas& part) { ApplyFlagChange(SelectCurrent(part, wanted), type); });
}

template <class Mails>
void ChangeFlag(Mails mails, entity::SyncType type) {
  // The check runs when a part is due, not when the user acts. While ChangesInParts has left
  // changes, a mail passes even if it seems to need none.
  ChangeInParts(std::move(mails), type, [type](const entity::MailMeta& mail) {
    return NeedsFlagChange(mail, type) || ChangesInParts::GetInstance()->has_left_changes();
  });
}

// The whole text must be one int64_t: "12" passes, while an empty text, "12a" and a number too
// large for the type do not.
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

// The first mail decides the account for all. Up to 1000 mails are moved in parts, 1001 or more as
// one LongChange; no mails or an empty target change nothing.
void MarkMoved(entity::MailMetas mails, const std::string& target) {
  constexpr size_t kMany = 1000;
  if (mails.empty()) return;
  if (target.empty()) {
    LOG(ERROR) << "MarkMoved: Move to null mailbox";
    return;
  }
  if (entity::TraitsOf(mails.front()->account_kind).numbers_folders && !IsNumber(target)) {
    LOG(ERROR) << "MarkMoved: Error mailbox " << target;
  }
  const int64_t account = mails.front()->account_id;
  if (mails.size() > kMany) {
    // Copies of select share this one list, so that passing the lambda on does not copy the mails.
    // Those of another account are left out of the ids.
    const auto all = std::make_shared<const entity::MailMetas>(std::move(mails));
    const auto select = [account, all] {
      std::vector<int64_t> ids;
      for (const entity::MailMetaPtr& mail : *all) {
        if (mail->account_id == account) ids.push_back(mail->LocalId);
      }
      return ids;
    };
    return LongChange(account, entity::kMoveMail, target, select).Run();
  }
  ChangesInParts::GetInstance()->Run(
      std::move(mails), [account, target](const entity::MailMetas& part) { ApplyMove(account, part, target); });
}

// Posts the removal to the database thread and goes on without waiting: the cache and the index
// are brought up to date even if the store fails, which is only logged.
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
