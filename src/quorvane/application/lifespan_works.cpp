/*
 * Runs the opening and closing functions of the works on their own threads while the caller
 * blocks. OpenWorks wakes at the first failure or when the last callback is gone; CloseWorks wakes
 * when the last posted task is gone. A work must therefore not need the calling thread to finish.
 * The list at the end holds one work, which checks on the file thread that the folders can be
 * written.
 */
#include "quorvane/application/lifespan_works.h"

#include <mutex>
#include <semaphore>

#include "platform/files/files.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

// Shared by the works of one start. Whoever comes first, the first failure or the end of the last work, wakes the UI
// thread; what comes later finds the answer given.
class Outcome {
 public:
  // Success is the default: it is given when the last holder lets go and no failure came before.
  ~Outcome() { Give(true, {}); }
  void Give(bool success, const std::string& reason) {
    std::lock_guard guard(answer_->lock);
    // Keeps the first answer and releases the semaphore once; a binary semaphore must not be
    // released above one.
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
  // The waiter holds the answer and not the Outcome, whose destructor could otherwise not run
  // while it waits.
  const std::shared_ptr<Answer>& answer() const { return answer_; }

 private:
  const std::shared_ptr<Answer> answer_ = std::make_shared<Answer>();
};

class AsyncInitializationWorkCallbackImpl final : public AsyncInitializationWorkCallback {
 public:
  explicit AsyncInitializationWorkCallbackImpl(std::shared_ptr<Outcome> outcome) : outcome_(std::move(outcome)) {}
  void Done(bool success, const std::string& reason = {}) override {
    // A success says nothing of the other works, so it is told only by letting go of the outcome.
    if (!success) outcome_->Give(false, reason);
  }

 private:
  const std::shared_ptr<Outcome> outcome_;
};

void DoInitWorkOnFileThread(const InitializationWorkCallbackPtr& callback) {
  for (const auto key : {shared::paths::DIR_DATA, shared::paths::DIR_TMP}) {
    const std::string folder = shared::GetPath(key);
    if (!platform::CreateFolder(folder) || !platform::CanCreateIn(folder)) {
      return callback->Done(false, "无法写入文件夹 " + folder);
    }
  }
  // Less room than this, and the databases could not even be opened.
  constexpr int64_t kLeastBytes = 4 << 20;
  const std::string folder = shared::GetPath(shared::paths::DIR_DATA);
  const int64_t free = platform::FreeBytes(folder);
  // A negative number skips the check. The limit is 4 << 20 = 4194304 bytes: one byte less fails,
  // exactly that many pass.
  if (free >= 0 && free < kLeastBytes) return callback->Done(false, "磁盘已满，无法写入 " + folder);
  callback->Done(true);
}

}  // namespace

bool OpenWorks(const std::vector<LifespanWork>& works, std::string* reason) {
  auto outcome = std::make_shared<Outcome>();
  const auto answer = outcome->answer();
  for (const LifespanWork& work : works) {
    if (!work.open) continue;
    auto callback = std::make_shared<AsyncInitializationWorkCallbackImpl>(outcome);
    const bool posted = shared::PostTask(work.thread, [open = work.open, callback] { open(callback); });
    // Fails the start with an empty reason; the loop still posts the works that follow.
    if (!posted) callback->Done(false);
  }
  // Without this the own reference would keep the wait below from ending. With no work to open, it
  // gives success at once.
  outcome.reset();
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
  // Each posted task holds a copy, so the semaphore is released after the last of them, or here
  // when nothing was posted.
  last.reset();
  closed.acquire();
}

const std::vector<LifespanWork>& GetLifespanWorks() {
  static const std::vector<LifespanWork> works = {
      {shared::QX_FILE, DoInitWorkOnFileThread, {}},
  };
  return works;
}

}  // namespace qx
