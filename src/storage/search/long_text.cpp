/*
 * Shortens a text of more than 256 KB. The beginning stays, what follows is judged in pieces of
 * about 64 KB, and pieces with too many numbers are dropped. A piece ends behind a word unless
 * that word is very long, and what stays is moved forward within the same string.
 */
#include "storage/search/long_text.h"

#include <algorithm>
#include <string_view>

namespace storage {
namespace {

constexpr size_t kBeginning = 256 << 10, kPiece = 64 << 10;

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

bool IsAsciiWord(char c) {
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// In a book one letter of a hundred belongs to a number, in a log every third.
bool IsMostlyNumbers(std::string_view text) {
  // Above a fifth is too much: of 1000 letters 200 may belong to numbers, 201 may not.
  constexpr size_t kShare = 5;
  size_t letters = 0, in_numbers = 0;
  for (size_t at = 0; at < text.size();) {
    const size_t begin = at;
    bool has_digit = false;
    for (; at < text.size() && IsAsciiWord(text[at]); ++at) has_digit |= IsDigit(text[at]);
    letters += at - begin;
    if (has_digit) in_numbers += at - begin;
    // Bytes outside ASCII count one by one, so a character of three bytes weighs as much as three
    // letters.
    if (at < text.size()) letters += static_cast<signed char>(text[at++]) < 0;
  }
  return in_numbers * kShare > letters;
}

// Behind the word or character that stands there.
size_t FindBreak(std::string_view text, size_t at) {
  constexpr size_t kLongestWord = 1000;
  const size_t last = std::min(text.size(), at + kLongestWord);
  while (at < last && (IsAsciiWord(text[at]) || (text[at] & 0xC0) == 0x80)) ++at;
  return std::min(at, text.size());
}

}  // namespace

std::string LeaveOutNumbers(std::string text) {
  if (text.size() <= kBeginning) return text;
  size_t begin = FindBreak(text, kBeginning), kept = begin;
  while (begin < text.size()) {
    // A rest below 128 KB is not split again and stays whatever it holds.
    const bool is_last = text.size() - begin < 2 * kPiece;
    const size_t end = is_last ? text.size() : FindBreak(text, begin + kPiece);
    if (is_last || !IsMostlyNumbers(std::string_view(text).substr(begin, end - begin))) {
      std::copy(text.begin() + begin, text.begin() + end, text.begin() + kept);
      kept += end - begin;
    }
    begin = end;
  }
  text.resize(kept);
  return text;
}

}  // namespace storage
