#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "shared/json.h"

namespace mail {
class MessageSource;
}

namespace rorav {

enum class ComposeAction { kContinue, kSave, kDeliver, kSchedule };
const char* ComposeActionName(ComposeAction action);

struct ComposeAttachment {
  int32_t id = 0;
  bool deleted = false;
  std::string content_type, name, type;
  int32_t size = 0;
  // Of a part of another message, which the server takes from there.
  std::string mid;
  int32_t part = 0;
};

// A mail that is being written on the server. What is not set is left as it is there.
struct ComposeData {
  std::string id;  // of the composition; "": a new one
  std::optional<ComposeAction> action;
  std::optional<std::string> account, subject, content, verify_code, source_mid;
  std::optional<bool> return_info, is_html, save_sent_copy, show_one_recipient, request_read_receipt,
      flag_link_attached;
  std::optional<std::vector<std::string>> to, cc, bcc, mentioned;
  std::optional<std::vector<ComposeAttachment>> attachments;
  std::vector<std::string> not_returned;  // what the answer may leave out
  std::optional<std::vector<int64_t>> kept_attachments;
  std::optional<int64_t> schedule_date;  // seconds
  std::optional<int32_t> pop_web_id;     // of another account through which it goes

  // Only in answers.
  std::string draft_id;              // of the stored mail; another one after each saving
  std::map<int32_t, int64_t> parts;  // id of an attachment → its part in the stored mail
};
std::string ComposeDataToJson(const ComposeData& data);
std::unique_ptr<ComposeData> ComposeDataFromJson(const std::string& json);  // null: no such answer

// A file that belongs to a composition, as the server is told of it and tells it.
struct UploadInfo {
  std::string compose_id, file_name, content_type;
  int32_t attachment_id = 0, size = 0, actual_size = 0, checksum = 0;
  bool checksum_ok = false;
};
std::string UploadPrepareBody(const UploadInfo& info);
bool ReadUploadInfo(const std::string& json, UploadInfo* info);

// A mail that is whole already.
struct ComposeWithMIMEData {
  ComposeAction action = ComposeAction::kDeliver;
  std::shared_ptr<mail::MessageSource> message;
  std::optional<std::string> subject;  // none: the server reads it and the recipients from the message
  std::vector<std::string> to, cc, bcc;
  std::string verify_code;
  bool save_sent_copy = false, show_one_recipient = false;
  int64_t schedule_date = 0;  // seconds; 0: at once
  int32_t pop_web_id = 0;
};
std::string ComposeWithMIMEOptions(const ComposeWithMIMEData& data);

}  // namespace rorav
