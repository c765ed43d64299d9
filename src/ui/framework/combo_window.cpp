#include "ui/framework/combo_window.h"

#include <algorithm>
#include <memory>

namespace ui {
namespace {

constexpr int kPadding = 2;

}  // namespace

// Below the combo, or above it where there is no room.
bool CComboWnd::Open() {
  Window* const owner = combo_->GetWindow();
  SetDpi(owner->GetDpi());
  SetResourcePath(owner->GetResourcePath());
  SetShadowAttached(false);
  const Rect place = combo_->GetPosWithScrollOffset();
  const Point corner = platform::ToScreen(owner->GetHandle(), {place.left, place.bottom});
  if (!Create({.kind = WindowOptions::kTool,
               .owner = owner->GetHandle(),
               .rect = {corner.x, corner.y, corner.x + 1, corner.y + 1}})) {
    return false;
  }
  list_ = MakeList();
  AttachDialog(list_);
  list_->SetFixedHeight(Control::kAuto);
  const Size size = list_->EstimateSize({place.width(), combo_->GetDropBoxSize().height});
  list_->SetFixedHeight(Control::kStretch);
  const int height = std::min(size.height, combo_->GetDropBoxSize().height);
  const Rect monitor = platform::GetMonitorAt(platform::GetRect(GetHandle())).rect;
  const int above = corner.y - place.height() - height;
  const int y = corner.y + height > monitor.bottom && above >= monitor.top ? above : corner.y;
  platform::SetRect(GetHandle(), {corner.x, y, corner.x + place.width(), y + height});
  platform::ShowWindow(GetHandle(), platform::Show::kNormal);
  return true;
}

ScrollableBox* CComboWnd::MakeList() {
  auto* const list = new ScrollableBox(std::make_unique<VLayout>());
  list->SetWindow(this);
  list->SetAutoDestroy(false);  // the items are the combo's
  list->SetBkColor("bk_bkgnd");
  list->SetClass("border");
  list->GetLayout()->SetPadding(kPadding, kPadding, kPadding, kPadding);
  list->EnableScrollBar(true, false);
  list->ApplyAttributeList(combo_->GetDropBoxAttributeList());
  for (int i = 0; i < combo_->GetCount(); ++i) list->Add(combo_->GetItemAt(i));
  return list;
}

void CComboWnd::ShowSelection() {
  const Control* const item = combo_->GetItemAt(combo_->GetCurSel());
  if (!item) return;
  const Rect view = list_->GetPaddingPos(), row = item->GetPosWithScrollOffset();
  const int way = row.top < view.top ? row.top - view.top : std::max(row.bottom - view.bottom, 0);
  if (way != 0) list_->SetScrollPosY(list_->GetScrollPos().height + way);
}

bool CComboWnd::OnKey(const platform::KeyEvent& event) {
  if (!event.down) return Window::OnKey(event);
  const WeakFlag alive = GetWeakFlag();
  if (event.key == platform::kKeyEscape) {
    combo_->SelectItem(old_selection_);
  } else if (event.key == platform::kKeyReturn) {
    Close(1);
  } else {
    combo_->SelectByKey(event.key);
    if (!alive.expired()) ShowSelection();
  }
  return true;
}

void CComboWnd::OnFocus(bool focused) {
  Window::OnFocus(focused);
  if (!focused) Close(1);
}

void CComboWnd::OnFinalMessage() {
  const std::unique_ptr<CComboWnd> self(this);
  combo_->DidCloseWindow();
  Window::OnFinalMessage();
}

}  // namespace ui
