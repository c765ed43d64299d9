#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/base/exit_manager.h"
#include "platform/base/task_runner.h"
#include "platform/base/thread.h"

namespace shared {

// The named threads, by index.
enum ThreadIndex : int {
  QX_MAIN,    // windows, controllers, caches, settings, notification hub, flows
  QX_FILE,    // files
  QX_DB,      // every storage except search
  QX_MAIL,    // push channel and webmail requests; carries streams
  QX_CLOUD,   // HTTP; carries streams
  QX_SEARCH,  // search databases and indexing
  QX_MISC,    // session end, performance counters
  kThreadCount
};

// Owns the six worker threads. The first GetInstance is called on the UI thread, whose loop is made: it becomes
// QX_MAIN.
class ThreadManager {
 public:
  static ThreadManager* GetInstance();

  // Main thread. False: a thread could not be set up; the others run until Stop.
  bool Start();
  // Main thread. Every worker finishes what it has accepted; all at once.
  void Stop();

  std::shared_ptr<platform::TaskRunner> GetTaskRunner(int index) const;  // null: not running, no such thread
  bool IsCurrentThread(int index) const;

 private:
  friend class platform::Lazy<ThreadManager>;
  ThreadManager();
  ~ThreadManager();

  mutable std::mutex lock_;  // guards runners_
  std::array<std::shared_ptr<platform::TaskRunner>, kThreadCount> runners_;
  std::array<std::unique_ptr<platform::Thread>, kThreadCount> threads_;  // of the main thread; none for QX_MAIN
};

// All of these may be called on any thread. False: that thread does not run, and the task is destroyed unrun.
using From = platform::TaskRunner::From;
bool PostTask(int index, platform::Task task, From from = From::current());
bool PostDelayedTask(int index, platform::Task task, int64_t delay_ms, From from = From::current());
// The reply runs on the calling thread, which must have a loop.
bool PostTaskAndReply(int index, platform::Task task, platform::Task reply, From from = From::current());
// reply(work()), the reply on the calling thread.
template <class Work, class Reply>
bool PostTaskForResult(int index, Work work, Reply reply, From from = From::current()) {
  const auto runner = ThreadManager::GetInstance()->GetTaskRunner(index);
  return runner && runner->PostForResult(std::move(work), std::move(reply), from);
}
bool PostTaskToMain(platform::Task task, From from = From::current());
bool PostTaskToFile(platform::Task task, From from = From::current());
bool PostTaskToDb(platform::Task task, From from = From::current());
bool PostTaskToMail(platform::Task task, From from = From::current());
bool PostTaskToCloud(platform::Task task, From from = From::current());
bool PostTaskToSearch(platform::Task task, From from = From::current());
bool PostTaskToMisc(platform::Task task, From from = From::current());
bool PostTaskToCurrentThread(platform::Task task, From from = From::current());

std::shared_ptr<platform::TaskRunner> GetTaskRunner(int index);
bool IsOnThread(int index);
int GetCurrentThreadIndex();  // -1: none of the seven

}  // namespace shared
