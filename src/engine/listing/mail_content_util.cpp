/*
 * Gives mails without a body an empty one, and fills a mail's relations from its raw header.
 */
#include "engine/listing/mail_content_util.h"

#include "entity/part_kinds.h"
#include "protocol/mime/message_header.h"

namespace qx {

// Appends without looking for contents that are there already; FillIfEmpty checks that first. An
// account kind for which no content is made leaves the mail as it was. The empty Summary matters
// as well: the notifier's prefetching passes over mails that have one.
void MakeEmptyContent(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail) return;
  const entity::MailContentPtr content = entity::CreateMailContentForAccountType(mail->meta->account_kind);
  if (!content) return;
  content->OrigBody = std::make_shared<std::string>();
  content->MailId = mail->meta->LocalId;
  content->ContentType = entity::kPlainBody;
  mail->contents.push_back(content);
  mail->meta->Summary = std::make_shared<const std::string>();
  mail->plain_text = std::make_shared<const std::string>();
}

// The mail must not be null. If it has any content, its attachments stay as they are too.
void FillIfEmpty(const std::shared_ptr<entity::Mail>& mail) {
  if (!mail->contents.empty()) return;
  MakeEmptyContent(mail);
  // Without a text that shows them they would be nowhere.
  for (const entity::MailAttachmentPtr& attachment : mail->attachments) {
    if (attachment->AttachmentType == entity::kInlineFile) attachment->AttachmentType = entity::kListedFile;
  }
  // Comes last, since the loop may have changed the attachment types.
  mail->UpdateHasAttachments();
}

void AnalyzeMimeHeaders(entity::MailMeta* meta, std::string_view header) {
  mime::MessageHeader parsed;
  parsed.Parse(header);
  parsed.FillRelations(meta);
}

}  // namespace qx
