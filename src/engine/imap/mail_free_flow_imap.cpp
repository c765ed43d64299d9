#include "engine/imap/mail_free_flow_imap.h"

#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/operation_manager.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

void MailFreeFlowImap::DeleteGroup() {
  const storage::ServerPlace& place = group_[0].place;
  job_ = std::make_unique<IMAPDeleteMailJob>(kPriority);
  job_->Run(account_.id, {place.mailbox, place.uid_validity},
            shared::IndexSet::CreateWithIndex(storage::ParseUid(place.remote_id)),
            weak_.Bind([this](const shared::ErrorPtr& error) {
              error ? LookForMessage(error) : DidDeleteGroup({Outcome::kGone}, nullptr);
            }));
}

// The server may have done it and only failed to say so.
void MailFreeFlowImap::LookForMessage(const shared::ErrorPtr& reason) {
  const storage::ServerPlace& place = group_[0].place;
  LOG(ERROR) << "Mail " << place.mail_id << " was not deleted on the server: " << reason;
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_.id);
  if (!info) return DidDeleteGroup({Outcome::kUnknown}, reason);
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, kPriority);
  operation->SetFolder(place.mailbox, place.uid_validity);
  operation->SetIndexes(shared::IndexSet::CreateWithIndex(storage::ParseUid(place.remote_id)));
  operation->SetKind(mail::kFetchFlags);
  operation->SetCallback(weak_.Bind([this](const shared::ErrorPtr& error, const mail::MessagesResult& found) {
    // With another UIDVALIDITY the message has another id, by which it will be found.
    if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged) return DidDeleteGroup({Outcome::kStays}, nullptr);
    if (error) return DidDeleteGroup({Outcome::kUnknown}, error);
    if (found.messages.empty()) return DidDeleteGroup({Outcome::kGone}, nullptr);
    // One that is marked may go at any moment.
    const bool marked = found.messages[0]->flags & mail::kDeleted;
    DidDeleteGroup({marked ? Outcome::kUnknown : Outcome::kStays}, nullptr);
  }));
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

}  // namespace qx
