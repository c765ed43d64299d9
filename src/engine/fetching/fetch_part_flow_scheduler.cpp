#include "engine/fetching/fetch_part_flow_scheduler.h"

#include "engine/imap/fetch_part_flow_imap.h"
#include "model/cache/accounts.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::FetchPartFlowScheduler";

// A POP3 mail was stored with its files.
class FetchPartFlowPOP final : public FetchPartFlow {
 public:
  using FetchPartFlow::FetchPartFlow;

 private:
  void DoFetchPart() override {
    FetchComplete("", shared::MakeLogicError(0, kName, "The file of the attachment is gone."));
  }
};

std::shared_ptr<FetchPartFlow> MakeFlow(entity::AccountKind account_kind, const AttachmentKey& key, int priority) {
  switch (account_kind) {
    case entity::kImap:
      return std::make_shared<FetchPartFlowIMAP>(key, priority);
    case entity::kPop:
      return std::make_shared<FetchPartFlowPOP>(key);
    default:
      return nullptr;
  }
}

}  // namespace

void FetchPartFlowScheduler::FetchAttachment(const AttachmentKey& key, int priority, DoneCallback done) {
  if (FetchPartFlow* const running = flows_.Find(key)) {
    running->RaisePriority(priority);
    return running->FetchPart(std::move(done));
  }
  const cache::AccountMetaPtr account = cache::GetAccountMeta(key.account_id);
  std::shared_ptr<FetchPartFlow> flow = account ? MakeFlow(account->type, key, priority) : nullptr;
  if (flow) return flows_.Add(key, std::move(flow))->FetchPart(std::move(done));
  if (!done) return;
  done(account ? shared::MakeLogicError(0, kName, "Attachments of this kind of account cannot be fetched.")
               : MakeNoAccountError(kName));
}

bool FetchPartFlowScheduler::Join(const AttachmentKey& key, DoneCallback done) {
  FetchPartFlow* const running = flows_.Find(key);
  if (running) running->FetchPart(std::move(done));
  return running;
}

int64_t FetchPartFlowScheduler::GetProgress(const AttachmentKey& key) const {
  const FetchPartFlow* const running = flows_.Find(key);
  return running ? running->progress() : -1;
}

void FetchPartFlowScheduler::Cancel(const AttachmentKey& key) {
  if (FetchPartFlow* const running = flows_.Find(key)) running->Cancel();
}

void FetchPartFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError(kName));
}

}  // namespace qx
