#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace shared {

// Whether a reader sees room above and below a block.
struct BlockMargins {
  std::optional<bool> above, below;  // nothing: it is not said
};
BlockMargins ReadBlockMargins(std::string_view style);

// Browsers part paragraphs by an empty line. Office programs write every line as a paragraph, and take the room away in
// its style or in that of its class.
class ParagraphMargins {
 public:
  void ReadSheet(std::string_view css);  // of a <style>
  BlockMargins Find(std::string_view classes, std::string_view style) const;

 private:
  std::map<std::string, BlockMargins, std::less<>> rules_;  // by "*", "p", ".class" and "p.class"
};

}  // namespace shared
