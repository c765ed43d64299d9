#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "entity/mail.h"
#include "platform/base/time.h"
#include "platform/base/weak.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/imap_operations.h"
#include "protocol/pop/pop_operations.h"

namespace qx {

// One operation on an account's server, outside of all flows. Call Run once, and keep the job until it has answered:
// destroyed earlier, it says nothing, and the operation still ends. UI thread.
class MailJob : protected mail::RunOperationProxy {
 protected:
  explicit MailJob(int priority) : RunOperationProxy(priority) {}

  // Null: the account is gone, or is of another kind, and the callback has heard it.
  template <class Operation>
  std::shared_ptr<Operation> MakeOperation(int64_t account, const typename Operation::Callback& callback);

 private:
  platform::WeakBinder weak_;
};

// Messages are named by UIDs, which count with the UIDVALIDITY of the mailbox when they were read: where the server has
// another one now, nothing happens, and the job answers UidValidityChanged.
struct IMAPPlace {
  std::string mailbox;
  uint32_t uid_validity = 0;
};

class IMAPAppendMailJob final : public MailJob {
 public:
  IMAPAppendMailJob(int64_t account, int priority) : MailJob(priority), account_(account) {}
  using Callback = mail::IMAPAppendMailOperation::Callback;  // with the new UID, when the server tells it
  void Run(const entity::MailPtr& mail, uint32_t flags, const Callback& callback);  // into the mail's mailbox
  // received: the date that the server is to tell of it (ms).
  void Run(const std::string& message_file, const std::string& mailbox, uint32_t flags, const Callback& callback,
           int64_t received = platform::NowMs());

 private:
  const int64_t account_;
};

class IMAPDeleteMailJob final : public MailJob {
 public:
  explicit IMAPDeleteMailJob(int priority) : MailJob(priority) {}
  void Run(int64_t account, const IMAPPlace& place, const shared::IndexSet& uids,
           const std::function<void(const shared::ErrorPtr& error)>& callback);
};

class IMAPFetchPartJob final : public MailJob {
 public:
  explicit IMAPFetchPartJob(int priority) : MailJob(priority) {}
  // target_folder "": into memory.
  void Run(int64_t account, const IMAPPlace& place, uint32_t uid, const std::string& part_id,
           mime::TransferEncoding encoding, const std::string& target_folder,
           const mail::IMAPFetchContentOperation::Callback& callback);
};

class POPFetchMessagesJob final : public MailJob {  // the list of them
 public:
  explicit POPFetchMessagesJob(int priority) : MailJob(priority) {}
  void Run(int64_t account, const mail::POPFetchMessagesOperation::Callback& callback);
};

class POPFetchMessageJob final : public MailJob {  // a whole one
 public:
  explicit POPFetchMessageJob(int priority) : MailJob(priority) {}
  void Run(int64_t account, const std::string& uidl, const mail::POPFetchMessageOperation::Callback& callback);
};

class POPDeleteMailJob final : public MailJob {
 public:
  explicit POPDeleteMailJob(int priority) : MailJob(priority) {}
  // As it was listed: a message that has another number by now is found or refused, never mistaken. quit: the server
  // deletes what it was told to, which it otherwise does when the connection ends.
  void Run(int64_t account, const mail::POPMessageEntry& message, bool quit,
           const std::function<void(const shared::ErrorPtr& error)>& callback);
};

}  // namespace qx
