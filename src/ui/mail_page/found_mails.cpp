/*
 * Runs a mail search and feeds its results to a list. The ids that the index finds gather in
 * found_; those that fit the folder and filter shown go to waiting_, and from there page by page
 * through loading_ into the list. When none wait any more, the servers are asked, and their hits
 * are listed from server_queue_. Each of the four callback flags tells whether its step is under
 * way, and cancelling it discards the answer. While the index learns or mails change, the search
 * is repeated and new ids are merged in.
 */
#include "ui/mail_page/found_mails.h"

#include <algorithm>
#include <ranges>

#include "engine/search/search_account.h"
#include "engine/search/search_server_flow.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "ui/base/main_window_base.h"
#include "ui/folders/move_to_menu.h"
#include "ui/mail_page/departures.h"

namespace ui {
namespace {

constexpr int kServerPage = 20;

using cache::kAllAccounts, cache::kOneAccount;

// Over all accounts everything fits; for one account the folder is ignored; otherwise both account
// and folder must match.
bool IsInRange(const cache::SearchMailCondition& condition, int64_t account, const std::string& mailbox) {
  if (condition.range == kAllAccounts) return true;
  return condition.account_id == account && (condition.range == kOneAccount || condition.mailbox_id == mailbox);
}

// Drafts and mails that wait for being sent are never unread to their writer.
class ReceivedMails {
 public:
  bool Contains(int64_t account, const std::string& mailbox) const {
    const auto found = own_.find(account);
    // An account without an entry has no such folders, so all its mails count as received.
    return found == own_.end() || !found->second.contains(mailbox);
  }

 private:
  const std::map<int64_t, std::set<std::string>> own_ =
      SelectMailboxesByTypeOfAllAccounts({entity::kDrafts, entity::kOutbox});
};

std::set<cache::MailId> GetKeys(const FoundMails::Ids& mails) {
  std::set<cache::MailId> keys;
  for (const qx::SearchMailId& mail : mails) keys.insert({mail.account_id, mail.mail_id});
  return keys;
}

}  // namespace

FoundMails::FoundMails(std::shared_ptr<const MailModel> model, Departures* departures, List list)
    : model_(std::move(model)), departures_(departures), list_(std::move(list)) {
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) { UpdateStates(mails); };
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { UpdateStates({mail}); };
  mail_events_.OnMailsUpdated = [this](auto&&...) { FollowNews(); };
}

void FoundMails::Clear() {
  // Cancelled before the lists are emptied, or an answer still on its way could fill them again.
  for (WeakCallbackFlag* const step : {&index_search_, &page_load_, &server_search_, &server_list_}) step->Cancel();
  search_.CancelSearch();
  news_.Stop();
  for (Ids* const mails : {&found_, &waiting_, &loading_}) mails->clear();
  server_hits_.clear();
  server_queue_.clear();
  server_searched_ = false;
  index_behind_ = false;
  has_more_ = true;
}

bool FoundMails::IsSearching() const {
  // A lagging index counts as searching even between two queries, since more may be found.
  return index_behind_ || page_load_.HasUsed() || server_search_.HasUsed() || server_list_.HasUsed();
}

// What the index has found.

void FoundMails::Search(AcceptCallback accepts) {
  accepts_ = std::move(accepts);
  asks_servers_ = true;
  current_account_only_ = false;
  searched_ = GetCondition();
  // The answer replaces found_ and begins the list directly, unlike OnSearchMailIds, which leaves
  // that to whoever receives the counts.
  search_.SearchMailIds(searched_, index_search_.ToWeakCallback([this](const Ids& found) {
    found_ = found;
    RestartSearchList();
    FollowIndex();
  }));
}

// Takes over the result of a search that was started elsewhere. With hits, the published counts
// lead to a folder and its list; without any, the servers are asked at once, or the search ends.
void FoundMails::OnSearchMailIds(const cache::SearchMailCondition& searched, const Ids& found) {
  LOG(INFO) << "OnSearchMailIds: End, count=" << found.size();
  searched_ = searched;
  found_ = found;
  if (!found.empty()) {
    if (CanSearchServer()) Command(kServerSearchOffered);
    PublishSearchCounts(true, true);  // which chooses a folder, and so begins the list
  } else {
    PublishSearchCounts(false, false);
    CanSearchServer() ? SearchOnServer(true) : NoMoreResults();
  }
  NotifyUnreadCount();
  FollowIndex();
}

void FoundMails::FollowNews() {
  constexpr int64_t kLearnMs = 2000;  // by then the index knows a few mails
  // While the timer runs, further news is ignored, so a burst of changes leads to one repeated
  // search.
  if (model_->key().mode != MailListKey::kSearch || !searched_.expression || news_.IsRunning()) return;
  // One that is under way may take longer, and would never answer if each new mail began it anew.
  news_.Start(kLearnMs, [this] { index_search_.HasUsed() ? FollowNews() : SearchAgain(); });
}

// While the index is learning, as after an import, a search is repeated, and finds more and more. The more there is
// already, the more work it is to ask for all of it.
void FoundMails::FollowIndex() {
  // One second, and a millisecond more for every ten mails found: with 20000 of them it is 3000
  // ms.
  const int64_t pause = 1000 + static_cast<int64_t>(found_.size()) / 10;  // ms
  index_search_.Cancel();
  const std::vector<int64_t> accounts =
      searched_.range == kAllAccounts ? cache::GetAccountIds() : std::vector{searched_.account_id};
  // The same flag goes through the whole round: this question, the pause, SearchAgain and back
  // here. FollowNews therefore sees a search under way throughout.
  qx::AreIndexesBehind(accounts, index_search_.ToWeakCallback([this, pause](bool behind) {
    SetIndexBehind(behind);
    // Ends the round. If the flag stayed in use, FollowNews would put off its search again and
    // again.
    if (!behind) return index_search_.Cancel();
    shared::PostDelayedTask(shared::QX_MAIN, index_search_.ToWeakCallback([this] { SearchAgain(); }), pause);
  }));
}

void FoundMails::SetIndexBehind(bool behind) {
  const bool was_behind = std::exchange(index_behind_, behind);
  // The first answer that the index is behind still sends "0"; the second in a row sends "1".
  const bool takes_long = was_behind && behind;  // a few new mails are learned before anybody could read that
  list_.command("ShowIndexing", takes_long ? "1" : "0");
  if (was_behind != behind && model_->GetCount() == 0) list_.update_tips();
}

void FoundMails::SearchAgain() {
  search_.SearchMailIds(searched_, index_search_.ToWeakCallback([this](const Ids& found) {
    TakeLateMailIds(found);
    FollowIndex();
  }));
}

// Only adds: ids that the repeated search no longer returns stay in found_.
void FoundMails::TakeLateMailIds(const Ids& found) {
  const std::set<cache::MailId> known = GetKeys(found_);
  const size_t before = found_.size();
  std::ranges::copy_if(found, std::back_inserter(found_), [&](const qx::SearchMailId& mail) {
    return !known.contains({mail.account_id, mail.mail_id});
  });
  if (found_.size() == before) return;
  // If these are the first hits, the receiver of the counts is to choose a folder, as after a
  // first search. Otherwise the choice is left alone.
  PublishSearchCounts(before == 0, before == 0);
  NotifyUnreadCount();
  if (before == 0 && counts_) return;  // that has begun the list
  // This starts over from everything found, so the mails that the list has already must be taken
  // out again below.
  FillWaiting();
  std::erase_if(waiting_, [this](const qx::SearchMailId& mail) {
    return model_->IndexOf({mail.account_id, mail.mail_id}) >= 0;
  });
  has_more_ = true;
  if (CanLoadMore()) LoadMoreSearchResults();
}

void FoundMails::UpdateStates(const entity::MailMetas& mails) {
  if (found_.empty()) return FollowNews();
  std::map<cache::MailId, const entity::MailMeta*> changed;
  // Plain pointers are enough, as the caller's list keeps the mails alive during the call.
  for (const entity::MailMetaPtr& mail : mails) changed[mail->key()] = mail.get();
  for (qx::SearchMailId& found : found_) {
    const auto mail = changed.find({found.account_id, found.mail_id});
    if (mail == changed.end()) continue;
    found.unread = mail->second->Unread;
    found.starred = mail->second->Starred;
    // What is left in the map afterwards are mails not found so far. With three changed and two of
    // them found, the third causes a new search.
    changed.erase(mail);
  }
  NotifyUnreadCount();
  if (!changed.empty()) FollowNews();  // a text may have come, by which its mail is found
}

void FoundMails::Drop(const std::set<cache::MailId>& gone) {
  const auto is_gone = [&](const qx::SearchMailId& mail) { return gone.contains({mail.account_id, mail.mail_id}); };
  // Cleared here too, so that neither a later page nor PutPageBack brings the mails back.
  std::erase_if(waiting_, is_gone);
  std::erase_if(loading_, is_gone);
  if (std::erase_if(found_, is_gone) == 0) return;
  PublishSearchCounts(false, false);
  NotifyUnreadCount();
}

FoundMails::Ids FoundMails::GetFoundInList() const {
  const cache::SearchMailCondition& condition = GetCondition();
  const MailListKey::Filter filter = model_->key().filter;
  const ReceivedMails received;
  Ids listed;
  listed.reserve(found_.size());
  // Keeps the order of found_, on which FillWaiting builds.
  for (const qx::SearchMailId& mail : found_) {
    if (!IsInRange(condition, mail.account_id, mail.mailbox_id)) continue;
    const bool accepted =
        filter == MailListKey::kAll ||
        (filter == MailListKey::kUnread && mail.unread && received.Contains(mail.account_id, mail.mailbox_id)) ||
        (filter == MailListKey::kStarred && mail.starred) ||
        (filter == MailListKey::kWithAttachments && mail.has_attachments);
    if (accepted) listed.push_back(mail);
  }
  return listed;
}

// Leaves the filter out, unlike GetFoundInList, so the number is the same whether all mails or the
// unread ones are shown.
FoundMails::Ids FoundMails::GetUnreadFound() const {
  const cache::SearchMailCondition& condition = GetCondition();
  const ReceivedMails received;
  Ids unread;
  std::ranges::copy_if(found_, std::back_inserter(unread), [&](const qx::SearchMailId& mail) {
    return mail.unread && IsInRange(condition, mail.account_id, mail.mailbox_id) &&
           received.Contains(mail.account_id, mail.mailbox_id);
  });
  return unread;
}

FoundMails::Ids FoundMails::GetUnlisted() const {
  // The page being loaded is not in the list yet, so it belongs here. Server hits still in the
  // queue are not included.
  Ids mails = loading_;
  mails.insert(mails.end(), waiting_.begin(), waiting_.end());
  return mails;
}

// Their mails, page by page.

void FoundMails::ApplySearchFilter() {
  RestartSearchList();
  Command(CanSearchServer() ? kServerSearchOffered : kServerSearchHidden);
}

void FoundMails::RestartSearchList() {
  // Pages asked for with the former folder or filter must not arrive in the new list. A running
  // server search goes on, as it does not depend on the folder shown.
  page_load_.Cancel();
  server_list_.Cancel();
  has_more_ = true;
  FillWaiting();
  FillServerQueue();
  list_.begin();
  LoadMoreSearchResults();
  // No step was started, so nothing will arrive later to end the search.
  if (!page_load_.HasUsed() && !server_search_.HasUsed() && !server_list_.HasUsed()) NoMoreResults();
}

// The newest last.
void FoundMails::FillWaiting() {
  loading_.clear();
  waiting_ = GetFoundInList();
  // With the newest at the end, a page can be cut off there without moving the rest. Hits of
  // several accounts may still be out of order after the reversal and are then sorted by rank,
  // lowest first.
  std::ranges::reverse(waiting_);
  // Of one account they come in their order.
  if (!std::ranges::is_sorted(waiting_, {}, &qx::SearchMailId::rank)) {
    std::ranges::stable_sort(waiting_, {}, &qx::SearchMailId::rank);
  }
}

// Goes by preference: first what the index found, then the next hits of a finished server search,
// and last the first question to the servers.
void FoundMails::LoadMoreSearchResults() {
  if (page_load_.HasUsed()) return;  // another would take the place of the page that is coming
  if (!waiting_.empty()) {
    LoadSearchMails();
  } else if (server_searched_ && !server_search_.HasUsed() && !server_list_.HasUsed()) {
    ListServer(kServerPage);
  } else if (!server_searched_ && asks_servers_) {
    SearchOnServer(true);
  }
}

void FoundMails::LoadSearchMails() {
  const size_t count = std::min<size_t>(waiting_.size(), list_.get_page_size());
  // With 50 waiting and a page size of 20, the last 20 move to loading_ and 30 remain. loading_
  // keeps them until the answer, so that PutPageBack can return them.
  loading_.assign(waiting_.end() - count, waiting_.end());
  waiting_.erase(waiting_.end() - count, waiting_.end());
  page_load_.Cancel();
  // The callback holds the result of departures_->Watch(), so mails that leave during the reading
  // are remembered until the page is listed. It has its own copy of the page because loading_ is
  // cleared first.
  search_.SearchMails(GetCondition(), loading_,
                      page_load_.ToWeakCallback(
                          [this, page = loading_, watched = departures_->Watch()](const cache::SearchResults& mails) {
                            // Frees the flag before OnSearchMails, which may ask for the next
                            // page; LoadMoreSearchResults does nothing while the flag is in use.
                            page_load_.Cancel();
                            loading_.clear();
                            OnSearchMails(page, mails);
                          }));
}

void FoundMails::PutPageBack() {
  page_load_.Cancel();
  // Back to the end, where LoadSearchMails cut them off, so the order is as before.
  waiting_.insert(waiting_.end(), loading_.begin(), loading_.end());
  loading_.clear();
}

void FoundMails::OnSearchMails(const Ids& page, cache::SearchResults mails) {
  LOG(INFO) << "OnSearchMails: End, count=" << mails.size();
  // Must come before the filter below: it compares the answer with the page, and mails that are
  // merely not accepted would look lost.
  DropLostMails(page, mails);
  std::erase_if(mails, [this](const cache::SearchResultPtr& mail) {
    return !mail->meta || (accepts_ && !accepts_(*mail->meta));
  });
  list_.add(mails);
  const bool asks_servers = asks_servers_ && !server_searched_ && CanSearchServer();
  // Nothing waits and no server is to be asked now. If a server search is still running, its
  // answer continues the list.
  if (waiting_.empty() && !asks_servers && (!server_searched_ || server_search_.HasUsed())) return NoMoreResults();
  const bool is_short = model_->GetCount() < kServerPage;  // some were gone, or not accepted
  // If 15 mails of a first page of 20 are not accepted, 5 are listed and the next page follows at
  // once.
  if (is_short) LoadMoreSearchResults();
}

// The index may still know a mail that is no more.
void FoundMails::DropLostMails(const Ids& page, const cache::SearchResults& mails) {
  if (mails.size() == page.size()) return;
  // Starts with the whole page and strikes out what was returned: with 18 mails for 20 ids, the
  // remaining two leave found_.
  std::set<cache::MailId> lost = GetKeys(page);
  for (const cache::SearchResultPtr& mail : mails) lost.erase({mail->account_id, mail->mail_id});
  if (lost.empty()) return;
  LOG(WARNING) << "OnSearchMails Search results <> Search ids.";
  std::erase_if(found_, [&](const auto& found) { return lost.contains({found.account_id, found.mail_id}); });
  PublishSearchCounts(false, false);
}

cache::SearchResults FoundMails::MakeResults(const entity::MailMetas& mails) const {
  cache::SearchResults results;
  for (const entity::MailMetaPtr& mail : mails) {
    if (accepts_ && !accepts_(*mail)) continue;
    // A mail that already has a result in the model keeps that one; for others it is built from
    // the metadata, with the date received as rank.
    cache::SearchResultPtr result = model_->found()->FindResult(mail->key());
    if (!result) {
      result = std::make_shared<cache::SearchResultEntity>();
      result->account_id = mail->account_id;
      result->mail_id = mail->LocalId;
      result->rank = mail->ReceivedDate;
      result->meta = mail;
    }
    results.push_back(result);
  }
  return results;
}

void FoundMails::NoMoreResults() {
  // Not simply false, as this is also reached while mails are still unlisted.
  has_more_ = HasUnlisted();
  list_.update_tips();
}

// What the servers have besides.

bool FoundMails::CanSearchServer() const {
  // The servers are asked once for a search, and not while a filter is set.
  if (server_searched_ || model_->key().filter != MailListKey::kAll) return false;
  const MainWindowBase* const window = GetMainWindow();
  const int64_t account = current_account_only_ && window ? window->GetCurrentAccountId() : 0;
  return qx::CanSearchOnServer(account);
}

void FoundMails::SearchOnServer(bool silent) {
  if (server_search_.HasUsed()) return;
  if (!silent) server_searched_ = false;  // some of them had failed, and the user tries again
  if (server_searched_) return ListServer(kServerPage);
  if (!CanSearchServer()) return NoMoreResults();
  // Set before the answer comes, so that scrolling does not ask a second time. OnSearchServer
  // takes it back if an error leaves no hits.
  server_searched_ = true;
  cache::SearchMailCondition condition = GetCondition();
  const MainWindowBase* const window = GetMainWindow();
  // Asks beyond the folder shown, so that the hits can serve other folders later through
  // FillServerQueue.
  condition.range = current_account_only_ && window ? kOneAccount : kAllAccounts;
  if (condition.range == kOneAccount) condition.account_id = window->GetCurrentAccountId();
  search_.SearchServer(condition, server_search_.ToWeakCallback(
                                      [this, silent](const shared::ErrorPtr& error, const qx::ServerHits& hits) {
                                        server_search_.Cancel();
                                        OnSearchServer(silent, error, hits);
                                      }));
  if (model_->GetCount() == 0) list_.update_tips();
}

void FoundMails::OnSearchServer(bool silent, const shared::ErrorPtr& error, const qx::ServerHits& hits) {
  // Hits and an error may come together. Then the failure is reported and the hits are listed all
  // the same.
  server_hits_ = hits;
  if (error) {
    LOG(WARNING) << "OnSearchServer: " << error;
    server_searched_ = !hits.empty();  // else the user may try again
    Command(kServerSearchFailed);
  }
  if (hits.empty()) {
    if (!error && !silent) Command(kServerFoundNothing);
    return NoMoreResults();
  }
  if (!error) Command(kServerSearchHidden);
  PublishSearchCounts(false, false);
  has_more_ = true;
  FillServerQueue();
  // While mails from the index wait, the server hits stay queued until LoadMoreSearchResults gets
  // to them.
  if (waiting_.empty()) ListServer(kServerPage);
}

void FoundMails::FillServerQueue() {
  const cache::SearchMailCondition& condition = GetCondition();
  // Filled anew from server_hits_, which stays whole while ListServer uses up the queue.
  server_queue_.clear();
  if (model_->key().filter != MailListKey::kAll) return;  // the servers were not asked for that
  for (const auto& [account, mailboxes] : server_hits_) {
    for (const auto& [mailbox, ids] : mailboxes) {
      if (!ids.empty() && IsInRange(condition, account, mailbox)) server_queue_[account][mailbox] = ids;
    }
  }
}

void FoundMails::ListServer(int count) {
  if (server_queue_.empty()) return NoMoreResults();
  const auto account = server_queue_.begin();
  const auto mailbox = account->second.begin();
  std::vector<std::string>& ids = mailbox->second;
  // One call takes from a single folder. If 20 are wanted and it has 5, these are taken, and
  // OnListServer asks for the other 15.
  const size_t taken = std::min(ids.size(), static_cast<size_t>(count));
  const std::vector<std::string> page(ids.begin(), ids.begin() + taken);
  // Copied, because the erasing below may destroy the entries that hold them.
  const int64_t account_id = account->first;
  const std::string mailbox_id = mailbox->first;
  ids.erase(ids.begin(), ids.begin() + taken);
  // Emptied folders and then emptied accounts are removed, so the first entry of the queue has at
  // least one id.
  if (ids.empty()) account->second.erase(mailbox);
  if (account->second.empty()) server_queue_.erase(account);
  server_list_.Cancel();
  server_lister_.List(
      account_id, mailbox_id, page,
      server_list_.ToWeakCallback([=, this](const shared::ErrorPtr& error, const entity::MailMetas& mails) {
        if (error) server_queue_.erase(account_id);  // the next page would fail as well
        server_list_.Cancel();
        OnListServer(count, error, mails);
      }));
}

void FoundMails::OnListServer(int count, const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  if (error) {
    LOG(WARNING) << "OnListServer: " << error;
    Command(kServerSearchFailed);
  }
  entity::MailMetas unknown;
  model_->CollectUnknown(mails, &unknown);
  LOG(INFO) << "OnListServer: count=" << unknown.size();
  const std::set<cache::MailId> known = GetKeys(found_);
  for (const entity::MailMetaPtr& mail : unknown) {
    // A mail that the index found but the list does not show yet is not added to found_ twice; it
    // is still listed below.
    if (known.contains(mail->key())) continue;
    found_.push_back({.account_id = mail->account_id,
                      .mail_id = mail->LocalId,
                      .rank = mail->ReceivedDate,
                      .has_attachments = mail->HasAttachments,
                      .unread = mail->Unread,
                      .starred = mail->Starred,
                      .mailbox_id = mail->Mailbox,
                      .from_server = true});
  }
  const cache::SearchResults results = MakeResults(unknown);
  if (!unknown.empty()) {
    list_.add(results);
    PublishSearchCounts(false, false);
  }
  // Counts what was accepted: 12 of 20 leave 8 to fetch. This ends because every round takes at
  // least one id from the queue, and an empty queue stops it.
  const int missing = count - static_cast<int>(results.size());
  if (missing > 0) ListServer(missing);
}

// Counts.

void FoundMails::NotifyUnreadCount() {
  const MailListKey& key = model_->key();
  // Depends on the order of the filter values: those after kUnread get no count.
  if (key.mode != MailListKey::kSearch || key.filter > MailListKey::kUnread) return;
  list_.command("ActSearchUnread", std::to_string(GetUnreadFound().size()));
}

void FoundMails::PublishSearchCounts(bool force_apply, bool prefer_current_folder) {
  if (!counts_) return;
  Counts counts;
  for (const auto& [account, mailboxes] : server_hits_) {
    // Creates the entry with a count of 0, so a folder with server hits appears before any of them
    // is listed.
    for (const auto& [mailbox, ids] : mailboxes) counts[account][mailbox];
  }
  // They come in runs of one folder.
  const qx::SearchMailId* last = nullptr;
  int* count = nullptr;
  for (const qx::SearchMailId& mail : found_) {
    const bool same = last && last->account_id == mail.account_id && last->mailbox_id == mail.mailbox_id;
    // Looked up only where the folder changes: three mails of one folder and two of the next take
    // two lookups. The first mail sets the pointer, since last is still null.
    if (!same) count = &counts[mail.account_id][mail.mailbox_id];
    ++*count;
    last = &mail;
  }
  counts_(counts, force_apply, prefer_current_folder);
}

}  // namespace ui
