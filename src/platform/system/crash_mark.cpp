#include "platform/system/crash_mark.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <type_traits>

#include "platform/base/log.h"

namespace platform {
namespace {

// As the file has it.
struct Work {
  std::atomic<uint64_t> number;  // 0: the place is free
  std::atomic<int32_t> thread;
  std::atomic<int32_t> trait;
};
// Of a work. kLong: it has taken longer than a healthy one does. kFatal: its thread got the signal that ended the
// process.
enum Trait : int32_t { kNone, kFatal, kLong };
struct Suspect {
  uint64_t number;   // 0: the place is free
  int64_t is_known;  // 0: it gets another chance
};
struct Marks {
  Work works[128];
  Suspect suspects[128];
};

constexpr int kFatalSignals[] = {SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL};

std::atomic<Marks*> marks = nullptr;
std::mutex suspects_lock;
std::atomic<int> suspect_count = 0;
std::atomic<int> active_works = 0;
struct sigaction earlier_actions[std::size(kFatalSignals)];

// Whoever was asked before has the last word.
void OnFatalSignal(int number, siginfo_t* info, void*) {
  const pid_t thread = gettid();
  for (Work& work : marks.load()->works) {
    if (work.number != 0 && work.thread == thread) work.trait = kFatal;
  }
  const auto* const known = std::ranges::find(kFatalSignals, number);
  sigaction(number, &earlier_actions[known - kFatalSignals], nullptr);
  if (info->si_code <= 0) raise(number);  // else it comes again by itself, from the same place
}

void WatchFatalSignals() {
  for (size_t i = 0; i < std::size(kFatalSignals); ++i) {
    struct sigaction action = {};
    action.sa_sigaction = OnFatalSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigaction(kFatalSignals[i], &action, &earlier_actions[i]);
  }
}

// Where a signal is taken whose thread has used up its own stack.
class SignalStack {
 public:
  SignalStack() {
    stack_t known = {};
    if (sigaltstack(nullptr, &known) != 0 || !(known.ss_flags & SS_DISABLE)) return;
    memory_ = std::make_unique_for_overwrite<char[]>(kSize);
    const stack_t own = {.ss_sp = memory_.get(), .ss_flags = 0, .ss_size = kSize};
    sigaltstack(&own, nullptr);
  }
  ~SignalStack() {
    const stack_t none = {.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    if (memory_) sigaltstack(&none, nullptr);
  }
  SignalStack(const SignalStack&) = delete;

 private:
  static constexpr size_t kSize = 64 << 10;
  std::unique_ptr<char[]> memory_;
};

// Who kills the process says nothing about the works of that moment, unless one has been at it for long. That has to
// be noted before: afterwards nobody knows how long it took.
void NoteLongWorks() {
  uint64_t seen[std::extent_v<decltype(Marks::works)>] = {};
  while (true) {
    active_works.wait(0);
    std::this_thread::sleep_for(std::chrono::seconds(1));
    for (size_t i = 0; i < std::size(seen); ++i) {
      Work& work = marks.load()->works[i];
      const uint64_t number = work.number;
      int32_t none = kNone;
      if (number != 0 && number == seen[i]) work.trait.compare_exchange_strong(none, kLong);
      seen[i] = number;
    }
  }
}

Suspect* FindSuspect(Marks* all, uint64_t number) {
  Suspect* const found = std::ranges::find(all->suspects, number, &Suspect::number);
  return found == std::end(all->suspects) ? nullptr : found;
}

// What the last process has left.
void Judge(Marks* all) {
  const bool is_known = std::ranges::any_of(all->works, [](const Work& work) { return work.trait == kFatal; });
  std::set<uint64_t> blamed;
  for (Work& work : all->works) {
    if (work.number != 0 && work.trait == (is_known ? kFatal : kLong)) blamed.insert(work.number);
    work.number = 0;
    work.trait = kNone;
  }
  for (const uint64_t number : blamed) {
    LOG(WARNING) << "The last run ended while it worked on " << number << (is_known ? "" : ", maybe by chance");
    Suspect* suspect = FindSuspect(all, number);
    const bool again = suspect != nullptr;
    if (!suspect) suspect = FindSuspect(all, 0);
    if (!suspect) suspect = std::ranges::rotate(all->suspects, all->suspects + 1).begin();  // the oldest is forgotten
    *suspect = {number, is_known || again};
  }
  suspect_count = std::ranges::count_if(all->suspects, [](const Suspect& one) { return one.number != 0; });
}

}  // namespace

bool CrashMark::Open(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  void* data = MAP_FAILED;
  // On a full disk the memory would have nothing behind it.
  if (descriptor >= 0 && posix_fallocate(descriptor, 0, sizeof(Marks)) == 0) {
    data = mmap(nullptr, sizeof(Marks), PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  }
  if (data == MAP_FAILED) PLOG(ERROR) << "Map " << path;
  if (descriptor >= 0) close(descriptor);
  if (data == MAP_FAILED) return false;
  auto* const all = static_cast<Marks*>(data);
  Judge(all);
  if (marks.exchange(all) == nullptr) {
    WatchFatalSignals();
    std::thread(NoteLongWorks).detach();
  }
  return true;
}

bool CrashMark::IsSuspect(uint64_t number) {
  if (suspect_count == 0) return false;
  const std::scoped_lock lock(suspects_lock);
  const Suspect* const suspect = FindSuspect(marks, number);
  return suspect && suspect->is_known;
}

CrashMark::CrashMark(uint64_t number) {
  Marks* const all = marks;
  if (!all || number == 0) return;
  thread_local const SignalStack stack;
  for (size_t i = 0; i < std::size(all->works); ++i) {
    uint64_t free = 0;
    if (!all->works[i].number.compare_exchange_strong(free, number)) continue;
    all->works[i].thread = gettid();
    all->works[i].trait = kNone;
    place_ = static_cast<int>(i);
    if (active_works.fetch_add(1) == 0) active_works.notify_one();
    return;
  }
}

CrashMark::~CrashMark() {
  if (place_ < 0) return;
  Marks* const all = marks;
  const uint64_t number = all->works[place_].number.exchange(0);
  --active_works;
  if (suspect_count == 0) return;
  const std::scoped_lock lock(suspects_lock);
  if (Suspect* const suspect = FindSuspect(all, number)) {
    *suspect = {};
    --suspect_count;
  }
}

}  // namespace platform
