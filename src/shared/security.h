#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace shared {

// How stored secrets are sealed. Whoever changes one of these can read nothing that was stored before.
struct EncryptorSettings {
  std::string salt, fixed_password;
  std::string vector;                     // 16 bytes
  std::optional<std::string> identity{};  // none: platform::GetUserIdentity
};
// Otherwise they are read from data/keys.ini beside the library at the first use.
void SetEncryptorSettings(EncryptorSettings settings);

// AES-256-CBC. An empty result is a failure, which is logged. A wrong key passes unnoticed once in 256 times, so the
// caller checks what comes out.
// The machine key belongs to the user on this computer; the fixed key opens the data wherever it is carried. A computer
// without an id has a random one instead, in a file beside the data that only the user can read.
std::string EncryptWithMachineKey(std::string_view plain);
std::string DecryptWithMachineKey(std::string_view sealed);
std::string EncryptWithFixedKey(std::string_view plain);
std::string DecryptWithFixedKey(std::string_view sealed);

}  // namespace shared
