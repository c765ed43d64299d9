#pragma once

#include "entity/ical.h"
#include "storage/base/record_table.h"

namespace storage {

// The tables of calendar.db. Triggers take along what belongs to a deleted row; also when a row is replaced, because
// the connection runs with recursive triggers.

class CalendarsTable final : public RecordTable<ical::CalendarMeta> {
 public:
  explicit CalendarsTable(Connection2* connection);
  bool CreateTable() override;
};

class EventsTable final : public RecordTable<ical::Event> {
 public:
  explicit EventsTable(Connection2* connection);
  bool CreateTable() override;
};

// Of events that were changed here: what their server has had of them, or may have had (CalendarProvider::GetBase).
class EventBaseTable final : public Table {
 public:
  explicit EventBaseTable(Connection2* connection) : Table(connection, "EventBase") {}
  bool CreateTable() override;
};

class RemindersTable final : public RecordTable<ical::Alarm> {
 public:
  explicit RemindersTable(Connection2* connection);
  bool CreateTable() override;
};

class AlertsTable final : public RecordTable<ical::Alert> {
 public:
  explicit AlertsTable(Connection2* connection);
  bool CreateTable() override;
};

class AttendeesTable final : public RecordTable<ical::Attendee> {
 public:
  explicit AttendeesTable(Connection2* connection);
  bool CreateTable() override;
};

}  // namespace storage
