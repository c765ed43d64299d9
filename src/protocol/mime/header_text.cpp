/*
 * Reads header values into UTF-8 text, addresses and ids, and writes them back as lines that may
 * be folded. Reading joins the lines and converts the whole text, then decodes the encoded words
 * run by run; control characters are replaced last, as a word can bring its own. Writing picks
 * between plain folding and Base64 words. The functions share no state: the writers of text and
 * addresses pass along `column`, the place in the current line, and rely on the caller for its
 * first value, since room and folds are counted from it.
 */
#include "protocol/mime/header_text.h"

#include <algorithm>
#include <optional>

#include "platform/base/ascii.h"
#include "platform/crypto/crypto.h"
#include "protocol/mime/transfer_encoding.h"
#include "shared/address_text.h"
#include "shared/charset.h"
#include "shared/text.h"
#include "shared/utf8.h"

namespace mime {
namespace {

constexpr size_t kLongestLine = 76;
constexpr size_t kMostText = 64 << 10;    // of a subject or a name: nobody reads more, and each list would hold it all
constexpr size_t kLongestAddress = 2000;  // some times what any server takes; more is a name at most
constexpr std::string_view kWordBegin = "=?utf-8?B?", kWordEnd = "?=";

// The cast matters: with a signed char the bytes of UTF-8 would be below 0x20 and count as
// controls.
bool IsControl(char c) {
  return static_cast<uint8_t>(c) < 0x20 || c == 0x7F;
}

// An id with ">" would end its own brackets, and one with a line break would begin a new header
// line.
bool CannotStandInId(char c) {
  return IsControl(c) || c == ' ' || c == '<' || c == '>';
}

// One line, in UTF-8. Raw text is converted as a whole, as there is most to see of its charset; encoded words survive
// that, because "=" and "?" never stand inside a character of another.
std::string Unfold(std::string_view raw, std::string_view charset) {
  std::string text;
  for (size_t i = 0; i < raw.size(); ++i) {
    if (raw[i] != '\r' && raw[i] != '\n') {
      text += raw[i];
    } else if (i + 1 < raw.size() && std::string_view(" \t\r\n").find(raw[i + 1]) == std::string_view::npos) {
      // "a\r\n b" keeps its own blank; "a\r\nb" gets one here, so that the words do not grow
      // together.
      text += ' ';
    }
  }
  // ISO-2022-JP is all 7-bit and shows itself by ESC (0x1B), so a look at the high bit alone would
  // miss it.
  const bool is_plain = std::ranges::all_of(text, [](char c) { return static_cast<uint8_t>(c) < 0x80 && c != 0x1B; });
  if (!is_plain) text = shared::ConvertCharsetToUtf8(text, charset);
  return text;
}

// =?charset?B?text?=
struct EncodedWord {
  std::string_view charset;
  std::string bytes;
  size_t size = 0;  // in the text
};

bool IsBase64(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '+' || c == '/' || c == '=';
}

// Where the text of a word ends. marked: by its end mark, not by the next word or by what cannot belong to it.
size_t FindWordEnd(std::string_view text, bool base64, bool* marked) {
  size_t end = 0;
  for (; end < text.size(); ++end) {
    const std::string_view two = text.substr(end, 2);
    if (two == "?=") {
      *marked = true;
      return end;
    }
    // In "YWI=?=" the "=?" is padding and the start of the end mark, as the "=" behind it shows;
    // the loop goes on and finds "?=" one place later.
    if (two == "=?" && text.substr(end + 2, 1) != "=") break;
  }
  *marked = false;
  // Without the mark, "YWI= and more" ends at the blank, after 4 letters. Quoted-printable text
  // runs to the next word or to the end.
  return base64 ? std::ranges::find_if_not(text.substr(0, end), IsBase64) - text.begin() : end;
}

std::optional<EncodedWord> ReadEncodedWord(std::string_view rest) {
  constexpr size_t kLongestCharset = 64;
  if (!rest.starts_with("=?")) return std::nullopt;
  const size_t charset_end = rest.substr(0, kLongestCharset).find('?', 2);
  // Makes sure that the two letters behind the charset can be read. An empty charset makes no
  // word.
  if (charset_end == rest.npos || charset_end == 2 || rest.size() < charset_end + 3) return std::nullopt;
  const char encoding = platform::ToLowerAscii(rest[charset_end + 1]);
  if ((encoding != 'b' && encoding != 'q') || rest[charset_end + 2] != '?') return std::nullopt;

  EncodedWord word;
  word.charset = rest.substr(2, charset_end - 2);
  word.charset = word.charset.substr(0, word.charset.find('*'));  // a language may follow
  const size_t begin = charset_end + 3;
  bool marked = false;
  const size_t length = FindWordEnd(rest.substr(begin), encoding == 'b', &marked);
  const std::string_view text = rest.substr(begin, length);
  word.size = begin + length + (marked ? kWordEnd.size() : 0);
  if (encoding == 'b') {
    word.bytes = DecodeTransfer(text, TransferEncoding::Base64);
  } else {
    std::string quoted(text);
    // Has to come before decoding, or an underscore written as "=5F" would turn into a blank too.
    std::ranges::replace(quoted, '_', ' ');
    word.bytes = DecodeTransfer(quoted, TransferEncoding::QuotedPrintable);
  }
  return word;
}

std::string DecodeWords(std::string_view text) {
  std::string result, bytes;
  std::string_view charset;
  // Senders cut characters in two, so words of one charset are converted together.
  const auto flush = [&] {
    if (!bytes.empty()) result += shared::ConvertCharsetToUtf8(bytes, charset);
    bytes.clear();
  };
  bool after_word = false;
  for (size_t at = 0; at < text.size();) {
    const size_t next = std::min(text.find("=?", at), text.size());
    const std::string_view between = text.substr(at, next - at);
    const std::optional<EncodedWord> word = ReadEncodedWord(text.substr(next));
    // Blanks between two words are dropped; those beside other text stay.
    const bool joined = after_word && word && shared::TrimAscii(between).empty();
    if (!joined) {
      flush();
      result += between;
    }
    // Not a word: its "=?" is copied and passed, or the search would find it again without end. At
    // the end of the text there is nothing left to copy.
    if (!word) {
      const size_t mark = std::min<size_t>(2, text.size() - next);
      result += text.substr(next, mark);
      at = next + mark;
      after_word = false;
      continue;
    }
    // A change of charset ends the run. "=?utf-8?Q?=C3?= =?utf-8?Q?=A4?=" has none, so C3 and A4
    // are converted together and give one "ä".
    if (!platform::EqualsIgnoringCase(word->charset, charset)) flush();
    charset = word->charset;
    bytes += word->bytes;
    at = next + word->size;
    after_word = true;
  }
  flush();
  return result;
}

// As many whole characters as fit into `room` bytes, at least one.
size_t TakeCharacters(std::string_view text, size_t room) {
  if (text.size() <= room) return text.size();
  size_t end = room;
  while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
  // With room for 3 bytes and a first character of 4, the way back ends at 0; taking nothing would
  // leave a caller's loop without end.
  if (end == 0) shared::NextCharacter(text, &end);
  return end;
}

std::string EncodeWords(std::string_view text, size_t column) {
  std::string result;
  while (!text.empty()) {
    const size_t frame = kWordBegin.size() + kWordEnd.size();
    // Four letters carry three bytes. Behind "Subject: " the column is 9, so 54 letters are free,
    // 13 groups fit and 39 bytes are taken. The comparison guards the subtraction, which would
    // wrap below zero.
    const size_t room = column + frame < kLongestLine ? (kLongestLine - 1 - column - frame) / 4 * 3 : 0;
    // column > 1 prevents endless folding: on a fresh line the room is 45.
    if (room < 6 && column > 1) {
      result += "\r\n ";
      column = 1;
      continue;
    }
    const size_t taken = TakeCharacters(text, room);
    result.append(kWordBegin).append(platform::crypto::Base64Encode(text.substr(0, taken))).append(kWordEnd);
    text.remove_prefix(taken);
    // Forces a line break before the next word, if there is one. Reading drops it together with
    // its blank.
    column = kLongestLine;
  }
  return result;
}

bool NeedsWords(std::string_view text) {
  constexpr size_t kLongestWord = 900;  // no line may have more than 998 characters, and only blanks let it be folded
  size_t word = 0;
  for (const char c : text) {
    word = c == ' ' ? 0 : word + 1;
    if (static_cast<uint8_t>(c) >= 0x7F || word > kLongestWord) return true;
  }
  // Blanks at the ends would be trimmed on reading, and a literal "=?" taken for a word.
  return text.starts_with(' ') || text.ends_with(' ') || text.find("=?") != text.npos;
}

std::string Fold(std::string_view text, size_t column) {
  std::string result;
  while (!text.empty()) {
    // Blanks and the word behind them are taken at once and the break goes before the blanks, so
    // that they begin the new line and unfolding restores the text. A first word stays on its line
    // however long it is.
    const size_t blanks = std::min(text.find_first_not_of(' '), text.size());
    const size_t end = std::min(text.find(' ', blanks), text.size());
    if (blanks > 0 && column + end > kLongestLine) {
      result += "\r\n";
      column = 0;
    }
    result += text.substr(0, end);
    column += end;
    text.remove_prefix(end);
  }
  return result;
}

std::string FormatAddress(entity::MailAddress address, size_t column) {
  address.mail = shared::ToAsciiAddress(address.mail);
  constexpr size_t kLongestName = 200;  // words can be folded, a quoted name cannot
  std::string name = shared::ToValidUtf8(address.name);
  std::ranges::replace_if(name, IsControl, ' ');
  if (!NeedsWords(name) && name.size() < kLongestName) return address.Format();
  const std::string mail = entity::MailAddress("", address.mail).Format();
  // Without an address the name stands alone, with no empty brackets.
  return EncodeWords(name, column) + (mail.empty() ? "" : " <" + mail + ">");
}

// Where the last line of a text ends that began at `column`.
size_t ColumnBehind(std::string_view text, size_t column) {
  const size_t line = text.rfind('\n');
  return line == text.npos ? column + text.size() : text.size() - line - 1;
}

std::string Decode(std::string_view raw, std::string_view charset) {
  std::string text = Unfold(shared::TrimAscii(raw), charset);
  if (text.find("=?") != text.npos) text = DecodeWords(text);
  std::ranges::replace_if(text, IsControl, ' ');
  return text;
}

}  // namespace

std::string DecodeHeaderText(std::string_view raw, std::string_view charset) {
  // The cut is made in raw bytes and may fall inside an encoded word, which FindWordEnd() can end
  // without its mark.
  return Decode(raw.substr(0, kMostText), charset);
}

std::string EncodeHeaderText(std::string_view text, size_t column) {
  std::string line = shared::ToValidUtf8(text);
  std::ranges::replace_if(line, IsControl, ' ');
  // "Grüße" becomes "=?utf-8?B?R3LDvMOfZQ==?=", while "Hello" goes to Fold() and stays as it is.
  return NeedsWords(line) ? EncodeWords(line, column) : Fold(line, column);
}

std::vector<entity::MailAddress> ParseAddressField(std::string_view raw, std::string_view charset) {
  const std::string text = Unfold(raw, charset);
  // The list is split before names are decoded, because an encoded name may hold a comma.
  std::vector<entity::MailAddress> addresses = entity::ParseMailAddressList(text);
  // Some programs encode the whole field, addresses and all.
  if (addresses.empty() && text.find("=?") != text.npos) {
    addresses = entity::ParseMailAddressList(Decode(text, {}));
  }
  for (entity::MailAddress& address : addresses) {
    address.name = DecodeHeaderText(address.name);
    std::erase_if(address.mail, IsControl);
    if (address.mail.size() <= kLongestAddress) continue;
    if (address.name.empty()) address.name = shared::ToValidUtf8(address.mail.substr(0, kLongestAddress));
    address.mail.clear();
  }
  return addresses;
}

std::string FormatAddressField(const std::vector<entity::MailAddress>& addresses, size_t column) {
  std::string result;
  for (const entity::MailAddress& address : addresses) {
    if (address.empty()) continue;
    if (!result.empty()) {
      result += ",";
      ++column;
    }
    // Tried at column + 1, for the blank that would come before it.
    std::string text = FormatAddress(address, column + 1);
    const size_t first_line = std::min(text.find('\r'), text.size());
    // A name in one piece is safer: some programs show a blank between two encoded words.
    if (!result.empty() && (first_line < text.size() || column + 1 + first_line > kLongestLine)) {
      result += "\r\n ";
      column = 1;
      // Formatted anew, because words and folds were measured from the old column.
      text = FormatAddress(address, column);
    } else if (!result.empty()) {
      result += " ";
      ++column;
    }
    result += text;
    column = ColumnBehind(text, column);
  }
  return result;
}

std::vector<std::string> ParseMessageIds(std::string_view raw) {
  std::vector<std::string> ids;
  const auto add = [&ids](std::string_view text) {
    std::string id(text);
    std::erase_if(id, CannotStandInId);
    if (!id.empty()) ids.push_back(shared::ToValidUtf8(id));
  };
  // In "<a<b@c>" the search from the first "<" meets another one, so "a" is dropped and reading
  // starts again at the second.
  for (size_t begin = raw.find('<'); begin != raw.npos; begin = raw.find('<', begin + 1)) {
    const size_t end = raw.find_first_of("<>", begin + 1);
    if (end == raw.npos) break;
    if (raw[end] == '>') add(raw.substr(begin + 1, end - begin - 1));
  }
  if (!ids.empty()) return ids;
  for (size_t at = 0; at < raw.size();) {  // somebody forgot the brackets
    const size_t end = std::min(raw.find_first_of(" \t\r\n,", at), raw.size());
    const std::string_view word = raw.substr(at, end - at);
    // Without brackets, the "@" is what tells an id from other words.
    if (word.find('@') != word.npos) add(word);
    at = end + 1;
  }
  return ids;
}

std::string ParseContentId(std::string_view raw) {
  const std::vector<std::string> ids = ParseMessageIds(raw);
  if (!ids.empty()) return ids.front();
  std::string id(raw);  // "my-picture": any word that the HTML text names as well
  std::erase_if(id, CannotStandInId);
  return shared::ToValidUtf8(id);
}

std::string FormatMessageIds(const std::vector<std::string>& ids) {
  std::string result;
  // A copy, as letters are removed from it. The first id follows the field name, the others get a
  // line each.
  for (std::string id : ids) {
    std::erase_if(id, CannotStandInId);
    if (!id.empty()) result.append(result.empty() ? "<" : "\r\n <").append(id).append(">");
  }
  return result;
}

}  // namespace mime
