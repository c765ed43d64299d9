/*
 * Hands out message numbers in batches and, after a batch has failed in part, queues what is
 * missing for a smaller size: of 50, first up to 20 at a time, then each alone.
 */
#include "protocol/imap/message_batches.h"

#include "protocol/base/error_code.h"

namespace mail {

shared::IndexSet MessageBatches::Next() {
  size_t level = waiting_.size() - 1;
  while (level > 0 && waiting_[level].IsEmpty()) --level;
  const shared::IndexSet batch = waiting_[level].GetHighest(sizes_[level]);
  waiting_[level].RemoveIndexSet(batch);
  return batch;
}

shared::IndexSet MessageBatches::AskAgain(shared::IndexSet batch,
                                          const std::vector<std::shared_ptr<IMAPMessage>>& came) {
  const uint64_t count = batch.Count();
  for (const auto& message : came) batch.RemoveIndex(message->uid);
  // A batch of one cannot be split further. It is empty here if its message came after all.
  if (count == 1) return batch;
  waiting_[count > sizes_[1] ? 1 : 2].AddIndexSet(batch);
  return {};
}

bool IsPartialFailure(const shared::ErrorPtr& error) {
  const ErrorCode code = CodeOf(error);
  return code == ErrorCode::Parse || code == ErrorCode::Fetch;
}

}  // namespace mail
