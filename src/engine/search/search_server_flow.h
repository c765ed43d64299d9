#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "model/cache/search_mail_cache.h"
#include "shared/error.h"

namespace qx {

// Whether a search on the server can be offered. account 0 or below: for any of them.
bool CanSearchOnServer(int64_t account);

// Asks the server of one account which mails match, and fetches nothing of them. Base of the flows of each protocol. It
// answers once, in a task of its own; destroying it ends the search. UI thread.
class SearchServerFlow {
 public:
  using Hits = std::map<std::string, std::vector<std::string>>;  // by mailbox: ids on the server, the newest first
  using Callback = std::function<void(const shared::ErrorPtr& error, const Hits& hits)>;  // with an error: the rest

  SearchServerFlow(int64_t account, const cache::SearchMailCondition& condition)
      : account_(account), condition_(condition) {}
  virtual ~SearchServerFlow() = default;
  void Search(Callback callback);

 protected:
  virtual void DoSearchFromServer() = 0;
  void Finish(const shared::ErrorPtr& error, Hits hits);

  const int64_t account_;
  const cache::SearchMailCondition condition_;

 private:
  Callback callback_;
};

}  // namespace qx
