#pragma once

#include <cstdint>

namespace entity {

// What an IMAP server tells of a folder without opening it. While two answers are equal, and the server counts changes,
// nothing has happened there.
struct FolderStatus {
  uint32_t uid_validity = 0;  // 0: the server tells nothing of such a folder
  uint32_t uid_next = 0;
  uint64_t messages = 0, unseen = 0;
  uint64_t change = 0;  // HIGHESTMODSEQ; 0: the server does not count changes
  friend bool operator==(const FolderStatus&, const FolderStatus&) = default;
};

}  // namespace entity
