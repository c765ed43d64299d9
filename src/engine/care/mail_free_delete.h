#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "engine/care/mailbox_space_getter.h"

namespace qx {

// Deletes the mails of a prepared context, first on the server, then here. Nothing of them is kept. UI thread;
// destroyed earlier it says nothing. Base of the flows of each protocol.
class MailFreeDelete {
 public:
  virtual ~MailFreeDelete() = default;
  using Progress = std::function<void(uint64_t freed, uint64_t total)>;  // bytes
  void Start(Progress progress, MailSpaceCallback done);                 // also to go on after a failure

 protected:
  explicit MailFreeDelete(MailSpaceContext* context) : context_(context) {}
  virtual void Run() = 0;
  static bool IsOpen(const MailboxSpaceEntry& entry);  // its mails are still on the server
  static std::vector<std::string> GetServerItems(const MailboxSpaceEntry& entry);
  void CloseEntry(MailboxSpaceEntry* entry);
  void DeleteLocalMails();
  void Finish(MailSpaceResult result) {
    const MailSpaceCallback done = done_;  // it may destroy this
    done(result);
  }

  MailSpaceContext* const context_;
  platform::WeakBinder weak_;

 private:
  void RemoveLocalMails(const std::vector<int64_t>& mails);
  void ReportProgress() const;
  Progress progress_;
  MailSpaceCallback done_;
};

}  // namespace qx
