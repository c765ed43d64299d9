/*
 * Draws fills, text and images on a canvas, with a fade that weakens them. RenderImage divides
 * source and target into three by three fields with Divide, so that the corners keep their size
 * while the rest stretches, and Tile can repeat the middle field instead. ClipRect ties a clip to
 * a scope: it is popped when the object goes.
 */
#include "ui/framework/render.h"

#include <algorithm>
#include <array>

namespace ui {
namespace {

struct Span {
  int begin = 0, end = 0;
  int length() const { return end - begin; }
};

// The two borders, which keep their size, and what is between them.
std::array<Span, 3> Divide(int begin, int end, int first, int last) {
  // From 0 to 100 with borders of 10 and 20 this gives 0 to 10, 10 to 80 and 80 to 100. Borders
  // longer than the whole give a middle of negative length, which RenderImage skips in the source.
  return {{{begin, begin + first}, {begin + first, end - last}, {end - last, end}}};
}

// One tile behind the other, the last one cut; or one that takes all.
template <class Draw>
void Tile(const Span& source, const Span& target, bool tiled, const Draw& draw) {
  if (!tiled) return draw(source, target);
  // A source of 40 on a target of 100 starts tiles at 0, 40 and 80, and the last one takes 20 from
  // both, so it is not squeezed. The source must not be empty, or the loop would not advance.
  for (int at = target.begin; at < target.end; at += source.length()) {
    const int length = std::min(source.length(), target.end - at);
    draw({source.begin, source.begin + length}, {at, at + length});
  }
}

}  // namespace

uint32_t FadeColor(uint32_t color, int fade) {
  // Only the alpha in the top byte changes: 128 with a fade of 128 becomes 128 * 128 / 255 = 64.
  return fade >= 255 ? color : ((color >> 24) * std::max(fade, 0) / 255) << 24 | (color & 0xFFFFFF);
}

void DrawColor(platform::Canvas* canvas, const Rect& rect, uint32_t color, int fade) {
  const uint32_t shown = FadeColor(color, fade);
  if (shown >> 24 && !rect.empty()) canvas->FillRect(rect, shown);
}

void RenderText(platform::Canvas* canvas, const Rect& rect, std::string_view text, uint32_t color,
                const platform::FontPtr& font, uint32_t style, int fade) {
  if (!text.empty()) canvas->DrawText(rect, text, font, FadeColor(color, fade), style);
}

// The word that comes last in this order wins.
uint32_t ReadAlign(std::string_view words, uint32_t style) {
  using namespace platform;
  struct Word {
    std::string_view word;
    uint32_t cleared, set;
  };
  // "left" and "top" set no bit, as they are what remains once the other two of their axis are
  // cleared.
  static constexpr Word kWords[] = {{"left", kTextCenter | kTextRight, 0},  {"hcenter", kTextRight, kTextCenter},
                                    {"right", kTextCenter, kTextRight},     {"top", kTextVCenter | kTextBottom, 0},
                                    {"vcenter", kTextBottom, kTextVCenter}, {"bottom", kTextVCenter, kTextBottom}};
  for (const Word& word : kWords) {
    // Only the bits of the word's own axis are touched, so "bottom" alone keeps the horizontal
    // alignment that was passed in.
    if (words.find(word.word) != words.npos) style = (style & ~word.cleared) | word.set;
  }
  return style;
}

void RenderImage(platform::Canvas* canvas, const Rect& paint, const platform::ImagePtr& image,
                 const ImagePlacement& placement) {
  const Rect &to = placement.destination, &from = placement.source;
  if (!image || placement.fade <= 0 || platform::Intersect(to, paint).empty()) return;
  Rect corner = placement.corner;  // no larger than the place
  // Left and top take their share first: borders of 30 and 30 in a width of 40 become 30 and 10.
  corner.left = std::clamp(corner.left, 0, to.width());
  corner.right = std::clamp(corner.right, 0, to.width() - corner.left);
  corner.top = std::clamp(corner.top, 0, to.height());
  corner.bottom = std::clamp(corner.bottom, 0, to.height() - corner.top);
  // The same limited corners divide source and target, so the corner fields are drawn without
  // scaling.
  const auto from_x = Divide(from.left, from.right, corner.left, corner.right);
  const auto from_y = Divide(from.top, from.bottom, corner.top, corner.bottom);
  const auto to_x = Divide(to.left, to.right, corner.left, corner.right);
  const auto to_y = Divide(to.top, to.bottom, corner.top, corner.bottom);
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      if (from_x[column].length() <= 0 || from_y[row].length() <= 0) continue;
      const bool middle = row == 1 && column == 1;
      Tile(from_y[row], to_y[row], middle && placement.tiled_y, [&](const Span& source_y, const Span& y) {
        Tile(from_x[column], to_x[column], middle && placement.tiled_x, [&](const Span& source_x, const Span& x) {
          const Rect target{x.begin, y.begin, x.end, y.end};
          // Checked for each tile, so a large tiled image costs draw calls only where it is
          // repainted.
          if (platform::Intersect(target, paint).empty()) return;
          canvas->DrawImage(image, {source_x.begin, source_y.begin, source_x.end, source_y.end}, target,
                            placement.fade);
        });
      });
    }
  }
}

ClipRect::ClipRect(platform::Canvas* canvas, const Rect& rect, bool enabled, Size round)
    : canvas_(enabled ? canvas : nullptr) {
  // canvas_ is null when disabled, so the destructor pops only what was pushed here.
  if (canvas_) canvas_->PushClip(rect, round);
}

ClipRect::~ClipRect() {
  if (canvas_) canvas_->PopClip();
}

}  // namespace ui
