/*
 * Runs a fixed set of named threads and lets code post work to them by index. The thread that
 * makes the ThreadManager becomes QX_MAIN; Start begins the others and Stop ends them. The free
 * Post functions fetch a runner from the one instance and return false where there is none. Apart
 * from the runners, own_index and is_running let MayRunOnThisThread answer without the manager.
 */
#include "shared/thread_manager.h"

#include "platform/base/log.h"
#include "shared/thread_check.h"

namespace shared {
namespace {

struct ThreadInfo {
  const char* name;
  platform::Thread::Kind kind;
};
// The position is the thread's index, by which Start and EndOnWrongThread look up the name, so the
// order must be that of the QX_ values.
constexpr ThreadInfo kThreads[kThreadCount] = {
    {"QX_MAIN", platform::Thread::kQueue},  // exists already
    {"QX_FILE", platform::Thread::kQueue},   {"QX_DB", platform::Thread::kQueue},
    {"QX_MAIL", platform::Thread::kIo},      {"QX_CLOUD", platform::Thread::kIo},
    {"QX_SEARCH", platform::Thread::kQueue}, {"QX_MISC", platform::Thread::kQueue},
};

// For CheckThread, which must work until the last object is gone, when no thread has a loop any more.
thread_local int own_index = -1;
// Atomic because MayRunOnThisThread reads it on any thread without taking lock_.
std::atomic<bool> is_running[kThreadCount];

}  // namespace

ThreadManager* ThreadManager::GetInstance() {
  return platform::Lazy<ThreadManager>::Get();
}

ThreadManager::ThreadManager() {
  // The main thread is not started here but adopted, so the first GetInstance has to come from it,
  // with its loop in place. Otherwise this runner is null and PostTaskToMain returns false.
  runners_[QX_MAIN] = platform::TaskRunner::Current();
  if (!runners_[QX_MAIN]) LOG(ERROR) << "ThreadManager made on a thread without a loop";
  own_index = QX_MAIN;
  is_running[QX_MAIN] = true;
}

ThreadManager::~ThreadManager() {
  // The other threads are joined while QX_MAIN still counts as running, so thread checks hold
  // during their last work.
  Stop();
  own_index = -1;
  is_running[QX_MAIN] = false;
}

bool ThreadManager::Start() {
  // All at once: on a busy machine each takes a while to get its turn.
  std::array<std::unique_ptr<platform::Thread>, kThreadCount> begun;
  for (int i = QX_FILE; i < kThreadCount; ++i) {
    // Threads that run already are left alone, so a second call tries just those that failed
    // before.
    if (threads_[i]) continue;
    auto thread = std::make_unique<platform::Thread>(kThreads[i].name, kThreads[i].kind);
    const auto first = [i] {
      // Each thread has its own copy of own_index, so it has to be set by code that runs on the
      // new thread.
      own_index = i;
      LOG(INFO) << "T" << i << " started.";
    };
    const bool ok = thread->Begin(first, [i] { LOG(INFO) << "T" << i << " exited."; });
    if (ok) begun[i] = std::move(thread);
  }
  bool all = true;
  for (int i = QX_FILE; i < kThreadCount; ++i) {
    if (threads_[i]) continue;
    // The second pass waits for what the first has begun, so the waits overlap instead of adding
    // up.
    if (begun[i] && begun[i]->WaitUntilReady()) {
      std::lock_guard guard(lock_);
      runners_[i] = begun[i]->runner();
      is_running[i] = true;
      threads_[i] = std::move(begun[i]);
    } else {
      // The slot stays without a runner, so posts to this index return false while the other
      // threads go on.
      LOG(ERROR) << "Create T" << i << " failed";
      all = false;
    }
  }
  return all;
}

void ThreadManager::Stop() {
  // The last work of one may still post to another: each keeps its runner, which refuses once its queue has ended.
  for (int i = kThreadCount - 1; i > QX_MAIN; --i) {
    // All are asked to stop before the first is joined, so they can finish side by side.
    if (threads_[i]) threads_[i]->StopSoon();
  }
  for (int i = QX_FILE; i < kThreadCount; ++i) {
    if (threads_[i]) threads_[i]->Join();
    threads_[i].reset();
    is_running[i] = false;
    // Taken only after Join: the last tasks of that thread may call GetTaskRunner, which needs
    // this lock, and joining while holding it would never end.
    std::lock_guard guard(lock_);
    runners_[i].reset();
  }
}

std::shared_ptr<platform::TaskRunner> ThreadManager::GetTaskRunner(int index) const {
  if (index < 0 || index >= kThreadCount) return nullptr;
  std::lock_guard guard(lock_);
  // The caller shares ownership, so the runner stays valid even if Stop resets the slot right
  // afterwards.
  return runners_[index];
}

bool ThreadManager::IsCurrentThread(int index) const {
  const auto runner = GetTaskRunner(index);
  // An index out of range or a thread that is not running gives false, not an error.
  return runner && runner->IsCurrent();
}

bool PostTask(int index, platform::Task task, From from) {
  const auto runner = GetTaskRunner(index);
  // False means that there was no runner or that it refused the task, so a caller that relies on
  // the work has to look at the result.
  return runner && runner->Post(std::move(task), from);
}

bool PostDelayedTask(int index, platform::Task task, int64_t delay_ms, From from) {
  const auto runner = GetTaskRunner(index);
  return runner && runner->PostDelayed(delay_ms, std::move(task), from);
}

bool PostTaskAndReply(int index, platform::Task task, platform::Task reply, From from) {
  const auto runner = GetTaskRunner(index);
  return runner && runner->PostAndReply(std::move(task), std::move(reply), from);
}

bool PostTaskToMain(platform::Task task, From from) {
  return PostTask(QX_MAIN, std::move(task), from);
}
bool PostTaskToFile(platform::Task task, From from) {
  return PostTask(QX_FILE, std::move(task), from);
}
bool PostTaskToDb(platform::Task task, From from) {
  return PostTask(QX_DB, std::move(task), from);
}
bool PostTaskToMail(platform::Task task, From from) {
  return PostTask(QX_MAIL, std::move(task), from);
}
bool PostTaskToCloud(platform::Task task, From from) {
  return PostTask(QX_CLOUD, std::move(task), from);
}
bool PostTaskToSearch(platform::Task task, From from) {
  return PostTask(QX_SEARCH, std::move(task), from);
}
bool PostTaskToMisc(platform::Task task, From from) {
  return PostTask(QX_MISC, std::move(task), from);
}

bool PostTaskToCurrentThread(platform::Task task, From from) {
  // Needs no index, so it also works on a thread with a loop that the manager does not know.
  const auto runner = platform::TaskRunner::Current();
  return runner && runner->Post(std::move(task), from);
}

std::shared_ptr<platform::TaskRunner> GetTaskRunner(int index) {
  return ThreadManager::GetInstance()->GetTaskRunner(index);
}

bool IsOnThread(int index) {
  return ThreadManager::GetInstance()->IsCurrentThread(index);
}

int GetCurrentThreadIndex() {
  // Asks the runners, not own_index, so after Stop the result is -1 on a thread whose runner is
  // gone.
  for (int i = 0; i < kThreadCount; ++i) {
    if (IsOnThread(i)) return i;
  }
  return -1;
}

bool MayRunOnThisThread(ThreadIndex home) {
  // The second half lets objects be used before Start and after Stop, when their home thread does
  // not run.
  return own_index == home || !is_running[home];
}

void EndOnWrongThread(ThreadIndex home, const From& from) {
  // A thread that the manager did not start has -1 here, which must not index kThreads, so the
  // platform is asked for its name.
  const std::string here = own_index < 0 ? platform::GetThreadName() : kThreads[own_index].name;
  platform::EndBroken(std::string("belongs to ") + kThreads[home].name + ", called on " + here, from);
}

}  // namespace shared
