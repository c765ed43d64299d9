#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct evp_cipher_ctx_st;
struct evp_md_ctx_st;

namespace platform::crypto {

enum class HashKind { kMd5, kSha1, kSha256 };

class Hasher {
 public:
  explicit Hasher(HashKind kind);
  void Add(std::string_view data);
  std::string Finish();  // raw bytes; once

 private:
  struct Free {
    void operator()(evp_md_ctx_st* context) const;
  };
  std::unique_ptr<evp_md_ctx_st, Free> context_;
};

std::string Hash(HashKind kind, std::string_view data);
std::string HashHex(HashKind kind, std::string_view data);                       // lower case
std::optional<std::string> HashFileHex(HashKind kind, const std::string& path);  // in pieces; none: unreadable

std::string ToHex(std::string_view data, bool upper = false);
std::string Base64Encode(std::string_view data);                 // one line, padded
std::optional<std::string> Base64Decode(std::string_view text);  // strict: no blanks, full padding
std::string RandomBytes(int count);

std::string DeriveKey(std::string_view password, std::string_view salt, int rounds, int size);  // PBKDF2, HMAC-SHA-1

enum class AesMode { kCbc, kEcb };

struct Aes {
  AesMode mode = AesMode::kCbc;
  std::string key;  // 16 or 32 bytes
  std::string iv;   // 16 bytes with kCbc
  bool pad = true;  // PKCS #7; without, the data is whole blocks
};

std::optional<std::string> Encrypt(const Aes& aes, std::string_view data);
// None: damaged or another key. A wrong key passes the padding check once in 256 times: check the content as well.
std::optional<std::string> Decrypt(const Aes& aes, std::string_view data);

// For many pieces under one key, which is made ready once. Each begins anew with the vector.
class Cipher {
 public:
  enum Way { kEncrypt, kDecrypt };
  Cipher(const Aes& aes, Way way);
  std::optional<std::string> Convert(std::string_view data);

 private:
  struct Free {
    void operator()(evp_cipher_ctx_st* context) const;
  };
  const char* name_;
  std::unique_ptr<evp_cipher_ctx_st, Free> context_;  // null: there is no such key
};

}  // namespace platform::crypto
