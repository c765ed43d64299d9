/*
 * Shows a text in a small window near the pointer. Show measures the text, chooses a place on the
 * pointer's monitor and creates the native window when there is none; later calls move and repaint
 * the same one. OnPaint draws the stored text and must use the same padding and shadow margins as
 * Show, or the text no longer fits its place.
 */
#include "ui/framework/tool_tip.h"

#include <algorithm>

#include "platform/window/canvas.h"
#include "platform/window/screen.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/image.h"
#include "ui/framework/render.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kFont = 0;
constexpr Rect kPadding{9, 4, 9, 4};
constexpr Size kCorners{16, 16};
constexpr Rect kShadow{13, 13, 13, 13}, kShadowGrid{22, 22, 22, 22};
constexpr int kBelowPointer = 20;

}  // namespace

ToolTip::~ToolTip() {
  if (handle_) platform::DestroyWindow(handle_);
}

void ToolTip::Show(const std::string& text, int most_width) {
  if (text.empty()) return Hide();
  text_ = text;
  const Rect padding = window_->ScaleRect(kPadding);
  Size size = platform::MeasureText(text, window_->GetFont(kFont), 0);
  // Only a text too wide for one line is measured again with the limit, so a short tip stays
  // narrow.
  if (size.width > most_width) size = platform::MeasureText(text, window_->GetFont(kFont), 0, most_width);
  size = {size.width + padding.left + padding.right, size.height + padding.top + padding.bottom};
  const Point pointer = platform::GetCursorPosition();
  const Rect area = platform::GetMonitorAt({pointer.x, pointer.y, pointer.x + 1, pointer.y + 1}).rect;
  const int below = pointer.y + window_->ScaleInt(kBelowPointer);
  // With the pointer at 1900, a right edge of 1920 and a width of 200, x is 1720. The left edge is
  // applied last, so it wins if the tip is wider than the monitor.
  const int x = std::max(std::min(pointer.x, area.right - size.width), area.left);
  // Above the pointer if the tip would cross the lower edge: pointer 1000, distance 20, height 100
  // and bottom 1080 give 1120, so y is 900.
  const int y = below + size.height <= area.bottom ? below : pointer.y - size.height;
  const Rect rect{x, y, x + size.width, y + size.height};
  // OnDestroy sets the handle to 0, so a tip window that was destroyed is created anew here.
  if (!handle_) {
    handle_ = platform::CreateWindow(
        this, {.kind = platform::WindowOptions::kTip, .owner = window_->GetHandle(), .translucent = true});
  }
  // The shadow needs room around the tip, so the native window grows by it and OnPaint takes it
  // off again.
  const Rect whole = window_->IsComposited() ? Inflate(rect, kShadow) : rect;
  platform::SetRect(handle_, whole);
  platform::Invalidate(handle_, {0, 0, whole.width(), whole.height()});
  platform::ShowWindow(handle_, platform::Show::kNoActivate);
}

void ToolTip::Hide() {
  if (handle_) platform::ShowWindow(handle_, platform::Show::kHide);
}

void ToolTip::OnPaint(platform::Canvas* canvas, const Rect&) {
  const Rect rect = platform::GetRect(handle_), whole{0, 0, rect.width(), rect.height()};
  const Rect content = window_->IsComposited() ? Deflate(whole, kShadow) : whole;
  if (!window_->IsComposited()) {
    // The round fill below leaves the corners out, so without composition they are filled here
    // first.
    canvas->FillRect(whole, GetColorByName("bk_white"));
  } else if (const ImageDelegatePtr shadow =
                 GetImage({.path = ResolveResourcePath("public/bk/bk_shadow.png"), .cache = true})) {
    const ImageInfo& image = *shadow->image;
    RenderImage(canvas, whole, image.animation.frames.front(),
                {.destination = whole, .source = {0, 0, image.width, image.height}, .corner = kShadowGrid});
  }
  canvas->FillRoundRect(content, window_->ScaleSize(kCorners), GetColorByName("bk_white"));
  if (!window_->IsComposited()) canvas->DrawRect(whole, {.color = GetColorByName("bk_edge")});
  // Takes off the padding that Show added, which leaves the measured size for the text.
  canvas->DrawText(Deflate(content, window_->ScaleRect(kPadding)), text_, window_->GetFont(kFont),
                   GetColorByName("textdefaultcolor"), platform::kTextVCenter);
}

}  // namespace ui
