/*
 * Reads the calendars, events and series of an old database into an OldCalendar, with the titles
 * of what could not be taken over. Reader first finds the time zone in which the data were made,
 * then loads calendars and reminders, and last the events, which need all three. MakeEvent builds
 * what single events and series share, and Add puts the result into its calendar or among the
 * lost. WholeDays moves events that last whole days to the days of the zone in which the computer
 * is now.
 */
#include "engine/import/old_calendar.h"

#include <charconv>
#include <map>
#include <memory>
#include <set>
#include <tuple>

#include "engine/import/cfg_table.h"
#include "engine/import/old_data.h"
#include "engine/import/old_paths.h"
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/sql/connection.h"
#include "shared/text.h"
#include "shared/utf8.h"
#include "storage/calendar/calendar_provider.h"

namespace migration {
namespace {

using platform::sql::Statement;

// Seconds are negative before the start of the event, positive after it.
struct Reminder {
  int64_t event = 0, seconds_from_start = 0;
};
using Reminders = std::map<int64_t, Reminder>;  // by id

// Text that is not valid UTF-8 is taken to be in the old encoding.
std::string GetText(const Statement& row, int column) {
  const std::string_view text = row.GetText(column);
  return shared::IsUtf8(text) ? std::string(text) : DecodeOldText(text);
}

// A damaged file may say any number.
bool IsTime(int64_t seconds) {
  // The first moment of 9999 in UTC. Two numbers within these bounds can be added without an
  // overflow.
  constexpr int64_t kYear9999 = 253'370'764'800;
  return seconds > -kYear9999 && seconds < kYear9999;
}

// An impossible time becomes 0. Add looks at the raw start again, so that such an event is not
// stored under 1970.
int64_t GetSeconds(const Statement& row, int column) {
  const int64_t seconds = row.GetInt64(column);
  return IsTime(seconds) ? seconds : 0;
}

std::vector<int64_t> SplitNumbers(std::string_view text, char separator) {
  std::vector<int64_t> numbers;
  for (const std::string_view piece : shared::SplitAndTrim(text, separator)) {
    int64_t number = 0;
    const char* const end = piece.data() + piece.size();
    // A piece must be a number to its end: "5;x;7a;8" gives 5 and 8.
    if (!piece.empty() && std::from_chars(piece.data(), end, number).ptr == end) numbers.push_back(number);
  }
  return numbers;
}

// False: there is no such table, or it ends in a fault.
template <class F>
bool ForEachRow(platform::sql::Connection* connection, const char* query, F use) {
  const auto rows = connection->Prepare(query);
  while (rows && rows->Step()) use(*rows);
  // The loop ends in the same way after the last row and after a fault; only ok() tells them
  // apart. Rows used before a fault keep their effect.
  return rows && rows->ok();
}

void AddAlarms(const Reminders& reminders, int64_t event_id, const std::vector<int64_t>& ids, ical::Event* event) {
  // The set drops reminders that are listed twice.
  for (const int64_t id : std::set(ids.begin(), ids.end())) {
    const auto reminder = reminders.find(id);
    // A reminder that belongs to another event is passed over, even if this one lists its id.
    if (reminder != reminders.end() && reminder->second.event == event_id) {
      event->AddAlarm(reminder->second.seconds_from_start);
    }
  }
}

// The days of an event that lasts whole ones. They began at midnight where the computer stood; it may be elsewhere now.
class WholeDays {
 public:
  // Takes the times as stored, before MakeEvent moves them.
  WholeDays(int64_t start, int64_t end) {
    // From 00:00 to 23:59 are 86340 seconds; with the minute the rest is 0.
    const int64_t rest = (end - start + kMinute) % kDay;  // the last one ended a minute before midnight
    // The rest may lie an hour to either side, as a day on which summer time begins or ends has 23
    // or 25 hours. From 9:00 to 17:00 the rest is 28860, so that this did not begin at midnight.
    const bool began_at_midnight = std::min(rest, kDay - rest) <= kSummerTime + kMinute;
    // Whole days that do not begin at midnight here must have begun at one elsewhere.
    is_from_elsewhere_ = began_at_midnight && GetFirstMoment(start) != start;
  }

  // The first moment here of the day that began then.
  int64_t GetStart(int64_t time) const {
    return is_from_elsewhere_ ? ical::GetDayStart(GetMidnight(time)) : GetFirstMoment(time);
  }
  // Gives the day after the last one: 23:59 on 3 May leads to 4 May. An end at 00:00 on 4 May does
  // so too, since a minute later it is still that day.
  int64_t GetEnd(int64_t end) const { return GetStart(end + kMinute); }
  // Of the last day of a series, which may be given by its first or its last moment.
  int64_t GetLast(int64_t time) const {
    constexpr int64_t kQuarter = 900;  // by which zones differ
    // 23:59 plus a minute falls on a quarter of an hour in whatever zone, with a rest of 0 to 59
    // seconds; midnight plus a minute leaves 60.
    const bool is_last_moment = (time + kMinute) % kQuarter < kMinute;
    // A last moment is rounded up to the midnight that follows, and then one day is taken off.
    return is_from_elsewhere_ && is_last_moment ? ical::GetDayStart(GetMidnight(time + kMinute), -1) : GetStart(time);
  }

 private:
  static constexpr int64_t kMinute = 60, kSummerTime = 3600, kDay = 86400;

  static int64_t GetFirstMoment(int64_t time) {
    const platform::CalendarTime day = ical::ToWallClock(time, "");
    return ical::FromWallClock({.year = day.year, .month = day.month, .day = day.day}, "");
  }
  // That of Greenwich on the day that began then, wherever between Hawaii and New Zealand.
  static int64_t GetMidnight(int64_t time) {
    // The zone furthest ahead that this allows for. Midnight of 4 May in Shanghai is 16:00 UTC on
    // 3 May; 13:45 later it is 05:45 on 4 May, which is cut down to the right day. Hawaii, ten
    // hours behind, comes to 23:45 and stays within the day.
    constexpr int64_t kMostAhead = 13 * 3600 + 45 * 60;
    const int64_t latest = time + kMostAhead, rest = latest % kDay;
    // Before 1970 the remainder is negative, and cutting it off would round up.
    return latest - (rest < 0 ? rest + kDay : rest);
  }

  // Set once by the constructor; decides for all three methods how a day is found.
  bool is_from_elsewhere_ = false;
};

// "": nobody knows it.
std::string MakeRule(int64_t rate, const platform::CalendarTime& start) {
  static constexpr const char* kDays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  // The numbers are those stored in the column `rate`, 1 to 4.
  enum Rate { kYearly = 1, kMonthly, kDaily, kWeekly };
  switch (rate) {
    case kYearly:
      return "FREQ=YEARLY";
    case kMonthly:
      // `start` must be by the clock of the series: 07:00 on a Monday in Shanghai is still Sunday
      // in UTC, which would give the wrong day here and in the weekly rule.
      return "FREQ=MONTHLY;BYMONTHDAY=" + std::to_string(start.day);
    case kDaily:
      return "FREQ=DAILY";
    case kWeekly:
      return std::string("FREQ=WEEKLY;BYDAY=") + kDays[start.weekday];
    default:
      return "";
  }
}

class Reader {
 public:
  Reader(platform::sql::Connection* connection, OldCalendar* result) : connection_(connection), result_(*result) {}

  // False if a table was missing or ended in a fault. What could be read is in the result even so.
  bool Read() {
    FindZone();
    bool whole = ReadCatalogs();
    // The call stands before `whole`, so that it runs even when an earlier table failed.
    whole = ReadReminders() && whole;
    whole = ReadSingleEvents() && whole;
    return ReadSeries() && whole;
  }

 private:
  // Series go by the clock of where they were made, and whole days began at midnight there. Without any it is this
  // zone.
  void FindZone() {
    // Put to the vote: the starts of whole days are counted that fall on midnight here and there.
    // Three that start at 16:00 UTC give 3 to 0 for Asia/Shanghai on a computer in Berlin.
    constexpr char kHome[] = "Asia/Shanghai";
    int here = 0, at_home = 0;
    const auto is_midnight = [](int64_t time, const char* zone) {
      const platform::CalendarTime clock = ical::ToWallClock(time, zone);
      return clock.hour == 0 && clock.minute == 0;
    };
    // The result can be ignored, since a missing table makes ReadSingleEvents or ReadSeries fail
    // later.
    ForEachRow(connection_,
               "SELECT start FROM tb_nocycle_schedule WHERE allday<>0 UNION ALL "
               "SELECT start FROM tb_cycle_schedule WHERE allday<>0",
               [&](const Statement& row) {
                 here += is_midnight(GetSeconds(row, 0), "");
                 at_home += is_midnight(GetSeconds(row, 0), kHome);
               });
    // A tie, as when there are no whole days, leaves the local zone.
    zone_ = at_home > here ? kHome : ical::GetLocalZone();
  }

  bool ReadCatalogs() {
    return ForEachRow(connection_, "SELECT id,seq,name,color FROM tb_catalog", [this](const Statement& row) {
      constexpr uint32_t kOpaque = 0xFF000000;
      OldCalendar::Catalog& catalog = result_.catalogs.emplace_back();
      catalog.id = row.GetInt64(0);
      ical::CalendarMeta& calendar = catalog.calendar;
      calendar.AccountId = storage::kNoAccount;
      calendar.AccountType = 2;
      calendar.CalendarOrder = static_cast<int32_t>(row.GetInt64(1));
      calendar.DisplayName = GetText(row, 2);
      calendar.Color = static_cast<uint32_t>(row.GetInt64(3));
      // A colour without any opacity would be invisible: 0x003366CC becomes 0xFF3366CC.
      if ((calendar.Color & kOpaque) == 0) calendar.Color |= kOpaque;
      calendar.Privileges = storage::kLocalCalendar;
      // Made from the id alone, so that the name is the same at each import.
      calendar.CollectionName = "Zephyrine-" + std::to_string(catalog.id);
    });
  }

  bool ReadReminders() {
    // IS NOT also keeps rows in which `cycle` is NULL; <> would drop them.
    return ForEachRow(
        connection_, "SELECT id,refer,remindtype,timecnt FROM tb_notify WHERE cycle IS NOT 3",
        [this](const Statement& row) {
          constexpr int64_t kAfterStart = 2;
          const int64_t seconds = GetSeconds(row, 3);
          // A count of 900 becomes -900, a quarter of an hour before the start, unless the type
          // says after it.
          reminders_[row.GetInt64(0)] = {row.GetInt64(1), row.GetInt64(2) == kAfterStart ? seconds : -seconds};
        });
  }

  bool ReadSingleEvents() {
    // The first seven columns must stand in the same order as in ReadSeries, because MakeEvent and
    // Add go by their numbers. "end" is quoted as it is a keyword of SQL.
    return ForEachRow(connection_,
                      "SELECT id,subject,allday,start,catalog,content,createtime,reminders,\"end\" FROM "
                      "tb_nocycle_schedule WHERE bMeeting=0 AND cal=0",
                      [this](const Statement& row) {
                        const ical::EventPtr event = MakeEvent(row, "single", GetSeconds(row, 8));
                        // Separated by commas here, but by semicolons in a series.
                        AddAlarms(reminders_, row.GetInt64(0), SplitNumbers(row.GetText(7), ','), event.get());
                        Add(row, event);
                      });
  }

  bool ReadSeries() {
    return ForEachRow(
        connection_,
        "SELECT id,subject,allday,start,catalog,content,createtime,reminders,lastingtime,rate,\"end\","
        "skiptime FROM tb_cycle_schedule WHERE bMeeting=0 AND cal=0",
        [this](const Statement& row) {
          // A series stores how long one occurrence lasts; its column "end" says when the
          // repetition stops.
          const int64_t start = GetSeconds(row, 3), end = start + GetSeconds(row, 8);
          const ical::EventPtr event = MakeEvent(row, "series", end);
          // MakeEvent has already moved whole days to midnight here, so they are read by the local
          // clock, others by that of the series.
          event->RRule = MakeRule(row.GetInt64(9), ical::ToWallClock(event->DTStart, event->AllDay ? "" : zone_));
          if (event->RRule.empty()) {
            LOG(INFO) << "Migration unknow calendar cycle: " << row.GetText(9);
            // Without its rule it would come over as a single event, so it is reported instead.
            return result_.lost.push_back(event->Summary);
          }
          // WholeDays gets the stored times: those in the event have been moved and no longer show
          // that they came from elsewhere.
          AddDates(GetSeconds(row, 10), SplitNumbers(row.GetText(11), ';'), WholeDays(start, end), event.get());
          AddAlarms(reminders_, row.GetInt64(0), SplitNumbers(row.GetText(7), ';'), event.get());
          Add(row, event);
        });
  }

  // What both tables have, in the first columns.
  ical::EventPtr MakeEvent(const Statement& row, const char* table, int64_t end) const {
    const auto event = std::make_shared<ical::Event>();
    event->Summary = GetText(row, 1);
    event->AllDay = row.GetInt64(2) != 0;
    event->DTStart = GetSeconds(row, 3);
    event->DTEnd = end;
    event->Description = GetText(row, 5);
    const int64_t created = GetSeconds(row, 6);
    // The UID below uses `created` itself, not this substitute, which would differ from one import
    // to the next.
    event->created = created > 0 ? created : now_;
    event->TimeStamp = now_;
    // The same each time, so that it is known when it comes again.
    event->Uid = MakeLastingUid(table + ("\n" + std::to_string(row.GetInt64(0))) + '\n' + std::to_string(created) +
                                '\n' + std::to_string(event->DTStart) + '\n' + event->Summary);
    // Comes after the UID, which would otherwise depend on the zone of the computer.
    if (event->AllDay) {
      const WholeDays days(event->DTStart, end);
      event->DTStart = days.GetStart(event->DTStart);
      // Lasts one day at least, whatever the stored end says.
      event->DTEnd = std::max(days.GetEnd(end), ical::GetDayStart(event->DTStart, 1));
    }
    // A damaged end may lie before the start.
    event->DTEnd = std::max(event->DTEnd, event->DTStart);
    return event;
  }

  // On which a series ends, and which it leaves out.
  void AddDates(int64_t end, const std::vector<int64_t>& skipped, const WholeDays& days, ical::Event* event) const {
    const auto get_date = [](int64_t day) { return ical::FormatDate(ical::ToWallClock(day, "")); };
    // Without an end the series goes on for ever.
    if (end > 0) {
      event->RRule += ";UNTIL=" + (event->AllDay ? get_date(days.GetLast(end))
                                                 : ical::FormatDateTime(ical::ToWallClock(end, zone_)));
    }
    for (const int64_t time : skipped) {
      // SplitNumbers lets any number through, unlike GetSeconds.
      if (!IsTime(time)) continue;
      // An exception works only if it matches the start of an occurrence exactly, hence the
      // correction by GetOccurrence.
      event->ExDate.push_back(event->AllDay ? get_date(days.GetStart(time))
                                            : ical::FormatUtc(GetOccurrence(event->DTStart, time)));
    }
    // Whole days are plain dates and get no zone.
    if (!event->AllDay) event->TimeZone = zone_;
  }

  // Of a series that begins then. Where it was made, summer time may have begun on another day, or never.
  int64_t GetOccurrence(int64_t start, int64_t time) const {
    constexpr int64_t kSummerTime = 3600;
    const platform::CalendarTime clock = ical::ToWallClock(start, zone_);
    platform::CalendarTime there = ical::ToWallClock(time, zone_);
    // Keeps the date of the skipped time but takes the clock of the start. In a series at 09:00,
    // one skipped at 10:00 becomes 09:00 on that day.
    std::tie(there.hour, there.minute, there.second) = std::tie(clock.hour, clock.minute, clock.second);
    const int64_t found = ical::FromWallClock(there, zone_);
    // Only a difference of exactly one hour is put down to summer time; otherwise the stored time
    // stands.
    return std::abs(found - time) == kSummerTime ? found : time;
  }

  void Add(const Statement& row, const ical::EventPtr& event) {
    const auto found = std::ranges::find(result_.catalogs, row.GetInt64(4), &OldCalendar::Catalog::id);
    // Called when the event is complete, as the text made here is a test of whether it can be
    // written at all.
    if (found == result_.catalogs.end() || !IsTime(row.GetInt64(3)) || event->ToICalString().empty()) {
      return result_.lost.push_back(event->Summary);
    }
    found->events.push_back(event);
  }

  platform::sql::Connection* const connection_;
  OldCalendar& result_;
  // Taken once, so that the events of one import carry the same stamp.
  const int64_t now_ = platform::NowSeconds();
  // Empty until FindZone has run.
  std::string zone_;
  Reminders reminders_;
};

}  // namespace

bool ReadOldCalendar(const std::string& file, OldCalendar* result) {
  platform::sql::Connection connection;
  if (!OpenOldDatabase(file, &connection)) return false;
  // The database could be opened but not read to its end, so its name joins the lost ones and the
  // result still counts.
  if (!Reader(&connection, result).Read()) result->lost.push_back("schd.sdb");
  return true;
}

}  // namespace migration
