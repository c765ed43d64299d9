#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace entity {

// One row of Mailbox.
//
// Type: 1 inbox, 2 drafts, 3 sent, 4 deleted items, 5 spam, 6 virus, 7 advertisements, 15 deleted (POP3),
// 18 subscriptions, 20 folder of the user, -5 starred (virtual), -10 outbox, -20 local drafts, -21 local temporary,
// -22 local recycle bin, 0 not classified.
// SyncState: 0 as the client made it, 3 on the server, 4 only here, 5 webmail folder of the earlier product that waits
// for its server id, 6 hidden or locked; any other value is not listed.
struct Mailbox {
  bool IsTopLevel() const;  // ActiveSync: "0" is the top, too
  bool IsRemindOn() const;
  std::string Delimiter() const;  // IMAP: the character after Parent in Id; "" at the top

  int64_t account_id = 0;
  uint8_t account_kind = 0;
  std::string Id;      // server path (IMAP), server id (ActiveSync), number (webmail, POP3), fixed local id
  std::string Parent;  // "" at the top
  std::string DisplayName;
  int32_t Type = 0;
  uint8_t SyncState = 0;
  int32_t Remind = 0;      // 2 on, 3 off, else on for the inbox only
  int32_t UIFlags = 2;     // 2, and 1 more for every mailbox but the inbox
  bool Selectable = true;  // false: holds folders, no mail
  uint32_t UidValid = 0;   // IMAP: UIDVALIDITY of the last SELECT, 0 unknown
  int32_t ServerFlags = 0;
  int32_t ActiveSyncFolderType = 0;
  std::string ActiveSyncKey;
};
using Mailboxes = std::vector<Mailbox>;
std::string ToText(const Mailbox& mailbox);  // for the log: <Mailbox account: 7, mailbox:INBOX, name:收件箱>

// Fields are columns of Sync.
struct SyncInfo {
  int64_t account_id = 0;
  uint8_t account_kind = 0;
  int64_t LocalId = 0, MailId = 0;
  std::string RemoteId, Mailbox, MailboxDest;
  uint8_t Type = 0;  // 1 star, 2 unstar, 3 read, 4 unread, 5 delete, 6 move to MailboxDest, 7 save a draft, 8 replied
};

// Columns of Automator.
struct Automator {
  int64_t Id = 0;
  int32_t Type = 0;  // 1: forward the mail
  int64_t MailId = 0;
  std::string RemoteId, Mailbox, Param;
};

}  // namespace entity

namespace qx {

// What the folder flows and the webmail protocol pass around.
struct FolderOperationInfo {
  int operation = 0;      // the menu's wish: 0 top level, 1 beside, 2 below the selected folder; only carried
  std::string parent_id;  // "": top level
  std::string mailbox_id, display_name;
  std::string local_mailbox_id;  // update only: the id under which the folder exists locally
  std::string sync_key;          // ActiveSync only
};

}  // namespace qx
