#pragma once

#include <string>

namespace entity {

struct MailAttachment;

// Where its file is: in the store, or still where it was received. "": it has none here.
const std::string& GetFilePath(const MailAttachment& attachment);

// The attachment's file is here, and has not lost its end or all of it to a crash of the system. Asks the disk.
bool HasWholeFile(const MailAttachment& attachment);

}  // namespace entity
