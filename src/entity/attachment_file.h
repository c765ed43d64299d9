#pragma once

namespace entity {

struct MailAttachment;

// The attachment's file is here, and has not lost its end or all of it to a crash of the system. Asks the disk.
bool HasWholeFile(const MailAttachment& attachment);

}  // namespace entity
