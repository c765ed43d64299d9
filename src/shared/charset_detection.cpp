#include <unicode/ucsdet.h>

#include <algorithm>
#include <memory>
#include <numeric>

#include "platform/base/ascii.h"
#include "shared/charset.h"
#include "shared/utf8.h"

namespace shared {
namespace {

bool In(uint8_t byte, int low, int high) {
  return byte >= low && byte <= high;
}

// What the pairs of high bytes in a text are, read as one of the double-byte charsets.
struct Pairs {
  bool valid = true;
  int all = 0, common = 0, kana = 0;
};

// `common`: the ideographs of everyday Chinese and the punctuation, nine of ten pairs in real texts.
Pairs ReadAsGbk(std::string_view bytes) {
  Pairs pairs;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const auto lead = static_cast<uint8_t>(bytes[i]);
    if (lead < 0x80) continue;
    if (++i == bytes.size()) break;  // cut within its last character
    const auto trail = static_cast<uint8_t>(bytes[i]);
    const bool standard = (In(lead, 0xA1, 0xA9) || In(lead, 0xB0, 0xF7)) && In(trail, 0xA1, 0xFE);
    const bool extension = (In(lead, 0x81, 0xA0) && In(trail, 0x40, 0xFE) && trail != 0x7F) ||
                           (In(lead, 0xA8, 0xFE) && In(trail, 0x40, 0xA0) && trail != 0x7F);
    if (!standard && !extension) pairs.valid = false;
    ++pairs.all;
    if (standard && (In(lead, 0xA1, 0xA3) || In(lead, 0xB0, 0xD7))) ++pairs.common;
    if (standard && In(lead, 0xA4, 0xA5)) ++pairs.kana;
  }
  return pairs;
}

// The words and marks without which no Chinese text gets along, twenty in a hundred characters. In the same codes other
// charsets have rare ones.
constexpr char16_t kGbkFrequent[] = {0xB5C4, 0xD2BB, 0xCAC7, 0xB2BB, 0xC1CB, 0xD4DA, 0xD3D0, 0xCED2,
                                     0xCBFB, 0xC3C7, 0xD5E2, 0xB8F6, 0xC8CB, 0xC0B4, 0xB5BD, 0xC4FA,
                                     0xBAC3, 0xC7EB, 0xD0BB, 0xBBE1, 0xCEAA, 0xA3AC, 0xA1A3};
constexpr char16_t kBig5Frequent[] = {0xAABA, 0xA440, 0xAC4F, 0xA4A3, 0xA446, 0xA662, 0xA6B3, 0xA7DA,
                                      0xA54C, 0xADCC, 0xB36F, 0xADD3, 0xA448, 0xA8D3, 0xA8EC, 0xB17A,
                                      0xA66E, 0xBDD0, 0xC1C2, 0xB77C, 0xACB0, 0xA141, 0xA143};

// Spares most of the client's mail the statistics below, which take as long as reading 100 KB.
template <size_t count>
bool IsPlainlyChinese(std::string_view bytes, const char16_t (&frequent)[count]) {
  int pairs = 0, found = 0;
  for (size_t i = 0; i + 1 < bytes.size(); ++i) {
    const auto lead = static_cast<uint8_t>(bytes[i]);
    if (lead < 0x80) continue;
    const auto code = static_cast<char16_t>(lead << 8 | static_cast<uint8_t>(bytes[++i]));
    ++pairs;
    found += std::ranges::find(frequent, code) != std::end(frequent);
  }
  return found >= 3 && found * 12 >= pairs;
}

bool LooksLikeBig5(std::string_view bytes) {
  for (size_t i = 0; i < bytes.size(); ++i) {
    const auto lead = static_cast<uint8_t>(bytes[i]);
    if (lead < 0x80) continue;
    if (++i == bytes.size()) break;  // cut within its last character
    const auto trail = static_cast<uint8_t>(bytes[i]);
    if (!In(lead, 0xA1, 0xF9) || !(In(trail, 0x40, 0x7E) || In(trail, 0xA1, 0xFE))) return false;
  }
  return true;
}

// Its kana tell it from Chinese.
bool LooksLikeShiftJis(std::string_view bytes) {
  int kana = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const auto lead = static_cast<uint8_t>(bytes[i]);
    if (lead < 0x80 || In(lead, 0xA1, 0xDF)) continue;
    if (++i == bytes.size()) break;  // cut within its last character
    const auto trail = static_cast<uint8_t>(bytes[i]);
    if (!(In(lead, 0x81, 0x9F) || In(lead, 0xE0, 0xFC)) || !In(trail, 0x40, 0xFC) || trail == 0x7F) return false;
    if ((lead == 0x82 && In(trail, 0x9F, 0xF1)) || (lead == 0x83 && In(trail, 0x40, 0x96))) ++kana;
  }
  return kana > 0;
}

// Enough of the text for statistics, and of it the parts that tell something.
std::string TakeSample(std::string_view bytes) {
  constexpr size_t kEnough = 400, kAround = 8;
  std::string sample;
  for (size_t i = 0; i < bytes.size() && sample.size() < kEnough;) {
    if (static_cast<uint8_t>(bytes[i]) < 0x80) {
      ++i;
      continue;
    }
    size_t begin = i, quiet = 0;
    while (i < bytes.size() && quiet < kAround && i - begin < kEnough) {
      quiet = static_cast<uint8_t>(bytes[i++]) < 0x80 ? quiet + 1 : 0;
    }
    sample.append(bytes, begin, i - begin);
  }
  return sample;
}

// <meta charset=big5>, or the same in a content type; "" when the text is not in it.
std::string FindDeclaredCharset(std::string_view html) {
  constexpr size_t kFar = 1024;
  const std::string start = platform::ToLowerAscii(html.substr(0, kFar));
  const size_t meta = start.find("<meta"), found = start.find("charset=", meta);
  if (meta == std::string::npos || found == std::string::npos) return {};
  const size_t begin = start.find_first_not_of("\"' ", found + 8);
  const size_t end = start.find_first_of("\"' ;/>", begin);
  if (end == std::string::npos) return {};
  std::string text, charset = start.substr(begin, end - begin);
  if (charset == "iso-8859-1" || charset == "us-ascii") return {};  // programs write these without looking
  if (charset.starts_with("utf-16") || charset.starts_with("utf-32")) return {};  // it could not be read here
  return ConvertFromCharset(html, charset, true, &text) ? charset : std::string();
}

struct Guess {
  std::string name;
  int confidence = 0;
};

Guess DetectCharsetWithIcu(const std::string& sample) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&status), ucsdet_close);
  ucsdet_setText(detector.get(), sample.data(), static_cast<int32_t>(sample.size()), &status);
  int32_t count = 0;
  const UCharsetMatch** matches = ucsdet_detectAll(detector.get(), &count, &status);
  if (U_FAILURE(status)) return {};
  for (int32_t i = 0; i < count; ++i) {
    const std::string name = ucsdet_getName(matches[i], &status);
    // Mail is never in these; they win when a text is too short for everything else.
    if (name.starts_with("UTF-") || name.starts_with("IBM")) continue;
    return {name, ucsdet_getConfidence(matches[i], &status)};
  }
  return {};
}

bool IsDoubleByte(const std::string& name) {
  return name == "GB18030" || name == "Big5" || name == "EUC-JP" || name == "EUC-KR" || name == "Shift_JIS";
}

bool IsCyrillic(const std::string& name) {
  return name == "windows-1251" || name == "KOI8-R" || name == "ISO-8859-5";
}

// Names of the converter, in lower case where the rest of the program compares them.
std::string Answer(const std::string& name) {
  if (name.empty() || name == "GB18030") return "gbk";
  return name == "Big5" ? "big5" : name;
}

// Also of the marks and the Latin letters among it.
size_t CountHighBytesOfChinese(const size_t (&counts)[256]) {
  constexpr int kFirst = 0x4E, kLast = 0x9F;
  return std::accumulate(counts + kFirst, counts + kLast + 1, counts[0] + counts[0x30] + counts[0xFF]);
}

// Letters and marks of every day, read in this order of the bytes: as many as one of the languages has.
size_t CountUsual(std::string_view bytes, const char* charset) {
  struct Everyday {
    const char* charset;
    int first, last, last_mark;  // lead bytes
    int first_trail;
  };
  constexpr Everyday kEveryday[] = {
      {"gb18030", 0xB0, 0xD7, 0xA9, 0xA1}, {"big5", 0xA4, 0xC6, 0, 0x40}, {"euc-kr", 0xB0, 0xC8, 0, 0xA1}};
  std::string text, bytes_there;
  ConvertFromCharset(bytes, charset, false, &text);
  size_t most = 0;
  for (const Everyday& everyday : kEveryday) {
    ConvertUtf8ToCharset(text, everyday.charset, &bytes_there);
    size_t usual = 0;
    for (size_t i = 0; i < bytes_there.size(); ++i) {
      const auto lead = static_cast<uint8_t>(bytes_there[i]);
      if (lead < 0x80) {
        usual += lead != '?' && (lead >= ' ' || In(lead, '\t', '\r'));  // "?": the charset lacks it
      } else if (++i < bytes_there.size() && In(static_cast<uint8_t>(bytes_there[i]), everyday.first_trail, 0xFE)) {
        usual += In(lead, everyday.first, everyday.last) || In(lead, 0xA1, everyday.last_mark);
      }
    }
    most = std::max(most, usual);
  }
  return most;
}

}  // namespace

std::string FindUtf16(std::string_view bytes, std::string_view label) {
  constexpr size_t kEnough = 4000;
  if (bytes.starts_with("\xFF\xFE")) return "utf-16le";
  if (bytes.starts_with("\xFE\xFF")) return "utf-16be";
  const bool is_labelled = platform::EqualsIgnoringCase(label.substr(0, 6), "utf-16");
  if (!is_labelled && !bytes.substr(0, kEnough).contains('\0')) return {};
  size_t counts[2][256] = {};
  const size_t size = std::min(bytes.size(), kEnough) / 2 * 2;
  for (size_t i = 0; i < size; ++i) ++counts[i % 2][static_cast<uint8_t>(bytes[i])];
  // The letters of a text lie close together, so their high bytes repeat more often.
  size_t repeated[2] = {};
  for (int i = 0; i < 2; ++i) {
    for (const size_t count : counts[i]) repeated[i] += count * count;
  }
  const int high = counts[0][0] > counts[1][0] ? 0 : 1;
  const size_t zeros = counts[high][0];
  if (!is_labelled && zeros * 4 < size) {
    // Elsewhere a zero is a slip. Chinese in 16-bit units has few of them, but is nothing else then.
    if (zeros < 2 || counts[1 - high][0] * 2 > zeros || IsUtf8(bytes)) return {};
    const auto is_plain = [&] {
      return CountUsual(bytes.substr(0, size), high == 0 ? "utf-16be" : "utf-16le") * 20 >= size * 9;
    };
    if (repeated[high] < repeated[1 - high] * 2 && !is_plain()) return {};
  }
  // What the label says of the order counts, unless the text contradicts it.
  const int for_big = platform::EqualsIgnoringCase(label, "utf-16be") ? 2 : 1;
  const int for_little = platform::EqualsIgnoringCase(label, "utf-16le") ? 2 : 1;
  // The high bytes of Chinese repeat hardly more often. But in the wrong order its characters are rare ones, and the
  // right high bytes are few different ones.
  if (repeated[0] <= repeated[1] * 2 && repeated[1] <= repeated[0] * 2) {
    repeated[0] = CountUsual(bytes.substr(0, size), "utf-16be");
    repeated[1] = CountUsual(bytes.substr(0, size), "utf-16le");
    if (repeated[0] == repeated[1] && for_big == for_little) {
      for (int i = 0; i < 2; ++i) repeated[i] = CountHighBytesOfChinese(counts[i]);
    }
  }
  const bool is_big = repeated[0] * for_big > repeated[1] * for_little;
  return is_big ? "utf-16be" : "utf-16le";
}

bool IsDamagedUtf8(std::string_view bytes) {
  constexpr size_t kEnough = 6, kRightForBroken = 10;
  size_t right = 0, broken = 0;  // bytes that continue a character, pieces that are none
  for (size_t i = 0; i < bytes.size();) {
    const size_t start = i;
    if (NextCharacter(bytes, &i) != 0xFFFD || bytes.substr(start, i - start) == "\uFFFD") {
      right += i - start - 1;
    } else if (i < bytes.size() && ++broken > 10 && broken * kRightForBroken > right) {
      return false;
    }
  }
  return right >= kEnough && broken * kRightForBroken <= right;
}

std::string DetectCharset(std::string_view bytes) {
  if (std::string wide = FindUtf16(bytes); !wide.empty()) return wide;
  if (IsUtf8(bytes)) return bytes.find("\x1B$") == std::string_view::npos ? "utf-8" : "iso-2022-jp";
  if (IsDamagedUtf8(bytes)) return "utf-8";
  if (std::string declared = FindDeclaredCharset(bytes); !declared.empty()) return declared;
  const std::string sample = TakeSample(bytes);
  const Pairs gbk = ReadAsGbk(sample);
  if (gbk.valid && gbk.kana == 0 && IsPlainlyChinese(sample, kGbkFrequent)) return "gbk";
  if (IsPlainlyChinese(sample, kBig5Frequent) && LooksLikeBig5(sample)) return "big5";
  const Guess guess = DetectCharsetWithIcu(sample);
  if (IsDoubleByte(guess.name) && guess.confidence >= 50) return Answer(guess.name);
  // Too short for statistics: a subject, a name, a file name.
  if (gbk.valid && gbk.kana > 0) return "euc-jp";
  const bool all_common = gbk.common == gbk.all;
  if (gbk.valid && gbk.all > 0 && gbk.common * 3 >= gbk.all * 2 &&
      (all_common || !IsCyrillic(guess.name) || guess.confidence < 50)) {
    return "gbk";
  }
  if (LooksLikeShiftJis(sample)) return "Shift_JIS";
  if (guess.confidence >= 30) return Answer(guess.name);
  if (LooksLikeBig5(sample)) return "big5";
  return Answer(guess.name);
}

}  // namespace shared
