/*
 * Shows contacts under letter headings, or search results, in a list whose elements are filled
 * again for different rows. A row without a contact is a letter, and selection and key movement
 * skip it. The selection is kept by contact id, not by row, so it survives new rows: selected_
 * holds the order, with the start of a range in front and its moving end at the back, and
 * selected_set_ mirrors it for quick lookup. SetSelected updates both and redraws, but leaves it
 * to its callers to invoke the selected callback. Arrow keys delay that callback until a key is
 * released.
 */
#include "ui/contacts/contact_list.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/contact_list_row.h"

namespace ui {
namespace {

constexpr int kRowHeight = 30, kSearchRowHeight = 50;

}  // namespace

// One element serves letters, contacts and search results in turn, so Fill has to undo whatever
// the previous row left behind.
class ContactMetaItem final : public ContactListRow {
 public:
  void Fill(const ContactRow& row, bool searching) {
    cid_ = row.contact ? row.contact->contact.CID : 0;
    SetMouseEnabled(cid_ != 0);
    // A letter ignores the mouse, so a highlight left from the contact shown here before would not
    // go away by itself.
    if (cid_ == 0) SetState(kStateNormal);
    auto* const name = Find<Label>("display_name");
    name->SetVisible(!searching);
    Find("search_box")->SetVisible(searching);
    if (searching) {
      Find<Label>("search_name")->SetText(row.text);
      // Without an address the name takes the full 38; with one it takes 20 and leaves room below.
      Find("search_name")->SetFixedHeight(row.address.empty() ? 38 : 20);
      Find<Label>("search_email")->SetText(row.address);
      return;
    }
    name->SetText(row.text);
    name->SetMargin(cid_ != 0 ? 30 : 20, 0, 20, 0);
    name->SetStateTextColor(kStateNormal, cid_ != 0 ? "textdefaultcolor" : "sk_theme_text");
    name->SetFont(cid_ != 0 ? 2 : 13);
  }
  // Needs the id that Fill has set. A letter keeps the font from Fill, and the mark of a selected
  // row turns grey while the list lacks the focus.
  void ShowState(bool selected, bool list_has_focus) {
    Selected(selected);
    Find("reflect")->SetVisible(selected);
    Find("reflect")->SetBkColor(list_has_focus ? "sk_theme_text" : "textdefaultdisablecolor");
    if (cid_ != 0) Find<Label>("display_name")->SetFont(selected ? 3 : 2);
    Find<Label>("search_name")->SetFont(selected ? 3 : 2);
  }
  int64_t cid() const { return cid_; }  // 0: a letter

 private:
  void DoInit() override { BuildBoxFromXmlCached(this, "main_window/contacts/contact_meta_item.xml"); }
  // Picks whichever of the two labels Fill has made visible.
  Label* GetNameLabel() const override {
    return Find<Label>(Find("search_box")->IsVisible() ? "search_name" : "display_name");
  }
  int64_t cid_ = 0;
};

ContactMetaList::ContactMetaList(Callbacks callbacks) : callbacks_(std::move(callbacks)) {
  SetElementHeight(kRowHeight);
  SetAttribute("vscrollbar", "true");
}

// Rows.

void ContactMetaList::SetRows(ContactRows rows, bool searching, int64_t selected) {
  searching_ = searching;
  rows_ = std::make_unique<ContactRows>(std::move(rows));
  Reset();
  SetElementHeight(searching ? kSearchRowHeight : kRowHeight);
  Refresh();
  // After ClearSelection new rows come up with nothing selected and no callback, until something
  // is selected again.
  if (!selects_first_) return SetSelected({});
  // Falls back to the first contact if the wanted one is not in the rows; row 0 may be a letter,
  // which the search passes over. Only a wanted contact is scrolled to.
  const int wanted = FindRow(selected), row = wanted < 0 ? FindContactRow(0, 1) : wanted;
  SetSelected(row < 0 ? std::vector<int64_t>() : std::vector{(*rows_)[row].contact->contact.CID});
  if (wanted >= 0) {
    Refresh();  // now that there are elements again, it knows how far it scrolls
    EnsureVisible(wanted, false);
  }
  callbacks_.selected();
}

void ContactMetaList::UpdateRows(ContactRows rows) {
  const bool had_rows = !rows_->empty(), had_selection = !selected_.empty();
  // The topmost selected row has to be found while the old rows are still here; it decides where
  // the selection goes if all selected contacts vanish.
  int first = std::numeric_limits<int>::max();
  for (int i = 0; had_selection && i < GetDataCount(); ++i) {
    const qx::ContactInfoPtr& contact = (*rows_)[i].contact;
    if (!contact || !selected_set_.contains(contact->contact.CID)) continue;
    first = i;
    break;
  }
  rows_ = std::make_unique<ContactRows>(std::move(rows));
  std::set<int64_t> present;
  for (const ContactRow& row : *rows_) {
    if (row.contact && selected_set_.contains(row.contact->contact.CID)) present.insert(row.contact->contact.CID);
  }
  // Starts from selected_ and not from the rows, so the order, and with it the start of a range,
  // is kept.
  std::vector<int64_t> kept = selected_;
  std::erase_if(kept, [&](int64_t cid) { return !present.contains(cid); });
  // An update that leaves the selection whole does not call back, so the contact is not shown anew
  // for it.
  const bool changed = selects_first_ && (kept.size() != selected_.size() || !had_rows);
  if (kept.empty() && changed) {
    // Takes the nearest contact above the lost one, else the first in the list. With rows A, Anna,
    // Amy, B, Bob and Amy (2) removed, the search starts at 1 and finds Anna. With Anna (1)
    // removed it starts at 0, meets only the letter, and then takes Amy from the top.
    int next = FindContactRow(std::min(first, GetDataCount()) - 1, -1);
    if (next < 0) next = FindContactRow(0, 1);
    if (next >= 0) kept.push_back((*rows_)[next].contact->contact.CID);
  }
  SetSelected(std::move(kept));
  Refresh();
  if (changed) callbacks_.selected();
}

// The handlers ask the item for its id when the event comes, because by then the element may show
// another row than at its creation.
Control* ContactMetaList::CreateElement() {
  auto* const item = new ContactMetaItem;
  item->AttachClick([this, item](const EventArgs&) {
    if (item->cid() != 0) OnItemClicked(item->cid());
    return true;
  });
  item->AttachEvent(kEventMenu, [this, item](const EventArgs&) {
    if (item->cid() == 0) return true;
    // A right click inside the selection keeps all of it for the menu; outside, it first selects
    // that one contact.
    if (!selected_set_.contains(item->cid())) SelectContact(item->cid());
    callbacks_.show_menu();
    return true;
  });
  return item;
}

void ContactMetaList::FillElement(Control* element, int index) {
  auto* const item = static_cast<ContactMetaItem*>(element);
  // Must come before ShowState, which works with the id of the new row.
  item->Fill((*rows_)[index], searching_);
  item->ShowState(selected_set_.contains(item->cid()), IsFocused());
}

void ContactMetaList::UpdateFloatingLetter(Control* box) const {
  int top = 0, hidden = 0;
  const int first = GetTopItemIndex(&top, &hidden);
  // Walks up from the top row to the letter it belongs to. An empty list gives -1, which hides the
  // box.
  int letter = std::min(first, GetDataCount() - 1);
  while (letter >= 0 && (*rows_)[letter].contact) --letter;
  // While the letter's own row is fully in view the box would only double it.
  const bool shown = !searching_ && letter >= 0 && (letter < first || hidden > 0);
  box->SetVisible(shown);
  if (!shown) return;
  static_cast<Label*>(static_cast<Box*>(box)->FindSubControl("float_letter_label"))->SetText((*rows_)[letter].text);
  // When the next row is a letter, it pushes the box out: with 12 pixels of the top row hidden,
  // the box moves up by 12.
  const bool pushed = first + 1 < GetDataCount() && !(*rows_)[first + 1].contact;
  box->SetMarginInPixels({0, pushed ? -hidden : 0, Scale(12), 0});
}

// The selection.

qx::ContactInfos ContactMetaList::GetSelection() const {
  // Returns the contacts in the order of selected_, not of the rows. The lookup by at() requires
  // that each selected id has a row, which the callers of SetSelected ensure.
  std::map<int64_t, qx::ContactInfoPtr> contacts;
  for (const ContactRow& row : *rows_) {
    if (row.contact && selected_set_.contains(row.contact->contact.CID))
      contacts[row.contact->contact.CID] = row.contact;
  }
  qx::ContactInfos selection;
  for (const int64_t cid : selected_) selection.push_back(contacts.at(cid));
  return selection;
}

// Any non-empty selection also ends the state that ClearSelection began.
void ContactMetaList::SetSelected(std::vector<int64_t> cids) {
  selected_ = std::move(cids);
  selected_set_ = {selected_.begin(), selected_.end()};
  if (!selected_.empty()) selects_first_ = true;
  ShowStates();
}

// Only visible elements need this; the others get their state from FillElement when they are
// filled.
void ContactMetaList::ShowStates() {
  for (Control* element : GetVisibleElements()) {
    auto* const item = static_cast<ContactMetaItem*>(element);
    item->ShowState(selected_set_.contains(item->cid()), IsFocused());
  }
}

// If the contact is not in the list, the selection stays as it was and there is no callback.
bool ContactMetaList::SelectContact(int64_t cid) {
  const int row = FindRow(cid);
  if (row < 0) return false;
  SetSelected({cid});
  EnsureVisible(row, false);
  callbacks_.selected();
  return true;
}

void ContactMetaList::ClearSelection() {
  selects_first_ = false;
  SetSelected({});
}

void ContactMetaList::OnItemClicked(int64_t cid) {
  const uint32_t held = GetWindow()->GetKeyState();  // with the click, however late it runs
  std::vector<int64_t> cids = {cid};
  if ((held & kHeldShift) && !selected_.empty()) {
    if (selected_.front() == cid) return;
    // The range starts at the front of the selection, so repeated Shift clicks grow or shrink it
    // from the same contact.
    SelectRange(FindRow(selected_.front()), FindRow(cid));
    return callbacks_.selected();
  }
  if (held & kHeldCtrl) {
    cids = selected_;
    // Ctrl toggles the contact; a new one goes to the back, from where the arrow keys continue.
    if (std::erase(cids, cid) == 0) cids.push_back(cid);
    if (cids.empty()) return;  // the only one stays
  }
  if (cids == selected_) return;
  SetSelected(std::move(cids));
  callbacks_.selected();
}

// Collects in the direction of travel, so that `from` ends up in front: 5 to 2 visits 5, 4, 3, 2.
// Both must be valid rows.
void ContactMetaList::SelectRange(int from, int to) {
  std::vector<int64_t> cids;
  const int way = from <= to ? 1 : -1;
  for (int i = from; i != to + way; i += way) {
    if ((*rows_)[i].contact) cids.push_back((*rows_)[i].contact->contact.CID);
  }
  SetSelected(std::move(cids));
}

void ContactMetaList::SelectAll() {
  // Without rows the range would run from 0 to -1 and read a row that does not exist.
  if (rows_->empty()) return;
  SelectRange(0, GetDataCount() - 1);
  callbacks_.selected();
}

int ContactMetaList::FindRow(int64_t cid) const {
  const auto row = std::ranges::find_if(
      *rows_, [cid](const ContactRow& one) { return one.contact && one.contact->contact.CID == cid; });
  return row == rows_->end() ? -1 : static_cast<int>(row - rows_->begin());
}

// Looks from `index` itself in steps of `way`, which is 1 or -1. Gives -1 when it runs off either
// end or starts outside.
int ContactMetaList::FindContactRow(int index, int way) const {
  while (index >= 0 && index < GetDataCount() && !(*rows_)[index].contact) index += way;
  return index >= 0 && index < GetDataCount() ? index : -1;
}

// Keys. A held arrow key only moves the mark; the contact is read once it is released.

void ContactMetaList::OnArrowKeyDown(int key) {
  const int way = key == platform::kKeyDown ? 1 : -1;
  // Movement continues from the back of the selection. With Shift, rows 1 to 3 shrink to 1 to 2 on
  // Up, since 3 is the moving end. Without a selection either key takes the first contact, and at
  // the end of the list nothing changes.
  const int from = selected_.empty() ? -1 : FindRow(selected_.back());
  const int row = from < 0 ? FindContactRow(0, 1) : FindContactRow(from + way, way);
  if (row < 0) return;
  const bool extends = from >= 0 && GetWindow()->GetKeyState() & kHeldShift;
  SelectRange(extends ? FindRow(selected_.front()) : row, row);
  moved_by_keys_ = true;
  if (way < 0 && row > 0) EnsureVisible(row - 1, false);  // with its letter
  EnsureVisible(row, false);
}

void ContactMetaList::OnArrowKeyUp(int) {
  // Releasing a key that moved nothing does not call back.
  if (std::exchange(moved_by_keys_, false)) callbacks_.selected();
}

void ContactMetaList::HandleMessage(const EventArgs& args) {
  if (args.type == kEventKeyDown && args.key == 'A' && args.key_state & kHeldCtrl) return SelectAll();
  if (args.type == kEventContextMenu) return selected_.empty() ? void() : callbacks_.show_menu();
  if (args.type == kEventKeyUp) return OnArrowKeyUp(args.key);  // of Shift, too: after that no other is told
  VListBox2::HandleMessage(args);
  // Runs after the base class has handled the focus change, as the colour of the mark depends on
  // IsFocused.
  if (args.type == kEventSetFocus || args.type == kEventKillFocus) ShowStates();
}

}  // namespace ui
