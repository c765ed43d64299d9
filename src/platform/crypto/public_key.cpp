#include "platform/crypto/public_key.h"

#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/crypto/openssl_error.h"

namespace platform::crypto {
namespace {

const unsigned char* Bytes(std::string_view data) {
  return reinterpret_cast<const unsigned char*>(data.data());
}

std::string NumberOf(const EVP_PKEY* key, const char* name) {
  BIGNUM* number = nullptr;
  if (!EVP_PKEY_get_bn_param(key, name, &number)) return {};
  char* hex = BN_bn2hex(number);
  std::string text = hex ? hex : "";
  OPENSSL_free(hex);
  BN_free(number);
  return text.erase(0, text.find_first_not_of('0'));
}

using StartCall = int (*)(EVP_PKEY_CTX*);
using Call = int (*)(EVP_PKEY_CTX*, unsigned char*, size_t*, const unsigned char*, size_t);

std::optional<std::string> Apply(EVP_PKEY* key, StartCall start, Call call, std::string_view data) {
  const std::unique_ptr<EVP_PKEY_CTX, void (*)(EVP_PKEY_CTX*)> context(EVP_PKEY_CTX_new(key, nullptr),
                                                                       EVP_PKEY_CTX_free);
  size_t size = EVP_PKEY_get_size(key);
  std::string result(size, '\0');
  if (!context || start(context.get()) <= 0 || EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) <= 0 ||
      call(context.get(), reinterpret_cast<unsigned char*>(result.data()), &size, Bytes(data), data.size()) <= 0) {
    LogOpensslError("RSA");
    return std::nullopt;
  }
  result.resize(size);
  return result;
}

}  // namespace

std::shared_ptr<const RsaPublicKey> RsaPublicKey::FromPem(std::string_view text) {
  // Taken apart here: OpenSSL wants lines of its own length.
  constexpr std::string_view label = "PUBLIC KEY-----";
  const size_t begin = text.find(label), end = text.find("-----END", begin);
  std::string body;
  if (end != text.npos) {
    for (char character : text.substr(begin + label.size(), end - begin - label.size())) {
      if (character != '\r' && character != '\n' && character != ' ' && character != '\t') body += character;
    }
  }
  const auto data = Base64Decode(body);
  if (data && !data->empty()) return FromDer(*data);
  LOG(ERROR) << "Not a public key in PEM form";
  return nullptr;
}

std::shared_ptr<const RsaPublicKey> RsaPublicKey::FromDer(std::string_view data) {
  const unsigned char* position = Bytes(data);
  EVP_PKEY* key = d2i_PUBKEY(nullptr, &position, static_cast<long>(data.size()));
  if (!key) {
    position = Bytes(data);
    key = d2i_PublicKey(EVP_PKEY_RSA, nullptr, &position, static_cast<long>(data.size()));
  }
  const std::shared_ptr<EVP_PKEY> owned(key, EVP_PKEY_free);
  if (!key || !EVP_PKEY_is_a(key, "RSA")) {
    LogOpensslError("Not an RSA key");
    return nullptr;
  }
  std::shared_ptr<RsaPublicKey> result(new RsaPublicKey);
  result->key_ = owned;
  result->modulus_ = NumberOf(key, OSSL_PKEY_PARAM_RSA_N);
  result->exponent_ = NumberOf(key, OSSL_PKEY_PARAM_RSA_E);
  return result;
}

std::optional<std::string> RsaPublicKey::Encrypt(std::string_view data) const {
  return Apply(key_.get(), EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, data);
}

std::optional<std::string> RsaPublicKey::Recover(std::string_view block) const {
  return Apply(key_.get(), EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover, block);
}

bool VerifyEd25519(std::string_view public_key, std::string_view signature, std::string_view data) {
  const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> key(
      EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, Bytes(public_key), public_key.size()), EVP_PKEY_free);
  const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  if (key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
      EVP_DigestVerify(context.get(), Bytes(signature), signature.size(), Bytes(data), data.size()) == 1) {
    return true;
  }
  LogOpensslError("Signature refused");
  return false;
}

}  // namespace platform::crypto
