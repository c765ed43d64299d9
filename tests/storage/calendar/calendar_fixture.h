/*
 * Gives the calendar tests an initialized CalendarStorage on top of the account fixture, a fixed
 * time zone, and short ways to make calendars, events and times. Events are made from iCalendar
 * text, so they take the same way through the parser as those of a server.
 */
#pragma once

#include "entity/ical_event_text.h"
#include "storage/base/statement_values.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {

class CalendarFixture : public AccountFixture {
 protected:
  void SetUp() override {
    // Set before the rest, because times without a zone are read as local ones:
    // Time("20250303T090000") is 08:00 UTC here.
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    AccountFixture::SetUp();
    ASSERT_TRUE(CalendarStorage::GetInstance()->Initialize());
    provider_ = GetCalendarProvider();
  }

  int64_t AddCalendar(int64_t account_id = 7) {
    ical::CalendarMeta calendar;
    calendar.AccountId = account_id;
    calendar.Privileges = 0x0A;
    EXPECT_TRUE(provider_->AddCalendar(&calendar));
    return calendar.Id;
  }
  // lines: of the VEVENT, behind its UID.
  static ical::Event MakeEvent(int64_t calendar_id, const std::string& lines) {
    ical::Calendar calendar;
    EXPECT_TRUE(calendar.Parse("BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:u\n" + lines + "\nEND:VEVENT\nEND:VCALENDAR\n"));
    // Copied, since the parsed calendar ends with this function.
    ical::Event event = *calendar.events.at(0);
    event.CalendarId = calendar_id;
    return event;
  }
  static int64_t Time(const char* text) { return ical::ParseTimeText(text, "").value(); }
  int64_t CountRows(const std::string& table) {
    platform::sql::Connection connection;
    // A connection of its own counts what is in the file, including rows that are merely marked as
    // deleted.
    EXPECT_TRUE(connection.Open(folder_ / "calendar.db", platform::sql::Connection::kReadOnly));
    int64_t count = -1;
    ReadFirstValue(connection.Prepare("SELECT COUNT(*) FROM " + table).get(), &count);
    return count;
  }

  CalendarProvider* provider_ = nullptr;
};

}  // namespace storage
