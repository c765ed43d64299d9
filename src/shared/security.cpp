#include "shared/security.h"

#include <mutex>
#include <optional>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/system/system_info.h"
#include "shared/keys.h"

namespace shared {
namespace {

constexpr int kRounds = 256, kKeySize = 32;

std::mutex lock;  // guards the settings and keys
std::optional<EncryptorSettings> settings;
std::string machine_key, fixed_key;  // "" until the first use

EncryptorSettings ReadSettings() {
  const IniFile file = LoadKeys();
  return {file.GetValue("Salt"), file.GetValue("Password"), file.GetValue("Vector")};
}

std::string GenerateMachinePassword(const EncryptorSettings& set) {
  std::string identity = platform::GetUserIdentity();
  if (identity.size() < 8) {
    LOG(ERROR) << "Generating password failed";
    return set.fixed_password;
  }
  return identity.replace(3, 5, set.salt);
}

// None: there are no settings, and nothing may be sealed with empty ones.
std::optional<platform::crypto::Aes> GetCipher(std::string* key, std::string (*password)(const EncryptorSettings&)) {
  std::lock_guard guard(lock);
  if (!settings) settings = ReadSettings();
  if (settings->salt.empty() || settings->fixed_password.empty() || settings->vector.size() != 16) {
    LOG(ERROR) << "Init encryptor failed";
    return std::nullopt;
  }
  if (key->empty()) *key = platform::crypto::DeriveKey(password(*settings), settings->salt, kRounds, kKeySize);
  return platform::crypto::Aes{.key = *key, .iv = settings->vector};
}

std::optional<platform::crypto::Aes> GetMachineKey() {
  return GetCipher(&machine_key, GenerateMachinePassword);
}

std::optional<platform::crypto::Aes> GetFixedKey() {
  return GetCipher(&fixed_key, [](const EncryptorSettings& set) { return set.fixed_password; });
}

std::string Encrypt(std::string_view plain, const std::optional<platform::crypto::Aes>& cipher) {
  if (!cipher) return {};
  auto sealed = platform::crypto::Encrypt(*cipher, plain);
  if (!sealed) LOG(ERROR) << "Encrypt failed";
  return std::move(sealed).value_or("");
}

std::string Decrypt(std::string_view sealed, const std::optional<platform::crypto::Aes>& cipher) {
  if (!cipher) return {};
  auto plain = platform::crypto::Decrypt(*cipher, sealed);
  if (!plain) LOG(ERROR) << "Decrypt failed";
  return std::move(plain).value_or("");
}

}  // namespace

void SetEncryptorSettings(EncryptorSettings given) {
  std::lock_guard guard(lock);
  settings = std::move(given);
  machine_key.clear();
  fixed_key.clear();
}

std::string EncryptWithMachineKey(std::string_view plain) {
  return Encrypt(plain, GetMachineKey());
}

std::string DecryptWithMachineKey(std::string_view sealed) {
  return sealed.empty() ? "" : Decrypt(sealed, GetMachineKey());
}

std::string EncryptWithFixedKey(std::string_view plain) {
  return Encrypt(plain, GetFixedKey());
}

std::string DecryptWithFixedKey(std::string_view sealed) {
  return sealed.empty() ? "" : Decrypt(sealed, GetFixedKey());
}

}  // namespace shared
