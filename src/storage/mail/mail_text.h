#pragma once

#include <string>
#include <vector>

#include "entity/mail_content.h"

namespace storage {

// UTF-8 text of the first given part. charset: in "" or the user's choice, out the one used.
bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text, std::string* charset);
// The same as HTML for display and reuse: a body element, with the styles of its head in front.
bool ConvertContentToHtml(const std::vector<entity::MailContentPtr>& contents, const std::string& charset,
                          std::string* html);

}  // namespace storage
