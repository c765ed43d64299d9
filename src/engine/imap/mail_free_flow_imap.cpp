/*
 * Frees one mail on an IMAP account: looks on the server for the message that a stored place
 * names, and deletes it there by its UID. Both ways use the first of the places, so there must be
 * at least one. The answer comes through the callback, after a read on QX_DB or a server
 * operation, or at once when that cannot be started.
 */
#include "engine/imap/mail_free_flow_imap.h"

#include "model/lookup/session_info.h"
#include "protocol/base/operation_manager.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/mail_meta_provider.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

entity::MailMetaPtr ReadMail(int64_t account, int64_t id) {
  entity::MailMetaPtr mail;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  return provider && provider->GetMailMeta(id, &mail, storage::RowScope::kAll) ? mail : nullptr;
}

}  // namespace

// The message that has the id by now may be another, of which nothing is here.
void MailFreeFlowImap::Delete(const Places& places, DoneCallback done) {
  const storage::ServerPlace& place = places[0];
  // A null mail, whether it could not be read or the read was never posted, ends in a database
  // error before a job is made. So nothing is deleted without the stored mail to tell the job what
  // is known of the message.
  const auto remove = [this, place, done](const entity::MailMetaPtr& mail) {
    if (!mail) return done(shared::MakeDatabaseError(0, "qx::MailFreeFlowImap", "The mail cannot be read."));
    const uint32_t uid = storage::ParseUid(place.remote_id);
    job_ = std::make_unique<IMAPDeleteMailJob>(kPriority);
    job_->Run(account_.id, {place.mailbox, place.uid_validity}, shared::IndexSet::CreateWithIndex(uid), done,
              {{uid, mail::KnownMessage::Of(*mail)}});
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [account = account_.id, id = place.mail_id] { return ReadMail(account, id); },
          weak_.Bind(remove))) {
    remove(nullptr);
  }
}

void MailFreeFlowImap::LookFor(const Places& places, Outcomes found) {
  const storage::ServerPlace& place = places[0];
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account_.id);
  if (!info) return found({Outcome::kUnknown}, shared::MakeNetError(1, "Net", "No account"));
  auto operation = std::make_shared<mail::IMAPFetchMessagesOperation>(info, kPriority);
  operation->SetFolder(place.mailbox, place.uid_validity);
  operation->SetIndexes(shared::IndexSet::CreateWithIndex(storage::ParseUid(place.remote_id)));
  operation->SetKind(mail::kFetchFlags);
  operation->SetCallback([found](const shared::ErrorPtr& error, const mail::MessagesResult& result) {
    // With another UIDVALIDITY the message has another id, by which it will be found.
    if (mail::CodeOf(error) == mail::ErrorCode::UidValidityChanged) return found({Outcome::kStays}, nullptr);
    if (error) return found({Outcome::kUnknown}, error);
    // The fetch asked for a single UID, so an empty answer without an error means that the server
    // has no such message.
    if (result.messages.empty()) return found({Outcome::kGone}, nullptr);
    // One that is marked may go at any moment.
    const bool marked = result.messages[0]->flags & mail::kDeleted;
    found({marked ? Outcome::kUnknown : Outcome::kStays}, nullptr);
  });
  mail::GetIMAPOperationManager()->Add(std::move(operation));
}

}  // namespace qx
