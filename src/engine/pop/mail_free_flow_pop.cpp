/*
 * Deletes messages on a POP3 server and finds out which are gone. FreeDeleted reads the ids of
 * mails that exist here no more, keeps those that the server still lists and passes them in groups
 * to Delete, which works through DeleteFrom. Each step begins in the callback of the one before,
 * and the job members hold one job of a kind at a time.
 */
#include "engine/pop/mail_free_flow_pop.h"

#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/uid_providers.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

// A failure does not end the chain: the last deletion must be reached, because it carries the quit
// that makes the earlier ones count. The first error is the one reported.
void MailFreeFlowPop::DeleteFrom(size_t index, const Places& places, const shared::ErrorPtr& error, DoneCallback done) {
  if (index == places.size()) return done(error);
  const bool last = index + 1 == places.size();
  job_ = std::make_unique<POPDeleteMailJob>(kPriority);
  job_->Run(account_.id, {.uidl = places[index].remote_id}, last,
            weak_.Bind([this, index, places, error, done](const shared::ErrorPtr& mine) {
              DeleteFrom(index + 1, places, error ? error : mine, done);
            }));
}

void MailFreeFlowPop::FreeDeleted(int64_t before, DoneCallback done) {
  const auto read = [account = account_.id, before] {
    storage::PopUidProvider* const provider = storage::GetPopUidProvider(account);
    Uids uids;
    // Without a provider the set stays empty, which the reply treats as nothing to do.
    if (provider) provider->GetUidsWithoutMail(before / 1000, &uids);
    return uids;
  };
  const auto reply = [this, done](const Uids& uids) { uids.empty() ? done(nullptr) : DeleteThoseLeft(uids, done); };
  // If the task cannot be posted no reply will come, so the caller is answered here.
  if (!shared::PostTaskForResult(shared::QX_DB, read, weak_.Bind(reply))) done(nullptr);
}

void MailFreeFlowPop::DeleteThoseLeft(const Uids& uids, DoneCallback done) {
  list_job_ = std::make_unique<POPFetchMessagesJob>(kPriority);
  list_job_->Run(account_.id, weak_.Bind([this, uids, done](const shared::ErrorPtr& error,
                                                            const std::vector<mail::POPMessageEntry>& messages) {
    if (error) return done(error);
    std::vector<std::string> there;
    for (const mail::POPMessageEntry& message : messages) {
      // Ids that the server does not list need no deletion: with A, B and C deleted here and B, C
      // and D listed, B and C remain.
      if (uids.contains(message.uidl)) there.push_back(message.uidl);
    }
    LOG(INFO) << there.size() << " mails that were deleted here are deleted on the server";
    DeleteByParts(std::move(there), uids, done);
  }));
}

// Once none of them is there they are not asked for again. Their ids stay known: a server may leave one out of a list.
void MailFreeFlowPop::DeleteByParts(std::vector<std::string> there, const Uids& uids, DoneCallback done) {
  if (there.empty()) {
    shared::PostTaskToDb([account = account_.id, uids] {
      if (storage::PopUidProvider* const provider = storage::GetPopUidProvider(account)) provider->ForgetTimes(uids);
    });
    return done(nullptr);
  }
  Places part;
  // 45 ids go as 20, 20 and 5; a fourth call finds none left and ends. An error ends it earlier
  // and skips ForgetTimes, so the ids are asked for again another time.
  while (!there.empty() && part.size() < GetGroupSize()) {
    part.push_back({.remote_id = there.back()});
    there.pop_back();
  }
  Delete(part, weak_.Bind([this, there = std::move(there), uids, done](const shared::ErrorPtr& error) {
    error ? done(error) : DeleteByParts(there, uids, done);
  }));
}

void MailFreeFlowPop::LookFor(const Places& places, Outcomes found) {
  list_job_ = std::make_unique<POPFetchMessagesJob>(kPriority);
  list_job_->Run(account_.id,
                 [places, found](const shared::ErrorPtr& error, const std::vector<mail::POPMessageEntry>& messages) {
                   // Without a list nothing can be said, but the answer still holds one outcome
                   // for each place, in the same order.
                   if (error) return found(std::vector(places.size(), Outcome::kUnknown), error);
                   std::set<std::string> there;
                   for (const mail::POPMessageEntry& message : messages) there.insert(message.uidl);
                   std::vector<Outcome> outcomes;
                   for (const storage::ServerPlace& place : places) {
                     outcomes.push_back(there.contains(place.remote_id) ? Outcome::kStays : Outcome::kGone);
                   }
                   found(outcomes, nullptr);
                 });
}

}  // namespace qx
