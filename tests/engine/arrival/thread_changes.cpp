/*
 * Counts thread changes by standing in front of the functions that post tasks and that add or
 * finish mail operations. Each wrapper works out the count for the next step, stores it with the
 * task or operation and then calls the real function. When that step runs, its count becomes the
 * one of the running thread, and the previous one returns afterwards. Counting starts at 0 when an
 * IMAP IDLE operation finishes.
 */
#include "tests/engine/arrival/thread_changes.h"

#include "platform/base/task_runner.h"
#include "protocol/base/operation_manager.h"
#include "protocol/imap/imap_operations.h"

namespace {

using platform::Task;
using platform::TaskRunner;
using Operation = std::shared_ptr<mail::MailOperation>;
using From = std::source_location;

// The linker lets calls of the functions by which work changes its thread come here first (see sanitized.cmake): so the
// client itself has nothing to count.
#define POST "_ZN8platform10TaskRunner4PostESt18move_only_functionIJFvvEEESt15source_location"
// These are mangled names and contain the namespace and the parameter types. If a signature
// changes, its name here and the linker's option must change with it.
#define POST_AND_REPLY "_ZN8platform10TaskRunner12PostAndReplyESt18move_only_functionIJFvvEEES3_St15source_location"
#define ADD "_ZN4mail25AsyncMailOperationManager3AddESt10shared_ptrINS_13MailOperationEE"
#define FINISH "_ZN4mail13MailOperation6FinishESt10shared_ptrIS0_E"

// Belongs to the task that runs on this thread just now; -1 means that it is not counted.
thread_local int changes = -1;

// An uncounted way stays uncounted: -1 gives -1, while 2 gives 3 with a change and 2 without.
int GetNext(int count, bool changes_thread) {
  return count < 0 ? count : count + changes_thread;
}

Task Carry(Task task, int count) {
  return [task = std::move(task), count]() mutable {
    // The old value is put back because a task may run inside another one, whose count must go on
    // afterwards.
    const int before = std::exchange(changes, count);
    task();
    changes = before;
  };
}

// Operations for a server travel in a queue of their own.
class Travellers {
 public:
  void Add(const mail::MailOperation* operation, int count) {
    std::lock_guard guard(lock_);
    counts_[operation] = count;
  }
  // Takes the entry out, so that a later operation at the same address does not inherit its count.
  int Take(const mail::MailOperation* operation) {
    std::lock_guard guard(lock_);
    const auto found = counts_.extract(operation);
    return found ? found.mapped() : -1;
  }

 private:
  std::mutex lock_;
  std::map<const mail::MailOperation*, int> counts_;
} travellers;

}  // namespace

extern "C" {

bool CallPost(TaskRunner* runner, Task task, From from) asm("__real_" POST);
bool OnPost(TaskRunner* runner, Task task, From from) asm("__wrap_" POST);
bool OnPost(TaskRunner* runner, Task task, From from) {
  // The count is read on the posting thread, now; when the task runs, that value may be another. A
  // post to the runner's own thread adds nothing.
  return CallPost(runner, Carry(std::move(task), GetNext(changes, !runner->IsCurrent())), from);
}

bool CallPostAndReply(TaskRunner* runner, Task work, Task reply, From from) asm("__real_" POST_AND_REPLY);
bool OnPostAndReply(TaskRunner* runner, Task work, Task reply, From from) asm("__wrap_" POST_AND_REPLY);
bool OnPostAndReply(TaskRunner* runner, Task work, Task reply, From from) {
  // Work and reply are two changes: from 3, the work runs with 4 and the reply with 5. If the
  // runner is the current one, both keep 3.
  const int there = GetNext(changes, !runner->IsCurrent()), back = GetNext(there, !runner->IsCurrent());
  return CallPostAndReply(runner, Carry(std::move(work), there), Carry(std::move(reply), back), from);
}

uint64_t CallAdd(mail::AsyncMailOperationManager* manager, Operation operation) asm("__real_" ADD);
uint64_t OnAdd(mail::AsyncMailOperationManager* manager, Operation operation) asm("__wrap_" ADD);
uint64_t OnAdd(mail::AsyncMailOperationManager* manager, Operation operation) {
  // Must come before the real call, since the operation may finish on another thread before that
  // returns.
  travellers.Add(operation.get(), GetNext(changes, true));
  return CallAdd(manager, std::move(operation));
}

void CallFinish(Operation operation) asm("__real_" FINISH);
void OnFinish(Operation operation) asm("__wrap_" FINISH);
void OnFinish(Operation operation) {
  // Taken for an IDLE operation too, though its count is not used, so that no entry stays behind.
  const int came_with = travellers.Take(operation.get());
  const bool was_told = dynamic_cast<const mail::IMAPIdleOperation*>(operation.get());
  const int before = std::exchange(changes, was_told ? 0 : came_with);
  CallFinish(std::move(operation));
  changes = before;
}

}  // extern "C"

int test::CountThreadChanges() {
  return changes;
}
