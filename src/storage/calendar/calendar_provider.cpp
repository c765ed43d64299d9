/*
 * Stores calendars and events in SQL tables, with the attendees, reminders and alerts of an event
 * in tables of their own. Saving runs in a savepoint: first the event is brought in line with its
 * stored row and its series, then its row is written, then the parts that need its Id. Dirty marks
 * changes made here, HRef and ETag tie an event to its file on the server. Calls named Remove keep
 * a row that has an HRef and mark it Deleted, while those named Delete take rows out at once.
 */
#include "storage/calendar/calendar_provider.h"

#include "entity/event_instances.h"
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/ascii.h"
#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/base/connection.h"
#include "storage/calendar/calendar_tables.h"

namespace storage {
namespace {

using ical::CalendarMeta;
using ical::Event;
using ical::EventPtr;

constexpr int64_t kDay = 86'400;
const std::string kSeries = "(Id=? OR OriginalID=?)";  // an event with its exceptions: bind its id twice
// The plus keeps the index of the calendars, which may have thousands of events, out of it.
const std::string kOfAccountByUid = "+CalendarId IN (SELECT Id FROM Calendars WHERE AccountId=?) AND Uid=?";

// A series of whole days has dates, any other one times. It may have become the other kind since.
void NameOccurrence(bool by_date, Event* exception) {
  constexpr char kName[] = "RECURRENCE-ID";
  std::optional<std::vector<ical::Component>> stored = ical::ParseComponents(exception->Raw);
  const ical::ContentLine* const old = stored && !stored->empty() ? stored->front().Find(kName) : nullptr;
  const std::string time = ical::FormatUtc(exception->RecurrenceID), date = time.substr(0, 8);
  // A date such as 20240105 has 8 characters and a time has more, so the length tells which kind
  // the old line is. If that already fits, or there is no line, Raw stays untouched.
  if (!old || (old->value().size() == date.size()) == by_date) return;
  ical::ContentLine line(kName, by_date ? date : time);
  if (by_date) line.SetParameter("VALUE", "DATE");
  line.SetParameter("RANGE", old->GetParameter("RANGE"));
  // old points into the component, so its RANGE has to be read before the line is replaced.
  stored->front().Replace(kName, {line});
  exception->Raw = stored->front().Write();
}

// What the server has is marked, the rest deleted. None of them rings any more.
template <class... T>
bool RemoveEvents(Connection2* connection, const std::string& condition, const T&... values) {
  // The condition is put behind the SQL, and the values are bound anew for each statement. One
  // with OR needs its own parentheses, as kSeries has: behind HRef='' AND, the part after a bare
  // OR would delete rows whatever their HRef.
  const auto run = [&](const std::string& sql) {
    return RunWith(connection->Prepare(sql + condition).get(), values...);
  };
  return connection->RunInSavepoint([&] {
    return run("DELETE FROM Events WHERE HRef='' AND ") && run("UPDATE Events SET Deleted=1 WHERE ") &&
           RunWith(connection
                       ->Prepare("DELETE FROM Alerts WHERE EventId IN (SELECT Id FROM Events WHERE " + condition + ")")
                       .get(),
                   values...);
  });
}

}  // namespace

CalendarProvider::CalendarProvider(Connection2* connection)
    : connection_(connection),
      alerts_(std::make_unique<AlertsTable>(connection)),
      attendees_(std::make_unique<AttendeesTable>(connection)),
      events_(std::make_unique<EventsTable>(connection)),
      bases_(std::make_unique<EventBaseTable>(connection)),
      reminders_(std::make_unique<RemindersTable>(connection)),
      calendars_(std::make_unique<CalendarsTable>(connection)) {}

CalendarProvider::~CalendarProvider() = default;

bool CalendarProvider::Initialize() {
  return alerts_->CreateTable() && attendees_->CreateTable() && events_->CreateTable() && reminders_->CreateTable() &&
         calendars_->CreateTable() && bases_->CreateTable() && connection_->RegisterInSetFunction();
}

bool CalendarProvider::GetCalendars(RowScope scope, std::vector<ical::CalendarMetaPtr>* calendars) {
  return calendars_->ReadRecords(scope == RowScope::kLive ? "WHERE Deleted=0" : "", calendars);
}

bool CalendarProvider::GetCalendars(int64_t account_id, RowScope scope, std::vector<ical::CalendarMetaPtr>* calendars) {
  return calendars_->ReadRecords(scope == RowScope::kLive ? "WHERE AccountId=? AND Deleted=0" : "WHERE AccountId=?",
                                 calendars, account_id);
}

bool CalendarProvider::AddCalendar(CalendarMeta* calendar) {
  if (calendar->Id != 0) return false;
  CalendarMeta added = *calendar;
  if (added.CollectionName.empty()) added.CollectionName = platform::NewGuid();
  if (!calendars_->WriteRecord(added)) return false;
  added.Id = connection_->last_insert_id();
  *calendar = std::move(added);
  return true;
}

// The values have to stand in the order of the columns, with the Id last for the key. Dirty is
// left alone, unlike in SetCalendarColor and SetCalendarName.
bool CalendarProvider::UpdateCalendar(const CalendarMeta& calendar) {
  const StatementPtr statement =
      calendars_->PrepareUpdateByKey({"DisplayName", "Description", "TimeZone", "SyncId", "OwnerAccount", "Privileges",
                                      "Color", "CalendarOrder", "IsPrimary"});
  return RunWith(statement.get(), calendar.DisplayName, calendar.Description, calendar.TimeZone, calendar.SyncId,
                 calendar.OwnerAccount, calendar.Privileges, calendar.Color, calendar.CalendarOrder, calendar.IsPrimary,
                 calendar.Id);
}

bool CalendarProvider::SetCalendarColor(int64_t calendar_id, uint32_t argb) {
  return RunWith(calendars_->PrepareUpdateByKey({"Dirty", "Color"}).get(), true, argb, calendar_id);
}

bool CalendarProvider::SetCalendarName(int64_t calendar_id, const std::string& name) {
  return RunWith(calendars_->PrepareUpdateByKey({"Dirty", "DisplayName"}).get(), true, name, calendar_id);
}

bool CalendarProvider::SetCalendarVisible(int64_t calendar_id, bool visible) {
  return RunWith(calendars_->PrepareUpdateByKey({"Visible"}).get(), visible, calendar_id);
}

bool CalendarProvider::SetCalendarDirty(int64_t calendar_id, bool dirty) {
  return RunWith(calendars_->PrepareUpdateByKey({"Dirty"}).get(), dirty, calendar_id);
}

bool CalendarProvider::SetCalendarSyncId(int64_t calendar_id, const std::string& sync_id) {
  return RunWith(calendars_->PrepareUpdateByKey({"SyncId"}).get(), sync_id, calendar_id);
}

bool CalendarProvider::RemoveCalendar(int64_t calendar_id) {
  return connection_->RunInSavepoint([&] {
    // A calendar without a SyncId, or a local one, goes for good. For any other the row outlives
    // this statement and is marked Deleted by the last one, after its events.
    return RunWith(calendars_->PrepareDelete("WHERE Id=? AND (SyncId='' OR Privileges=?)").get(), calendar_id,
                   kLocalCalendar) &&
           RemoveEvents(connection_, "CalendarId=?", calendar_id) &&
           RunWith(calendars_->PrepareUpdateByKey({"Deleted"}).get(), true, calendar_id);
  });
}

bool CalendarProvider::DeleteCalendar(int64_t calendar_id) {
  return calendars_->DeleteByKey(calendar_id);
}

bool CalendarProvider::DeleteAccountCalendars(int64_t account_id) {
  return RunWith(calendars_->PrepareDelete("WHERE AccountId=?").get(), account_id);
}

bool CalendarProvider::GiveCalendars(int64_t account_id, int64_t from) {
  return RunWith(calendars_->PrepareUpdate({"AccountId"}, "WHERE AccountId=?").get(), account_id, from);
}

int64_t CalendarProvider::GetHighestAccountId() {
  int64_t highest = 0;
  ReadFirstValue(calendars_->PrepareSelect({"IFNULL(MAX(AccountId),0)"}).get(), &highest);
  return highest;
}

// The result tells whether the count could be read, not whether there are events; that is in
// count. Exceptions are rows of their own and count, too.
bool CalendarProvider::HasEvents(int64_t calendar_id, int64_t* count) {
  *count = 0;
  const StatementPtr statement = events_->PrepareSelect({"COUNT(*)"}, "WHERE CalendarId=? AND Deleted=0");
  return statement && statement->BindInt64(0, calendar_id) && ReadFirstValue(statement.get(), count);
}

// Only the Id has to be set; all else is replaced, and on failure the event stays as it was. It
// finds rows marked Deleted as well, unlike GetEventsByUid.
bool CalendarProvider::GetEvent(Event* event) {
  std::vector<Event> found;
  if (!events_->ReadRecords("WHERE Id=?", &found, event->Id) || found.empty() ||
      !attendees_->ReadRecords("WHERE EventId=?", &found[0].attendees, event->Id) ||
      !reminders_->ReadRecords("WHERE EventId=?", &found[0].alarms, event->Id) ||
      !alerts_->ReadRecords("WHERE EventId=?", &found[0].alerts, event->Id)) {
    return false;
  }
  *event = std::move(found[0]);
  return true;
}

// Works on a copy, so that a failed write leaves the caller's event without new Ids or numbers. On
// success he gets all that was filled in.
bool CalendarProvider::SaveEvent(Event* event, bool dirty) {
  Event saved = *event;
  saved.Dirty = dirty;
  if (!connection_->RunInSavepoint([&] { return WriteEvent(&saved); })) return false;
  *event = std::move(saved);
  return true;
}

bool CalendarProvider::WriteEvent(Event* event) {
  if (event->Uid.empty()) event->Uid = platform::NewGuid();
  for (ical::Alarm& alarm : event->alarms) {
    if (alarm.Uid.empty()) alarm.Uid = platform::NewGuid();
  }
  event->HasAlarm = !event->alarms.empty();
  event->HasAttendee = !event->attendees.empty();
  // These steps have an order: KeepServerState needs the row as it is before the write,
  // FollowSeries settles RecurrenceID before the text is made, and CountChange compares with the
  // old Raw, which is replaced below.
  if (event->Dirty && !KeepServerState(event)) return false;
  if (event->OriginalID != 0 && !FollowSeries(event)) return false;
  if (event->Dirty) CountChange(event);
  // A new row that came from the server. Has to be worked out before the Id is set below.
  const bool has_arrived = event->Id == 0 && !event->Dirty && !event->HRef.empty();
  // The text of an event that was not changed here stays just as it came from the server.
  if (event->Raw.empty() || event->Dirty) {
    if (std::string text = event->ToICalString(); !text.empty()) event->Raw = std::move(text);
  }
  // First the row: replacing it deletes what belongs to it.
  if (!events_->WriteRecord(*event)) return false;
  // Has to be read right after the row is written, as WriteParts inserts into other tables.
  event->Id = connection_->last_insert_id();
  // Saving a series sets the flag for its exceptions, too. For an exception only its own row
  // matches, as no event has it as OriginalID.
  return WriteParts(event, has_arrived) &&
         RunWith(events_->PrepareUpdate({"Dirty"}, "WHERE " + kSeries).get(), event->Dirty, event->Id, event->Id);
}

// Who edits an event may have read it before the server got it.
bool CalendarProvider::KeepServerState(Event* edited) {
  if (!KeepBase(edited->OriginalID != 0 ? edited->OriginalID : edited->Id)) return false;
  // If an event was opened before its upload, its HRef is empty while the row has one by now.
  // Writing the empty one would make RemoveEvents delete the row instead of marking it.
  const StatementPtr statement = events_->PrepareSelectByKey({"HRef", "ETag"});
  return statement && statement->BindInt64(0, edited->Id) &&
         ReadRows(statement.get(), [&](const Statement& row) { ReadColumns(row, 0, &edited->HRef, &edited->ETag); });
}

// By its number and time the programs of the guests know which version of a meeting is the newer one.
void CalendarProvider::CountChange(Event* event) {
  ical::Calendar before;
  const std::string organizer = event->attendees.empty() ? "" : event->GetOrganizerEmail();
  if (organizer.empty() || !platform::EqualsIgnoringCase(organizer, GetAddress(event->CalendarId)) ||
      !before.Parse("BEGIN:VCALENDAR\r\n" + event->Raw + "END:VCALENDAR\r\n") || before.events.empty()) {
    return;
  }
  const Event& old = *before.events.front();
  const auto when = [](const Event& one) {
    return std::tuple(one.AllDay, one.DTStart, one.GetEndTime(), one.RRule, one.RDate, one.ExDate);
  };
  // A number that already differs from the one in Raw is not raised again. With 3 in both, a
  // meeting that moves by an hour gets 4, while a new title alone leaves it at 3, since only times
  // and repetition are compared.
  if (old.sequence != event->sequence || when(old) == when(*event)) return;
  ++event->sequence;
  event->TimeStamp = platform::NowSeconds();
}

std::string CalendarProvider::GetAddress(int64_t calendar_id) {
  int64_t account = 0;
  const StatementPtr statement = calendars_->PrepareSelectByKey({"AccountId"});
  if (!statement || !statement->BindInt64(0, calendar_id) || !ReadFirstValue(statement.get(), &account)) return {};
  std::string address;
  if (AccountConfigProvider* const config = GetAccountConfigProvider(account)) config->GetEmail(&address);
  return address;
}

// An exception lies in the same file on the server as its series, and names its occurrence in the same way.
bool CalendarProvider::FollowSeries(Event* exception) {
  const StatementPtr statement = events_->PrepareSelectByKey({"HRef", "ETag", "AllDay"});
  return statement && statement->BindInt64(0, exception->OriginalID) &&
         ReadRows(statement.get(), [&](const Statement& row) {
           std::string href, etag;
           bool all_day = false;
           ReadColumns(row, 0, &href, &etag, &all_day);
           if (exception->HRef.empty()) std::tie(exception->HRef, exception->ETag) = std::tie(href, etag);
           // Whole days are kept as multiples of 86400: day 19727 becomes 1704412800.
           // NameOccurrence formats this value, so it has to be set first.
           if (all_day) exception->RecurrenceID = ical::GetDayNumber(exception->RecurrenceID) * kDay;
           if (exception->Dirty) NameOccurrence(all_day, exception);
         });
}

// The occurrence that it replaces rings no more, and has no other event in its place.
bool CalendarProvider::TakeOccurrence(const Event& exception) {
  // A multiple of a day may stand for a whole day, whose alerts begin with that day, or for a time
  // that happens to fall there. So alerts are looked for at both; otherwise the two values are the
  // same.
  const int64_t start = exception.RecurrenceID, day = start % kDay == 0 ? ical::GetDayStart(start) : start;
  return RunWith(alerts_->PrepareDelete("WHERE EventId=? AND Begin IN (?,?)").get(), exception.OriginalID, start,
                 day) &&
         RunWith(events_->PrepareDelete("WHERE OriginalID=? AND RecurrenceID=? AND Id<>?").get(), exception.OriginalID,
                 exception.RecurrenceID, exception.Id);
}

bool CalendarProvider::WriteParts(Event* event, bool has_arrived) {
  // There may be thousands: what could replace a row keeps a copy of the table's page each time.
  const StatementPtr add = attendees_->PrepareInsertRecord();
  for (ical::Attendee& attendee : event->attendees) {
    attendee.Id = 0;
    attendee.EventId = event->Id;
    if (!add || !attendees_->BindRecord(add.get(), attendee) || !add->Run()) return false;
    add->Reset();
    attendee.Id = connection_->last_insert_id();
  }
  for (ical::Alarm& alarm : event->alarms) {
    alarm.Id = 0;
    alarm.EventId = event->Id;
    const int64_t base[] = {event->DTStart, event->GetEndTime(), 0};
    // The type picks what Timestamp is added to: start, end, or 0 for a fixed time; the clamp
    // keeps other values inside the array. Start 36000 with -600 gives 35400. A series has no
    // single time and gets 0.
    alarm.AlarmTime =
        event->IsRecurring() || event->and_following ? 0 : base[std::clamp(alarm.TriggerType, 0, 2)] + alarm.Timestamp;
    if (!reminders_->WriteRecord(alarm)) return false;
    alarm.Id = connection_->last_insert_id();
  }
  // Needs the Id of the new row, which is the one exception to be spared.
  if (event->OriginalID != 0 && event->RecurrenceID != 0 && !TakeOccurrence(*event)) return false;
  // Alerts are made for some weeks at a time: this event has missed that.
  const AppConfigProvider* config = GetAppConfigProvider();
  const int64_t now = platform::NowSeconds(), generated_until = config ? config->GetGenerateAlertsDate() : 0;
  // The user waits for one that he has put off, unless its occurrence has moved or gone.
  const auto keep = [&](ical::Alert alert) {
    constexpr int32_t kPutOff = 1;
    // Writing the row has deleted its alerts, so returning true without a write drops this one.
    // One that was put off is written again under the first reminder, as the reminders have new
    // Ids.
    if (alert.State != kPutOff || event->alarms.empty() ||
        !shared::GetInstances(*event, {alert.Begin, alert.Begin + 1}, {}).contains({alert.Begin})) {
      return true;
    }
    alert.Id = 0;
    alert.EventId = event->Id;
    alert.ReminderId = event->alarms.front().Id;
    return alerts_->WriteRecord(alert);
  };
  if (!event->Deleted && !std::ranges::all_of(event->alerts, keep)) return false;
  // What has become due on the way from another device rings yet; what was there before has rung.
  constexpr int64_t kLongestWay = 3600;
  const int64_t from = has_arrived ? now - kLongestWay : now;
  std::vector<int64_t> replaced;
  // Without alarms, or if no alerts have been made beyond now, there is nothing to add. Otherwise
  // the occurrences that have exceptions are handed over with the series. The alerts are then read
  // back, so that the event holds what the table has.
  return (generated_until <= now || event->alarms.empty() || event->Deleted ||
          (GetRecurrenceIds(event->Id, &replaced) && WriteAlerts(*event, from, generated_until, replaced))) &&
         alerts_->ReadRecords("WHERE EventId=?", &event->alerts, event->Id);
}

bool CalendarProvider::MoveEvent(const Event& event, int64_t calendar_id) {
  const int64_t master_id = event.OriginalID != 0 ? event.OriginalID : event.Id;
  Event master;
  master.Id = master_id;
  if (!GetEvent(&master)) return false;
  if (master.CalendarId == calendar_id) return true;
  std::vector<Event> exceptions;
  if (!events_->ReadRecords("WHERE OriginalID=? AND Deleted=0", &exceptions, master_id)) return false;
  return connection_->RunInSavepoint([&] {
    for (Event& exception : exceptions) {
      // Attendees, alarms and alerts have to be read before RemoveEvent, which deletes rows
      // without an HRef.
      if (!GetEvent(&exception)) return false;
    }
    if (!RemoveEvent(master_id)) return false;
    const auto add = [&](Event* moved, int64_t original_id) {
      moved->Id = 0;
      moved->OriginalID = original_id;
      moved->CalendarId = calendar_id;
      moved->HRef.clear();
      moved->ETag.clear();
      moved->Deleted = false;
      return SaveEvent(moved, false);
    };
    // The series goes first: saving it sets the master.Id that its exceptions refer to. As the
    // save is not dirty, CountChange does not raise the number.
    return add(&master, 0) &&
           std::ranges::all_of(exceptions, [&](Event& exception) { return add(&exception, master.Id); });
  });
}

// Every event that is no exception has the series 0.
bool CalendarProvider::RemoveEvent(int64_t event_id) {
  return event_id != 0 && RemoveEvents(connection_, kSeries, event_id, event_id);
}

bool CalendarProvider::DeleteEvent(int64_t event_id) {
  return event_id != 0 && connection_->RunInSavepoint([&] {
    int64_t series = 0;  // of an exception
    const StatementPtr statement = events_->PrepareSelectByKey({"OriginalID"});
    if (statement && statement->BindInt64(0, event_id)) ReadFirstValue(statement.get(), &series);
    // Removing an exception changes its series, so the base of that is kept; for any other event
    // it is dropped. Id 0 is kept out above, as it would match the OriginalID of every plain
    // event.
    return (series != 0 ? KeepBase(series) : ForgetBase(event_id)) &&
           RunWith(events_->PrepareDelete("WHERE " + kSeries).get(), event_id, event_id);
  });
}

bool CalendarProvider::MarkEventDirty(int64_t event_id, bool dirty) {
  return (!dirty || KeepBase(event_id)) &&
         RunWith(events_->PrepareUpdate({"Dirty"}, "WHERE " + kSeries).get(), dirty, event_id, event_id);
}

bool CalendarProvider::ForgetUpload(int64_t event_id) {
  // With HRef and ETag emptied, the series and its exceptions count as events that the server does
  // not have, and Dirty marks them as changed.
  return ForgetBase(event_id) && RunWith(events_->PrepareUpdate({"HRef", "ETag", "Dirty"}, "WHERE " + kSeries).get(),
                                         "", "", true, event_id, event_id);
}

bool CalendarProvider::AddExDate(int64_t event_id, const std::string& date) {
  return connection_->RunInSavepoint([&] {
    if (!KeepBase(event_id)) return false;
    // The list is separated by bars, and bars around both sides make the search match whole
    // entries: with 20240105T090000Z in the list, 20240105 is not found and is added. A date that
    // is there is not added twice. An empty list gives an entry with a bar in front.
    const StatementPtr statement = connection_->Prepare(
        "UPDATE Events SET ExDate=IFNULL(ExDate,'')||"
        "IIF(INSTR('|'||IFNULL(ExDate,'')||'|','|'||?1||'|'),'','|'||?1) WHERE Id=?2");
    // No changed row means that there is no such event.
    if (!RunWith(statement.get(), date, event_id) || connection_->changed_rows() == 0) return false;
    const std::optional<int64_t> start = ical::ParseTimeText(date, "");
    return !start || RunWith(alerts_->PrepareDelete("WHERE EventId=? AND Begin=?").get(), event_id, *start);
  });
}

bool CalendarProvider::RemoveExDate(int64_t event_id, const std::string& date) {
  // Bars around list and date let whole entries match: b taken out of a|b|c leaves |a|c|. The
  // outer bars stay, so the list may hold empty entries. A date that is not in it is no failure.
  const StatementPtr statement =
      connection_->Prepare("UPDATE Events SET ExDate=REPLACE('|'||IFNULL(ExDate,'')||'|','|'||?||'|','|') WHERE Id=?");
  return KeepBase(event_id) && RunWith(statement.get(), date, event_id);
}

bool CalendarProvider::DeleteEventsByUid(int64_t calendar_id, const std::string& uid) {
  return SetBase(calendar_id, uid, "") &&
         RunWith(events_->PrepareDelete("WHERE +CalendarId=? AND Uid=?").get(), calendar_id, uid);
}

bool CalendarProvider::RemoveEventsByUid(int64_t account_id, const std::string& uid) {
  return RemoveEvents(connection_, kOfAccountByUid, account_id, uid);
}

// Gives the rows alone: attendees, alarms and alerts need GetEvent. An exception comes along if it
// has the same Uid.
bool CalendarProvider::GetEventsByUid(int64_t account_id, const std::string& uid, std::vector<EventPtr>* events) {
  return events_->ReadRecords("WHERE Deleted=0 AND " + kOfAccountByUid, events, account_id, uid);
}

bool CalendarProvider::GetEventsInRange(int64_t from, int64_t to, std::vector<EventPtr>* events) {
  // to is bound first and is exclusive, from is inclusive: for 100 to 200, an event that ends at
  // 100 is in and one that starts at 200 is out.
  return events_->ReadRecords("WHERE DTStart<? AND LastKnownEnd>=? AND Deleted=0 ORDER BY DTStart", events, to, from);
}

bool CalendarProvider::GetExceptionMap(int64_t before, std::map<int64_t, std::vector<int64_t>>* starts) {
  starts->clear();
  const StatementPtr statement =
      events_->PrepareSelect({"OriginalID", "RecurrenceID"}, "WHERE OriginalID>0 AND (?1=0 OR RecurrenceID<?1)");
  const bool read =
      statement && statement->BindInt64(0, before) &&
      ReadRows(statement.get(), [&](const Statement& row) { (*starts)[row.GetInt64(0)].push_back(row.GetInt64(1)); });
  if (!read) starts->clear();
  return read;
}

bool CalendarProvider::GetRecurrenceIds(int64_t event_id, std::vector<int64_t>* starts) {
  starts->clear();
  const StatementPtr statement = events_->PrepareSelect({"RecurrenceID"}, "WHERE OriginalID=?");
  const bool read = statement && statement->BindInt64(0, event_id) &&
                    ReadRows(statement.get(), [&](const Statement& row) { starts->push_back(row.GetInt64(0)); });
  if (!read) starts->clear();
  return read;
}

bool CalendarProvider::GetFollowing(int64_t from, int64_t to, std::map<int64_t, std::vector<int64_t>>* starts,
                                    std::map<int64_t, std::vector<std::string>>* dates) {
  dates->clear();
  std::vector<Event> changes;
  // Sorted by series, so that the changes of one lie side by side and the loop can take them as
  // one stretch.
  if (!events_->ReadRecords("WHERE OriginalID>0 AND D2=1 AND Deleted=0 ORDER BY OriginalID,RecurrenceID DESC",
                            &changes)) {
    return false;
  }
  for (auto first = changes.begin(); first != changes.end();) {
    Event series{.Id = first->OriginalID};
    const auto is_other = [&](const Event& change) { return change.OriginalID != series.Id; };
    const auto last = std::find_if(first, changes.end(), is_other);
    if (GetEvent(&series)) shared::GiveFollowing(series, {from, to}, &(*starts)[series.Id], {first, last});
    // Moves RDate out of the changes, so it has to come after GiveFollowing has had them.
    for (; first != last; ++first) (*dates)[first->Id] = std::move(first->RDate);
  }
  return true;
}

int64_t CalendarProvider::Count(std::string_view condition) {
  int64_t count = 0;
  // The condition is put behind a WHERE, so it has to be empty or begin with AND.
  const StatementPtr statement = events_->PrepareSelect({"COUNT(*)"}, std::string("WHERE Deleted=0").append(condition));
  ReadFirstValue(statement.get(), &count);
  return count;
}

int64_t CalendarProvider::CountEvents() {
  return Count("");
}

int64_t CalendarProvider::CountEventsWithAlarm() {
  return Count(" AND HasAlarm=1");
}

int64_t CalendarProvider::CountRecurringEvents() {
  return Count(" AND (RRule<>'' OR RDate<>'')");
}

}  // namespace storage
