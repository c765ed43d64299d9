/*
 * Turns the public ways of posting into Enqueue calls. PostAndReply wraps work and reply in one
 * Relay, which runs the work on the target thread and then posts the reply to the runner of the
 * caller.
 */
#include "platform/base/task_runner.h"

#include "platform/base/log.h"

namespace platform {
namespace {

// A reply belongs to the thread that asked: its bound objects must die there, run or not.
class Relay {
 public:
  Relay(std::shared_ptr<TaskRunner> home, Task work, Task reply, const TaskRunner::From& from)
      : home_(std::move(home)), work_(std::move(work)), reply_(std::move(reply)), from_(from) {}
  Relay(Relay&& other) noexcept = default;
  ~Relay() {
    // A Relay that was moved from has no `home_`, and one that ran has no `reply_`, so neither
    // posts. Otherwise an empty task carries the reply home to die there.
    if (reply_ && home_ && !home_->IsCurrent()) home_->Post([reply = std::move(reply_)] {}, from_);
  }
  void operator()() {
    work_();
    // What the work held is gone before the reply can run.
    work_ = {};
    home_->Post(std::exchange(reply_, {}), from_);
  }

 private:
  std::shared_ptr<TaskRunner> home_;
  Task work_, reply_;
  TaskRunner::From from_;
};

}  // namespace

Task internal::MakeRelay(std::shared_ptr<TaskRunner> home, Task work, Task reply, const TaskRunner::From& from) {
  return Relay(std::move(home), std::move(work), std::move(reply), from);
}

std::shared_ptr<void> AtLastRelease(Task last) {
  // A shared_ptr calls its deleter even for a null pointer.
  return std::shared_ptr<void>(nullptr, [last = std::make_shared<Task>(std::move(last))](void*) { (*last)(); });
}

bool TaskRunner::Post(Task task, From from) {
  return Enqueue(-1, std::move(task), from);
}

bool TaskRunner::PostDelayed(int64_t ms, Task task, From from) {
  // Enqueue reads a negative delay as "no delay", hence the floor of 0.
  return Enqueue(ms < 0 ? 0 : ms, std::move(task), from);
}

bool TaskRunner::PostAndReply(Task work, Task reply, From from) {
  auto home = Current();
  if (!home) {
    LOG(ERROR) << "PostAndReply from a thread without a loop: " << from.function_name();
    return false;
  }
  return Enqueue(-1, internal::MakeRelay(std::move(home), std::move(work), std::move(reply), from), from);
}

}  // namespace platform
