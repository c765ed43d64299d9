/*
 * Orders names by the ICU collation rules for China, and counts words by plain search once text
 * and words have gone through the same folding.
 */
#include "shared/collation.h"

#include <unicode/coll.h>

#include <algorithm>
#include <memory>
#include <string>

#include "shared/normal_form.h"
#include "shared/pinyin.h"
#include "shared/text.h"

namespace shared {
namespace {

std::unique_ptr<const icu::Collator> MakeCollator() {
  UErrorCode status = U_ZERO_ERROR;
  std::unique_ptr<const icu::Collator> collator(icu::Collator::createInstance(icu::Locale::getChina(), status));
  return U_SUCCESS(status) ? std::move(collator) : nullptr;
}

// Comparing a row of marks takes the square of its length.
icu::StringPiece GetBeginning(std::string_view name) {
  constexpr size_t kMostBytes = 1000;
  return {name.data(), static_cast<int32_t>(std::min(name.size(), kMostBytes))};
}

std::string Fold(std::string_view text) {
  std::string folded;
  FoldCase(text, &folded);
  folded = RemoveAccents(folded);
  NormalizeWhitespace(&folded);
  return folded;
}

}  // namespace

int CompareChinese(std::string_view a, std::string_view b) {
  static const std::unique_ptr<const icu::Collator> collator = MakeCollator();  // comparing does not change it
  // Without a collator, names fall back to the order of their bytes, still as -1, 0 or 1. With
  // one, names that differ only beyond the first 1000 bytes compare as equal.
  if (!collator) return (a > b) - (a < b);
  UErrorCode status = U_ZERO_ERROR;
  return collator->compareUTF8(GetBeginning(a), GetBeginning(b), status);
}

int CountWords(std::string_view text, std::string_view words) {
  const std::string wanted = Fold(words), folded = wanted.empty() ? std::string() : Fold(text);
  int count = 0;
  // Matches do not overlap: "aa" is once in "aaa". Empty words must stay out, since they would be
  // found everywhere and never move `at` forward.
  for (size_t at = 0; !wanted.empty() && (at = folded.find(wanted, at)) != std::string::npos; at += wanted.size())
    ++count;
  return count;
}

}  // namespace shared
