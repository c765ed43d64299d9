#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/search/search_manager.h"
#include "model/lookup/flow_types.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "ui/framework/weak_callback.h"
#include "ui/mail_commands/mail_model.h"

namespace ui {

class Departures;

// What a search has found, while the list shows it. The index names all mails that match at once, and their records
// are read page by page, as the list needs them. What only the mail servers have comes after those, when the user asks
// for it. UI thread.
class FoundMails final {
 public:
  using Ids = std::vector<qx::SearchMailId>;
  using Counts = std::map<int64_t, std::map<std::string, int>>;  // by account and mailbox
  using CountCallback = std::function<void(const Counts& counts, bool force_apply, bool prefer_current_folder)>;
  using AcceptCallback = std::function<bool(const entity::MailMeta& mail)>;
  enum ServerSearchState : int {  // the value of "ShowSearchServer"
    kServerSearchHidden = 0,
    kServerSearchDisabled,
    kServerSearchOffered,
    kServerSearching,
    kServerFoundNothing,
    kServerSearchFailed  // which says nothing about what there is
  };
  // What the list does for it.
  struct List {
    std::function<void()> begin;  // it has no rows, and waits for the first
    std::function<int()> get_page_size;
    std::function<void(const cache::SearchResults& mails)> add;
    std::function<void()> update_tips;  // more is on its way, or nothing is any longer
    std::function<void(const std::string& command, const std::string& value)> command;  // of the page
  };
  // The model's key and search cache say what is searched for.
  FoundMails(std::shared_ptr<const MailModel> model, Departures* departures, List list);

  // The search box.
  void SetSearchCountCallback(CountCallback callback) { counts_ = std::move(callback); }
  void SetCurrentAccountOnly(bool on) { current_account_only_ = on; }
  bool IsCurrentAccountOnly() const { return current_account_only_; }
  void OnSearchMailIds(const cache::SearchMailCondition& searched, const Ids& found);
  void ApplySearchFilter();
  void RestartSearchList();  // another folder of the results
  void SearchOnServer(bool silent);

  // Without a search box: all that `accepts` takes (null: takes all), of all accounts and their servers.
  void Search(AcceptCallback accepts);
  void Clear();  // another list comes

  // More of them.
  bool CanLoadMore() const { return has_more_ && !page_load_.HasUsed(); }
  bool HasUnlisted() const { return !waiting_.empty() || !loading_.empty(); }
  void LoadMoreSearchResults();
  void PutPageBack();        // the list takes none now
  bool IsSearching() const;  // an empty list means little yet

  // Which they are.
  Ids GetFoundInList() const;  // in range and accepted by the filter, each account's newest first
  Ids GetUnreadFound() const;  // in range, whether their mails are loaded or not
  Ids GetUnlisted() const;     // whose mails are still to be loaded, and `accepts` to be asked
  const AcceptCallback& accepts() const { return accepts_; }
  cache::SearchResults MakeResults(const entity::MailMetas& mails) const;  // without what is not accepted
  void Drop(const std::set<cache::MailId>& gone);
  void NotifyUnreadCount();

 private:
  const cache::SearchMailCondition& GetCondition() const { return model_->found()->GetCondition(); }
  void Command(ServerSearchState state) { list_.command("ShowSearchServer", std::to_string(state)); }
  void PublishSearchCounts(bool force_apply, bool prefer_current_folder);
  void UpdateStates(const entity::MailMetas& mails);

  // The index may be behind, and new mails come.
  void FollowNews();
  void FollowIndex();
  void SetIndexBehind(bool behind);
  void SearchAgain();
  void TakeLateMailIds(const Ids& found);

  // Their mails, page by page.
  void FillWaiting();
  void LoadSearchMails();
  void OnSearchMails(const Ids& page, cache::SearchResults mails);
  void DropLostMails(const Ids& page, const cache::SearchResults& mails);
  void NoMoreResults();

  // What the servers have besides.
  bool CanSearchServer() const;
  void OnSearchServer(bool silent, const shared::ErrorPtr& error, const qx::ServerHits& hits);
  void FillServerQueue();
  void ListServer(int count);
  void OnListServer(int count, const shared::ErrorPtr& error, const entity::MailMetas& mails);

  const std::shared_ptr<const MailModel> model_;
  Departures* const departures_;
  const List list_;
  CountCallback counts_;
  AcceptCallback accepts_;
  bool current_account_only_ = true;
  bool asks_servers_ = false;  // by itself

  cache::SearchMailCondition searched_;
  Ids found_;    // all that are known
  Ids waiting_;  // of these, whose mails have still to be loaded; the newest last
  Ids loading_;  // the page that was taken of those and is being loaded
  bool has_more_ = false;
  bool index_behind_ = false;
  bool server_searched_ = false;
  qx::ServerHits server_hits_, server_queue_;  // all that the servers have found; what of it was not listed yet

  // A step runs while its flag is in use.
  WeakCallbackFlag index_search_, page_load_, server_search_, server_list_;
  qx::SearchManager search_;
  qx::ListServerClosure server_lister_;
  platform::Timer news_;
  notify::MailNotificationDelegate mail_events_;
};

}  // namespace ui
