#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "entity/mail.h"
#include "entity/mail_attachment.h"
#include "entity/mail_meta.h"
#include "entity/mailbox.h"
#include "shared/error.h"

// What flows, services and windows say to each other. Plain values, copied freely.
namespace qx {

using DoneCallback = std::function<void(const shared::ErrorPtr& error)>;
using ProgressCallback = std::function<void(int done, int total)>;

enum MailFilter : int { kAllMails = 0, kUnreadMails = 1, kStarredMails = 2, kMailsWithAttachments = 3 };

struct ListMailOptions {
  int32_t limit = 0;        // mails wanted; 0: the flow's own page
  int64_t date_cursor = 0;  // received date (ms) of the oldest shown mail; webmail pages by it
  int64_t uid_cursor = 0;   // `cursor` of the last answer; IMAP pages by it
};

struct ListMailResult {
  bool has_more = true;         // a further request may bring more; true after a failure
  int64_t oldest_received = 0;  // ms; 0 when no mail was handed out. The next page starts below it
  int64_t cursor = 0;
};

using ListMailCallback =
    std::function<void(const shared::ErrorPtr& error, const entity::MailMetas& mails, const ListMailResult& result)>;

// Answers of one mail fetch, in the order in which they come. `fetch_done` is the last and always comes.
struct FetchMailCallbacks {
  std::function<void(const entity::MailPtr& mail, const shared::ErrorPtr& error)> mail_loaded;  // may come again
  std::function<void(int64_t account, int64_t mail, bool has_calendar_body, const shared::ErrorPtr& error)>
      content_fetched;
  std::function<void(int64_t account, const entity::AttachmentPtr& attachment, const shared::ErrorPtr& error)>
      inline_attachment_fetched;  // once for each inline picture
  std::function<void(const entity::MailPtr& mail, const shared::ErrorPtr& error)> fetch_done;
};

// Answers of one downlink run of a mailbox, in this order. `done` always comes.
struct SyncDownlinkCallbacks {
  ProgressCallback progress;  // POP3 only
  ListMailCallback listed;    // the new mails
  DoneCallback synced;        // the states of known mails are refreshed
  DoneCallback done;          // the whole run ended
};

using SyncFoldersCallback =
    std::function<void(int64_t account, const entity::Mailboxes& mailboxes, const shared::ErrorPtr& error)>;
using SyncLocalFoldersCallback = std::function<void(int64_t account, bool created_any, const shared::ErrorPtr& error)>;

using FolderOperationCallback = std::function<void(const FolderOperationInfo& folder, const shared::ErrorPtr& error)>;

// What a written mail belongs to. Local mail ids count per account, so every id carries its account.
struct WriteMailAssociation {
  int type = 0;              // 0 new, 1 reply, 2 forward, 3 edit again, 4 meeting
  cache::MailId ref;         // the mail answered or forwarded
  cache::MailId draft;       // the draft that this mail replaces
  cache::MailId auto_draft;  // its automatically saved copy
};
using WriteMailCallback = std::function<void(const entity::MailPtr& mail)>;  // null: not saved

struct SendMailResult {
  entity::MailPtr mail;
  shared::ErrorPtr error;
};

// One hit of the search in the index. The flags come from the mail's stored row.
struct SearchMailId {
  int64_t account_id = 0;
  int64_t mail_id = 0;
  int64_t rank = 0;  // receive time in the index; the order of the hits
  bool has_attachments = false;
  bool unread = false;
  bool starred = false;
  std::string mailbox_id;
  bool from_server = false;  // added by the caller from a server search
};

}  // namespace qx
