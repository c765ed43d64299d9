/*
 * Writes paths through to the disk on several threads. Add queues a path and posts helpers to the
 * worker pool as the queue grows; Wait works on the same queue itself, then waits for what helpers
 * still have in hand. One lock guards the queue's state and is let go during each flush.
 */
#include "platform/files/flush.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <condition_variable>
#include <deque>
#include <mutex>

#include "platform/base/log.h"
#include "platform/base/worker_pool.h"

namespace platform {
namespace {

// Disks end many flushes at once as fast as one.
constexpr size_t kPathsPerThread = 4, kMostThreads = 16;

// O_NONBLOCK keeps open from hanging on a pipe without a writer.
bool FlushPath(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0 && errno == ENOENT) return true;
  // Some file systems cannot flush a folder, and need not.
  const bool done = descriptor >= 0 && (fsync(descriptor) == 0 || errno == EINVAL);
  if (!done) PLOG(ERROR) << "Flush " << path;
  if (descriptor >= 0) close(descriptor);
  return done;
}

}  // namespace

struct BackgroundFlush::Queue {
  std::mutex lock;
  std::condition_variable path_done;
  std::deque<std::string> waiting;
  size_t running = 0, helpers = 0;
  bool failed = false;

  // Enters and leaves with the lock held. `running` counts paths already taken but not yet
  // flushed, which an empty `waiting` does not show.
  void Work(std::unique_lock<std::mutex>* guard) {
    while (!waiting.empty()) {
      const std::string path = std::move(waiting.front());
      waiting.pop_front();
      ++running;
      guard->unlock();
      const bool flushed = FlushPath(path);
      guard->lock();
      --running;
      failed = failed || !flushed;
    }
    if (running == 0) path_done.notify_all();
  }
};

BackgroundFlush::BackgroundFlush() : queue_(std::make_shared<Queue>()) {}

BackgroundFlush::~BackgroundFlush() = default;

void BackgroundFlush::Add(const std::string& path) {
  const std::lock_guard guard(queue_->lock);
  queue_->waiting.push_back(path);
  // The first path posts a helper; with one helper, the second comes when five paths wait.
  if (queue_->helpers == kMostThreads || queue_->waiting.size() <= queue_->helpers * kPathsPerThread) return;
  const bool posted = WorkerPool::Post([queue = queue_] {
    std::unique_lock lock(queue->lock);
    queue->Work(&lock);
    --queue->helpers;
  });
  // The helper cannot count itself out before this, as it needs the lock held here. If nothing was
  // posted, the path stays queued for Wait.
  if (posted) ++queue_->helpers;
}

bool BackgroundFlush::Wait() {
  // Whoever waits helps: so it ends also when no other thread is free.
  std::unique_lock guard(queue_->lock);
  queue_->Work(&guard);
  queue_->path_done.wait(guard, [this] { return queue_->running == 0; });
  return !std::exchange(queue_->failed, false);
}

void BeginFlush(const std::vector<std::string>& paths) {
  WorkerPool::Post([paths] {
    for (const std::string& path : paths) {
      const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
      if (descriptor < 0) continue;
      // Offset and length 0 mean the whole file. This starts the writing without waiting for its
      // end, so it does not replace fsync.
      sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE);
      close(descriptor);
    }
  });
}

bool FlushPaths(const std::set<std::string>& paths) {
  BackgroundFlush flush;
  for (const std::string& path : paths) flush.Add(path);
  return flush.Wait();
}

}  // namespace platform
