#include "storage/search/tokenizer.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <array>
#include <string>

#include "shared/normal_form.h"
#include "shared/utf8.h"

namespace storage {
namespace {

// Stand before the first and the last part of an address. In front, so that a word's beginning finds it only once.
constexpr char kFirstEdge = '\x01', kLastEdge = '\x02';
constexpr int kMostQueryWords = 256;

enum Class { kSeparator, kLetter, kSingle, kExtension };  // kExtension belongs to what stands before it

constexpr bool IsAsciiWord(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// Most of what is a word of its own: kana, ideographs, Hangul syllables. They stand in the index as they are.
constexpr bool IsCommonSingle(char32_t character) {
  return (character >= 0x4E00 && character <= 0x9FFF) || (character >= 0x3041 && character <= 0x3096) ||
         (character >= 0x30A1 && character <= 0x30FA) || (character >= 0xAC00 && character <= 0xD7A3);
}

Class ClassifyRare(UChar32 character) {
  constexpr UChar32 kSoundMark = 0x30FC, kHalfSoundMark = 0xFF70, kHalfVoiceMark = 0xFF9E, kHalfHighMark = 0xFF9F;
  constexpr UChar32 kZeroWidthSpace = 0x200B;
  const uint32_t category = U_GET_GC_MASK(character);
  const int syllable = u_getIntPropertyValue(character, UCHAR_HANGUL_SYLLABLE_TYPE);
  if ((category & U_GC_M_MASK) || character == kHalfVoiceMark || character == kHalfHighMark ||
      syllable == U_HST_VOWEL_JAMO || syllable == U_HST_TRAILING_JAMO) {
    return kExtension;
  }
  if (u_hasBinaryProperty(character, UCHAR_DEFAULT_IGNORABLE_CODE_POINT)) {
    return character == kZeroWidthSpace ? kSeparator : kExtension;  // a soft hyphen, a joiner
  }
  if (!(category & (U_GC_L_MASK | U_GC_N_MASK))) return kSeparator;
  if (character == kSoundMark || character == kHalfSoundMark) return kSingle;
  UErrorCode status = U_ZERO_ERROR;
  switch (uscript_getScript(character, &status)) {
    case USCRIPT_HAN:
    case USCRIPT_HIRAGANA:
    case USCRIPT_KATAKANA:
    case USCRIPT_HANGUL:
      return kSingle;
    default:
      return kLetter;
  }
}

Class Classify(char32_t character) {
  if (character < 0x80) return IsAsciiWord(static_cast<char>(character)) ? kLetter : kSeparator;
  return IsCommonSingle(character) ? kSingle : ClassifyRare(static_cast<UChar32>(character));
}

struct Word {
  size_t begin = 0, end = 0;
};

// The first one behind the given one. False: none.
bool FindNextWord(std::string_view text, Word* word) {
  size_t i = word->end;
  Class first = kSeparator;
  while (i < text.size() && (first == kSeparator || first == kExtension)) {
    word->begin = i;
    first = Classify(shared::NextCharacter(text, &i));
  }
  word->end = i;
  while (i < text.size()) {
    const Class next = Classify(shared::NextCharacter(text, &i));
    if (next != kExtension && (next != kLetter || first != kLetter)) break;
    word->end = i;
  }
  return first == kLetter || first == kSingle;
}

// Small letters of the usual width, composed.
void Fold(std::string_view word, std::string* folded) {
  folded->assign(word);
  bool ascii = true;
  for (char& c : *folded) {
    if (c >= 'A' && c <= 'Z') c |= 0x20;
    ascii &= static_cast<signed char>(c) >= 0;
  }
  size_t i = 0;
  if (ascii || (word.size() == 3 && IsCommonSingle(shared::NextCharacter(word, &i)))) return;
  folded->clear();
  shared::FoldCase(word, folded);
}

// What stands behind that is no word any more. It is cut here and in what is looked for alike.
void CutLongWord(std::string* folded) {
  constexpr size_t kLongest = 1000;
  if (folded->size() <= kLongest) return;
  size_t end = kLongest;
  while ((*folded)[end] & 0x80 && !((*folded)[end] & 0x40)) --end;  // inside a character
  folded->resize(end);
}

// From the first letter or digit to the last.
Word TrimToWords(std::string_view text, Word range) {
  while (range.begin < range.end && !IsAsciiWord(text[range.begin])) ++range.begin;
  while (range.begin < range.end && !IsAsciiWord(text[range.end - 1])) --range.end;
  return range;
}

// The first e-mail address behind the given one; one in other scripts is none. npos: none.
Word FindNextAddress(std::string_view text, const Word& last) {
  constexpr std::string_view kLocalMarks = ".!#$%&'*+-/=?^_`{|}~", kDomainMarks = ".-";
  size_t from = last.end;
  for (size_t at; (at = text.find('@', from)) != text.npos; from = at + 1) {
    Word local{at, at}, domain{at + 1, at + 1};
    while (local.begin > from && (IsAsciiWord(text[local.begin - 1]) || kLocalMarks.contains(text[local.begin - 1]))) {
      --local.begin;
    }
    while (domain.end < text.size() && (IsAsciiWord(text[domain.end]) || kDomainMarks.contains(text[domain.end]))) {
      ++domain.end;
    }
    local = TrimToWords(text, local);
    domain = TrimToWords(text, domain);
    if (local.begin < local.end && domain.begin < domain.end) return {local.begin, domain.end};
  }
  return {text.npos, text.npos};
}

class SearchTokenizer final : public platform::sql::Tokenizer {
 public:
  bool Tokenize(Purpose purpose, std::string_view text, platform::sql::TokenSink* sink) override {
    const bool is_query = purpose == kQuery || purpose == kPrefixQuery;
    const bool with_edges = purpose == kDocument || purpose == kQuery;
    Word word, address;
    if (with_edges) address = FindNextAddress(text, address);
    for (int count = 0; FindNextWord(text, &word); ++count) {
      if (is_query && count == kMostQueryWords) break;
      Fold(text.substr(word.begin, word.end - word.begin), &folded_);
      if (folded_.empty()) continue;
      CutLongWord(&folded_);
      const int begin = static_cast<int>(word.begin), end = static_cast<int>(word.end);
      while (with_edges && address.end <= word.begin) address = FindNextAddress(text, address);
      const bool is_first = with_edges && word.begin <= address.begin && address.begin < word.end;
      const bool is_last = with_edges && word.begin < address.end && address.end <= word.end;
      const bool is_edge = is_first || is_last;
      // What is looked for is the edge; the index has both.
      if ((!is_edge || purpose == kDocument) && !sink->Add(folded_, begin, end)) return false;
      if (is_first && !sink->Add(kFirstEdge + folded_, begin, end, purpose == kDocument)) return false;
      if (is_last && !sink->Add(kLastEdge + folded_, begin, end, purpose == kDocument)) return false;
    }
    return true;
  }

 private:
  std::string folded_;  // kept for its memory
};

}  // namespace

std::unique_ptr<platform::sql::Tokenizer> MakeSearchTokenizer() {
  return std::make_unique<SearchTokenizer>();
}

size_t GetLastWordSize(std::string_view text) {
  struct LastWord final : platform::sql::TokenSink {
    bool Add(std::string_view token, int, int, bool) override {
      size = token.size();
      return true;
    }
    size_t size = 0;
  } last;
  SearchTokenizer().Tokenize(platform::sql::Tokenizer::kPrefixQuery, text, &last);
  return last.size;
}

size_t GetTypedPart(std::string_view word, size_t size) {
  size_t end = 0, folded_size = 0;
  std::string folded;
  while (end < word.size()) {
    size_t next = end;
    const Class kind = Classify(shared::NextCharacter(word, &next));
    if (folded_size >= size && kind != kExtension) break;
    Fold(word.substr(end, next - end), &folded);
    folded_size += folded.size();
    end = next;
  }
  return end;
}

}  // namespace storage
