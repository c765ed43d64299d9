/*
 * Brings one mailbox up to date with the server for all callers that ask while it runs. The full
 * path syncs the folders, makes local folders on the server, lists new mails, compares the known
 * ones, sends queued changes and at last looks for deleted mails. POP3 goes straight to the
 * listing and ends there, and ActiveSync leaves out the comparison. Callers hear of the stages
 * through their callbacks, and Finish answers them together.
 */
#include "quorvane/flow/sync_downlink_flow.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/flow/flow_manager.h"
#include "quorvane/flow/sync_uplink_import_mail_flow.h"
#include "quorvane/statistic/perf_stat.h"
#include "qx/service/mail_list_service.h"
#include "qx/service/mail_sync_service.h"
#include "qx/util/listable_mailbox.h"

namespace qx {
namespace {

constexpr uint8_t kPOP3 = 3, kActiveSync = 4;

}  // namespace

void SyncDownlinkFlow::Start(SyncDownlinkCallbacks callbacks) {
  callbacks_.push_back(std::move(callbacks));
  // Later callers join the run in progress. They get the callbacks of the stages still to come,
  // but no replay of those that have passed.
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
  mailbox_.account_kind == kPOP3 ? ListNewMails() : DoSyncFolders();
}

// Builds the link between two steps: an error ends the flow, and success calls the next member.
DoneCallback SyncDownlinkFlow::Then(Step next) {
  return weak_.Bind([this, next](const shared::ErrorPtr& error) { error ? Finish(error) : (this->*next)(); });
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
  // Folders just created have to be listed before the mails, so the folder sync runs a second time
  // and its outcome decides how to go on. If none was created, the first listing still holds.
  if (!created_any) return then(error);
  SyncFolders(mailbox_.account_id, priority_,
              [then](int64_t, const entity::Mailboxes&, const shared::ErrorPtr& listed) { then(listed); });
}

void SyncDownlinkFlow::ListNewMails() {
  qx::ListNewMails(mailbox_, {}, kAllMails, priority_,
                   weak_.Bind([this](const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                     const ListMailResult& result) { DidListNewMails(error, mails, result); }),
                   weak_.Bind([this](int done, int total) {
                     // The loop runs over a copy, because a callback may call Start, and the
                     // push_back there could move the elements of callbacks_.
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
  // A callback may have brought the flow to its end; a further step would then run for callers
  // already answered.
  if (completed()) return;
  // A POP3 run ends here with or without an error.
  if (error || mailbox_.account_kind == kPOP3) return Finish(error);
  mailbox_.account_kind == kActiveSync ? DoUplink() : DoSyncMails();
}

void SyncDownlinkFlow::DoSyncMails() {
  SyncDownlinkMails(mailbox_, priority_, weak_.Bind([this](const shared::ErrorPtr& error) {
    for (const SyncDownlinkCallbacks& each : std::vector(callbacks_)) {
      if (each.synced) each.synced(error);
    }
    // An error of the comparison goes through Then and so ends the flow before the uplink.
    if (!completed()) Then (&SyncDownlinkFlow::DoUplink)(error);
  }));
}

void SyncDownlinkFlow::DoUplink() {
  // A mailbox that cannot be listed has nothing to compare, but the account's queued changes are
  // still sent. Its callers do not wait for them.
  if (!CanListNewMails(mailbox_)) {
    StartSyncUplinkLoop(mailbox_.account_id, priority_, {});
    return Finish(nullptr);
  }
  // The deleted mails are sought once the uplink has reported back, so that changes made here get
  // their turn before the comparison.
  StartSyncUplinkLoop(mailbox_.account_id, priority_, weak_.Bind([this] { DoSyncDeletedMails(); }));
}

void SyncDownlinkFlow::DoSyncDeletedMails() {
  SyncDownlinkDeleteMails(mailbox_, priority_, weak_.Bind([this](const shared::ErrorPtr& error) {
    if (!error) {  // what is here now may be the server's copies of imported mails
      FlowManager::GetInstance()->Get<SyncUplinkImportMailFlowScheduler>()->Start(
          {mailbox_.account_id, mailbox_.account_kind});
    }
    Finish(error);
  }));
}

void SyncDownlinkFlow::Finish(const shared::ErrorPtr& error) {
  if (error) LOG(ERROR) << "Sync downlink " << mailbox_ << " error " << error;
  // Just successful runs are timed, and the account may be gone by now.
  if (const auto account = cache::GetAccountMeta(mailbox_.account_id); account && !error) {
    PerfStat::GetInstance()->RecordSyncTime(account->email, account->type, start_time_);
  }
  // Emptying the list lets the next Start see a size of 1 and begin a new run; the answers go out
  // from the local copy.
  const std::vector<SyncDownlinkCallbacks> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const SyncDownlinkCallbacks& each : callbacks) {
    if (each.done) each.done(error);
  }
}

}  // namespace qx
