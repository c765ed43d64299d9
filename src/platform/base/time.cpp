/*
 * Reads the system clocks in milliseconds and converts between them and calendar fields, local or
 * UTC. A clock set for tests replaces the wall clock in NowMs and what builds on it, but leaves
 * TicksMs alone.
 */
#include "platform/base/time.h"

#include <stdio.h>
#include <string.h>
#include <time.h>
#include <unistd.h>

#include <atomic>

namespace platform {
namespace {

constexpr int64_t kNoTestClock = INT64_MIN;
std::atomic<int64_t> test_clock = kNoTestClock;

int64_t ReadClock(clockid_t clock) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * 1000 + now.tv_nsec / 1'000'000;
}

int64_t FloorToSeconds(int64_t ms) {
  // Division alone would round towards zero. Here -1 gives -1 and -1001 gives -2, so the
  // milliseconds left over in FromTm stay within 0 to 999: for -1 they are 999.
  return ms >= 0 ? ms / 1000 : -((-ms + 999) / 1000);
}

CalendarTime FromTm(const tm& t, int64_t ms) {
  return {t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_wday,
          t.tm_hour,        t.tm_min,     t.tm_sec,  static_cast<int>(ms - FloorToSeconds(ms) * 1000)};
}

time_t ToSeconds(const CalendarTime& time) {
  tm t = {};
  t.tm_year = time.year - 1900;
  t.tm_mon = time.month - 1;
  t.tm_mday = time.day;
  t.tm_hour = time.hour;
  t.tm_min = time.minute;
  t.tm_sec = time.second;
  return timegm(&t);
}

long GetLocalOffset(time_t seconds) {
  tm t = {};
  return localtime_r(&seconds, &t) ? t.tm_gmtoff : 0;
}

}  // namespace

int64_t NowMs() {
  const int64_t set = test_clock.load(std::memory_order_relaxed);
  return set != kNoTestClock ? set : ReadClock(CLOCK_REALTIME);
}

int64_t NowSeconds() {
  return FloorToSeconds(NowMs());
}

int64_t TicksMs() {
  return ReadClock(CLOCK_MONOTONIC);
}

// By the clock as it is now: it may have been set right since.
int64_t ProcessStartMs() {
  static const int64_t start = [] {
    // The 22nd field: clock ticks between the system's start and this process'.
    char text[1024] = {};
    FILE* file = fopen("/proc/self/stat", "r");
    if (file) {
      if (!fgets(text, sizeof text, file)) text[0] = 0;
      fclose(file);
    }
    long ticks = 0;
    // The process name before this bracket may hold spaces and brackets itself, so counting starts
    // after the last one, at field 3; 19 are skipped to reach the 22nd.
    const char* fields = strrchr(text, ')');
    if (!fields || sscanf(fields + 1, "%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%*s%ld", &ticks) != 1) {
      // Without the field, the moment of the first call counts as the start.
      return ReadClock(CLOCK_BOOTTIME);
    }
    // At 100 ticks a second, 12345 ticks are 123450 ms.
    return ticks * 1000 / sysconf(_SC_CLK_TCK);
  }();
  // Wall time less the time since boot is the wall time of the boot; `start` is counted from
  // there.
  return NowMs() - ReadClock(CLOCK_BOOTTIME) + start;
}

CalendarTime ToLocal(int64_t ms) {
  const time_t seconds = FloorToSeconds(ms);
  tm t = {};
  localtime_r(&seconds, &t);
  return FromTm(t, ms);
}

CalendarTime ToUtc(int64_t ms) {
  const time_t seconds = FloorToSeconds(ms);
  tm t = {};
  gmtime_r(&seconds, &t);
  return FromTm(t, ms);
}

// A time that a change of the clock skips, such as some midnights, is moved on; of a doubled one the first counts.
int64_t FromLocal(const CalendarTime& time) {
  constexpr time_t kDay = 86'400;
  const time_t clock = ToSeconds(time);
  const long before = GetLocalOffset(clock - kDay), after = GetLocalOffset(clock + kDay);
  // The later offset is taken only if it holds at the result and the earlier one does not. When
  // clocks go from +1 h to +2 h at 02:00, 02:30 fits neither: the earlier offset gives 01:30 UTC,
  // shown as 03:30. A doubled 02:30 fits the earlier offset, which gives its first occurrence.
  const bool has_changed = GetLocalOffset(clock - before) != before && GetLocalOffset(clock - after) == after;
  return (clock - (has_changed ? after : before)) * 1000 + time.millisecond;
}

int64_t FromUtc(const CalendarTime& time) {
  return ToSeconds(time) * 1000 + time.millisecond;
}

void SetClockForTests(std::optional<int64_t> now_ms) {
  test_clock = now_ms.value_or(kNoTestClock);
}

}  // namespace platform
