#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "model/cache/search_mail_cache.h"
#include "model/lookup/flow_types.h"

// What a search asks of one account. Each answers once; an account that is gone has found nothing. UI thread.
namespace qx {

// All mails that match, the newest first. Deleted ones, and those in folders that the user does not see, are left out.
void SearchAccountMailIds(int64_t account, const cache::SearchMailCondition& condition,
                          std::function<void(std::vector<SearchMailId> ids)> reply);
// Mails as the list shows them, by id; what matched comes for those that the index has found (`hits`).
void LoadSearchResults(int64_t account, const cache::SearchMailCondition& condition, const std::vector<int64_t>& hits,
                       const std::vector<int64_t>& others, std::function<void(const cache::SearchResults&)> reply);

// Whether the index of one of the accounts is still learning mails: what was not found may be found a moment later.
void AreIndexesBehind(const std::vector<int64_t>& accounts, std::function<void(bool behind)> reply);

}  // namespace qx
