#include "ui/framework/menu_window.h"

#include <algorithm>

namespace ui {
namespace {

// Where something of this length begins, so that it lies between two edges, or at least begins there.
int FitBetween(int begin, int length, int least, int most) {
  return std::max(std::min(begin, most - length), least);
}

// The item under the pointer, or the one to which the arrow keys have led. -1: none.
int FindHotItem(const Box& list) {
  for (int i = 0; i < list.GetCount(); ++i) {
    if (list.GetItemAt(i)->GetState() == kStateHot) return i;
  }
  return -1;
}

// False: the key means nothing here. The menu may be gone afterwards.
bool GoThroughItems(ListBox* list, int key) {
  const int hot = FindHotItem(*list);
  if (key == platform::kKeyReturn && hot >= 0) return list->GetItemAt(hot)->Activate();
  if (key != platform::kKeyUp && key != platform::kKeyDown) return false;
  const int above = hot < 0 ? list->GetCount() - 1 : hot - 1;
  const int next =
      key == platform::kKeyDown ? FindSelectable(*list, hot + 1, true) : FindSelectable(*list, above, false);
  if (next < 0) return false;
  if (hot >= 0) list->GetItemAt(hot)->SetState(kStateNormal);
  list->GetItemAt(next)->SetState(kStateHot);
  list->EnsureVisible(list->GetItemAt(next)->GetPos());
  return true;
}

}  // namespace

WindowId CMenuWnd::Init(const std::string& skin_file, Point screen, Alignment alignment) {
  skin_file_ = skin_file;
  anchor_ = screen;
  alignment_ = alignment;
  return Create({.kind = WindowOptions::kTool,
                 .owner = owner_,
                 .topmost = true,
                 .translucent = translucent_,
                 .rect = {screen.x, screen.y, screen.x + 1, screen.y + 1}});
}

Control* CMenuWnd::CreateControl(const std::string& element) {
  return element == "MenuElement" ? new CMenuElementUI : nullptr;
}

// On the whole monitor, also over a task bar.
void CMenuWnd::AdjustPosition() {
  const platform::Monitor monitor = platform::GetMonitorAt({anchor_.x, anchor_.y, anchor_.x + 1, anchor_.y + 1});
  const Rect shadow = GetShadowCorner();
  // A shadow may end at the screen; the line that stands for it has to be seen.
  const Rect screen = IsComposited() ? monitor.rect : Deflate(monitor.rect, shadow);
  const Size size = GetRoot()->EstimateSize({monitor.work_area.width(), monitor.work_area.height()});
  const int width = size.width - shadow.left - shadow.right;
  const int height = std::min(size.height - shadow.top - shadow.bottom, screen.height());
  if (alignment_ == kUpward && anchor_.y - height >= screen.top) anchor_.y -= height;
  anchor_.y = FitBetween(anchor_.y, height, screen.top, screen.bottom);
  const int x = FitBetween(anchor_.x, width, screen.left, screen.right);
  SetPos({x, anchor_.y, x + width, anchor_.y + height});
  platform::ShowWindow(GetHandle(), platform::Show::kNormal);
}

bool CMenuWnd::OnKey(const platform::KeyEvent& event) {
  if (event.down && event.key == platform::kKeyEscape) Close(1);
  const auto is_list = [](Control* control) { return dynamic_cast<ListBox*>(control) != nullptr; };
  auto* const list = dynamic_cast<ListBox*>(GetRoot()->FindControl(is_list, {}, kFindVisible | kFindThisFirst));
  return (event.down && list && GoThroughItems(list, event.key)) || WindowImplBase::OnKey(event);
}

void CMenuWnd::OnFocus(bool focused) {
  if (!focused) Close(1);
  WindowImplBase::OnFocus(focused);
}

CMenuElementUI::CMenuElementUI() {
  SetMouseChildEnabled(false);
  SetNoFocus();
}

bool CMenuElementUI::Activate() {
  const WeakReference<Window> window(GetWindow());
  if (!ListContainerElement::Activate()) return false;
  if (window) window->Close(1);
  return true;
}

bool CMenuElementUI::MouseEnter(const EventArgs& args) {
  const int hot = GetParent() ? FindHotItem(*GetParent()) : -1;
  if (hot >= 0) GetParent()->GetItemAt(hot)->SetState(kStateNormal);  // the keys had led there
  return ListContainerElement::MouseEnter(args);
}

}  // namespace ui
