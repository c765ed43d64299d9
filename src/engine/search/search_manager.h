#pragma once

#include <vector>

#include "engine/search/search_closure.h"
#include "engine/search/search_server_closure.h"
#include "platform/base/exit_manager.h"

namespace qx {

// The search of the mail page. One of each kind runs: a new one takes the place of the one before, which never answers.
// UI thread.
class SearchManager {
 public:
  static SearchManager* GetInstance() { return platform::Lazy<SearchManager>::Get(); }

  // Sort the ids, then ask for the page that is shown.
  void SearchMailIds(const cache::SearchMailCondition& condition, SearchMailIdsClosure::Callback callback) {
    mail_ids_.Search(condition, std::move(callback));
  }
  void SearchMails(const cache::SearchMailCondition& condition, const std::vector<SearchMailId>& page,
                   SearchMailsClosure::Callback callback) {
    mails_.Search(condition, page, std::move(callback));
  }
  // For the suggestions below the search box: contacts and mails of people whom its text names.
  void SearchMultipleField(const cache::SearchMailCondition& condition, SearchMultipleFieldClosure::Callback callback) {
    multiple_field_.Search(condition, std::move(callback));
  }
  // Also among the mails that are not stored here. Without an expression it answers at once.
  void SearchServer(const cache::SearchMailCondition& condition, SearchServerClosure::Callback callback);
  void CancelSearch() {  // the suggestions go on
    mail_ids_.Reset();
    mails_.Reset();
    server_.Reset();
  }

 private:
  SearchMailIdsClosure mail_ids_;
  SearchMailsClosure mails_;
  SearchMultipleFieldClosure multiple_field_;
  SearchServerClosure server_;
};

}  // namespace qx
