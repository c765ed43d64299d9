#include "engine/listing/mail_content_util.h"

#include "entity/part_kinds.h"
#include "protocol/mime/message_header.h"

namespace qx {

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

void AnalyzeMimeHeaders(entity::MailMeta* meta, std::string_view header) {
  mime::MessageHeader parsed;
  parsed.Parse(header);
  parsed.FillRelations(meta);
}

}  // namespace qx
