#pragma once

#include <cstdint>

// With what a mail server knows the user: MailServerConfig::verifyMethod, as stored.
namespace entity {

enum LoginMethod : uint8_t {
  kByPassword = 0,
  kByToken = 1,  // of OAuth
};

}  // namespace entity
