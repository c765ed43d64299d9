#include "engine/fetching/fetch_mail_flow_scheduler.h"

#include "engine/imap/fetch_mail_flow_imap.h"
#include "engine/pop/fetch_mail_flow_pop.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchMailFlowScheduler";

std::shared_ptr<FetchMailFlowCommon> MakeFlow(const entity::AccountKey& account, int priority) {
  switch (account.kind) {
    case entity::kImap:
      return std::make_shared<FetchMailFlowIMAP>(account.id, priority);
    case entity::kPop:
      return std::make_shared<FetchMailFlowPOP>(account.id, priority);
    default:
      return nullptr;
  }
}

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
  std::shared_ptr<FetchMailFlowCommon> flow;
  shared::ErrorPtr error;
  if (!cache::GetAccountMeta(account.id)) {
    error = MakeNoAccountError(kName);
  } else if (flow = MakeFlow(account, priority); !flow) {
    error = shared::MakeLogicError(0, kName, "Mails of this kind of account cannot be fetched.");
  }
  if (error) {
    if (callbacks.fetch_done) callbacks.fetch_done(nullptr, error);
    return;
  }
  auto& flows = content_only ? content_flows_ : full_flows_;
  flows.Add(key, std::move(flow))->Start(mail, content_only, std::move(callbacks));
}

bool FetchMailFlowScheduler::IsFetching(int64_t account, int64_t mail) const {
  const entity::MailKey key{account, mail};
  return full_flows_.Find(key) || content_flows_.Find(key);
}

void FetchMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  content_flows_.AbortAccount(account.id, error);
  full_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
