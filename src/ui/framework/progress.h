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
  double GetValue() const { return value_; }
  void SetStretchForeImage(bool on);  // false: the image is cut at the value
  void SetProgressColor(std::string_view name);
  void SetRoundProgressColor(std::string_view name);  // of an arc, with "roundprogress"
  void SetProgressImage(std::string_view image);
  virtual Rect GetProgressPos() const;  // the filled part, from the control's corner

  void SetAttribute(std::string_view name, std::string_view value) override;

 protected:
  void PaintStatusColor(platform::Canvas* canvas) override;
  void PaintStatusImage(platform::Canvas* canvas) override;

  bool horizontal_ = true;
  int64_t min_ = 0, max_ = 100;
  double value_ = 0;

 private:
  bool stretch_ = true, round_ = false;
  std::string color_, round_color_;
  Image image_;
};

// A progress bar with a thumb. Sends kEventValueChange for what the user sets.
class Slider : public Progress {
 public:
  Slider();
  Rect GetProgressPos() const override;
  void HandleMessage(const EventArgs& args) override;
  void SetAttribute(std::string_view name, std::string_view value) override;

 protected:
  void PaintStatusImage(platform::Canvas* canvas) override;

 private:
  Size thumb_size_{10, 10};
  int step_ = 1;
  Rect bar_padding_;
  StateImageMap thumb_images_;
};

}  // namespace ui
