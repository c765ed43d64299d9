#include "model/cache/search_mail_cache.h"

namespace cache {

SearchResultPtr SearchMailCache::FindResult(const MailId& id) const {
  const auto found = results_.find(id);
  return found == results_.end() ? nullptr : found->second;
}

SearchResults SearchMailCache::GetAllResults() const {
  SearchResults results;
  results.reserve(results_.size());
  for (const auto& [id, result] : results_) results.push_back(result);
  return results;
}

std::vector<MailId> SearchMailCache::GetResultIdsInMailboxes(const std::set<std::string>& mailboxes) const {
  std::vector<MailId> ids;
  for (const auto& [id, result] : results_) {
    if (mailboxes.contains(result->meta->Mailbox)) ids.push_back(id);
  }
  return ids;
}

void SearchMailCache::AddResults(const SearchResults& results) {
  for (const SearchResultPtr& result : results) {
    if (result && result->meta) results_.try_emplace(result->meta->key(), result);
  }
}

void SearchMailCache::UpdateResult(const SearchResultPtr& result) {
  if (!result || !result->meta) return;
  const auto found = results_.find(result->meta->key());
  if (found != results_.end()) found->second = result;
}

void SearchMailCache::RemoveResults(const std::vector<MailId>& ids) {
  for (const MailId& id : ids) results_.erase(id);
}

}  // namespace cache
