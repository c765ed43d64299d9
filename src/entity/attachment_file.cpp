/*
 * Picks an attachment's path, returned by reference into the attachment itself, and checks its
 * stored file.
 */
#include "entity/attachment_file.h"

#include "entity/mail_attachment.h"
#include "platform/files/file.h"

namespace entity {

const std::string& GetFilePath(const MailAttachment& attachment) {
  return attachment.LocalPath.empty() ? attachment.download_path : attachment.LocalPath;
}

bool HasWholeFile(const MailAttachment& attachment) {
  platform::File file;
  // With a TransferredSize of 1000, a file of 900 bytes fails and a longer one passes.
  return !attachment.LocalPath.empty() && file.Open(attachment.LocalPath, platform::File::kRead) &&
         file.size() >= static_cast<int64_t>(attachment.TransferredSize);
}

}  // namespace entity
