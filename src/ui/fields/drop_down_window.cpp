#include "ui/fields/drop_down_window.h"

#include <algorithm>

namespace ui {

Rect PlaceDropDown(const Rect& field, Size size, bool below, const Rect& area, int gap) {
  const int under = field.bottom + gap, over = field.top - gap - size.height;
  const bool fits_under = under + size.height <= area.bottom, fits_over = over >= area.top;
  if (fits_under != fits_over) below = fits_under;
  const int x = std::max(std::min(field.left, area.right - size.width), area.left);
  const int y = std::max(std::min(below ? under : over, area.bottom - size.height), area.top);
  return {x, y, x + size.width, y + size.height};
}

// The window.

// It shows only above a visible window, so the lock need not hold it back: the login has fields, too.
DropDownWindow::DropDownWindow() {
  SetShownWhenLocked(true);
}

bool DropDownWindow::CreateFor(WindowId parent, const Rect& field, bool takes_focus) {
  const Rect corner{field.left, field.bottom, field.left + 1, field.bottom + 1};
  return Create({.kind = WindowOptions::kTool, .owner = parent, .takes_focus = takes_focus, .rect = corner});
}

// With its shadow inside the work area, or the window manager would move it.
void DropDownWindow::ShowBeside(const Rect& field, Size size, bool below, int gap) {
  if (!platform::IsVisible(platform::GetOwner(GetHandle()))) return Close(1);
  const Rect area = platform::GetMonitorAt(Inflate(field, {0, 0, 1, 1})).work_area;
  SetPos(PlaceDropDown(field, size, below, Deflate(area, GetShadowCorner()), gap));
  ShowWindow();
}

bool DropDownWindow::OnKey(const platform::KeyEvent& event) {
  return OnShortcut(event) || WindowEx::OnKey(event);
}

void DropDownWindow::OnFocus(bool focused) {
  if (!focused) Close(1);
  WindowEx::OnFocus(focused);
}

void DropDownWindow::OnShow(bool shown) {
  if (!shown) Close(1);
  WindowEx::OnShow(shown);
}

// The list.

void DropDownList::AddRow(ButtonBox* row, std::function<void()> choose) {
  list_->Add(row);
  row->SetMouseChildEnabled(false);
  row->SetNoFocus();
  row->SetStateImage(kStateHot, "file='../public/item/menu.svg' corner='5,5,5,5'");
  row->animations().SetFadeHot(false);
  row->AttachEvent(kEventMouseMove, [this, row](const EventArgs&) {
    SetHotRow(row);
    return true;
  });
  row->AttachClick([this, choose = std::move(choose)](const EventArgs&) {
    if (std::exchange(chosen_, true)) return false;
    Close(1);  // first: the choice may destroy the owner, and this window with it
    choose();
    return false;
  });
}

void DropDownList::SetHotRow(Control* row) {
  if (!row->IsActivatable()) return;
  for (int i = 0; i < list_->GetCount(); ++i) {
    Control* const other = list_->GetItemAt(i);
    if (other != row && other->GetState() == kStateHot) other->SetState(kStateNormal);
  }
  if (row->GetState() == kStateNormal) row->SetState(kStateHot);
  hot_row_ = row;
}

void DropDownList::OnInitLayout() {
  if (hot_row_) list_->EnsureVisible(hot_row_->GetPos());
  DropDownWindow::OnInitLayout();
}

// To the first row that can be chosen, from `from` on.
void DropDownList::MoveHotRow(int from, int step) {
  for (int i = std::clamp(from, 0, list_->GetCount() - 1); Control* const row = list_->GetItemAt(i); i += step) {
    if (!row->IsActivatable() || !row->IsMouseEnabled()) continue;
    list_->EnsureVisible(row->GetPos());  // first: it moves another row under a pointer that rests
    return SetHotRow(row);
  }
}

bool DropDownList::OnKey(const platform::KeyEvent& event) {
  constexpr int kPageRows = 6;
  if (!event.down || list_->GetCount() == 0) return DropDownWindow::OnKey(event);
  const int hot = list_->GetItemIndex(hot_row_.get());
  switch (event.key) {
    case platform::kKeyDown:
    case platform::kKeyPageDown:
      MoveHotRow(hot + (event.key == platform::kKeyDown ? 1 : kPageRows), 1);
      return true;
    case platform::kKeyUp:
    case platform::kKeyPageUp:
      MoveHotRow(hot - (event.key == platform::kKeyUp ? 1 : kPageRows), -1);
      return true;
    case platform::kKeyHome:
      MoveHotRow(0, 1);
      return true;
    case platform::kKeyEnd:
      MoveHotRow(list_->GetCount() - 1, -1);
      return true;
    case platform::kKeyReturn:
    case platform::kKeySpace:
      if (hot_row_ && !event.repeated) hot_row_->Activate();  // not by the key that opened the list and is still held
      return true;
    case platform::kKeyTab:
      Close(1);
      return true;
    default:
      return DropDownWindow::OnKey(event);
  }
}

}  // namespace ui
