#pragma once

#include <cstdint>
#include <memory>

#include "protocol/base/mail_operation.h"
#include "protocol/base/session_protocol.h"

namespace mail {

// Where operations of one protocol are handed in. Any thread that has a task runner: the answer comes there.
class AsyncMailOperationManager {
 public:
  explicit AsyncMailOperationManager(const SessionProtocol& protocol) : protocol_(protocol) {}
  // Gives the operation's id, never 0.
  uint64_t Add(std::shared_ptr<MailOperation> operation);
  // Moves a waiting operation forward. False: it has answered, or its priority is as high already.
  bool RaisePriority(uint64_t id, int priority);
  // How many operations of the background this login has connections for.
  int CountBackgroundSessions(const SessionInfo& info) const;
  // All managers, once, at exit, on the UI thread.
  static void Shutdown();

 private:
  const SessionProtocol& protocol_;
};

}  // namespace mail
