/*
 * Runs rules over a batch of mails in two phases: first the effects are collected, then Write
 * stores them in one transaction. Apply asks CollectOperations what to do, HasComeBefore whether
 * the mail is known, and the executor to turn operations into changes and jobs. Write adds what it
 * stored to changes_, changed_ and has_jobs_, which Commit hands to the main thread, where
 * PublishChanges updates cache, search index and observers. Commit belongs after the surrounding
 * transaction, since until then the rows may still be rolled back.
 */
#include "engine/rules/mail_filter_context.h"

#include <algorithm>
#include <set>

#include "engine/rules/automator_cache.h"
#include "engine/rules/filter_execute.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/known_mails.h"
#include "engine/rules/mail_filter.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_util.h"
#include "model/lookup/search_index_util.h"
#include "model/lookup/update_cache.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_providers.h"
#include "storage/mail/server_changes.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

using Changes = std::vector<entity::SyncInfo>;

// As those of the user are stored.
bool StoreChanges(storage::AccountStorage* storage, const Changes& changes) {
  // Account kinds that do not learn changes have them applied to the rows only, and nothing is
  // queued.
  if (!entity::TraitsOf(storage->account().kind).learns_changes) return storage->sync_provider()->ApplyAll(changes);
  const storage::ServerChanges server(storage);
  Changes local, queued;
  for (const entity::SyncInfo& change : changes) (server.Contains(change) ? queued : local).push_back(change);
  return storage->sync_provider()->ApplyAll(local) && storage->sync_provider()->ApplyAndQueueAll(&queued);
}

// A mail that is both flagged and moved has two changes but yields one id.
std::vector<int64_t> GetMailIds(const Changes& changes) {
  std::set<int64_t> ids;
  for (const entity::SyncInfo& change : changes) ids.insert(change.MailId);
  return {ids.begin(), ids.end()};
}

void PublishChanges(int64_t account, const Changes& changes, const entity::MailMetas& mails) {
  // The account may have been removed between the post and this task.
  if (changes.empty() || !cache::GetAccount(account)) return;
  search::SearchIndexUtil::MoveIndex(account, UpdateCache(changes, mails));
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailsUpdated, account, mails,
                                              nullptr);
  MailboxUtil::GetMailboxUnreads(account);
}

}  // namespace

MailFilterContext::MailFilterContext(storage::AccountStorage* storage)
    : storage_(storage), rules_(FilterManager::GetInstance()->GetRules(storage->account().id)), any_mailbox_(false) {}

MailFilterContext::MailFilterContext(storage::AccountStorage* storage, std::vector<shared::filter::Rule> rules)
    : storage_(storage), rules_(std::move(rules)), any_mailbox_(true) {}

MailFilterContext::~MailFilterContext() = default;

bool MailFilterContext::Apply(entity::MailMetas* mails, bool is_new) {
  if (rules_.empty() || mails->empty()) return true;
  // Ids of 120, 121 and 125 give 120: only rows below it count as earlier, so mails of one batch
  // are not taken for each other's predecessors.
  const int64_t first_id = std::ranges::min(*mails, {}, &entity::MailMeta::LocalId)->LocalId;
  Effects effects;
  for (const entity::MailMetaPtr& mail : *mails) {
    const std::vector<shared::filter::Operation> operations = CollectOperations(*mail, rules_);
    if (operations.empty()) continue;
    // Asked for only when a rule wants something, so a batch that no rule fits does not read the
    // folders.
    const FilterExecute* const executor = GetExecutor();
    if (!executor) return false;
    if (!executor->Reaches(*mail)) continue;
    const bool known = !any_mailbox_ && HasComeBefore(*mail, first_id);
    // What a server without folders brings again is one more copy: nobody has put it there.
    if (known && entity::TraitsOf(storage_->account().kind).keeps_folders) continue;
    const std::optional<int64_t> fingerprint = MakeFingerprint(*mail);
    // insert reports false for a fingerprint already seen in this batch: the second copy still
    // gets its operations but is not passed as new. A mail without a fingerprint is no twin.
    const bool is_twin = fingerprint && !effects.ruled.insert(*fingerprint).second;
    if (executor->Execute(*mail, is_new && !known && !is_twin, operations, &effects.changes, &effects.jobs)) {
      LOG(INFO) << "Mail apply rules, account " << mail->account_id << ", mail " << mail->LocalId << ", count "
                << operations.size();
    }
  }
  return Write(std::move(effects), mails);
}

// Calls the executor directly, without matching rules or asking Reaches. The caller's pointer
// keeps the old record, as only the local list is updated.
bool MailFilterContext::MoveToDeleted(const entity::MailMetaPtr& mail) {
  const FilterExecute* const executor = GetExecutor();
  if (!executor) return false;
  Effects effects;
  executor->Execute(*mail, false, {{.type = kRuleDelete}}, &effects.changes, &effects.jobs);
  entity::MailMetas mails{mail};
  return Write(std::move(effects), &mails);
}

bool MailFilterContext::HasComeBefore(const entity::MailMeta& mail, int64_t first_new_id) const {
  const std::optional<int64_t> fingerprint = MakeFingerprint(mail);
  if (fingerprint && storage_->automator_provider()->IsRuledMail(*fingerprint)) return true;
  // Gmail shows a new mail in several folders at once, and the inbox need not be the first to be listed.
  return !FilterManager::GetInstance()->IsGmailAccount(storage_->account().id) &&
         WasStoredBefore(storage_, mail, first_new_id);
}

const FilterExecute* MailFilterContext::GetExecutor() {
  // A failed read leaves executor_ null, so the next call tries again. Once it is made, the
  // folders are not read any more.
  if (entity::Mailboxes mailboxes; !executor_ && storage_->mailbox_provider()->ReadMailboxes(&mailboxes)) {
    const entity::AccountKey account = storage_->account();
    executor_ = std::make_unique<FilterExecute>(account, mailboxes, any_mailbox_,
                                                FilterManager::GetInstance()->IsGmailAccount(account.id));
  }
  return executor_.get();
}

bool MailFilterContext::Write(Effects effects, entity::MailMetas* mails) {
  Changes& changes = effects.changes;
  // Fingerprints alone are still written, so that the mail is recognised later even if its rules
  // changed nothing.
  if (changes.empty() && effects.jobs.empty() && effects.ruled.empty()) return true;
  // The server gets neighbours of one kind in one command. A mail's flags still come before its move.
  std::ranges::stable_sort(changes, {}, [](const auto& change) { return std::tie(change.Type, change.MailboxDest); });
  entity::MailMetas changed;
  // The records are read back last, when they already show the changes. The first step that fails
  // skips the rest.
  const bool written = storage_->ExecuteInTransaction([&] {
    return StoreChanges(storage_, changes) && storage_->automator_provider()->Save(&effects.jobs) &&
           storage_->automator_provider()->AddRuledMails(effects.ruled) &&
           storage_->mailmeta_provider()->GetMailMetasByIds(GetMailIds(changes), &changed);
  });
  if (!written) return false;
  for (entity::MailMetaPtr& mail : *mails) {
    const auto now = std::ranges::find(changed, mail->LocalId, &entity::MailMeta::LocalId);
    if (now != changed.end()) mail = *now;
  }
  // Added to, not replaced: several calls may precede one Commit.
  changes_.insert(changes_.end(), changes.begin(), changes.end());
  changed_.insert(changed_.end(), changed.begin(), changed.end());
  has_jobs_ |= !effects.jobs.empty();
  return true;
}

void MailFilterContext::Commit() {
  if (changes_.empty() && !has_jobs_) return;
  // The task takes the account id and the lists, not the context, which may be gone by then. The
  // exchanges leave the members empty, so a second Commit tells nothing twice.
  shared::PostTaskToMain([account = storage_->account().id, changes = std::exchange(changes_, {}),
                          mails = std::exchange(changed_, {}), has_jobs = std::exchange(has_jobs_, false)] {
    PublishChanges(account, changes, mails);
    if (has_jobs) AutomatorCache::Kick(account);
  });
}

}  // namespace qx
