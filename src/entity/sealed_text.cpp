#include "entity/sealed_text.h"

#include "platform/crypto/crypto.h"
#include "shared/security.h"
#include "shared/utf8.h"

namespace entity {

std::string SealText(std::string_view text) {
  return platform::crypto::Base64Encode(shared::EncryptWithMachineKey(text));
}

std::optional<std::string> OpenSealedText(std::string_view sealed) {
  const std::optional<std::string> bytes = platform::crypto::Base64Decode(sealed);
  if (!bytes || bytes->empty()) return std::nullopt;
  std::string text = shared::DecryptWithMachineKey(*bytes);
  if (!shared::IsUtf8(text)) return std::nullopt;  // a wrong key passes now and then, and gives random bytes
  return text;
}

}  // namespace entity
