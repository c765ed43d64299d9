/*
 * Reads whole calendar files into events and writes them back. Parsing splits the text into
 * components, collects the time zones that each calendar defines, and reads its events with them.
 * Writing goes the other way: events come first, because their text tells which zones have to be
 * put in front of them. Small helpers on Event derive end, length and status from the stored
 * fields.
 */
#include "entity/ical.h"

#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/ascii.h"
#include "shared/utf8.h"

namespace ical {
namespace {

constexpr size_t kMostBytes = 16 << 20;
// One event more empties the calendar and fails the parse, whereas zones beyond their limit are
// merely left unread.
constexpr size_t kMostEvents = 20000;
constexpr size_t kMostZones = 100;
// The place in this list is the number in Method, so the order must match the enum.
constexpr const char* kMethods[] = {"", "REQUEST", "REPLY", "CANCEL"};

ZoneRulesByTzid ReadZones(const Component& calendar) {
  ZoneRulesByTzid rules;
  size_t read = 0;
  for (const Component& component : calendar.components) {
    if (component.name != "VTIMEZONE") continue;
    const std::string tzid = component.GetText("TZID");
    // Tested before counting, so repeats of a zone already read do not use up the limit.
    if (rules.contains(tzid)) continue;  // some files repeat them for each event
    if (++read > kMostZones) break;
    if (ZoneRulesPtr own = ReadZoneRules(component.source)) rules.emplace(tzid, std::move(own));
  }
  return rules;
}

// Goes down into inner components too, as their lines can name zones of their own.
void AddZones(const Component& component, std::set<std::string>* tzids) {
  for (const ContentLine& line : component.lines) {
    if (std::string tzid = line.GetParameter("TZID"); !tzid.empty()) tzids->insert(std::move(tzid));
  }
  for (const Component& inner : component.components) AddZones(inner, tzids);
}

}  // namespace

int64_t Event::GetEndTime() const {
  constexpr int64_t kDay = 86'400;
  // A negative or unreadable duration counts as zero.
  const int64_t length = Duration.empty() ? 0 : std::max<int64_t>(ParseDuration(Duration).value_or(0), 0);
  if (!AllDay) return Duration.empty() && DTEnd != 0 ? DTEnd : DTStart + length;
  if (Duration.empty() && DTEnd != 0 && DTEnd > DTStart) return DTEnd;  // before 1970 it is below "none"
  // Whole days are counted, rounded down but at least one: 129600 seconds give 1, and so does no
  // length at all.
  return GetDayStart(DTStart, static_cast<int>(std::max<int64_t>(length / kDay, 1)));
}

int64_t Event::GetDurationSeconds() const {
  // The end of a timed event may lie before its start; the length is 0 then.
  return std::max<int64_t>(GetEndTime() - DTStart, 0);
}

void Event::ClearRecurrence() {
  RRule.clear();
  ExRule.clear();
  RDate.clear();
  ExDate.clear();
}

void Event::AddAlarm(int64_t seconds_from_start) {
  // The other fields keep their defaults, so the alarm counts from the start: -900 is a quarter of
  // an hour before it.
  alarms.push_back({.Timestamp = seconds_from_start});
  HasAlarm = true;
}

int32_t Event::GetAttendeeStatus(std::string_view email) const {
  const auto is_his = [email](const Attendee& attendee) { return platform::EqualsIgnoringCase(attendee.Email, email); };
  const auto found = std::ranges::find_if(attendees, is_his);
  return found == attendees.end() ? 0 : found->Status;
}

std::string Event::GetOrganizerEmail() const {
  return ReadAttendee(ContentLine(Organizer)).Email;
}

Method ParseMethod(std::string_view text) {
  const auto known =
      std::ranges::find_if(kMethods, [&](const char* name) { return platform::EqualsIgnoringCase(name, text); });
  return known == std::end(kMethods) ? kNoMethod : static_cast<Method>(known - kMethods);
}

const char* FormatMethod(int32_t method) {
  // The number may be any stored one, so it is checked before it serves as an index.
  return method >= kRequest && method <= kCancel ? kMethods[method] : "";
}

bool Calendar::Parse(std::string_view text) {
  *this = {};
  if (text.size() > kMostBytes) return false;
  std::string valid;
  // The components hold views of the text, so the repaired copy must live as long as they do.
  if (!shared::IsUtf8(text)) text = valid = shared::ToValidUtf8(text);
  const std::optional<std::vector<Component>> components = ParseComponents(text);
  if (!components) return false;

  bool found = false;
  for (const Component& calendar : *components) {
    if (calendar.name != "VCALENDAR") continue;
    if (!found) {
      // With several calendars in one text, the first one sets the method and the events of all
      // are joined.
      method = ParseMethod(calendar.GetText("METHOD"));
    }
    found = true;
    // Zones hold for their own calendar only: two calendars may use one TZID for different rules.
    const ZoneRulesByTzid rules = ReadZones(calendar);
    for (const Component& component : calendar.components) {
      if (component.name != "VEVENT") continue;
      if (events.size() == kMostEvents) {
        *this = {};
        return false;
      }
      ReadEventResult read = ReadEvent(component, rules);
      auto event = std::make_shared<Event>(std::move(read.event));
      // Raw has to be set before the next line, since ToICalString edits what it finds there.
      event->Raw = component.source;
      if (read.has_foreign_zone) event->Raw = event->ToICalString();  // readable without the rest of the file
      events.push_back(std::move(event));
    }
  }
  // A calendar without events is still a success.
  return found;
}

std::string Calendar::ToICalString() const {
  std::string body;
  std::set<std::string> tzids;
  int64_t first = INT64_MAX;
  for (const EventPtr& event : events) {
    const std::string text = event->ToICalString();
    // One event that cannot be built makes the whole result empty, rather than leaving it out
    // silently.
    if (text.empty()) return {};
    const std::optional<std::vector<Component>> components = ParseComponents(text);
    for (const Component& component : *components) AddZones(component, &tzids);
    first = std::min(first, event->DTStart);
    body += text;
  }
  std::string text = "BEGIN:VCALENDAR\r\n";
  if (const std::string name = FormatMethod(method); !name.empty()) text += "METHOD:" + name + "\r\n";
  text += "PRODID:-//Brellin//Quorvane\r\nVERSION:2.0\r\nCALSCALE:GREGORIAN\r\n";
  std::map<std::string, std::string> own_zones;  // that go by their VTIMEZONE
  for (const EventPtr& event : events) {
    // A difference means that TimeZone holds more than an identifier, namely the definition
    // itself. Events with the same identifier share one entry.
    if (std::string tzid = GetTzid(event->TimeZone); tzid != event->TimeZone) own_zones[tzid] = event->TimeZone;
  }
  // Zones with their own definition are skipped here, or they would be defined twice.
  for (const std::string& tzid : tzids) text += own_zones.contains(tzid) ? "" : WriteZone(tzid, first);
  for (const auto& [tzid, zone] : own_zones) text += zone;
  return text + body + "END:VCALENDAR\r\n";
}

}  // namespace ical
