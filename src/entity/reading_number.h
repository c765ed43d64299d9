#pragma once

#include <string_view>
#include <vector>

#include "entity/mail_content.h"

namespace entity {

// Names a mail in a platform::CrashMark, before and after it is stored; 0: it has no text. Whoever reads mails without
// being asked to leaves out those that are suspect.
uint64_t GetReadingNumber(const std::vector<MailContentPtr>& contents);
uint64_t GetReadingNumber(std::string_view text);  // of a message, or a header, that has yet to become a mail

}  // namespace entity
