/*
 * Answers questions about cached folders and keeps the unread counts of accounts up to date. A
 * count starts on the UI thread, which looks up the outbox, runs on QX_DB against the store and
 * comes back to a callback that tells the mail observers one number for each folder. Requests made
 * during a count are merged into a single further one. An account's entry in the counter's map
 * marks it as busy, from the first request until no further count is wanted.
 */
#include "model/lookup/mailbox_util.h"

#include <algorithm>
#include <map>
#include <optional>

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/long_changes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

struct Counts {
  // By mailbox id; those without unread mail are missing. Empty: the account is gone or cannot be read.
  std::optional<std::map<std::string, int64_t>> by_mailbox;
  // Sets the length of the pause before a further count.
  int64_t duration = 0;  // ms
};

// The outbox id is handed in because the folder cache belongs to the UI thread. Any failure gives
// a result without counts, so that observers are not told zeros that were never counted.
Counts CountUnreadMails(int64_t account, const std::string& outbox) {  // QX_DB
  const int64_t start = platform::TicksMs();
  const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  storage::MailMetaProvider* const provider = storage ? storage->mailmeta_provider() : nullptr;
  std::map<std::string, int64_t> counts;
  if (!provider || !provider->GetUnreadCounts(&counts)) return {};
  if (!storage->sync_provider()->long_changes()->MoveUnreadCounts(&counts)) return {};
  // The folder tree hides an empty outbox, so there every mail counts.
  if (!outbox.empty()) counts[outbox] = provider->CountMails(outbox);
  return {std::move(counts), platform::TicksMs() - start};
}

// One count at a time for each account. Who asks meanwhile gets a further one, after a pause: while very many mails
// change, the store has other things to do.
class UnreadCounter {
 public:
  static UnreadCounter* GetInstance() { return platform::Lazy<UnreadCounter>::Get(); }

  void Count(int64_t account) {
    // The new entry is what makes later requests wait, also during the pause between two counts.
    const auto [running, is_new] = running_.try_emplace(account);
    if (is_new) {
      DoCount(account);
    } else {
      running->second.again = true;
    }
  }

 private:
  void DoCount(int64_t account) {
    const std::string outbox = cache::GetMailboxByType(account, entity::kOutbox).Id;
    // The result goes through weak_, which ties the callback to the life of this object; the task
    // itself captures only values.
    const bool posted = shared::PostTaskForResult(
        shared::QX_DB, [account, outbox] { return CountUnreadMails(account, outbox); },
        weak_.Bind([this, account](const Counts& counts) { DidCount(account, counts); }));
    // No callback will come, so the entry has to go; otherwise the account would count as busy for
    // good and never be counted again.
    if (!posted) running_.erase(account);
  }

  void DidCount(int64_t account, const Counts& counts) {
    // A count that took 5 ms is followed by a pause of 100 ms; one of 40 ms would give 800 and is
    // held to 300.
    constexpr int64_t kPause = 20, kLongestPause = 300;  // times as long as it took; ms
    // The request is taken and cleared in one step. The entry stays during the pause, so new
    // requests only set the mark again.
    if (Run& run = running_[account]; std::exchange(run.again, false)) {
      run.next.Start(std::min(counts.duration * kPause, kLongestPause), [this, account] {
        // Requests made during the pause are met by the count that starts now; without the reset
        // they would cause one more.
        running_[account].again = false;
        DoCount(account);
      });
    } else {
      running_.erase(account);
    }
    // Comes after the bookkeeping above, so a failed count still releases the account or starts
    // the further count that was asked for.
    if (!counts.by_mailbox) return;
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account)) {
      if (mailbox.Type == entity::kStarred) continue;
      const auto count = counts.by_mailbox->find(mailbox.Id);
      // Folders missing from the result are reported as 0, so that a number shown earlier goes
      // away once everything is read.
      notify::MailNotification::GetList()->Notify(
          &notify::MailNotification::Observer::OnUnreadCountChanged, mailbox,
          count == counts.by_mailbox->end() ? 0 : static_cast<int>(count->second));
    }
  }

  struct Run {
    bool again = false;  // afterwards
    platform::Timer next;
  };
  std::map<int64_t, Run> running_;  // by account
  platform::WeakBinder weak_;
};

}  // namespace

int MailboxUtil::GetMailboxType(int64_t account, const std::string& mailbox) {
  return cache::GetMailboxById(account, mailbox).Type;
}

bool MailboxUtil::IsOutgoingMailboxType(int type) {
  return type == entity::kDrafts || type == entity::kSent || type == entity::kOutbox;
}

bool MailboxUtil::IsRemindEnabled(const entity::Mailbox& mailbox) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(mailbox.account_id);
  // If the account has no cached configuration, reminders count as switched on and the folder
  // alone decides.
  return (!config || config->RemindNewMails) && cache::CanRemind(mailbox) && mailbox.IsRemindOn();
}

entity::Mailboxes MailboxUtil::GetWatchedMailboxes(int64_t account) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  if (!meta) return {};
  // Accounts of a kind that keeps no folders are watched in the inbox only.
  if (!entity::TraitsOf(meta->type).keeps_folders) return cache::SelectMailboxes(account, {entity::kInbox}, true);
  // Here the types are those to leave out; of the rest, only folders that can be listed remotely
  // stay.
  entity::Mailboxes mailboxes = cache::SelectMailboxes(
      account, {entity::kDeletedItems, entity::kSpam, entity::kAdvertisements, entity::kStarred}, false);
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return !IsListableRemoteMailbox(mailbox); });
  return mailboxes;
}

std::set<std::string> MailboxUtil::GetStarExcludedMailboxIds(int64_t account) {
  std::set<std::string> ids;
  for (const entity::Mailbox& mailbox : cache::SelectMailboxes(
           account, {entity::kDrafts, entity::kDeletedItems, entity::kSpam, entity::kAdvertisements}, true)) {
    ids.insert(mailbox.Id);
  }
  return ids;
}

void MailboxUtil::GetMailboxUnreads(int64_t account) {
  UnreadCounter::GetInstance()->Count(account);
}

void MailboxUtil::GetMailboxUnreads(const entity::Mailbox& mailbox) {
  // A change in one folder has the whole account counted again. The starred view has no count of
  // its own, and an empty id means there is no folder.
  if (!mailbox.Id.empty() && mailbox.Type != entity::kStarred) GetMailboxUnreads(mailbox.account_id);
}

}  // namespace qx
