#pragma once

#include <string_view>
#include <vector>

#include "entity/mail_content.h"

namespace entity {

// Names a mail in a platform::CrashMark, before and after it is stored; 0: it has no text. Whoever reads mails without
// being asked to leaves out those that are suspect.
uint64_t GetReadingNumber(const std::vector<MailContentPtr>& contents);
// The same mail while its words alone are read, without what its markup means. GetVisibleText gives one that has ended
// the client even so as it was written.
uint64_t GetNumberOfWords(const std::vector<MailContentPtr>& contents);
// Of a message, or a header, that has yet to become a mail; of a picture.
uint64_t GetReadingNumber(std::string_view text);

}  // namespace entity
