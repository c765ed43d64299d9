/*
 * Finds out which messages of a mailbox the server has and the store lacks, and hands them out in
 * pages, highest uids first. GetRemoteUIDs reads the stored state on QX_DB, may have the mailbox
 * rebound once, may ask for the folder's status to spare a search, and then searches; each way
 * ends in OnRemoteUIDs. The getter for the UI shares the listing through IMAPUidRegistry and
 * compares page by page, while the one for preloading compares the whole listing once and then
 * deals out the rest. Answers come back through weak_, so none reaches a getter that is gone.
 */
#include "engine/imap/imap_unload_remote_id_getter.h"

#include <algorithm>

#include "engine/frame/flow_manager.h"
#include "engine/imap/imap_uid_registry.h"
#include "engine/imap/rebind_mailbox_flow.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/imap/imap_operations.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

IMAPUidRegistry* GetRegistry() {
  return FlowManager::GetInstance()->Get<IMAPUidRegistry>();
}

// The following run on QX_DB.

void AdoptUidValidity(const entity::Mailbox& mailbox, uint32_t value) {
  // Zero stands for a validity not known yet. It is read again here because it may have been set
  // since ReadKnown ran, and a value that is there must not be overwritten.
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  uint32_t known = 0;
  if (storage && storage->mailbox_provider()->GetUidValidity(mailbox.Id, &known) && known == 0) {
    storage->mailbox_provider()->SetUidValidity(mailbox.Id, value);
  }
}

// Splits the page into what is stored and what is not. When the store cannot tell, everything is to be fetched: what is
// known is recognised again when it is saved.
UnloadedPage SplitPage(const entity::Mailbox& mailbox, UnloadedPage page, int64_t known_mail_id) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  std::vector<std::string> remote_ids;
  for (shared::IndexSetIterator uid(page.uids); uid.Next();) remote_ids.push_back(std::to_string(uid.value()));
  std::unordered_map<std::string, int64_t> stored;
  if (!storage || !storage->mailmeta_provider()->FindRemoteIds(mailbox.Id, remote_ids, &stored)) return page;
  std::vector<int64_t> new_mails;
  // Only uids shrinks; records keeps the whole page. Take a page of 7, 8 and 9, where 7 is stored
  // as mail 40 and 9 as mail 52, and a known_mail_id of 50: 8 remains to be fetched, and only mail
  // 52 goes into local_mails, as it was stored after the getter had looked.
  for (const auto& [remote_id, mail_id] : stored) {
    page.uids.RemoveIndex(storage::ParseUid(remote_id));
    if (mail_id > known_mail_id) new_mails.push_back(mail_id);
  }
  if (!new_mails.empty()) storage->mailmeta_provider()->GetMailMetasByIds(new_mails, &page.local_mails);
  return page;
}

// Without a storage the set is empty, and every listed message then counts as not stored.
shared::IndexSet ReadStoredUids(const entity::Mailbox& mailbox) {
  const storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  std::vector<storage::UidEntry> entries;
  if (storage) storage->mailmeta_provider()->GetUidMap(mailbox.Id, true, &entries);
  shared::IndexSet uids;
  for (const storage::UidEntry& entry : entries) uids.AddIndex(entry.uid);
  return uids;
}

// All messages that the server has shown are stored.
void MarkAsComplete(const entity::Mailbox& mailbox, const mail::UidResult& messages) {
  // The listing must not be empty, because back() is called on its ranges; OnRemoteUIDs of the
  // preloading getter returns before that case.
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(mailbox.account_id);
  storage::AgreedStatus agreed;
  if (!provider || !provider->GetAgreedStatus(mailbox.Id, &agreed) || agreed.complete) return;
  // The agreed status must cover the listing. With a uid_next of 130 a listing that ends at 120 is
  // covered; with 118 the status is older than the listing, and the mark is not written.
  const bool is_of_now = agreed.status.uid_validity == messages.uid_validity &&
                         agreed.status.uid_next > messages.uids.AllRanges().back().End();
  agreed.complete = true;
  if (is_of_now) provider->SetAgreedStatus(mailbox.Id, agreed);
}

}  // namespace

void IMAPUnloadRemoteIDGetter::GetRemoteUIDs() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return ReadKnown(mailbox); }, weak_.Bind([this](const Known& known) {
        // Not taken again on the pass after a rebinding, so that mails stored in the meantime
        // still count as new.
        if (!rebound_) known_mail_id_ = known.last_mail_id;
        const auto* const rebinding = FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>();
        known.has_unbound_mails && !rebound_ && rebinding->IsWorthRepeating(mailbox_) ? Rebind() : AskStatus(known);
      }));
  // When the task cannot be posted the error takes the usual way through OnRemoteUIDs, so the
  // waiting callback is answered.
  if (!posted) OnRemoteUIDs(MakeNoAccountError("qx::IMAPUnloadRemoteIDGetter"), {});
}

// Runs on QX_DB and touches no member of the getter, which belongs to another thread; all it finds
// goes back by value.
IMAPUnloadRemoteIDGetter::Known IMAPUnloadRemoteIDGetter::ReadKnown(const entity::Mailbox& mailbox) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(mailbox.account_id);
  Known known;
  std::vector<int64_t> unbound;
  if (!storage) return known;
  storage->mailbox_provider()->GetUidValidity(mailbox.Id, &known.uid_validity);
  storage->mailbox_provider()->GetAgreedStatus(mailbox.Id, &known.agreed);
  known.last_mail_id = storage->mailmeta_provider()->GetLastMailId();
  known.has_unbound_mails = storage::GetUnboundMails(storage, mailbox.Id, &unbound) && !unbound.empty();
  // Mails that were imported before the first look at the server: it may have them, too.
  bool has_imported = false;
  if (known.uid_validity == 0) storage->mailmeta_provider()->HasImportedMails(mailbox.Id, &has_imported);
  known.has_unbound_mails |= has_imported;
  return known;
}

// A status costs the server less than a search, but it can stand in for one only if everything
// listed before is stored already. Without session info SearchUIDs is called too, as it reports
// that error.
void IMAPUnloadRemoteIDGetter::AskStatus(const Known& known) {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!may_skip_ || !known.agreed.complete || !info) return SearchUIDs(known);
  auto operation = std::make_shared<mail::IMAPStatusOperation>(info, proxy_->priority());
  operation->SetFolders({mailbox_.Id});
  operation->SetCallback(
      weak_.Bind([this, known](const shared::ErrorPtr&, std::map<std::string, entity::FolderStatus> statuses) {
        // The error is not looked at. A folder that is missing from the answer gets a default
        // status from the map, and is searched if that differs from the agreed one.
        const entity::FolderStatus &now = statuses[mailbox_.Id], &before = known.agreed.status;
        // New messages raise uid_next: agreed at 50 and still 50 means that none has come, 51
        // means a search. Deletions do not change it, and they add nothing to fetch.
        const bool has_come = now.uid_validity != before.uid_validity || now.uid_next != before.uid_next;
        // Skipping the search looks like a successful listing without uids, so OnRemoteUIDs must
        // not take an empty list for an empty folder.
        has_come ? SearchUIDs(known) : OnRemoteUIDs(nullptr, {.uid_validity = now.uid_validity});
      }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void IMAPUnloadRemoteIDGetter::SearchUIDs(const Known& known) {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(mailbox_.account_id);
  if (!info) {
    return OnRemoteUIDs(shared::MakeLogicError(0, "Logical", shared::FormatLocation(__FILE__, __func__, __LINE__)), {});
  }
  auto operation = std::make_shared<mail::IMAPSearchOperation>(info, proxy_->priority());
  operation->SetFolder(mailbox_.Id, known.uid_validity);
  operation->SetExpression(key_);
  operation->SetCallback(weak_.Bind([this, known](const shared::ErrorPtr& error, const mail::UidResult& messages) {
    DidSearchUIDs(known.uid_validity, error, messages);
  }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

void IMAPUnloadRemoteIDGetter::DidSearchUIDs(uint32_t known_validity, const shared::ErrorPtr& error,
                                             const mail::UidResult& messages) {
  // The stored uids are void under a new validity, so the mailbox is rebound and all is read
  // afresh. If it happens again after that, the error goes to the caller instead of round in a
  // circle.
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged && !rebound_) return Rebind();
  if (error) {
    LOG(ERROR) << "DidGetRemoteUIDs" << mailbox_ << ": error=" << error;
  } else if (known_validity == 0) {
    shared::PostTaskToDb([mailbox = mailbox_, value = messages.uid_validity] { AdoptUidValidity(mailbox, value); });
  }
  OnRemoteUIDs(error, messages);
}

// When it fails the listing goes on all the same: one message that the server cannot read must not keep the new ones
// away.
void IMAPUnloadRemoteIDGetter::Rebind() {
  // Set before the run, since the callback leads back into GetRemoteUIDs, which tests it to avoid
  // a second rebinding.
  rebound_ = true;
  FlowManager::GetInstance()->Get<RebindMailboxFlowScheduler>()->Run(
      mailbox_, proxy_->priority(), weak_.Bind([this](const shared::ErrorPtr&) { GetRemoteUIDs(); }));
}

// Messages that are leaving by a change still in the sync queue. The server may go on listing
// them, and without this they would be fetched again. Ids that are no uid parse as zero and are
// passed over.
shared::IndexSet IMAPUnloadRemoteIDGetter::GetLeavingUIDs() const {
  const auto queue = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(mailbox_.account_id);
  std::vector<uint64_t> leaving;
  for (const std::string& id : queue->GetLeavingRemoteIds(mailbox_.Id)) {
    if (const uint64_t uid = storage::ParseUid(id); uid != 0) leaving.push_back(uid);
  }
  std::ranges::sort(leaving);  // which a set of ranges takes much faster
  shared::IndexSet uids;
  for (const uint64_t uid : leaving) uids.AddIndex(uid);
  return uids;
}

void IMAPUnloadRemoteIDGetterForUI::Next(Callback callback) {
  // There is room for one callback: a second call before the answer would replace the first.
  callback_ = std::move(callback);
  list_new_ ? GetRemoteUIDs() : ListOldUids();
}

void IMAPUnloadRemoteIDGetterForUI::ListOldUids() {
  if (uid_cursor_ == 0) {
    LOG(INFO) << "ListOldUids: all online uids were listed.";
    return callback_(nullptr, {});
  }
  // Older pages are cut from the last listing, so paging back needs the server only when nothing
  // is known.
  const mail::UidResult* const known = GetRegistry()->Find(mailbox_);
  known ? HandlePage(*known) : GetRemoteUIDs();
}

void IMAPUnloadRemoteIDGetterForUI::OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) {
  if (error) return callback_(error, {});
  GetRegistry()->Store(mailbox_, messages);
  HandlePage(messages);
}

void IMAPUnloadRemoteIDGetterForUI::HandlePage(const mail::UidResult& messages) {
  UnloadedPage page;
  page.uid_validity = messages.uid_validity;
  page.records = messages.uids;
  // Only what lies below the cursor: at 100 this keeps 0 to 99. ListOldUids has turned back a
  // cursor of zero, for which the subtraction would go wrong.
  if (!list_new_) page.records.IntersectsRange({0, uid_cursor_ - 1});
  page.records.RemoveIndexSet(GetLeavingUIDs());  // first: a whole folder may be leaving
  // Cut after the leaving ones are out, so they take no places: of 1 to 10 with 9 and 10 leaving,
  // a batch of 3 is 6, 7 and 8.
  page.records = page.uids = page.records.GetHighest(batch_size_);
  if (page.uids.IsEmpty()) return callback_(nullptr, page);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_, page, id = known_mail_id_] { return SplitPage(mailbox, page, id); },
      weak_.Bind([this](const UnloadedPage& split) { callback_(nullptr, split); }));
  if (!posted) callback_(MakeNoAccountError("qx::IMAPUnloadRemoteIDGetterForUI"), {});
}

void IMAPUnloadRemoteIDGetterForPreload::Next(Callback callback) {
  if (state_ == kKnown) return Deliver(callback);
  waiting_.push_back(std::move(callback));
  // Only the first call asks the server; those that come while it is asking just wait for the same
  // answer.
  if (std::exchange(state_, kAsking) == kNotAsked) GetRemoteUIDs();
}

void IMAPUnloadRemoteIDGetterForPreload::OnRemoteUIDs(const shared::ErrorPtr& error, const mail::UidResult& messages) {
  const auto answer = [this](const shared::ErrorPtr& failure) {
    // The state is set and the waiting list emptied before any callback runs, because a callback
    // may call Next again: it is then served at once, or after a failure starts a new attempt.
    state_ = failure ? kNotAsked : kKnown;
    for (const Callback& callback : std::exchange(waiting_, {})) failure ? callback(failure, {}) : Deliver(callback);
  };
  if (error || messages.uids.IsEmpty()) return answer(error);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [mailbox = mailbox_] { return ReadStoredUids(mailbox); },
      weak_.Bind([this, messages, answer](const shared::IndexSet& stored) {
        uid_validity_ = messages.uid_validity;
        unloaded_ = messages.uids;
        unloaded_.RemoveIndexSet(stored);
        unloaded_.RemoveIndexSet(GetLeavingUIDs());
        // Nothing is left to fetch, which is noted in the store so that AskStatus may spare the
        // search next time.
        if (unloaded_.IsEmpty()) {
          shared::PostTaskToDb([mailbox = mailbox_, messages] { MarkAsComplete(mailbox, messages); });
        }
        answer(nullptr);
      }));
  if (!posted) answer(MakeNoAccountError("qx::IMAPUnloadRemoteIDGetterForPreload"));
}

void IMAPUnloadRemoteIDGetterForPreload::Deliver(const Callback& callback) {
  UnloadedPage page;
  page.uid_validity = uid_validity_;
  page.records = page.uids = unloaded_.GetHighest(batch_size_);
  // Taken out before the callback runs, so no two callers get the same uid: 1 to 5 in batches of 2
  // go out as 4 and 5, then 2 and 3, then 1, then an empty page. A page whose fetch fails is not
  // put back here.
  unloaded_.RemoveIndexSet(page.uids);
  callback(nullptr, page);
}

}  // namespace qx
