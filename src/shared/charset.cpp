#include "shared/charset.h"

#include <unicode/normalizer2.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>
#include <unicode/uscript.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/normal_form.h"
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

// The one charset of menus that ICU lacks: the upper half of it, of Romanian and its neighbours. Below it is ASCII.
constexpr std::string_view kIso8859_16 = "iso-8859-16";
constexpr std::u16string_view kIso8859_16Letters =
    u"\u00A0ĄąŁ€„Š§š©Ș«Ź\u00ADźŻ°±ČłŽ”¶·žčș»ŒœŸżÀÁÂĂÄĆÆÇÈÉÊËÌÍÎÏĐŃÒÓÔŐÖŚŰÙÚÛÜĘȚßàáâăäćæçèéêëìíîïđńòóôőöśűùúûüęțÿ";
static_assert(kIso8859_16Letters.size() == 0x60);

void DecodeIso8859_16(std::string_view bytes, icu::UnicodeString* text) {
  for (const char c : bytes) {
    const auto code = static_cast<uint8_t>(c);
    text->append(code < 0xA0 ? static_cast<char16_t>(code) : kIso8859_16Letters[code - 0xA0]);
  }
}

// False: no such charset, or `strict` met an invalid sequence.
bool Decode(std::string_view bytes, const std::string& name, bool strict, icu::UnicodeString* text) {
  if (name == kIso8859_16) {
    DecodeIso8859_16(bytes, text);
    return true;
  }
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
  if (U_FAILURE(status)) return false;
  // What cannot be composed is still the text.
  const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(status);
  if (U_SUCCESS(status) && composer->spanQuickCheckYes(*text, status) != text->length()) {
    const std::u16string composed = Compose({text->getBuffer(), static_cast<size_t>(text->length())});
    text->setTo(composed.data(), static_cast<int32_t>(composed.size()));
  }
  return true;
}

bool IsDoubleByte(std::string_view name) {
  static constexpr std::string_view kNames[] = {"gb18030", "big5-hkscs", "windows-949", "euc-jp", "ibm-943_p15a-2003"};
  return std::ranges::find(kNames, name) != std::end(kNames);
}

// Whether the text can be UTF-8 in spite of its label, and not by chance: Chinese words may read as UTF-8 characters of
// two bytes, but hardly of three.
bool CanTellUtf8(std::string_view bytes, const std::string& label) {
  const int least = IsDoubleByte(label) ? 0xE0 : 0x80;
  return std::ranges::any_of(bytes, [least](char c) { return static_cast<uint8_t>(c) >= least; });
}

// Bytes below 0x80 that are no ASCII in these.
bool HidesInAscii(std::string_view name) {
  return name.starts_with("utf-7") || name.starts_with("utf-16") || name.starts_with("utf-32") ||
         name.starts_with("iso-2022-") || name.starts_with("hz") || name.starts_with("ucs-") ||
         name == "imap-mailbox-name";
}

bool IsPlainAscii(std::string_view bytes) {
  return std::ranges::all_of(bytes, [](char c) { return c > 0 && c != '\x1B'; });
}

// What makes no sense in any text: invalid bytes, codes left to private use, control characters.
bool IsSenseless(char16_t c) {
  return c == 0xFFFD || (c >= 0xE000 && c < 0xF900) || (c < 0x20 && !(c >= '\t' && c <= '\r')) ||
         (c >= 0x7F && c < 0xA0 && c != 0x85);
}

int GetScript(char16_t c) {
  if (c >= 0x3040 && c < 0xD7B0) return USCRIPT_HAN;  // they stand together in one text
  UErrorCode status = U_ZERO_ERROR;
  const UScriptCode script = uscript_getScript(c, &status);
  return script == USCRIPT_INHERITED ? USCRIPT_COMMON : script;
}

// Letters of two scripts side by side, as a double-byte text has them in another such charset.
int CountMixedLetters(std::u16string_view text) {
  constexpr size_t kEnough = 2000;
  int mixed = 0, last = USCRIPT_COMMON;
  for (const char16_t c : text.substr(0, kEnough)) {
    const int script = c < 0x80 || U16_IS_SURROGATE(c) ? USCRIPT_COMMON : GetScript(c);
    mixed += last != USCRIPT_COMMON && script != USCRIPT_COMMON && script != last;
    last = script;
  }
  return mixed;
}

// In Western text single accented letters stand between others, and marks around them.
int CountLettersInRows(std::u16string_view text) {
  constexpr std::u16string_view kAround = u"¡¿«»‹›“”„‘’‚…–—•";
  int in_rows = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const size_t begin = i;
    while (i < text.size() && text[i] >= 0x80) ++i;
    std::u16string_view row = text.substr(begin, i - begin);
    row.remove_prefix(std::min(row.find_first_not_of(kAround), row.size()));
    row = row.substr(0, row.find_last_not_of(kAround) + 1);
    if (row.size() >= 3 && row.find_first_not_of(row[0]) != row.npos) in_rows += static_cast<int>(row.size());
  }
  return in_rows;
}

struct Reading {
  std::string text;
  double doubt = 0;  // the share of the characters beyond ASCII that nobody would have written there
};

// judge: there is another reading to compare it with.
std::optional<Reading> Read(std::string_view bytes, const std::string& name, bool judge) {
  Reading reading;
  icu::UnicodeString units;
  if (name == "utf-8") {
    reading.text = ToValidUtf8(bytes);
    if (judge) units = icu::UnicodeString::fromUTF8(reading.text);
  } else if (!Decode(bytes, name, false, &units) || !ToUtf8(units, &reading.text)) {
    return std::nullopt;
  }
  if (!judge) return reading;
  const std::u16string_view all(units.getBuffer(), units.length());
  const auto senseless = std::ranges::count_if(all, IsSenseless);
  const auto foreign = std::ranges::count_if(all, [](char16_t c) { return c >= 0x80 || IsSenseless(c); });
  int odd = CountMixedLetters(all);
  if (name == "windows-1252" && foreign >= 4) odd = CountLettersInRows(all);
  if (foreign > 0) reading.doubt = std::min(1.0, static_cast<double>(senseless + odd) / static_cast<double>(foreign));
  return reading;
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
  const std::string label = ConverterName(TrimAscii(charset));
  const std::string wide_charset = FindUtf16(bytes, label);
  const bool wide = !wide_charset.empty();
  if (wide && (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))) bytes.remove_prefix(2);
  if (!wide && IsPlainAscii(bytes) && !HidesInAscii(label)) return std::string(bytes);
  if (!wide && CanTellUtf8(bytes, label)) {
    if (IsUtf8(bytes)) return std::string(bytes);  // nearly all mail
    if (IsDamagedUtf8(bytes)) return ToValidUtf8(bytes);
  }
  // The label counts, unless another charset makes clearly more sense of the bytes. That one of single bytes does
  // proves little: it reads anything.
  std::optional<Reading> best = label.empty() || wide ? std::nullopt : Read(bytes, label, true);
  constexpr double kLeastDoubt = 1.0 / 6;
  if (best && best->doubt <= kLeastDoubt) return std::move(best->text);
  const std::string guess = ConverterName(wide ? wide_charset : DetectCharset(bytes));
  const double handicap = !best ? 0 : IsDoubleByte(guess) || HidesInAscii(guess) ? kLeastDoubt : 0.5;
  std::optional<Reading> guessed = Read(bytes, guess, best.has_value());
  if (!best && !guessed) return ToValidUtf8(bytes);
  return std::move(!best || (guessed && guessed->doubt + handicap < best->doubt) ? guessed->text : best->text);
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
