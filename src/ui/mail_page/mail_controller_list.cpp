/*
 * Switches the mail page from one list to another and fills its first page. ShowList cancels what
 * still runs for the last list and blocks the view; the store's answer unblocks it, and a plain
 * mailbox may then be asked for its new mails, which are merged into the same rows. An
 * asynchronous step holds a WeakCallbackFlag while it runs, and cancelling the flag drops its
 * answer and frees it for the next use. Results go through MergeMails, which ignores mails while
 * the view is blocked, so unblocking has to come before merging.
 */
#include <algorithm>

#include "engine/conversations/list_session_service.h"
#include "engine/downlink/downlink_service.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "engine/uplink/changes_in_parts.h"
#include "entity/account_traits.h"
#include "model/lookup/listable_mailbox.h"
#include "platform/base/log.h"
#include "ui/base/sys_setting.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_list.h"
#include "ui/network/proxy_check.h"

namespace ui {
namespace {

constexpr int kShortList = 24;  // rows: more are fetched at once

}  // namespace

// Returns false when this list is already on the page. A search is let through even with an equal
// key, so the same search can be run again.
bool MailController::ShowList(const MailListKey& key) {
  if (key.mode != MailListKey::kSearch && key == model_->key()) return false;
  FinishCollecting();
  if (!IsCorrespondence()) MailOperationScheduler::GetInstance()->Flush();  // while it still belongs to the list
  model_->SetKey(key);
  awaited_ = {};
  ResetLoadState();
  if (key.mode == MailListKey::kSearch) {
    model_->Clear();
    // ClearView also lifts the block that ResetLoadState has just set, so that MergeMails will
    // accept the results.
    ClearView();
    ShowLoadingNewTips();
    return true;
  }
  if (key.filter != MailListKey::kAtMe) {
    LoadLocalNewMails();
    return true;
  }
  // Only of the mails that are here.
  model_->ApplyFilterToAll();
  if (model_->GetCount() == 0) {
    view_->ClearSelectionAndReset();
  } else {
    view_->ClearSelection();
    view_->Refresh();
  }
  // No load runs on this path whose answer could lift the block.
  SetBlocked(false);
  UpdateListTips();
  PreloadAction(false);
  // After ResetLoadState, which sets it to true. With false, CanLoadMore turns paging away.
  more_available_ = false;
  return true;
}

void MailController::ClearList() {
  ResetLoadState();
  model_->Clear();
  model_->SetKey({});
  ClearView();
}

void MailController::ClearView() {
  view_->ClearSelectionAndReset();
  ClearRecords();
  SetBlocked(false);
}

void MailController::ClearRecords() {
  MailOperationScheduler::GetInstance()->LookUpAll();
  qx::ChangesInParts::GetInstance()->LookUpAll();
  model_->found()->Clear();
  if (!IsCorrespondence()) MailListCacheUtil::ClearAll();
}

// First what still runs: an answer for the last list must never reach the next one.
void MailController::ResetLoadState() {
  for (WeakCallbackFlag* const step :
       {&new_load_, &more_load_, &top_pull_, &top_load_, &progress_, &sync_, &counting_, &place_load_, &range_load_}) {
    step->Cancel();
  }
  recount_.Stop();
  when_range_listed_ = nullptr;
  // Taken as true until a page proves otherwise.
  more_available_ = true;
  older_time_ = older_position_ = 0;
  rest_selected_ = 0;
  whole_.reset();
  found_mails_.Clear();
  ForgetRowStates();
  // Stays until the first page has come or ClearView runs. Until then MergeMails drops what it is
  // given.
  SetBlocked(true);
}

void MailController::ForgetRowStates() {
  RemoveAllTips();
  PreloadAction(true);
  menu_facts_.Cancel();
  failed_ids_.clear();
  hidden_mails_.Clear();
  lack_summary_.clear();
  lack_content_.clear();
  preload_aborted_ = false;
}

void MailController::SetBlocked(bool blocked) {
  // exchange stores the new state and returns the old one, so the view is touched on a change and
  // not on each call.
  if (std::exchange(blocked_, blocked) == blocked) return;
  view_->SetMouseEnabled(!blocked);
  view_->SetKeyboardEnabled(!blocked);
}

// The setting alone is not enough: the sent or starred mailbox lists single mails even when it is
// on.
bool MailController::IsConversationMode() const {
  const entity::MailboxType type = GetListKey().mailbox.Type;
  return GetListKey().mode == MailListKey::kMailbox && GetSysSettingConfig().ApplySession &&
         (type == entity::kInbox || type == entity::kUserFolder);
}

// For kAtMe the store is asked for all mails, because ShowList applies that filter to the rows in
// the model.
int MailController::GetStoreFilter() const {
  return GetListKey().filter == MailListKey::kAtMe ? qx::kAllMails : int{GetListKey().filter};
}

// Lists stored mails received before the given time, or the newest ones for 0. The result is that
// of RunBehind: LoadLocalNewMails clears the old rows at once when it is false.
bool MailController::ListStoredMails(int64_t before, int count, WeakCallbackFlag* step, qx::ListMailCallback callback) {
  step->Cancel();
  // The watch lives as long as the callback, from the request until the answer is merged.
  // MergeMails calls departures_.Drop within that time, to leave out mails that went away after
  // the store was read.
  callback = [callback = std::move(callback), watched = departures_.Watch()](
                 const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult& result) {
    callback(error, mails, result);
  };
  auto list = [mailbox = GetListKey().mailbox, before, count, filter = GetStoreFilter(), talks = IsConversationMode(),
               listed = step->ToWeakCallback(std::move(callback))] {
    talks ? qx::ListSessionService::ListSessions(mailbox, before, count, filter, listed)
          : qx::ListLocalMails(mailbox, before, count, filter, listed);
  };
  // Else it would bring mails that are leaving.
  return qx::ChangesInParts::GetInstance()->RunBehind(std::move(list), GetListKey().mailbox);
}

// The rows of the last list stay for the moment that it takes; when it takes longer they go.
void MailController::LoadLocalNewMails() {
  model_->UpdateOldestTime(-1);
  const bool is_soon = ListStoredMails(
      0, GetPageSize(), &new_load_,
      [this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult& result) {
        // Before the handler, which may start the next page, and that page begins at the model's
        // oldest time.
        if (!error) model_->UpdateOldestTime(result.oldest_received);
        OnLoadLocalNewMails(error, mails);
      });
  if (is_soon) return;
  model_->Clear();
  view_->ClearSelectionAndReset();
  ShowLoadingNewTips();
}

void MailController::OnLoadLocalNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  const MailListKey key = GetListKey();
  VLOG(2) << "OnLoadLocalNewMails: Mailbox=" << key.mailbox << ", count=" << mails.size();
  ClearRecords();
  SetBlocked(false);
  view_->ClearSelection();
  model_->Clear();
  if (!error && !mails.empty()) {
    view_->HomeUp();  // first: a mail that is waited for is shown where it is
    MergeMails(mails);
    CheckInline(mails);
    // A full screen of mails suggests that there is more behind it, so the rest of the store is
    // counted to give each row its place. With 23 mails there is no count.
    if (mails.size() >= kShortList) CountRows();
  } else {
    view_->ClearSelectionAndReset();
  }
  const bool of_server = key.mode == MailListKey::kMailbox && key.filter == MailListKey::kAll;
  if (of_server && qx::CanListNewMails(key.mailbox)) return DownlinkNewMails(key);
  new_load_.Cancel();
  UpdateListTips();
  PreloadAction(false);
  // A filtered list is not downloaded above, so a short one goes on to older mails here.
  if (key.filter == MailListKey::kUnread) LoadMoreWhenShort();
}

void MailController::DownlinkNewMails(const MailListKey& key) {
  constexpr int kPriority = 3;
  if (model_->GetCount() == 0) ShowLoadingNewTips();
  new_load_.Cancel();
  qx::SyncDownlinkCallbacks callbacks;
  // listed and done share new_load_. listed must not cancel it, or done would never arrive.
  callbacks.listed = new_load_.ToWeakCallback(
      [this](const shared::ErrorPtr& error, const entity::MailMetas& mails, const qx::ListMailResult& result) {
        // The count is read before OnLoadRemoteNewMails merges the mails; afterwards the list
        // would no longer look empty.
        if (!error) TakeServerPosition(result, model_->GetCount() == 0);
        OnLoadRemoteNewMails(error, mails);
      });
  callbacks.done = new_load_.ToWeakCallback([this, key](const shared::ErrorPtr& error) {
    LOG(INFO) << "End downlink new mails, " << key.mailbox;
    new_load_.Cancel();
    UpdateListTips();
    PreloadAction(false);
    if (!error) return;
    CheckProxyValidity();
    // It may have failed before the listing, which would have ended these.
    progress_.Cancel();
    RemovePopLoadingTips();
    LoadMoreWhenShort();
  });
  // While progress_ is held, CanRefresh says no. The listing frees it, or done does after an
  // error.
  if (entity::TraitsOf(key.mailbox.account_kind).lists_whole_mails) {
    progress_.Cancel();
    callbacks.progress =
        progress_.ToWeakCallback([this](int done, int total) { OnListMailProgressCallback(done, total); });
  }
  LOG(INFO) << "Begin downlink new mails, " << key.mailbox;
  IsConversationMode() ? qx::ListSessionService::DownlinkNewSessions(key.mailbox, kPriority, std::move(callbacks))
                       : qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(
                             key.mailbox, kPriority, std::move(callbacks));
}

// Where the next page of the server begins. from_here: the store had nothing before it.
void MailController::TakeServerPosition(const qx::ListMailResult& result, bool from_here) {
  // For other kinds of account older_position_ stays 0 and older_time_ alone marks the place.
  if (entity::TraitsOf(GetListKey().mailbox.account_kind).ids_count_per_folder) older_position_ = result.cursor;
  if (from_here) model_->UpdateOldestTime(result.oldest_received);
  // A result without a time, such as 0, falls back on the oldest time that the model knows.
  older_time_ = result.oldest_received > 0 ? result.oldest_received : model_->GetOldestTime();
}

void MailController::OnLoadRemoteNewMails(const shared::ErrorPtr& error, const entity::MailMetas& mails) {
  VLOG(2) << "OnLoadRemoteNewMails: Mailbox=" << GetListKey().mailbox << ", count=" << mails.size();
  if (!error) {
    MergeMails(mails);
    SyncStates(mails, true);
  }
  UpdateListTips();
  progress_.Cancel();
  RemovePopLoadingTips();
  LoadMoreWhenShort();
}

void MailController::LoadMoreWhenShort() {
  // An empty list is left alone: 1 to 24 rows load more, 0 or 25 do not.
  if (model_->GetCount() > 0 && model_->GetCount() <= kShortList) LoadingMore(false);
}

void MailController::SyncStates(const entity::MailMetas& mails, bool just_listed) {
  constexpr int kPriority = 2;
  const entity::Mailbox& mailbox = GetListKey().mailbox;
  const entity::AccountTraits& traits = entity::TraitsOf(mailbox.account_kind);
  // Mails that come straight from a listing are asked about again just for kinds with this trait.
  // Mails from the store pass false and get past this line.
  if (just_listed && !traits.tells_states_apart) return;
  if (mails.empty() || !qx::IsListableRemoteMailbox(mailbox)) return;
  qx::SyncMailsStatus(mailbox, mails, kPriority, {});
}

// Adds mails to the rows and keeps the selection and the scroll position. With a page, unlisted
// places within its span that did not turn out to be mails are dropped, which is why an empty page
// still has to be merged.
void MailController::MergeMails(const entity::MailMetas& mails, bool filtered, const UnlistedRows::Span* page) {
  if (blocked_ || (mails.empty() && !page)) return;
  entity::MailMetas shown = MailOperationScheduler::GetInstance()->FilterPendingMails(mails);
  departures_.Drop(GetListKey().mailbox, &shown);
  // After the two filters, so a mail that is pending or leaving stays hidden.
  for (const entity::MailMetaPtr& mail : shown) hidden_mails_.Remove(mail->key());
  MailListCacheUtil::AddMails(shown);
  const bool was_empty = model_->GetCount() == 0;
  const uint64_t replacements = model_->replacements();
  // Anchor and position are taken before AddMails, since the rows move under them afterwards.
  const MailList::Anchor anchor = view_->GetScrollAnchor();
  const bool at_top = view_->GetScrollPos().height == 0, at_end = view_->IsSentToEnd();
  const bool has_new = model_->AddMails(shown, filtered), has_others = page && model_->DropUnlisted(*page);
  if (has_new || has_others) {
    // The model counts the rows that it has exchanged. If the number moved during this merge, the
    // selection may point at rows that are gone.
    if (replacements != model_->replacements()) RestoreSelection(view_->GetSelectedRows());
    view_->Refresh();
    if (at_end) {
      view_->GoToEnd();
    } else if (!at_top) {
      // At the very top nothing is restored, so new mails come into sight there.
      view_->RestoreScrollAnchor(anchor);
    }
    UpdateListTips();
    if (GetListKey().mailbox.Type == entity::kOutbox) QueryFailMails(shown);
    MarkToPreload(shown);
    SelectAwaited();
  }
  if (was_empty && model_->GetCount() > 0) view_->FireSelection(MailList::kBothTold);
}

void MailController::ReloadForConversationMode() {
  const entity::MailboxType type = GetListKey().mailbox.Type;
  // Other mailbox types have no conversation mode, so a change of the setting does not alter their
  // rows.
  if (type == entity::kInbox || type == entity::kUserFolder) ReloadList();
}

void MailController::ReloadList() {
  // A copy, because the model's key is overwritten before the list is shown again.
  const MailListKey key = GetListKey();
  if (key.mode == MailListKey::kSearch) return;
  model_->SetKey({.mode = MailListKey::kSearch});  // so that it is another list
  ShowList(key);
}

}  // namespace ui
