#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "platform/base/task_runner.h"
#include "protocol/base/error_code.h"
#include "protocol/base/session_info.h"

namespace mail {

class Session;
class SessionQueue;

// Bytes so far and in all (0: not known), in transfer encoding.
using Progress = std::function<void(uint64_t done, uint64_t total)>;

// One piece of work for a server. Make it with std::make_shared, set it up, add it to the manager of its protocol, set
// nothing afterwards. The manager keeps it alive until it has answered.
class MailOperation : public std::enable_shared_from_this<MailOperation> {
 public:
  // priority: 0 fetching whole accounts ahead, 1 background (polling, preload, export), 2 what the user listed or did,
  // 3 what he waits for (an opened mail, a login check).
  MailOperation(SessionInfoPtr info, int priority);
  virtual ~MailOperation();
  MailOperation(const MailOperation&) = delete;

  void Cancel();  // any thread, any time; the callback still comes
  // On the adding thread, at most ten times a second and once at the end, never after the callback.
  void SetProgressCallback(Progress callback) { progress_callback_ = std::move(callback); }

 protected:
  virtual void Work(Session* session) = 0;                 // session thread
  virtual void Answer(const shared::ErrorPtr& error) = 0;  // adding thread, exactly once
  // The folder that has to be selected; a session that has it already is preferred.
  virtual const std::string& GetFolder() const;
  void SetError(ErrorCode code, std::string text = {});                        // session thread; the first error stays
  void ReportProgress(uint64_t done, uint64_t total);                          // session thread
  const std::shared_ptr<platform::TaskRunner>& home() const { return home_; }  // of the adding thread

  bool fresh_connection_ = false;    // login checks, POP3 lists: never on an open connection
  bool passes_confinement_ = false;  // login checks
  bool long_running_ = false;        // IDLE: a session of its own, outside the limit

 private:
  friend class AsyncMailOperationManager;
  friend class SessionQueue;
  // Sends the answer home. Nobody touches the operation afterwards.
  static void Finish(std::shared_ptr<MailOperation> operation);
  void FlushProgress();

  const SessionInfoPtr info_;
  std::shared_ptr<platform::TaskRunner> home_;
  uint64_t id_ = 0;
  int priority_;  // once it is added, guarded by its queue

  std::atomic<bool> cancelled_ = false;
  std::mutex lock_;
  std::shared_ptr<SessionQueue> queue_;  // guarded by lock_; null: not added

  ErrorCode code_ = ErrorCode::None;
  std::string error_text_;

  Progress progress_callback_;
  uint64_t done_ = 0, total_ = 0;
  int64_t reported_at_ = 0;
  bool has_unreported_ = false;
};

struct Nothing {};

template <class Result>
class OperationWithResult : public MailOperation {
 public:
  using MailOperation::MailOperation;
  // With an error, too, the result holds what was done until then.
  using Callback = std::function<void(const shared::ErrorPtr& error, Result result)>;
  void SetCallback(Callback callback) { callback_ = std::move(callback); }

 protected:
  void Answer(const shared::ErrorPtr& error) override {
    if (auto callback = std::exchange(callback_, nullptr)) callback(error, std::move(result_));
  }
  Result result_;
  Callback callback_;
};

}  // namespace mail
