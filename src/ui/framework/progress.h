#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "ui/framework/label.h"

namespace ui {

class Progress : public LabelTemplate<Control> {
 public:
  Progress();
  void SetHorizontal(bool on);
  void SetMinValue(int64_t value);
  void SetMaxValue(int64_t value);
  void SetValue(double value);
  double GetValue() const;            // within the limits of now
  void SetStretchForeImage(bool on);  // false: the image is cut at the value
  void SetProgressColor(std::string_view name);
  void SetRoundProgressColor(std::string_view name);  // of an arc, with "roundprogress"
  void SetProgressImage(std::string_view image);
  virtual Rect GetProgressPos() const;  // the filled part, from the control's corner

  void SetAttribute(std::string_view name, std::string_view value) override;

 protected:
  void PaintStatusColor(platform::Canvas* canvas) override;
  void PaintStatusImage(platform::Canvas* canvas) override;
  void PaintBar(platform::Canvas* canvas, const Rect& bar);
  double GetPart() const;  // 0 to 1
  bool IsHorizontal() const { return horizontal_; }
  int64_t GetMinValue() const { return min_; }
  int64_t GetMaxValue() const;  // above the least one

 private:
  int64_t min_ = 0, max_ = 100;
  double value_ = 0;
  bool horizontal_ = true, stretch_ = true, round_ = false;
  std::string color_, round_color_;
  Image image_;
};

// A progress bar with a thumb. Sends kEventValueChange for what the user sets.
class Slider : public Progress {
 public:
  Slider();
  bool DragsWindow() const override { return false; }
  Rect GetProgressPos() const override;  // to the middle of the thumb
  void HandleMessage(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;

 protected:
  void PaintStatusImage(platform::Canvas* canvas) override;

 private:
  Size GetThumbSize() const;
  Rect GetThumbRect() const;  // from the control's corner
  void MoveThumb(Point point);
  void TellValue();

  Size thumb_size_{10, 10};
  int step_ = 1;
  Rect bar_padding_;
  StateImageMap thumb_images_;
};

}  // namespace ui
