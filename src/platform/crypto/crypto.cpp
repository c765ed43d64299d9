/*
 * Wraps OpenSSL for hashes, AES, key derivation and random bytes, and does hex and Base64 by
 * itself. `Hasher` and `Cipher` own an OpenSSL context, and the free functions for one piece of
 * data are built on them. A context that cannot be set up is logged and dropped, and the null
 * pointer then stands for the failure: `Finish` returns an empty string and `Convert` returns
 * nothing.
 */
#include "platform/crypto/crypto.h"

#include <limits.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include "platform/base/log.h"
#include "platform/crypto/openssl_error.h"
#include "platform/files/file.h"

namespace platform::crypto {
namespace {

constexpr char kBase64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

const EVP_MD* MethodOf(HashKind kind) {
  switch (kind) {
    case HashKind::kMd5:
      return EVP_md5();
    case HashKind::kSha1:
      return EVP_sha1();
    case HashKind::kSha256:
      return EVP_sha256();
  }
  return nullptr;
}

// Fetched once: what EVP_aes_128_cbc() and its like return is looked up anew with each use.
const EVP_CIPHER* CipherOf(const Aes& aes) {
  const auto fetch = [](const char* name) { return EVP_CIPHER_fetch(nullptr, name, nullptr); };
  // Statics, so the first call fetches all four, and they are kept until the process ends.
  static const EVP_CIPHER *const kCbc128 = fetch("AES-128-CBC"), *const kCbc256 = fetch("AES-256-CBC"),
                                 *const kEcb128 = fetch("AES-128-ECB"), *const kEcb256 = fetch("AES-256-ECB");
  const bool cbc = aes.mode == AesMode::kCbc;
  // Only CBC needs a vector, of exactly one block; for ECB its size is not looked at. The length
  // of the key, 16 or 32 bytes, chooses between AES-128 and AES-256.
  if (cbc && aes.iv.size() != 16) return nullptr;
  if (aes.key.size() == 16) return cbc ? kCbc128 : kEcb128;
  if (aes.key.size() == 32) return cbc ? kCbc256 : kEcb256;
  return nullptr;
}

const unsigned char* Bytes(std::string_view data) {
  return reinterpret_cast<const unsigned char*>(data.data());
}

// Below 64: the value of a character.
int Base64Value(char character) {
  // Filled once, with 64 for whatever is not in the alphabet. '=' is among those, so the decoder
  // has to treat padding separately.
  static const auto values = [] {
    std::array<unsigned char, 256> table;
    table.fill(64);
    for (unsigned char i = 0; i < 64; ++i) table[static_cast<unsigned char>(kBase64[i])] = i;
    return table;
  }();
  return values[static_cast<unsigned char>(character)];
}

}  // namespace

void Hasher::Free::operator()(evp_md_ctx_st* context) const {
  EVP_MD_CTX_free(context);
}

Hasher::Hasher(HashKind kind) : context_(EVP_MD_CTX_new()) {
  if (EVP_DigestInit_ex(context_.get(), MethodOf(kind), nullptr)) return;
  LogOpensslError("Hash");
  context_.reset();
}

void Hasher::Add(std::string_view data) {
  if (context_) EVP_DigestUpdate(context_.get(), data.data(), data.size());
}

std::string Hasher::Finish() {
  if (!context_) return {};
  unsigned char hash[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_DigestFinal_ex(context_.get(), hash, &size);
  // A finished context takes no more data. Without it a later `Add` does nothing, and a second
  // `Finish` returns an empty string.
  context_.reset();
  return {reinterpret_cast<const char*>(hash), size};
}

std::string Hash(HashKind kind, std::string_view data) {
  Hasher hasher(kind);
  hasher.Add(data);
  return hasher.Finish();
}

std::string HashHex(HashKind kind, std::string_view data) {
  return ToHex(Hash(kind, data));
}

std::optional<std::string> HashFileHex(HashKind kind, const std::string& path) {
  File file;
  if (!file.Open(path, File::kRead)) return std::nullopt;
  Hasher hasher(kind);
  std::string piece(1 << 18, '\0');
  // Reads pieces of 256 KiB, so a large file does not have to fit in memory. A short read only
  // moves the offset by what came; 0 is the end, and a negative count drops the hash begun so far.
  for (int64_t offset = 0;;) {
    const int64_t count = file.ReadAt(offset, piece.data(), piece.size());
    if (count < 0) return std::nullopt;
    if (count == 0) return ToHex(hasher.Finish());
    hasher.Add({piece.data(), static_cast<size_t>(count)});
    offset += count;
  }
}

std::string ToHex(std::string_view data, bool upper) {
  const char* digits = upper ? "0123456789ABCDEF" : "0123456789abcdef";
  std::string text;
  text.reserve(2 * data.size());
  // Unsigned, or bytes from 0x80 on would give negative indexes. 0xAF becomes "af".
  for (unsigned char byte : data) {
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

std::string Base64Encode(std::string_view data) {
  std::string text;
  // Each begun group of three takes four characters: 4 bytes need (4 + 2) / 3 * 4 = 8.
  text.reserve((data.size() + 2) / 3 * 4);
  for (size_t i = 0; i < data.size(); i += 3) {
    // Missing bytes count as zero, and '=' replaces the characters that hold nothing but them:
    // "Ma" gives the bits 0x4D6100 and so "TWE=".
    unsigned bits = 0;
    for (size_t k = 0; k < 3; ++k)
      bits = bits << 8 | (i + k < data.size() ? static_cast<unsigned char>(data[i + k]) : 0);
    text += kBase64[bits >> 18];
    text += kBase64[bits >> 12 & 63];
    text += i + 1 < data.size() ? kBase64[bits >> 6 & 63] : '=';
    text += i + 2 < data.size() ? kBase64[bits & 63] : '=';
  }
  return text;
}

std::optional<std::string> Base64Decode(std::string_view text) {
  if (text.size() % 4 != 0) return std::nullopt;
  const size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
  std::string data;
  data.reserve(text.size() / 4 * 3);
  for (size_t i = 0; i < text.size(); i += 4) {
    unsigned bits = 0;
    for (size_t k = i; k < i + 4; ++k) {
      // Only the one or two '=' at the very end count as zero bits. Anywhere else the character
      // has the value 64, and the whole text is refused.
      const int value = k < text.size() - padding ? Base64Value(text[k]) : 0;
      if (value == 64) return std::nullopt;
      bits = bits << 6 | value;
    }
    data += static_cast<char>(bits >> 16);
    data += static_cast<char>(bits >> 8);
    data += static_cast<char>(bits);
  }
  // The zero bits of the padding have become bytes: "TWE=" yields 4D 61 00, and the last one goes.
  // An empty text gives an empty result, not a failure.
  data.erase(data.size() - padding);
  return data;
}

std::string RandomBytes(int count) {
  // `count` must not be negative: as a string length it would become huge, and the constructor
  // would throw.
  std::string bytes(count, '\0');
  if (RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()), count) != 1) LOG(FATAL) << "No random numbers";
  return bytes;
}

// PBKDF2 with HMAC-SHA1. The key has `size` bytes; a failure shows only as an empty string, so
// callers have to look at the length.
std::string DeriveKey(std::string_view password, std::string_view salt, int rounds, int size) {
  std::string key(size, '\0');
  if (PKCS5_PBKDF2_HMAC_SHA1(password.data(), static_cast<int>(password.size()), Bytes(salt),
                             static_cast<int>(salt.size()), rounds, size,
                             reinterpret_cast<unsigned char*>(key.data()))) {
    return key;
  }
  LogOpensslError("Derive key");
  return {};
}

void Cipher::Free::operator()(evp_cipher_ctx_st* context) const {
  EVP_CIPHER_CTX_free(context);
}

Cipher::Cipher(const Aes& aes, Way way) : name_(way == kEncrypt ? "Encrypt" : "Decrypt") {
  const EVP_CIPHER* cipher = CipherOf(aes);
  if (!cipher) {
    LOG(ERROR) << name_ << ": key of " << aes.key.size() << ", vector of " << aes.iv.size() << " bytes";
    return;
  }
  context_.reset(EVP_CIPHER_CTX_new());
  // The padding is set after the cipher, on the context that `Convert` uses again for each call.
  if (EVP_CipherInit_ex(context_.get(), cipher, nullptr, Bytes(aes.key), Bytes(aes.iv), way == kEncrypt) &&
      EVP_CIPHER_CTX_set_padding(context_.get(), aes.pad)) {
    return;
  }
  LogOpensslError(name_);
  context_.reset();
}

std::optional<std::string> Cipher::Convert(std::string_view data) {
  if (!context_) return std::nullopt;
  // OpenSSL takes lengths as int, and the result with its 32 spare bytes must fit one too.
  if (data.size() > INT_MAX - 32) {
    LOG(ERROR) << name_ << ": data of " << data.size() << " bytes";
    return std::nullopt;
  }
  // Padding adds up to a whole block: 16 bytes encrypt to 32. The true length is set at the end.
  std::string result(data.size() + 32, '\0');
  auto* out = reinterpret_cast<unsigned char*>(result.data());
  int size = 0, rest = 0;
  constexpr int kSameWay = -1;  // with the same key and vector
  // Starting anew with null arguments keeps cipher and key and goes back to the first vector, so
  // each call stands alone and one `Cipher` can convert many pieces.
  if (!EVP_CipherInit_ex(context_.get(), nullptr, nullptr, nullptr, nullptr, kSameWay) ||
      !EVP_CipherUpdate(context_.get(), out, &size, Bytes(data), static_cast<int>(data.size())) ||
      !EVP_CipherFinal_ex(context_.get(), out + size, &rest)) {
    LogOpensslError(name_);
    return std::nullopt;
  }
  result.resize(size + rest);
  return result;
}

std::optional<std::string> Encrypt(const Aes& aes, std::string_view data) {
  // Sets up the key for this one call; for many pieces with the same key, keep a `Cipher`.
  return Cipher(aes, Cipher::kEncrypt).Convert(data);
}

std::optional<std::string> Decrypt(const Aes& aes, std::string_view data) {
  return Cipher(aes, Cipher::kDecrypt).Convert(data);
}

}  // namespace platform::crypto
