/*
 * Deletes mails on an ActiveSync server, one at a time or a whole list in parts, and finds out
 * whether a mail is still there. A lookup syncs the mail's folder in fetch mode for that one id
 * and tells the caller that the mail stays, is gone or could not be asked for. Deletions go
 * through a job that is a member, and a long list runs through the same job part after part.
 */
#include "engine/exchange/mail_free_active_sync.h"

#include <algorithm>

#include "model/lookup/mailbox_cache_util.h"

namespace qx {

void MailFreeFlowActiveSync::Delete(const Places& places, DoneCallback done) {
  job_.Run(cache::GetMailboxById(account_.id, places[0].mailbox), {places[0].remote_id}, std::move(done));
}

void MailFreeFlowActiveSync::LookFor(const Places& places, Outcomes found) {
  constexpr uint32_t kNotFound = 8, kNoSuchMail = 501;  // of the command, of HTTP
  const auto is_there = std::make_shared<bool>(false);
  CollectionSync::Job job{.mailbox = cache::GetMailboxById(account_.id, places[0].mailbox),
                          .mode = as::SyncRequestSerializer::kFetch,
                          .names_ids = true};
  job.fill = [id = places[0].remote_id](auto*, as::SyncCollection* wanted) {
    wanted->server_ids = {id};
    return true;
  };
  // Only an added item with status 1 sets the flag; an answer without one leaves it false, and the
  // callback below then reports the mail as gone.
  job.store = [is_there](auto*, const as::SyncCollectionResult* answer) {
    *is_there = std::ranges::any_of(answer->added, [](const as::AddSyncItem& item) { return item.status == 1; });
    return true;
  };
  look_ = std::make_unique<CollectionSync>();
  look_->Run(std::move(job), [is_there, found = std::move(found)](const shared::ErrorPtr& error) {
    if (!error) return found({*is_there ? Outcome::kStays : Outcome::kGone}, nullptr);
    // These two codes settle the question as well as a good answer does, so no error goes on with
    // them.
    const bool is_gone = error->code == kNotFound || error->code == kNoSuchMail;
    is_gone ? found({Outcome::kGone}, nullptr) : found({Outcome::kUnknown}, error);
  });
}

// In parts: a server may need minutes for thousands, and nobody else gets at the folder meanwhile.
void ActiveSyncMailFreeDelete::DeleteOnServer(const MailboxSpaceEntry& entry,
                                              const std::vector<std::string>& remote_ids, DoneCallback done) {
  constexpr size_t kMostAtOnce = 100;
  // 250 ids go as 100, 100 and 50; min keeps the iterator inside a shorter list.
  const auto next = remote_ids.begin() + std::min(kMostAtOnce, remote_ids.size());
  job_.Run(entry.mailbox, {remote_ids.begin(), next},
           [=, this, &entry, rest = std::vector(next, remote_ids.end())](const shared::ErrorPtr& error) {
             // The next part starts only after the one before has succeeded, and the first error
             // ends the run. entry is held by reference and has to live until done is called.
             error || rest.empty() ? done(error) : DeleteOnServer(entry, rest, done);
           });
}

}  // namespace qx
