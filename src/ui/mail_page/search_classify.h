#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "model/cache/search_mail_cache.h"
#include "ui/framework/label.h"
#include "ui/framework/scrollable_box.h"

namespace ui {

// Which fields of the mails hold the words of the condition: storage::SearchScope.
void SetSearchFields(cache::SearchMailCondition* condition, int fields);

// In place of the folder tree while a search shows: in which accounts and fields to look, in which folders mails were
// found, and the search on the servers. It writes what is chosen into the condition of the search cache. UI thread.
class SearchClassify final : public VBox {
 public:
  struct Callbacks {
    std::function<void(bool current_account_only)> range_changed;
    std::function<void()> fields_changed;
    std::function<void()> scope_changed;  // another folder of the results
    std::function<void()> search_server;
  };
  using Counts = std::map<int64_t, std::map<std::string, int>>;  // by account and mailbox

  void SetCallbacks(Callbacks callbacks) { callbacks_ = std::move(callbacks); }
  void ShowFields(int fields);
  // force_apply: the list has to be filled, whatever was chosen before.
  void SetSearchCounts(const Counts& counts, bool force_apply, bool prefer_current_folder);
  void ShowRangeChoice();                // when there are several accounts
  void ResetRange();                     // the current account
  void SetServerSearchState(int state);  // FoundMails::ServerSearchState
  void ShowIndexing(bool show);          // the index is still learning, and more will be found

 private:
  struct Scope {
    friend bool operator==(const Scope&, const Scope&) = default;
    cache::SearchRange range = cache::kAllAccounts;
    int64_t account = 0;
    std::string mailbox;
  };

  void DoInit() override;
  void AddFields();
  void AddRow(const Scope& scope, const std::string& skin, const std::string& label, const std::string& text,
              int count);
  void AddAccount(int64_t account, const std::map<std::string, int>& mailboxes);
  Scope ChooseScope(const Counts& counts, bool prefer_current_folder) const;
  void StoreScope(bool tell);
  void ShowRange(bool current_only);

  Callbacks callbacks_;
  Scope scope_;
  Box* rows_ = nullptr;
  ScrollableBox* list_ = nullptr;
};

}  // namespace ui
