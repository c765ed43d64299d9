/*
 * Escapes single components of a URL and undoes it, byte by byte, so UTF-8 passes through without
 * being decoded.
 */
#include "shared/url_text.h"

#include <charconv>

#include "platform/crypto/crypto.h"

namespace shared {

std::string PercentEncode(std::string_view text) {
  std::string encoded;
  for (const char& c : text) {
    const bool is_letter_or_digit = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    if (is_letter_or_digit || std::string_view("-._~").contains(c)) {
      encoded += c;
    } else {
      encoded += "%" + platform::crypto::ToHex({&c, 1}, true);
    }
  }
  return encoded;
}

std::string PercentDecode(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    uint8_t byte = 0;
    const char* digits = text.data() + i + 1;
    // Both digits must lie inside the text and both must be read: in "%4G" from_chars stops behind
    // the 4, so the "%" is copied and the loop goes on with "4".
    if (text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      result += static_cast<char>(byte);
      i += 2;
    } else {
      result += text[i];
    }
  }
  return result;
}

}  // namespace shared
