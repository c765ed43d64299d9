/*
 * Compiles a pattern once with ICU and counts its matches in UTF-8 texts, which are turned into
 * UTF-16 for each search.
 */
#include "shared/regex.h"

#include <unicode/regex.h>

namespace shared {
namespace {

icu::UnicodeString ToUnits(std::string_view text) {
  return icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())));
}

}  // namespace

struct RegexHolder::Pattern {
  std::unique_ptr<icu::RegexPattern> compiled;
};

RegexHolder::RegexHolder(std::string_view pattern) {
  UErrorCode status = U_ZERO_ERROR;
  UParseError error;
  std::unique_ptr<icu::RegexPattern> compiled(icu::RegexPattern::compile(ToUnits(pattern), error, status));
  // On a syntax error pattern_ stays null, which FindsAtLeast takes as no match.
  if (U_SUCCESS(status)) pattern_.reset(new Pattern{std::move(compiled)});
}

RegexHolder::~RegexHolder() = default;

bool RegexHolder::FindsAtLeast(std::string_view text, int count) const {
  if (count <= 0) return true;
  if (!pattern_) return false;
  UErrorCode status = U_ZERO_ERROR;
  const icu::UnicodeString units = ToUnits(text);
  const std::unique_ptr<icu::RegexMatcher> matcher(pattern_->compiled->matcher(units, status));
  // Each find goes on behind the last match, so matches do not overlap, and the search ends at the
  // one that fills the count.
  while (U_SUCCESS(status) && matcher->find(status)) {
    if (--count == 0) return U_SUCCESS(status);
  }
  return false;
}

bool TextHasEnoughWords(std::string_view text, int count) {
  // Compiled at the first call and kept. "a bc def" has two matches, "bc" and "def", as a lone
  // letter lacks the \w+ after it.
  static const RegexHolder words(R"(([a-zA-Z])\w+)");
  return words.FindsAtLeast(text, count);
}

}  // namespace shared
