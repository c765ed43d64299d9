/*
 * Runs tasks on up to 64 detached threads that are started on demand and leave after 30 idle
 * seconds. `Post` queues under the pool's lock and starts a thread when the idle ones are already
 * spoken for; `Work` takes tasks from the front and runs them without the lock. `WaitUntilIdle`
 * and `Stop` watch the counters `threads` and `idle`, which change only under that lock.
 */
#include "platform/base/worker_pool.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/base/log.h"

namespace platform {
namespace {

constexpr size_t kMostThreads = 64;
constexpr std::chrono::seconds kIdleTime(30);

// Never destroyed: a thread that is still stuck at the end of the process uses it.
struct Pool {
  std::mutex lock;
  std::condition_variable work_came, work_done;
  std::deque<Task> waiting;
  size_t threads = 0, idle = 0;
  bool stopped = false;

  void Work() {
    pthread_setname_np(pthread_self(), "worker");
    std::unique_lock guard(lock);
    for (;;) {
      ++idle;
      work_done.notify_all();
      work_came.wait_for(guard, kIdleTime, [this] { return !waiting.empty() || stopped; });
      --idle;
      // Nothing came in time, or the pool is stopped. Since the queue is asked and not `stopped`,
      // tasks that were accepted before `Stop` still run.
      if (waiting.empty()) break;
      Task task = std::move(waiting.front());
      waiting.pop_front();
      guard.unlock();
      task();
      // Destroyed before the lock is taken again: what the task holds may call the pool as it
      // dies.
      task = {};
      guard.lock();
    }
    --threads;
    work_done.notify_all();
  }
};

Pool& GetPool() {
  static Pool* pool = nullptr;
  static std::once_flag once;
  std::call_once(once, [] {
    pool = new Pool;
    pthread_atfork(nullptr, nullptr, [] { pool = new Pool; });  // the threads stayed behind, and perhaps hold the lock
  });
  return *pool;
}

}  // namespace

bool WorkerPool::Post(Task task, From from) {
  Pool& pool = GetPool();
  std::lock_guard guard(pool.lock);
  if (pool.stopped) return false;
  // Each waiting task will take one idle thread: with 2 idle and 2 waiting, a third task needs a
  // new one.
  if (pool.idle <= pool.waiting.size() && pool.threads < kMostThreads) {
    try {
      std::thread(&Pool::Work, &pool).detach();
      ++pool.threads;
    } catch (const std::system_error& error) {
      LOG(ERROR) << "Worker thread: " << error.what();
      // With other threads alive the task can wait for one of them; with none it would lie there
      // for good.
      if (pool.threads == 0) return false;
    }
  }
  pool.waiting.push_back(std::move(task));
  pool.work_came.notify_one();
  return true;
}

bool WorkerPool::PostAndReply(Task work, Task reply, From from) {
  auto home = TaskRunner::Current();
  if (!home) {
    LOG(ERROR) << "PostAndReply from a thread without a loop: " << from.function_name();
    return false;
  }
  return Post(internal::MakeRelay(std::move(home), std::move(work), std::move(reply), from), from);
}

void WorkerPool::ForEach(size_t count, const std::function<void(size_t)>& work) {
  struct Shared {
    std::atomic<size_t> next = 0, done = 0;
  };
  const auto shared = std::make_shared<Shared>();
  const auto help = [shared, count, &work] {  // who comes late finds nothing left, and touches no `work`
    for (size_t i; (i = shared->next++) < count;) {
      work(i);
      if (++shared->done == count) shared->done.notify_all();
    }
  };
  const size_t helpers = std::min<size_t>(count, std::thread::hardware_concurrency());
  // Starts at 1 because the caller is a helper itself. A `Post` that fails, or a core count of 0,
  // only leaves more to the caller.
  for (size_t i = 1; i < helpers; ++i) Post(help);
  help();
  // `work` is held by reference, so this must not return before the last call of it has ended. For
  // a `count` of 0 it returns at once.
  for (size_t done; (done = shared->done) < count;) shared->done.wait(done);
}

bool WorkerPool::WaitUntilIdle(int64_t ms) {
  Pool& pool = GetPool();
  std::unique_lock guard(pool.lock);
  const auto is_idle = [&] { return pool.waiting.empty() && pool.idle == pool.threads; };
  return pool.work_done.wait_for(guard, std::chrono::milliseconds(ms), is_idle);
}

bool WorkerPool::Stop(int64_t ms) {
  Pool& pool = GetPool();
  std::unique_lock guard(pool.lock);
  pool.stopped = true;
  pool.work_came.notify_all();
  return pool.work_done.wait_for(guard, std::chrono::milliseconds(ms), [&] { return pool.threads == 0; });
}

}  // namespace platform
