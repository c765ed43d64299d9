#include "protocol/imap/message_batches.h"

#include "protocol/base/error_code.h"

namespace mail {

shared::IndexSet MessageBatches::Next() {
  const shared::IndexSet batch = uids_.GetHighest(size_);
  uids_.RemoveIndexSet(batch);
  return batch;
}

shared::IndexSet MessageBatches::AskAgain(shared::IndexSet batch,
                                          const std::vector<std::shared_ptr<IMAPMessage>>& came) {
  constexpr uint64_t kSmallBatch = 20;
  const uint64_t count = batch.Count();
  for (const auto& message : came) batch.RemoveIndex(message->uid);
  size_ = count == 1 ? most_ : count > kSmallBatch ? kSmallBatch : 1;
  if (count == 1) return batch;
  uids_.AddIndexSet(batch);
  return {};
}

bool IsPartialFailure(const shared::ErrorPtr& error) {
  const ErrorCode code = CodeOf(error);
  return code == ErrorCode::Parse || code == ErrorCode::Fetch;
}

}  // namespace mail
