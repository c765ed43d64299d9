/*
 * Passes searches on to the one SearchManager, so all instances share what is running. Only the
 * ids change on their way: the list is moved into a shared constant one.
 */
#include "engine/search/search_service.h"

#include "engine/search/search_manager.h"

namespace qx {

void SearchService::SearchMailIds(const cache::SearchMailCondition& condition,
                                  std::function<void(const MailIds&)> callback) {
  SearchManager::GetInstance()->SearchMailIds(
      condition, [callback = std::move(callback)](std::vector<SearchMailId> ids) {
        // The wrapper is always callable, so a missing callback has to be noticed here.
        if (callback)
          callback(ids.empty() ? nullptr : std::make_shared<const std::vector<SearchMailId>>(std::move(ids)));
      });
}

void SearchService::SearchMultipleField(const cache::SearchMailCondition& condition,
                                        std::function<void(const std::array<Results, 4>&)> callback) {
  SearchManager::GetInstance()->SearchMultipleField(condition, std::move(callback));
}

void SearchService::CancelSearch() {
  SearchManager::GetInstance()->CancelSearch();
}

}  // namespace qx
