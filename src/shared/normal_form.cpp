#include "shared/normal_form.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/utf16.h>

#include "shared/utf8.h"

namespace shared {
namespace {

// Calls use(begin, end) for one piece after the other. next(&at): the character there, behind which `at` moves.
void ForEachPiece(const icu::Normalizer2& form, size_t size, auto next, auto use) {
  constexpr size_t kMostMarks = 30;
  if (size <= kMostMarks) return use(size_t{0}, size);  // nearly every word
  for (size_t begin = 0, end = 0; begin < size; begin = end) {
    // Also what is no mark may become one, or nothing, so that marks on both sides are sorted together.
    for (size_t marks = 0; end < size && marks < kMostMarks;)
      marks = form.hasBoundaryBefore(next(&end)) ? 0 : marks + 1;
    use(begin, end);
  }
}

}  // namespace

void FoldCase(std::string_view text, std::string* folded) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const folder = icu::Normalizer2::getNFKCCasefoldInstance(status);
  if (U_FAILURE(status)) return;
  const std::string valid = ToValidUtf8(text);
  icu::StringByteSink<std::string> sink(folded);
  ForEachPiece(
      *folder, valid.size(), [&](size_t* at) { return static_cast<UChar32>(NextCharacter(valid, at)); },
      [&](size_t begin, size_t end) {
        const icu::StringPiece piece(valid.data() + begin, static_cast<int32_t>(end - begin));
        folder->normalizeUTF8(0, piece, sink, nullptr, status);
      });
}

std::u16string Compose(std::u16string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const composer = icu::Normalizer2::getNFCInstance(status);
  if (U_FAILURE(status)) return std::u16string(text);
  std::u16string composed;
  const auto next = [&](size_t* at) {
    UChar32 character;
    U16_NEXT(text, *at, text.size(), character);
    return character;
  };
  ForEachPiece(*composer, text.size(), next, [&](size_t begin, size_t end) {
    const icu::UnicodeString piece(false, text.data() + begin, static_cast<int32_t>(end - begin));  // no copy
    const icu::UnicodeString normal = composer->normalize(piece, status);
    const icu::UnicodeString& result = U_SUCCESS(status) ? normal : piece;
    composed.append(result.getBuffer(), result.length());
  });
  return composed;
}

}  // namespace shared
