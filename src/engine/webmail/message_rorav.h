#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "protocol/rorav/message_info.h"
#include "shared/error.h"

namespace qx {

// A message of the webmail server, which tells it in its parts: texts and a list of files come with one answer, the
// calendar of a meeting by itself.
struct MessageRorav {
  rorav::ReadMessageData data;
  std::shared_ptr<const std::string> calendar;  // null: it has none
};
using MessageRoravPtr = std::shared_ptr<const MessageRorav>;
using MessageRoravCallback = std::function<void(const shared::ErrorPtr& error, const MessageRoravPtr& message)>;

bool HasCalendarRorav(const rorav::ReadMessageData& data);

// UI thread. With an error the message is null.
void ReadMessageRorav(int64_t account, const std::string& remote_id, MessageRoravCallback callback);

// Its files, to be fetched when somebody wants them.
std::vector<entity::MailAttachmentPtr> MakeFilesRorav(const std::string& remote_id, const MessageRorav& message);

// Gives the mail the message's header and texts. Texts that it has already were packed in one of its files, and stand
// in for those that the message lacks. It mentions the user also by the addresses that the login has told.
void TakeMessageRorav(int64_t account, MessageRorav message, const std::shared_ptr<entity::Mail>& mail);

}  // namespace qx
