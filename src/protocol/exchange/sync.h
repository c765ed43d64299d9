#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "protocol/exchange/exchange_request.h"

// What happens to the mails of folders, both ways. Each answer has the folder's next key; whoever keeps the key without
// what came with it loses mails, and two commands of one folder must never be on their way at the same time.
namespace as {

enum FlagStatus : int { kNotFlagged = 0, kFlagged = 2 };
enum LastVerb : int { kAnswered = 1, kAnsweredToAll = 2, kForwarded = 3 };

struct SyncCollection {
  std::string sync_key;       // "" or "0": the answer has nothing but the first key
  std::string collection_id;  // of the folder
  int filter_type = 0;        // the age of mails: 0 all, 1 a day … 5 a month
  int body_type = 4;          // 1 text, 2 HTML, 4 the whole message
  int mime_support = 2;       // 2: whole messages of all mails

  // kList
  int window_size = 25;  // at most as many changes, up to 100
  int truncation_size = 1024;
  // Longer messages come cut: 0 all text, 1 4 KB, 2 5, 3 7, 4 10, 5 20, 6 50, 7 100 KB, 8 none.
  int mime_truncation = 1;

  // All others
  std::vector<std::string> server_ids;

  // kChange
  enum ChangeFlag : uint32_t { kRead = 1, kFlag = 2, kImportance = 4 };
  uint32_t change_flags = 0;
  bool read = false;
  int importance = 0;
  int flag_status = kNotFlagged;
};

struct SyncAttachment {
  std::string display_name, file_reference;
  int estimated_data_size = 0, method = 1;
  bool is_inline = false;
};

// A mail as its server tells of it, which leaves out what it does not know.
struct AddSyncItem {
  std::string server_id, to, display_to, cc, bcc, from, sender, subject, thread_topic;
  std::string date_received, message_class, internet_cpid, conversation_id;
  int status = 1;              // of a fetched mail; 8: it is gone
  int last_verb_executed = 0;  // LastVerb
  int importance = 0;          // 0 to 2
  int flag_status = kNotFlagged;
  bool read = false;
  std::vector<SyncAttachment> attachments;  // some servers list none for signed mails
  int native_body_type = 0, body_type = 1;
  uint32_t estimated_data_size = 0;  // the mail's only when it is not truncated
  bool truncated = false;
  std::string body_data;
};

struct ChangeSyncItem : AddSyncItem {
  enum Changed : uint32_t {
    kFrom = 0x1,
    kTo = 0x2,
    kCc = 0x4,
    kBcc = 0x8,
    kSender = 0x10,
    kSubject = 0x20,
    kImportance = 0x40,
    kRead = 0x80,
    kBody = 0x100,
    kAttachments = 0x200,
    kLastVerbExecuted = 0x400,
    kFlag = 0x800,
    kConversationId = 0x1000,
  };
  uint32_t changed = 0;  // the rest of the item says nothing
};

struct SyncCollectionResult {
  int status = 1;
  std::string sync_key, collection_id;
  int folder_type = kEmail;
  bool more_available = false;
  std::vector<AddSyncItem> added;  // listed or fetched
  std::vector<ChangeSyncItem> changed;
  std::vector<std::string> deleted;  // server ids
  struct Refusal {
    std::string server_id;
    int status = 0;
  };
  std::vector<Refusal> refused;  // changes and deletions of ours; 8: the mail is gone
};

// No collection: there is nothing new, and the key stays.
struct SyncResponse {
  int status = 1;
  int limit = 0;
  std::vector<SyncCollectionResult> collections;
};

struct SyncRequestSerializer : CommandSerializer<SyncResponse> {
  Command command() const override { return kSync; }
  RequestBody MakeBody() const override;
  std::optional<Result> Parse(std::string_view body) const override;

  enum Mode { kList = 0, kFetch = 1, kChange = 2, kDelete = 3 } mode = kList;
  std::vector<SyncCollection> collections;
};

}  // namespace as
