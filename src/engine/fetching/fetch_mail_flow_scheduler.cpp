/*
 * Finds or makes the flow for a pair of account and mail. A request for a mail that is already
 * being fetched raises the priority and joins the running flow; otherwise the account's MailServer
 * makes a new one.
 */
#include "engine/fetching/fetch_mail_flow_scheduler.h"

#include "engine/frame/mail_server.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchMailFlowScheduler";

}  // namespace

void FetchMailFlowScheduler::Fetch(const entity::AccountKey& account, int64_t mail, bool content_only, int priority,
                                   FetchMailCallbacks callbacks) {
  const entity::MailKey key{account.id, mail};
  if (FetchMailFlowCommon* const running = flows_.Find(key)) {
    running->RaisePriority(priority);
    return running->Join(content_only, std::move(callbacks));
  }
  // The answer for an account that is not in the cache; otherwise the server's own flow or refusal
  // replaces it.
  FlowOrRefusal<FetchMailFlowCommon> made{.refusal = MakeNoAccountError(kName)};
  if (cache::GetAccountMeta(account.id)) {
    made = MailServer::Of(account.kind)->MakeFetchMailFlow(account.id, priority);
  }
  if (!made.flow) {
    // Without a flow only fetch_done is told, before Fetch returns.
    if (callbacks.fetch_done) callbacks.fetch_done(nullptr, made.refusal);
    return;
  }
  flows_.Add(key, std::move(made.flow))->Start(mail, content_only, std::move(callbacks));
}

void FetchMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError(kName));
}

}  // namespace qx
