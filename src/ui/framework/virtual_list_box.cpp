#include "ui/framework/virtual_list_box.h"

#include <algorithm>
#include <limits>

#include "ui/framework/focus_order.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int64_t kMostPixels = std::numeric_limits<int>::max() / 2;

int GetContentHeight(const Box* owner) {
  const int64_t height = static_cast<const VListBox2*>(owner)->GetItemsHeight(-1);
  return static_cast<int>(std::min(height, kMostPixels));
}

}  // namespace

Size VLayout2::ArrangeChild(const std::vector<Control*>&, const Rect& rect) {
  return {rect.width(), GetContentHeight(owner_)};
}

Size VLayout2::EstimateSizeByChild(const std::vector<Control*>&, Size) {
  const Rect padding = GetPadding();
  return {PlaceHolder::kStretch, GetContentHeight(owner_) + padding.top + padding.bottom};
}

VListBox2::VListBox2() : ListBox(std::make_unique<VLayout2>()) {}

void VListBox2::SetElementHeight(int height) {
  element_height_ = std::max(height, 0);
  for (Control* element : items_) element->SetFixedHeight(element_height_);
  Arrange();
}

// Data.

void VListBox2::Refresh() {
  if (position_.empty() || IsAutoSized()) Arrange();
  if (position_.empty()) return;
  Invalidate();
  PlaceContent();
}

// A row that was not drawn yet is filled when it is.
void VListBox2::RefreshItem(int index) {
  if (shown_.Contains(index) && index < GetDataCount()) FillElement(GetElementOf(index), index);
}

void VListBox2::OnItemInserted(int) {
  Arrange();  // many of them are one change
}

void VListBox2::Reset() {
  SetScrollPos({});
  shown_ = {};
  RemoveAll();
}

// Rows.

VListBox2::Rows VListBox2::GetRowsInView() const {
  const int height = GetRowHeight();
  if (height <= 0 || items_.empty()) return {};
  const int top = GetScrollPos().height, bottom = top + GetViewHeight();
  const int end = std::min((bottom + height - 1) / height, GetDataCount());
  return {std::min(top / height, end), end};
}

// True: there are more than before. A row's element follows from their number, so all rows move then.
bool VListBox2::MakeElements() {
  const int height = GetRowHeight();
  if (height <= 0) return false;
  const int needed = std::min(GetDataCount(), GetViewHeight() / height + 2);
  std::vector<Control*> elements;
  for (int i = GetCount(); i < needed; ++i) {
    Control* const element = elements.emplace_back(CreateElement());
    element->SetFixedHeight(element_height_);  // or a text in it would move the whole list
  }
  if (!elements.empty()) AddRange(elements);
  return !elements.empty();
}

void VListBox2::PlaceContent() {
  const WeakFlag alive = GetWeakFlag();
  ScrollableBox::PlaceContent();
  if (!alive.expired()) ShowRows(true);
}

void VListBox2::ShowRows(bool all) {
  if (!window_ || !IsVisible() || position_.empty()) return;
  const WeakFlag alive = GetWeakFlag();
  const WindowPaintLock lock(window_);
  const int focused_row = GetRowWithFocus(), elements = GetCount();
  if (MakeElements() || all) shown_ = {};
  const Rect area = GetPaddingPos();
  const int height = GetRowHeight();
  const Rows rows = GetRowsInView(), old = std::exchange(shown_, rows);
  for (int row = rows.begin; row < rows.end; ++row) {
    if (old.Contains(row)) continue;
    Control* const element = GetElementOf(row);
    FillElement(element, row);
    const int top = area.top + row * height;
    element->SetPos({area.left, top, area.right, top + height});
    if (alive.expired()) return;
  }
  for (int i = rows.end - rows.begin; all && i < GetCount(); ++i) {
    Control* const unused = GetElementOf(rows.begin + i);
    if (!unused->GetPos().empty()) unused->SetPos({});
  }
  // A button whose element went to another row must not be pressed for that one.
  if (focused_row >= 0 && (elements != GetCount() || !rows.Contains(focused_row))) SetFocus();
}

int VListBox2::GetRowWithFocus() const {
  const Control* control = window_->GetFocusControl();
  while (control && control->GetParent() != this) control = control->GetParent();
  for (int row = shown_.begin; control && row < shown_.end; ++row) {
    if (GetElementOf(row) == control) return row;
  }
  return -1;
}

Box* VListBox2::GetKeyRow() const {
  const int focused = window_ ? GetRowWithFocus() : -1;
  if (focused >= 0) return dynamic_cast<Box*>(GetElementOf(focused));
  for (int row = shown_.begin; row < shown_.end; ++row) {
    auto* const element = dynamic_cast<CheckBoxBox*>(GetElementOf(row));
    if (element && element->IsSelected()) return element;
  }
  return nullptr;
}

void VListBox2::EnsureVisible(int index, bool to_top) {
  if (index < 0 || index >= GetDataCount() || (!to_top && IsItemFullyVisible(index))) return;
  const int64_t top = GetItemsHeight(index);
  const bool is_below = top > GetScrollPos().height;
  const int64_t y = to_top || !is_below ? top : GetItemsHeight(index + 1) - GetViewHeight();
  SetScrollPos({0, static_cast<int>(std::min(y, kMostPixels))});
}

bool VListBox2::IsItemFullyVisible(int index) const {
  const int top = GetScrollPos().height;
  return index >= 0 && GetItemsHeight(index) >= top && GetItemsHeight(index + 1) <= top + GetViewHeight();
}

int VListBox2::GetTopItemIndex(int* top, int* hidden) const {
  const int y = GetScrollPos().height, height = GetRowHeight();
  const int index = height > 0 ? y / height : 0;
  *top = index * height;
  *hidden = y - *top;
  return index;
}

int64_t VListBox2::GetItemsHeight(int count) const {
  return int64_t{count < 0 ? GetDataCount() : count} * GetRowHeight();
}

std::vector<int> VListBox2::GetVisibleItems() const {
  std::vector<int> visible;
  const Rows rows = GetRowsInView();
  for (int row = rows.begin; row < rows.end; ++row) visible.push_back(row);
  return visible;
}

std::vector<int> VListBox2::GetHalfVisibleItems() const {
  std::vector<int> visible = GetVisibleItems();
  const int top = GetScrollPos().height, bottom = top + GetViewHeight(), height = GetRowHeight();
  std::erase_if(visible, [=](int row) {
    const int shown = std::min((row + 1) * height, bottom) - std::max(row * height, top);
    return 2 * shown <= height;
  });
  return visible;
}

std::vector<Control*> VListBox2::GetVisibleElements() const {
  std::vector<Control*> visible;
  for (int row = shown_.begin; row < shown_.end; ++row) visible.push_back(GetElementOf(row));
  return visible;
}

// Input.

void VListBox2::HandleMessage(const EventArgs& args) {
  const bool is_arrow = args.key == platform::kKeyUp || args.key == platform::kKeyDown;
  if (args.type == kEventKeyDown && args.key == platform::kKeyEnd) {
    SetScrollPosY(GetScrollRange().height);
  } else if (args.type == kEventKeyDown && args.key == platform::kKeyHome) {
    SetScrollPosY(0);
  } else if (args.type == kEventKeyDown && is_arrow) {
    const WeakFlag alive = GetWeakFlag();
    if (!IsFocused()) SetFocus();  // from a button in a row
    if (!alive.expired()) OnArrowKeyDown(args.key);
  } else if (args.type == kEventKeyUp && is_arrow) {
    OnArrowKeyUp(args.key);
  } else if (Box* const row = args.type == kEventKeyDown ? GetKeyRow() : nullptr;
             row && MoveFocusInRow(row, args.key)) {
    return;
  } else if (args.type == kEventSetFocus && GetItemIndex(args.sender) >= 0) {
    SetFocus();  // the element will soon show another row
  } else {
    ListBox::HandleMessage(args);
  }
}

}  // namespace ui
