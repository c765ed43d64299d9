#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "entity/account.h"
#include "entity/ical.h"
#include "platform/base/time.h"
#include "shared/error.h"
#include "ui/utils/cache_util.h"

namespace ui {

class TimeBox;

// What the windows of the calendar share. Months count from 1, weekdays from Sunday = 0; days and hours are those of
// this computer's zone. UI thread.
//
//   calendar_util.cpp      days, texts and colours
//   calendar_refresh.cpp   what needs the client's data
namespace CalendarUtil {

using Time = platform::CalendarTime;

// Days.
Time ToLocalExploded(int64_t seconds);
int64_t LocalTime(int year, int month, int day, int hour, int minute, int second);
int64_t NextDayStart(int year, int month, int day);  // the midnights around that day
int64_t PreviousDayStart(int year, int month, int day);
bool IsSameDay(const Time& a, const Time& b);
int CompareDate(const Time& a, const Time& b);  // below 0: a is earlier
int CompareDateTime(const Time& a, const Time& b);
int TimeToSlot(int hour, int minute);                      // the half hour at or after it, as in TimeChooser
void SetDefaultStartSlot(TimeBox* box, const Time& date);  // where its list opens: today the next half hour, else 9:00

// Texts.
std::string GetTitle(const ical::Event& event);  // or that it has none
std::string GetWeekName(int weekday);            // "一"; "" beyond 6
std::string GetWeekdayName(int weekday);         // "星期一"
std::string FormatDate(int year, int month, int day);
std::string FormatMonthDay(int month, int day);
std::string FormatHourMinute(int hour, int minute);                // "09:30", or "上午9:30" as the user likes it
std::string FormatHourMinuteShort(int hour, int minute);           // "9:30", or the same
std::string FormatSpan(int64_t start, int64_t end, bool all_day);  // of an event, with as little as says it all

std::string FormatMoment(int64_t start, bool all_day);  // "今天 9:30", "明天", "5月14日 9:30"

enum ReminderPreset { kNeverChosen, kNoReminder, kOnTime, k10Minutes, k30Minutes, k1Hour, k1Day, k1Week, kOwnDesign };
std::string ReminderToText(const ical::Alarm& reminder, ReminderPreset* preset);

enum RepeatKind { kOwnRule, kNoRepeat, kDaily, kWorkdays, kWeekly, kMonthly, kYearly };
// False: a rule that has no short text. `until` is its UNTIL value as written.
bool GetRRuleText(const std::string& rule, const Time& start, std::string* text, std::string* until, RepeatKind* kind);

// Colours are 32-bit ARGB.
struct ColorParts {
  uint8_t a = 0, r = 0, g = 0, b = 0;
};
uint32_t PackColor(ColorParts parts);
ColorParts UnpackColor(uint32_t argb);

// What may be done, by the privileges of a calendar and the methods that its server allows.
struct CalendarPermission {
  bool modify = false, remove = false;
};
struct EventPermission {
  bool create = false, modify = false, remove = false;
};
bool CanCreateCalendar(int64_t account_options);
CalendarPermission GetCalendarPermission(int64_t account_options, uint32_t privileges);
EventPermission GetEventPermission(uint32_t privileges);
EventPermission GetEventPermissionById(int64_t calendar);  // nothing in one that is gone

// Accounts and calendars.
// On its server; with `use_switch` only when the user wants it, too.
bool HasCalendar(const entity::AccountConfig& config, bool use_switch);
std::set<int64_t> GetCalendarAccounts();  // with calendars that the user wants
std::set<int64_t> GetCalendarIds(bool only_calendar_accounts, bool only_shown);
// Where the last one went; before that, one that is in step with a server goes before those of this computer. 0: none.
int64_t GetCalendarForNewEvents();
void SetCalendarForNewEvents(int64_t calendar);
void SortCalendars(CalendarCacheUtil::Calendars* calendars);  // festivals last, the others by falling id
uint32_t GetCalendarColor(int64_t calendar);                  // opaque white for one that is gone
std::string GetLocalAccountName();                            // the owner of those that belong to no account
std::string GetAccountName(const entity::AccountMeta& account);

// What is stored, the caches, the page and the reminders are brought in line.
enum RefreshMask { kRefreshEvents = 1, kRefreshReminders = 2, kRefreshAll = 255 };
void Refresh(int mask);
void RefreshCalendarEvents();
void RefreshCalendarList();                      // and the events
void ShowHoursInPage(const ical::Event& event);  // that was just stored; the week and the day are scrolled there
// The page takes it away, and has it deleted unless the user brings it back. False: the page is not there.
bool RemoveInPage(int64_t event, int64_t occurrence_start, bool whole_series);
void EndWaitingRemoval();  // what the page has taken away goes now
void NotifySettingsCalendars();
void ReloadCalendars();  // from the database: other parts have changed them
void SetCalendarVisible(int64_t calendar, bool visible);

// The servers.
using SyncCallback = std::function<void(const shared::ErrorPtr& error)>;
void SyncCalendarOfCalendar(int64_t calendar);             // in a while: more changes may follow
void SyncAccountCalendars(int64_t account, bool delayed);  // nothing for the calendars that belong to none

}  // namespace CalendarUtil
}  // namespace ui
