#pragma once

#include <string>
#include <vector>

#include "entity/mail_content.h"

namespace storage {

// All visible texts in UTF-8; as HTML when one of them is. charset: in "" or the user's choice, out that of the first.
// False: none has come.
bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text, std::string* charset);
// The same, always as HTML for display and reuse: a body element, with the styles of its head in front.
bool ConvertContentToHtml(const std::vector<entity::MailContentPtr>& contents, const std::string& charset,
                          std::string* html);

}  // namespace storage
