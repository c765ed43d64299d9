/*
 * Turns passwords into AES keys and encrypts and decrypts stored texts with them. The three Key
 * objects differ in where their password comes from: the user's identity, a secret file or the
 * settings. GetCipher reads the settings at the first use, derives the key and keeps it until
 * SetEncryptorSettings clears it. EncryptWithMachineKey falls back to the secret file when there
 * is no machine key, so DecryptWithMachineKey tries several keys in turn.
 */
#include "shared/security.h"

#include <initializer_list>
#include <mutex>
#include <optional>

#include "platform/base/log.h"
#include "platform/crypto/crypto.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "platform/system/system_info.h"
#include "shared/keys.h"
#include "shared/paths.h"
#include "shared/utf8.h"

namespace shared {
namespace {

constexpr int kRounds = 256, kKeySize = 32;

std::mutex lock;  // guards the settings and keys
std::optional<EncryptorSettings> settings;

EncryptorSettings ReadSettings() {
  const IniFile file = LoadKeys();
  return {file.GetValue("Salt"), file.GetValue("Password"), file.GetValue("Vector")};
}

std::string GetMachinePassword(const EncryptorSettings& set) {
  std::string identity = set.identity ? *set.identity : platform::GetUserIdentity();
  // Five characters from index 3 on give way to the salt: "ABCDEFGHIJ" with the salt "xyz" becomes
  // "ABCxyzIJ". A shorter identity than 8 does not have them all and counts as no password.
  return identity.size() < 8 ? "" : identity.replace(3, 5, set.salt);
}

std::string GetOwnSecretFile() {
  const std::string root = GetRootDir();
  return root.empty() ? "" : platform::JoinPath(root, "secret");
}

std::string GetOwnPassword(const EncryptorSettings&) {
  constexpr int64_t kLongest = 4096;
  // A file that is absent or cannot be read gives "", and so no key.
  return platform::ReadFile(GetOwnSecretFile(), kLongest).value_or("");
}

std::string GetFixedPassword(const EncryptorSettings& set) {
  return set.fixed_password;
}

// "": there is no such password.
struct Key {
  std::string (*const get_password)(const EncryptorSettings& settings);
  std::string derived;  // "" until the first use
};
Key machine_key{GetMachinePassword}, own_key{GetOwnPassword}, fixed_key{GetFixedPassword};

// None: there are no settings, and nothing may be sealed with empty ones; or there is no such key.
std::optional<platform::crypto::Aes> GetCipher(Key* key) {
  // Held while the key is derived too, so threads do not derive the same one at once. The mutex is
  // not recursive: whoever holds it must not call this.
  std::lock_guard guard(lock);
  if (!settings) settings = ReadSettings();
  if (settings->salt.empty() || settings->fixed_password.empty() || settings->vector.size() != 16) {
    LOG(ERROR) << "Init encryptor failed";
    return std::nullopt;
  }
  if (key->derived.empty()) {
    const std::string password = key->get_password(*settings);
    // Nothing is kept in this case, so the next call asks again. That is how own_key begins to
    // work once MakeOwnSecret has written its file.
    if (password.empty()) return std::nullopt;
    key->derived = platform::crypto::DeriveKey(password, settings->salt, kRounds, kKeySize);
  }
  return platform::crypto::Aes{.key = key->derived, .iv = settings->vector};
}

bool MakeOwnSecret() {
  constexpr int kBytes = 32;
  std::lock_guard guard(lock);
  const std::string file = GetOwnSecretFile();
  // An existing secret is never replaced, as all that was sealed with it would be lost. The lock
  // spans this test and the write, so two threads cannot each make one.
  if (platform::PathExists(file)) return true;
  return !file.empty() && platform::CreateFolder(platform::FolderOf(file)) &&
         platform::WriteFile(file, platform::crypto::ToHex(platform::crypto::RandomBytes(kBytes)));
}

std::string Encrypt(std::string_view plain, const std::optional<platform::crypto::Aes>& cipher) {
  auto sealed = cipher ? platform::crypto::Encrypt(*cipher, plain) : std::nullopt;
  if (!sealed) LOG(ERROR) << "Encrypt failed";
  return std::move(sealed).value_or("");
}

// With the first key that gives a text. A wrong one passes now and then, and gives random bytes.
std::string Decrypt(std::string_view sealed, std::initializer_list<Key*> keys) {
  std::optional<std::string> found;
  for (Key* const key : keys) {
    const std::optional<platform::crypto::Aes> cipher = GetCipher(key);
    auto plain = cipher ? platform::crypto::Decrypt(*cipher, sealed) : std::nullopt;
    if (plain && IsUtf8(*plain)) return std::move(*plain);
    // The first result that is not UTF-8 is kept in case no later key gives a text, so binary data
    // still comes back.
    if (!found) found = std::move(plain);
  }
  if (!found) LOG(ERROR) << "Decrypt failed";
  return std::move(found).value_or("");
}

}  // namespace

void SetEncryptorSettings(EncryptorSettings given) {
  std::lock_guard guard(lock);
  settings = std::move(given);
  // They were derived from the old salt and passwords, and GetCipher would go on using them.
  for (Key* const key : {&machine_key, &own_key, &fixed_key}) key->derived.clear();
}

std::string EncryptWithMachineKey(std::string_view plain) {
  const std::optional<platform::crypto::Aes> cipher = GetCipher(&machine_key);
  // The secret file is made only when the machine key gives no cipher. If that fails, the empty
  // cipher goes on to Encrypt, which logs and returns "".
  return Encrypt(plain, cipher || !MakeOwnSecret() ? cipher : GetCipher(&own_key));
}

// Earlier versions took the fixed key where the computer has no id, and it may get one.
std::string DecryptWithMachineKey(std::string_view sealed) {
  return sealed.empty() ? "" : Decrypt(sealed, {&machine_key, &own_key, &fixed_key});
}

std::string EncryptWithFixedKey(std::string_view plain) {
  return Encrypt(plain, GetCipher(&fixed_key));
}

std::string DecryptWithFixedKey(std::string_view sealed) {
  // Nothing stored is no failure, so it does not reach the log.
  return sealed.empty() ? "" : Decrypt(sealed, {&fixed_key});
}

}  // namespace shared
