#include "engine/imap/stranded_changes.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/frame/flow_manager.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/log.h"
#include "protocol/base/error_code.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using MailsByMailbox = std::map<std::string, std::vector<int64_t>>;

struct Places {
  entity::Mailboxes listable;
  std::vector<std::string> gone;
};

std::set<std::string> GetMailboxes(storage::SyncCache* queue) {
  storage::SyncCache::Changes changes;
  queue->GetAll(&changes);
  std::set<std::string> mailboxes;
  for (const entity::SyncInfo& change : changes) mailboxes.insert(change.Mailbox);
  return mailboxes;
}

// A search gives up all that it does not find, so there is none while the copy of a sent mail may still arrive. The
// server's own mails carry a SentId, too. And no folder is fetched for the sake of mails that are only here.
bool IsWorthSearching(const entity::Mailbox& mailbox, const entity::MailMetas& mails) {
  const auto may_arrive = [&](const entity::MailMetaPtr& mail) {
    return !mail->SentId.empty() && mail->RemoteId == entity::kIdOnItsWay &&
           (mailbox.Type == entity::kSent || mail->Mailbox == mailbox.Id);
  };
  const auto is_only_here = [](const entity::MailMetaPtr& mail) { return !mail->BelongsToServer(); };
  return mails.empty() || (std::ranges::none_of(mails, may_arrive) && !std::ranges::all_of(mails, is_only_here));
}

// On QX_DB.
Places ReadPlaces(int64_t account, const MailsByMailbox& stranded) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::Mailboxes stored;
  Places places;
  if (!storage || !storage->mailbox_provider()->ReadMailboxes(&stored)) return places;
  for (const auto& [id, mail_ids] : stranded) {
    storage->sync_provider()->UploadStrandedMails(id, mail_ids);
    const auto mailbox = std::ranges::find(stored, id, &entity::Mailbox::Id);
    entity::MailMetas mails;
    if (mailbox == stored.end() || !mailbox->Selectable) {
      places.gone.push_back(id);
    } else if (IsListableRemoteMailbox(*mailbox) &&
               storage->mailmeta_provider()->GetMailMetasByIds(mail_ids, &mails, storage::RowScope::kAll) &&
               IsWorthSearching(*mailbox, mails)) {
      places.listable.push_back(*mailbox);
    }
  }
  return places;
}

}  // namespace

void StrandedChanges::Settle(const std::function<void()>& settled) {
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_);
  MailsByMailbox stranded;
  for (const std::string& mailbox : GetMailboxes(queue.get())) {
    if (!MaySearch(mailbox)) continue;
    for (const entity::SyncInfo& change : queue->FindLost(mailbox)) {
      // One that has no row yet may get its id when it is stored.
      if (change.LocalId > 0) stranded[mailbox].push_back(change.MailId);
    }
  }
  if (stranded.empty()) return;
  const auto search = [this, settled](const Places& places) {
    if (!cache::GetAccountMeta(account_)) return;
    for (const std::string& mailbox : places.gone) {
      if (!MaySearch(mailbox)) continue;
      LOG(WARNING) << "Changes of account " << account_ << " wait in " << mailbox << ", which is gone";
      GiveUpLostChanges(account_, mailbox, priority_, BeginSearch(mailbox, settled));
    }
    for (const entity::Mailbox& mailbox : places.listable) {
      if (!MaySearch(mailbox.Id)) continue;
      LOG(WARNING) << "Changes wait for their mails in " << mailbox;
      FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(mailbox, priority_,
                                                                         BeginSearch(mailbox.Id, settled));
    }
  };
  shared::PostTaskForResult(
      shared::QX_DB, [account = account_, stranded] { return ReadPlaces(account, stranded); }, weak_.Bind(search));
}

bool StrandedChanges::MaySearch(const std::string& mailbox) const {
  const auto found = searches_.find(mailbox);
  return found == searches_.end() || (!found->second.running && found->second.not_before <= Clock::now());
}

DoneCallback StrandedChanges::BeginSearch(const std::string& mailbox, const std::function<void()>& settled) {
  searches_[mailbox].running = true;
  return weak_.Bind([this, mailbox, settled](const shared::ErrorPtr& error) {
    if (error) return DidFail(mailbox, error);
    searches_.erase(mailbox);
    settled();
  });
}

// A pass follows whatever the user does. Without a connection the next try costs nothing; but one message that the
// server cannot read would have the folder fetched each time, and servers lock an account after a few refused logins.
void StrandedChanges::DidFail(const std::string& mailbox, const shared::ErrorPtr& error) {
  constexpr int kMostFailures = 3;
  constexpr std::chrono::hours kPause{1};
  Search& search = searches_[mailbox];
  search.running = false;
  const mail::ErrorCode code = mail::CodeOf(error);
  const bool was_costly = error->category != shared::Error::kNet || code == mail::ErrorCode::Search ||
                          code == mail::ErrorCode::Fetch || code == mail::ErrorCode::Parse;
  if (shared::IsSignInError(error) || (was_costly && ++search.failures >= kMostFailures)) {
    search.not_before = Clock::now() + kPause;
  }
}

}  // namespace qx
