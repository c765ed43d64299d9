#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace entity {
struct MailMeta;
}

namespace rorav {

struct ListMessagesParam {
  std::vector<int32_t> folders;
  std::optional<bool> read, label0;  // only such
  std::optional<bool> descending;
  int32_t start = 0;
  int32_t limit = 0;  // 0: that of the server
  std::string order;  // the field by which they are sorted
  // Seconds; 0: open. The server compares them in its own zone: ask for a day more on each side.
  int64_t sent_from = 0, sent_to = 0;
};
std::string ListMessagesBody(const ListMessagesParam& param);

// What a question about messages asks for.
enum class InfoPreset {
  kAll,
  kList,     // what a list shows, without the summaries
  kState,    // folder, flags and labels
  kSummary,  // alone
  kId,       // whether they are there
  kIdDateSize,
};
std::string GetMessageInfosBody(const std::vector<std::string>& ids, InfoPreset preset);

// One message, as the server describes it. What was not asked for is empty.
struct MessageInfo {
  std::string mid, emid;
  int32_t folder_id = 0, size = 0;
  std::string from, to, subject;
  std::shared_ptr<const std::string> summary;  // null: none came
  int64_t sent_date = 0, received_date = 0;    // milliseconds
  int32_t label0 = 0;                          // 1: starred
  int32_t merchant_id = -1;
  bool read = false, replied = false, forwarded = false, draft = false, deleted = false;
  bool attached = false, really_attached = false, inline_attached = false;
  bool show_one_recipient = false, mentions_me = false, scheduled_delivery = false;
  std::string hmid, root_reference;    // its Message-ID, and the first that it refers to
  std::string tags;                    // a JSON list, or ""
  std::vector<std::string> mentioned;  // addresses
};
using MessageInfoPtr = std::shared_ptr<const MessageInfo>;

// A message in its parts, as the server has read it.
struct ReadMessagePart {
  int32_t id = 0;
  std::string content_id, content_location, content_type, file_name, encoding;
  int32_t content_length = 0, estimated_size = 0, content_offset = 0;
  std::optional<std::string> content;  // none: it is to be fetched by the id
  bool is_message = false, inlined = false;
};
struct ReadMessageData {
  std::vector<std::string> from, to, cc, bcc, reply_to;
  std::string raw_header;
  ReadMessagePart text, html, rtf;
  std::vector<ReadMessagePart> attachments;
};
std::string ReadMessageBody(const std::string& id, const std::vector<std::string>& attributes);
bool ReadMessageAnswer(const std::string& json, ReadMessageData* message);

std::vector<std::string> SplitAddresses(std::string_view text);  // "a@b, c@d"

bool ReadMessageInfos(const std::string& json, std::vector<MessageInfoPtr>* infos);

// Makes of it the row of the store. address: that of the account.
void FillMailMetaFromMessageInfo(std::string_view address, const MessageInfo& info, entity::MailMeta* meta);

}  // namespace rorav
