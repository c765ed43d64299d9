#pragma once

#include <memory>
#include <string>
#include <vector>

#include "protocol/base/operation_manager.h"

namespace mail {

AsyncMailOperationManager* GetPOPOperationManager();

struct POPMessageEntry {
  int32_t index = 0;  // message number; counts only in the connection that told it
  uint32_t size = 0;
  std::string uidl;
};

// The list of all messages, always over a new connection. Those without a UIDL are left out.
class POPFetchMessagesOperation final : public OperationWithResult<std::vector<POPMessageEntry>> {
 public:
  POPFetchMessagesOperation(SessionInfoPtr info, int priority) : OperationWithResult(std::move(info), priority) {
    fresh_connection_ = true;
  }

 protected:
  void Work(Session* session) override;
};

class POPFetchMessageOperation final : public OperationWithResult<std::shared_ptr<const std::string>> {
 public:
  using OperationWithResult::OperationWithResult;
  void SetMessage(POPMessageEntry message) { message_ = std::move(message); }

 protected:
  void Work(Session* session) override;

 private:
  POPMessageEntry message_;
};

// Deletions count when the connection ends: set quit with the last one.
class POPDeleteMessageOperation final : public OperationWithResult<Nothing> {
 public:
  using OperationWithResult::OperationWithResult;
  void SetMessage(POPMessageEntry message) { message_ = std::move(message); }  // without a UIDL: only quit
  void SetQuit(bool quit) { quit_ = quit; }

 protected:
  void Work(Session* session) override;

 private:
  POPMessageEntry message_;
  bool quit_ = false;
};

class POPCheckAccountOperation final : public OperationWithResult<Nothing> {
 public:
  POPCheckAccountOperation(SessionInfoPtr info, int priority) : OperationWithResult(std::move(info), priority) {
    fresh_connection_ = passes_confinement_ = true;
  }

 protected:
  void Work(Session* session) override {}
};

}  // namespace mail
