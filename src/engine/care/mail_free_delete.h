#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engine/care/mailbox_space_getter.h"
#include "engine/frame/mail_jobs.h"

namespace qx {

// Deletes the mails of a prepared context, first on the server, then here. Nothing of them is kept. UI thread;
// destroyed earlier it says nothing.
class MailFreeDelete {
 public:
  static std::unique_ptr<MailFreeDelete> Create(MailSpaceContext* context);  // null: not for this kind of account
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

class IMAPMailFreeDelete final : public MailFreeDelete {
 public:
  explicit IMAPMailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void Run() override;
  void DeleteRemoteMailboxMails(MailboxSpaceEntry* entry);
  std::unique_ptr<IMAPDeleteMailJob> job_;
};

class POP3MailFreeDelete final : public MailFreeDelete {
 public:
  explicit POP3MailFreeDelete(MailSpaceContext* context) : MailFreeDelete(context) {}

 private:
  void Run() override;
  void DeleteNext();
  std::vector<std::string> uidls_;
  int in_connection_ = 0;
  std::unique_ptr<POPDeleteMailJob> job_;
};

}  // namespace qx
