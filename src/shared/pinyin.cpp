/*
 * Turns names into the Latin letters by which they are typed, sorted and grouped. Sounds come from
 * a mapped table with one entry per Chinese character; GetSound puts the special sounds of family
 * names before it, and translation, sort keys and matching all go through GetSound. SpellName
 * joins this with RemoveAccents for names without Chinese characters. ICU does the decomposing and
 * the classing of characters, and without a table the rest still works on the characters
 * themselves.
 */
#include "shared/pinyin.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/base/ascii.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/file.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr char32_t kFirst = 0x4E00, kLast = 0x9FA5;

// Copies the bytes because `position` need not be aligned. The caller has to make sure that four
// bytes are left.
int32_t ReadInt(std::string_view data, size_t position) {
  int32_t value;
  std::memcpy(&value, data.data() + position, sizeof value);
  return value;
}

// "É" stands among the names with E. '#': it is no Latin letter.
char GetIndexLetter(std::string_view text) {
  size_t end = 0;
  icu::UnicodeString first;
  if (!text.empty()) first = static_cast<UChar32>(NextCharacter(text, &end));
  // More than one byte means that it is not ASCII. NFKD puts the base letter first, so "É" becomes
  // "E" and a mark, and the full-width "Ａ" becomes "A".
  if (end > 1) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* const normalizer = icu::Normalizer2::getNFKDInstance(status);
    if (U_SUCCESS(status)) first = normalizer->normalize(first, status);
  }
  const char16_t letter = first.isEmpty() ? u'#' : first[0];
  if (letter >= 'a' && letter <= 'z') return static_cast<char>(letter - 32);
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter) : '#';
}

// Some characters sound otherwise where they are the name of a family, before one or two others. "" for all else.
std::string_view FindFamilySound(std::string_view text) {
  constexpr std::pair<char32_t, std::string_view> kFamilies[] = {
      {U'单', "shan"}, {U'解', "xie"}, {U'查', "zha"}, {U'覃', "qin"}, {U'朴', "piao"}, {U'区', "ou"}, {U'缪', "miao"}};
  size_t end = 0;
  const char32_t first = text.empty() ? 0 : NextCharacter(text, &end);
  const auto* const family = std::ranges::find(kFamilies, first, &std::pair<char32_t, std::string_view>::first);
  if (family == std::end(kFamilies) || text.starts_with("单位")) return {};
  int length = 1;
  // Counts the Chinese characters at the start and stops at the first other one. "区" alone gives 1
  // and "查" with three more gives 4, so both keep the sound of the table; a blank and a Latin name
  // behind do not count.
  for (char32_t next = first; end < text.size(); ++length) {
    next = NextCharacter(text, &end);
    if (next < kFirst || next > kLast) break;
  }
  return length == 2 || length == 3 ? family->second : "";
}

}  // namespace

PinyinTranslator* PinyinTranslator::GetInstance() {
  return platform::Lazy<PinyinTranslator>::Get();
}

std::string PinyinTranslator::GetDataPath() {
  return platform::JoinPath(platform::GetKnownFolder(platform::KnownFolder::kLibrary), "data/translation.bin");
}

PinyinTranslator::PinyinTranslator(const std::string& table_path) {
  // With both views empty, Lookup finds every position out of range and returns "".
  if (!Load(table_path)) offsets_ = pool_ = {};
}

bool PinyinTranslator::Load(const std::string& path) {
  file_ = platform::MappedFile::Open(path);
  if (!file_) {
    LOG(ERROR) << "Load: Open pinyin file error!";
    return false;
  }
  const std::string_view data = file_->data();
  if (data.size() < 1024) {
    LOG(ERROR) << "Load: Not a valid pinyin file?!";
    return false;
  }
  // In 64 bits, since four times a large count would overflow 32 bits and could slip through the
  // check of the size below.
  const int64_t count = ReadInt(data, 0), pool_size = ReadInt(data, 4);
  if (count <= 0 || pool_size <= 0) {
    LOG(ERROR) << "Load: Pingyin file format error 3";
    return false;
  }
  if (8 + 4 * count + pool_size > static_cast<int64_t>(data.size())) {
    LOG(ERROR) << "Load: Pingyin file out of range";
    return false;
  }
  // Both views point into the mapping, so `file_` must live as long as they do. They are set only
  // after all checks.
  offsets_ = data.substr(8, 4 * count);
  pool_ = data.substr(8 + 4 * count, pool_size);
  return true;
}

std::string_view PinyinTranslator::Lookup(char32_t character) const {
  if (character < kFirst || character > kLast) return {};
  const size_t position = 4 * size_t{character - kFirst};
  // The table may end before kLast. Position and size are both multiples of 4, so a position
  // inside leaves a whole entry to read: U+4E01 has the bytes 4 to 7.
  if (position >= offsets_.size()) return {};
  // Unsigned, so that a negative offset becomes a huge one and fails the next check.
  const auto offset = static_cast<uint32_t>(ReadInt(offsets_, position));
  if (offset >= pool_.size()) return {};
  const std::string_view rest = pool_.substr(offset);
  return rest.substr(0, rest.find('\0'));
}

std::string_view PinyinTranslator::GetSound(std::string_view text, size_t start, char32_t character) const {
  // Only the first character can be a family name; further on the same character has its usual
  // sound.
  const std::string_view family = start == 0 ? FindFamilySound(text) : "";
  return family.empty() ? Lookup(character) : family;
}

std::string PinyinTranslator::GetSortKey(std::string_view text) const {
  std::string key;
  for (size_t i = 0; i < text.size();) {
    // Kept apart because NextCharacter moves `i` within the call below, and the order in which
    // arguments are evaluated is not fixed.
    const size_t start = i;
    const std::string_view sound = GetSound(text, start, NextCharacter(text, &i));
    const std::string_view character = text.substr(start, i - start);
    // '\1' sorts before letters, so "li" ends up before "lin". Without it the bytes of the
    // character would follow "li" directly, and those are greater than "n".
    key.append(sound.empty() ? character : sound).append(1, '\1').append(character).append(1, '\1');
  }
  return key;
}

bool PinyinTranslator::BeginsWithSyllables(std::string_view name, std::string_view typed) const {
  for (size_t i = 0; i < name.size() && !typed.empty();) {
    const size_t start = i;
    const char32_t character = NextCharacter(name, &i);
    const std::string_view sound = GetSound(name, start, character);
    if (sound.empty()) return false;
    // "li n" for "李娜": "li" is taken off, here the blank goes, and "na" begins with "n". For "李"
    // alone the blank in "li " is left over at the end, which gives false.
    if (start > 0 && typed[0] == ' ') typed.remove_prefix(1);
    if (sound.starts_with(typed)) return true;
    if (!typed.starts_with(sound)) return false;
    typed.remove_prefix(sound.size());
  }
  // `typed` is empty here only if it came so, as a sound that uses up the rest has already
  // returned true; it then fits any name but an empty one.
  return typed.empty() && !name.empty();
}

bool PinyinTranslator::Translate(std::string_view text, std::string* full, std::string* initials,
                                 std::string* index_letter) const {
  std::string letters, firsts;
  bool found = false;
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    const char32_t character = NextCharacter(text, &i);
    if (character == '\t') continue;
    if (const std::string_view pinyin = GetSound(text, start, character); !pinyin.empty()) {
      letters += pinyin;
      firsts += pinyin[0];
      found = true;
    } else {
      letters += text.substr(start, i - start);
      firsts += text.substr(start, i - start);
    }
  }
  *index_letter = GetIndexLetter(letters);
  // `full` and `initials` stay untouched here, which SpellName relies on to leave them empty. The
  // index letter is already set, from the translated text, so "张" stands under Z.
  if (!found) return false;
  *full = std::move(letters);
  *initials = std::move(firsts);
  return true;
}

std::string GetInitial(std::string_view name) {
  std::string first;
  for (size_t i = 0; i < name.size();) {
    const char32_t character = NextCharacter(name, &i);
    const auto code = static_cast<UChar32>(character);
    // The first sign that is no blank is kept in case nothing better comes: "'Bob" holds the quote
    // until "B" replaces it and ends the search, while "(*)" gives "(".
    if (!u_isalnum(code) && (!first.empty() || IsWhitespace(character))) continue;
    first.clear();
    AppendCharacter(static_cast<char32_t>(u_toupper(code)), &first);
    if (u_isalnum(code)) break;
  }
  return first;
}

std::string RemoveAccents(std::string_view text) {
  if (std::ranges::all_of(text, [](char c) { return static_cast<signed char>(c) >= 0; })) return std::string(text);
  // Unicode does not decompose these letters, so they need a list.
  constexpr std::pair<char32_t, const char*> kWhole[] = {{U'ß', "ss"}, {U'ø', "o"},  {U'Ø', "O"},  {U'ł', "l"},
                                                         {U'Ł', "L"},  {U'đ', "d"},  {U'Đ', "D"},  {U'ı', "i"},
                                                         {U'æ', "ae"}, {U'Æ', "Ae"}, {U'œ', "oe"}, {U'Œ', "Oe"}};
  constexpr char32_t kFirstLatin = 0xC0, kLastLatin = 0x24F, kFirstVietnamese = 0x1E00, kLastVietnamese = 0x1EFF;
  constexpr char32_t kFirstMark = 0x300, kLastMark = 0x36F;
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* const normalizer = icu::Normalizer2::getNFDInstance(status);
  std::string plain;
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    const char32_t character = NextCharacter(text, &i);
    const auto whole = std::ranges::find(kWhole, character, &std::pair<char32_t, const char*>::first);
    icu::UnicodeString parts;
    if (whole != std::end(kWhole)) {
      plain += whole->second;
    } else if (character >= kFirstMark && character <= kLastMark) {
      // Text may come already decomposed, as "e" and a separate accent; dropping the accent leaves
      // the "e".
      continue;
    } else if (((character >= kFirstLatin && character <= kLastLatin) ||
                (character >= kFirstVietnamese && character <= kLastVietnamese)) &&
               U_SUCCESS(status) && normalizer->getDecomposition(static_cast<UChar32>(character), parts) &&
               parts[0] < 0x80) {
      plain += static_cast<char>(parts[0]);
    } else {
      plain += text.substr(start, i - start);
    }
  }
  return plain;
}

NameSpelling SpellName(std::string_view name) {
  NameSpelling spelling;
  const bool chinese =
      PinyinTranslator::GetInstance()->Translate(name, &spelling.full, &spelling.initials, &spelling.index_letter);
  // A translated name is compared with itself and so keeps its pinyin. "Jürgen" becomes "jurgen"
  // in both fields; "Bob" loses nothing and leaves them empty.
  if (const std::string plain = chinese ? std::string(name) : RemoveAccents(name); plain != name) {
    spelling.full = spelling.initials = platform::ToLowerAscii(plain);
  }
  return spelling;
}

}  // namespace shared
