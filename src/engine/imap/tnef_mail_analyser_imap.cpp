#include "engine/imap/tnef_mail_analyser_imap.h"

#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/imap/imap_operations.h"
#include "storage/mail/server_ids.h"

namespace qx {

void TNEFMailAnalyserForImap::FetchTNEFPart(const entity::MailMeta& mail, const entity::MailAttachment& attachment) {
  const auto* const part = dynamic_cast<const entity::IMFMailAttachment*>(&attachment);
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_.id);
  if (!part || !info) return DidFetchTNEFPart(nullptr);
  auto operation = std::make_shared<mail::IMAPFetchContentOperation>(info, proxy_->priority());
  operation->SetFolder(mailbox_, uid_validity_);
  operation->SetUID(storage::ParseUid(mail.RemoteId));
  operation->SetPartId(part->RemoteId);
  operation->SetEncoding(mime::ParseTransferEncoding(part->TransferEncoding));
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::ContentResult& result) {
    if (error) LOG(ERROR) << "IMAP: Fetch TNEF part failed, skip: " << error;
    DidFetchTNEFPart(result.data);
  }));
  proxy_->RunOperation(mail::GetIMAPOperationManager(), std::move(operation));
}

}  // namespace qx
