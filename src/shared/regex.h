#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace shared {

// A compiled regular expression with Unicode's letters. A pattern that does not compile matches nothing.
class RegexHolder {
 public:
  explicit RegexHolder(std::string_view pattern);
  ~RegexHolder();
  bool FindsAtLeast(std::string_view text, int count) const;

 private:
  struct Pattern;
  std::unique_ptr<const Pattern> pattern_;
};

bool TextHasEnoughWords(std::string_view text, int count);  // Latin ones, of two letters and more

}  // namespace shared
