#pragma once

#include <functional>

#include "platform/window/image.h"
#include "ui/framework/control.h"

namespace ui {

// A portrait as others will see it.
class RoundPreview final : public Control {
 public:
  void SetPicture(const platform::ImagePtr& picture, const Rect& part);  // a square of it

 private:
  void PaintStatusImage(platform::Canvas* canvas) override;

  platform::ImagePtr round_;
};

// Shows a picture behind a circle, which the user moves and enlarges until the circle holds what he wants to keep. The
// picture always fills the circle.
class CropArea final : public Control {
 public:
  static constexpr double kMostZoom = 4;  // 1: as small as it can be

  void SetPicture(platform::ImagePtr picture);  // null: none
  const platform::ImagePtr& GetPicture() const { return picture_; }
  void SetChangedCallback(std::function<void()> changed) { changed_ = std::move(changed); }
  void SetZoom(double zoom);
  double GetZoom() const { return zoom_; }
  Rect GetPart() const;  // the square around the circle, in the picture

  void HandleMessage(const EventArgs& args) override;
  bool DragsWindow() const override { return false; }
  FocusRing GetFocusRing() const override { return FocusRing::kButton; }

 private:
  bool IsTabStop() const override { return true; }
  void PaintStatusImage(platform::Canvas* canvas) override;
  double GetScaleOfPicture() const;  // pixels of the screen for one of the picture
  void Move(double dx, double dy);   // by pixels of the screen
  void Changed();
  const platform::ImagePtr& GetMask();

  platform::ImagePtr picture_, mask_;
  std::function<void()> changed_;
  double x_ = 0, y_ = 0, zoom_ = 1;  // the middle of the circle, in the picture
  Point dragged_;
};

}  // namespace ui
