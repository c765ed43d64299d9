/*
 * Starts the protocol's fetch and keeps the one callback until its result is there.
 */
#include "engine/fetching/fetch_message_flow.h"

namespace qx {

void FetchMessageFlow::Fetch(Callback done) {
  done_ = std::move(done);
  Start();
  DoFetch();
}

void FetchMessageFlow::FinishWith(const shared::ErrorPtr& error, const FetchedMessage& message) {
  // Holds the flow through Finish, even if the callback drops the last other reference.
  const auto self = shared_from_this();
  std::exchange(done_, nullptr)(error, message);
  Finish();
}

}  // namespace qx
