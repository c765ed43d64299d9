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
  FetchMailFlowCommon* running = full_flows_.Find(key);
  if (!running && content_only) running = content_flows_.Find(key);
  if (running) {
    running->RaisePriority(priority);
    return running->AddCallbacks(std::move(callbacks));
  }
  FlowOrRefusal<FetchMailFlowCommon> made{.refusal = MakeNoAccountError(kName)};
  if (cache::GetAccountMeta(account.id)) {
    made = MailServer::Of(account.kind)->MakeFetchMailFlow(account.id, priority);
  }
  if (!made.flow) {
    if (callbacks.fetch_done) callbacks.fetch_done(nullptr, made.refusal);
    return;
  }
  auto& flows = content_only ? content_flows_ : full_flows_;
  flows.Add(key, std::move(made.flow))->Start(mail, content_only, std::move(callbacks));
}

void FetchMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  content_flows_.AbortAccount(account.id, error);
  full_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
