#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "engine/care/mail_free_delete.h"
#include "engine/care/mail_free_flow.h"
#include "engine/care/mail_free_prepare.h"
#include "engine/care/mail_space_context.h"
#include "engine/care/mailbox_space_getter.h"

namespace qx {

// Frees room that old mails of an account take on its server: measures them, and then either keeps them here alone or
// deletes them for good. While it lives the account has no automatic backup. UI thread; destroyed earlier it says
// nothing, and what it has begun with one mail still ends well.
class MailSpaceManager {
 public:
  // Of these folders, what was received from `after` to `before` (ms).
  MailSpaceManager(const entity::AccountKey& account, const entity::Mailboxes& mailboxes, int64_t after,
                   int64_t before);
  ~MailSpaceManager();
  MailSpaceManager(const MailSpaceManager&) = delete;

  // Bytes, in all and on the server.
  using Prepared = std::function<void(MailSpaceResult result, uint64_t total, uint64_t server)>;
  void Prepare(Prepared prepared);
  int CountMails(MailSpaceMode mode) const;  // that it would free, as measured
  // Again after a failure: it goes on where it stopped.
  void Execute(MailSpaceMode mode, MailFreeDelete::Progress progress, MailSpaceCallback executed);

 private:
  // The steps; each begins the next.
  void GoOn();
  void Measure(MailboxSpaceEntry* entry);
  void PrepareEntry(MailboxSpaceEntry* entry);
  void BackUpAndDelete();
  void Delete();

  MailboxSpaceEntry* FindEntry(MailboxSpaceEntry::State state);
  void ReportPrepared(MailSpaceResult result);
  void ReportExecuted(MailSpaceResult result);

  MailSpaceContext context_;
  Prepared prepared_;  // set: asked for
  MailFreeDelete::Progress progress_;
  MailSpaceCallback executed_;  // likewise
  bool running_ = false;
  std::shared_ptr<MailboxSpaceGetter> getter_;
  std::shared_ptr<MailFreePrepare> preparer_;
  std::shared_ptr<MailFreeFlow> flow_;
  std::shared_ptr<MailFreeDelete> deleter_;
  platform::WeakBinder weak_;
};

}  // namespace qx
