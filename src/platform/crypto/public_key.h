#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct evp_pkey_st;

namespace platform::crypto {

class RsaPublicKey {
 public:
  static std::shared_ptr<const RsaPublicKey> FromPem(std::string_view text);  // null; also PKCS #1 and any line ends
  static std::shared_ptr<const RsaPublicKey> FromDer(std::string_view data);

  const std::string& modulus() const { return modulus_; }  // upper-case hex without leading zeros
  const std::string& exponent() const { return exponent_; }

  std::optional<std::string> Encrypt(std::string_view data) const;  // PKCS #1 v1.5
  std::optional<std::string> Recover(
      std::string_view block) const;  // what the private key's owner put into a type-1 block

 private:
  RsaPublicKey() = default;

  std::shared_ptr<evp_pkey_st> key_;
  std::string modulus_, exponent_;
};

bool VerifyEd25519(std::string_view public_key, std::string_view signature, std::string_view data);

}  // namespace platform::crypto
