#pragma once

#include <string>
#include <string_view>

namespace platform::crypto {

// Ed25519, the other side of VerifyEd25519: for whoever publishes. A private key is 32 random bytes. "": it is none.
std::string GetEd25519PublicKey(std::string_view private_key);
std::string SignEd25519(std::string_view private_key, std::string_view data);

}  // namespace platform::crypto
