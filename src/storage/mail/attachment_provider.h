#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_attachment.h"

namespace storage {

class Connection2;

// The rows of MailAttachment. A row is a huge attachment when its AttachmentType is 3.
class AttachmentProvider {
 public:
  AttachmentProvider(entity::AccountKey account, Connection2* connection);
  bool Initialize();

  bool GetAttachmentsByMailId(int64_t mail_id, std::vector<entity::MailAttachmentPtr>* attachments,
                              std::vector<entity::MailAttachmentPtr>* huge_attachments);
  entity::MailAttachmentPtr LoadAttachments(int64_t attachment_id);  // one, of any type, or null
  bool InsertAttachments(const std::vector<entity::MailAttachmentPtr>& attachments);
  bool InsertHugeAttachments(const std::vector<entity::MailAttachmentPtr>& attachments);
  bool UpdateAttachment(const entity::MailAttachment& attachment);  // all columns by LocalId
  bool DeleteByMailId(int64_t mail_id);
};

entity::MailAttachmentPtr GetMailAttachments(int64_t account_id, int64_t attachment_id);
// Takes out every mail that has no inline attachment without a local file. False: no account.
bool FilterMailsWithMissingInline(int64_t account_id, std::set<int64_t>* mail_ids);
// A fetched file: moves it into the file store, then LocalPath and TransferredSize = Size.
bool SetAttachmentLocalPath(int64_t account_id, int64_t attachment_id, const std::string& path);

}  // namespace storage
