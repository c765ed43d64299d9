/*
 * Carries what happens to mails and operations into the list and keeps the selection right
 * meanwhile. BindCallbacks connects the events: deleted and moved mails are noted in departures_
 * and then passed to hidden_mails_ and, in a search, to found_mails_. A pending operation hides
 * its mails; its end decides whether they return through MakeHiddenList's callbacks or leave for
 * good. A list that is selected as a whole is moved by giving away its rows rather than by single
 * mails. awaited_ holds a mail that is to be selected as soon as it has a row.
 */
#include "ui/mail_page/mail_controller.h"

#include <algorithm>

#include "engine/uplink/long_change.h"
#include "entity/send_state.h"
#include "model/cache/cache_manager.h"
#include "model/cache/pending_mail_set.h"
#include "model/lookup/mailbox_cache_util.h"
#include "ui/mail_commands/mail_menu_handler.h"
#include "ui/mail_commands/mail_operation.h"
#include "ui/mail_page/mail_list.h"

namespace ui {
namespace {

constexpr size_t kMany = 1000;  // rows

}  // namespace

MailController::MailController(MailList* list, std::shared_ptr<MailModel> model)
    : Controller(list, std::move(model)),
      hidden_mails_(view_, model_, &departures_, MakeHiddenList()),
      found_mails_(model_, &departures_, MakeFoundList()) {}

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

void MailController::BindCallbacks() {
  account_events_.OnAccountVerified = [this](const entity::AccountMeta& account) {
    entity::AccountKey key;
    // Other accounts may be verified at the same time; only the one that would be preloaded
    // matters.
    if (CanPreload(&key) && key.id == account.id) PreloadAction(false);
  };
  version_events_.OnNewVersion = [this](const cache::MailId& before, const entity::MailMetaPtr& mail) {
    FollowNewVersion(before, *mail);
  };
  mail_events_.OnTopicIdChanged = [this](const entity::MailMetaPtr& mail) {
    // Before the model is asked, since the mail may belong to the hidden rows, which have to learn
    // of it for their return.
    hidden_mails_.NoteChanges({mail->key()});
    if (!model_->UpdateConversationOf(mail)) return;
    RestoreSelection(view_->GetSelectedRows());
    view_->Refresh();
  };
  mail_events_.OnMailsDeleted = [this](const std::vector<cache::MailId>& mails) {
    departures_.Note(mails, {});
    OnMailsLeft({mails.begin(), mails.end()});
  };
  mail_events_.OnMailsMoved = [this](const entity::MailMetas& mails) {
    departures_.Note({}, mails);
    // SortOut holds back what the pending operation has moved itself. Those mails go through
    // OnMailsLeft only when it is committed.
    OnMailsLeft(hidden_mails_.SortOut(mails));
  };
  MailOperationScheduler::GetInstance()->AddObserver(
      this, {.pending = [this](MailOperation& operation) { hidden_mails_.Hide(&operation, !blocked_); },
             .undone = [this](MailOperation& operation) { TakeBack(&operation); },
             .committed =
                 [this](MailOperation&) {
                   // Read before Finish, which forgets the hidden rows.
                   const bool was_whole = hidden_mails_.HasAllRows();
                   OnMailsLeft(hidden_mails_.Finish());
                   if (!was_whole) return;
                   LoadingMore(false);  // what was none of it
                   RecountSoon();
                 },
             .deleted =
                 [this](MailOperation& operation) {
                   std::vector<cache::MailId> mails(operation.mails().size());
                   std::ranges::transform(operation.mails(), mails.begin(), &entity::MailMeta::key);
                   view_->RemoveFromList(mails);
                 }});
}

// For good. The list drops their rows itself.
void MailController::OnMailsLeft(const std::set<cache::MailId>& mails) {
  hidden_mails_.NoteChanges(mails);
  if (GetListKey().mode != MailListKey::kSearch) return;
  // They need no hiding any longer, and an id left in here would stay until another list comes.
  for (const cache::MailId& mail : mails) hidden_mails_.Remove(mail);
  found_mails_.Drop(mails);
}

bool MailController::IsAllSelected() const {
  const size_t selected = view_->GetSelectedRows().size();
  // More than 1,000 selected rows with nothing unlisted count as all, and so does a whole
  // selection of any size. 800 of 800 rows without the latter give false.
  return !blocked_ && GetListKey().mode == MailListKey::kMailbox && GetListKey().mailbox.Type != entity::kStarred &&
         selected == model_->GetRows().size() &&
         ((selected > kMany && model_->unlisted().empty()) || GetWholeSelection());
}

bool MailController::DeleteAllRows() {
  const entity::Mailbox mailbox = GetListKey().mailbox;
  if (!IsAllSelected()) return false;
  if (!MailMenuHandler::IsDeletedForEver(mailbox)) {
    // An account without such a mailbox yields an empty id; then false is returned and nothing has
    // been touched.
    const std::string trash = cache::GetMailboxByType(mailbox.account_id, entity::kDeletedItems).Id;
    return !trash.empty() && MoveAllRows(trash, true);
  }
  const std::shared_ptr<const WholeList> whole = GetWholeSelection();
  if (!whole) return false;
  // The question is answered later, so the callback keeps `whole` alive itself and is bound weakly
  // to the controller.
  MailMenuHandler::AskForEver(view_->GetWindow()->GetHandle(), whole->CountHere(),
                              weak_.Bind([this, whole] { DeleteForEver(whole); }));
  return true;
}

bool MailController::MoveAllRows(const std::string& target) {
  // Moving a list into its own mailbox is refused here, before anything is hidden.
  return IsAllSelected() && target != GetListKey().mailbox.Id && MoveAllRows(target, false);
}

bool MailController::MoveAllRows(const std::string& target, bool is_delete) {
  MailOperationScheduler::GetInstance()->Flush();  // what it has hidden here is another list
  if (!IsAllSelected()) return false;              // a mail has come of it
  const entity::Mailbox mailbox = GetListKey().mailbox;
  MailMenuHandler::ChosenList list{.mailbox = mailbox, .whole = GetWholeSelection()};
  rest_selected_ = 0;
  // whole_ travels with the hidden rows: after an undo go_on receives it again and continues the
  // selection. The mailbox and the whole selection were put into `list` before, while both still
  // described what shows.
  list.rows = hidden_mails_.HideAllRows(std::exchange(whole_, nullptr));
  MailMenuHandler::MoveList(MailMenuHandler::kMailListMenu, std::move(list), target, is_delete);
  return true;
}

// At once, and without a way back.
void MailController::DeleteForEver(const std::shared_ptr<const WholeList>& whole) {
  const entity::Mailbox& mailbox = whole->mailbox();
  if (!MailOperationScheduler::GetInstance()->MayBegin(mailbox.account_id)) return;
  // Holds `whole` by value, as the change may ask for the ids after this method has returned.
  const auto select = [whole] { return whole->GetMailIds(RowPart::kHere); };
  qx::LongChange(mailbox.account_id, entity::kDeleteMail, "", select, {mailbox.Id}).Run();
  // The user may have opened another list while he was asked. The mails are deleted all the same,
  // but the list that shows now is not cleared.
  if (GetListKey().mode != MailListKey::kMailbox || GetListKey().mailbox.Id != mailbox.Id) return;
  ResetLoadState();
  model_->Clear();
  ClearView();
  LoadingMore(false);  // what was none of it
}

HiddenMails::List MailController::MakeHiddenList() {
  return {.stop_loading =
              [this] {
                // Loads under way would fill the list that has just been emptied.
                more_load_.Cancel();
                found_mails_.PutPageBack();
                counting_.Cancel();  // it would bring their places back
              },
          .restore =
              [this](const entity::MailMetas& mails, const entity::MailMetas& listed, bool with_their_talks) {
                // A search needs only `listed`, from which MakeResults leaves out what the filter
                // does not accept. A mailbox also merges `mails`, the rest of what the operation
                // held.
                GetListKey().mode == MailListKey::kSearch ? AddSearchMails(found_mails_.MakeResults(listed))
                                                          : RestoreMails(mails, listed, with_their_talks);
              },
          .select = [this](const MailInfos& selected) { RestoreSelection(selected); },
          .go_on =
              [this](const std::shared_ptr<const WholeList>& selected) {
                UpdateListTips();
                view_->FireSelection(MailList::kBothTold);
                // Set after the rows are back and told, since GoOnSelecting adds to a selection
                // that must exist already.
                whole_ = selected;
                if (whole_) GoOnSelecting();
                RecountSoon();
              }};
}

void MailController::TakeBack(MailOperation* operation) {
  if (!hidden_mails_.IsBy(operation) && GetListKey().mode == MailListKey::kSearch) {
    // It has failed after all. What it had hidden was forgotten when it began.
    for (const qx::SearchMailId& found : found_mails_.GetFoundInList()) {
      const cache::MailId mail{found.account_id, found.mail_id};
      // hidden_mails_ lists again only what it knows as hidden, so the found mails of this
      // operation are entered anew before TakeBack.
      if (operation->Holds(mail)) hidden_mails_.Add(mail);
    }
  }
  hidden_mails_.TakeBack(operation);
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
  // Skipped when all mails of the conversations are among those merged above, which spares the
  // lookup for a large return.
  if (!known.empty() && !with_their_talks && IsConversationMode()) MergeConversations(known);
}

bool MailController::IsBusy(const cache::MailId& mail) const {
  return model_->GetListEntry(mail).send_state == entity::kBeingSent ||
         qx::PendingMailSet::GetInstance()->Contains(mail);
}

// A hundred thousand mails may be selected, but few are being uploaded, and those that are sent lie in the outbox.
bool MailController::IsSelectionBusy() const {
  const bool uploaded = std::ranges::any_of(qx::PendingMailSet::GetInstance()->mails(), [this](const auto& mail) {
    const MailInfoPtr row = model_->FindRow(mail);
    return row && view_->IsSelected(*row);
  });
  // In a mailbox other than the outbox the uploads alone decide. The outbox and the other kinds of
  // list go on to ask each selected row, unless an upload has already answered.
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
  // Asked before the rows are replaced, because the answer is about the selection as it was.
  const bool selects_rest = SelectsRest();
  view_->SetSelectedRows(std::move(rows));
  if (selects_rest) GoOnWithRest();
  // Ids are compared, not rows: the same mails in new row objects are no change that anyone has to
  // hear of.
  if (view_->GetSelectedMailIds() != before) view_->FireSelection(MailList::kBothTold);
}

void MailController::SelectWhenListed(const cache::MailId& mail) {
  awaited_ = mail;
  rest_selected_ = 0;  // also when as many rows are selected as before
  range_load_.Cancel();
  when_range_listed_ = nullptr;
  // The row may be there already; otherwise awaited_ stays set for a later call.
  SelectAwaited();
}

// In its place the list would choose a neighbour as soon as it goes, and what the user does next would be done to that.
void MailController::FollowNewVersion(const cache::MailId& before, const entity::MailMeta& mail) {
  const MailListKey& key = GetListKey();
  const MailInfos& selected = view_->GetSelectedRows();
  // A search or the starred list is not tied to one mailbox, so the new version may appear there
  // wherever it lies. An ordinary mailbox gets it back only if the mail is still in it and passes
  // the filter.
  const bool comes_back = key.mode == MailListKey::kSearch || key.mailbox.Type == entity::kStarred ||
                          (mail.Mailbox == key.mailbox.Id && key.Passes(mail));
  // Only a single selected mail is followed; with several, or a collection, the selection is left
  // to the list.
  if (selected.size() != 1 || selected.front()->IsCollection() || selected.front()->id != before || !comes_back) return;
  view_->SetSelectedRows({});
  awaited_ = mail.key();
}

void MailController::SelectAwaited() {
  if (awaited_ == cache::MailId() || blocked_) return;  // the rows are still those of the last list
  const MailInfoPtr row = model_->FindRow(awaited_);
  // Not listed yet, so awaited_ is kept.
  if (!row) return;
  // Reset before the selection is told, so that a listener who leads back here does not select it
  // a second time.
  awaited_ = {};
  view_->SetSelectedRows({row});
  view_->EnsureVisible(model_->GetPlaceOf(model_->IndexOf(row->id)), false);
  view_->UpdateItemStates(false);
  view_->FireSelection(MailList::kBothTold);
}

}  // namespace ui
