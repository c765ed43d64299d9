/*
 * Directs requests for attachments to one flow for each key. A running flow gets the higher
 * priority and one more callback; otherwise the MailServer of the account's kind makes a flow,
 * which stays in flows_ while it runs. Progress and cancelling look up the same table.
 */
#include "engine/fetching/fetch_part_flow_scheduler.h"

#include "engine/frame/mail_server.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchPartFlowScheduler";

}  // namespace

void FetchPartFlowScheduler::FetchAttachment(const AttachmentKey& key, int priority, DoneCallback done) {
  if (FetchPartFlow* const running = flows_.Find(key)) {
    running->RaisePriority(priority);
    return running->FetchPart(std::move(done));
  }
  const cache::AccountMetaPtr account = cache::GetAccountMeta(key.account_id);
  // Stands as the answer if the account is not in the cache.
  FlowOrRefusal<FetchPartFlow> made{.refusal = MakeNoAccountError(kName)};
  if (account) made = MailServer::Of(account->type)->MakeFetchPartFlow(key, priority);
  if (made.flow) return flows_.Add(key, std::move(made.flow))->FetchPart(std::move(done));
  // A refusal is told at once, within this call, so the caller must be ready for done before
  // FetchAttachment returns.
  if (done) done(made.refusal);
}

int64_t FetchPartFlowScheduler::GetProgress(const AttachmentKey& key) const {
  const FetchPartFlow* const running = flows_.Find(key);
  return running ? running->progress() : -1;
}

void FetchPartFlowScheduler::Cancel(const AttachmentKey& key) {
  // Without a running flow this does nothing.
  if (FetchPartFlow* const running = flows_.Find(key)) running->Cancel();
}

void FetchPartFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError(kName));
}

}  // namespace qx
