#include "shared/charset.h"

#include <unicode/normalizer2.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace shared {
namespace {

using platform::EqualsIgnoringCase;

struct Alias {
  const char* label;
  const char* name;
};

const char* FindAlias(const Alias* begin, const Alias* end, std::string_view label) {
  for (; begin != end; ++begin) {
    if (EqualsIgnoringCase(begin->label, label)) return begin->name;
  }
  return nullptr;
}

// In lower case. Senders name a charset and write its larger successor.
std::string ConverterName(std::string_view label) {
  static constexpr Alias kSuccessors[] = {
      {"us-ascii", "windows-1252"},
      {"ascii", "windows-1252"},
      {"iso-8859-1", "windows-1252"},
      {"iso8859-1", "windows-1252"},
      {"latin1", "windows-1252"},
      {"iso-8859-9", "windows-1254"},
      {"iso-8859-11", "windows-874"},
      {"tis-620", "windows-874"},
      {"euc-kr", "windows-949"},
      {"euckr", "windows-949"},
      {"shift_jis", "ibm-943_p15a-2003"},
      {"sjis", "ibm-943_p15a-2003"},
      {"x-sjis", "ibm-943_p15a-2003"},
      {"big5", "big5-hkscs"},
      {"utf8", "utf-8"},
      {"unicode-1-1-utf-8", "utf-8"},
      {"gbk", "gb18030"},
      {"x-gbk", "gb18030"},
      {"cp-850", "ibm850"},
  };
  const std::string name = platform::ToLowerAscii(NormalizeCharsetName(label));
  const char* successor = FindAlias(std::begin(kSuccessors), std::end(kSuccessors), name);
  return successor ? successor : name;
}

// Opening a converter costs more than converting a subject line, so each thread keeps its last one.
UConverter* OpenConverter(const std::string& name) {
  thread_local std::string last_name;
  thread_local std::unique_ptr<UConverter, decltype(&ucnv_close)> last(nullptr, ucnv_close);
  if (!last || last_name != name) {
    UErrorCode status = U_ZERO_ERROR;
    // ICU takes an empty name for the system's own charset.
    last.reset(name.empty() ? nullptr : ucnv_open(name.c_str(), &status));
    last_name = name;
  }
  if (last) ucnv_reset(last.get());
  return last.get();
}

// ICU's own substitute is U+001A for some charsets.
void ReplaceInvalid(const void* is_gbk, UConverterToUnicodeArgs* arguments, const char* bytes, int32_t length,
                    UConverterCallbackReason reason, UErrorCode* status) {
  if (reason > UCNV_IRREGULAR) return;
  *status = U_ZERO_ERROR;
  const bool euro = is_gbk && length == 1 && bytes[0] == '\x80';  // as one large vendor wrote it
  const UChar replacement = euro ? 0x20AC : 0xFFFD;
  ucnv_cbToUWriteUChars(arguments, &replacement, 1, 0, status);
}

bool ToUtf8(const icu::UnicodeString& text, std::string* utf8) {
  UErrorCode status = U_ZERO_ERROR;
  utf8->resize_and_overwrite(static_cast<size_t>(text.length()) * 3, [&](char* buffer, size_t size) {
    int32_t length = 0;
    u_strToUTF8WithSub(buffer, static_cast<int32_t>(size), &length, text.getBuffer(), text.length(), 0xFFFD, nullptr,
                       &status);
    return U_SUCCESS(status) ? length : 0;
  });
  return U_SUCCESS(status);
}

// False: no such charset, or `strict` met an invalid sequence.
bool Decode(std::string_view bytes, const std::string& name, bool strict, icu::UnicodeString* text) {
  UConverter* converter = OpenConverter(name);
  if (!converter || bytes.size() > 500'000'000) return false;
  UErrorCode status = U_ZERO_ERROR;
  const void* is_gbk = name == "gb18030" ? &name : nullptr;
  ucnv_setToUCallBack(converter, strict ? UCNV_TO_U_CALLBACK_STOP : ReplaceInvalid, is_gbk, nullptr, nullptr, &status);
  // One unit for each byte is enough for all but a few charsets with composed characters.
  for (size_t room = bytes.size() + 16;; room *= 2) {
    UChar* buffer = text->getBuffer(static_cast<int32_t>(room));
    if (!buffer) return false;
    status = U_ZERO_ERROR;
    const int32_t length = ucnv_toUChars(converter, buffer, text->getCapacity(), bytes.data(),
                                         static_cast<int32_t>(bytes.size()), &status);
    text->releaseBuffer(status == U_BUFFER_OVERFLOW_ERROR ? 0 : length);
    if (status != U_BUFFER_OVERFLOW_ERROR) break;
  }
  const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(status);
  if (U_FAILURE(status)) return false;
  if (composer->spanQuickCheckYes(*text, status) != text->length()) *text = composer->normalize(*text, status);
  return U_SUCCESS(status);
}

bool IsDoubleByte(std::string_view name) {
  static constexpr std::string_view kNames[] = {"gb18030", "big5-hkscs", "windows-949", "euc-jp", "ibm-943_p15a-2003"};
  return std::ranges::find(kNames, name) != std::end(kNames);
}

// Whether the text can be UTF-8 in spite of its label, and not by chance: Chinese words may read as UTF-8 characters of
// two bytes, but hardly of three.
bool CanTellUtf8(std::string_view bytes, const std::string& declared) {
  if (declared.starts_with("utf-16") || declared.starts_with("utf-32")) return false;
  const int least = IsDoubleByte(declared) ? 0xE0 : 0x80;
  return std::ranges::any_of(bytes, [least](char c) { return static_cast<uint8_t>(c) >= least; });
}

// In Western text single accented letters stand between others. Where high bytes come in a row, the label is a default
// of the sender's program.
bool IsWestern(std::string_view bytes) {
  int high = 0, in_rows = 0, run = 0;
  for (size_t i = 0; i <= bytes.size(); ++i) {
    if (i < bytes.size() && static_cast<uint8_t>(bytes[i]) >= 0x80) {
      ++run;
      continue;
    }
    high += run;
    if (run >= 3) in_rows += run;
    run = 0;
  }
  return high < 4 || in_rows * 3 < high;
}

struct Reading {
  std::string text;
  int lost = 0;     // characters that mean nothing: invalid bytes, and codes left to private use
  int foreign = 0;  // characters beyond ASCII, these included
};

std::optional<Reading> Read(std::string_view bytes, const std::string& name) {
  Reading reading;
  icu::UnicodeString units;
  if (name == "utf-8") {
    reading.text = ToValidUtf8(bytes);
    units = icu::UnicodeString::fromUTF8(reading.text);
  } else if (!Decode(bytes, name, false, &units) || !ToUtf8(units, &reading.text)) {
    return std::nullopt;
  }
  const std::u16string_view all(units.getBuffer(), units.length());
  reading.lost = std::ranges::count_if(all, [](char16_t c) { return (c >= 0xE000 && c < 0xF900) || c == 0xFFFD; });
  reading.foreign = std::ranges::count_if(all, [](char16_t c) { return c >= 0x80; });
  return reading;
}

std::string ReadDetected(std::string_view bytes) {
  if (IsUtf8(bytes) && bytes.find('\x1B') == std::string_view::npos) return std::string(bytes);  // nearly all mail
  const std::string name = ConverterName(DetectCharset(bytes));
  if (name == "utf-8") return ToValidUtf8(bytes);
  const std::optional<Reading> reading = Read(bytes, name);
  return reading ? reading->text : ToValidUtf8(bytes);
}

}  // namespace

std::string NormalizeCharsetName(std::string_view label) {
  static constexpr Alias kAliases[] = {
      {"gb2312", "gbk"},
      {"GB_2312-80", "gbk"},
      {"iso-8859-8-i", "iso-8859-8"},
      {"iso_8859-8-i", "iso-8859-8"},
      {"iso8859-8-i", "iso-8859-8"},
      {"iso-8859-8-e", "iso-8859-8"},
      {"iso_8859-8-e", "iso-8859-8"},
      {"iso8859-8-e", "iso-8859-8"},
      {"ks_c_5601-1987", "euckr"},
  };
  const char* name = FindAlias(std::begin(kAliases), std::end(kAliases), label);
  return name ? name : std::string(label);
}

std::string ConvertCharsetToUtf8(std::string_view bytes, std::string_view charset) {
  const std::string name = ConverterName(TrimAscii(charset));
  if (name.empty() || (name == "windows-1252" && !IsWestern(bytes))) return ReadDetected(bytes);
  if (CanTellUtf8(bytes, name)) {
    if (IsUtf8(bytes)) return std::string(bytes);
    if (IsDamagedUtf8(bytes)) return ToValidUtf8(bytes);
  }
  std::optional<Reading> declared = Read(bytes, name);
  if (!declared) return ReadDetected(bytes);
  if (declared->lost == 0) return std::move(declared->text);
  // Either a damaged text or a wrong label. That a single-byte charset loses less proves nothing: it reads all bytes.
  const std::string guess = ConverterName(DetectCharset(bytes));
  const bool telling = declared->lost * (IsDoubleByte(guess) ? 6 : 2) > declared->foreign;
  std::optional<Reading> detected = telling ? Read(bytes, guess) : std::nullopt;
  return std::move(detected && detected->lost < declared->lost ? detected->text : declared->text);
}

bool ConvertFromCharset(std::string_view bytes, std::string_view charset, bool strict, std::string* utf8) {
  utf8->clear();
  icu::UnicodeString text;
  return Decode(bytes, ConverterName(charset), strict, &text) && ToUtf8(text, utf8);
}

bool ConvertUtf8ToCharset(std::string_view text, std::string_view charset, std::string* bytes) {
  bytes->clear();
  if (ConverterName(charset) == "utf-8") {
    *bytes = text;
    return true;
  }
  if (charset.empty()) LOG(ERROR) << "Empty charset";
  UConverter* converter = OpenConverter(std::string(charset));  // exactly what the mail will name
  if (!converter) return false;
  const icu::UnicodeString units = icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), text.size()));
  UErrorCode status = U_ZERO_ERROR;
  bytes->resize(UCNV_GET_MAX_BYTES_FOR_STRING(units.length(), ucnv_getMaxCharSize(converter)));
  const int32_t length = ucnv_fromUChars(converter, bytes->data(), static_cast<int32_t>(bytes->size()),
                                         units.getBuffer(), units.length(), &status);
  bytes->resize(U_SUCCESS(status) ? length : 0);
  return U_SUCCESS(status);
}

}  // namespace shared
