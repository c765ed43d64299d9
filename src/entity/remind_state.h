#pragma once

#include <cstdint>

// Whether a new mail of a folder is announced: Mailbox::Remind, as stored. Any other value: only in the inbox.
namespace entity {

enum RemindState : int32_t {
  kRemindOn = 2,
  kRemindOff = 3,
};

}  // namespace entity
