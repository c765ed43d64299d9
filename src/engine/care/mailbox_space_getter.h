#pragma once

#include <functional>
#include <memory>

#include "engine/care/mail_size_util.h"
#include "engine/care/mail_space_context.h"
#include "platform/base/weak.h"

namespace qx {

// What the steps of the mail space manager answer, and what it answers itself.
enum class MailSpaceResult { kDone = 0, kServerError = 1, kFailed = 2 };
using MailSpaceCallback = std::function<void(MailSpaceResult result)>;

// Measures one mailbox: which mails of the period it has, here and on the server, and how large they are. UI thread;
// destroyed earlier it says nothing.
class MailboxSpaceGetter {
 public:
  static std::shared_ptr<MailboxSpaceGetter> Create(MailSpaceContext* context, MailboxSpaceEntry* entry);
  virtual ~MailboxSpaceGetter() = default;
  MailboxSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  void Run(MailSpaceCallback done);

 protected:
  virtual void DoRun() = 0;
  virtual bool IsServerListed() const { return false; }  // else what is here says what is there
  void AddLocalMails();                                  // the last step
  void Finish(MailSpaceResult result) { std::exchange(done_, nullptr)(result); }

  MailSpaceContext* const context_;
  MailboxSpaceEntry* const entry_;
  platform::WeakBinder weak_;

 private:
  void DidReadLocalMails(const MailSizeUtil::Metas& metas);
  MailSpaceCallback done_;
};

// Every mail of the mailbox is here, too, or only here.
class DefaultMailboxSpaceGetter final : public MailboxSpaceGetter {
 public:
  using MailboxSpaceGetter::MailboxSpaceGetter;

 private:
  void DoRun() override;
};

}  // namespace qx
