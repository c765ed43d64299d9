/*
 * Lays down the columns of the calendar tables, ties them to members of the records they hold, and
 * creates the tables with their indexes and cleanup triggers. Each constexpr array goes to a
 * RecordTable; a column's bind writes a value into a statement and its read takes it back. The
 * helpers replace one or both where the stored form differs from the member, as with whole days
 * and lists of dates. Deletion runs along the triggers: a calendar takes its events, and an event
 * its attendees, reminders and alerts. CalendarsTable must be created before EventBaseTable, which
 * hangs a trigger on it.
 */
#include "storage/calendar/calendar_tables.h"

#include "entity/ical_zone.h"

namespace storage {
namespace {

using ical::CalendarMeta;
// An INTEGER PRIMARY KEY is SQLite's own row number: where NULL is bound to it, SQLite picks the
// number itself. D1 to D8 have no member here, so nothing of the record depends on them.
constexpr RecordColumn<CalendarMeta> kCalendarColumns[] = {
    MapNumberOrNull<CalendarMeta, &CalendarMeta::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<CalendarMeta, &CalendarMeta::CollectionName>("CollectionName", "TEXT NOT NULL"),
    MapColumn<CalendarMeta, &CalendarMeta::AccountId>("AccountId", "INTEGER NOT NULL"),
    MapColumn<CalendarMeta, &CalendarMeta::AccountType>("AccountType", "INTEGER NOT NULL"),
    MapColumn<CalendarMeta, &CalendarMeta::SyncId>("SyncId", "TEXT"),
    MapColumn<CalendarMeta, &CalendarMeta::DisplayName>("DisplayName", "TEXT"),
    MapColumn<CalendarMeta, &CalendarMeta::CalendarOrder>("CalendarOrder", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Description>("Description", "TEXT"),
    MapColumn<CalendarMeta, &CalendarMeta::TimeZone>("TimeZone", "TEXT"),
    MapColumn<CalendarMeta, &CalendarMeta::OwnerAccount>("OwnerAccount", "TEXT"),
    MapColumn<CalendarMeta, &CalendarMeta::Privileges>("Privileges", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Color>("Color", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::CanPartiallyUpdate>("CanPartiallyUpdate", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Visible>("Visible", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::IsPrimary>("IsPrimary", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Dirty>("Dirty", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Deleted>("Deleted", "INTEGER"),
    MapColumn<CalendarMeta, &CalendarMeta::Raw>("Raw", "TEXT"),
    MapUnused<CalendarMeta>("D1", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D2", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D3", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D4", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D5", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D6", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D7", "TEXT DEFAULT NULL"),
    MapUnused<CalendarMeta>("D8", "TEXT DEFAULT NULL"),
};

using ical::Event;

// For finding events by time: a series is never over.
int64_t GetLastKnownEnd(const Event& event) {
  // A search that asks for events ending after some moment still finds a series that began years
  // ago, as INT64_MAX lies behind every time. A change that also holds for the days behind it
  // counts as a series here, although it has no rule of its own.
  return event.IsRecurring() || event.and_following ? INT64_MAX : event.GetEndTime();
}

// Whole days are stored as midnights of Greenwich, which are the same day wherever the computer goes.
template <int64_t Event::*member>
constexpr RecordColumn<Event> MapTimeOrDay(const char* name) {
  // Only bind is replaced. Reading yields the stored midnight as it is, and the read of MapAllDay
  // turns it back into the start of the local day.
  RecordColumn<Event> column = MapColumn<Event, member>(name, "BIGINT");
  column.bind = [](Statement* statement, int index, const Event& event) {
    // A whole day with the number 20,000 is stored as 20,000 * 86,400 = 1,728,000,000. Zero means
    // that there is no time and stays zero; events with hours are stored unchanged.
    const int64_t time = event.*member;
    return statement->BindInt64(index, event.AllDay && time != 0 ? ical::GetDayNumber(time) * 86'400 : time);
  };
  return column;
}

// Stands behind the times.
constexpr RecordColumn<Event> MapAllDay() {
  // Its read rewrites DTStart and DTEnd in place, so both must have been read already. If this
  // column came before them, they would be overwritten with the raw Greenwich midnights.
  RecordColumn<Event> column = MapColumn<Event, &Event::AllDay>("AllDay", "INTEGER NOT NULL DEFAULT 0");
  column.read = [](const Statement& statement, int index, Event* event) {
    ReadMember(statement, index, &event->AllDay);
    if (!event->AllDay) return;
    event->DTStart = ical::GetDayStart(event->DTStart);
    // An end of zero stands for none. Converted, it would become a real day around 1970.
    if (event->DTEnd != 0) event->DTEnd = ical::GetDayStart(event->DTEnd);
  };
  return column;
}

constexpr RecordColumn<Event> MapLastKnownEnd() {
  // Has no member: the value is worked out from the event whenever a row is bound, so nobody has
  // to keep it up to date by hand. It is not turned into a midnight of Greenwich, so for whole
  // days it may differ from DTEnd by the offset of the zone.
  RecordColumn<Event> column = MapUnused<Event>("LastKnownEnd", "BIGINT");
  column.bind = [](Statement* statement, int index, const Event& event) {
    return statement->BindInt64(index, GetLastKnownEnd(event));
  };
  return column;
}

// A list of dates, joined with "|".
template <std::vector<std::string> Event::*member>
constexpr RecordColumn<Event> MapDates(const char* name) {
  // Empty dates are dropped in both directions, so a list may come back shorter than it was, but
  // never with an empty entry.
  return {name, "TEXT", kEveryKind,
          [](Statement* statement, int index, const Event& event) {
            std::string text;
            for (const std::string& date : event.*member) {
              if (!date.empty()) text += (text.empty() ? "" : "|") + date;
            }
            return statement->BindText(index, text);
          },
          [](const Statement& statement, int column, Event* event) {
            std::string_view text = statement.GetText(column);
            // The list is cleared first, because the event may have been filled before and the
            // dates would pile up.
            for ((event->*member).clear(); !text.empty();) {
              // Without another bar find gives npos, which is capped to the length of the rest.
              // "A||B" gives A, then an empty piece that is skipped, then B.
              const size_t end = std::min(text.find('|'), text.size());
              if (end > 0) (event->*member).emplace_back(text.substr(0, end));
              // Takes the bar away too, but not more than there is: behind the last date there is
              // no bar, and removing more than the rest is undefined.
              text.remove_prefix(std::min(end + 1, text.size()));
            }
          }};
}

// The times stand before AllDay, whose read needs them. sequence and and_following live in D1 and
// D2, which are TEXT: SQLite keeps such numbers as text, so a comparison in SQL needs a cast,
// since '10' sorts before '9'.
constexpr RecordColumn<Event> kEventColumns[] = {
    MapNumberOrNull<Event, &Event::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<Event, &Event::CalendarId>("CalendarId", "INTEGER"),
    MapColumn<Event, &Event::Uid>("Uid", "TEXT NOT NULL"),
    MapColumn<Event, &Event::HRef>("HRef", "TEXT"),
    MapColumn<Event, &Event::ETag>("ETag", "TEXT"),
    MapColumn<Event, &Event::Summary>("Summary", "TEXT"),
    MapColumn<Event, &Event::Location>("Location", "TEXT"),
    MapColumn<Event, &Event::Description>("Description", "TEXT"),
    MapColumn<Event, &Event::Status>("Status", "INTEGER"),
    MapColumn<Event, &Event::SelfAttendeeStatus>("SelfAttendeeStatus", "INTEGER"),
    MapTimeOrDay<&Event::DTStart>("DTStart"),
    MapTimeOrDay<&Event::DTEnd>("DTEnd"),
    MapLastKnownEnd(),
    MapColumn<Event, &Event::TimeStamp>("TimeStamp", "BIGINT"),
    MapColumn<Event, &Event::RecurrenceID>("RecurrenceID", "BIGINT"),
    MapColumn<Event, &Event::OriginalID>("OriginalID", "INTEGER"),
    MapAllDay(),
    MapColumn<Event, &Event::TransparentType>("TransparentType", "INTEGER NOT NULL DEFAULT 0"),
    MapColumn<Event, &Event::Dirty>("Dirty", "INTEGER NOT NULL DEFAULT 0"),
    MapColumn<Event, &Event::Deleted>("Deleted", "INTEGER NOT NULL DEFAULT 0"),
    MapColumn<Event, &Event::HasAlarm>("HasAlarm", "INTEGER NOT NULL DEFAULT 0"),
    MapColumn<Event, &Event::HasAttendee>("HasAttendee", "INTEGER NOT NULL DEFAULT 0"),
    MapColumn<Event, &Event::TimeZone>("TimeZone", "TEXT"),
    MapColumn<Event, &Event::Duration>("Duration", "TEXT"),
    MapColumn<Event, &Event::RRule>("RRule", "TEXT"),
    MapDates<&Event::RDate>("RDate"),
    MapColumn<Event, &Event::ExRule>("ExRule", "TEXT"),
    MapDates<&Event::ExDate>("ExDate"),
    MapColumn<Event, &Event::Organizer>("Organizer", "TEXT"),
    MapColumn<Event, &Event::Raw>("Raw", "TEXT"),
    MapColumn<Event, &Event::sequence>("D1", "TEXT"),
    MapNumberOrNull<Event, &Event::and_following>("D2", "TEXT"),
    MapUnused<Event>("D3", "TEXT"),
    MapUnused<Event>("D4", "TEXT"),
    MapUnused<Event>("D5", "TEXT"),
    MapUnused<Event>("D6", "TEXT"),
    MapUnused<Event>("D7", "TEXT"),
    MapUnused<Event>("D8", "TEXT"),
};

using ical::Alarm;
// EventId is what EventsCleanup goes by when the event is deleted, so it may not be NULL.
constexpr RecordColumn<Alarm> kReminderColumns[] = {
    MapNumberOrNull<Alarm, &Alarm::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<Alarm, &Alarm::EventId>("EventId", "INTEGER NOT NULL"),
    MapColumn<Alarm, &Alarm::Timestamp>("Timestamp", "BIGINT"),
    MapColumn<Alarm, &Alarm::TriggerType>("TriggerType", "INTEGER NOT NULL"),
    MapColumn<Alarm, &Alarm::Method>("Method", "INTEGER NOT NULL"),
    MapColumn<Alarm, &Alarm::Uid>("Uid", "TEXT NOT NULL"),
    MapColumn<Alarm, &Alarm::AlarmTime>("AlarmTime", "BIGINT"),
};

using ical::Alert;
// Points to both its event and its reminder, and goes when either of them is deleted.
constexpr RecordColumn<Alert> kAlertColumns[] = {
    MapNumberOrNull<Alert, &Alert::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<Alert, &Alert::EventId>("EventId", "INTEGER"),
    MapColumn<Alert, &Alert::ReminderId>("ReminderId", "INTEGER"),
    MapColumn<Alert, &Alert::Begin>("Begin", "INTEGER"),
    MapColumn<Alert, &Alert::End>("End", "INTEGER"),
    MapColumn<Alert, &Alert::AlarmTime>("AlarmTime", "INTEGER"),
    MapColumn<Alert, &Alert::State>("State", "INTEGER"),
};

using ical::Attendee;
constexpr RecordColumn<Attendee> kAttendeeColumns[] = {
    MapNumberOrNull<Attendee, &Attendee::Id>("Id", "INTEGER PRIMARY KEY"),
    MapColumn<Attendee, &Attendee::EventId>("EventId", "INTEGER NOT NULL"),
    MapColumn<Attendee, &Attendee::Name>("Name", "TEXT"),
    MapColumn<Attendee, &Attendee::Email>("Email", "TEXT"),
    MapColumn<Attendee, &Attendee::Status>("Status", "INTEGER"),
    MapUnused<Attendee>("Relationship", "INTEGER"),
    MapColumn<Attendee, &Attendee::Role>("Role", "INTEGER"),
};

}  // namespace

CalendarsTable::CalendarsTable(Connection2* connection) : RecordTable(connection, "Calendars", kCalendarColumns) {}

bool CalendarsTable::CreateTable() {
  // The trigger may name Events before that table exists, because SQLite looks up the names in its
  // body only when it fires. Each event deleted here fires EventsCleanup in turn.
  return CreateColumns() && connection()->Execute(
                                "CREATE TRIGGER IF NOT EXISTS CalendarsCleanup DELETE ON Calendars BEGIN "
                                "DELETE FROM Events WHERE CalendarId=old.Id;END");
}

EventsTable::EventsTable(Connection2* connection) : RecordTable(connection, "Events", kEventColumns) {}

bool EventsTable::CreateTable() {
  // Stops at the first step that fails. The index on OriginalID and RecurrenceID also serves a
  // search for OriginalID alone. The trigger does not touch rows whose OriginalID names the
  // deleted event.
  return CreateColumns() && CreateIndex({"CalendarId"}) && CreateIndex({"Uid"}) && CreateIndex({"DTStart"}) &&
         CreateIndex({"OriginalID", "RecurrenceID"}) &&
         connection()->Execute(
             "CREATE TRIGGER IF NOT EXISTS EventsCleanup DELETE ON Events BEGIN DELETE FROM Attendees WHERE "
             "EventId=old.Id;DELETE FROM Reminders WHERE EventId=old.Id;DELETE FROM Alerts WHERE EventId=old.Id;END");
}

bool EventBaseTable::CreateTable() {
  // The trigger sits on Calendars, which must exist by now, or SQLite refuses to create it.
  // Nothing here ties a row to Events, so it outlasts the deletion of its event and goes with the
  // calendar.
  return connection()->Execute(
      "CREATE TABLE IF NOT EXISTS EventBase(CalendarId INTEGER,Uid TEXT,Raw TEXT,PRIMARY KEY(CalendarId,Uid));"
      "CREATE TRIGGER IF NOT EXISTS EventBaseCleanup DELETE ON Calendars BEGIN "
      "DELETE FROM EventBase WHERE CalendarId=old.Id;END");
}

RemindersTable::RemindersTable(Connection2* connection) : RecordTable(connection, "Reminders", kReminderColumns) {}

bool RemindersTable::CreateTable() {
  return CreateColumns() && CreateIndex({"EventId"}) &&
         connection()->Execute(
             "CREATE TRIGGER IF NOT EXISTS RemindersCleanup DELETE ON Reminders BEGIN "
             "DELETE FROM Alerts WHERE ReminderId=old.Id;END");
}

AlertsTable::AlertsTable(Connection2* connection) : RecordTable(connection, "Alerts", kAlertColumns) {}

bool AlertsTable::CreateTable() {
  // The extra text begins with a comma because it continues the list of columns. One event has one
  // alert for each alarm time and begin: two reminders of event 7 that are both due at 1,000 for
  // the occurrence at 1,600 collide, although their ReminderId differs.
  return CreateColumns("main", ",UNIQUE(AlarmTime,Begin,EventId)") && CreateIndex({"EventId"}) &&
         CreateIndex({"ReminderId"});
}

AttendeesTable::AttendeesTable(Connection2* connection) : RecordTable(connection, "Attendees", kAttendeeColumns) {}

bool AttendeesTable::CreateTable() {
  // EventsCleanup looks for attendees by EventId at each deleted event; without the index it would
  // read the whole table each time.
  return CreateColumns() && CreateIndex({"EventId"});
}

}  // namespace storage
