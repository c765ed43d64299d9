#include "ui/mail_page/mail_controller.h"

#include <algorithm>

#include "model/cache/cache_manager.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/lookup/mailbox_util.h"
#include "platform/base/free_elsewhere.h"
#include "shared/thread_manager.h"
#include "ui/mail_commands/mail_list_cache_util.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

constexpr size_t kMany = 1000;  // mails at a time

}  // namespace

MailController::MailController(MailList* list, std::shared_ptr<MailModel> model)
    : Controller(list, std::move(model)), found_mails_(model_, &departures_, MakeFoundList()) {}

MailController::~MailController() {
  MailOperationScheduler::GetInstance()->RemoveObserver(this);
}

bool MailController::IsCorrespondence() const {
  return model_->found() == cache::GetSearchMailCache2();
}

void MailController::SetTipsContainers(Box* tips, Box* new_tips) {
  tips_ = tips;
  new_tips_ = new_tips;
}

void MailController::OnModelChanged(const cache::MailId&, int index) {
  view_->RefreshRow(model_->GetPlaceOf(index));
}

void MailController::BindCallbacks() {
  account_events_.OnAccountVerified = [this](const entity::AccountMeta& account) {
    entity::AccountKey key;
    if (CanPreload(&key) && key.id == account.id) PreloadAction(false);
  };
  mail_events_.OnTopicIdChanged = [this](const entity::MailMetaPtr& mail) {
    NoteChanges({mail->key()});
    if (!model_->UpdateConversationOf(mail)) return;
    RestoreSelection(view_->GetSelectedRows());
    view_->Refresh();
  };
  mail_events_.OnMailsDeleted = [this](const std::vector<cache::MailId>& mails) {
    NoteChanges(mails);
    departures_.Note(mails, {});
    DropFound({mails.begin(), mails.end()});
  };
  mail_events_.OnMailsMoved = [this](const entity::MailMetas& mails) { OnMailsLeft(mails, hidden_by_); };
  MailOperationScheduler::GetInstance()->AddObserver(
      this, {.pending = [this](MailOperation& operation) { HideMails(&operation); },
             .undone = [this](MailOperation& operation) { TakeBack(&operation); },
             .committed =
                 [this](MailOperation&) {
                   const bool was_whole = hidden_rows_ != nullptr;
                   DropFound(std::exchange(found_leaving_, {}));
                   hidden_by_ = nullptr;
                   hidden_selection_.clear();
                   all_hidden_ = false;
                   ForgetHiddenRows();
                   if (!was_whole) return;
                   LoadingMore(false);  // what was none of it
                   RecountSoon();
                 }});
}

void MailController::HideMails(MailOperation* operation) {
  hidden_by_ = operation;
  found_leaving_.clear();
  if (hidden_rows_) return;
  entity::MailMetas own;
  const bool is_larger = operation->GetCount() > std::max(kMany, model_->GetMailCount());
  if (is_larger) {
    own = model_->GetAllMetas();
    std::erase_if(own, [&](const entity::MailMetaPtr& mail) { return !operation->Holds(mail->key()); });
  }
  const entity::MailMetas& mails = is_larger ? own : operation->mails();
  std::vector<cache::MailId> ids;
  ids.reserve(mails.size());
  for (const entity::MailMetaPtr& mail : mails) ids.push_back(mail->key());
  if (blocked_) return view_->RemoveFromList(ids);  // these are still the rows of the last list, and won't come back
  const auto is_selected = [this](const entity::MailMetaPtr& mail) {
    const MailInfoPtr row = model_->FindRow(mail->key());
    return row && view_->IsSelected(*row);
  };
  all_hidden_ = !is_larger && mails.size() > kMany && std::ranges::all_of(mails, is_selected);
  hidden_selection_ = std::ranges::any_of(mails, is_selected) ? view_->GetSelectedRows() : MailInfos();
  if (all_hidden_ && mails.size() == model_->GetMailCount() && model_->unlisted().empty()) return HideAllRows();
  if (!all_hidden_) {
    std::ranges::copy_if(ids, std::inserter(hidden_, hidden_.end()),
                         [this](const cache::MailId& mail) { return model_->Contains(mail); });
  }
  view_->RemoveFromList(ids);
}

bool MailController::IsAllSelected() const {
  const size_t selected = view_->GetSelectedRows().size();
  return !blocked_ && GetListKey().mode == MailListKey::kMailbox && GetListKey().mailbox.Type != entity::kStarred &&
         selected == model_->GetRows().size() &&
         ((selected > kMany && model_->unlisted().empty()) || GetWholeSelection());
}

bool MailController::DeleteAllRows() {
  const entity::Mailbox mailbox = GetListKey().mailbox;
  if (!IsAllSelected()) return false;
  if (!MailMenuHandler::IsDeletedForEver(mailbox)) {
    const std::string trash = cache::GetMailboxByType(mailbox.account_id, entity::kDeletedItems).Id;
    return !trash.empty() && MoveAllRows(trash, true);
  }
  const std::shared_ptr<const WholeList> whole = GetWholeSelection();
  if (whole) ChangeAllRows(entity::kDeleteMail, "", [whole] { return whole->GetMailIds(RowPart::kHere); });
  return whole != nullptr;
}

bool MailController::MoveAllRows(const std::string& target) {
  return IsAllSelected() && target != GetListKey().mailbox.Id && MoveAllRows(target, false);
}

bool MailController::MoveAllRows(const std::string& target, bool is_delete) {
  MailOperationScheduler::GetInstance()->Flush();  // what it has hidden here is another list
  if (!IsAllSelected()) return false;              // a mail has come of it
  const entity::Mailbox mailbox = GetListKey().mailbox;
  MailMenuHandler::ChosenList list{.mailbox = mailbox, .whole = GetWholeSelection()};
  hidden_whole_ = std::exchange(whole_, nullptr);
  rest_selected_ = 0;
  HideAllRows();
  list.rows = hidden_rows_;
  MailMenuHandler::MoveList(MailMenuHandler::kMailListMenu, std::move(list), target, is_delete);
  return true;
}

// At once, and without a way back.
void MailController::ChangeAllRows(entity::SyncType type, const std::string& target,
                                   qx::LongChange::SelectCallback select) {
  MailOperationScheduler::GetInstance()->Flush();
  const entity::Mailbox& mailbox = GetListKey().mailbox;
  qx::LongChange(mailbox.account_id, type, target, std::move(select), {mailbox.Id}).Run();
  ResetLoadState();
  model_->Clear();
  ClearView();
  LoadingMore(false);  // what was none of it
}

void MailController::HideAllRows() {
  hidden_selection_.clear();
  all_hidden_ = false;
  more_load_.Cancel();
  found_mails_.PutPageBack();
  counting_.Cancel();  // it would bring their places back
  hidden_rows_selection_ = view_->TakeSelection();
  hidden_rows_ = model_->TakeRows();
  hidden_unlisted_ = model_->SetUnlisted({});
  left_since_ = departures_.Watch();
  view_->OnAllRemoved();
}

void MailController::NoteChanges(const std::vector<cache::MailId>& mails) {
  if (!hidden_rows_) return;
  std::ranges::copy_if(mails, std::back_inserter(changed_since_),
                       [this](const cache::MailId& mail) { return hidden_rows_->Contains(mail); });
}

// What has come or changed since is listed as it is now.
void MailController::PutRowsBack() {
  const std::shared_ptr<const void> left = std::exchange(left_since_, nullptr);
  const std::shared_ptr<MailModel::Rows> rows = std::exchange(hidden_rows_, nullptr);
  const std::vector<cache::MailId> changed = std::exchange(changed_since_, {});
  entity::MailMetas others = model_->GetAllMetas();
  std::ranges::copy(model_->GetMetas(changed), std::back_inserter(others));
  model_->PutBack(rows.get());
  model_->SetUnlisted(std::exchange(hidden_unlisted_, {}));
  view_->PutBack(std::exchange(hidden_rows_selection_, {}));
  if (!changed.empty()) model_->RemoveMails(changed);
  view_->Refresh();
  GetListKey().mode == MailListKey::kSearch ? AddSearchMails(found_mails_.MakeResults(others))
                                            : MergeMails(others, false);
  UpdateListTips();
  view_->FireSelection(MailList::kBothTold);
  whole_ = std::exchange(hidden_whole_, nullptr);
  if (whole_) GoOnSelecting();
  RecountSoon();
}

void MailController::ForgetHiddenRows() {
  if (hidden_rows_) platform::FreeElsewhere(std::move(hidden_rows_selection_.rows));
  hidden_rows_.reset();
  hidden_whole_.reset();
  hidden_unlisted_ = {};
  hidden_rows_selection_ = {};
  changed_since_.clear();
  left_since_.reset();
}

void MailController::TakeBack(MailOperation* operation) {
  const bool was_pending = operation == hidden_by_;
  if (was_pending) {
    hidden_by_ = nullptr;
    found_leaving_.clear();
    if (hidden_rows_) return PutRowsBack();
    if (operation->GetCount() > kMany && hidden_.empty() && !all_hidden_) return;  // none of them were here
  } else if (GetListKey().mode == MailListKey::kSearch) {
    // It has failed after all. What it had hidden was forgotten when it began.
    for (const qx::SearchMailId& found : found_mails_.GetFoundInList()) {
      const cache::MailId mail{found.account_id, found.mail_id};
      if (operation->Holds(mail)) hidden_.insert(mail);
    }
  }
  const entity::MailMetas& mails = operation->mails();
  if (mails.size() > kMany) model_->Reserve(mails.size());
  TakeBackPart(
      std::make_shared<Return>(Return{.mails = mails,
                                      .all_hidden = was_pending && std::exchange(all_hidden_, false),
                                      .selected = was_pending ? std::exchange(hidden_selection_, {}) : MailInfos(),
                                      .since = view_->GetSelectedRows()}));
}

// Many come back in parts, each in a task of its own, so that the window stays fluid.
void MailController::TakeBackPart(const std::shared_ptr<Return>& back) {
  const size_t end = std::min(back->done + kMany, back->mails.size());
  const entity::MailMetas part(back->mails.begin() + back->done, back->mails.begin() + end);
  back->done = end;
  entity::MailMetas listed;
  std::ranges::copy_if(part, std::back_inserter(listed), [&](const entity::MailMetaPtr& mail) {
    return back->all_hidden || hidden_.contains(mail->key());
  });
  GetListKey().mode == MailListKey::kSearch ? AddSearchMails(found_mails_.MakeResults(listed))
                                            : RestoreMails(part, listed, back->all_hidden);
  for (const entity::MailMetaPtr& mail : part) hidden_.erase(mail->key());
  if (end < back->mails.size()) {
    shared::PostTaskToMain(taking_back_.ToWeakCallback([=, this] { TakeBackPart(back); }));
    return;
  }
  ShowReturned(back->mails);
  const auto is_listed = [this](const MailInfoPtr& row) { return model_->Contains(row->id); };
  if (std::ranges::none_of(back->selected, is_listed)) return;  // they went for good meanwhile
  // Who has chosen another mail while they came back stays with it.
  const MailInfos& now = view_->GetSelectedRows();
  if (end > kMany && !std::ranges::equal(now, back->since, {}, &MailInfo::id, &MailInfo::id)) return;
  RestoreSelection(back->selected);
  view_->UpdateItemStates();
}

// The user sees what he has taken back.
void MailController::ShowReturned(const entity::MailMetas& mails) {
  constexpr size_t kLookedAt = 100;
  int first = -1;
  for (size_t i = 0; i < std::min(mails.size(), kLookedAt); ++i) {
    const int place = model_->GetPlaceOf(model_->IndexOf(mails[i]->key()));
    if (view_->IsItemFullyVisible(place)) return;
    if (place >= 0 && (first < 0 || place < first)) first = place;
  }
  if (first >= 0) view_->EnsureVisible(first, false);
}

// As they are now, and not those that went for good meanwhile. A conversation that had left the list has lost its mails
// of other folders, too.
void MailController::RestoreMails(const entity::MailMetas& mails, const entity::MailMetas& listed,
                                  bool with_their_talks) {
  const auto get_known = [this](const entity::MailMetas& old) {
    std::vector<cache::MailId> ids;
    for (const entity::MailMetaPtr& mail : old) ids.push_back(mail->key());
    return model_->GetMetas(ids);
  };
  const entity::MailMetas known = get_known(mails);
  MergeMails(get_known(listed), false);  // the user may have read them before
  MergeMails(known);
  if (!known.empty() && !with_their_talks && IsConversationMode()) MergeConversations(known);
}

bool MailController::IsBusy(const cache::MailId& mail) const {
  constexpr int64_t kBeingSent = 1;
  return model_->GetListEntry(mail).send_state == kBeingSent || qx::PendingMailSet::GetInstance()->Contains(mail);
}

// A hundred thousand mails may be selected, but few are being uploaded, and those that are sent lie in the outbox.
bool MailController::IsSelectionBusy() const {
  const bool uploaded = std::ranges::any_of(qx::PendingMailSet::GetInstance()->mails(), [this](const auto& mail) {
    const MailInfoPtr row = model_->FindRow(mail);
    return row && view_->IsSelected(*row);
  });
  if (uploaded || (GetListKey().mode == MailListKey::kMailbox && GetListKey().mailbox.Type != entity::kOutbox)) {
    return uploaded;
  }
  return std::ranges::any_of(view_->GetSelectedRows(), [this](const MailInfoPtr& row) { return IsBusy(row->id); });
}

// The rows are other objects than before; the mails are the same.
void MailController::RestoreSelection(const MailInfos& selected) {
  MailInfos rows;
  rows.reserve(selected.size());
  for (const MailInfoPtr& old : selected) rows.push_back(model_->FindRow(old->id));
  const std::vector<cache::MailId> before = view_->GetSelectedMailIds();
  const bool selects_rest = SelectsRest();
  view_->SetSelectedRows(std::move(rows));
  if (selects_rest) GoOnWithRest();
  if (view_->GetSelectedMailIds() != before) view_->FireSelection(MailList::kBothTold);
}

void MailController::SelectWhenListed(const cache::MailId& mail) {
  awaited_ = mail;
  rest_selected_ = 0;  // also when as many rows are selected as before
  range_load_.Cancel();
  when_range_listed_ = nullptr;
  SelectAwaited();
}

void MailController::SelectAwaited() {
  if (awaited_ == cache::MailId() || blocked_) return;  // the rows are still those of the last list
  const MailInfoPtr row = model_->FindRow(awaited_);
  if (!row) return;
  awaited_ = {};
  view_->SetSelectedRows({row});
  view_->EnsureVisible(model_->GetPlaceOf(model_->IndexOf(row->id)), false);
  view_->UpdateItemStates(false);
  view_->FireSelection(MailList::kBothTold);
}

}  // namespace ui
