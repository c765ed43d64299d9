#include "engine/pop/mail_free_flow_pop.h"

#include <set>

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

void MailFreeFlowPop::DeleteFrom(size_t index, const Places& places, const shared::ErrorPtr& error, DoneCallback done) {
  if (index == places.size()) return done(error);
  const bool last = index + 1 == places.size();
  job_ = std::make_unique<POPDeleteMailJob>(kPriority);
  job_->Run(account_.id, {.uidl = places[index].remote_id}, last,
            weak_.Bind([this, index, places, error, done](const shared::ErrorPtr& mine) {
              DeleteFrom(index + 1, places, error ? error : mine, done);
            }));
}

void MailFreeFlowPop::LookFor(const Places& places, Outcomes found) {
  list_job_ = std::make_unique<POPFetchMessagesJob>(kPriority);
  list_job_->Run(account_.id,
                 [places, found](const shared::ErrorPtr& error, const std::vector<mail::POPMessageEntry>& messages) {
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
