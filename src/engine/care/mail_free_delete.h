#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/care/mailbox_space_getter.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Deletes the mails of a prepared context, first on the server, one mailbox after the other, then here. Nothing of them
// is kept. UI thread; destroyed earlier it says nothing. Base of the flows of each protocol, which only ask the server.
class MailFreeDelete {
 public:
  virtual ~MailFreeDelete() = default;
  using Progress = std::function<void(uint64_t freed, uint64_t total)>;  // bytes
  void Start(Progress progress, MailSpaceCallback done);                 // also to go on after a failure

 protected:
  explicit MailFreeDelete(MailSpaceContext* context) : context_(context) {}
  // An error: perhaps not all of them.
  virtual void DeleteOnServer(const MailboxSpaceEntry& entry, const std::vector<std::string>& remote_ids,
                              DoneCallback done) = 0;

  MailSpaceContext* const context_;
  platform::WeakBinder weak_;

 private:
  // The steps, in the order in which they run.
  void DeleteNextMailbox();
  void CloseEntry(MailboxSpaceEntry* entry);
  void DeleteLocalMails();
  void RemoveLocalMails(const std::vector<int64_t>& mails);

  void ReportProgress() const;
  void Finish(MailSpaceResult result) {
    const MailSpaceCallback done = done_;  // it may destroy this
    done(result);
  }

  Progress progress_;
  MailSpaceCallback done_;
};

}  // namespace qx
