#pragma once

// What a reader sees of a mail is decided here, and display, quotes, summary and search ask there: all texts in the
// order of the message, one form of each. Only the parser knows which texts are forms of one
// (protocol/mime/mail_structure.cpp); it marks them in MailContent::Form, which is stored. Which attachment is a
// picture within and which a file says its AttachmentType, once the bodies are here (ExamineMailBodies). Bytes become
// text in shared/charset.h alone: it weighs the label against what the bytes say.

#include <string>
#include <vector>

#include "entity/mail_content.h"

namespace entity {

// What a reader sees of a mail. Display, quotes, summary and search all ask here.

// The texts that count, in the order of the message: one form of each, whether they have come or not.
std::vector<MailContentPtr> GetShownForms(const std::vector<MailContentPtr>& contents);
// Those of them that can be read. While no HTML text has come the plain ones stand in; a mail without any text has
// its calendar.
std::vector<MailContentPtr> GetVisibleTexts(const std::vector<MailContentPtr>& contents);

// How the lines of a plain text are broken stands behind its TransferEncoding.
inline constexpr char kFlowed[] = "; format=flowed", kFlowedWithoutBlank[] = "; format=flowed; delsp=yes";

// One body in UTF-8, in the charset that the user has chosen for the mail, else in its own.
std::string ReadBody(const MailContent& content, const std::string& chosen_charset = {});
// What is to be read in it, without markup.
std::string ReadVisibleText(const MailContent& content, const std::string& chosen_charset = {});

// All visible texts as one HTML text; "" when there is none. A single HTML text is as its sender wrote it.
std::string GetVisibleHtml(const std::vector<MailContentPtr>& contents, const std::string& chosen_charset = {});
// The same without markup.
std::string GetVisibleText(const std::vector<MailContentPtr>& contents, const std::string& chosen_charset = {});

}  // namespace entity
