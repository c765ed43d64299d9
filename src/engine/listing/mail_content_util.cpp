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
  entity::MailMeta read;
  parsed.FillMailMeta(&read);
  meta->Sender = read.Sender;
  meta->InReplyTos = read.InReplyTos;
  meta->ReferenceIds = read.ReferenceIds;
  meta->DispositionNotifycationTos = read.DispositionNotifycationTos;
  meta->Topicid = read.Topicid;
  meta->ReplyTos = read.ReplyTos;
  if (std::vector<std::string> ats; read.GetAts(&ats)) meta->SetAts(std::move(ats));
}

}  // namespace qx
