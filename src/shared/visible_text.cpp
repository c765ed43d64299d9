/*
 * Cleans names, subjects and other text from strangers before it is shown, and finds names that
 * pose as another address. KeepVisible filters one character at a time, and KeepVisibleLine adds
 * the question whether anything is left to see. NamesOtherAddress compares plain lower-case copies
 * and leaves the name itself unchanged.
 */
#include "shared/visible_text.h"

#include <unicode/uchar.h>

#include "platform/base/ascii.h"
#include "shared/text.h"
#include "shared/typed_address.h"
#include "shared/utf8.h"

namespace shared {
namespace {

// Joiners, marks of direction and variants stay: Persian, Hebrew and emoji need them.
bool IsRemoved(char32_t c) {
  return c == 0xAD || c == 0x200B || c == 0xFEFF || (c >= 0x202A && c <= 0x202E) || (c >= 0x2060 && c <= 0x206F);
}

bool IsBlankLetter(char32_t c) {
  return c == 0x115F || c == 0x1160 || c == 0x2800 || c == 0x3164 || c == 0xFFA0;
}

// These stand above and below the letter before them.
bool IsMark(char32_t c) {
  const int8_t type = u_charType(static_cast<UChar32>(c));
  return type == U_NON_SPACING_MARK || type == U_ENCLOSING_MARK;
}

bool IsSeen(char32_t c) {
  // Ignorable characters that KeepVisible lets through, such as joiners, do not count: a name of
  // nothing else is as good as empty.
  return !IsWhitespace(c) && !u_hasBinaryProperty(static_cast<UChar32>(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

}  // namespace

std::string KeepVisible(std::string_view text) {
  constexpr int kMostMarks = 6;  // more would cover the lines around
  std::string visible;
  int marks = 0;
  for (size_t i = 0; i < text.size();) {
    const char32_t c = NextCharacter(text, &i);
    // Skipped before the marks are counted, so that a removed character between two marks does not
    // start the count anew.
    if (IsRemoved(c)) continue;
    // The count goes on through dropped marks and starts again at the next other character: of ten
    // marks on one letter the first six stay.
    marks = IsMark(c) ? marks + 1 : 0;
    if (marks > kMostMarks) continue;
    // Tabs and line breaks are below 0x20, so they become blanks too and the result has no such
    // breaks.
    const bool is_blank = c < 0x20 || (c >= 0x7F && c < 0xA0) || IsBlankLetter(c);
    AppendCharacter(is_blank ? U' ' : c, &visible);
  }
  return visible;
}

std::string KeepVisibleLine(std::string_view text) {
  std::string visible = KeepVisible(text);
  for (size_t i = 0; i < visible.size();) {
    if (IsSeen(NextCharacter(visible, &i))) return std::string(TrimAscii(visible));
  }
  return {};
}

bool NamesOtherAddress(std::string_view name, std::string_view address) {
  // A quick way out for ordinary names. The wide "@" counts as well, since MakePlain turns it into
  // the ASCII one.
  if (!name.contains('@') && !name.contains("\uFF20")) return false;
  std::string plain = platform::ToLowerAscii(MakePlain(name));
  const std::string own = platform::ToLowerAscii(address);
  // A name that repeats its own address is no deceit, so one occurrence is taken out before the
  // search.
  if (const size_t at = plain.find(own); at != plain.npos) plain.erase(at, own.size());
  return plain.find('.', plain.find('@')) != plain.npos;
}

}  // namespace shared
