#include "shared/collation.h"

#include <unicode/bytestream.h>
#include <unicode/coll.h>
#include <unicode/normalizer2.h>

#include <memory>
#include <string>

#include "shared/pinyin.h"
#include "shared/text.h"
#include "shared/utf8.h"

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

std::string Fold(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const folder = icu::Normalizer2::getNFKCCasefoldInstance(status);
  std::string folded;
  icu::StringByteSink<std::string> sink(&folded);
  if (U_SUCCESS(status)) folder->normalizeUTF8(0, ToPiece(ToValidUtf8(text)), sink, nullptr, status);
  folded = RemoveAccents(folded);
  NormalizeWhitespace(&folded);
  return folded;
}

}  // namespace

int CompareChinese(std::string_view a, std::string_view b) {
  static const std::unique_ptr<const icu::Collator> collator = MakeCollator();  // comparing does not change it
  if (!collator) return (a > b) - (a < b);
  UErrorCode status = U_ZERO_ERROR;
  return collator->compareUTF8(ToPiece(a), ToPiece(b), status);
}

int CountWords(std::string_view text, std::string_view words) {
  const std::string wanted = Fold(words), folded = wanted.empty() ? std::string() : Fold(text);
  int count = 0;
  for (size_t at = 0; !wanted.empty() && (at = folded.find(wanted, at)) != std::string::npos; at += wanted.size())
    ++count;
  return count;
}

}  // namespace shared
