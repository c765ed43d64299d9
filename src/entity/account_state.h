#pragma once

#include <cstdint>

// What AccountMeta::valid says, as stored.
namespace entity {

enum AccountState : int32_t {
  kAccountDeleted = 0,  // its data goes as soon as nobody uses them
  kAccountActive = 1,
  kAccountDeactivated = 2,
};

}  // namespace entity
