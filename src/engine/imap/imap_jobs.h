#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

#include "engine/frame/mail_job.h"
#include "platform/base/time.h"
#include "protocol/imap/imap_operations.h"

namespace qx {

using IMAPJob = MailJob<mail::ServerKind::IMAP>;

// Messages are named by UIDs, which count with the UIDVALIDITY of the mailbox when they were read: where the server has
// another one now, nothing happens, and the job answers UidValidityChanged.
struct IMAPPlace {
  std::string mailbox;
  uint32_t uid_validity = 0;
};

class IMAPAppendMailJob final : public IMAPJob {
 public:
  IMAPAppendMailJob(int64_t account, int priority) : IMAPJob(priority), account_(account) {}
  using Callback = mail::IMAPAppendMailOperation::Callback;  // with the new UID, when the server tells it
  // received: the date that the server is to tell of it (ms).
  void Run(const std::string& message_file, const std::string& mailbox, uint32_t flags, const Callback& callback,
           int64_t received = platform::NowMs());

 private:
  const int64_t account_;
};

// Which messages came last into a mailbox: their dates, sizes and Message-IDs.
class IMAPReadNewestJob final : public IMAPJob {
 public:
  explicit IMAPReadNewestJob(int priority) : IMAPJob(priority) {}
  using Callback = mail::IMAPFetchMessagesOperation::Callback;
  void Run(int64_t account, const std::string& mailbox, const Callback& callback);

 private:
  void DidFindUids(int64_t account, const std::string& mailbox, const mail::UidResult& found, const Callback& callback);
};

class IMAPDeleteMailJob final : public IMAPJob {
 public:
  explicit IMAPDeleteMailJob(int priority) : IMAPJob(priority) {}
  // known: see mail::IMAPStoreFlagsOperation.
  void Run(int64_t account, const IMAPPlace& place, const shared::IndexSet& uids,
           const std::function<void(const shared::ErrorPtr& error)>& callback,
           std::map<uint32_t, mail::KnownMessage> known = {});
};

class IMAPFetchPartJob final : public IMAPJob {
 public:
  explicit IMAPFetchPartJob(int priority) : IMAPJob(priority) {}
  // target_folder "": into memory.
  void Run(int64_t account, const IMAPPlace& place, uint32_t uid, const std::string& part_id,
           mime::TransferEncoding encoding, const std::string& target_folder,
           const mail::IMAPFetchContentOperation::Callback& callback);
};

}  // namespace qx
