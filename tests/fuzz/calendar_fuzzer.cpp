/*
 * Sends the input through the calendar parser, then repeats, alarms and formats up to five of the
 * events found, and at last writes the calendar back. Most calls are there to run without a crash.
 */
#include "entity/event_instances.h"
#include "entity/event_text.h"
#include "tests/fuzz/support.h"

// Invitations: read, shown, repeated and written back.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  ical::Calendar calendar;
  calendar.Parse({reinterpret_cast<const char*>(data), size});
  constexpr size_t kMostEvents = 5;  // each may take some milliseconds
  if (calendar.events.size() > kMostEvents) calendar.events.resize(kMostEvents);
  for (const ical::EventPtr& event : calendar.events) {
    constexpr shared::TimeWindow kMonth = {1751328000, 1754006400};
    // The window is 31 days long; explicit RDate entries come on top of the 10'000.
    test::Expect(shared::GetInstances(*event, kMonth, {event->DTStart}).size() <= 10'000 + event->RDate.size() + 1);
    for (const ical::Alarm& alarm : event->alarms) {
      shared::GetAlarmTimes(*event, kMonth, {alarm.Timestamp, alarm.TriggerType}, {});
    }
    shared::FormatEventTime(*event);
    // Changes the event so that ToICalString below meets edited values.
    event->Summary += "x";
    event->DTStart += 3600;
  }
  calendar.ToICalString();
  return 0;
}
