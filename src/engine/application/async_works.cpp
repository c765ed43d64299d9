#include "engine/application/async_works.h"

#include <mutex>
#include <semaphore>

#include "shared/thread_manager.h"

namespace qx {
namespace {

// Shared by the works of one start. Whoever comes first, the first failure or the end of the last work, wakes the UI
// thread; what comes later finds the answer given.
class Outcome {
 public:
  ~Outcome() { Give(true, {}); }
  void Give(bool success, const std::string& reason) {
    std::lock_guard guard(answer_->lock);
    if (std::exchange(answer_->given, true)) return;
    answer_->success = success;
    answer_->reason = reason;
    answer_->ready.release();
  }

  struct Answer {
    std::mutex lock;
    bool given = false, success = false;
    std::string reason;
    std::binary_semaphore ready{0};
  };
  const std::shared_ptr<Answer>& answer() const { return answer_; }

 private:
  const std::shared_ptr<Answer> answer_ = std::make_shared<Answer>();
};

class AsyncInitializationWorkCallbackImpl final : public AsyncInitializationWorkCallback {
 public:
  explicit AsyncInitializationWorkCallbackImpl(std::shared_ptr<Outcome> outcome) : outcome_(std::move(outcome)) {}
  void Done(bool success, const std::string& reason = {}) override {
    if (!success) outcome_->Give(false, reason);
  }

 private:
  const std::shared_ptr<Outcome> outcome_;
};

}  // namespace

bool OpenWorks(const std::vector<LifespanWork>& works, std::string* reason, const std::function<void()>& meanwhile) {
  auto outcome = std::make_shared<Outcome>();
  const auto answer = outcome->answer();
  for (const LifespanWork& work : works) {
    if (!work.open) continue;
    auto callback = std::make_shared<AsyncInitializationWorkCallbackImpl>(outcome);
    const bool posted = shared::PostTask(work.thread, [open = work.open, callback] { open(callback); });
    if (!posted) callback->Done(false);
  }
  outcome.reset();
  if (meanwhile) meanwhile();
  answer->ready.acquire();
  *reason = answer->reason;
  return answer->success;
}

void CloseWorks(const std::vector<LifespanWork>& works) {
  std::binary_semaphore closed(0);
  auto last = platform::AtLastRelease([&closed] { closed.release(); });
  for (const LifespanWork& work : works) {
    if (work.close) shared::PostTask(work.thread, [close = work.close, last] { close(); });
  }
  last.reset();
  closed.acquire();
}

}  // namespace qx
