#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "entity/mail.h"
#include "shared/json.h"

namespace shared {

// What the read page and the lists know of a mail. with_content: also the address of its body, of the translated one
// when that is asked for.
Json MailMetaToJson(const entity::MailMeta& meta, bool with_content, bool translated = false);
Json MailToJson(const entity::Mail& mail, bool translated = false);  // the same with the attachments

// Where a page gets it, by the name under which it is shown.
std::string MakeAttachmentUrl(int64_t account_id, const entity::MailAttachment& attachment, const std::string& name);
Json AttachmentListToJson(int64_t account_id, const std::vector<entity::MailAttachmentPtr>& attachments);
Json MailAttachmentsToJson(const entity::Mail& mail);  // null: it has none
// False, and an empty text: it has none.
bool MailAttachmentsToJsonText(const entity::Mail& mail, std::string* text);

// Orders mails as texts: by date, then by mail, then by account.
std::string MakeMailSortKey(const entity::MailMeta& meta);
// The page can show the body: each HTML part is here, or each plain one of a mail without HTML.
bool IsMailContentReady(const std::vector<entity::MailContentPtr>& contents);

// The names to show and to save under, in the order of the attachments: without folders, never empty.
std::vector<std::string> AssignAttachmentFileNames(const std::vector<entity::MailAttachmentPtr>& attachments);
std::string GetFileExtensionForMimeType(std::string_view mime_type);  // without the dot; "" unknown

std::string FormatDateTime(int64_t seconds);  // local, "2024-05-01 09:30:00"
std::string FormatUtcTime(int64_t seconds);   // the same in UTC; times before 1970 are its beginning

}  // namespace shared
