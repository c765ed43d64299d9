/*
 * Changes the selection by pointer, keys and code, and repairs it when rows are replaced or
 * removed. A row is selected when it carries the current mark, while selected_ keeps the same rows
 * in the order of their selection; its first row is the start of a range and its last is where
 * arrow keys go on. Changes go through Select or SetSelectedRows, then the visible items are
 * redrawn, and FireSelection comes last. The menu and the drag select a row without reading it,
 * and keep the former selection until that is settled.
 */
#include <algorithm>

#include "engine/usage/statistics.h"
#include "platform/window/screen.h"
#include "ui/framework/window.h"
#include "ui/mail_page/mail_controller.h"
#include "ui/mail_page/mail_item.h"
#include "ui/mail_page/mail_list.h"
#include "ui/menu/menu_ex.h"

namespace ui {

// The set.

void MailList::Select(const MailInfoPtr& row) {
  // The exchange both marks the row and tells whether it had the mark already, so a row gets in
  // once. Null is passed over, which lets callers hand in the result of a lookup.
  if (row && std::exchange(row->selection, selection_) != selection_) selected_.push_back(row);
}

void MailList::Deselect(const MailInfoPtr& row) {
  // The row has to be taken out before its mark goes, as IsSelected reads the mark. Marks in use
  // start at 1, so 0 belongs to no selection.
  if (IsSelected(*row)) std::erase(selected_, row);
  row->selection = 0;
}

void MailList::SetSelectedRows(MailInfos rows) {
  // A new mark unselects the old rows without visiting them: when it goes from 5 to 6, whatever
  // carries 5 is out. Nulls and repeated rows are then dropped while the rest are marked, so A, B,
  // A becomes A, B. It also resets keys_from_, so whoever needs that sets it afterwards.
  selection_ = ++last_mark_;
  keys_from_.reset();
  std::erase_if(
      rows, [this](const MailInfoPtr& row) { return !row || std::exchange(row->selection, selection_) == selection_; });
  selected_ = std::move(rows);
}

MailList::Selection MailList::TakeSelection() {
  // The rows keep their mark, and the list goes on with a fresh one that no row carries. Marks are
  // not used twice, so PutBack need only restore the number.
  return {std::exchange(selected_, {}), std::exchange(selection_, ++last_mark_)};
}

void MailList::PutBack(Selection selection) {
  selected_ = std::move(selection.rows);
  selection_ = selection.mark;
  // The rows put back are the model's present ones. Without this the next Refresh would take them
  // for replaced and look each of them up.
  seen_replacements_ = controller_->GetModel()->replacements();
}

std::vector<cache::MailId> MailList::GetSelectedMailIds(RowPart part) const {
  std::vector<cache::MailId> ids;
  ids.reserve(selected_.size());
  for (const MailInfoPtr& row : selected_) row->AppendMailIds(&ids, part);
  return ids;
}

entity::MailMetas MailList::GetSelectedMetas(RowPart part) const {
  return controller_->GetModel()->GetMetas(GetSelectedMailIds(part));
}

void MailList::ClearSelection() {
  next_place_.reset();  // another list may follow
  sent_to_end_ = false;
  if (selected_.empty()) return;
  SetSelectedRows({});
  UpdateItemStates();
  FireSelection(kBothTold);
}

void MailList::ClearSelectionAndReset() {
  next_place_.reset();
  sent_to_end_ = false;
  // Emptied before Refresh, which then has no old rows to look up.
  SetSelectedRows({});
  Reset();
  Refresh();
  FireSelection(kBothTold);
}

void MailList::FireSelection(Told told) {
  // The first callback leaves the state of reading alone. The second ends it: the flag and the
  // kept rows are cleared before the call, so a selection made inside it begins from a settled
  // state.
  if (told != kSelectionReplaced && on_changed_) on_changed_();
  if (told == kSelectionChanged) return;
  is_read_later_ = false;
  still_read_.clear();
  if (on_replaced_) on_replaced_();
}

void MailList::UpdateItemStates(bool) {
  for (MailItem* item : GetItems()) {
    if (item->GetRow()) item->SetSelected(IsSelected(*item->GetRow()), IsFocused());
  }
}

// The rows are others: the selected mails are in them.
void MailList::Refresh() {
  const uint64_t replacements = controller_ ? controller_->GetModel()->replacements() : 0;
  // Only when the model has replaced its rows are the selected objects stale. Each is sought by
  // id, then by its children in turn, so a conversation whose own id is gone is followed to one of
  // its mails. Two old rows that are now in one conversation give one selected row. Nobody is told
  // here; that is left to the caller.
  if (std::exchange(seen_replacements_, replacements) != replacements) {
    const MailModel& model = *controller_->GetModel();
    const MailInfos old = std::exchange(selected_, {});
    selection_ = ++last_mark_;
    for (const MailInfoPtr& row : old) {
      if (model.GetCount() == 0) break;
      MailInfoPtr now = model.FindRow(row->id);
      for (size_t i = 0; !now && row->children && i < row->children->size(); ++i) {
        now = model.FindRow((*row->children)[i].id);
      }
      Select(now);
    }
  }
  // After the selection is right, because filling the items asks IsSelected.
  VListBox2::Refresh();
  LoadPortraits();
}

// The pointer.

void MailList::SelectOnly(const MailInfoPtr& row) {
  // Compared before the selection is replaced. Another click on the only selected row tells
  // nobody, so its mail is not opened anew.
  const bool same = selected_.size() == 1 && selected_.front()->id == row->id;
  SetSelectedRows({row});
  UpdateItemStates();
  if (!same) FireSelection(kBothTold);
}

void MailList::SelectRange(const MailInfoPtr& to) {
  const MailModel& model = *controller_->GetModel();
  // Needs a selection that is not empty. The first row stays first, so the next range starts from
  // it again, and the target ends up last, where the arrow keys go on. From index 5 to 2 the step
  // is -1 and the rows 4, 3 and 2 follow.
  const MailInfoPtr anchor = selected_.front();
  const int from = model.IndexOf(anchor->id), end = model.IndexOf(to->id), step = from <= end ? 1 : -1;
  SetSelectedRows({anchor});
  for (int i = from; i != end; i += step) Select(model.GetRow(i + step));
}

void MailList::SelectRangeTo(const cache::MailId& mail) {
  const MailInfoPtr row = controller_->GetModel()->FindRow(mail);
  if (!row || selected_.empty()) return;
  SelectRange(row);
  UpdateItemStates();
  FireSelection(kBothTold);
}

void MailList::SelectToReadLater(const MailInfoPtr& row) {
  controller_->SelectWhenListed({});
  next_place_.reset();
  // The former selection is kept only the first time. If a second row is chosen this way before
  // the first is settled, the rows that are really being read are not overwritten.
  if (!std::exchange(is_read_later_, true)) still_read_ = std::move(selected_);
  SetSelectedRows({row});
  UpdateItemStates();
  FireSelection(kSelectionChanged);
}

// The menu is for the row under the pointer. Its mail is read only when the menu has closed: it may be about to go.
void MailList::OnMenu(const MailInfoPtr& row) {
  if (!IsSelected(*row)) SelectToReadLater(row);
  controller_->ShowListMenu();
  // The row was selected before, so nothing waits to be read.
  if (!is_read_later_) return;
  const auto is_unread = [this] {
    return std::ranges::any_of(GetSelectedMetas(), [](const entity::MailMetaPtr& mail) { return mail->Unread; });
  };
  // Whether there were unread mails is worked out now, and again at closing. If some were unread
  // before, or none is now, the mail is read. If all were read and one is unread now, the menu has
  // marked it so, and the selection is given up.
  MenuEx::RunWhenClosed(ToWeakCallback([this, is_unread, was_unread = is_unread()] {
    if (!is_read_later_) return;
    if (was_unread || !is_unread()) return FireSelection(kSelectionReplaced);
    // He puts it off: to show it would mark it as read again.
    const MailModel& model = *controller_->GetModel();
    // Taken before the selection is cleared, which also resets keys_from_. Set afterwards, it lets
    // the arrow keys go on from this row although none is selected.
    const MailInfoPtr first = model.GetRow(model.GetFirstIndex(selected_));
    ClearSelection();
    if (first) keys_from_ = first->id;
  }));
}

void MailList::OnItemClicked(const MailItem* item) {
  const MailInfoPtr row = item->GetRow();
  if (!row) return;
  controller_->SelectWhenListed({});
  next_place_.reset();
  keys_from_.reset();
  qx::Statistics::IncreaseCount("op_maillist_click");
  const uint32_t held = GetWindow()->GetKeyState();  // with the click, however late it runs
  // Shift goes before Ctrl, and with nothing selected it acts as if it were not held. A click on
  // the start of the range changes nothing.
  if ((held & kHeldShift) && !selected_.empty()) {
    if (selected_.front()->id == row->id) return;
    SelectRange(row);
    controller_->ListBetween(selected_.front()->id, row->id);
  } else if (held & kHeldCtrl) {
    // Ctrl adds a row or takes it out, but the last one stays selected and nobody is told.
    if (!IsSelected(*row)) {
      Select(row);
    } else if (selected_.size() > 1) {
      Deselect(row);
    } else {
      return;
    }
  } else {
    // It may have come there by itself.
    if (IsSelected(*row) && row->type == kMailRow && !row->IsCollection()) controller_->MarkRead({row->id});
    // SelectOnly redraws and tells by itself, so this branch must not reach the common end below.
    // The click is reported even when the selection is the same.
    SelectOnly(row);
    if (on_clicked_) on_clicked_();
    return;
  }
  UpdateItemStates();
  FireSelection(kBothTold);
  if (on_clicked_) on_clicked_();
}

void MailList::OpenSelection() {
  if (selected_.size() != 1) return;
  const MailInfoPtr row = selected_.front();
  controller_->OpenMails({.type = row->type, .key = row->key, .mails = row->GetMailIds()});
}

// Keys.

void MailList::HandleMessage(const EventArgs& args) {
  if (args.type == kEventKeyDown && args.key == platform::kKeyReturn) return OpenSelection();
  if (args.type == kEventKeyDown && args.key == 'A' && args.key_state & kHeldCtrl) return SelectAll();
  if (args.type == kEventContextMenu) return controller_->ShowListMenu();
  if (args.type == kEventKeyUp) return OnArrowKeyUp(args.key);  // of Shift, too: after that no other is told
  // Handling the message may destroy the list, and then no member may be touched. The order
  // matters too: OnScrolledByKey reads the places that are in view after the base class has
  // scrolled.
  const WeakFlag alive = GetWeakFlag();
  VListBox2::HandleMessage(args);
  if (!alive.expired() && args.type == kEventKeyDown) OnScrolledByKey(args.key, args.key_state & kHeldShift);
}

// The arrow keys go on from what the user sees. With Shift the selection reaches there at once.
void MailList::OnScrolledByKey(int key, bool extends) {
  std::vector<int> places = GetVisibleItems();
  if (places.empty()) return;
  sent_to_end_ = key == platform::kKeyEnd;
  if (key == platform::kKeyHome) {
    next_place_ = 0;
  } else if (key == platform::kKeyEnd) {
    next_place_ = GetDataCount() - 1;
  } else if (key == platform::kKeyPageUp || key == platform::kKeyPageDown) {
    if (extends && key == platform::kKeyPageDown) std::ranges::reverse(places);
    // The first place that is fully visible, or the last one for Page Down with Shift, as the
    // places are reversed then. With 10 to 18 in view and both ends cut off, it is 11, or 17 with
    // Shift. A single place is taken even when cut off.
    next_place_ = IsItemFullyVisible(places.front()) || places.size() == 1 ? places.front() : places[1];
  } else {
    return;
  }
  extends_from_.reset();
  // next_place_ is set by now and decides the row; the key itself no longer counts there.
  if (extends && !selected_.empty()) OnArrowKeyDown(key);
}

void MailList::GoToEnd() {
  EndDown();
  // After EndDown, whose scroll event could clear the flag.
  sent_to_end_ = true;
  next_place_ = GetDataCount() - 1;
}

void MailList::SelectAll() {
  const MailModel& model = *controller_->GetModel();
  if (model.GetCount() == 0) return;
  controller_->SelectWhenListed({});
  // The selected rows are in the model and each is there once, so equal counts mean that all are
  // selected.
  const bool are_new = static_cast<int>(selected_.size()) != model.GetCount();
  if (are_new) {
    // Read before SetSelectedRows, which replaces selected_ and resets keys_from_. The keys then
    // go on from the row selected last, or from the first row, and not from the end of the list.
    const cache::MailId from = selected_.empty() ? model.GetKey(0) : selected_.back()->id;
    SetSelectedRows(model.GetRows());
    keys_from_ = from;  // as lists do elsewhere
  }
  controller_->SelectRest();
  RefreshView();  // with those that are not listed yet
  if (are_new) FireSelection(kBothTold);
}

void MailList::SelectAlso(const entity::MailMetas& mails) {
  // Mails without a row are passed over, and two mails of one conversation add it once.
  for (const entity::MailMetaPtr& mail : mails) Select(controller_->GetModel()->FindRow(mail->key()));
  UpdateItemStates();
  FireSelection(kSelectionChanged);
}

void MailList::OnArrowKeyDown(int key) {
  const MailModel& model = *controller_->GetModel();
  const int kept = keys_from_ ? model.IndexOf(*keys_from_) : -1;
  // The start is the row in keys_from_ if the model still has it, else the one selected last. From
  // place 7, Down goes to 8 and Up to 6, unless next_place_ names the place outright.
  const int last = model.GetPlaceOf(kept >= 0 || selected_.empty() ? kept : model.IndexOf(selected_.back()->id));
  const int place = next_place_.value_or(key == platform::kKeyUp ? last - 1 : last + 1);
  EnsureVisible(place, false);
  const MailInfoPtr next = model.GetRowAt(place);
  const bool extends = GetWindow()->GetKeyState() & kHeldShift && !selected_.empty();
  extends_from_.reset();
  // The row is not listed yet, so the range cannot be made. Its start and its target are kept, and
  // DidListInView completes it. A place outside the list leaves nothing pending.
  if (extends && !next && place >= 0 && place < GetDataCount()) {
    extends_from_ = selected_.front()->id;
    next_place_ = place;
  }
  if (!next) return;  // not yet: it is listed now
  if (extends) {
    ExtendTo(next);
  } else {
    next_place_.reset();
    controller_->SelectWhenListed({});
    SetSelectedRows({next});
    UpdateItemStates();
  }
  // Nobody is told yet; OnArrowKeyUp does it once the key is released, however many rows were
  // passed.
  moved_by_keys_ = true;
}

void MailList::ExtendTo(const MailInfoPtr& row) {
  next_place_.reset();
  controller_->SelectWhenListed({});
  SelectRange(row);
  controller_->ListBetween(selected_.front()->id, row->id);
  UpdateItemStates();
}

void MailList::DidListInView() {
  // What the user has chosen or deleted since is not that selection.
  if (!next_place_ || selected_.empty() || selected_.front()->id != extends_from_) return extends_from_.reset();
  const MailInfoPtr row = controller_->GetModel()->GetRowAt(*next_place_);
  if (!row) return;
  extends_from_.reset();
  ExtendTo(row);
  // Told here, because the key may have been released long ago.
  FireSelection(kBothTold);
}

// Who holds a key passes mails by; the one on which he stops is read. Several are only selected.
void MailList::OnArrowKeyUp(int) {
  // The release of keys that moved nothing is dropped. EndMove comes through here too, so a real
  // release after it does not tell a second time.
  if (!std::exchange(moved_by_keys_, false)) return;
  if (selected_.size() == 1 && selected_[0]->type != kPromotionCollection && !selected_[0]->IsCollection()) {
    controller_->MarkRead({selected_[0]->id});
  }
  FireSelection(kBothTold);
}

// After a removal by the user the mail that took the place of the selected ones is selected.

void MailList::OnAllRemoved() {
  Refresh();
  FireSelection(kSelectionReplaced);
  FireSelection(kSelectionChanged);
  controller_->CheckLoadMore();
}

// By another device, a rule, the server: nobody may be there to see the next one, which would become read. What the
// user takes away himself has left the list before.
void MailList::OnTakenByOthers(const std::vector<cache::MailId>& mails) {
  // Set for the length of the removal, so that callbacks run by it can ask IsTakenByOthers.
  taken_by_others_ = true;
  RemoveFromList(mails);
  taken_by_others_ = false;
}

void MailList::RemoveFromList(const std::vector<cache::MailId>& mails) {
  const std::shared_ptr<MailModel> model = controller_->GetModel();
  // The first selected index, the old rows, the anchor and the state of the rest describe the list
  // before the removal, and must be read before RemoveMails. At the very top no anchor is taken,
  // and the list stays there.
  const int first = model->GetFirstIndex(selected_);
  const MailInfos old = selected_;
  Anchor anchor = GetScrollPos().height > 0 ? GetScrollAnchor() : Anchor();
  const bool was_scrolled = !anchor.rows.empty();
  const bool selects_rest = controller_->SelectsRest();
  if (!model->RemoveMails(mails)) return;
  Refresh();
  if (selects_rest) controller_->GoOnWithRest();
  // What went from above must not move the rows in view; a gap between them closes.
  const auto first_left = std::ranges::find_if(
      anchor.rows, [&](const Anchor::Row& seen) { return model->FindRow(seen.row->id) != nullptr; });
  // Of A, B, C and D in view at 0 to 3, suppose A and B go. Both leave the anchor, C gets 0 and D
  // gets 1, so C moves up to the top.
  anchor.rows.erase(anchor.rows.begin(), first_left);
  const int closed = anchor.rows.empty() ? 0 : anchor.rows.front().below;
  for (Anchor::Row& seen : anchor.rows) seen.below -= closed;
  RestoreScrollAnchor(anchor);
  // The mail of the menu or the drag has gone, so the selection from before comes back. Its rows
  // are looked up by id, since they may be other objects now.
  if (!old.empty() && selected_.empty() && !still_read_.empty()) {
    for (const MailInfoPtr& row : still_read_) Select(model->FindRow(row->id));
    UpdateItemStates();
  }
  const bool reads_nothing = taken_by_others_ || (is_read_later_ && still_read_.empty());
  if (!old.empty() && selected_.empty() && model->GetCount() > 0) {
    // The index of the first selected row now belongs to the row that followed it. If the last of
    // ten went, 9 is lowered to 8.
    const int next = std::clamp(first, 0, model->GetCount() - 1), place = model->GetPlaceOf(next);
    // Nothing is selected here, as that would read the mail. The arrow keys start at this place
    // instead.
    if (reads_nothing) {
      next_place_ = place;
    } else {
      Select(model->GetRow(next));
      UpdateItemStates();
      const bool is_in_view = std::ranges::count(GetVisibleItems(), place) > 0;
      // If rows the user saw are still there and the new one is out of view, the position is left
      // to them.
      if (was_scrolled && (is_in_view || anchor.rows.empty())) EnsureVisible(place, false);
    }
  }
  // Compares the row objects in order, so a selection that came back from still_read_ counts as a
  // change as well.
  if (!std::ranges::equal(old, selected_) || model->GetCount() == 0) {
    FireSelection(kSelectionReplaced);
    FireSelection(kSelectionChanged);
  }
  controller_->CheckLoadMore();
}

}  // namespace ui
