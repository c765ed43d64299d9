#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "entity/folder_status.h"
#include "protocol/imap/imap_message.h"
#include "shared/index_set.h"

// What IMAP operations are asked for and what they answer.
namespace mail {

enum class StoreKind { Add = 0, Remove = 1, Replace = 2 };
enum class FolderKind { Create = 1, Delete = 2, Subscribe = 3, Rename = 4 };
enum FetchKind {
  kFetchFlags = 1,
  kFetchIdentity = 2,    // dates, size, Message-ID and sent id: to recognise stored mails
  kFetchDates = 3,       // date and size
  kFetchListing = 1597,  // flags, date, size, header fields, structure
};

// What the client has of a message under its UID. A server that was set back to an older state gives UIDs for a second
// time, with the same UIDVALIDITY.
struct KnownMessage {
  static KnownMessage Of(const entity::MailMeta& mail);
  std::string message_id, sent_id;
  int64_t orig_date = 0, internal_date = 0;  // ms
  uint64_t size = 0;  // 0: not known, as the last date. Both may differ from those of a mail that was written here
  // By the ids, when the message was fetched with its identity and has any, else by date and size.
  bool IsSame(const IMAPMessage& message) const;
};

using entity::FolderStatus;

// What has become of the messages that are known of a folder.
struct ChangesResult {
  uint32_t uid_validity = 0;
  FolderStatus status;                   // from before all the rest: what came later differs from it
  std::optional<shared::IndexSet> uids;  // all that the folder has; none: those that it had
  bool all_marks = false;                // in the sets; else `marked` has the messages whose marks have changed
  shared::IndexSet unseen, flagged, answered;
  std::vector<std::shared_ptr<IMAPMessage>> marked;
};
// What an IDLE has heard.
struct IdleResult {
  bool messages = false;  // came or went
  bool marks = false;
};
// How many messages a folder has, and which UID SELECT has named as the next. Another pair later: there is news.
using FolderExtent = std::pair<uint64_t, uint32_t>;

struct UidResult {
  uint32_t uid_validity = 0;
  shared::IndexSet uids;
};
struct MessagesResult {
  uint32_t uid_validity = 0;
  std::vector<std::shared_ptr<IMAPMessage>> messages;  // of the asked UIDs those that exist
};
struct DatesResult {
  uint32_t uid_validity = 0;
  struct Entry {
    uint32_t uid = 0;
    int64_t internal_date = 0;  // ms
    uint64_t size = 0;
  };
  std::vector<Entry> entries;
};
struct ContentResult {
  uint32_t uid_validity = 0;
  std::shared_ptr<std::string> data;  // decoded; null when a target folder was given
  std::string path;                   // the written file, named by a GUID
};
// One body of a message. `text` has its transfer encoding undone; null: it did not come.
struct TextPart {
  uint32_t uid = 0;
  std::string part_id;
  mime::TransferEncoding encoding = mime::TransferEncoding::Binary;
  std::shared_ptr<std::string> text;
};
struct TextsResult {
  uint32_t uid_validity = 0;
  std::vector<TextPart> parts;  // those that were asked for, in no order
};
struct MovedResult {
  uint32_t uid_validity = 0, target_uid_validity = 0;
  std::vector<std::pair<uint32_t, uint32_t>> uids;  // old and new; empty when the server tells none
};
struct FoldersResult {
  std::map<std::string, std::string> created;  // wanted path → path on the server
  char delimiter = 0;
  bool asked = false;  // the server may have done it even when the connection broke
};
struct AppendResult {
  uint32_t uid_validity = 0, uid = 0;  // 0: the server does not tell
};

}  // namespace mail
