/*
 * Judges by the Authentication-Results fields of a header whether a mail is forged. FindForged
 * strips one field of comments and quoted texts and looks for a verdict; MarkForged goes through
 * the fields in the order GetAll gives them and heeds the first that has one.
 */
#include "protocol/mime/authentication_results.h"

#include <optional>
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
      // Drops the escaped character too, so that \" opens or closes nothing.
      ++i;
    } else if (c == '"' && depth == 0) {
      quoted = !quoted;
    } else if (c == '(' && !quoted) {
      ++depth;
      // Keeps the words on both sides of a comment apart.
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
  // The slash cuts off a version: "dmarc/1" gives "dmarc".
  return text.substr(0, text.find_first_of(" \t\r\n/"));
}

// None: it says nothing of the sender. Exchange weighs DMARC with what else it knows, and its last word is "compauth".
std::optional<bool> FindForged(std::string_view field) {
  std::optional<bool> by_dmarc;
  const std::string text = ReadPlainText(field);
  for (const std::string_view piece : shared::SplitAndTrim(text, ';')) {
    const size_t equals = piece.find('=');
    if (equals == piece.npos) continue;
    const std::string_view method = GetFirstWord(piece.substr(0, equals));
    const std::string_view result = GetFirstWord(piece.substr(equals + 1));
    if (result != "fail" && result != "pass") continue;
    // Ends the search wherever it stands: "dmarc=fail; compauth=pass" gives false, whatever
    // by_dmarc holds.
    if (method == "compauth") return result == "fail";
    if (method == "dmarc") by_dmarc = result == "fail";
  }
  return by_dmarc;
}

}  // namespace

void MarkForged(const MessageHeader& header, entity::Mail* mail) {
  for (const std::string_view field : header.GetAll("Authentication-Results")) {
    const std::optional<bool> forged = FindForged(field);
    if (!forged) continue;
    if (*forged) entity::SetForged(true, mail);
    // A pass ends the search too, so a later field cannot mark the mail.
    return;
  }
}

}  // namespace mime
