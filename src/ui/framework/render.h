#pragma once

#include <cstdint>
#include <string_view>

#include "platform/window/canvas.h"
#include "ui/framework/geometry.h"

namespace ui {

// Sizes are in the pixels of the window, colours 0xAARRGGBB; fade is 0 to 255.

uint32_t FadeColor(uint32_t color, int fade);
void DrawColor(platform::Canvas* canvas, const Rect& rect, uint32_t color, int fade = 255);
void RenderText(platform::Canvas* canvas, const Rect& rect, std::string_view text, uint32_t color,
                const platform::FontPtr& font, uint32_t style, int fade = 255);
using platform::MeasureText;
// The text flags `style` with what a skin says in words: "left hcenter right", "top vcenter bottom".
uint32_t ReadAlign(std::string_view words, uint32_t style);

struct ImagePlacement {
  Rect destination, source;
  Rect corner;  // the same widths in both
  int fade = 255;
  bool tiled_x = false, tiled_y = false;
};
// In nine pieces: corners keep their size, edges are stretched along their length, the middle is stretched or tiled.
void RenderImage(platform::Canvas* canvas, const Rect& paint, const platform::ImagePtr& image,
                 const ImagePlacement& placement);

// Clips until its end.
class ClipRect {
 public:
  ClipRect(platform::Canvas* canvas, const Rect& rect, bool enabled = true, Size round = {});
  ~ClipRect();
  ClipRect(const ClipRect&) = delete;

 private:
  platform::Canvas* const canvas_;  // null: not enabled
};

}  // namespace ui
