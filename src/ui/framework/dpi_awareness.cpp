/*
 * Converts lengths between 96 DPI and the pixels of a window in rounded integer arithmetic. It
 * also finds the first monitor's DPI and stores one override for the whole process.
 */
#include "ui/framework/dpi_awareness.h"

#include <cstdint>

#include "platform/window/screen.h"

namespace ui {
namespace {

int dpi_override = 0;

// value * numerator / denominator, to the nearest; halves away from zero.
int MulDiv(int value, int numerator, int denominator) {
  // The 64-bit product can't overflow. Division cuts toward zero, so the half takes the sign of
  // the product: 2 at 120 DPI is (240 + 48) / 96 = 3, and -2 gives -3.
  const int64_t product = int64_t{value} * numerator, half = denominator / 2;
  return static_cast<int>((product + (product < 0 ? -half : half)) / denominator);
}

}  // namespace

int DpiAwareness::ScaleInt(int value) const {
  return dpi_ == 96 ? value : MulDiv(value, dpi_, 96);
}

Point DpiAwareness::ScalePoint(Point point) const {
  return {ScaleInt(point.x), ScaleInt(point.y)};
}

Size DpiAwareness::ScaleSize(Size size) const {
  return {ScaleInt(size.width), ScaleInt(size.height)};
}

// Edges are scaled one by one, so neighbours still touch, but a width can differ from ScaleInt of
// it: at 120 DPI, 1 to 2 becomes 1 to 3.
Rect DpiAwareness::ScaleRect(const Rect& rect) const {
  return {ScaleInt(rect.left), ScaleInt(rect.top), ScaleInt(rect.right), ScaleInt(rect.bottom)};
}

int DpiAwareness::UnscaleInt(int value) const {
  return MulDiv(value, 96, dpi_);
}

Rect DpiAwareness::UnscaleRect(const Rect& rect) const {
  return {UnscaleInt(rect.left), UnscaleInt(rect.top), UnscaleInt(rect.right), UnscaleInt(rect.bottom)};
}

int GetPrimaryMonitorDpi() {
  const std::vector<platform::Monitor> monitors = platform::GetMonitors();
  return monitors.empty() ? 96 : monitors.front().dpi;
}

void SetDpiOverride(int dpi) {
  dpi_override = dpi;
}

int GetDpiOverride() {
  return dpi_override;
}

}  // namespace ui
