#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "engine/frame/mail_job.h"
#include "protocol/pop/pop_operations.h"

namespace qx {

using POPJob = MailJob<mail::ServerKind::POP3>;

class POPFetchMessagesJob final : public POPJob {  // the list of them
 public:
  explicit POPFetchMessagesJob(int priority) : POPJob(priority) {}
  void Run(int64_t account, const mail::POPFetchMessagesOperation::Callback& callback);
};

class POPFetchMessageJob final : public POPJob {  // a whole one
 public:
  explicit POPFetchMessageJob(int priority) : POPJob(priority) {}
  void Run(int64_t account, const std::string& uidl, const mail::POPFetchMessageOperation::Callback& callback);
};

class POPDeleteMailJob final : public POPJob {
 public:
  explicit POPDeleteMailJob(int priority) : POPJob(priority) {}
  // As it was listed: a message that has another number by now is found or refused, never mistaken. quit: the server
  // deletes what it was told to, which it otherwise does when the connection ends.
  void Run(int64_t account, const mail::POPMessageEntry& message, bool quit,
           const std::function<void(const shared::ErrorPtr& error)>& callback);
};

}  // namespace qx
