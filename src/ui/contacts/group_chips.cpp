/*
 * Paints a contact's group names as rounded chips in one line inside a button, left to right,
 * until the space runs out. SetNames stores the names and repaints; PaintText measures each one as
 * it goes and keeps no layout between paints.
 */
#include "ui/contacts/group_chips.h"

#include <algorithm>

#include "ui/framework/global_resources.h"
#include "ui/framework/render.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"

namespace ui {
namespace {

constexpr int kHeight = 24, kInset = 10, kGap = 6, kFont = 0;

}  // namespace

void GroupChips::SetNames(std::vector<std::string> names) {
  names_ = std::move(names);
  std::string all;
  for (const std::string& name : names_) all += (all.empty() ? "" : "，") + name;
  SetToolTipText(all);
  Invalidate();
}

void GroupChips::PaintText(platform::Canvas* canvas) {
  if (names_.empty()) return Button::PaintText(canvas);
  const Rect place = GetPos(), padding = GetTextPadding();
  const platform::FontPtr font = GetWindow()->GetFont(kFont);
  const int height = Scale(kHeight), top = place.top + (place.height() - height) / 2;
  const int end = place.right - padding.right;
  const auto measure = [&](const std::string& text) {
    return MeasureText(text, font, platform::kTextSingleLine).width + 2 * Scale(kInset);
  };
  const auto draw = [&](const std::string& text, int left, int right) {
    const Rect chip = {left, top, right, top + height};
    canvas->FillRoundRect(chip, {height, height}, GetColorByName("accent_tint"));
    canvas->DrawText({left + Scale(kInset), top, right - Scale(kInset) + 1, top + height}, text, font,
                     GetColorByName("sk_theme_text"),
                     platform::kTextVCenter | platform::kTextSingleLine | platform::kTextEllipsis);
  };
  int left = place.left + padding.left;
  for (size_t i = 0; i < names_.size(); ++i) {
    const size_t behind = names_.size() - i - 1;
    const std::string rest = "+" + std::to_string(behind + 1);
    const int width = measure(names_[i]);
    // Room for this chip once the gap and a counter for the names behind it are set aside. With
    // four names and i = 1, two are behind, so space for "+2" is kept free; the last name reserves
    // nothing.
    const int room = end - left - (behind > 0 ? Scale(kGap) + measure("+" + std::to_string(behind)) : 0);
    // The counter includes the name that did not fit: "+3" in that case. The first name is exempt
    // and gets cut with an ellipsis instead, so at least one is drawn.
    if (width > room && i > 0) return draw(rest, left, left + measure(rest));
    draw(names_[i], left, left + std::min(width, room));
    left += std::min(width, room) + Scale(kGap);
  }
}

}  // namespace ui
