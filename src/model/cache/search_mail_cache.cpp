/*
 * Keeps found mails by id; the pointers are shared, so a change made through a found result is
 * seen by all its holders.
 */
#include "model/cache/search_mail_cache.h"

namespace cache {

SearchResultPtr SearchMailCache::FindResult(const MailId& id) const {
  const auto found = results_.find(id);
  return found == results_.end() ? nullptr : found->second;
}

void SearchMailCache::AddResults(const SearchResults& results) {
  for (const SearchResultPtr& result : results) {
    // Without its meta a result has no key.
    if (result && result->meta) results_.try_emplace(result->meta->key(), result);
  }
}

void SearchMailCache::RemoveResults(const std::vector<MailId>& ids) {
  for (const MailId& id : ids) results_.erase(id);
}

}  // namespace cache
