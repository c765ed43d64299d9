#pragma once

#include <cstdint>
#include <optional>

namespace platform {

int64_t NowMs();  // UTC since 1970
int64_t NowSeconds();
int64_t TicksMs();         // steady: for durations and time-outs
int64_t ProcessStartMs();  // as NowMs

struct CalendarTime {
  int year = 1970, month = 1, day = 1, weekday = 4;  // 0 Sunday
  int hour = 0, minute = 0, second = 0, millisecond = 0;
};
CalendarTime ToLocal(int64_t ms);
CalendarTime ToUtc(int64_t ms);
// By that date's rules; day 32 is the next month's first; weekday is not read.
int64_t FromLocal(const CalendarTime& time);
int64_t FromUtc(const CalendarTime& time);

void SetClockForTests(std::optional<int64_t> now_ms);  // NowMs stands still; TicksMs and timers go on

}  // namespace platform
