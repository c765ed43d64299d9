#include "platform/crypto/signing_key.h"

#include <openssl/evp.h>

#include <memory>

#include "platform/crypto/openssl_error.h"

namespace platform::crypto {
namespace {

using Key = std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)>;

const unsigned char* Bytes(std::string_view data) {
  return reinterpret_cast<const unsigned char*>(data.data());
}

Key MakeKey(std::string_view private_key) {
  Key key(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, Bytes(private_key), private_key.size()),
          EVP_PKEY_free);
  if (!key) LogOpensslError("Not a private key for signatures");
  return key;
}

}  // namespace

std::string GetEd25519PublicKey(std::string_view private_key) {
  const Key key = MakeKey(private_key);
  std::string result(32, '\0');
  size_t size = result.size();
  const bool done =
      key && EVP_PKEY_get_raw_public_key(key.get(), reinterpret_cast<unsigned char*>(result.data()), &size) == 1;
  return done ? result : "";
}

std::string SignEd25519(std::string_view private_key, std::string_view data) {
  const Key key = MakeKey(private_key);
  const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  std::string signature(64, '\0');
  size_t size = signature.size();
  if (!key || EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) != 1 ||
      EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &size, Bytes(data),
                     data.size()) != 1) {
    LogOpensslError("Signing");
    return {};
  }
  return signature;
}

}  // namespace platform::crypto
