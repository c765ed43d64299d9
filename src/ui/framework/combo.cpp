#include "ui/framework/combo.h"

#include <algorithm>

#include "ui/framework/combo_window.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"

namespace ui {

Combo::Combo() {
  SetMouseChildEnabled(false);
}

Combo::~Combo() {
  CloseWindow();
}

// Selection.

bool Combo::SelectItem(int index, bool take_focus, bool send_event) {
  const WeakFlag alive = GetWeakFlag();
  if (list_window_) list_window_->Close(1);
  if (take_focus) SetFocus();
  return !alive.expired() && Select(index, send_event);
}

bool Combo::Select(int index, bool send_event) {
  const int old = GetCurSel();
  if (index == old) return true;
  const WeakFlag alive = GetWeakFlag();
  Invalidate();
  if (ListContainerElement* item = std::exchange(selected_, nullptr)) item->OptionSelected(false, false);
  if (alive.expired() || selected_ || index < 0) return false;
  selected_ = dynamic_cast<ListContainerElement*>(GetItemAt(std::min(index, GetCount() - 1)));
  if (!selected_) return false;
  selected_->OptionSelected(true, false);
  if (window_ && send_event) window_->SendEvent(this, kEventSelect, GetCurSel(), old);
  return true;
}

std::string Combo::GetText() const {
  return selected_ ? selected_->GetText() : "";
}

// The window.

bool Combo::Activate() {
  if (std::exchange(closes_, false) || list_window_ || !window_ || !IsActivatable()) return false;
  auto* const list = new CComboWnd(this);
  if (!list->Open()) {
    delete list;
    return false;
  }
  list_window_ = list;
  Invalidate();
  window_->SendEvent(this, kEventClick);
  return true;
}

void Combo::CloseWindow() {
  if (list_window_) list_window_->Destroy();
}

void Combo::DidCloseWindow() {
  list_window_ = nullptr;
  for (Control* item : items_) item->SetWindow(window_, this, false);
  Invalidate();
}

Size Combo::GetDropBoxSize() const {
  return {Scale(drop_box_size_.width), Scale(drop_box_size_.height)};
}

// Items. Those that change leave the window first.

bool Combo::Add(Control* control) {
  return Combo::AddAt(control, GetCount());
}

bool Combo::AddAt(Control* control, int index) {
  CloseWindow();
  if (!Box::AddAt(control, index)) return false;
  NumberRows(*this, index, this);
  return true;
}

bool Combo::AddRange(const std::vector<Control*>& controls) {
  CloseWindow();
  const int first = GetCount();
  Box::AddRange(controls);
  NumberRows(*this, first, this);
  return true;
}

bool Combo::SetItemIndex(Control* control, int index) {
  CloseWindow();
  if (!Box::SetItemIndex(control, index)) return false;
  NumberRows(*this, 0, this);
  return true;
}

bool Combo::Remove(Control* control) {
  const int index = GetItemIndex(control);
  if (index < 0) return false;
  CloseWindow();
  if (auto* item = dynamic_cast<ListContainerElement*>(control)) item->SetOwner(nullptr);
  const bool loses_selection = control == selected_;
  if (loses_selection) selected_ = nullptr;
  Box::Remove(control);
  NumberRows(*this, index, this);
  if (loses_selection) SelectItem(FindSelectable(*this, index, false));
  return true;
}

bool Combo::RemoveAt(int index) {
  return Combo::Remove(GetItemAt(index));
}

void Combo::RemoveAll() {
  CloseWindow();
  selected_ = nullptr;
  NumberRows(*this, 0, nullptr);
  Box::RemoveAll();
}

// Input.

bool Combo::SelectByKey(int key) {
  int next = -1;
  if (key == platform::kKeyUp || key == platform::kKeyPageUp) {
    next = FindSelectable(*this, GetCurSel() - 1, false);
  } else if (key == platform::kKeyDown || key == platform::kKeyPageDown) {
    next = FindSelectable(*this, GetCurSel() + 1, true);
  } else if (key == platform::kKeyEnd) {
    next = FindSelectable(*this, GetCount() - 1, false);
  } else if (key == platform::kKeyHome) {
    next = FindSelectable(*this, 0, true);
  } else {
    return false;
  }
  if (next >= 0) Select(next, true);
  return true;
}

void Combo::HandleMessage(const EventArgs& args) {
  if (args.type == kEventButtonDown || args.type == kEventPressAgain) closes_ = list_window_;
  if (args.type == kEventContextMenu || (args.type == kEventKeyDown && SelectByKey(args.key))) return;
  if (args.type == kEventKeyDown && (args.key == platform::kKeySpace || args.key == platform::kKeyReturn)) {
    closes_ = false;
    Activate();
    return;
  }
  Box::HandleMessage(args);
}

void Combo::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "dropbox") {
    SetDropBoxAttributeList(value);
  } else if (name == "dropboxsize") {
    drop_box_size_ = ReadSize(value);
  } else {
    Box::SetAttribute(name, value);
  }
}

// Painting.

void Combo::Paint(platform::Canvas* canvas, const Rect& paint) {
  Control::Paint(canvas, paint);  // without the items
}

void Combo::PaintStatusImage(platform::Canvas* canvas) {
  const ControlState state = state_;
  if (list_window_) state_ = kStatePushed;
  Box::PaintStatusImage(canvas);
  state_ = state;
}

void Combo::PaintText(platform::Canvas* canvas) {
  if (!selected_ || !window_) return;
  const uint32_t color =
      GetColorByName(selected_->GetStateTextColor(selected_->IsEnabled() ? kStateNormal : kStateDisabled));
  RenderText(canvas, Deflate(position_, selected_->GetTextPadding()), selected_->GetText(), color,
             window_->GetFont(selected_->GetFont()),
             platform::kTextEllipsis | platform::kTextSingleLine | platform::kTextVCenter);
}

}  // namespace ui
