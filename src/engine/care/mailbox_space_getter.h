#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>

#include "engine/care/mail_size_util.h"
#include "engine/care/mail_space_context.h"
#include "platform/base/weak.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

// What the steps of the mail space manager answer, and what it answers itself.
enum class MailSpaceResult { kDone = 0, kServerError = 1, kFailed = 2 };
using MailSpaceCallback = std::function<void(MailSpaceResult result)>;

// Measures one mailbox: which mails of the period it has, here and on the server, and how large they are. UI thread;
// destroyed earlier it says nothing.
class MailboxSpaceGetter {
 public:
  static std::unique_ptr<MailboxSpaceGetter> Create(MailSpaceContext* context, MailboxSpaceEntry* entry);
  virtual ~MailboxSpaceGetter() = default;
  MailboxSpaceGetter(MailSpaceContext* context, MailboxSpaceEntry* entry) : context_(context), entry_(entry) {}
  void Run(MailSpaceCallback done);

 protected:
  virtual void DoRun() = 0;
  void AddLocalMails();  // the last step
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

class IMAPMailboxSpaceGetter final : public MailboxSpaceGetter {
 public:
  using MailboxSpaceGetter::MailboxSpaceGetter;

 private:
  struct LocalIds {
    bool read = false;
    uint32_t uid_validity = 0;
    std::unordered_set<std::string> remote_ids;
  };
  static LocalIds ReadLocalIds(const entity::Mailbox& mailbox);  // QX_DB

  // The steps, in the order in which they run.
  void DoRun() override { GetRemoteUIDs(); }
  void GetRemoteUIDs();
  void FetchInternalDate();
  void DidFetchInternalDate(const mail::DatesResult& dates);
  void GetExistRemoteUIDs();
  void DidReadLocalIds(const LocalIds& local);

  template <class Operation>
  std::shared_ptr<Operation> MakeOperation();  // null: it has finished
  bool rebound_ = false;
};

}  // namespace qx
