/*
 * Looks for queued changes whose mails have lost their place on the server, and settles them one
 * mailbox at a time. The queue is searched first, then ReadPlaces compares the result with the
 * stored mails and folders on QX_DB. Back from there, changes in vanished folders are given up and
 * folders that can be listed are rebound. A mailbox that fits neither case is left for a later
 * call.
 */
#include "quorvane/flow/stranded_changes.h"

#include <algorithm>
#include <map>
#include <set>

#include "platform/base/log.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/rebind_mailbox_flow.h"
#include "qx/util/listable_mailbox.h"
#include "shared/thread_manager.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using MailsByMailbox = std::map<std::string, std::vector<int64_t>>;

// The names of vanished folders are enough to give up their changes, while rebinding needs the
// whole mailbox.
struct Places {
  entity::Mailboxes listable;
  std::vector<std::string> gone;
};

MailsByMailbox FindStrandedMails(storage::SyncCache* queue) {
  storage::SyncCache::Changes changes;
  queue->GetAll(&changes);
  // The set makes FindLost run once for each mailbox, however many changes wait there.
  std::set<std::string> mailboxes;
  for (const entity::SyncInfo& change : changes) mailboxes.insert(change.Mailbox);
  MailsByMailbox stranded;
  for (const std::string& mailbox : mailboxes) {
    // A mail with a queued kSaveDraft is passed over, because its upload can still bring an id.
    for (const entity::SyncInfo& change : queue->FindLost(mailbox)) {
      // One that has no row yet may get its id when it is stored.
      if (change.LocalId > 0 && !queue->Contains(storage::kSaveDraft, change.MailId)) {
        stranded[mailbox].push_back(change.MailId);
      }
    }
  }
  return stranded;
}

// Written or imported here: the server may have yet to get it.
bool MayStillArrive(const entity::MailMetaPtr& mail) {
  constexpr int kLastOfServer = 1;  // of MailMeta::Imported
  return !mail->SentId.empty() || mail->Imported > kLastOfServer;
}

// On QX_DB.
Places ReadPlaces(int64_t account, const MailsByMailbox& stranded) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  entity::Mailboxes stored;
  Places places;
  // Empty places make the caller do nothing, so a failed read gives up no change.
  if (!storage || !storage->mailbox_provider()->ReadMailboxes(&stored)) return places;
  for (const auto& [id, mail_ids] : stranded) {
    entity::MailMetas mails;
    // One mail that may still arrive holds back its whole mailbox, as the later steps work on
    // mailboxes and not on single mails. With five stranded mails of which one has a SentId, none
    // of the five is touched. Mails that cannot be read have the same effect.
    if (!storage->mailmeta_provider()->GetMailMetasByIds(mail_ids, &mails, storage::RowScope::kAll) ||
        std::ranges::any_of(mails, MayStillArrive)) {
      continue;
    }
    const auto mailbox = std::ranges::find(stored, id, &entity::Mailbox::Id);
    if (mailbox == stored.end()) {
      places.gone.push_back(id);
    } else if (IsListableRemoteMailbox(*mailbox)) {
      places.listable.push_back(*mailbox);
    }
  }
  return places;
}

}  // namespace

void SettleStrandedChanges(int64_t account, int priority, const std::function<void()>& settled) {
  const MailsByMailbox stranded =
      FindStrandedMails(storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account).get());
  if (stranded.empty()) return;
  const auto settle = [account, priority, settled](const Places& places) {
    // The account may have been removed while the database was read.
    if (!cache::GetAccountMeta(account)) return;
    // Shared by all the mailboxes: two vanished and one listable can call settled up to three
    // times, and a failure of one does not stop the others.
    const DoneCallback done = [settled](const shared::ErrorPtr& error) {
      if (!error) settled();
    };
    for (const std::string& mailbox : places.gone) {
      LOG(WARNING) << "Changes of account " << account << " wait in " << mailbox << ", which is gone";
      GiveUpLostChanges(account, mailbox, priority, done);
    }
    for (const entity::Mailbox& mailbox : places.listable) {
      LOG(WARNING) << "Changes wait for their mails in " << mailbox;
      FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(mailbox, priority, done);
    }
  };
  shared::PostTaskForResult(
      shared::QX_DB, [account, stranded] { return ReadPlaces(account, stranded); }, settle);
}

}  // namespace qx
