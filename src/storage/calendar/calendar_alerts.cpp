/*
 * Turns reminders into rows of alerts for a span of time, then reads, moves and deletes those
 * rows. GenerateAlerts gathers what it needs before it writes, then calls WriteAlerts for each
 * event within one savepoint. GetDueAlerts hands out what is due and tells how long to wait for
 * the next.
 */
#include <ranges>

#include "entity/event_instances.h"
#include "storage/base/for_each.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_tables.h"

namespace storage {
namespace {

constexpr int64_t kDay = 86400;
// Of one event. An invitation may ask for one each second, a thousand times.
constexpr size_t kMostAlarms = 20;

}  // namespace

bool CalendarProvider::GenerateAlerts(int64_t from, int64_t to) {
  // Events of whole days may ring at another time than stored, if the computer has moved to another zone.
  const StatementPtr ringing = connection_->Prepare(
      "SELECT DISTINCT EventId FROM Reminders WHERE AlarmTime=0 OR (AlarmTime>=? AND AlarmTime<?) ORDER BY EventId");
  std::vector<int64_t> event_ids;
  std::map<int64_t, std::vector<int64_t>> replaced;
  std::map<int64_t, std::vector<std::string>> following;
  std::vector<ical::CalendarMetaPtr> calendars;
  // The search is a day wider on both sides; WriteAlerts applies the exact range, from `from` up
  // to but without `to`.
  if (!ringing || !BindValues(ringing.get(), 0, from - kDay, to + kDay) ||
      !ReadRows(ringing.get(), [&](const Statement& row) { event_ids.push_back(row.GetInt64(0)); }) ||
      !GetExceptionMap(0, &replaced) || !GetFollowing(from - kDay, to + 8 * kDay, &replaced, &following) ||
      !GetCalendars(RowScope::kAll, &calendars)) {
    return false;
  }
  std::set<int64_t> deleted_calendars;
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    if (calendar->Deleted) deleted_calendars.insert(calendar->Id);
  }
  return connection_->RunInSavepoint([&] {
    // The first failure ends the loop and undoes the alerts of all events. Deleted events and
    // those of deleted calendars count as done, so they do not stop it.
    return std::ranges::all_of(event_ids, [&](int64_t id) {
      ical::Event event;
      event.Id = id;
      if (!GetEvent(&event)) return false;
      if (const auto dates = following.find(id); dates != following.end()) event.RDate = dates->second;
      return event.Deleted || deleted_calendars.contains(event.CalendarId) ||
             WriteAlerts(event, from, to, replaced[id]);
    });
  });
}

bool CalendarProvider::WriteAlerts(const ical::Event& event, int64_t from, int64_t to,
                                   const std::vector<int64_t>& replaced) {
  if (event.Status == ical::kCancelledEvent) return true;
  // A row that conflicts with one already there is left out without an error.
  const StatementPtr statement = alerts_->PrepareInsertRecord(InsertMode::kIgnore);
  if (!statement) return false;
  std::map<int64_t, int> written;  // by day
  for (const ical::Alarm& alarm : event.alarms | std::views::take(kMostAlarms)) {
    // The last second of the range is to - 1: for 0 to 86400 it is 86399.
    const auto times = shared::GetAlarmTimes(event, {from, to - 1}, {alarm.Timestamp, alarm.TriggerType}, replaced);
    for (const auto& [time, instance] : times) {
      // The count is shared by all alarms of the event and includes inserts that were ignored.
      // Days change at multiples of 86400: 172799 is in day 1, 172800 in day 2. Later times may
      // fall on another day, so the loop goes on.
      if (++written[time / kDay] > shared::kMostOfDay) continue;
      const ical::Alert alert = {
          .EventId = event.Id, .ReminderId = alarm.Id, .Begin = instance.start, .End = instance.end, .AlarmTime = time};
      // SQLite refuses new values for a statement that has run and was not reset.
      statement->Reset();
      if (!alerts_->BindRecord(statement.get(), alert) || !statement->Run()) return false;
    }
  }
  return true;
}

bool CalendarProvider::GetDueAlerts(int64_t now, std::vector<ical::Alert>* alerts, int64_t* seconds_to_next) {
  *seconds_to_next = 0;
  if (!alerts_->ReadRecords("WHERE AlarmTime<=? ORDER BY AlarmTime", alerts, now)) return false;
  // Both markers are ?1, so one bind is enough. At 1000, with the next alert at 1060, the answer
  // is 60. With no later alert MIN still gives a row, holding NULL, which SQLite reads as the
  // number 0; a later alert gives at least 1.
  const StatementPtr next = alerts_->PrepareSelect({"MIN(AlarmTime)-?1"}, "WHERE AlarmTime>?1");
  return next && next->BindInt64(0, now) && ReadFirstValue(next.get(), seconds_to_next);
}

bool CalendarProvider::DeletePendingAlerts(int64_t from) {
  // Alerts whose State is not 0 keep their rows, even when their time lies in the range.
  return RunWith(alerts_->PrepareDelete("WHERE AlarmTime>=? AND State=0").get(), from);
}

bool CalendarProvider::UpdateAlert(const ical::Alert& alert) {
  // Two alerts of one occurrence, put off to the same time, become one.
  const StatementPtr statement = connection_->Prepare("UPDATE OR REPLACE Alerts SET AlarmTime=?,State=? WHERE Id=?");
  return RunWith(statement.get(), alert.AlarmTime, alert.State, alert.Id);
}

bool CalendarProvider::DeleteAlerts(const std::set<int64_t>& alert_ids) {
  // One statement serves all ids; RunWith answers false if it could not be prepared.
  const StatementPtr statement = alerts_->PrepareDeleteByKey();
  return ForEachInSavepoint(connection_, statement.get(), alert_ids,
                            [&](int64_t id) { return RunWith(statement.get(), id); });
}

}  // namespace storage
