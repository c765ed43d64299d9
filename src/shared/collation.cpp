#include "shared/collation.h"

#include <unicode/coll.h>
#include <unicode/unistr.h>

#include <memory>

namespace shared {
namespace {

std::unique_ptr<const icu::Collator> MakeCollator() {
  UErrorCode status = U_ZERO_ERROR;
  std::unique_ptr<const icu::Collator> collator(icu::Collator::createInstance(icu::Locale::getChina(), status));
  return U_SUCCESS(status) ? std::move(collator) : nullptr;
}

icu::StringPiece ToPiece(std::string_view text) {
  return {text.data(), static_cast<int32_t>(text.size())};
}

}  // namespace

int CompareChinese(std::string_view a, std::string_view b) {
  static const std::unique_ptr<const icu::Collator> collator = MakeCollator();  // comparing does not change it
  if (!collator) return (a > b) - (a < b);
  UErrorCode status = U_ZERO_ERROR;
  return collator->compareUTF8(ToPiece(a), ToPiece(b), status);
}

bool ContainsInAnyCase(std::string_view text, std::string_view words) {
  return icu::UnicodeString::fromUTF8(ToPiece(text))
             .foldCase()
             .indexOf(icu::UnicodeString::fromUTF8(ToPiece(words)).foldCase()) >= 0;
}

}  // namespace shared
