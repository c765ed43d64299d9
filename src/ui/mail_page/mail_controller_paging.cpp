/*
 * Brings the mails beyond the first page: older ones when the list is scrolled or selected as a
 * whole, newer ones on a pull, a sync or an arrival. LoadingMore reads a page from the store and
 * then, for an unfiltered mailbox that allows it, one from the server; ContinueAtEnd starts
 * another round while the user is still at the end. The store's position is the model's oldest
 * time, the server's is older_time_ with older_position_, and the two can differ. more_load_ is
 * held through a round and so keeps a second one from starting.
 */
#include <algorithm>

#include "engine/accounts/log_in.h"
#include "engine/conversations/list_session_service.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "engine/usage/statistics.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mail_cache_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/base/error_meaning.h"
#include "shared/thread_manager.h"
#include "ui/login_window/reverify_util.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

using SyncScheduler = qx::SyncDownlinkFlowScheduler;

// A mail that stood between others has come, and all of them are one conversation now. They are listed under what they
// were called before.
void PublishTopics(const entity::MailMetas& members) {
  for (const entity::MailMetaPtr& mail : members) cache::PublishMailTopic(*mail);
}

// Does nothing for an account that is already marked, so listeners hear of the change once and not
// after each refresh.
void TellVerified(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config || config->Authentication) return;
  cache::UpdateAccountAuthentication(account, true);
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(account));
}

}  // namespace

entity::AccountKey MailController::GetAccount() const {
  return {GetListKey().mailbox.account_id, GetListKey().mailbox.account_kind};
}

bool MailController::CanLoadMore() const {
  return GetListKey().mode == MailListKey::kSearch ? found_mails_.CanLoadMore() : more_available_;
}

// Starts one round of paging. For the user it shows a tip and waits half a second; calls from the
// code run at once. The flag is taken as soon as the task is made, so a second call during the
// wait ends at HasUsed.
void MailController::LoadingMore(bool by_user) {
  constexpr int64_t kDelayMs = 500;
  if (blocked_ || !CanLoadMore() || hidden_mails_.HasAllRows() || more_load_.HasUsed()) return;
  if (by_user && !model_->unlisted().empty()) return;  // he is at the oldest mail that is here
  if (by_user) {
    ShowLoadingMoreTips();
    qx::Statistics::IncreaseCount("op_maillist_scroll_loadmore");
  }
  platform::Task load = more_load_.ToWeakCallback([this] {
    // Freed first, because the load that follows takes the same flag for its own answer.
    more_load_.Cancel();
    GetListKey().mode == MailListKey::kSearch ? found_mails_.LoadMoreSearchResults() : LoadLocalMoreMails();
  });
  by_user ? void(shared::PostDelayedTask(shared::QX_MAIN, std::move(load), kDelayMs)) : load();
}

// The user means the whole folder, and not the pages that he has seen. Mails that come meanwhile are none of it, and
// another selection of his ends it.
void MailController::SelectRest() {
  const bool found = GetListKey().mode == MailListKey::kSearch;
  // Nothing is left to select when no further page is expected and each place already has its row.
  const bool is_all = found ? !found_mails_.HasUnlisted() : !more_available_ && model_->unlisted().empty();
  if (blocked_ || is_all || hidden_mails_.HasAllRows()) return;
  // A search has no WholeList, and SelectPage then takes each page as it comes. For a mailbox the
  // list is read in the background, and its callback tells of the selection if that still holds.
  whole_ = found ? nullptr
                 : WholeList::Read(GetListKey().mailbox, GetStoreFilter(), IsConversationMode(), model_->MakeGather(),
                                   view_->GetSelectedRows(), hidden_mails_.mails(), weak_.Bind([this] {
                                     if (GetWholeSelection()) view_->FireSelection(MailList::kSelectionReplaced);
                                   }));
  GoOnSelecting();
}

void MailController::GoOnSelecting() {
  if (GetListKey().mode != MailListKey::kSearch) more_load_.Cancel();  // the server's page is stored when it comes
  // Both start at the present count. rest_selected_ follows the pages, while rest_begun_ stays, to
  // show at the end whether anything was added.
  rest_begun_ = rest_selected_ = view_->GetSelectedRows().size();
  LoadingMore(false);
}

// The number of selected rows serves as the sign that the user has not stepped in. After pages
// that brought it to 120, a click on one row makes it 1, which no longer matches, and the
// selecting ends.
bool MailController::SelectsRest() const {
  return rest_selected_ > 0 && view_->GetSelectedRows().size() == rest_selected_;
}

void MailController::SelectPage(const entity::MailMetas& mails) {
  entity::MailMetas chosen = mails;
  // Leaves out mails that are not in the whole list as it was read, such as those that came since.
  if (whole_)
    std::erase_if(chosen,
                  [this](const entity::MailMetaPtr& mail) { return !whole_->Contains(mail->key(), RowPart::kAll); });
  view_->SelectAlso(chosen);
  // Has to follow SelectAlso, or the next SelectsRest would take the added rows for a change by
  // the user.
  rest_selected_ = view_->GetSelectedRows().size();
}

void MailController::EndSelectingRest() {
  // Told once at the end, and not at all when no page added a row.
  if (SelectsRest() && rest_selected_ != rest_begun_) view_->FireSelection(MailList::kSelectionReplaced);
  rest_selected_ = 0;
  whole_.reset();
}

// With 3 pending mails a normal page is 53 long and a long one 1003. The extra is capped at 1000,
// so no page exceeds 2000.
int MailController::GetPageSize(bool goes_on) const {
  constexpr int kPage = 50, kLongPage = 1000;
  // The mails of a pending operation are hidden, so a page has to be that much longer.
  const int hidden = std::min(MailOperationScheduler::GetInstance()->GetPendingCount(), kLongPage);
  // Whoever pressed End in a list that has no place for each of its rows waits for the last one.
  const bool is_long = SelectsRest() || (goes_on && view_->IsSentToEnd() && model_->GetCount() > 0);
  return (is_long ? kLongPage : kPage) + hidden;
}

void MailController::LoadLocalMoreMails() {
  // Remembers where this round began in the store and on the server. Later steps compare it with
  // the new positions to see whether the round led further back.
  paged_from_ = {GetOldestTime(), older_time_};
  ListStoredMails(
      GetOldestTime(), GetPageSize(true), &more_load_,
      [this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult& result) {
        // Moved before the handler runs, since the handler compares it with paged_from_.
        if (!error) model_->UpdateOldestTime(result.oldest_received);
        OnLoadLocalMoreMails(error, mails, {paged_from_.first, result.oldest_received});
      });
}

void MailController::OnLoadLocalMoreMails(const shared::ErrorPtr& error, const entity::MailMetas& mails,
                                          const UnlistedRows::Span& page) {
  const MailListKey& key = GetListKey();
  VLOG(2) << "OnLoadLocalMoreMails: Mailbox=" << key.mailbox << ", count=" << mails.size();
  const bool any = !mails.empty();
  // While the rest is being selected, store pages follow one another without a word to the server.
  // An error, an empty page or one that leads no further back ends this, and the normal course
  // below takes over.
  if (SelectsRest() && !error && any && paged_from_.first != GetOldestTime()) {
    MergeMails(mails, true, &page);
    SelectPage(mails);
    // LoadingMore returns at once while the flag is in use.
    more_load_.Cancel();
    return LoadingMore(false);
  }
  EndSelectingRest();
  // Merged even when empty, so that places in the span without a mail go away.
  if (!error) MergeMails(mails, true, &page);
  if (!error && any) {
    RemoveLoadingMoreTips();
    CheckInline(mails);
    SyncStates(mails, false);
  }
  if (key.mode == MailListKey::kMailbox && key.filter == MailListKey::kAll &&
      !entity::TraitsOf(key.mailbox.account_kind).listing_tells_changes && qx::IsListableRemoteMailbox(key.mailbox)) {
    return ListOlderOfServer(any);
  }
  more_load_.Cancel();
  RemoveLoadingMoreTips();
  UpdateListTips();
  PreloadAction(false);
  // With the store as the one source, an empty page is the end of the list.
  more_available_ = any;
  if (!error) ContinueAtEnd();
}

// Each page has to lead further back, or a server could keep it going for ever.
void MailController::ContinueAtEnd() {
  const std::vector<int> rows = view_->GetVisibleItems();  // the range of the scroll bar follows later
  // With 50 rows and row 49 the last visible, 49 + 1 equals the count. An empty view gives 0,
  // which matches just an empty list.
  const bool at_end = model_->unlisted().empty() && (rows.empty() ? 0 : rows.back() + 1) == model_->GetCount();
  // It is enough that one of the two positions has moved.
  if (at_end && paged_from_ != std::pair(GetOldestTime(), older_time_)) LoadingMore(false);
}

void MailController::ListOlderOfServer(bool local_page_had_mails) {
  constexpr int kPriority = 2;
  PreloadAction(true);
  // The store's page still holds the flag; it is released here and taken again by the callback
  // below.
  more_load_.Cancel();
  const qx::ListMailOptions from{.date_cursor = older_time_, .uid_cursor = older_position_};
  const auto listed = more_load_.ToWeakCallback([this, local_page_had_mails](const shared::ErrorPtr& error,
                                                                             const entity::MailMetas& mails,
                                                                             const qx::ListMailResult& result) {
    // An error that led to the login prompt is dealt with there and must not start a network probe
    // as well.
    const bool refused = error && PromptIfVerifyFailed(GetAccount(), error);
    if (error && !refused && mail::MeaningOf(error) == mail::Meaning::kNoConnection) {
      // The closing steps are handed over to the probe, so they must not run here too.
      return ProbeNetwork(
          &more_load_,
          [this] {
            more_load_.Cancel();
            RemoveLoadingMoreTips();
            UpdateListTips();
            PreloadAction(false);
          },
          false);
    }
    more_load_.Cancel();
    if (!error) {
      // Mails from the store's page keep the paging alive even if the server has no more. The end
      // is reached when the store's page was empty and the server reports nothing further.
      more_available_ = local_page_had_mails || result.has_more;
      // When the store had nothing, the model's oldest time has to move with the server's page, or
      // the next round would ask the store from the same place.
      TakeServerPosition(result, !local_page_had_mails);
    }
    OnLoadRemoteMoreMails(error, mails);
    PreloadAction(false);
    if (!error) ContinueAtEnd();
  });
  const entity::Mailbox& mailbox = GetListKey().mailbox;
  IsConversationMode() ? qx::ListSessionService::ListOldSessions(mailbox, from, GetStoreFilter(), kPriority, listed)
                       : qx::ListOldMails(mailbox, from, GetStoreFilter(), kPriority, listed);
}

void MailController::OnLoadRemoteMoreMails(const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  VLOG(2) << "OnLoadRemoteMoreMails: Mailbox=" << GetListKey().mailbox << ", count=" << mails.size();
  if (!error) {
    // Passed without a span: a server's page does not tell which stored rows exist, so no unlisted
    // place is dropped.
    MergeMails(mails);
    SyncStates(mails, true);
  }
  RemoveLoadingMoreTips();
  UpdateListTips();
}

// Fills up a list that has become short: 19 rows load more, 20 do not. Unlike LoadMoreWhenShort it
// also loads for an empty list, and it goes straight to the load without LoadingMore's tip or
// delay.
void MailController::CheckLoadMore() {
  constexpr int kFewRows = 20;
  if (blocked_ || !CanLoadMore() || hidden_mails_.HasAllRows()) return UpdateListTips();
  if (more_load_.HasUsed() || model_->GetCount() >= kFewRows) return;
  if (model_->GetCount() == 0) ShowLoadingNewTips();
  GetListKey().mode == MailListKey::kSearch ? found_mails_.LoadMoreSearchResults() : LoadLocalMoreMails();
}

bool MailController::CanRefresh() const {
  const MailListKey& key = GetListKey();
  if (blocked_ || key.mode != MailListKey::kMailbox || key.filter != MailListKey::kAll || key.mailbox.Id.empty()) {
    return false;
  }
  // Where whole mails are listed, a refresh has to wait until the listing of DownlinkNewMails has
  // freed progress_.
  return qx::CanListNewMails(key.mailbox) &&
         (!entity::TraitsOf(key.mailbox.account_kind).lists_whole_mails || !progress_.HasUsed());
}

void MailController::LoadingTop() {
  constexpr int64_t kDelayMs = 1000, kPauseMs = 5000;
  if (top_pull_.HasUsed() || top_load_.HasUsed() || !CanRefresh()) return;
  CheckProxyValidity();
  qx::Statistics::IncreaseCount("op_maillist_scroll_refresh");
  ShowLoadingTopTips();
  // Two timers share top_pull_: one starts the download after 1 second, the other frees the flag
  // after 5. If a download ends at 2 seconds, a pull at 3 seconds is still ignored. One that takes
  // longer than 5 keeps top_load_ and goes on holding pulls back.
  shared::PostDelayedTask(shared::QX_MAIN, top_pull_.ToWeakCallback([this] { DownlinkTopMails(); }), kDelayMs);
  shared::PostDelayedTask(shared::QX_MAIN, top_pull_.ToWeakCallback([this] { top_pull_.Cancel(); }), kPauseMs);
}

void MailController::DownlinkTopMails() {
  constexpr int kPriority = 2;
  PreloadAction(true);
  top_load_.Cancel();
  const entity::Mailbox mailbox = GetListKey().mailbox;
  qx::LetLoginBeTried(mailbox.account_id);
  const auto listed = top_load_.ToWeakCallback(
      [this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult&) {
        // top_load_ stays in use here, because done arrives through the same flag.
        if (!error) MergeMails(mails);
        RemoveLoadingTopTips();
      });
  const auto end = [this] {
    top_load_.Cancel();
    // Repeated from listed, for a download that fails before it has listed anything.
    RemoveLoadingTopTips();
    PreloadAction(false);
  };
  const auto done = top_load_.ToWeakCallback([this, mailbox, end](const shared::ErrorPtr& error) {
    LOG(INFO) << "End downlink top mails, " << mailbox;
    // A download without error shows that the login works.
    if (!error) TellVerified(mailbox.account_id);
    const bool refused = error && PromptIfVerifyFailed(GetAccount(), error);
    if (error && !refused && mail::MeaningOf(error) == mail::Meaning::kNoConnection)
      return ProbeNetwork(&top_load_, end, true);
    end();
  });
  LOG(INFO) << "Begin downlink top mails, " << mailbox;
  qx::FlowManager::GetInstance()->Get<SyncScheduler>()->Start(mailbox, kPriority, {.listed = listed, .done = done});
}

// Refreshes the mailbox if it is the one on the page. It runs quietly: no tip is shown, and an
// error leads neither to a prompt nor to a probe.
void MailController::SyncMailbox(const entity::Mailbox& mailbox) {
  const entity::Mailbox& shown = GetListKey().mailbox;
  if (mailbox.Id.empty() || sync_.HasUsed() || !CanRefresh() || mailbox.account_id != shown.account_id ||
      mailbox.Id != shown.Id) {
    return;
  }
  const auto listed = sync_.ToWeakCallback(
      [this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult&) {
        if (!error) MergeMails(mails);
        PreloadAction(false);
      });
  const auto done = sync_.ToWeakCallback([this, mailbox](const shared::ErrorPtr&) {
    LOG(INFO) << "SyncMailbox: End sync mailbox, " << mailbox;
    sync_.Cancel();
  });
  LOG(INFO) << "SyncMailbox: Begin sync mailbox, " << mailbox;
  qx::FlowManager::GetInstance()->Get<SyncScheduler>()->Start(mailbox, 1, {.listed = listed, .done = done});
}

// Takes mails that have just been stored into the shown list. Without conversations the caller has
// not looked up the related mails, and MergeConversations does so first.
void MailController::OnNewMails(int64_t account, const entity::MailMetas& mails,
                                const entity::MailMetas* conversations) {
  const MailListKey key = GetListKey();
  // Noted before any return, whatever list is shown, because a listing under way may be watching.
  departures_.NoteArrivals(mails);
  if (mails.empty() || key.mode == MailListKey::kSearch || key.mailbox.account_id != account) return;
  const bool starred_view = key.mailbox.Type == entity::kStarred;
  // Stays empty outside conversation mode. Within it, sent mails are taken too, since they can
  // belong to a conversation of this mailbox.
  const std::string sent = IsConversationMode() ? cache::GetMailboxByType(account, entity::kSent).Id : "";
  const std::set<std::string> hidden = qx::MailboxUtil::GetStarExcludedMailboxIds(account);
  // What lies below the pages that are shown comes with its own; a first synchronisation brings thousands of them.
  constexpr int kFirstPage = 50;
  // With 50 rows and more to come, mails older than the oldest time are left to their page. With
  // 49 rows the limit is 0 and no mail is too old.
  const bool is_long = more_available_ && model_->GetCount() >= kFirstPage && GetOldestTime() != INT64_MAX;
  const int64_t oldest = is_long ? GetOldestTime() : 0;
  entity::MailMetas taken, others;
  bool has_older = false;
  const auto is_taken = [&](const entity::MailMetaPtr& mail) {
    if (mail->ReceivedDate < oldest) {
      // Such a mail gets no row yet, but its place is missing from the count, so a recount is due.
      // Mails of other mailboxes have no place here.
      has_older |= mail->Mailbox == key.mailbox.Id;
      return false;
    }
    // The starred list spans mailboxes, so it goes by the star and leaves out the excluded
    // mailboxes.
    if (starred_view) return mail->Starred && !hidden.contains(mail->Mailbox) && key.Passes(*mail);
    if (mail->Mailbox == key.mailbox.Id) return key.Passes(*mail);
    return !sent.empty() && mail->Mailbox == sent && key.filter == MailListKey::kAll;
  };
  std::ranges::partition_copy(mails, std::back_inserter(taken), std::back_inserter(others), is_taken);
  if (has_older) RecountSoon();
  if (taken.empty()) return;
  if (starred_view || !IsConversationMode()) return MergeMails(taken);
  if (!conversations) return MergeConversations(taken);
  PublishTopics(*conversations);
  // Mails that were not taken still go into the grouping, where they can link taken ones to a
  // conversation.
  others.insert(others.end(), conversations->begin(), conversations->end());
  MergeMails(model_->SelectRelevant(qx::ListSessionService::GroupNewMails(key.mailbox, taken, others)));
}

void MailController::MergeConversations(const entity::MailMetas& mails) {
  const MailListKey key = GetListKey();
  qx::ListSessionService::GroupNewMails(
      key.mailbox, mails,
      weak_.Bind([this, key, mails, watched = departures_.Watch()](const entity::MailMetas& grouped) {
        // weak_ is not cancelled when the list changes, unlike the flags in ResetLoadState, so the
        // key has to be compared.
        if (key != GetListKey()) return;
        const std::set<entity::MailMetaPtr> told(mails.begin(), mails.end());
        entity::MailMetas members = grouped;
        // Compared by pointer: mails that the caller passed in are not published again, just the
        // members that the grouping added.
        std::erase_if(members, [&](const entity::MailMetaPtr& mail) { return told.contains(mail); });
        PublishTopics(members);
        MergeMails(model_->SelectRelevant(grouped));
      }));
}

}  // namespace ui
