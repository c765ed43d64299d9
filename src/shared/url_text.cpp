#include "shared/url_text.h"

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

}  // namespace shared
