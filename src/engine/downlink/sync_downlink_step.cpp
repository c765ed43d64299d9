/*
 * Runs the flows that compare stored mails with the server and gathers the callers who wait for
 * them. The free Run finds a flow in a table or has the account's server make one;
 * SyncDownlinkStep::Run collects callbacks, and Finish answers them together. Whoever asks for a
 * whole mailbox while its flow runs is kept in waiting_, and DidSync starts one more flow for all
 * of these.
 */
#include "engine/downlink/sync_downlink_step.h"

#include "engine/frame/mail_server.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::SyncDownlinkStep";

// With the flow that runs, or with a new one.
template <class Make>
void Run(FlowTable<MailboxKey, SyncDownlinkStep>* flows, const MailboxKey& key, const entity::Mailbox& mailbox,
         int priority, DoneCallback done, Make make) {
  SyncDownlinkStep* flow = flows->Find(key);
  if (flow) {
    flow->RaisePriority(priority);
  } else {
    // This refusal stands unless the account is in the cache. When no flow is made, done hears the
    // refusal at once and the table gains nothing.
    FlowOrRefusal<SyncDownlinkStep> made{.refusal = MakeNoAccountError(kName)};
    if (cache::GetAccountMeta(mailbox.account_id)) made = make(MailServer::Of(mailbox.account_kind));
    if (!made.flow) {
      if (done) done(made.refusal);
      return;
    }
    flow = flows->Add(key, std::move(made.flow));
  }
  flow->Run(std::move(done));
}

}  // namespace

void SyncDownlinkStep::Run(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  if (callbacks_.size() == 1) Start();
}

void SyncDownlinkStep::Finish(const shared::ErrorPtr& error) {
  // Moved to a local, so that the loop below touches no member once Complete has run.
  const std::vector<DoneCallback> callbacks = std::exchange(callbacks_, {});
  Complete();  // first: who is told may ask again
  for (const DoneCallback& callback : callbacks) {
    if (callback) callback(error);
  }
}

void SyncDownlinkMailFlowScheduler::Start(const entity::Mailbox& mailbox, int priority, DoneCallback done) {
  if (SyncDownlinkStep* const running = flows_.Find(mailbox)) {
    running->RaisePriority(priority);
    // While the flow of A runs, B and C land here, and one flow after it answers both.
    waiting_[mailbox].push_back(std::move(done));
    return;
  }
  Run(
      &flows_, mailbox, mailbox, priority,
      [this, mailbox, priority, done = std::move(done)](const shared::ErrorPtr& error) {
        if (done) done(error);
        DidSync(mailbox, priority);
      },
      [&](MailServer* server) { return server->MakeSyncFolderFlow(mailbox, priority); });
}

void SyncDownlinkMailFlowScheduler::DidSync(const entity::Mailbox& mailbox, int priority) {
  // Taken out before Start, so that whoever asks during the next flow gathers in a new list and
  // gets a flow of his own after it.
  const auto waiting = waiting_.extract(mailbox);
  if (!waiting) return;
  Start(mailbox, priority, [callbacks = waiting.mapped()](const shared::ErrorPtr& error) {
    for (const DoneCallback& callback : callbacks) {
      if (callback) callback(error);
    }
  });
}

void SyncDownlinkMailFlowScheduler::SyncMails(const entity::Mailbox& mailbox, const entity::MailMetas& mails,
                                              int priority, DoneCallback done) {
  std::vector<int64_t> ids;
  for (const entity::MailMetaPtr& mail : mails) ids.push_back(mail->LocalId);
  // The count gives each call a new key, so a flow for chosen mails is not joined by a call for
  // others.
  const MailboxKey key(mailbox.account_id, std::to_string(++last_chosen_));
  Run(&chosen_, key, mailbox, priority, std::move(done),
      [&](MailServer* server) { return server->MakeSyncStatesFlow(mailbox, std::move(ids), priority); });
}

void SyncDownlinkMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  // Abort ends in Finish, so DidSync still takes up those who wait; if the account has left the
  // cache, they get the refusal of Run.
  flows_.AbortAccount(account.id, error);
  chosen_.AbortAccount(account.id, error);
}

}  // namespace qx
