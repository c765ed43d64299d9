#include "protocol/mime/authentication_results.h"

#include <algorithm>
#include <string>

#include "entity/forged_mail.h"
#include "platform/base/ascii.h"
#include "shared/text.h"

namespace mime {
namespace {

// Without comments and quoted texts, in which anything may stand.
std::string ReadPlainText(std::string_view value) {
  std::string text;
  int depth = 0;
  bool quoted = false;
  for (size_t i = 0; i < value.size(); ++i) {
    const char c = value[i];
    if (c == '\\') {
      ++i;
    } else if (c == '"' && depth == 0) {
      quoted = !quoted;
    } else if (c == '(' && !quoted) {
      ++depth;
      text += ' ';
    } else if (c == ')' && depth > 0) {
      --depth;
    } else if (depth == 0 && !quoted) {
      text += c;
    }
  }
  return platform::ToLowerAscii(text);
}

std::string_view GetFirstWord(std::string_view text) {
  text = shared::TrimAscii(text);
  return text.substr(0, text.find_first_of(" \t\r\n/"));
}

struct Results {
  std::string server;  // ""; Exchange does not tell its name
  bool calls_forged = false;
};

Results Read(std::string_view field) {
  Results results;
  const std::string text = ReadPlainText(field);
  for (const std::string_view piece : shared::SplitAndTrim(text, ';')) {
    const size_t equals = piece.find('=');
    if (equals == piece.npos) {
      if (results.server.empty()) results.server = GetFirstWord(piece);
      continue;
    }
    const std::string_view method = GetFirstWord(piece.substr(0, equals));
    const bool judges_sender = method == "dmarc" || method == "compauth";
    results.calls_forged |= judges_sender && GetFirstWord(piece.substr(equals + 1)) == "fail";
  }
  return results;
}

}  // namespace

void MarkForged(const MessageHeader& header, entity::Mail* mail) {
  const std::vector<std::string_view> fields = header.GetAll("Authentication-Results");
  if (fields.empty()) return;
  const std::string server = Read(fields.front()).server;
  const bool is_forged = std::ranges::any_of(fields, [&](std::string_view field) {
    const Results results = Read(field);
    return results.server == server && results.calls_forged;
  });
  if (is_forged) entity::SetForged(true, mail);
}

}  // namespace mime
