/*
 * Starts a search on the servers. Without an expression it ends the running one and answers within
 * the call, with neither error nor hits.
 */
#include "engine/search/search_manager.h"

#include "platform/base/log.h"

namespace qx {

void SearchManager::SearchServer(const cache::SearchMailCondition& condition, SearchServerClosure::Callback callback) {
  constexpr int kPriority = 2;
  LOG(INFO) << "SearchServer: " << condition.text;
  if (condition.expression) return server_.SearchServer(condition, std::move(callback), kPriority);
  server_.Reset();
  if (callback) callback(nullptr, {});
}

}  // namespace qx
