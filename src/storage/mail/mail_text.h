#pragma once

#include <string>
#include <vector>

#include "entity/mail_content.h"

namespace storage {

// All visible texts in UTF-8; as HTML when one of them is. charset: in "" or the user's choice, out that of the first.
// False: none has come.
bool ConvertContentToText(const std::vector<entity::MailContentPtr>& contents, std::string* text, std::string* charset);

}  // namespace storage
