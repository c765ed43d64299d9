#pragma once

#include <cstdint>

// What MailContent::ContentType and MailAttachment::AttachmentType say, as stored.
namespace entity {

enum ContentKind : uint8_t { kPlainBody = 0, kHtmlBody = 1, kCalendarBody = 2 };
enum AttachmentKind : int32_t { kInlineFile = 1, kListedFile = 2, kHugeFile = 3 };  // huge: a link to a server's file

}  // namespace entity
