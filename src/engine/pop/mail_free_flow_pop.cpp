#include "engine/pop/mail_free_flow_pop.h"

#include <set>

#include "platform/base/log.h"

namespace qx {
namespace {

constexpr int kPriority = 1;

}  // namespace

void MailFreeFlowPop::DeleteMessage(size_t index, const shared::ErrorPtr& error) {
  if (index == group_.size()) {
    if (error) return LookForMessages(error);
    return DidDeleteGroup(std::vector(group_.size(), Outcome::kGone), nullptr);
  }
  const bool last = index + 1 == group_.size();
  job_ = std::make_unique<POPDeleteMailJob>(kPriority);
  job_->Run(account_.id, {.uidl = group_[index].place.remote_id}, last,
            weak_.Bind([this, index, error](const shared::ErrorPtr& mine) {
              DeleteMessage(index + 1, error ? error : mine);
            }));
}

void MailFreeFlowPop::LookForMessages(const shared::ErrorPtr& reason) {
  LOG(ERROR) << "Not all mails were deleted on the server: " << reason;
  list_job_ = std::make_unique<POPFetchMessagesJob>(kPriority);
  list_job_->Run(account_.id,
                 weak_.Bind([this](const shared::ErrorPtr& error, const std::vector<mail::POPMessageEntry>& messages) {
                   if (error) return DidDeleteGroup(std::vector(group_.size(), Outcome::kUnknown), error);
                   std::set<std::string> there;
                   for (const mail::POPMessageEntry& message : messages) there.insert(message.uidl);
                   std::vector<Outcome> outcomes;
                   for (const MarkedMail& mail : group_) {
                     outcomes.push_back(there.contains(mail.place.remote_id) ? Outcome::kStays : Outcome::kGone);
                   }
                   DidDeleteGroup(outcomes, nullptr);
                 }));
}

}  // namespace qx
