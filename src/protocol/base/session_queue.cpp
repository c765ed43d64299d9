/*
 * Spreads the operations of one login over a few workers, each a thread with its own session. Add
 * sorts an operation into waiting_, and StartWhatMayRun hands it to a resting worker or a new one
 * as far as the limits allow. The worker runs it, TakeBack decides whether it is answered or
 * queued again, and the next round begins. lock_ guards the queue and the workers, but is free
 * while a session talks to the server. When the server refuses further connections, the limit
 * shrinks for a while; when it refuses the login, operations with the same credentials are
 * confined.
 */
#include "protocol/base/session_queue.h"

#include <algorithm>
#include <chrono>

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/base/session_services.h"

namespace mail {
namespace {

constexpr int kBackgroundPriority = 1;  // and below
constexpr int64_t kShortageMs = 10 * 60 * 1000;
constexpr std::chrono::seconds kPauseBeforeIdle(1);  // work seldom comes alone

bool MeansTooManyConnections(ErrorCode code, const Session& session) {
  return code == ErrorCode::GmailTooManySimultaneousConnections || code == ErrorCode::SystemBusy ||
         code == ErrorCode::TooOften || session.turned_away();
}

// Until then the server will not take this login.
bool NeedsUser(ErrorCode code) {
  using enum ErrorCode;
  return code == Authentication || code == GmailIMAPNotEnabled || code == GmailApplicationSpecificPasswordRequired ||
         code == PassChanged || code == NeedsContactAdministrator || code == HasForbidden;
}

}  // namespace

// A thread holds its queue by shared pointer, so the last of them may destroy it. It cannot join
// itself, and a joinable std::thread must not be destroyed.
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
    // A running operation only gets the new number; a waiting one has to leave the queue and enter
    // it again to move ahead.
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

// A running operation is cut through its session and answered by its worker. A waiting one is
// answered here, on the calling thread, and one in neither place is left alone.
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
  refused_ = accepted_ = nullptr;
}

void SessionQueue::LetLoginBeTried() {
  std::lock_guard guard(lock_);
  pauses_.LetBeTried();
}

void SessionQueue::OnNetworkChanged() {
  std::lock_guard guard(lock_);
  pauses_.LetBeTried();
  // Forgetting the accepted login makes the next success news for did_log_in again.
  accepted_ = nullptr;
}

int SessionQueue::CountBackgroundSessions() const {
  std::lock_guard guard(lock_);
  return MostInBackground();
}

bool SessionQueue::HasOperations() const {
  std::lock_guard guard(lock_);
  // A worker whose callback still runs counts too, so Shutdown waits for the answer as well.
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

// Higher priority first, then lower id. With (5, id 3) and (1, id 4) waiting, (1, id 2) goes
// between them, so an operation that is put back regains its place.
void SessionQueue::Enqueue(std::shared_ptr<MailOperation> operation) {
  const auto place = std::ranges::find_if(waiting_, [&](const auto& other) {
    return other->priority_ != operation->priority_ ? other->priority_ < operation->priority_
                                                    : other->id_ > operation->id_;
  });
  waiting_.insert(place, std::move(operation));
}

// Needs lock_. Passes over what may not run yet instead of stopping there, so a held-back
// background operation or IDLE does not block those behind it.
void SessionQueue::StartWhatMayRun() {
  if (workers_.empty() || platform::TicksMs() > short_until_) {
    if (std::exchange(short_until_, 0) != 0) most_sessions_ = protocol_.most_sessions;
  }
  for (auto next = waiting_.begin(); next != waiting_.end();) {
    Worker* const worker = FindResting(**next);
    // HasNoFurtherConnection is asked last because it may send an IDLE away, which is worth it
    // only for an operation that could run now.
    if (!MayRun(**next) || (!worker && HasNoFurtherConnection())) {
      if (worker && (*next)->long_running_) worker->wake.notify_one();  // it takes it after a pause
      ++next;
      continue;
    }
    std::shared_ptr<MailOperation> operation = std::move(*next);
    next = waiting_.erase(next);
    if (worker) {
      worker->operation = std::move(operation);
      worker->wake.notify_one();
    } else {
      StartWorker(std::move(operation));
    }
  }
}

bool SessionQueue::MayRun(const MailOperation& operation) const {
  if (operation.long_running_) return short_until_ == 0;
  int busy = 0, in_background = 0;
  for (const Worker& worker : workers_) {
    // An IDLE takes no place among the busy until it is asked to make way. Then its session is
    // meant for waiting work, and a second operation must not count on it.
    if (worker.operation && worker.operation->long_running_ && !worker.gives_way) continue;
    // One that says goodbye still counts: some servers refuse the next one until it is gone.
    if (worker.operation || worker.ending) ++busy;
    if (worker.operation && worker.operation->priority_ <= kBackgroundPriority) ++in_background;
  }
  return busy < most_sessions_ && (operation.priority_ > kBackgroundPriority || in_background < MostInBackground());
}

SessionQueue::Worker* SessionQueue::FindResting(const MailOperation& operation) {
  Worker* best = nullptr;
  // An open connection outweighs the folder: connected with another folder rates 2, unconnected
  // with the right one 1, both together 3. Among equals the first wins.
  const auto rate = [&](const Worker& worker) {
    return (worker.connected ? 2 : 0) + (worker.folder == operation.GetFolder() ? 1 : 0);
  };
  for (Worker& worker : workers_) {
    if (!worker.operation && !worker.ending && (!best || rate(worker) > rate(*best))) best = &worker;
  }
  return best;
}

// The account must not stand still for an IDLE.
bool SessionQueue::HasNoFurtherConnection() {
  if (short_until_ == 0 || CountOthers(nullptr) < most_sessions_) return false;
  const auto idle = std::ranges::find_if(
      workers_, [](const Worker& each) { return each.operation && each.operation->long_running_; });
  // gives_way stays set until TakeBack, so an IDLE is woken once, however often this is asked.
  if (idle != workers_.end() && !std::exchange(idle->gives_way, true)) idle->session->MakeWay();
  return true;
}

std::shared_ptr<MailOperation> SessionQueue::TakeWaitingIdle(const Worker& worker) {
  const auto found = std::ranges::find_if(waiting_, [](const auto& each) { return each->long_running_; });
  const bool has_better = !worker.connected && std::ranges::any_of(workers_, &Worker::connected);
  if (found == waiting_.end() || has_better) return nullptr;
  std::shared_ptr<MailOperation> operation = std::move(*found);
  waiting_.erase(found);
  return operation;
}

void SessionQueue::StartWorker(std::shared_ptr<MailOperation> operation) {
  // The thread keeps this pointer, so workers_ must not move its elements. The new thread stops at
  // lock_ in Run until the caller lets go, and by then its thread member is set.
  Worker* const worker = &workers_.emplace_back();
  worker->session = protocol_.make_session();
  worker->operation = std::move(operation);
  worker->thread = std::thread([self = shared_from_this(), worker] { self->Run(worker); });
}

int SessionQueue::CountOthers(const Worker* worker) const {
  return static_cast<int>(
      std::ranges::count_if(workers_, [&](const Worker& other) { return &other != worker && !other.ending; }));
}

// After a while one may try again; the others stay confined until it has its answer. A connection that is still open
// from before tells nothing of the login.
bool SessionQueue::IsConfined(MailOperation* operation) {
  if (!refused_ || operation->passes_confinement_ || !refused_->HasCredentialsOf(*operation->info_)) return false;
  if (!pauses_.MayTry()) return true;
  operation->fresh_connection_ = operation->passes_confinement_ = true;  // also when it has to wait for a connection
  return false;
}

// lock_ is held while work is chosen and taken back, and free while the server, the callback or
// the goodbye may take time.
void SessionQueue::Run(Worker* worker) {
  std::unique_lock lock(lock_);
  while (WaitForOperation(worker, &lock)) {
    const bool confined = IsConfined(worker->operation.get());
    lock.unlock();
    if (confined) worker->operation->SetError(ErrorCode::QXAuthConfined);
    const bool done = confined || RunOperation(worker, worker->operation.get());
    lock.lock();
    std::shared_ptr<MailOperation> operation = TakeBack(worker, done);
    // Comes before the answer, so that waiting work need not wait for the callback. This worker
    // may get its next operation here too.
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
  if (worker->connected) disconnected_at_ = platform::TicksMs();
  // The thread object must be out before the worker is erased, since destroying a joinable one
  // terminates the process.
  ended_.push_back(std::move(worker->thread));
  std::erase_if(workers_, [worker](const Worker& each) { return &each == worker; });
  StartWhatMayRun();
}

// The operation, to be answered; null: it waits for another session.
std::shared_ptr<MailOperation> SessionQueue::TakeBack(Worker* worker, bool done) {
  std::shared_ptr<MailOperation> operation = std::exchange(worker->operation, nullptr);
  // Read before Recover, which resets it.
  const bool unfinished = worker->session->goes_on_later();
  worker->session->Recover();  // nobody cancels it any more
  worker->folder = operation->GetFolder();
  worker->connected = worker->session->is_connected();
  worker->gives_way = false;
  // A cancel that came too late, after the work had succeeded, leaves the success as it is.
  if (operation->cancelled_ && (!done || unfinished || operation->code_ != ErrorCode::None)) {
    operation->code_ = ErrorCode::Cancelled;
    operation->error_text_.clear();
  } else if (!done) {
    worker->ending = true;
    // Learns the limit from the refusal: with three others alive, three sessions are the most for
    // ten minutes. It never falls below one.
    most_sessions_ = std::max(1, CountOthers(worker));
    short_until_ = platform::TicksMs() + kShortageMs;
    Enqueue(std::exchange(operation, nullptr));
  } else if (unfinished) {
    Enqueue(std::exchange(operation, nullptr));
  }
  return operation;
}

bool SessionQueue::WaitForOperation(Worker* worker, std::unique_lock<std::mutex>* lock) {
  // Taken once, so wake-ups do not prolong the rest. With a rest of 30 s and an IDLE that wakes
  // the worker after 12 s, the deadline becomes begin plus 1 s, which is past, and the IDLE is
  // taken at once.
  const auto begin = std::chrono::steady_clock::now();
  while (!worker->operation && !worker->ending) {
    const bool idle_waits = std::ranges::any_of(waiting_, [](const auto& each) { return each->long_running_; });
    const std::chrono::seconds longest(protocol_.rest_seconds);
    const auto until = begin + (idle_waits ? std::min(kPauseBeforeIdle, longest) : longest);
    const bool timed_out = worker->wake.wait_until(*lock, until) == std::cv_status::timeout;
    if (!timed_out || worker->operation || worker->ending) continue;
    worker->operation = TakeWaitingIdle(*worker);
    worker->ending = !worker->operation;
  }
  return worker->operation != nullptr;
}

// Runs without lock_. False means that the operation has not been worked on and goes back to the
// queue; otherwise it is ready to be answered.
bool SessionQueue::RunOperation(Worker* worker, MailOperation* operation) {
  Session* const session = worker->session.get();
  const int64_t begin = platform::TicksMs();
  for (;;) {
    const ErrorCode code = session->Open(operation->info_, operation->fresh_connection_);
    // Interrupted while it connected: the next Open takes a new canceller and goes on.
    if (code == ErrorCode::Connection && session->interrupted()) continue;
    if (MeansTooManyConnections(code, *session) && !session->cancelled()) {
      if (LeaveToOthers(worker)) return false;
      if (MayConnectLater(*worker, begin)) continue;
    }
    if (code == ErrorCode::Authentication && MayBeRefusedByChance(*operation, *session)) continue;
    if (code != ErrorCode::None || session->is_new()) DidLogIn(code, operation->info_);
    if (!session->cancelled()) DidReach(code, session->server_text(), operation->info_);
    if (code == ErrorCode::None) {
      operation->Work(session);
    } else {
      operation->SetError(code, session->server_text());
    }
    return true;
  }
}

// At once: two that left their work to each other would begin anew for ever.
bool SessionQueue::LeaveToOthers(Worker* worker) {
  // Counting and marking under one lock lets the second of two refused workers see the first as
  // ending, and stay.
  std::lock_guard guard(lock_);
  if (CountOthers(worker) == 0) return false;
  worker->ending = true;
  return true;
}

// The server may still count a connection that has just ended, such as the one that this one replaces.
bool SessionQueue::MayConnectLater(const Worker& worker, int64_t begin) {
  constexpr int64_t kMostMs = 3000;
  constexpr std::chrono::milliseconds kPause(100);
  {
    std::lock_guard guard(lock_);
    // A worker that was connected gave up its connection when this run began; for others the last
    // end in the queue counts. With pauses of 100 ms that makes about 30 tries at most for one
    // such end.
    const int64_t disconnected_at = worker.connected ? begin : disconnected_at_;
    if (disconnected_at == 0 || platform::TicksMs() - disconnected_at > kMostMs) return false;
  }
  std::this_thread::sleep_for(kPause);
  return !worker.session->cancelled();
}

// Some servers do that with a password that they took before. Once more is no risk, and spares the user a question.
bool SessionQueue::MayBeRefusedByChance(const MailOperation& operation, const Session& session) {
  constexpr std::chrono::seconds kPause(1);
  {
    std::lock_guard guard(lock_);
    // Taken away here, so one accepted login excuses one refusal, and the next refusal is
    // believed.
    const SessionInfoPtr accepted = std::exchange(accepted_, nullptr);
    if (operation.passes_confinement_ || !accepted || !accepted->HasCredentialsOf(*operation.info_)) return false;
  }
  std::this_thread::sleep_for(kPause);
  return !session.cancelled();
}

void SessionQueue::DidLogIn(ErrorCode code, const SessionInfoPtr& info) {
  const bool accepted = code == ErrorCode::None;
  if (!accepted && !NeedsUser(code)) return;
  {
    std::lock_guard guard(lock_);
    // Only Authentication confines; the other codes that need the user are told, but leave
    // refused_ as it is.
    if (accepted || code == ErrorCode::Authentication) {
      // Repeated refusals of the same credentials go on with the same pauses_; other credentials
      // start afresh.
      if (!refused_ || !refused_->HasCredentialsOf(*info)) pauses_ = {};
      refused_ = accepted ? nullptr : info;
      if (!accepted) pauses_.DidRefuse();
    }
    // A success after a success is no news; a refusal is told each time.
    if (std::exchange(accepted_, accepted ? info : nullptr) && accepted) return;
  }
  if (const auto& tell = GetSessionServices().did_log_in) tell(info, accepted);
}

void SessionQueue::DidReach(ErrorCode code, const std::string& text, const SessionInfoPtr& info) {
  {
    std::lock_guard guard(lock_);
    // Success drops the text, so two successes are equal and only a change is told.
    std::pair now(code, code == ErrorCode::None ? std::string() : text);
    if (reached_ == now) return;
    reached_ = std::move(now);
  }
  if (const auto& tell = GetSessionServices().did_reach) tell(info, MakeMailError("", code, text));
}

}  // namespace mail
