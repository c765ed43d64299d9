/*
 * Stores the webmail details of attachments as JSON, copies attachments and makes empty ones for
 * an account kind. Code that holds only a MailAttachmentPtr gets a copy of the right class through
 * Clone.
 */
#include "entity/mail_attachment.h"
#include "entity/part_kinds.h"

namespace entity {

shared::Json RoravAttachmentOwnedInfo::ToJson() const {
  shared::Json result = shared::Json::MakeObject();
  result.Set("RemoteId", RemoteId);
  result.Set("RemoteOffset", RemoteOffset);
  return result;
}

bool RoravAttachmentOwnedInfo::FromJson(const shared::Json& value) {
  value.Get("RemoteId", &RemoteId);
  value.Get("RemoteOffset", &RemoteOffset);
  return value.IsObject();
}

shared::Json RoravAttachmentReferenceInfo::ToJson() const {
  shared::Json result = shared::Json::MakeObject();
  result.Set("MailId", MailId);
  result.Set("RemoteOffset", RemoteOffset);
  return result;
}

bool RoravAttachmentReferenceInfo::FromJson(const shared::Json& value) {
  value.Get("MailId", &MailId);
  value.Get("RemoteOffset", &RemoteOffset);
  return value.IsObject();
}

// The copy takes over all fields, LocalId and MailId too, so it still names the same stored record
// until the caller changes them.
MailAttachmentPtr IMFMailAttachment::Clone() const {
  return std::make_shared<IMFMailAttachment>(*this);
}
// Both copies point to the same owned and reference info, which is const.
MailAttachmentPtr RoravMailAttachment::Clone() const {
  return std::make_shared<RoravMailAttachment>(*this);
}
MailAttachmentPtr ActiveSyncMailAttachment::Clone() const {
  return std::make_shared<ActiveSyncMailAttachment>(*this);
}

HugeMailAttachment::HugeMailAttachment() {
  AttachmentType = kHugeFile;
  ContentType = "application/octet-stream";
}
// The copy shares `upload`, so what the uploader reports is seen by both.
MailAttachmentPtr HugeMailAttachment::Clone() const {
  return std::make_shared<HugeMailAttachment>(*this);
}

// IMAP and POP3 share a class. Huge attachments are not made here, as they do not depend on the
// kind of account. The caller must check for null.
MailAttachmentPtr CreateMailAttachmentForAccountType(AccountKind account_kind) {
  switch (account_kind) {
    case 1:
      return std::make_shared<RoravMailAttachment>();
    case 2:
    case 3:
      return std::make_shared<IMFMailAttachment>();
    case 4:
      return std::make_shared<ActiveSyncMailAttachment>();
    default:
      return nullptr;
  }
}

}  // namespace entity
