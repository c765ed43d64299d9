/*
 * Deletes messages on the server one after the other: each success starts the next from its
 * callback, and the first error ends the chain.
 */
#include "engine/pop/mail_free_delete_pop.h"

namespace qx {

void POP3MailFreeDelete::DeleteFrom(size_t index, const std::shared_ptr<Uidls>& uidls, const DoneCallback& done) {
  constexpr int kPriority = 1;
  constexpr size_t kMostInConnection = 20;
  if (index == uidls->size()) return done(nullptr);
  // With 45 uidls it quits at the indexes 19, 39 and 44, so a broken connection costs at most 20
  // deletions.
  const bool quit = index + 1 == uidls->size() || (index + 1) % kMostInConnection == 0;
  job_ = std::make_unique<POPDeleteMailJob>(kPriority);
  job_->Run(context_->account.id, {.uidl = (*uidls)[index]}, quit,
            weak_.Bind([this, index, uidls, done](const shared::ErrorPtr& error) {
              error ? done(error) : DeleteFrom(index + 1, uidls, done);
            }));
}

}  // namespace qx
