/*
 * Shows a picture in a small topmost window that is moved along with the pointer. BeginDrag
 * creates the window, DragMove places it and EndDrag destroys it. OnDestroy sets handle_ to 0,
 * which turns later moves and ends into no-ops.
 */
#include "ui/framework/drag_image.h"

#include "platform/window/canvas.h"
#include "platform/window/screen.h"
#include "ui/framework/global_resources.h"

namespace ui {

DragImage::~DragImage() {
  // The window calls this object as its client, so it must not outlive it.
  EndDrag();
}

bool DragImage::BeginDrag(const platform::ImagePtr& picture, Point hot_spot, Point screen) {
  EndDrag();
  if (!picture) return false;
  picture_ = picture;
  hot_spot_ = hot_spot;
  handle_ = platform::CreateWindow(
      this, {.kind = platform::WindowOptions::kTip, .topmost = true, .takes_pointer = false, .translucent = true});
  if (!handle_) return false;
  // Placed before it is shown, so that it doesn't first appear somewhere else.
  DragMove(screen);
  platform::ShowWindow(handle_, platform::Show::kNoActivate);
  return true;
}

void DragImage::DragMove(Point screen) {
  if (!handle_) return;
  // With the pointer at x = 500 and a hot spot of 20, the left edge is at 480.
  const int left = screen.x - hot_spot_.x, top = screen.y - hot_spot_.y;
  platform::SetRect(handle_, {left, top, left + picture_->width(), top + picture_->height()});
}

void DragImage::EndDrag() {
  if (handle_) platform::DestroyWindow(handle_);
}

void DragImage::OnPaint(platform::Canvas* canvas, const Rect&) {
  const Rect whole{0, 0, picture_->width(), picture_->height()};
  if (!platform::HasCompositor()) canvas->FillRect(whole, GetColorByName("bk_white"));  // else it would be black
  canvas->DrawImage(picture_, whole, whole);
}

}  // namespace ui
