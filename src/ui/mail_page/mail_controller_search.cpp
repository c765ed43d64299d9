#include <algorithm>
#include <ranges>

#include "engine/search/search_account.h"
#include "engine/search/search_server_flow.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "ui/base/main_window_base.h"
#include "ui/folders/move_to_menu.h"
#include "ui/mail_commands/mail_display_text.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

constexpr int kServerPage = 20;

enum Range : int { kAllAccounts = 0, kOneAccount, kOneMailbox };

bool IsInRange(const cache::SearchMailCondition& condition, int64_t account, const std::string& mailbox) {
  if (condition.range == kAllAccounts) return true;
  return condition.account_id == account && (condition.range == kOneAccount || condition.mailbox_id == mailbox);
}

// Drafts and mails that wait for being sent are never unread to their writer.
class ReceivedMails {
 public:
  bool Contains(int64_t account, const std::string& mailbox) const {
    const auto found = own_.find(account);
    return found == own_.end() || !found->second.contains(mailbox);
  }

 private:
  const std::map<int64_t, std::set<std::string>> own_ =
      SelectMailboxesByTypeOfAllAccounts({entity::kDrafts, entity::kOutbox});
};

cache::SearchResultPtr MakeResult(const cache::SearchMailCache& found, const entity::MailMetaPtr& mail) {
  if (cache::SearchResultPtr known = found.FindResult(mail->key())) return known;
  auto result = std::make_shared<cache::SearchResultEntity>();
  result->account_id = mail->account_id;
  result->mail_id = mail->LocalId;
  result->rank = mail->ReceivedDate;
  result->meta = mail;
  return result;
}

}  // namespace

void MailController::BindSearchCallbacks() {
  mail_events_.OnMailMetasChanged = [this](const entity::MailMetas& mails) { UpdateFoundStates(mails); };
  mail_events_.OnMailMetaChanged = [this](const entity::MailMetaPtr& mail) { UpdateFoundStates({mail}); };
  mail_events_.OnMailsDeleted = [this](const std::vector<cache::MailId>& mails) {
    NoteChanges(mails);
    NoteDepartures(mails, {});
    DropFound({mails.begin(), mails.end()});
  };
  mail_events_.OnMailsMoved = [this](const entity::MailMetas& mails) { OnMailsLeft(mails, hidden_by_); };
}

void MailController::OnMailsLeft(const entity::MailMetas& mails, const MailOperation* pending) {
  NoteDepartures({}, mails);
  std::set<cache::MailId> gone;
  for (const entity::MailMetaPtr& mail : mails) {
    const bool may_return = pending && pending->Holds(mail->key());
    (may_return ? found_leaving_ : gone).insert(mail->key());
  }
  NoteChanges({gone.begin(), gone.end()});
  DropFound(gone);
}

// The list drops their rows itself.
void MailController::DropFound(const std::set<cache::MailId>& gone) {
  if (GetListKey().mode != MailListKey::kSearch) return;
  const auto is_gone = [&](const qx::SearchMailId& mail) { return gone.contains({mail.account_id, mail.mail_id}); };
  for (const cache::MailId& mail : gone) hidden_.erase(mail);
  std::erase_if(waiting_, is_gone);
  std::erase_if(loading_, is_gone);
  if (std::erase_if(found_, is_gone) == 0) return;
  PublishSearchCounts(false, false);
  NotifyUnreadCount();
}

void MailController::UpdateFoundStates(const entity::MailMetas& mails) {
  if (GetListKey().mode != MailListKey::kSearch || found_.empty()) return;
  std::map<cache::MailId, const entity::MailMeta*> changed;
  for (const entity::MailMetaPtr& mail : mails) changed[mail->key()] = mail.get();
  for (qx::SearchMailId& found : found_) {
    const auto mail = changed.find({found.account_id, found.mail_id});
    if (mail == changed.end()) continue;
    found.unread = mail->second->Unread;
    found.starred = mail->second->Starred;
  }
  NotifyUnreadCount();
}

void MailController::ClearSearchState() {
  found_.clear();
  waiting_.clear();
  loading_.clear();
  server_hits_.clear();
  server_queue_.clear();
  server_searched_ = false;
  server_search_.Cancel();
  server_list_.Cancel();
  search_.CancelSearch();
  follow_index_.Cancel();
  index_behind_ = false;
}

void MailController::Command(ServerSearchState state) {
  if (command_) command_("ShowSearchServer", std::to_string(state));
}

// What the index has found.

void MailController::ShowFoundMails(const cache::SearchMailCondition& condition, AcceptCallback accepts) {
  model_->found()->SetCondition(condition);
  searched_ = condition;
  accepts_ = std::move(accepts);
  current_account_only_ = false;
  ShowList({.mode = MailListKey::kSearch});
  search_.SearchMailIds(condition, new_load_.ToWeakCallback([this](const SearchMailIds& found) {
    new_load_.Cancel();
    found_ = found;
    RestartSearchList();
    FollowIndex();
  }));
}

void MailController::OnSearchMailIds(const cache::SearchMailCondition& searched, const SearchMailIds& found) {
  LOG(INFO) << "OnSearchMailIds: End, count=" << found.size();
  more_load_.Cancel();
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

// While the index is learning, as after an import, a search is repeated, and finds more and more. Who has found so much
// already will rather search for something else.
void MailController::FollowIndex() {
  constexpr size_t kMuch = 1000;
  constexpr int64_t kPauseMs = 1000;
  follow_index_.Cancel();
  if (found_.size() > kMuch) return;
  const std::vector<int64_t> accounts =
      searched_.range == kAllAccounts ? cache::GetAccountIds() : std::vector{searched_.account_id};
  qx::AreIndexesBehind(accounts, follow_index_.ToWeakCallback([this](bool behind) {
    const bool was_behind = std::exchange(index_behind_, behind);
    if (was_behind != behind && model_->GetCount() == 0 && !server_search_.HasUsed()) UpdateListTips();
    if (!behind) return follow_index_.Cancel();
    shared::PostDelayedTask(shared::QX_MAIN, follow_index_.ToWeakCallback([this] { SearchAgain(); }), kPauseMs);
  }));
}

void MailController::SearchAgain() {
  search_.SearchMailIds(searched_, follow_index_.ToWeakCallback([this](const SearchMailIds& found) {
    TakeLateMailIds(found);
    FollowIndex();
  }));
}

void MailController::TakeLateMailIds(const SearchMailIds& found) {
  std::set<cache::MailId> known;
  for (const qx::SearchMailId& mail : found_) known.insert({mail.account_id, mail.mail_id});
  const size_t before = found_.size();
  std::ranges::copy_if(found, std::back_inserter(found_), [&](const qx::SearchMailId& mail) {
    return !known.contains({mail.account_id, mail.mail_id});
  });
  if (found_.size() == before) return;
  PublishSearchCounts(before == 0, before == 0);
  NotifyUnreadCount();
  if (before == 0 && search_counts_) return;  // that has begun the list
  FillWaiting();
  std::erase_if(waiting_, [this](const qx::SearchMailId& mail) {
    return model_->IndexOf({mail.account_id, mail.mail_id}) >= 0;
  });
  more_available_ = true;
  if (!more_load_.HasUsed()) LoadMoreSearchResults();
}

MailController::SearchMailIds MailController::GetFoundInList() const {
  const cache::SearchMailCondition& condition = GetCondition();
  const MailListKey::Filter filter = GetListKey().filter;
  const ReceivedMails received;
  SearchMailIds listed;
  listed.reserve(found_.size());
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

// They have still to be loaded, the newest last.
void MailController::FillWaiting() {
  loading_.clear();
  waiting_ = GetFoundInList();
  std::ranges::reverse(waiting_);
  // Of one account they come in their order.
  if (!std::ranges::is_sorted(waiting_, {}, &qx::SearchMailId::rank)) {
    std::ranges::stable_sort(waiting_, {}, &qx::SearchMailId::rank);
  }
}

void MailController::ApplySearchFilter() {
  RestartSearchList();
  Command(CanSearchServer() ? kServerSearchOffered : kServerSearchHidden);
}

void MailController::RestartSearchList() {
  ResetFoundList();
  FillServerQueue();
  LoadMoreSearchResults();
  if (!more_load_.HasUsed() && !server_search_.HasUsed() && !server_list_.HasUsed()) NoMoreResults();
}

void MailController::ResetFoundList() {
  more_load_.Cancel();
  server_list_.Cancel();
  more_available_ = true;
  ForgetRowStates();
  FillWaiting();
  model_->Clear();
  ClearView();
  ShowLoadingNewTips();
}

// Their mails, page by page.

void MailController::LoadMoreSearchResults() {
  if (!waiting_.empty()) {
    LoadSearchMails();
  } else if (server_searched_ && !server_search_.HasUsed() && !server_list_.HasUsed()) {
    ListServer(kServerPage);
  } else if (!server_searched_ && IsCorrespondence()) {
    SearchOnServer(true);  // nobody asks for it there
  }
}

void MailController::LoadSearchMails() {
  const size_t count = std::min<size_t>(waiting_.size(), GetPageSize(true));
  const SearchMailIds page(waiting_.end() - count, waiting_.end());
  waiting_.erase(waiting_.end() - count, waiting_.end());
  loading_ = page;
  more_load_.Cancel();
  search_.SearchMails(
      GetCondition(), page,
      more_load_.ToWeakCallback([this, page, watched = WatchDepartures()](const cache::SearchResults& mails) {
        more_load_.Cancel();
        loading_.clear();
        OnSearchMails(page, mails);
      }));
}

void MailController::OnSearchMails(const SearchMailIds& page, const cache::SearchResults& mails) {
  LOG(INFO) << "OnSearchMails: End, count=" << mails.size();
  const bool first = model_->GetCount() == 0;
  RemoveLoadingMoreTips();
  DropLostMails(page, mails);
  const bool selects = SelectsRest();
  AddSearchMails(mails);
  if (selects) {
    entity::MailMetas metas;
    for (const cache::SearchResultPtr& mail : mails) {
      if (mail->meta) metas.push_back(mail->meta);
    }
    SelectPage(metas);
  }
  if (waiting_.empty()) EndSelectingRest();
  if (first) view_->HomeUp();
  const bool asks_servers = IsCorrespondence() && !server_searched_ && CanSearchServer();
  if (waiting_.empty() && !asks_servers && (!server_searched_ || server_search_.HasUsed())) return NoMoreResults();
  const bool is_short = model_->GetCount() < kServerPage;  // some were gone, or not accepted
  if (is_short || ((selects || view_->IsSentToEnd()) && !waiting_.empty())) LoadMoreSearchResults();
}

// The index may still know a mail that is no more.
void MailController::DropLostMails(const SearchMailIds& page, const cache::SearchResults& mails) {
  if (mails.size() == page.size()) return;
  std::set<cache::MailId> lost;
  for (const qx::SearchMailId& asked : page) lost.insert({asked.account_id, asked.mail_id});
  for (const cache::SearchResultPtr& mail : mails) lost.erase({mail->account_id, mail->mail_id});
  if (lost.empty()) return;
  LOG(WARNING) << "OnSearchMails Search results <> Search ids.";
  std::erase_if(found_, [&](const auto& found) { return lost.contains({found.account_id, found.mail_id}); });
  PublishSearchCounts(false, false);
}

void MailController::AddSearchMails(const cache::SearchResults& results) {
  entity::MailMetas metas;
  for (const cache::SearchResultPtr& result : results) {
    if (result->meta) metas.push_back(result->meta);
  }
  if (accepts_) std::erase_if(metas, [this](const entity::MailMetaPtr& mail) { return !accepts_(*mail); });
  DropDeparted(&metas);
  const entity::MailMetas accepted = metas;
  metas = MailOperationScheduler::GetInstance()->FilterPendingMails(accepted);
  std::set<cache::MailId> shown;
  for (const entity::MailMetaPtr& mail : metas) shown.insert(mail->key());
  for (const entity::MailMetaPtr& mail : accepted) {
    if (!shown.contains(mail->key())) hidden_.insert(mail->key());
  }
  cache::SearchResults taken;
  std::ranges::copy_if(results, std::back_inserter(taken), [&](const cache::SearchResultPtr& result) {
    return shown.contains({result->account_id, result->mail_id});
  });
  if (IsCorrespondence()) {  // who wrote each is what one looks for there
    for (const cache::SearchResultPtr& result : taken) {
      result->person = {{.text = GetCorrespondenceSenderText(*result->meta)}};
    }
  }
  model_->found()->AddResults(taken);
  const MailList::Anchor anchor = view_->GetScrollAnchor();
  const bool at_top = view_->GetScrollPos().height == 0, at_end = view_->IsSentToEnd();
  if (model_->AddSearchResults(taken, true)) {
    view_->Refresh();  // found mails only join: the selected rows are the same
    if (at_end) {
      view_->GoToEnd();
    } else if (!at_top) {
      view_->RestoreScrollAnchor(anchor);
    }
    UpdateListTips();
    QueryFailMails(metas);
    CheckInline(metas);
    MarkToPreload(metas);
  }
  if (model_->GetCount() > 0 && command_) command_("ShowSelect", "");
  NotifyUnreadCount();
}

void MailController::RestoreFoundMails(const entity::MailMetas& mails) {
  cache::SearchResults results;
  for (const entity::MailMetaPtr& mail : mails) {
    results.push_back(MakeResult(*model_->found(), mail));
  }
  if (!results.empty()) AddSearchMails(results);
}

// What the servers have besides.

bool MailController::CanSearchServer() const {
  if (server_searched_ || GetListKey().filter != MailListKey::kAll) return false;
  const MainWindowBase* const window = GetMainWindow();
  const int64_t account = current_account_only_ && window ? window->GetCurrentAccountId() : 0;
  return qx::CanSearchOnServer(account);
}

void MailController::SearchOnServer(bool silent) {
  if (server_search_.HasUsed()) return;
  if (server_searched_) return ListServer(kServerPage);
  if (!CanSearchServer()) return NoMoreResults();
  if (model_->GetCount() == 0) ShowLoadingNewTips();
  server_searched_ = true;
  cache::SearchMailCondition condition = GetCondition();
  const MainWindowBase* const window = GetMainWindow();
  condition.range = current_account_only_ && window ? kOneAccount : kAllAccounts;
  if (condition.range == kOneAccount) condition.account_id = window->GetCurrentAccountId();
  search_.SearchServer(condition, server_search_.ToWeakCallback(
                                      [this, silent](const shared::ErrorPtr& error, const qx::ServerHits& hits) {
                                        server_search_.Cancel();
                                        OnSearchServer(silent, error, hits);
                                      }));
}

void MailController::OnSearchServer(bool silent, const shared::ErrorPtr& error, const qx::ServerHits& hits) {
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
  more_available_ = true;
  FillServerQueue();
  if (waiting_.empty()) ListServer(kServerPage);
}

void MailController::FillServerQueue() {
  const cache::SearchMailCondition& condition = GetCondition();
  server_queue_.clear();
  if (GetListKey().filter != MailListKey::kAll) return;  // the servers were not asked for that
  for (const auto& [account, mailboxes] : server_hits_) {
    for (const auto& [mailbox, ids] : mailboxes) {
      if (!ids.empty() && IsInRange(condition, account, mailbox)) server_queue_[account][mailbox] = ids;
    }
  }
}

void MailController::ListServer(int count) {
  if (server_queue_.empty()) return NoMoreResults();
  const auto account = server_queue_.begin();
  const auto mailbox = account->second.begin();
  std::vector<std::string>& ids = mailbox->second;
  const size_t taken = std::min(ids.size(), static_cast<size_t>(count));
  const std::vector<std::string> page(ids.begin(), ids.begin() + taken);
  const int64_t account_id = account->first;
  const std::string mailbox_id = mailbox->first;
  ids.erase(ids.begin(), ids.begin() + taken);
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

void MailController::OnListServer(int count, const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  if (error) {
    LOG(WARNING) << "OnListServer: " << error;
    Command(kServerSearchFailed);
  }
  entity::MailMetas unknown;
  model_->CollectUnknown(mails, &unknown);
  LOG(INFO) << "OnListServer: count=" << unknown.size();
  std::set<cache::MailId> known;
  for (const qx::SearchMailId& found : found_) known.insert({found.account_id, found.mail_id});
  cache::SearchResults results;
  for (const entity::MailMetaPtr& mail : unknown) {
    results.push_back(MakeResult(*model_->found(), mail));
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
  if (!results.empty()) {
    RemoveLoadingMoreTips();
    AddSearchMails(results);
    PublishSearchCounts(false, false);
  }
  const int missing = count - static_cast<int>(results.size());
  if (missing > 0) ListServer(missing);
}

void MailController::NoMoreResults() {
  more_available_ = false;
  RemoveLoadingMoreTips();
  UpdateListTips();
}

// Counts.

void MailController::NotifyUnreadCount() {
  const MailListKey& key = GetListKey();
  if (key.mode != MailListKey::kSearch || key.filter > MailListKey::kUnread || !command_) return;
  command_("ActSearchUnread", std::to_string(GetUnreadFound().size()));
}

MailController::SearchMailIds MailController::GetUnreadFound() const {
  const cache::SearchMailCondition& condition = GetCondition();
  const ReceivedMails received;
  SearchMailIds unread;
  std::ranges::copy_if(found_, std::back_inserter(unread), [&](const qx::SearchMailId& mail) {
    return mail.unread && IsInRange(condition, mail.account_id, mail.mailbox_id) &&
           received.Contains(mail.account_id, mail.mailbox_id);
  });
  return unread;
}

void MailController::PublishSearchCounts(bool force_apply, bool prefer_current_folder) {
  if (!search_counts_) return;
  SearchCounts counts;
  for (const auto& [account, mailboxes] : server_hits_) {
    for (const auto& [mailbox, ids] : mailboxes) counts[account][mailbox];
  }
  // They come in runs of one folder.
  const qx::SearchMailId* last = nullptr;
  int* count = nullptr;
  for (const qx::SearchMailId& mail : found_) {
    const bool same = last && last->account_id == mail.account_id && last->mailbox_id == mail.mailbox_id;
    if (!same) count = &counts[mail.account_id][mail.mailbox_id];
    ++*count;
    last = &mail;
  }
  search_counts_(counts, force_apply, prefer_current_folder);
}

}  // namespace ui
