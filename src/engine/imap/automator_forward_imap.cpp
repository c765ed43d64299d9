/*
 * Fetches a mail from its IMAP server and hands it on to be forwarded. The straight path reads the
 * mail's place from the database, fetches the content by UID, adjusts the headers and calls Send.
 * Two detours lead back into it: Seek looks up an id that is unknown or outdated, and
 * DidMissMessage checks after a failed fetch whether the mail has moved. Steps on the UI thread
 * are joined by callbacks bound to weak_.
 */
#include "engine/imap/automator_forward_imap.h"

#include "engine/imap/seek_remote_id.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/mime/header_text.h"
#include "protocol/mime/message_header.h"
#include "shared/address_text.h"
#include "shared/mail_domains.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

// For servers that send nothing in another's name.
void ReplaceSender(std::string* message, const entity::MailAddress& sender) {
  // Both go before the new line is added, or the message would carry two senders.
  mime::RemoveHeader(message, "From");
  mime::RemoveHeader(message, "Sender");
  const size_t end = message->find("\r\n\r\n");
  if (end == std::string::npos) {
    LOG(ERROR) << "Can't find end of header!";
    return;
  }
  // The position is that of the line break ending the last header, so the new field becomes the
  // last one: "Subject: a", blank line, body turns into "Subject: a", "From: ...", blank line,
  // body.
  message->insert(end, "\r\nFrom: " + mime::FormatAddressField({sender}, 6));
}

}  // namespace

void AutomatorForwardIMAP::FindPlace(std::function<void(const Place& place)> reply) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_.id, id = job_.MailId] {
        Place place;
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        if (entity::MailMetaPtr mail; storage && storage->mailmeta_provider()->GetMailMeta(id, &mail)) {
          storage::GetServerPlace(storage, id, &place.on_server);
          // The store already shows the mail in its new mailbox while the server still has it in
          // the old one.
          place.moving = mail->Mailbox != place.on_server.mailbox;
        }
        return place;
      },
      weak_.Bind(std::move(reply)));
}

void AutomatorForwardIMAP::DoRun() {
  FindPlace([this](const Place& place) { DidFindPlace(place.on_server); });
}

void AutomatorForwardIMAP::DidFindPlace(const storage::ServerPlace& place) {
  // Kept for Seek, and for DidMissMessage to compare with.
  place_ = place;
  // Asked before the validity check, so that an id still to come leads to a search and not to the
  // final error.
  if (WaitsForRemoteId(place)) return Seek();
  if (!storage::IsValidRemoteId(place.remote_id))
    return Fail(shared::Error::kLogic, "The server does not have the mail.");
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_.id);
  if (!info) return Fail(shared::Error::kLogic, "Get imap server config failure.");
  auto operation = std::make_shared<mail::IMAPFetchContentOperation>(info, kPriority);
  // A UID means something only together with its uid_validity. If the server has another by now,
  // the fetch fails with UidValidityChanged and DidFetchMessage seeks the id anew.
  operation->SetFolder(place.mailbox, place.uid_validity);
  operation->SetUID(storage::ParseUid(place.remote_id));
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::ContentResult& content) {
    DidFetchMessage(error, content.data);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

void AutomatorForwardIMAP::Seek() {
  // One search for each run of the flow. Without the flag, DoRun, DidFindPlace and Seek could call
  // each other forever while the id stays unknown.
  if (std::exchange(sought_, true)) return Fail(shared::Error::kNet, "The mail's id on the server is not known yet.");
  SeekRemoteId(account_.id, place_, kPriority, weak_.Bind([this] { DoRun(); }));
}

void AutomatorForwardIMAP::DidFetchMessage(const shared::ErrorPtr& error, std::shared_ptr<std::string> message) {
  if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged) return Seek();
  if (error) return DidMissMessage(error);
  if (!message || message->empty()) return DidMissMessage(mail::MakeMailError("IMAP", mail::ErrorCode::Fetch));
  // Looks at the message as fetched, before any header is removed or replaced.
  if (MayGoRound(*message)) return Fail(shared::Error::kLogic, "A rule or a machine has sent this mail.");
  mime::RemoveHeader(message.get(), "Disposition-Notification-To");
  // The domain of the forwarding account decides, not that of the mail's author.
  if (shared::IsSinaMailDomain(shared::GetMailDomain(sender_.mail))) ReplaceSender(message.get(), sender_);
  Send(std::move(message));
}

void AutomatorForwardIMAP::DidMissMessage(const shared::ErrorPtr& error) {
  FindPlace([this, error](const Place& now) {
    // A fetch from mailbox A with id 7 fails, and the store now says B with id 12: the steps start
    // over with the new place. With the place unchanged there is no new try, so a lasting error
    // ends the flow.
    if (now.on_server.mailbox != place_.mailbox || now.on_server.remote_id != place_.remote_id) {
      return DidFindPlace(now.on_server);
    }
    now.moving ? Fail(shared::Error::kNet, "The mail is on its way to another folder.") : Finish(error);
  });
}

}  // namespace qx
