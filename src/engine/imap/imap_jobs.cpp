/*
 * Turns work on the mails of one IMAP account into protocol operations: appending a message file,
 * reading the newest messages, flagging messages as deleted and fetching one part. Each Run asks
 * MakeOperation for an operation, stops if it gets none, fills it in and hands it to operations_.
 * Reading the newest takes two operations in a row, since the fetch needs the UIDs and the
 * UIDVALIDITY that the search has found.
 */
#include "engine/imap/imap_jobs.h"

namespace qx {

void IMAPAppendMailJob::Run(const std::string& message_file, const std::string& mailbox, uint32_t flags,
                            const Callback& callback, int64_t received) {
  const auto operation = MakeOperation<mail::IMAPAppendMailOperation>(account_, callback);
  if (!operation) return;
  operation->SetFilePath(message_file);
  operation->SetDate(received);
  operation->SetFolder(mailbox);
  operation->SetFlags(flags);
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPReadNewestJob::Run(int64_t account, const std::string& mailbox, const Callback& callback) {
  const auto operation = MakeOperation<mail::IMAPSearchOperation>(
      account, [=, this](const shared::ErrorPtr& error, const mail::UidResult& found) {
        // A failed search ends the job here with an empty result; otherwise the caller hears
        // nothing until the fetch has answered.
        error ? callback(error, {}) : DidFindUids(account, mailbox, found, callback);
      });
  if (!operation) return;
  operation->SetFolder(mailbox);
  // The highest UIDs are not known beforehand, so the search covers the full range and DidFindUids
  // makes the choice.
  operation->SetExpression({.uids = shared::IndexSet::CreateWithRange(shared::MakeFullRange())});
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPReadNewestJob::DidFindUids(int64_t account, const std::string& mailbox, const mail::UidResult& found,
                                    const Callback& callback) {
  constexpr size_t kNewest = 200;
  const auto operation = MakeOperation<mail::IMAPFetchMessagesOperation>(account, callback);
  if (!operation) return;
  // The UIDVALIDITY of the search, so that its UIDs are not applied to a mailbox that was made
  // anew between the two operations.
  operation->SetFolder(mailbox, found.uid_validity);
  // A server gives later messages higher UIDs, so the highest are the newest: of UIDs 1 to 1000,
  // 801 to 1000 are fetched.
  operation->SetIndexes(found.uids.GetHighest(kNewest));
  operation->SetKind(mail::kFetchIdentity);
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation);
}

void IMAPDeleteMailJob::Run(int64_t account, const IMAPPlace& place, const shared::IndexSet& uids,
                            const std::function<void(const shared::ErrorPtr& error)>& callback,
                            std::map<uint32_t, mail::KnownMessage> known) {
  const auto operation = MakeOperation<mail::IMAPStoreFlagsOperation>(
      account, [callback](const shared::ErrorPtr& error, const auto&) { callback(error); });
  if (!operation) return;
  operation->SetFolder(place.mailbox, place.uid_validity);
  // Only the flag is asked for here.
  operation->SetFlags(mail::kDeleted);
  operation->SetIndexes(uids);
  operation->SetKnownMessages(std::move(known));
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation);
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
  operations_.RunOperation(mail::GetIMAPOperationManager(), operation);
}

}  // namespace qx
