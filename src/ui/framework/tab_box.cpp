/*
 * Keeps several pages in one box and lets one of them show and take the pointer. page_ is that
 * child: SelectItem changes it, hides the others and tells the window, while adding and removing
 * children choose a page without that event. A hidden page has alpha 0 and refuses the pointer;
 * only without the slide switch is its fade visibility changed too.
 */
#include "ui/framework/tab_box.h"

#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr double kSlideFactor = 0.015;

void SetTakesPointer(Control* page, bool on) {
  page->SetMouseEnabled(on);
  // The children of a page could still take the pointer by themselves, so a box has to shut them
  // out as well.
  if (Box* box = dynamic_cast<Box*>(page)) box->SetMouseChildEnabled(on);
}

}  // namespace

TabBox::TabBox() {
  SetClip(true);
}

// Pages.

void TabBox::ShowPage(Control* page) {
  SetTakesPointer(page, true);
  page->SetAlpha(255);
  if (!fade_switch_) page->SetFadeVisible(true);
}

void TabBox::HidePage(Control* page) {
  SetTakesPointer(page, false);
  page->SetAlpha(0);
  page->SetRenderOffsetX(0);
  if (!fade_switch_) page->SetFadeVisible(false);
}

void TabBox::Slide(Control* page, int from, int to) {
  AnimationPlayer* const player = page->animations().SetFadeInOutX(true, true);
  player->SetStartValue(from);
  player->SetEndValue(to);
  player->SetSpeedUpFactor(kSlideFactor);
  // SelectItem has set page_ to the new page by now, so only the leaving page is hidden when its
  // slide ends.
  if (page != page_) player->SetCompleteCallback(ToWeakCallback([this, page] { HidePage(page); }));
  player->StartPlay();
}

bool TabBox::SelectItem(int index) {
  Control* const next = GetItemAt(index);
  // False for an index without a page; true without an event if the page is already shown.
  if (!next || next == page_) return next;
  const WeakFlag alive = GetWeakFlag();
  // Must be read before page_ changes, since GetCurSel looks page_ up.
  const int old_index = GetCurSel();
  Control* const old = std::exchange(page_, next);
  const bool slides = fade_switch_ && old;
  // The loop walks a copy, so a change of items_ during HidePage cannot upset it.
  const std::vector<Control*> pages = items_;
  for (Control* page : pages) {
    if (page != next && !(slides && page == old)) HidePage(page);
    if (alive.expired()) return true;
  }
  ShowPage(next);
  if (alive.expired()) return true;
  if (slides) {
    const int width = window_ ? window_->UnscaleInt(GetWidth()) : GetWidth();
    // From page 2 to page 0 at a width of 300 the new page goes from 300 to 0 and the old one from
    // 0 to -300. Offsets count to the left, so both move right.
    const int way = index < old_index ? width : -width;
    Slide(next, way, 0);
    Slide(old, 0, -way);
  }
  if (window_) window_->SendEvent(this, kEventSelect, index, old_index);
  return true;
}

// Children.

bool TabBox::Add(Control* control) {
  return TabBox::AddAt(control, GetCount());
}

bool TabBox::AddAt(Control* control, int index) {
  // Tested before the base call. The first visible child becomes the page; others start hidden.
  const bool is_first = control && !page_ && control->IsVisible();
  if (!Box::AddAt(control, index)) return false;
  if (is_first) {
    page_ = control;
  } else {
    HidePage(control);
  }
  return true;
}

bool TabBox::AddRange(const std::vector<Control*>& controls) {
  for (Control* control : controls) TabBox::Add(control);
  return true;
}

bool TabBox::Remove(Control* control) {
  if (!Box::Remove(control)) return false;
  if (control != page_) return true;
  page_ = GetItemAt(0);
  if (page_) ShowPage(page_);
  return true;
}

bool TabBox::RemoveAt(int index) {
  return TabBox::Remove(GetItemAt(index));
}

void TabBox::RemoveAll() {
  // Cleared first, so that page_ does not point to a child that is being removed.
  page_ = nullptr;
  Box::RemoveAll();
}

void TabBox::SetAttribute(std::string_view name, std::string_view value) {
  if (name == "selectedid") {
    SelectItem(ReadInt(value));
  } else if (name == "fadeswitch") {
    SetFadeSwitch(ReadBool(value));
  } else {
    Box::SetAttribute(name, value);
  }
}

}  // namespace ui
