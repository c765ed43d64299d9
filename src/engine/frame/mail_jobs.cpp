/*
 * Runs single IMAP and POP3 operations outside of the flows. Each Run gets an operation from
 * MakeOperation, tied to the account's session and the caller's callback, sets its parameters and
 * gives it to the operation manager of its protocol. If MakeOperation returns null, the callback
 * has already had its error and Run has nothing left to do.
 */
#include "engine/frame/mail_jobs.h"

#include "engine/frame/flow_scheduler.h"
#include "model/lookup/session_info.h"
#include "protocol/base/operation_manager.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::MailJob";

// IMAP unless specialised below: a new POP operation needs a specialisation too, or MakeOperation
// turns away every POP account.
template <class Operation>
constexpr mail::ServerKind kServerOf = mail::ServerKind::IMAP;
template <>
constexpr mail::ServerKind kServerOf<mail::POPFetchMessagesOperation> = mail::ServerKind::POP3;
template <>
constexpr mail::ServerKind kServerOf<mail::POPFetchMessageOperation> = mail::ServerKind::POP3;
template <>
constexpr mail::ServerKind kServerOf<mail::POPDeleteMessageOperation> = mail::ServerKind::POP3;

// Fits a callback that wants only the error to operations that also pass a result. The callback is
// captured by value, since the operation answers after Run has returned.
auto WithoutResult(const std::function<void(const shared::ErrorPtr& error)>& callback) {
  return [callback](const shared::ErrorPtr& error, const auto&) { callback(error); };
}

}  // namespace

// Defined here and not in the header, so a job that calls it with a new operation type belongs in
// this file.
template <class Operation>
std::shared_ptr<Operation> MailJob::MakeOperation(int64_t account, const typename Operation::Callback& callback) {
  const mail::SessionInfoPtr info = CreateReceivingSessionInfo(account);
  if (!info || info->kind() != kServerOf<Operation>) {
    // This error comes at once, within Run, so a caller must be ready for its callback before Run
    // returns.
    callback(MakeNoAccountError(kName), {});
    return nullptr;
  }
  auto operation = std::make_shared<Operation>(info, priority());
  // Bound weakly, so an answer that comes after the job is destroyed is dropped and does not reach
  // a caller that may be gone.
  operation->SetCallback(weak_.Bind(callback));
  return operation;
}

void IMAPAppendMailJob::Run(const entity::MailPtr& mail, uint32_t flags, const Callback& callback) {
  const auto operation = MakeOperation<mail::IMAPAppendMailOperation>(account_, callback);
  if (!operation) return;
  operation->SetMail(mail);
  operation->SetFlags(flags);
  // Handed over last, when all parameters are set; the Run methods below keep the same order.
  RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPAppendMailJob::Run(const std::string& message_file, const std::string& mailbox, uint32_t flags,
                            const Callback& callback, int64_t received) {
  const auto operation = MakeOperation<mail::IMAPAppendMailOperation>(account_, callback);
  if (!operation) return;
  // A file names no target by itself, so mailbox and date are set apart, which the variant above
  // leaves to the mail.
  operation->SetFilePath(message_file);
  operation->SetDate(received);
  operation->SetFolder(mailbox);
  operation->SetFlags(flags);
  RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPDeleteMailJob::Run(int64_t account, const IMAPPlace& place, const shared::IndexSet& uids,
                            const std::function<void(const shared::ErrorPtr& error)>& callback) {
  const auto operation = MakeOperation<mail::IMAPMessagesOperation>(account, WithoutResult(callback));
  if (!operation) return;
  operation->SetFolder(place.mailbox, place.uid_validity);
  operation->SetOperationKind(mail::MessagesKind::Delete);
  // All UIDs go into one operation, so a single answer covers the whole set.
  operation->SetIndexes(uids);
  RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPFetchPartJob::Run(int64_t account, const IMAPPlace& place, uint32_t uid, const std::string& part_id,
                           mime::TransferEncoding encoding, const std::string& target_folder,
                           const mail::IMAPFetchContentOperation::Callback& callback) {
  const auto operation = MakeOperation<mail::IMAPFetchContentOperation>(account, callback);
  if (!operation) return;
  operation->SetFolder(place.mailbox, place.uid_validity);
  operation->SetUID(uid);
  operation->SetPartId(part_id);
  operation->SetEncoding(encoding);
  operation->SetTargetFolder(target_folder);
  RunOperation(mail::GetIMAPOperationManager(), operation);
}

void POPFetchMessagesJob::Run(int64_t account, const mail::POPFetchMessagesOperation::Callback& callback) {
  const auto operation = MakeOperation<mail::POPFetchMessagesOperation>(account, callback);
  if (operation) RunOperation(mail::GetPOPOperationManager(), operation);
}

void POPFetchMessageJob::Run(int64_t account, const std::string& uidl,
                             const mail::POPFetchMessageOperation::Callback& callback) {
  const auto operation = MakeOperation<mail::POPFetchMessageOperation>(account, callback);
  if (!operation) return;
  // Only the UIDL is known here; the other fields of the entry keep their defaults, unlike in
  // POPDeleteMailJob, which passes the entry as it was listed.
  operation->SetMessage({.uidl = uidl});
  RunOperation(mail::GetPOPOperationManager(), operation);
}

void POPDeleteMailJob::Run(int64_t account, const mail::POPMessageEntry& message, bool quit,
                           const std::function<void(const shared::ErrorPtr& error)>& callback) {
  const auto operation = MakeOperation<mail::POPDeleteMessageOperation>(account, WithoutResult(callback));
  if (!operation) return;
  operation->SetMessage(message);
  operation->SetQuit(quit);
  RunOperation(mail::GetPOPOperationManager(), operation);
}

}  // namespace qx
