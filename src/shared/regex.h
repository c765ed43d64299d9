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
  bool Matches(std::string_view text) const;  // the whole text; an empty one never
  bool FindsAtLeast(std::string_view text, int count) const;

 private:
  struct Pattern;
  std::unique_ptr<const Pattern> pattern_;
};

bool RegexMatches(std::string_view text, std::string_view pattern);
bool RegexFindAtLeast(std::string_view text, std::string_view pattern, int count);
bool TextHasEnoughWords(std::string_view text, int count);  // Latin ones, of two letters and more

}  // namespace shared
