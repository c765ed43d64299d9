/*
 * Fetches the TNEF part of a mail from the server and hands its bytes to the base class, or null
 * if that fails.
 */
#include "engine/webmail/tnef_mail_analyser_rorav.h"

#include "platform/base/log.h"
#include "protocol/rorav/core.h"

namespace qx {

void TNEFMailAnalyserForRorav::FetchTNEFPart(const entity::MailMeta& mail, const entity::MailAttachment& attachment) {
  const auto* const part = dynamic_cast<const entity::RoravMailAttachment*>(&attachment);
  // Without the server's id of the part there is nothing to ask for, but the base class still gets
  // its answer.
  if (!part || !part->RoravOwnedInfo) return DidFetchTNEFPart(nullptr);
  rorav::Core::GetInstance()->GetMessageData(
      account_.id, mail.RemoteId, part->RoravOwnedInfo->RemoteId, "", {},
      weak_.Bind([this](const shared::ErrorPtr& error, const std::string& data) {
        if (error) LOG(ERROR) << "Rorav: Fetch TNEF part error: " << error;
        DidFetchTNEFPart(error ? nullptr : std::make_shared<const std::string>(data));
      }));
}

}  // namespace qx
