#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/window/events.h"

// The calendar's questions. The callbacks come in a task. UI thread.
namespace ui {

enum RecurrenceAnswer { kNoChoice = 0, kOnlyThis = 1, kWholeSeries = 3 };
// Whether a change (`modify`) or a deletion is for one occurrence or for all.
void ShowRecurrenceChoice(platform::WindowId owner, bool modify, std::function<void(RecurrenceAnswer answer)> answered);

// Whether a calendar goes with its events.
void ShowCalendarDeletePrompt(platform::WindowId owner, const std::string& name,
                              std::function<void(bool remove)> answered);

// Why the calendars of an account are not synchronised, by GetCalendarSyncErrorSource, and what the user can do about
// it. `retried` runs before the next attempt begins.
void ShowCalendarTrouble(int64_t account, const std::string& source, std::function<void()> retried);

}  // namespace ui
