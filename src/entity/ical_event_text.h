#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "entity/ical.h"
#include "entity/ical_component.h"
#include "entity/ical_zone_rules.h"

// Between the lines of a VEVENT and the fields of a record.
namespace ical {

using ZoneRulesByTzid = std::map<std::string, ZoneRulesPtr>;

struct ReadEventResult {
  Event event;                    // without Raw
  bool has_foreign_zone = false;  // one that only the file's own rules explain
};
ReadEventResult ReadEvent(const Component& vevent, const ZoneRulesByTzid& rules);

std::optional<Alarm> ReadAlarm(const Component& valarm);  // none: it has no trigger
void WriteTrigger(const Alarm& alarm, Component* valarm);

Attendee ReadAttendee(const ContentLine& line);  // also an ORGANIZER
// Changes only the parameters that say something else. An ORGANIZER has neither status nor role.
void WriteAttendee(const Attendee& attendee, ContentLine* line);

std::string FormatStatus(int32_t status);           // of an event; "" for none
std::string FormatAttendeeStatus(int32_t status);   // likewise
constexpr char kOwnAnswerLine[] = "X-QX-PARTSTAT";  // the user's, who need not be among the attendees

// A date is its midnight. The zone is that of a time without "Z", by its name in ical_zone.h.
std::optional<int64_t> ParseTimeText(std::string_view text, const std::string& zone);
std::optional<int64_t> ParseDuration(std::string_view text);  // seconds
std::string FormatDuration(int64_t seconds);
std::string FormatDate(const platform::CalendarTime& time);      // 20250701
std::string FormatDateTime(const platform::CalendarTime& time);  // 20250701T090000
std::string FormatUtc(int64_t seconds);                          // 20250701T010000Z

}  // namespace ical
