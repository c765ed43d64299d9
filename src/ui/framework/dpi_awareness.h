#pragma once

#include "ui/framework/geometry.h"

namespace ui {

// Skins and settings hold sizes for 96 DPI; what is painted and hit is in the pixels of the window.
class DpiAwareness {
 public:
  virtual ~DpiAwareness() = default;
  int ScaleInt(int value) const;  // rounded to the nearest
  Point ScalePoint(Point point) const;
  Size ScaleSize(Size size) const;
  Rect ScaleRect(const Rect& rect) const;
  int UnscaleInt(int value) const;
  Rect UnscaleRect(const Rect& rect) const;
  double GetScale() const { return dpi_ / 96.0; }
  int GetDpi() const { return dpi_; }
  void SetDpi(int dpi) { dpi_ = dpi; }

 private:
  int dpi_ = 96;
};

int GetPrimaryMonitorDpi();
// The user's choice in place of the monitor's, for windows opened from now on; 0: none.
void SetDpiOverride(int dpi);
int GetDpiOverride();

}  // namespace ui
