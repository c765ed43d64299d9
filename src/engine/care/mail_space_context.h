#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_meta.h"
#include "entity/mailbox.h"

namespace qx {

// One mail that is measured, and perhaps freed.
struct MailSpaceItem {
  enum Location { kHere = 0, kOnServer = 1, kOnBoth = 2 };
  enum State {
    kListed = 0,
    kMeasuring = 1,
    kSelected = 2,
    kInProgress = 3,
    kReadyToFree = 4,
    kFreed = 5,
    kSkipped = 7  // outside the period, or of unknown date
  };
  bool Counts() const { return IsToFree() || state == kFreed; }
  bool IsToFree() const { return state == kSelected || state == kReadyToFree; }

  std::string remote_id;
  uint64_t size = 0;
  int64_t received = -1;  // ms; -1: not known
  Location location = kOnServer;
  State state = kListed;
};

struct MailboxSpaceEntry {
  enum State {
    kNotMeasured = 0,
    kMeasured = 1,  // mails that are only on the server have yet to be brought here
    kReady = 2,
    kServerDone = 3,
    kFailed = 4  // without server settings, or without the account
  };
  entity::Mailbox mailbox;
  uint32_t uid_validity = 0;  // IMAP: with which the ids of the items count
  std::vector<MailSpaceItem> items;
  State state = kNotMeasured;
};

enum class MailSpaceMode { kNone = 0, kBackUpAndDelete = 1, kDelete = 2 };

// What one run of the MailSpaceManager knows. Its steps use it, and end before it.
struct MailSpaceContext {
  entity::AccountKey account;
  int64_t after = 0, before = 0;  // ms
  std::vector<MailboxSpaceEntry> entries;
  std::vector<entity::MailSizeMetaPtr> metas;  // the stored mails that the run will free
  MailSpaceMode mode = MailSpaceMode::kNone;
};

}  // namespace qx
