#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mail_attachment.h"
#include "storage/base/table.h"

namespace storage {

class MailAttachmentTable;

// The rows of MailAttachment. A row is a huge attachment when its AttachmentType is 3. QX_DB.
class AttachmentProvider {
 public:
  AttachmentProvider(entity::AccountKey account, Connection2* connection);
  ~AttachmentProvider();
  bool Initialize();

  bool GetAttachmentsByMailId(int64_t mail_id, std::vector<entity::MailAttachmentPtr>* attachments,
                              std::vector<entity::MailAttachmentPtr>* huge_attachments);
  bool IsDeleted(int64_t attachment_id);                             // false also when that cannot be read
  entity::MailAttachmentPtr LoadAttachments(int64_t attachment_id);  // one, of any type, or null
  // New rows, which set LocalId; after a failure it is 0 again.
  bool InsertAttachments(const std::vector<entity::MailAttachmentPtr>& attachments);
  bool InsertHugeAttachments(const std::vector<entity::MailAttachmentPtr>& attachments);
  bool UpdateAttachment(const entity::MailAttachment& attachment);  // all columns by LocalId
  // Of the mail, but for these rows. Tells whose files have to go.
  bool DeleteOthers(int64_t mail_id, const std::set<int64_t>& kept, std::vector<int64_t>* deleted);
  bool KeepMailsWithMissingInline(std::set<int64_t>* mail_ids);  // inline attachments without a local file

 private:
  entity::MailAttachmentPtr ReadAttachment(const Statement& row) const;

  const entity::AccountKey account_;
  Connection2* const connection_;
  const std::unique_ptr<MailAttachmentTable> table_;
};

entity::MailAttachmentPtr GetMailAttachments(int64_t account_id, int64_t attachment_id);
// Takes out every mail that has no inline attachment without a local file. False: no account.
bool FilterMailsWithMissingInline(int64_t account_id, std::set<int64_t>* mail_ids);
// A fetched file: moves it into the file store, then LocalPath and TransferredSize = Size.
bool SetAttachmentLocalPath(int64_t account_id, int64_t attachment_id, const std::string& path);

}  // namespace storage
