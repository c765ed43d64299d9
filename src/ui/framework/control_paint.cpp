/*
 * Paints a control layer by layer and loads and animates its pictures. AlphaPaint sets up
 * clipping, opacity and the render offset, then calls Paint, which stores the visible part in
 * paint_rect_ for the layer painters to use. Pictures are decoded on first drawing by LoadImage,
 * or ahead of it by AsyncLoadImage for the background. Drawing the background picture also arms
 * the timer for its next frame, and the timer only invalidates, so painting and timer keep each
 * other going.
 */
#include "ui/framework/control.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/resource_package.h"
#include "ui/framework/timer_manager.h"
#include "ui/framework/window.h"

namespace ui {

void Control::AlphaPaint(platform::Canvas* canvas, const Rect& paint) {
  const Point offset = GetRenderOffset();
  const Rect shown = platform::Offset(position_, -offset.x, -offset.y);
  // Either place, the laid out one or the shifted one, is enough to be painted.
  if (alpha_ <= 0 || platform::Intersect(platform::Unite(position_, shown), paint).empty()) return;
  const Size round{Scale(border_round_.width), Scale(border_round_.height)};
  const ClipRect clip(canvas, position_, clip_);
  const ClipRect corners(canvas, position_, round.width > 0 || round.height > 0, round);
  if (alpha_ < 255) canvas->PushLayer(shown);
  // The dirty rectangle is moved the opposite way to the drawing. With an offset of y = 30, a
  // dirty top of 100 becomes 130 for Paint, and what is drawn at 130 lands at 100 again.
  if (offset != Point()) canvas->PushTransform(-offset.x, -offset.y);
  Paint(canvas, platform::Offset(paint, offset.x, offset.y));
  if (offset != Point()) canvas->PopTransform();
  // The opacity is applied once to the finished layer. The pops must mirror the pushes: the
  // transform went on last and comes off first.
  if (alpha_ < 255) canvas->PopLayer(alpha_);
}

void Control::Paint(platform::Canvas* canvas, const Rect& paint) {
  paint_rect_ = platform::Intersect(paint, position_);
  // Leaving here also skips PlayGif, so an animation outside the dirty area gets no new timer.
  if (paint_rect_.empty()) return;
  PaintBkColor(canvas);
  PaintBkImage(canvas);
  PaintStatusColor(canvas);
  PaintStatusImage(canvas);
  PaintText(canvas);
  PaintBorder(canvas);
}

void Control::PaintBkColor(platform::Canvas* canvas) {
  if (!bk_color_value_ && bk_color_.empty()) return;
  // A value of 0 counts as not set, so the named colour is used then.
  DrawColor(canvas, paint_rect_, bk_color_value_ ? bk_color_value_ : GetColorByName(bk_color_));
}

void Control::PaintBkImage(platform::Canvas* canvas) {
  if (!bk_image_.empty()) DrawImage(canvas, &bk_image_);
}

void Control::PaintStatusColor(platform::Canvas* canvas) {
  state_colors_.PaintStatusColor(canvas, *this, paint_rect_);
}

void Control::PaintStatusImage(platform::Canvas* canvas) {
  state_images_.PaintStatusImage(canvas, this, kImageBack);
  state_images_.PaintStatusImage(canvas, this, kImageFore);
}

// Side widths take precedence: as soon as one of them is not 0 after scaling, border_size_ and the
// rounding are ignored and straight strips are drawn inside position_. With a right edge of 200
// and a right side of 2, the strip runs from 198 to 200.
void Control::PaintBorder(platform::Canvas* canvas) {
  if (border_color_.empty()) return;
  const uint32_t color = GetColorByName(border_color_);
  const Rect sides = ScaleSides(border_sides_), &at = position_;
  if (sides == Rect()) {
    if (border_size_ > 0) {
      canvas->DrawRoundRect(at, {Scale(border_round_.width), Scale(border_round_.height)},
                            {.color = color, .width = double(Scale(border_size_))});
    }
    return;
  }
  if (sides.left > 0) DrawColor(canvas, {at.left, at.top, at.left + sides.left, at.bottom}, color);
  if (sides.top > 0) DrawColor(canvas, {at.left, at.top, at.right, at.top + sides.top}, color);
  if (sides.right > 0) DrawColor(canvas, {at.right - sides.right, at.top, at.right, at.bottom}, color);
  if (sides.bottom > 0) DrawColor(canvas, {at.left, at.bottom - sides.bottom, at.right, at.bottom}, color);
}

Image* Control::GetEstimateImage() {
  return bk_image_.empty() ? state_images_.GetEstimateImage(kImageBack) : &bk_image_;
}

// A path that starts with '/' is taken as it is; others are put behind the window's resource path
// and resolved. The DPI is part of the key, so one file has separate cache entries for windows of
// different scale.
ImageKey Control::GetImageKey(const ImageAttribute& attribute) const {
  std::string path = attribute.file;
  if (!path.empty() && !path.starts_with('/')) {
    path = ResolveResourcePath((window_ ? window_->GetResourcePath() : "") + path);
    if (IsResourcePackageOpen()) path = NormalizePackagePath(path);
  }
  return {window_ ? window_->GetDpi() : 96, UnifyPathSeparators(path), attribute.cache};
}

// A picture decoded for another DPI is looked up again. A failure is remembered in missing_at for
// that DPI, so that each repaint doesn't try and report it again; a change of DPI allows a new
// attempt.
bool Control::LoadImage(Image* image) {
  const int dpi = window_ ? window_->GetDpi() : 96;
  if (image->decoded && image->info()->key.dpi == dpi) return true;
  if (image->empty() || image->missing_at == dpi) return false;
  const ImageKey key = GetImageKey(image->attribute);
  image->decoded = GetImage(key);
  if (image->decoded) return true;
  image->missing_at = dpi;
  ReportFault("No picture " + key.path);
  return false;
}

bool Control::DrawImage(platform::Canvas* canvas, Image* image, const ImageArea& area, int fade) {
  if (!LoadImage(image)) return false;
  const ImageAttribute& attribute = image->attribute;
  const ImageInfo& info = *image->info();
  const auto scale = [&](const Rect& rect) { return info.scaled ? ScaleSides(rect) : rect; };
  ImagePlacement placement;
  placement.destination = position_;
  // The caller's area wins over the attribute and is taken in pixels as given, while the attribute
  // is scaled. Both are relative to the top left corner of the control.
  if (area.destination || attribute.HasDestination()) {
    placement.destination = platform::Offset(area.destination ? *area.destination : ScaleSides(attribute.destination),
                                             position_.left, position_.top);
  }
  placement.source = {0, 0, info.width, info.height};
  if (area.source) {
    placement.source = *area.source;
  } else if (attribute.HasSource()) {
    placement.source = scale(attribute.source);
  }
  placement.corner = scale(attribute.corner);
  placement.fade = fade < 0 ? attribute.fade : fade;
  placement.tiled_x = attribute.tiled_x;
  placement.tiled_y = attribute.tiled_y;
  if (image == &bk_image_) PlayGif();
  // The remainder keeps the index valid if the picture now has fewer frames than before: frame 7
  // of 5 draws frame 2.
  RenderImage(canvas, paint_rect_, info.animation.frames[image->frame % info.frame_count()], placement);
  return true;
}

// Needs a loaded bk_image_, which DrawImage ensures. `playing` means that a timer is pending, so
// repeated painting within one frame doesn't arm a second one.
void Control::PlayGif() {
  if (bk_image_.playing || gif_stopped_ || bk_image_.info()->frame_count() < 2) return;
  bk_image_.playing = true;
  const int delay = bk_image_.info()->GetFrameDelay(bk_image_.frame);
  TimerManager::GetInstance()->AddTimer(
      gif_timer_.CancelAndGetWeakFlag(), [this] { ShowNextFrame(); }, delay, 1);
}

void Control::PauseGif() {
  if (!std::exchange(bk_image_.playing, false)) return;
  gif_timer_.Cancel();
}

void Control::ShowNextFrame() {
  bk_image_.playing = false;
  if (!bk_image_.info()) return;
  const int count = bk_image_.info()->frame_count();
  const WeakFlag alive = GetWeakFlag();
  // The callback may replace gif_loop_ or destroy this control, so a copy is run.
  const auto loop = gif_loop_;
  if (bk_image_.frame == count - 1 && loop) loop();
  // `alive` is tested first because no member may be touched once the control is gone. The
  // callback may also have dropped the picture or stopped the animation.
  if (alive.expired() || !bk_image_.info() || gif_stopped_) return;
  bk_image_.frame = (bk_image_.frame + 1) % count;
  Invalidate();  // painting it goes on, so what nobody sees rests
}

void Control::StopGifAnimation(GifStop show) {
  PauseGif();
  // Without this flag the next painting would start the timer again through PlayGif.
  gif_stopped_ = true;
  if (!bk_image_.info() || show == kGifCurrent) return;
  bk_image_.frame = show == kGifFirst ? 0 : bk_image_.info()->frame_count() - 1;
  Invalidate();
}

// Takes the background picture from the cache if it is there, else has it loaded without blocking.
// A failed load doesn't set missing_at, so LoadImage still makes its own attempt when the control
// is painted.
void Control::AsyncLoadImage() {
  const int dpi = window_ ? window_->GetDpi() : 96;
  if (image_load_.HasUsed() || bk_image_.empty() || bk_image_.missing_at == dpi) return;
  if (bk_image_.decoded && bk_image_.info()->key.dpi == dpi) return;
  const ImageKey key = GetImageKey(bk_image_.attribute);
  bk_image_.decoded = FindCachedImage(key);
  if (bk_image_.decoded) return;
  GetImageLoader()->LoadImage(key, image_load_.ToWeakCallback([this, key](const ImageInfoPtr& image) {
    image_load_.Cancel();
    // The picture or the DPI may have changed during loading; the result then belongs to an old
    // key and is dropped.
    if (!image || GetImageKey(bk_image_.attribute) != key) return;
    // Someone else may have cached the same key in the meantime; that entry is shared instead of
    // adding another.
    const ImageDelegatePtr cached = FindCachedImage(key);
    bk_image_.decoded = cached ? cached : AddCachedImage(image);
  }));
}

void Control::ClearImageCache() {
  PauseGif();
  // A load still under way would otherwise put the picture back after the release.
  image_load_.Cancel();
  bk_image_.Release();
}

}  // namespace ui
