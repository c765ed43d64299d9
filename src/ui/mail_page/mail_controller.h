#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/server_ids/mail_changes.h"
#include "model/notify/delegates.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "ui/framework/weak_callback.h"
#include "ui/mail_commands/list_model.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_model.h"
#include "ui/mail_page/departures.h"
#include "ui/mail_page/found_mails.h"
#include "ui/mail_page/hidden_mails.h"
#include "ui/mail_page/mail_list.h"
#include "ui/mail_read_window/preload_mail_delegate_wrapper.h"

namespace ui {

class Box;
class MailOperation;

// Decides which mails the list holds: it shows a folder or found mails, loads them page by page, first from the store
// and then from the server, merges what arrives later, and says what it waits for. UI thread.
//
//   mail_controller.cpp          its making, and what it hears
//   mail_controller_list.cpp     a list is shown: its first page, and what is new on the server
//   mail_controller_paging.cpp   older mails, a refresh, a synchronisation, mails that arrive
//   mail_controller_places.cpp   what the user looks at before it is listed
//   mail_controller_tips.cpp     what the user is told meanwhile
//   mail_controller_actions.cpp  what the user does to rows and to the whole list
//   mail_controller_preload.cpp  what is fetched ahead
//   mail_controller_search.cpp   how the list shows found mails
//   found_mails.h                what a search has found, and what of it is still to come
//   hidden_mails.h               what an operation has taken out of the list, and an undo brings back
class MailController final : public Controller<MailList, MailModel, cache::MailId>,
                             public PreloadMailDelegateWrapper,
                             public std::enable_shared_from_this<MailController> {
 public:
  // The rows that the user opens, by a double click or the Return key.
  struct OpenRequest {
    MailCollectionType type = kMailRow;
    std::string key;  // of the rule that gathers the row
    std::vector<cache::MailId> mails;
  };
  using OpenMailsCallback = std::function<void(const OpenRequest& request)>;
  // "ShowSelect", "HideSelect", "ActSearchUnread" (count), "ShowSearchServer" (state), "ShowIndexing" (0 or
  // 1), "ListShown".
  using CommandCallback = std::function<void(const std::string& command, const std::string& value)>;

  MailController(MailList* list, std::shared_ptr<MailModel> model);
  ~MailController() override;

  // Its making, by the page: these, then BindCallbacks.
  void SetTipsContainers(Box* tips, Box* new_tips);  // over the list, and in its place when it is empty
  void SetOpenMailsCallback(OpenMailsCallback callback) { open_mails_ = std::move(callback); }
  void SetCommandCallback(CommandCallback callback) { command_ = std::move(callback); }
  void BindCallbacks();

  // Which list.
  bool ShowList(const MailListKey& key);  // false: it shows already
  bool IsConversationMode() const;        // its rows are conversations
  void ClearList();                       // there is no folder to be shown
  void ReloadList();                      // from the store, without its selection
  void ReloadForConversationMode();       // the setting changed
  // Selects it as soon as the list has it. Another list, or a selection by the user, forgets it.
  void SelectWhenListed(const cache::MailId& mail);
  void FollowNewVersion(const cache::MailId& before, const entity::MailMeta& mail);  // where that is selected
  void RestoreSelection(const MailInfos& selected);  // when the same mails have other rows
  const MailListKey& GetListKey() const { return GetModel()->key(); }

  // More mails.
  void LoadingMore(bool by_user);  // older ones
  void CheckLoadMore();            // after rows were removed
  void SelectRest();               // all rows are selected: also what is not listed yet
  bool SelectsRest() const;
  void GoOnWithRest() { rest_selected_ = view_->GetSelectedRows().size(); }  // some went that the user has not touched
  void ListInView();  // rows of the store that are in view, or soon will be
  void ListBetween(const cache::MailId& from, const cache::MailId& to);  // and selects them
  void CountRows();                                                      // of the store: each has its place
  void LoadingTop();                                                     // the newest of the server
  void SyncMailbox(const entity::Mailbox& mailbox);                      // when it is the one that shows
  // conversations: the other mails of theirs; null: they have to be read first.
  void OnNewMails(int64_t account, const entity::MailMetas& mails, const entity::MailMetas* conversations = nullptr);
  void MergeConversations(const entity::MailMetas& mails);  // with their members, once these are read
  void AddNewMailTips(const entity::MailMetas& mails);
  void MarkNewMailsSeen();  // after scrolling

  // What the user does.
  void MarkAllRead();                                // of the list
  void MarkAllRead(const entity::Mailbox& mailbox);  // shown or not
  void EmptyMailbox();                               // the shown folder of deleted mails or spam
  void EmptyMailbox(const entity::Mailbox& mailbox);
  void MarkRead(const std::vector<cache::MailId>& mails);
  void SetStarred(const std::vector<cache::MailId>& mails, bool starred);
  void DeleteMails(const entity::MailMetas& mails);
  // All rows of a long list, without a look at each mail, and with what is not listed yet. False: not all are selected,
  // or not all of them go there.
  bool DeleteAllRows();
  bool MoveAllRows(const std::string& target);
  // What a menu of several rows offers, for those that are selected. Of very many it may run a little later.
  void RunOnSelection(platform::WindowId owner, MailMenuHandler::StatFrom from,
                      const MailMenuHandler::Command& command);
  // All are selected while most of them are not listed yet; null: those that are selected are listed.
  std::shared_ptr<const WholeList> GetWholeSelection() const { return SelectsRest() ? whole_ : nullptr; }
  void OpenMails(const OpenRequest& request);
  void ShowListMenu();
  bool IsBusy(const cache::MailId& mail) const;  // it is being sent, or a change of it waits: hands off
  bool IsSelectionBusy() const;                  // one of its mails is

  // Found mails. The page has put what is searched for into the search cache.
  FoundMails* found_mails() { return &found_mails_; }
  // Without a search box: all mails that match and that `accepts` takes, of all accounts and their servers.
  void ShowFoundMails(const cache::SearchMailCondition& condition, FoundMails::AcceptCallback accepts);

  // For the preloader.
  entity::MailKey GetNextSummaryMail() override;
  entity::MailKey GetNextInlineMail() override;
  entity::MailKey GetNextMail() override;
  void OnPreloadFinished(const entity::MailKey& mail, const shared::ErrorPtr& error, const entity::MailMetaPtr& meta,
                         bool lacks_pictures) override;

 private:
  bool OnModelQuery(const cache::MailId&, int) override { return false; }

  // A list is shown: the steps, in the order in which they run.
  void ResetLoadState();   // whatever still comes for the last list is dropped
  void ForgetRowStates();  // tips, what is hidden, and what is fetched ahead
  void SetBlocked(bool blocked);
  void LoadLocalNewMails();
  void OnLoadLocalNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void OnLoadRemoteNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void OnListMailProgressCallback(int done, int total);
  void DownlinkNewMails(const MailListKey& key);
  // page: they are all that the store has of that span.
  void MergeMails(const entity::MailMetas& mails, bool filtered = true, const UnlistedRows::Span* page = nullptr);

  // An operation that the user can take back.
  HiddenMails::List MakeHiddenList();
  bool IsAllSelected() const;
  bool MoveAllRows(const std::string& target, bool is_delete);
  void DeleteForEver(const std::shared_ptr<const WholeList>& whole);
  void OnMailsLeft(const std::set<cache::MailId>& mails);
  void TakeBack(MailOperation* operation);
  void RestoreMails(const entity::MailMetas& mails, const entity::MailMetas& listed, bool with_their_talks);

  // What is selected.
  struct Collection;
  using CollectCallback = std::function<void(const MailMenuHandler::SelectionItems& items)>;
  void CollectSelection(RowPart part, CollectCallback callback);
  void CollectPart(size_t most = 1000);
  void FinishCollecting();

  // What these steps share.
  entity::AccountKey GetAccount() const;
  bool IsCorrespondence() const;  // not the list of the mail page, but one of the mails exchanged with somebody
  bool CanRefresh() const;
  int GetStoreFilter() const;
  int64_t GetOldestTime() const { return model_->GetOldestTime(); }
  void ClearView();
  void ClearRecords();
  bool ListStoredMails(int64_t before, int count, WeakCallbackFlag* step, qx::ListMailCallback callback);
  void TakeServerPosition(const qx::ListMailResult& result, bool from_here);
  void SyncStates(const entity::MailMetas& mails, bool just_listed);
  void LoadMoreWhenShort();
  void SelectAwaited();
  entity::MailMetas GetFreeMails(const std::vector<cache::MailId>& mails) const;

  // Older mails, and a refresh.
  bool CanLoadMore() const;
  int GetPageSize(bool goes_on = false) const;
  void GoOnSelecting();
  void SelectPage(const entity::MailMetas& mails);
  void EndSelectingRest();
  void LoadLocalMoreMails();
  void OnLoadLocalMoreMails(const shared::ErrorPtr& error, const entity::MailMetas& mails,
                            const UnlistedRows::Span& page);
  void OnLoadRemoteMoreMails(const shared::ErrorPtr& error, const entity::MailMetas& mails);
  void ListOlderOfServer(bool local_page_had_mails);
  void ContinueAtEnd();  // who waits there cannot scroll on to ask for more
  void DownlinkTopMails();

  // Places.
  void CountPart(const std::shared_ptr<RowReader>& reader);
  void ListGathered(const std::shared_ptr<RowReader>& reader);
  void TakeCount(std::vector<UnlistedRows::Row> rows);
  void RecountSoon();
  int64_t FindUnlistedInView() const;  // when its newest row was received; 0: none
  void ListPlaces();
  void ListPage(int64_t newest, int count, WeakCallbackFlag* step, std::function<void(const entity::MailMetas&)> then);

  // Found mails.
  FoundMails::List MakeFoundList();
  void ResetFoundList();
  void AddFoundPage(const cache::SearchResults& mails);
  void AddSearchMails(const cache::SearchResults& results);

  // Tips.
  void UpdateListTips();
  void ShowLoadingNewTips();
  void ShowLoadingTopTips();
  void ShowLoadingMoreTips();
  void RemoveLoadingTopTips();
  void RemoveLoadingMoreTips();
  void RemovePopLoadingTips();
  void RemoveAllTips();
  void AddMailLoadTips(const std::string& text_id, const std::string& text, bool from_top, const std::string& color);
  void ProbeNetwork(WeakCallbackFlag* step, std::function<void()> end, bool from_top);

  // What is fetched ahead.
  bool CanPreload(entity::AccountKey* account) const;
  void PreloadAction(bool suspend);
  void CheckInline(const entity::MailMetas& mails);
  void MarkToPreload(const entity::MailMetas& mails);
  template <class Wanted>
  entity::MailKey FindToPreload(std::deque<cache::MailId>* lacking, Wanted wanted);
  void QueryFailMails(const entity::MailMetas& mails);

  Box *tips_ = nullptr, *new_tips_ = nullptr;
  OpenMailsCallback open_mails_;
  CommandCallback command_;

  // A step runs while its flag is in use.
  WeakCallbackFlag new_load_, more_load_, progress_, top_pull_, top_load_, sync_;
  WeakCallbackFlag counting_, place_load_, range_load_;
  platform::Timer recount_, place_look_;
  std::function<void()> when_range_listed_;  // a command for a range that is still being listed
  bool more_available_ = true;
  int64_t older_time_ = 0, older_position_ = 0;  // where the next page of the server begins
  std::pair<int64_t, int64_t> paged_from_;       // where the last page began, here and there
  size_t rest_begun_ = 0, rest_selected_ = 0;  // rows, while the user's selection grows with each page; 0: it does not
  std::shared_ptr<const WholeList> whole_;     // to which it grows; null: of found mails
  std::shared_ptr<Collection> collection_;
  WeakCallbackFlag collecting_;
  RowFactsReader menu_facts_;
  bool blocked_ = false;
  bool preload_aborted_ = false;
  std::deque<cache::MailId> lack_summary_, lack_content_;  // maybe: each is asked when its turn comes
  cache::MailId awaited_;                                  // to be selected once it is listed
  platform::Timer load_tips_hide_;
  Departures departures_;
  HiddenMails hidden_mails_;
  FoundMails found_mails_;

  notify::AccountNotificationDelegate account_events_;
  notify::MailNotificationDelegate mail_events_;
  notify::Delegate<qx::NewVersionNotification> version_events_;
  platform::WeakBinder weak_;
};

}  // namespace ui
