/*
 * Carries the state of one server operation from its making to its single answer. The session side
 * records the first error and the latest byte counts; Finish posts the progress still unreported
 * and then the answer to the task runner of the adding thread. Taking home_ away there marks the
 * operation as answered, which the destructor and a second Finish check.
 */
#include "protocol/base/mail_operation.h"

#include "platform/base/check.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/session_queue.h"

namespace mail {

MailOperation::MailOperation(SessionInfoPtr info, int priority) : info_(std::move(info)), priority_(priority) {}

MailOperation::~MailOperation() {
  if (platform::kChecked && home_) platform::EndBroken("an operation was dropped, and its answer never comes");
}

void MailOperation::Cancel() {
  cancelled_ = true;
  // The pointer is copied under lock_ and used after its release, so the queue is called without
  // this lock held and stays alive during the call.
  std::shared_ptr<SessionQueue> queue;
  {
    std::lock_guard guard(lock_);
    queue = queue_;
  }
  if (queue) queue->Cancel(this);
}

const std::string& MailOperation::GetFolder() const {
  static const std::string kNone;
  return kNone;
}

void MailOperation::SetError(ErrorCode code, std::string text) {
  if (code_ != ErrorCode::None) return;
  code_ = code;
  error_text_ = std::move(text);
}

void MailOperation::ReportProgress(uint64_t done, uint64_t total) {
  constexpr int64_t kEveryMs = 100;
  if (!progress_callback_) return;
  done_ = done;
  total_ = total;
  has_unreported_ = true;
  const int64_t now = platform::TicksMs();
  // After a report at 1000, one at 1050 only leaves its numbers in done_ and total_, and one at
  // 1100 is posted.
  if (now < reported_at_ + kEveryMs) return;
  reported_at_ = now;
  FlushProgress();
}

void MailOperation::FlushProgress() {
  if (!std::exchange(has_unreported_, false)) return;
  home_->Post([self = shared_from_this(), done = done_, total = total_] { self->progress_callback_(done, total); });
}

void MailOperation::Finish(std::shared_ptr<MailOperation> operation) {
  // Has to come before home_ is taken away, because FlushProgress posts through it.
  operation->FlushProgress();
  const ErrorCode code = operation->code_;
  const std::string domain = ServerKindName(operation->info_->kind());
  const shared::ErrorPtr error = MakeMailError(domain, code, operation->error_text_);
  if (error && code != ErrorCode::Cancelled) {
    LOG(WARNING) << domain << " operation " << operation->id_ << ": Error" << ErrorName(code) << ", "
                 << error->description;
  }
  // The operation dies where it was made, together with what its callbacks hold.
  const auto home = std::exchange(operation->home_, nullptr);  // it has answered
  if (platform::kChecked && !home) platform::EndBroken("an operation answered twice");
  if (home) home->Post([operation = std::move(operation), error] { operation->Answer(error); });
}

}  // namespace mail
