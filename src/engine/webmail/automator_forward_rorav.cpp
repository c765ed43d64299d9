#include "engine/webmail/automator_forward_rorav.h"

#include "engine/server_ids/server_place.h"
#include "engine/webmail/write_flows_rorav.h"
#include "protocol/base/error_meaning.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_header.h"
#include "protocol/rorav/core.h"
#include "shared/thread_manager.h"

namespace qx {

void AutomatorForwardRORAV::DoRun() {
  shared::PostTaskForResult(
      shared::QX_DB, [mail = entity::MailKey{account_.id, job_.MailId}] { return FindServerPlace(mail); },
      weak_.Bind([this](const storage::ServerPlace& place) { DidFindPlace(place); }));
}

void AutomatorForwardRORAV::DidFindPlace(const storage::ServerPlace& place) {
  if (!storage::IsValidRemoteId(place.remote_id)) {
    return Fail(shared::Error::kLogic, "The server does not have the mail.");
  }
  rorav::Core::GetInstance()->GetMessageData(account_.id, place.remote_id, 0, "", {},
                                             weak_.Bind([this](const shared::ErrorPtr& error, std::string message) {
                                               DidFetchMessage(error, std::move(message));
                                             }));
}

void AutomatorForwardRORAV::DidFetchMessage(const shared::ErrorPtr& error, std::string message) {
  if (error) return Finish(error);
  if (MayGoRound(message)) return Fail(shared::Error::kLogic, "A rule or a machine has sent this mail.");
  mime::MessageHeader header;
  header.Parse(message);
  entity::MailMeta original;
  header.FillMailMeta(&original);
  for (const char* const name : {"Disposition-Notification-To", "From", "Sender", "To", "Cc", "Bcc"}) {
    mime::RemoveHeader(&message, name);
  }
  mime::AddHeader(&message, "To", mime::FormatAddressField({receiver_}, 4));
  mime::AddHeader(&message, "From", mime::FormatAddressField({sender_}, 6));
  MarkAutoForwarded(&message);
  rorav::ComposeWithMIMEData data;
  data.subject = original.Subject;
  data.to = {receiver_.mail};
  data.message = mail::MessageSource::FromText(std::make_shared<const std::string>(std::move(message)));
  rorav::Core::GetInstance()->ComposeWithMIME(
      account_.id, std::move(data), {},
      weak_.Bind([this](const shared::ErrorPtr& fault, const std::string&) { DidSend(fault); }));
}

void AutomatorForwardRORAV::DidSend(const shared::ErrorPtr& error) {
  if (!error) return DidDeliver();
  const mail::Meaning meaning = mail::MeaningOf(error);
  Finish(error, {.passing = meaning == mail::Meaning::kLater || meaning == mail::Meaning::kNoConnection,
                 .unconfirmed = mail::IsAnswerLost(*error)});
}

}  // namespace qx
