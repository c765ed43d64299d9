/*
 * Places popups in the corner and closes them after a quiet time. All of them share at_corner,
 * from which a lasting popup works out how far it must rise above the others. A repeating timer
 * watches the pointer and starts or cancels the closing.
 */
#include "ui/toast/corner_popup.h"

#include <algorithm>

#include "ui/base/window_util.h"

namespace ui {
namespace {

constexpr int kDistance = 18;  // of what is seen from the edges of the work area
constexpr int kBetween = 12;   // two of them
constexpr int kSlideMs = 330, kFadeMs = 500, kCheckMs = 200;

std::vector<CornerPopup*> at_corner;

}  // namespace

CornerPopup::~CornerPopup() {
  // In a destructor IsLasting is the one of this class, so the lasting ones left are moved in
  // every case.
  if (std::erase(at_corner, this) > 0) MoveLastingOnes();
}

bool CornerPopup::CreatePopup() {
  return Create({.kind = WindowOptions::kTool, .topmost = true, .takes_focus = false, .rect = CalcPopupAnchor(0)});
}

Rect CornerPopup::GetCornerRect() const {
  const Rect area = GetMonitorWorkArea(0), ring = GetShadowCorner();
  const Size size = GetInitSize();
  const int right = area.right - ScaleInt(kDistance) + ring.right;
  int bottom = area.bottom - ScaleInt(kDistance) + ring.bottom;
  for (const CornerPopup* other : at_corner) {
    if (!IsLasting() || other->IsLasting()) continue;
    // The shadow is not seen and does not count: a height of 120 with 10 of shadow above and below
    // lifts by 120 - 20 + 12 = 112 at 96 DPI.
    bottom -= other->GetInitSize().height - ring.top - ring.bottom + ScaleInt(kBetween);
  }
  return {right - size.width, bottom - size.height, right, bottom};
}

// A slide ends where the window belonged when it began.
void CornerPopup::MoveToCorner() {
  constexpr int kRetryMs = 30;
  if (IsSliding()) return after_slide_.Start(kRetryMs, [this] { MoveToCorner(); });
  SetPos(GetCornerRect(), true);
  MoveLastingOnes();
}

void CornerPopup::MoveLastingOnes() const {
  for (CornerPopup* const popup : at_corner) {
    // A lasting popup moves no others, which ends the recursion through MoveToCorner.
    if (popup != this && popup->IsLasting() && !IsLasting()) popup->MoveToCorner();
  }
}

void CornerPopup::ShowAtCorner(bool slide_in) {
  if (std::ranges::count(at_corner, this) == 0) at_corner.push_back(this);
  MoveToCorner();
  if (slide_in) SlideVertically(GetMonitorWorkArea(0).bottom, GetCornerRect().top, kSlideMs);
  ShowWindowWithFade(kFadeMs);
}

bool CornerPopup::IsMouseInWindow() const {
  return GetPos(true).Contains(platform::GetCursorPosition());
}

void CornerPopup::StartCheckMouse(int64_t stay_ms) {
  check_timer_.StartRepeating(kCheckMs, [this, stay_ms] { OnCheckTimer(stay_ms); });
}

void CornerPopup::OnCheckTimer(int64_t stay_ms) {
  if (!CanAutoClose() || IsMouseInWindow()) return RestartStay();
  // A running timer is left alone, or each check would begin the stay anew.
  if (!close_timer_.IsRunning()) close_timer_.Start(stay_ms, [this] { CloseWithFade(kFadeMs); });
}

void CornerPopup::RestartStay() {
  close_timer_.Stop();
  CancelCloseFade();
}

void CornerPopup::FadeAway() {
  closing_ = true;
  // Otherwise the next check could cancel this fade through RestartStay.
  check_timer_.Stop();
  close_timer_.Stop();
  CloseWithFade(kFadeMs);
}

}  // namespace ui
