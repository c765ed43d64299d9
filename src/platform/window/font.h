#pragma once

#include <compare>
#include <memory>
#include <string>
#include <vector>

namespace platform {

struct FontSpec {
  std::string face;  // "": the system's, which has Chinese
  int pixels = 12;
  bool bold = false, italic = false, underline = false;
  friend auto operator<=>(const FontSpec&, const FontSpec&) = default;
};

// Fonts exist while a DesktopLoop does; then any thread may use them.
class Font;
using FontPtr = std::shared_ptr<const Font>;
FontPtr GetFont(const FontSpec& spec);  // shared; never null: an unknown face gives the system's
int GetLineHeight(const FontPtr& font);
std::vector<std::string> GetFontFaces();  // as read at the first call; without those that only fill gaps

}  // namespace platform
