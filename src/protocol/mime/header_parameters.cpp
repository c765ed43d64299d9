/*
 * Splits a field such as `text/plain; charset=utf-8; name="a.txt"` into its value and a map of
 * decoded parameters, and writes file names back in the same syntax. Parsing makes one UTF-8 line
 * of the field, takes the value off its front and lets the reader eat the rest pair by pair; the
 * text still ahead is the reader's whole state, so the value has to be taken first.
 * DecodeParameters() then gathers starred pieces by number and joins them after the last pair,
 * because they may come in any order.
 */
#include <algorithm>
#include <charconv>
#include <cstdio>

#include "platform/base/ascii.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/transfer_encoding.h"
#include "shared/charset.h"
#include "shared/file_name.h"
#include "shared/quoted_text.h"
#include "shared/text.h"
#include "shared/utf8.h"
#include "shared/visible_text.h"

// The fields that carry parameters: Content-Type and Content-Disposition.
namespace mime {
namespace {

using platform::ToLowerAscii;
using shared::Quote;

// One line in UTF-8, because in other charsets a "\" or "|" may be half a character.
std::string Unfold(std::string_view raw, std::string_view charset) {
  std::string text = shared::IsUtf8(raw) ? std::string(raw) : shared::ConvertCharsetToUtf8(raw, charset);
  // The blank that begins a continuation line stays and goes on separating parameters.
  std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
  return text;
}

// A prefix is enough, because the reader asks before the star is split off: "filename*0*" has to
// count as well.
bool IsFileName(std::string_view parameter) {
  return parameter.starts_with("name") || parameter.starts_with("filename");
}

// `utf-8 (Unicode)` becomes `utf-8`. File names are spared this, as "report (1).pdf" would lose
// its end.
std::string_view CutComment(std::string_view text) {
  return shared::TrimAscii(text.substr(0, text.find('(')));
}

// Reads "name=value; name="value" …" however it is separated.
class ParameterReader {
 public:
  explicit ParameterReader(std::string_view text) : text_(text) {}

  // A value without quotes may hold blanks, but not the next parameter: `a.txt charset=utf-8`.
  std::string_view TakeBare() {
    // In `a.txt charset=utf-8` the first "=" is at 13 and the blank before it at 5; "charset"
    // between them is a name, so the value ends at 5. In `a b.c=d` the dot rules out a name, and
    // the value runs on to the next ";".
    size_t end = std::min(text_.find_first_of("=;"), text_.size());
    if (end < text_.size() && text_[end] == '=') {
      const size_t blank = text_.find_last_of(" \t", end);
      const bool is_next = blank != text_.npos && IsName(text_.substr(blank + 1, end - blank - 1));
      end = is_next ? blank : std::min(text_.find(';', end), text_.size());
    }
    const std::string_view value = text_.substr(0, end);
    text_.remove_prefix(end);
    return shared::TrimAscii(value);
  }

  bool Next(std::pair<std::string, std::string>* parameter) {
    for (;;) {
      text_.remove_prefix(std::min(text_.find_first_not_of("; \t"), text_.size()));
      if (text_.empty()) return false;
      const size_t end = text_.find_first_of("=;");
      if (end != text_.npos && text_[end] == '=') {
        parameter->first = ToLowerAscii(shared::TrimAscii(text_.substr(0, end)));
        text_.remove_prefix(end + 1);
        text_.remove_prefix(std::min(text_.find_first_not_of(" \t"), text_.size()));
        if (text_.starts_with('"')) {
          parameter->second = TakeQuoted();
        } else {
          const std::string_view value = TakeBare();
          parameter->second = IsFileName(parameter->first) ? value : CutComment(value);
        }
        return true;
      }
      // The text begins with neither ";" nor a blank here, so something is removed in every round
      // and the loop ends.
      text_.remove_prefix(std::min(end, text_.size()));  // something without a value
    }
  }

 private:
  static bool IsName(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
      return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '*';
    });
  }

  std::string TakeQuoted() {
    std::string value;
    for (size_t i = 1; i < text_.size(); ++i) {
      if (text_[i] == '"') {
        text_.remove_prefix(i + 1);
        return value;
      }
      // Other backslashes stand in paths of senders who did not double them.
      if (text_[i] == '\\' && i + 1 < text_.size() && (text_[i + 1] == '"' || text_[i + 1] == '\\')) ++i;
      value += text_[i];
    }
    // What was gathered is dropped and just the opening quote removed, so `"a.txt; size=5` still
    // gives a.txt and leaves size=5 to be read.
    text_.remove_prefix(1);  // never closed
    return std::string(TakeBare());
  }

  // A view: the string behind it has to outlive the reader.
  std::string_view text_;
};

// A value in pieces: name*0*=utf-8'en'%E4…; name*1=…
struct Pieces {
  struct Piece {
    std::string text;
    bool encoded = false;
  };
  std::map<int, Piece> pieces;

  std::string Join() const {
    std::string charset, bytes;
    bool first = true;
    for (const auto& [number, piece] : pieces) {
      std::string_view text = piece.text;
      if (first && piece.encoded) {
        // Without a first apostrophe, language + 1 wraps round to 0 and the second search fails
        // too; the text then stays whole and the charset empty.
        const size_t language = text.find('\''), begin = text.find('\'', language + 1);
        if (language != text.npos && begin != text.npos) {
          charset = text.substr(0, language);
          text.remove_prefix(begin + 1);
        }
      }
      first = false;
      // Bytes are put together before they are converted, because a character may begin in one
      // piece and end in the next.
      bytes += piece.encoded ? DecodePercents(text) : text;
    }
    return shared::ConvertCharsetToUtf8(bytes, charset);
  }
};

// "name*1*" is piece 1 of "name", "name*" all of it. False: a plain name.
bool SplitPieceName(std::string* name, int* number, bool* encoded) {
  const size_t star = name->find('*');
  if (star == name->npos || star == 0) return false;
  *encoded = name->ends_with('*');
  *number = 0;
  // "name*" has no digits and a number too big for an int is not stored, so both keep 0.
  std::from_chars(name->data() + star + 1, name->data() + name->size(), *number);
  name->resize(star);
  return true;
}

std::string DecodeValue(std::string_view name, std::string_view value, std::string_view charset) {
  if (name == "boundary") return std::string(value);  // compared with the text as it is
  const std::string text = DecodeHeaderText(value, charset);
  return IsFileName(name) ? CleanFileName(text) : text;
}

// Bytes of UTF-8 fail one of the two limits whether char is signed or not. An empty name passes.
bool IsPlain(std::string_view name) {
  constexpr size_t kLongest = 200;
  return name.size() < kLongest && std::ranges::all_of(name, [](char c) { return c >= ' ' && c < 0x7F; });
}

}  // namespace

std::map<std::string, std::string> DecodeParameters(const std::vector<std::pair<std::string, std::string>>& raw,
                                                    std::string_view charset) {
  std::map<std::string, std::string> result;
  std::map<std::string, Pieces> in_pieces;
  for (const auto& [raw_name, value] : raw) {
    std::string name = ToLowerAscii(raw_name);
    int number = 0;
    bool encoded = false;
    if (SplitPieceName(&name, &number, &encoded)) {
      in_pieces[name].pieces.try_emplace(number, value, encoded);
    } else {
      result.try_emplace(name, DecodeValue(name, value, charset));
    }
  }
  for (const auto& [name, pieces] : in_pieces) {
    // The pieces beat a plain parameter of the same name unless they decode to nothing. Join()
    // gave UTF-8, so no charset is passed on.
    if (std::string value = DecodeValue(name, pieces.Join(), {}); !value.empty()) result[name] = std::move(value);
  }
  return result;
}

ParameterField ParseParameterField(std::string_view raw, std::string_view charset) {
  const std::string text = Unfold(raw, charset);
  ParameterReader reader(text);
  ParameterField field;
  field.value = ToLowerAscii(CutComment(reader.TakeBare()));
  std::erase_if(field.value, shared::IsAsciiSpace);
  std::vector<std::pair<std::string, std::string>> parameters;
  for (std::pair<std::string, std::string> parameter; reader.Next(&parameter);) parameters.push_back(parameter);
  field.parameters = DecodeParameters(parameters);
  return field;
}

std::string FormatNameParameter(std::string_view name) {
  // 7 is the width of ` name="`, which stands before the first word.
  return ";\r\n name=" + (IsPlain(name) ? Quote(name) : '"' + EncodeHeaderText(name, 7) + '"');
}

std::string FormatFileNameParameter(std::string_view name) {
  if (IsPlain(name)) return ";\r\n filename=" + Quote(name);
  constexpr size_t kLongestPiece = 50;
  std::vector<std::string> pieces{"utf-8''"};
  for (const char c : shared::ToValidUtf8(name)) {
    const bool plain =
        (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' || c == '-' || c == '_';
    const bool begins = (c & 0xC0) != 0x80;  // some programs read each piece for itself, so no character is cut
    // A character that closes no piece begins at 49 at most and takes up to 12 as four escaped
    // bytes, so no piece passes 61.
    if (begins && pieces.back().size() >= kLongestPiece) pieces.emplace_back();
    // A "%", two digits and the final zero. Without the cast below, a negative char would print as
    // eight digits.
    char escaped[4];
    snprintf(escaped, sizeof escaped, plain ? "%c" : "%%%02X", static_cast<uint8_t>(c));
    pieces.back() += escaped;
  }
  if (pieces.size() == 1) return ";\r\n filename*=" + pieces.front();
  std::string result;
  for (size_t i = 0; i < pieces.size(); ++i) {
    // The first piece alone holds the charset, which is where Join() looks for it.
    result.append(";\r\n filename*").append(std::to_string(i)).append("*=").append(pieces[i]);
  }
  return result;
}

// Wants decoded text: DecodeValue() calls it last, as encoded words can spell characters that the
// raw value does not show.
std::string CleanFileName(std::string_view written) {
  return shared::KeepVisibleLine(shared::CutFolders(written));
}

}  // namespace mime
