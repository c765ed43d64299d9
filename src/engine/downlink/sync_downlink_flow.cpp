/*
 * Runs the synchronisation of a mailbox as a chain of steps, each started by the callback of the
 * one before: folders where the account keeps them, the listing, the comparison of known mails,
 * the uplink, and then the hooks. All who asked share the run through callbacks_, and hear of the
 * listing and the comparison as these end. Every way out leads through Finish, which empties that
 * list and gives the final answer.
 */
#include "engine/downlink/sync_downlink_flow.h"

#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "engine/uplink/sync_uplink_import_mail_flow.h"
#include "engine/uplink/uplink_service.h"
#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/error_meaning.h"

namespace qx {
namespace {

// Holds no pointer to the flow, so it can answer after the run has ended. Only the pointer in what
// is copied: pass a string literal.
DoneCallback LogFailure(const char* what, int64_t account) {
  return [what, account](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << what << " account " << account << " error " << error;
  };
}

}  // namespace

void SyncDownlinkFlow::Start(SyncDownlinkCallbacks callbacks) {
  callbacks_.push_back(std::move(callbacks));
  // Finish empties the list, so a second entry means that a run is under way, and the newcomer
  // just joins it.
  if (callbacks_.size() > 1) return;
  LOG(INFO) << "Sync downlink " << mailbox_;
  start_time_ = platform::TicksMs();
  if (!cache::GetAccountMeta(mailbox_.account_id)) return Finish(MakeNoAccountError("qx::SyncDownlinkFlow"));
  if (const auto error =
          RefuseWhileMigrating(mailbox_.account_id, "Migration is running, can't downlink mailbox's mails")) {
    return Finish(error);
  }
  // A mailbox that is only here, or a view of several: there is nothing to wait for.
  if (!CanListNewMails(mailbox_)) return DidListNewMails(nullptr, {}, {});
  Traits().keeps_folders ? DoSyncFolders() : ListNewMails();
}

DoneCallback SyncDownlinkFlow::Then(Step next) {
  return weak_.Bind([this, next](const shared::ErrorPtr& error) { error ? Finish(error) : (this->*next)(); });
}

DoneCallback SyncDownlinkFlow::ThenAnyway(Step next) {
  return weak_.Bind([this, next](const shared::ErrorPtr& error) {
    LogFailure("Sync downlink", mailbox_.account_id)(error);
    (this->*next)();
  });
}

void SyncDownlinkFlow::RunHook(const SyncDownlinkHooks::Step& hook, DoneCallback done) const {
  // An empty hook counts as success at once, so the chain does not stop at it.
  hook ? hook(mailbox_.account_id, std::move(done)) : done(nullptr);
}

void SyncDownlinkFlow::DoSyncFolders() {
  SyncFolders(mailbox_.account_id, priority_,
              [then = Then(&SyncDownlinkFlow::DoSyncLocalFolders)](int64_t, const entity::Mailboxes&,
                                                                   const shared::ErrorPtr& error) { then(error); });
}

void SyncDownlinkFlow::DoSyncLocalFolders() {
  SyncLocalFolders(mailbox_.account_id, priority_,
                   weak_.Bind([this](int64_t, bool created_any, const shared::ErrorPtr& error) {
                     DidSyncLocalFolders(created_any, error);
                   }));
}

void SyncDownlinkFlow::DidSyncLocalFolders(bool created_any, const shared::ErrorPtr& error) {
  const DoneCallback then = Then(&SyncDownlinkFlow::DoListNewMails);
  // A mailbox that is too full for another folder has mails all the same.
  if (!created_any) return then(mail::MeaningOf(error) == mail::Meaning::kLater ? nullptr : error);
  SyncFolders(mailbox_.account_id, priority_,
              [then](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& listed) { then(listed); });
}

void SyncDownlinkFlow::ListNewMails() {
  qx::ListNewMails(mailbox_, {}, kAllMails, priority_,
                   weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                     const ListMailResult& result) { DidListNewMails(error, mails, result); }),
                   weak_.Bind([this](int done, int total) {
                     // Walks a copy, as a callback may call Start on this flow, which appends to
                     // callbacks_ and would invalidate the iteration.
                     for (const SyncDownlinkCallbacks& each : std::vector(callbacks_)) {
                       if (each.progress) each.progress(done, total);
                     }
                   }));
}

void SyncDownlinkFlow::DidListNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                       const ListMailResult& result) {
  for (const SyncDownlinkCallbacks& each : std::vector(callbacks_)) {
    if (each.listed) each.listed(error, mails, result);
  }
  // A callback above may have brought the run to its end; going on would start steps for a
  // finished flow.
  if (completed()) return;
  if (error) return Finish(error);
  // An account whose listing tells the changes skips the comparison, and with it the synced
  // callback, which is called only there.
  Traits().listing_tells_changes ? DoUplink() : DoSyncMails();
}

void SyncDownlinkFlow::DoSyncMails() {
  SyncDownlinkMails(mailbox_, priority_, weak_.Bind([this](const shared::ErrorPtr& error) {
    for (const SyncDownlinkCallbacks& each : std::vector(callbacks_)) {
      if (each.synced) each.synced(error);
    }
    // Called at once with the result: an error ends the run after synced has reported it, success
    // goes on to the uplink.
    if (!completed()) Then (&SyncDownlinkFlow::DoUplink)(error);
  }));
}

void SyncDownlinkFlow::DoUplink() {
  // A mailbox without a listing starts the uplink for its account but does not wait for it, and
  // the hooks are left out.
  if (!CanListNewMails(mailbox_)) {
    StartSyncUplinkLoop(mailbox_.account_id, priority_, {});
    return Finish(nullptr);
  }
  // The callback takes no error, so the run goes on however the uplink ended.
  StartSyncUplinkLoop(mailbox_.account_id, priority_, weak_.Bind([this] { DoSyncWebmailSettings(); }));
}

void SyncDownlinkFlow::DoSyncWebmailSettings() {
  if (!Traits().has_service_settings) return DoSyncContacts();
  RunHook(SyncDownlinkHooks::GetInstance()->sync_webmail_settings, ThenAnyway(&SyncDownlinkFlow::DoSyncContacts));
}

void SyncDownlinkFlow::DoSyncContacts() {
  const SyncDownlinkHooks* const hooks = SyncDownlinkHooks::GetInstance();
  // These accounts are collected into the inbox, so a run for another mailbox leaves them alone.
  // Neither this hook nor the contacts one continues the chain; their failures are only logged.
  if (Traits().collects_accounts && mailbox_.Type == entity::kInbox) {
    RunHook(hooks->sync_pop_accounts, LogFailure("Sync pop", mailbox_.account_id));
  }
  RunHook(hooks->sync_contacts, LogFailure("Sync contacts", mailbox_.account_id));
  DoUplinkPromotionList();
}

void SyncDownlinkFlow::DoUplinkPromotionList() {
  RunHook(SyncDownlinkHooks::GetInstance()->uplink_promotion_list, Then(&SyncDownlinkFlow::DoDownlinkPromotionList));
}

void SyncDownlinkFlow::DoDownlinkPromotionList() {
  RunHook(SyncDownlinkHooks::GetInstance()->downlink_promotion_list,
          ThenAnyway(&SyncDownlinkFlow::DoUploadImportedMails));
}

// What is here now may be the server's copies of some.
void SyncDownlinkFlow::DoUploadImportedMails() {
  // Only started here: the run ends as a success without its result.
  FlowManager::GetInstance()->Get<SyncUplinkImportMailFlowScheduler>()->Start(
      {mailbox_.account_id, mailbox_.account_kind});
  Finish(nullptr);
}

void SyncDownlinkFlow::SyncSignatures() {
  if (const auto& sync = SyncDownlinkHooks::GetInstance()->sync_signatures_once) sync();
}

void SyncDownlinkFlow::Finish(const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Sync downlink " << mailbox_ << " error " << error;
  // The time is recorded for successful runs only, and the account may be gone from the cache by
  // now.
  if (const auto account = cache::GetAccountMeta(mailbox_.account_id); account && !error) {
    PerfStat::GetInstance()->RecordSyncTime(account->email, account->type, start_time_);
  }
  SyncSignatures();
  // Taken out before Complete, so the loop below works on a local list and needs no member of the
  // flow. A request made from done finds no leftover entry that would look like a running flow.
  const std::vector<SyncDownlinkCallbacks> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const SyncDownlinkCallbacks& each : callbacks) {
    if (each.done) each.done(error);
  }
}

}  // namespace qx
