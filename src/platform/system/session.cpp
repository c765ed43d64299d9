#include "platform/system/session.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/timerfd.h>
#include <systemd/sd-bus.h>
#include <time.h>
#include <unistd.h>

#include <thread>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/system/bus.h"
#include "platform/system/session_manager.h"

namespace platform {
namespace {

constexpr char kLoginService[] = "org.freedesktop.login1", kLoginPath[] = "/org/freedesktop/login1",
               kLoginInterface[] = "org.freedesktop.login1.Manager";

std::atomic<int> signal_event = -1;

void OnSignal(int) {
  const int kept = errno;
  if (const int event = signal_event; event >= 0) eventfd_write(event, 1);
  errno = kept;
}

// Waits on a thread of its own for signals, for logind and for the clock, and tells the observers.
class SessionWatch {
 public:
  SessionWatch();
  ~SessionWatch();
  SharedObserverList<SessionObserver> observers;

 private:
  void Run();
  void WatchLogin();
  void ArmClock();
  void ReadZoneChanges();
  void End();
  static int OnLoginSignal(sd_bus_message* message, void* watch, sd_bus_error*);

  const int event_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);  // a signal came, or the end
  // The kernel ends a wait of this timer when somebody sets the clock.
  const int clock_ = timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK);
  const int zone_ = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
  Bus bus_;
  std::atomic<bool> stopping_ = false;
  std::thread thread_;
};

SessionWatch::SessionWatch() {
  signal_event = event_;
  for (const int number : {SIGTERM, SIGINT, SIGHUP}) {
    struct sigaction action = {};
    sigaction(number, nullptr, &action);
    if (action.sa_handler == SIG_IGN) continue;  // started with nohup or in the background
    action = {};
    action.sa_handler = OnSignal;
    action.sa_flags = SA_RESTART;
    sigaction(number, &action, nullptr);
  }
  thread_ = std::thread([this] { Run(); });
}

// The signals stay caught: the process is ending already, and must not be cut short while it writes.
SessionWatch::~SessionWatch() {
  signal_event = -1;
  stopping_ = true;
  eventfd_write(event_, 1);
  thread_.join();
  for (const int descriptor : {event_, clock_, zone_}) close(descriptor);
}

void SessionWatch::Run() {
  ArmClock();
  // The link itself is replaced, so its folder is watched.
  inotify_add_watch(zone_, "/etc", IN_CREATE | IN_MOVED_TO | IN_CLOSE_WRITE);
  WatchLogin();
  while (!stopping_) {
    while (bus_) {
      const int handled = sd_bus_process(bus_.get(), nullptr);
      if (handled < 0) bus_.reset();  // the bus has ended
      if (handled <= 0) break;
    }
    pollfd waited[] = {{event_, POLLIN, 0}, {clock_, POLLIN, 0}, {zone_, POLLIN, 0}, {-1, 0, 0}};
    if (bus_) waited[3] = {sd_bus_get_fd(bus_.get()), static_cast<short>(sd_bus_get_events(bus_.get())), 0};
    if (poll(waited, std::size(waited), -1) < 0) continue;
    uint64_t count = 0;
    if (waited[0].revents && eventfd_read(event_, &count) == 0 && !stopping_) End();
    if (waited[1].revents) {
      if (read(clock_, &count, sizeof count) < 0 && errno == ECANCELED) {
        observers.Notify([](SessionObserver& observer) { observer.OnTimeChanged(); });
      }
      ArmClock();
    }
    if (waited[2].revents) ReadZoneChanges();
  }
  bus_.reset();
}

void SessionWatch::ArmClock() {
  itimerspec never = {};
  never.it_value.tv_sec = INT64_C(1) << 36;  // in the year 4147
  timerfd_settime(clock_, TFD_TIMER_ABSTIME | TFD_TIMER_CANCEL_ON_SET, &never, nullptr);
}

void SessionWatch::ReadZoneChanges() {
  alignas(inotify_event) char buffer[4096];
  bool changed = false;
  for (ssize_t size; (size = read(zone_, buffer, sizeof buffer)) > 0;) {
    for (char* next = buffer; next < buffer + size;) {
      const auto* event = reinterpret_cast<const inotify_event*>(next);
      changed |= event->len > 0 && std::string_view(event->name) == "localtime";
      next += sizeof *event + event->len;
    }
  }
  if (!changed) return;
  tzset();
  observers.Notify([](SessionObserver& observer) { observer.OnTimeChanged(); });
}

void SessionWatch::End() {
  observers.Notify([](SessionObserver& observer) { observer.OnSaveRequested(); });
  observers.Notify([](SessionObserver& observer) { observer.OnSessionEnding(); });
}

void SessionWatch::WatchLogin() {
  bus_ = OpenBus(BusKind::kSystem);
  for (const char* member : {"PrepareForShutdown", "PrepareForSleep"}) {
    if (!bus_) return;
    const int result = sd_bus_match_signal(bus_.get(), nullptr, kLoginService, kLoginPath, kLoginInterface, member,
                                           OnLoginSignal, this);
    if (result < 0) {
      LOG(ERROR) << "Watch " << member << ": " << strerror(-result);
      bus_.reset();
    }
  }
}

int SessionWatch::OnLoginSignal(sd_bus_message* message, void* watch, sd_bus_error*) {
  int begins = 0;  // false: it was called off, or the sleep is over
  if (sd_bus_message_read(message, "b", &begins) < 0) return 0;
  auto* const self = static_cast<SessionWatch*>(watch);
  if (std::string_view(sd_bus_message_get_member(message)) == "PrepareForShutdown") {
    if (begins) self->End();
  } else {
    self->observers.Notify(
        [begins](SessionObserver& observer) { begins ? observer.OnSessionSleeping() : observer.OnSessionResumed(); });
  }
  return 0;
}

// logind waits until what it gave for the request is closed. -1: there is nothing.
class Inhibitor {
 public:
  explicit Inhibitor(const char* what) : what_(what) {}
  bool Hold(const std::string& reason);
  void Release() { Replace(-1); }

 private:
  void Replace(int held) {
    if (const int before = held_.exchange(held); before >= 0) close(before);
  }

  const char* const what_;
  std::atomic<int> held_ = -1;
};

bool Inhibitor::Hold(const std::string& reason) {
  const Bus bus = OpenBus(BusKind::kSystem);
  if (!bus) return false;
  sd_bus_error error = SD_BUS_ERROR_NULL;
  sd_bus_message* answer = nullptr;
  int held = -1;
  if (sd_bus_call_method(bus.get(), kLoginService, kLoginPath, kLoginInterface, "Inhibit", &error, &answer, "ssss",
                         what_, "Quorvane", reason.c_str(), "delay") >= 0 &&
      sd_bus_message_read(answer, "h", &held) >= 0) {
    held = fcntl(held, F_DUPFD_CLOEXEC, 3);  // the message closes its own
  } else {
    LOG(WARNING) << "logind does not wait for " << what_ << ": " << (error.message ? error.message : "no answer");
  }
  sd_bus_message_unref(answer);
  sd_bus_error_free(&error);
  if (held >= 0) Replace(held);
  return held >= 0;
}

Inhibitor session_end("shutdown"), machine_sleep("sleep");

}  // namespace

SharedObserverList<SessionObserver>& SessionObservers() {
  return Lazy<SessionWatch>::Get()->observers;
}

bool HoldSessionEnd(const std::string& reason) {
  WatchSessionManager([] { SessionObservers().Notify([](SessionObserver& observer) { observer.OnSaveRequested(); }); });
  return session_end.Hold(reason);
}

void ReleaseSessionEnd() {
  session_end.Release();
}

bool HoldSleep(const std::string& reason) {
  return machine_sleep.Hold(reason);
}

void ReleaseSleep() {
  machine_sleep.Release();
}

}  // namespace platform
