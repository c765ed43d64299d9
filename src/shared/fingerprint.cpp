/*
 * Makes a 64-bit number of a text from the first eight bytes of its SHA-256 hash.
 */
#include "shared/fingerprint.h"

#include <string>

#include "platform/crypto/crypto.h"

namespace shared {

int64_t MakeFingerprint(std::string_view text) {
  const std::string hash = platform::crypto::Hash(platform::crypto::HashKind::kSha256, text);
  uint64_t number = 0;
  // Highest byte first on every machine; signed bytes would spoil the higher bits.
  for (const unsigned char byte : hash.substr(0, sizeof number)) number = number << 8 | byte;
  return static_cast<int64_t>(number);
}

}  // namespace shared
