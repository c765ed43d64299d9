/*
 * Trims, splits, replaces and formats text, and reads numbers from attribute values.
 * FormatArguments walks the format: ReadPlace parses what follows a percent sign, WriteArgument
 * writes the next argument by its own type, and Pad brings it to its width. The readers share
 * TakeInt, which eats one number and one separator from the view, so that points and rectangles
 * are just repeated calls.
 */
#include "ui/framework/string_util.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "shared/utf8.h"

namespace ui {
namespace {

constexpr int kMostPixels = 99'999'999;  // several of them can be scaled and added

bool IsTrimmed(char c) {
  // Without the cast the bytes of non-ASCII UTF-8 characters could be negative and would count as
  // control characters.
  return c == ' ' || static_cast<unsigned char>(c) <= 29;
}

// What stands between "%" and the letter that ends a place.
struct Place {
  bool left = false, zeros = false, plus = false;
  // A precision of -1 means that none was given; "%.f" gives 0, which is different.
  int width = 0, precision = -1;
  char type = 0;
  size_t end = 0;
};

// `at`: behind the "%". A type of 0: this is no place.
Place ReadPlace(std::string_view format, size_t at) {
  Place place;
  // A blank and "#" are accepted here but have no effect.
  for (; at < format.size() && std::string_view("-0+ #").find(format[at]) != format.npos; ++at) {
    place.left |= format[at] == '-';
    place.zeros |= format[at] == '0';
    place.plus |= format[at] == '+';
  }
  const auto read_number = [&](int* number) {
    // The value stops at 200 while the remaining digits are still read. A huge width can thus
    // neither overflow nor pad without end, and WriteNumber relies on the limit for its buffer.
    for (*number = 0; at < format.size() && format[at] >= '0' && format[at] <= '9'; ++at) {
      *number = std::min(*number * 10 + format[at] - '0', 200);
    }
  };
  read_number(&place.width);
  if (at < format.size() && format[at] == '.') {
    ++at;
    read_number(&place.precision);
  }
  while (at < format.size() && std::string_view("hlLqjzt").find(format[at]) != format.npos) ++at;
  // Length marks, here and in the loop above, are skipped, because the argument already carries
  // its own type.
  for (const std::string_view length : {"I64", "I32"}) {
    if (format.substr(at).starts_with(length)) at += length.size();
  }
  if (at < format.size() && std::string_view("diuxXoeEfFgGcCsSp").find(format[at]) != format.npos) {
    place.type = format[at];
    place.end = at + 1;
  }
  return place;
}

std::string WriteNumber(const Place& place, double value) {
  const bool scientific = place.type == 'e' || place.type == 'E', shortest = place.type == 'g' || place.type == 'G';
  const char* const format = scientific ? "%.*e" : shortest ? "%.*g" : "%.*f";
  // Holds the longest "%.*f": a sign, 309 digits, a point and 200 decimals are 511 characters,
  // plus the closing zero.
  char digits[512];
  const int length = snprintf(digits, sizeof digits, format, place.precision < 0 ? 6 : place.precision, value);
  // snprintf returns the length it wanted, or a negative number on failure, so the result is held
  // within the buffer.
  return std::string(digits, std::min<size_t>(std::max(length, 0), sizeof digits - 1));
}

template <class T>
std::string WriteInteger(const Place& place, T value) {
  if (place.type == 'c' || place.type == 'C') {
    std::string character;
    shared::AppendCharacter(static_cast<char32_t>(value), &character);
    return character;
  }
  if (std::string_view("eEfFgG").find(place.type) != std::string_view::npos) {
    return WriteNumber(place, static_cast<double>(value));
  }
  char digits[32];
  if (place.type == 'x' || place.type == 'X') {
    // A negative number shows its 64-bit pattern: -1 becomes sixteen times "f".
    snprintf(digits, sizeof digits, place.type == 'x' ? "%llx" : "%llX", static_cast<unsigned long long>(value));
    return digits;
  }
  return std::to_string(value);
}

std::string WriteArgument(const Place& place, const FormatArgument& argument) {
  if (const auto* text = std::get_if<std::string_view>(&argument)) {
    // For a text the precision is the most it may take, counted in UTF-16 units as the width is in
    // Pad.
    return std::string(place.precision < 0 ? *text : shared::Utf16Prefix(*text, place.precision));
  }
  std::string text;
  if (const auto* number = std::get_if<double>(&argument)) {
    text = WriteNumber(place, *number);
  } else if (const auto* integer = std::get_if<int64_t>(&argument)) {
    text = WriteInteger(place, *integer);
  } else {
    text = WriteInteger(place, std::get<uint64_t>(argument));
  }
  if (place.plus && !text.starts_with('-')) text.insert(0, 1, '+');
  return text;
}

void Pad(const Place& place, bool is_text, std::string* text) {
  const int missing = place.width - shared::Utf16Length(*text);
  if (missing <= 0) return;
  if (place.left) {
    text->append(missing, ' ');
  } else if (place.zeros && !is_text) {
    // The condition is the position, 1 behind a sign and 0 without one: -42 in "%05d" becomes
    // "-0042".
    text->insert(text->starts_with('-') || text->starts_with('+'), missing, '0');
  } else {
    text->insert(0, missing, ' ');
  }
}

// Moves behind the number and the one character that separates it from the next.
int TakeInt(std::string_view* value) {
  while (!value->empty() && static_cast<unsigned char>(value->front()) <= ' ') value->remove_prefix(1);
  // from_chars takes a minus but no plus.
  if (value->starts_with('+')) value->remove_prefix(1);
  int number = 0;
  const auto result = std::from_chars(value->data(), value->data() + value->size(), number);
  // "10,20" leaves "20". Without a number the pointer stays at the start, so just one character
  // goes and 0 is returned: "1,,3" reads as 1, 0, 3. A number too large for an int also gives 0,
  // with its digits consumed.
  value->remove_prefix(std::min<size_t>(result.ptr - value->data() + 1, value->size()));
  return number;
}

int TakePixels(std::string_view* value) {
  // At this limit twenty lengths still add up within an int.
  return std::clamp(TakeInt(value), -kMostPixels, kMostPixels);
}

}  // namespace

std::string_view Trim(std::string_view text) {
  while (!text.empty() && IsTrimmed(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsTrimmed(text.back())) text.remove_suffix(1);
  return text;
}

int ReplaceAll(std::string_view from, std::string_view to, std::string* text) {
  // An empty text is found everywhere without moving `begin`, so the loop would not end.
  if (from.empty()) return 0;
  int count = 0;
  std::string result;
  size_t begin = 0;
  for (size_t at; (at = text->find(from, begin)) != text->npos; begin = at + from.size(), ++count) {
    result.append(*text, begin, at - begin).append(to);
  }
  if (count > 0) *text = result.append(*text, begin);
  return count;
}

std::vector<std::string> SplitString(std::string_view text, std::string_view delimiters) {
  std::vector<std::string> pieces;
  for (size_t begin = 0; (begin = text.find_first_not_of(delimiters, begin)) != text.npos;) {
    // The last piece has no delimiter behind it, so its end is the end of the text.
    const size_t end = std::min(text.find_first_of(delimiters, begin), text.size());
    pieces.emplace_back(text.substr(begin, end - begin));
    begin = end;
  }
  return pieces;
}

std::string FormatArguments(std::string_view format, const std::vector<FormatArgument>& arguments) {
  std::string result;
  size_t next = 0;
  for (size_t at = 0; at < format.size();) {
    const size_t percent = std::min(format.find('%', at), format.size());
    result.append(format, at, percent - at);
    at = percent;
    if (at == format.size()) break;
    if (format.substr(at).starts_with("%%")) {
      result += '%';
      at += 2;
      continue;
    }
    const Place place = ReadPlace(format, at + 1);
    // The percent sign is copied alone and the characters behind it follow as plain text. "%s and
    // %s" with one argument thus keeps its second "%s".
    if (!place.type || next == arguments.size()) {
      result += format[at++];
      continue;
    }
    const FormatArgument& argument = arguments[next++];
    std::string text = WriteArgument(place, argument);
    Pad(place, std::holds_alternative<std::string_view>(argument), &text);
    result += text;
    at = place.end;
  }
  return result;
}

int ReadInt(std::string_view value) {
  return TakeInt(&value);
}

int ReadPixels(std::string_view value) {
  return TakePixels(&value);
}

Point ReadPoint(std::string_view value) {
  const int x = TakePixels(&value);
  return {x, TakePixels(&value)};
}

Size ReadSize(std::string_view value) {
  const Point point = ReadPoint(value);
  return {point.x, point.y};
}

Rect ReadRect(std::string_view value) {
  Rect rect;
  // The list gives the order of the numbers in the value. "5,6" sets left and top and leaves the
  // others 0.
  for (int Rect::*side : {&Rect::left, &Rect::top, &Rect::right, &Rect::bottom}) rect.*side = TakePixels(&value);
  return rect;
}

}  // namespace ui
