#include "ui/framework/list_box.h"

#include <algorithm>

#include "ui/framework/focus_order.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

ListContainerElement* GetRow(const Box& box, int index) {
  return dynamic_cast<ListContainerElement*>(box.GetItemAt(index));
}

}  // namespace

// Item.

ListContainerElement::ListContainerElement() {
  text_style_ = platform::kTextEllipsis | platform::kTextNoClip | platform::kTextVCenter;
}

void ListContainerElement::Selected(bool selected, bool send_event) {
  if (IsEnabled() && selected && owner_) owner_->SelectItem(index_, false, send_event);
}

void ListContainerElement::OptionSelected(bool selected, bool send_event) {
  OptionTemplate<Box>::Selected(selected, send_event);
}

void ListContainerElement::SetFadeVisible(bool visible) {
  const WeakFlag alive = GetWeakFlag();
  OptionTemplate<Box>::SetFadeVisible(visible);
  if (!alive.expired() && !IsVisible() && IsSelected() && owner_) owner_->SelectItem(-1);
}

void ListContainerElement::HandleMessage(const EventArgs& args) {
  if (IsMouseEvent(args.type) && !IsMouseEnabled()) {
    owner_ ? owner_->DispatchEvent(args) : OptionTemplate<Box>::HandleMessage(args);
  } else if (args.type == kEventPressAgain) {
    if (IsActivatable() && window_) window_->SendEvent(this, kEventDoubleClick);
  } else if (args.type == kEventKeyDown && args.key == platform::kKeyReturn) {
    if (IsActivatable() && window_ && !args.lparam) window_->SendEvent(this, kEventReturn);  // once for each press
  } else if (args.type == kEventKeyDown && MoveFocusInRow(this, args.key)) {
    return;
  } else if (args.type == kEventContextMenu && IsEnabled()) {
    const WeakFlag alive = GetWeakFlag();
    Selected(true, true);
    if (!alive.expired() && window_) window_->SendEvent(this, kEventMenu, args.wparam, args.lparam);
  } else {
    if (args.type == kEventButtonDown && owner_) owner_->StopScroll();  // or the item would leave the pointer
    OptionTemplate<Box>::HandleMessage(args);
  }
}

void NumberRows(const Box& box, int first, IListOwner* owner) {
  for (int i = first; i < box.GetCount(); ++i) {
    if (ListContainerElement* row = GetRow(box, i)) {
      row->SetIndex(i);
      row->SetOwner(owner);
    }
  }
}

int FindSelectable(const Box& box, int index, bool forward) {
  const int count = box.GetCount();
  index = std::clamp(index, 0, std::max(count - 1, 0));
  const auto is_selectable = [&box](int i) {
    const ListContainerElement* row = GetRow(box, i);
    return row && row->IsVisible() && row->IsEnabled();
  };
  if (!forward) {
    for (int i = index; i >= 0; --i) {
      if (is_selectable(i)) return i;
    }
    index = 0;
  }
  for (int i = index; i < count; ++i) {
    if (is_selectable(i)) return i;
  }
  return -1;
}

// Selection.

ListBox::ListBox(std::unique_ptr<Layout> layout) : ScrollableBox(std::move(layout)) {}

// The same item again is announced again. Callbacks may select another one, and that one stays.
bool ListBox::SelectItem(int index, bool take_focus, bool send_event) {
  const WeakFlag alive = GetWeakFlag();
  const int old = GetCurSel();
  const WeakReference<ListContainerElement> next(GetRow(*this, index));
  if (ListContainerElement* item = std::exchange(selected_, nullptr)) item->OptionSelected(false, send_event);
  if (alive.expired() || selected_ || !next || next->GetOwner() != this || !next->IsEnabled()) return false;
  selected_ = next.get();
  selected_->OptionSelected(true, send_event);
  const auto is_current = [&] { return !alive.expired() && next && selected_ == next.get(); };
  if (!is_current()) return true;
  ShowSelection();
  if (is_current() && take_focus) selected_->SetFocus();
  if (is_current() && window_ && send_event) window_->SendEvent(this, kEventSelect, selected_->GetIndex(), old);
  return true;
}

// An item that waits for its place is shown when it has one.
void ListBox::ShowSelection() {
  shows_selection_ = IsArrangePending() || selected_->GetPos().empty();
  if (!shows_selection_ && selected_->IsVisible()) EnsureVisible(selected_->GetPos());
}

void ListBox::PlaceContent() {
  const WeakFlag alive = GetWeakFlag();
  ScrollableBox::PlaceContent();
  if (alive.expired() || position_.empty()) return;
  if (std::exchange(shows_selection_, false) && selected_ && selected_->IsVisible()) {
    EnsureVisible(selected_->GetPos());
  }
}

void ListBox::SetFocus() {
  selected_ && selected_->IsVisible() ? selected_->SetFocus() : ScrollableBox::SetFocus();
}

// Scrolling.

void ListBox::EnsureVisible(const Rect& rect) {
  const WeakFlag alive = GetWeakFlag();
  ScrollableBox::EnsureVisible(rect);
  if (alive.expired()) return;
  // The list may itself lie in a row of another one.
  const auto* const row = dynamic_cast<ListContainerElement*>(GetParent());
  if (!row || !row->GetOwner()) return;
  const Size now = GetScrollPos();
  row->GetOwner()->EnsureVisible(platform::Offset(rect, -now.width, -now.height));
}

bool ListBox::ScrollItemToTop(std::string_view name) {
  const auto found = std::ranges::find(items_, name, &Control::GetName);
  if (found == items_.end() || GetScrollRange().height == 0) return false;
  const int y = (*found)->GetPos().top - GetPaddingPos().top;
  if (y >= 0) SetScrollPosY(y);
  return y >= 0;
}

Control* ListBox::GetTopItem() const {
  const int top = GetPaddingPos().top + GetScrollPos().height;
  for (Control* item : items_) {
    if (item->IsVisible() && !item->IsFloat() && item->GetPos().bottom >= top) return item;
  }
  return nullptr;
}

// Items.

bool ListBox::Add(Control* control) {
  return ListBox::AddAt(control, GetCount());
}

bool ListBox::AddAt(Control* control, int index) {
  if (!ScrollableBox::AddAt(control, index)) return false;
  NumberRows(*this, index, this);
  return true;
}

bool ListBox::AddRange(const std::vector<Control*>& controls) {
  const int first = GetCount();
  ScrollableBox::AddRange(controls);
  NumberRows(*this, first, this);
  return true;
}

bool ListBox::SetItemIndex(Control* control, int index) {
  const int old = GetItemIndex(control);
  if (!ScrollableBox::SetItemIndex(control, index)) return false;
  NumberRows(*this, std::min(old, index), this);
  return true;
}

bool ListBox::Remove(Control* control) {
  const int index = GetItemIndex(control);
  if (index >= 0) RemoveRange(index, 1);
  return index >= 0;
}

bool ListBox::RemoveAt(int index) {
  return ListBox::Remove(GetItemAt(index));
}

void ListBox::RemoveRange(int first, int count) {
  const int selected = GetCurSel();
  const bool loses_selection = selected >= first && selected < first + count;
  if (loses_selection) selected_ = nullptr;
  for (int i = 0; i < count; ++i) {
    // Its own event may still run, and must not select another one in its place.
    if (ListContainerElement* row = GetRow(*this, first)) row->SetOwner(nullptr);
    ScrollableBox::RemoveAt(first);
  }
  NumberRows(*this, first, this);
  if (loses_selection) SelectItem(FindSelectable(*this, first, false));
}

void ListBox::RemoveAll() {
  selected_ = nullptr;
  NumberRows(*this, 0, nullptr);
  ScrollableBox::RemoveAll();
}

// Input.

void ListBox::HandleMessage(const EventArgs& args) {
  if (IsMouseEvent(args.type) && !IsMouseEnabled()) return ScrollableBox::HandleMessage(args);
  if (args.type == kEventButtonUp) return;  // the items handle the pointer
  if (args.type == kEventButtonDown || args.type == kEventPressAgain) return StopScroll();
  const int next = FindNext(args);
  if (next >= 0) {
    SelectItem(next, true);
  } else {
    ScrollableBox::HandleMessage(args);
  }
}

int ListBox::FindNext(const EventArgs& args) const {
  const bool turned = args.type == kEventScrollWheel && scroll_select_;
  const int key = args.type == kEventKeyDown ? args.key : 0;
  if (key == platform::kKeyHome) return FindSelectable(*this, 0, true);
  if (key == platform::kKeyEnd) return FindSelectable(*this, GetCount() - 1, false);
  if (key == platform::kKeyUp || (turned && args.wparam > 0)) return FindSelectable(*this, GetCurSel() - 1, false);
  if (key == platform::kKeyDown || turned) return FindSelectable(*this, GetCurSel() + 1, true);
  return -1;
}

void ListBox::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "scrollselect") {
    scroll_select_ = ReadBool(value);
  } else {
    ScrollableBox::SetAttribute(name, value);
  }
}

}  // namespace ui
