/*
 * Decodes picture bytes into one still image, gives the control that image's size and paints it
 * over the control's whole rectangle.
 */
#include "ui/framework/memory_image.h"

#include "ui/framework/render.h"

namespace ui {

void MemoryImage::SetImageData(std::string_view data) {
  const platform::Animation decoded = platform::DecodeImage(data);
  // Of an animation only the first frame is kept.
  picture_ = decoded.frames.empty() ? nullptr : decoded.frames.front();
  Invalidate();
  if (!picture_) return;
  SetFixedWidth(picture_->width());
  SetFixedHeight(picture_->height());
}

void MemoryImage::PaintBkImage(platform::Canvas* canvas) {
  if (!picture_) return;
  const Rect whole{0, 0, picture_->width(), picture_->height()};
  RenderImage(canvas, paint_rect(), picture_, {.destination = GetPos(), .source = whole});
}

}  // namespace ui
