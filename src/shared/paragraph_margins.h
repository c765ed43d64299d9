#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace shared {

// Whether a reader sees an empty line above and below a paragraph. Browsers show one; office programs write every line
// as a paragraph, and take the room away in its style or in that of its class.
class ParagraphMargins {
 public:
  struct Sides {
    std::optional<bool> above, below;  // nothing: it is not said
  };

  void ReadSheet(std::string_view css);  // of a <style>
  Sides Find(std::string_view classes, std::string_view style) const;

 private:
  std::map<std::string, Sides, std::less<>> rules_;  // by "*", "p", ".class" and "p.class"
};

}  // namespace shared
