#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "engine/search/search_server_closure.h"
#include "model/cache/search_mail_cache.h"
#include "model/lookup/flow_types.h"

namespace qx {

// The windows' entry to SearchManager. It has no state of its own: a search takes the place of the last one of its
// kind, whoever has started that. UI thread.
class SearchService {
 public:
  using MailIds = std::shared_ptr<const std::vector<SearchMailId>>;  // null: nothing was found
  using Results = cache::SearchResults;
  using ServerHits = qx::ServerHits;

  void SearchMailIds(const cache::SearchMailCondition& condition, std::function<void(const MailIds&)> callback);
  // [0] contacts, [1] mails, [2] and [3] always empty.
  void SearchMultipleField(const cache::SearchMailCondition& condition,
                           std::function<void(const std::array<Results, 4>&)> callback);
  void CancelSearch();  // leaves SearchMultipleField running
};

}  // namespace qx
