#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "entity/mail_address.h"

namespace entity {

// As stored. The negative ones are folders that only the client has.
enum MailboxType : int32_t {
  kUnclassified = 0,
  kInbox = 1,
  kDrafts = 2,
  kSent = 3,
  kDeletedItems = 4,
  kSpam = 5,
  kVirus = 6,
  kAdvertisements = 7,
  kPopDeletedItems = 15,
  kSubscriptions = 18,
  kUserFolder = 20,
  kStarred = -5,  // shows mails of other folders
  kOutbox = -10,
  kLocalDrafts = -20,
  kLocalTemporary = -21,
  kLocalRecycleBin = -22,
};

// Where a folder is. As stored; any other value is not listed.
enum MailboxState : uint8_t {
  kMadeHere = 0,
  kOnServer = 3,
  kNotOnServer = 4,
  kAwaitsServerId = 5,  // a webmail folder of the earlier product
  kHidden = 6,          // or locked
};

// One row of Mailbox.
struct Mailbox {
  bool IsTopLevel() const;  // ActiveSync: "0" is the top, too
  bool IsRemindOn() const;
  std::string Delimiter() const;  // IMAP: the character after Parent in Id; "" at the top

  int64_t account_id = 0;
  AccountKind account_kind = kNoAccountKind;
  std::string Id;      // server path (IMAP), server id (ActiveSync), number (webmail, POP3), fixed local id
  std::string Parent;  // "" at the top
  std::string DisplayName;
  MailboxType Type = kUnclassified;
  MailboxState SyncState = kMadeHere;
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

// What the user did to a mail. As stored.
enum SyncType : uint8_t {
  kStarMail = 1,
  kUnstarMail,
  kReadMail,
  kUnreadMail,
  kDeleteMail,
  kMoveMail,
  kSaveDraft,
  kMarkReplied
};

// Fields are columns of Sync.
struct SyncInfo {
  int64_t account_id = 0;
  AccountKind account_kind = kNoAccountKind;
  int64_t LocalId = 0, MailId = 0;
  std::string RemoteId, Mailbox, MailboxDest;
  SyncType Type = {};
};
inline bool IsLeaving(const SyncInfo& change) {
  return change.Type == kDeleteMail || change.Type == kMoveMail;
}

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
