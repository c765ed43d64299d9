#include "protocol/base/session_queue.h"

#include <algorithm>
#include <chrono>

#include "platform/base/log.h"
#include "platform/base/time.h"

namespace mail {
namespace {

constexpr int kBackgroundPriority = 1;  // and below
constexpr int64_t kConfinementMs = 15 * 60 * 1000;

bool MeansTooManyConnections(ErrorCode code) {
  return code == ErrorCode::GmailTooManySimultaneousConnections || code == ErrorCode::SystemBusy ||
         code == ErrorCode::TooOften;
}

}  // namespace

SessionQueue::~SessionQueue() {
  // Only a session that did not end in time is still here; this is its own thread.
  for (std::thread& thread : ended_) thread.detach();
}

void SessionQueue::Add(std::shared_ptr<MailOperation> operation) {
  JoinEnded();
  {
    std::lock_guard guard(lock_);
    // Whoever cancels it from now on finds it here.
    if (!operation->cancelled_) {
      Enqueue(std::move(operation));
      return StartWhatMayRun();
    }
  }
  operation->SetError(ErrorCode::Cancelled);
  MailOperation::Finish(std::move(operation));
}

bool SessionQueue::RaisePriority(uint64_t id, int priority) {
  std::lock_guard guard(lock_);
  const auto raise = [&](MailOperation& operation) {
    if (operation.priority_ >= priority) return false;
    operation.priority_ = priority;
    return true;
  };
  for (const Worker& worker : workers_) {
    if (worker.operation && worker.operation->id_ == id) return raise(*worker.operation);
  }
  const auto found = std::ranges::find(waiting_, id, [](const auto& operation) { return operation->id_; });
  if (found == waiting_.end() || !raise(**found)) return false;
  std::shared_ptr<MailOperation> operation = *found;
  waiting_.erase(found);
  Enqueue(std::move(operation));
  StartWhatMayRun();
  return true;
}

void SessionQueue::Cancel(MailOperation* operation) {
  std::shared_ptr<MailOperation> waiting;
  {
    std::lock_guard guard(lock_);
    for (const Worker& worker : workers_) {
      if (worker.operation.get() == operation) return worker.session->Cancel();
    }
    const auto found = std::ranges::find(waiting_, operation, [](const auto& each) { return each.get(); });
    if (found == waiting_.end()) return;
    waiting = std::move(*found);
    waiting_.erase(found);
  }
  waiting->SetError(ErrorCode::Cancelled);
  MailOperation::Finish(std::move(waiting));
}

void SessionQueue::CancelAll() {
  std::vector<std::shared_ptr<MailOperation>> all;
  {
    std::lock_guard guard(lock_);
    all.assign(waiting_.begin(), waiting_.end());
    for (const Worker& worker : workers_) {
      if (worker.operation) {
        all.push_back(worker.operation);
      } else if (worker.ending) {
        worker.session->Cancel();  // maybe waiting for the answer to its goodbye
      }
    }
  }
  for (const auto& operation : all) operation->Cancel();
}

int SessionQueue::EndSessions() {
  std::lock_guard guard(lock_);
  for (Worker& worker : workers_) {
    worker.ending = true;
    worker.wake.notify_one();
  }
  return static_cast<int>(workers_.size());
}

void SessionQueue::InterruptIdle() {
  std::lock_guard guard(lock_);
  for (const Worker& worker : workers_) {
    if (worker.operation && worker.operation->long_running_) worker.session->Interrupt();
  }
}

void SessionQueue::LiftConfinement() {
  std::lock_guard guard(lock_);
  refused_ = nullptr;
}

bool SessionQueue::HasOperations() const {
  std::lock_guard guard(lock_);
  return !waiting_.empty() ||
         std::ranges::any_of(workers_, [](const Worker& each) { return each.operation || each.answering; });
}

bool SessionQueue::HasSessions() const {
  std::lock_guard guard(lock_);
  return !workers_.empty();
}

void SessionQueue::JoinEnded() {
  std::vector<std::thread> ended;
  {
    std::lock_guard guard(lock_);
    ended.swap(ended_);
  }
  for (std::thread& thread : ended) thread.join();
}

void SessionQueue::Enqueue(std::shared_ptr<MailOperation> operation) {
  const auto place = std::ranges::find_if(waiting_, [&](const auto& other) {
    return other->priority_ != operation->priority_ ? other->priority_ < operation->priority_
                                                    : other->id_ > operation->id_;
  });
  waiting_.insert(place, std::move(operation));
}

void SessionQueue::StartWhatMayRun() {
  for (auto next = waiting_.begin(); next != waiting_.end();) {
    if (!MayRun(**next)) {
      ++next;
      continue;
    }
    std::shared_ptr<MailOperation> operation = std::move(*next);
    next = waiting_.erase(next);
    if (Worker* worker = FindResting(*operation)) {
      worker->operation = std::move(operation);
      worker->wake.notify_one();
    } else {
      StartWorker(std::move(operation));
    }
  }
}

bool SessionQueue::MayRun(const MailOperation& operation) const {
  if (operation.long_running_) return true;
  int busy = 0, in_background = 0;
  for (const Worker& worker : workers_) {
    if (worker.operation && worker.operation->long_running_ && !worker.gives_way) continue;
    // One that says goodbye still counts: some servers refuse the next one until it is gone.
    if (worker.operation || worker.ending) ++busy;
    if (worker.operation && worker.operation->priority_ <= kBackgroundPriority) ++in_background;
  }
  const int for_background = std::max(1, most_sessions_ - 1);
  return busy < most_sessions_ && (operation.priority_ > kBackgroundPriority || in_background < for_background);
}

SessionQueue::Worker* SessionQueue::FindResting(const MailOperation& operation) {
  Worker* resting = nullptr;
  for (Worker& worker : workers_) {
    if (worker.operation || worker.ending) continue;
    if (worker.folder == operation.GetFolder()) return &worker;
    resting = &worker;
  }
  return resting;
}

void SessionQueue::StartWorker(std::shared_ptr<MailOperation> operation) {
  Worker* const worker = &workers_.emplace_back();
  worker->session = protocol_.make_session();
  worker->operation = std::move(operation);
  worker->thread = std::thread([self = shared_from_this(), worker] { self->Run(worker); });
}

int SessionQueue::CountOtherRegular(const Worker* worker) const {
  return static_cast<int>(std::ranges::count_if(workers_, [&](const Worker& other) {
    return &other != worker && !other.ending && !(other.operation && other.operation->long_running_);
  }));
}

// After a while one may try again; the others stay confined until it has its answer.
bool SessionQueue::IsConfined(const MailOperation& operation) {
  if (!refused_ || operation.passes_confinement_ || !refused_->HasCredentialsOf(*operation.info_)) return false;
  if (platform::TicksMs() < confined_until_) return true;
  confined_until_ = platform::TicksMs() + kConfinementMs;
  return false;
}

void SessionQueue::Run(Worker* worker) {
  std::unique_lock lock(lock_);
  while (WaitForOperation(worker, &lock)) {
    const bool confined = IsConfined(*worker->operation);
    lock.unlock();
    if (confined) worker->operation->SetError(ErrorCode::QXAuthConfined);
    const bool done = confined || RunOperation(worker, worker->operation.get());
    lock.lock();
    std::shared_ptr<MailOperation> operation = TakeBack(worker, done);
    StartWhatMayRun();
    if (!operation) continue;
    // Without the lock, because the callback may die here, and with it whatever it holds.
    worker->answering = true;
    lock.unlock();
    MailOperation::Finish(std::move(operation));
    lock.lock();
    worker->answering = false;
  }
  lock.unlock();
  worker->session->Close();
  lock.lock();
  ended_.push_back(std::move(worker->thread));
  std::erase_if(workers_, [worker](const Worker& each) { return &each == worker; });
  if (workers_.empty()) most_sessions_ = protocol_.most_sessions;
  StartWhatMayRun();
}

// The operation, to be answered; null: it waits for another session.
std::shared_ptr<MailOperation> SessionQueue::TakeBack(Worker* worker, bool done) {
  std::shared_ptr<MailOperation> operation = std::exchange(worker->operation, nullptr);
  worker->session->Recover();  // nobody cancels it any more
  worker->folder = operation->GetFolder();
  if (std::exchange(worker->gives_way, false)) {
    if (operation->code_ != ErrorCode::None) operation->code_ = ErrorCode::TooOften;
    gave_way_at_ = platform::TicksMs();
  }
  if (operation->cancelled_ && (!done || operation->code_ != ErrorCode::None)) {
    operation->code_ = ErrorCode::Cancelled;
    operation->error_text_.clear();
  } else if (!done) {
    worker->ending = true;
    most_sessions_ = std::max(1, CountOtherRegular(worker));
    Enqueue(std::exchange(operation, nullptr));
  }
  return operation;
}

bool SessionQueue::WaitForOperation(Worker* worker, std::unique_lock<std::mutex>* lock) {
  const auto is_needed = [worker] { return worker->operation || worker->ending; };
  if (!worker->wake.wait_for(*lock, std::chrono::seconds(protocol_.rest_seconds), is_needed)) worker->ending = true;
  return worker->operation != nullptr;
}

bool SessionQueue::RunOperation(Worker* worker, MailOperation* operation) {
  Session* const session = worker->session.get();
  ErrorCode code;
  do {
    code = session->Open(operation->info_, operation->fresh_connection_);
  } while ((code == ErrorCode::Connection && session->interrupted()) ||
           (MeansTooManyConnections(code) && !operation->long_running_ && MayConnectLater(*session)));
  if (code == ErrorCode::None || code == ErrorCode::Authentication) DidLogIn(code, operation->info_);
  if (code == ErrorCode::None) {
    operation->Work(session);
    return true;
  }
  if (MeansTooManyConnections(code) && !operation->long_running_ && FindOtherConnection(worker)) return false;
  operation->SetError(code, session->server_text());
  return true;
}

// The account must not stand still for an IDLE, without which new mail comes a little later.
bool SessionQueue::FindOtherConnection(const Worker* worker) {
  std::lock_guard guard(lock_);
  if (CountOtherRegular(worker) > 0) return true;
  const auto idle = std::ranges::find_if(
      workers_, [](const Worker& each) { return each.operation && each.operation->long_running_; });
  if (idle == workers_.end()) return false;
  if (!std::exchange(idle->gives_way, true)) idle->session->Cancel();
  return true;
}

// The server may still count the connection that has just ended.
bool SessionQueue::MayConnectLater(const Session& session) {
  constexpr int64_t kMostMs = 3000;
  constexpr std::chrono::milliseconds kPause(100);
  {
    std::lock_guard guard(lock_);
    if (gave_way_at_ == 0 || platform::TicksMs() - gave_way_at_ > kMostMs) return false;
  }
  std::this_thread::sleep_for(kPause);
  return !session.cancelled();
}

void SessionQueue::DidLogIn(ErrorCode code, const SessionInfoPtr& info) {
  std::lock_guard guard(lock_);
  refused_ = code == ErrorCode::None ? nullptr : info;
  confined_until_ = platform::TicksMs() + kConfinementMs;
}

}  // namespace mail
