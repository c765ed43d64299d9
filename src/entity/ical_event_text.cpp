/*
 * Turns a VEVENT into the fields of an Event and converts single values, such as times, durations,
 * guests and triggers, from and to text. ReadEvent drives it: it makes one TimeReader for the
 * VEVENT, which splits a time into its parts, chooses the zone by the line's TZID and gives
 * seconds. A value that cannot be read becomes 0, empty or nullopt, and the rest of the event is
 * still read. TimeReader remembers the zones it has chosen and whether one was foreign, so that
 * flag is complete only after the last time has been read.
 */
#include "entity/ical_event_text.h"

#include <charconv>

#include "entity/ical_recurrence.h"
#include "entity/ical_zone.h"
#include "platform/base/ascii.h"

namespace ical {
namespace {

constexpr size_t kMostAlarms = 1000;
constexpr size_t kMostGuests = 20'000;             // four times as many as the largest real meeting
// ParseDuration compares the sum with this after each unit. One step adds at most 2,147,483,647
// weeks, about 1.3e15 seconds, so an int64_t cannot overflow before the check.
constexpr int64_t kMostSeconds = 100'000'000'000;  // of a duration: 3,000 years

// The texts of a stored code, which is their index; other texts beginning with "X-" share the code behind the last.
constexpr const char* kRoles[] = {"", "NON-PARTICIPANT", "CHAIR", "REQ-PARTICIPANT", "OPT-PARTICIPANT"};
constexpr const char* kAttendeeStates[] = {"",          "NEEDS-ACTION", "ACCEPTED",  "DECLINED",
                                           "TENTATIVE", "DELEGATED",    "COMPLETED", "IN-PROCESS"};
constexpr const char* kActions[] = {"", "DISPLAY", "AUDIO", "EMAIL"};
constexpr const char* kEventStates[] = {"", "TENTATIVE", "CONFIRMED", "CANCELLED"};

// Index 0 stands for no text or an unknown one, so the search begins at 1. With the four entries
// of kActions, "audio" gives 2, "X-BEEP" gives 4 and "FOO" gives 0.
template <size_t N>
int32_t ToCode(const char* const (&texts)[N], std::string_view text) {
  for (size_t i = 1; i < N; ++i) {
    if (platform::EqualsIgnoringCase(texts[i], text)) return static_cast<int32_t>(i);
  }
  return platform::EqualsIgnoringCase(text.substr(0, 2), "X-") ? N : 0;
}

template <size_t N>
void SetCode(const char* const (&texts)[N], std::string_view parameter, int32_t code, ContentLine* line) {
  // Codes are compared, not texts, so a lower-case "accepted" or an unknown text with code 0 stays
  // as the file wrote it while the code is the same.
  if (ToCode(texts, line->GetParameter(parameter)) == code) return;
  line->SetParameter(parameter, code > 0 && code < static_cast<int32_t>(N) ? texts[code] : "");
}

struct TimeValue {
  platform::CalendarTime time;
  bool is_date = false, is_utc = false;
};

std::optional<TimeValue> ParseTime(std::string_view text) {
  TimeValue value;
  // from_chars stops at the first character that is not a digit, so the end is compared too: a
  // month of "1T" reads as 1 but is refused.
  const auto read = [&text](size_t at, size_t count, int least, int most, int* number) {
    const char* begin = text.data() + at;
    const auto [end, error] = std::from_chars(begin, begin + count, *number);
    return error == std::errc() && end == begin + count && *number >= least && *number <= most;
  };
  value.is_date = text.size() == 8;
  value.is_utc = text.size() == 16 && (text[15] == 'Z' || text[15] == 'z');
  if (!value.is_date && text.size() != 15 && !value.is_utc) return std::nullopt;
  platform::CalendarTime& time = value.time;
  if (!read(0, 4, 0, 9999, &time.year) || !read(4, 2, 1, 12, &time.month) || !read(6, 2, 1, 31, &time.day)) return {};
  if (value.is_date) return value;
  if (!read(9, 2, 0, 24, &time.hour) || !read(11, 2, 0, 59, &time.minute) || !read(13, 2, 0, 60, &time.second)) {
    return {};
  }
  return value;
}

// Turns the times of one VEVENT into seconds.
class TimeReader {
 public:
  // The start and whether the event repeats are taken first, since ChooseZone compares zones by
  // them. The rules are held by reference and must outlive the reader.
  TimeReader(const Component& vevent, const ZoneRulesByTzid& rules) : rules_(rules) {
    const ContentLine* const start = vevent.Find("DTSTART");
    if (const std::optional<TimeValue> value = start ? ParseTime(start->value()) : std::nullopt) start_ = value->time;
    repeats_ = vevent.Find("RRULE") || vevent.Find("RDATE") || vevent.Find("RECURRENCE-ID");
  }
  bool has_foreign_zone() const { return has_foreign_zone_; }

  // At most one of the two is set. With neither, the line had no TZID or one that nobody explains.
  struct Zone {
    std::string name;  // "" when only the file explains it, or nobody
    ZoneRulesPtr own;  // then: what the file says
  };
  const Zone& GetZone(const ContentLine& line) {
    // The last line is known by its address, so the component must not change while it is being
    // read. zone_ may point into the map, since a std::map does not move its entries when others
    // are added.
    if (line_ == &line) return *zone_;  // a list asks for each of its dates
    const std::string tzid = line.GetParameter("TZID");
    const auto [zone, is_new] = zones_.try_emplace(tzid);
    if (is_new && !tzid.empty()) zone->second = ChooseZone(tzid);
    has_foreign_zone_ |= !tzid.empty() && zone->second.name.empty();
    line_ = &line;
    zone_ = &zone->second;
    return *zone_;
  }
  int64_t ToSeconds(const ContentLine& line, const TimeValue& value) {
    // Dates and UTC times are settled before GetZone is asked. A TZID beside them therefore
    // neither shifts them nor raises the foreign flag.
    if (value.is_date) return FromWallClock(value.time, "");
    if (value.is_utc) return FromWallClock(value.time, "UTC");
    const auto& [name, own] = GetZone(line);
    return own ? own->FromWallClock(value.time) : FromWallClock(value.time, name);
  }
  // Gives 0 both for a missing line and for an unreadable value; ReadEvent takes 0 as absent for
  // DTEND and RECURRENCE-ID.
  int64_t Read(const Component& component, std::string_view name) {
    const ContentLine* line = component.Find(name);
    const std::optional<TimeValue> value = line ? ParseTime(line->value()) : std::nullopt;
    return value ? ToSeconds(*line, *value) : 0;
  }
  // The values of all lines of that name: dates as they are, times and periods in UTC.
  std::vector<std::string> ReadList(const Component& component, std::string_view name) {
    std::vector<std::string> values;
    for (const ContentLine& line : component.lines) {
      if (!line.Is(name)) continue;
      for (std::string_view rest = line.value(); !rest.empty();) {
        const size_t comma = std::min(rest.find(','), rest.size());
        if (std::string value = Normalise(line, rest.substr(0, comma)); !value.empty()) values.push_back(value);
        // At the last entry comma equals rest.size(), and one step further would leave the view;
        // min holds it to the end.
        rest.remove_prefix(std::min(comma + 1, rest.size()));
      }
    }
    return values;
  }

 private:
  // Where the file explains a zone otherwise than the computer, the file holds.
  Zone ChooseZone(const std::string& tzid) const {
    const std::string name = FindZone(tzid);
    const auto found = rules_.find(tzid);
    if (found == rules_.end()) return {name, nullptr};
    const ZoneRulesPtr& own = found->second;
    const platform::TimeZone* const known = platform::TimeZone::Find(name);
    // The name is kept when there is nothing to compare it with, or when both agree for this
    // start, repeated or not. Without a name the file's rules are used, and GetZone marks the zone
    // as foreign.
    const bool holds =
        !name.empty() && (!known || own->source().empty() || !own->DiffersFrom(*known, start_, repeats_));
    return holds ? Zone{name, nullptr} : Zone{"", own};
  }
  // A time, or a period: from one to another, or so long.
  std::string Normalise(const ContentLine& line, std::string_view text) {
    const size_t slash = text.find('/');
    if (slash == text.npos) return NormaliseTime(line, text);
    const std::string begin = NormaliseTime(line, text.substr(0, slash));
    const std::string_view rest = text.substr(slash + 1);
    // A length stays as written, as in "20250701T090000Z/PT1H". ParseDuration also takes a sign,
    // so P is checked first and "-PT1H" is refused as an end.
    const bool is_length = rest.starts_with('P') && ParseDuration(rest);
    const std::string end = is_length ? std::string(rest) : NormaliseTime(line, rest);
    return begin.empty() || end.empty() ? "" : begin + "/" + end;
  }
  std::string NormaliseTime(const ContentLine& line, std::string_view text) {
    const std::optional<TimeValue> value = ParseTime(text);
    if (!value) return {};
    return value->is_date ? FormatDate(value->time) : FormatUtc(ToSeconds(line, *value));
  }

  const ZoneRulesByTzid& rules_;
  platform::CalendarTime start_;
  bool repeats_ = false;
  std::map<std::string, Zone> zones_;  // by TZID
  const ContentLine* line_ = nullptr;  // the last one,
  const Zone* zone_ = nullptr;         // and its zone
  bool has_foreign_zone_ = false;
};

int32_t ParseInt(std::string_view text) {
  int32_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

std::string GetValue(const Component& component, std::string_view name) {
  const ContentLine* line = component.Find(name);
  return line ? std::string(line->value()) : "";
}

// A rule that is too long is dropped whole, because a shortened one could repeat on other dates.
std::string GetRule(const Component& component, std::string_view name) {
  std::string rule = GetValue(component, name);
  return rule.size() > kLongestRule ? "" : rule;
}

std::string Pad(int value, size_t digits) {
  const std::string text = std::to_string(value);
  return text.size() < digits ? std::string(digits - text.size(), '0') + text : text;
}

}  // namespace

std::string FormatAttendeeStatus(int32_t status) {
  return status > 0 && status < static_cast<int32_t>(std::size(kAttendeeStates)) ? kAttendeeStates[status] : "";
}

std::string FormatStatus(int32_t status) {
  return status > 0 && status < static_cast<int32_t>(std::size(kEventStates)) ? kEventStates[status] : "";
}

std::string FormatDate(const platform::CalendarTime& time) {
  return Pad(time.year, 4) + Pad(time.month, 2) + Pad(time.day, 2);
}

std::string FormatDateTime(const platform::CalendarTime& time) {
  return FormatDate(time) + "T" + Pad(time.hour, 2) + Pad(time.minute, 2) + Pad(time.second, 2);
}

std::string FormatUtc(int64_t seconds) {
  return FormatDateTime(platform::ToUtc(seconds * 1000)) + "Z";
}

std::optional<int64_t> ParseTimeText(std::string_view text, const std::string& zone) {
  const std::optional<TimeValue> value = ParseTime(text);
  if (!value) return std::nullopt;
  // A date carries no Z, so its midnight is taken in the given zone too.
  return FromWallClock(value->time, value->is_utc ? "UTC" : zone);
}

// Adds up pairs of number and unit: "-P1DT2H" gives -(86400 + 7200) = -93600. After the sign the
// shortest text is like "P1D", hence the least size of 3.
std::optional<int64_t> ParseDuration(std::string_view text) {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  if (!text.starts_with('P') || text.size() < 3) return std::nullopt;
  int64_t seconds = 0;
  for (text.remove_prefix(1); !text.empty(); text.remove_prefix(1)) {
    if (text.front() == 'T') continue;
    int32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    text.remove_prefix(end - text.data());
    // Refuses a missing or too large number, a number without a unit as in "PT15", and a sign
    // inside the text as in "P-1D".
    if (error != std::errc() || text.empty() || number < 0) return std::nullopt;
    constexpr std::pair<char, int64_t> kUnits[] = {{'W', 604800}, {'D', 86400}, {'H', 3600}, {'M', 60}, {'S', 1}};
    const auto* unit = std::ranges::find(kUnits, text.front(), &std::pair<char, int64_t>::first);
    if (unit == std::end(kUnits)) return std::nullopt;
    seconds += number * unit->second;
    if (seconds > kMostSeconds) return std::nullopt;
  }
  return negative ? -seconds : seconds;
}

// Splits into days and the rest of a day: 93600 gives "P1DT2H", -900 gives "-PT15M" and 86400
// gives "P1D". Weeks are written as days.
std::string FormatDuration(int64_t seconds) {
  std::string text = seconds < 0 ? "-P" : "P";
  seconds = std::abs(seconds);
  if (const int64_t days = seconds / 86400) text += std::to_string(days) + "D";
  const int64_t rest = seconds % 86400;
  if (rest == 0 && seconds != 0) return text;
  text += "T";
  if (rest / 3600) text += std::to_string(rest / 3600) + "H";
  if (rest / 60 % 60) text += std::to_string(rest / 60 % 60) + "M";
  // Only a duration of 0 gets here without a rest; it becomes "PT0S", since a bare "PT" would not
  // be a duration.
  if (rest % 60 || rest == 0) text += std::to_string(rest % 60) + "S";
  return text;
}

Attendee ReadAttendee(const ContentLine& line) {
  Attendee attendee;
  std::string_view address = line.value();
  if (platform::EqualsIgnoringCase(address.substr(0, 7), "mailto:")) address.remove_prefix(7);
  attendee.Email = address;
  attendee.Name = line.GetParameter("CN");
  attendee.Status = ToCode(kAttendeeStates, line.GetParameter("PARTSTAT"));
  attendee.Role = ToCode(kRoles, line.GetParameter("ROLE"));
  attendee.rsvp = platform::EqualsIgnoringCase(line.GetParameter("RSVP"), "TRUE");
  return attendee;
}

void WriteAttendee(const Attendee& attendee, ContentLine* line) {
  if (line->GetParameter("CN") != attendee.Name) line->SetParameter("CN", attendee.Name);
  if (attendee.rsvp) line->SetParameter("RSVP", "TRUE");
  const bool is_invited = line->Is("ATTENDEE");
  SetCode(kAttendeeStates, "PARTSTAT", is_invited ? attendee.Status : 0, line);
  SetCode(kRoles, "ROLE", is_invited ? attendee.Role : 0, line);
}

std::optional<Alarm> ReadAlarm(const Component& valarm) {
  const ContentLine* trigger = valarm.Find("TRIGGER");
  if (!trigger) return std::nullopt;
  Alarm alarm;
  alarm.Uid = valarm.GetText("UID");
  alarm.Method = ToCode(kActions, valarm.GetText("ACTION"));
  // An "X-" action reads as 4 and is stored as 0, like an unknown one.
  if (alarm.Method > 3) alarm.Method = 0;
  // A trigger is a moment or an offset. The moment is tried first; "-PT15M" fails there by its
  // length and becomes -900, a quarter of an hour before the start.
  if (const std::optional<TimeValue> time = ParseTime(trigger->value())) {
    alarm.TriggerType = kAtTime;
    alarm.Timestamp = FromWallClock(time->time, time->is_utc ? "UTC" : "");
    return alarm;
  }
  const std::optional<int64_t> offset = ParseDuration(trigger->value());
  if (!offset) return std::nullopt;
  alarm.TriggerType = platform::EqualsIgnoringCase(trigger->GetParameter("RELATED"), "END") ? kFromEnd : kFromStart;
  alarm.Timestamp = *offset;
  return alarm;
}

void WriteTrigger(const Alarm& alarm, Component* valarm) {
  const bool absolute = alarm.TriggerType == kAtTime;
  // The line is built anew, so parameters of the former trigger go with it. A duration is the
  // default type in iCalendar, hence VALUE only for a moment.
  ContentLine trigger("TRIGGER", absolute ? FormatUtc(alarm.Timestamp) : FormatDuration(alarm.Timestamp));
  if (absolute) trigger.SetParameter("VALUE", "DATE-TIME");
  if (alarm.TriggerType == kFromEnd) trigger.SetParameter("RELATED", "END");
  valarm->Replace("TRIGGER", {trigger});
}

ReadEventResult ReadEvent(const Component& vevent, const ZoneRulesByTzid& rules) {
  ReadEventResult result;
  Event& event = result.event;
  event.Uid = vevent.GetText("UID");
  event.Summary = vevent.GetText("SUMMARY");
  event.Location = vevent.GetText("LOCATION");
  event.Description = vevent.GetText("DESCRIPTION");
  // An "X-" status reads as 4, and 4 & 3 is 0; the codes 1 to 3 pass unchanged.
  event.Status = ToCode(kEventStates, vevent.GetText("STATUS")) & 3;
  event.TransparentType = platform::EqualsIgnoringCase(vevent.GetText("TRANSP"), "TRANSPARENT") ? 1 : 0;
  event.sequence = ParseInt(GetValue(vevent, "SEQUENCE"));
  event.SelfAttendeeStatus = ToCode(kAttendeeStates, vevent.GetText(kOwnAnswerLine));

  TimeReader times(vevent, rules);
  if (const ContentLine* start = vevent.Find("DTSTART")) {
    const std::optional<TimeValue> value = ParseTime(start->value());
    event.AllDay = value && value->is_date;
    if (value && value->is_utc) event.TimeZone = "UTC";
    if (value && !value->is_utc && !value->is_date) {
      // A repeating event keeps the source of its foreign rules in TimeZone, from which
      // EventWriter reads them again through GetOwnRules.
      const auto& [name, own] = times.GetZone(*start);
      // A single event needs its own zone no more: its times are those of the whole world.
      event.TimeZone = own && vevent.Find("RRULE") ? own->source() : name;
    }
  }
  event.DTStart = times.Read(vevent, "DTSTART");
  event.DTEnd = times.Read(vevent, "DTEND");
  if (event.DTEnd == 0) event.Duration = GetValue(vevent, "DURATION");
  event.TimeStamp = times.Read(vevent, "DTSTAMP");
  event.created = times.Read(vevent, "CREATED");
  event.last_modified = times.Read(vevent, "LAST-MODIFIED");
  event.RecurrenceID = times.Read(vevent, "RECURRENCE-ID");
  if (const ContentLine* replaced = vevent.Find("RECURRENCE-ID")) {
    const bool is_date = replaced->value().size() == 8;  // whatever this occurrence has become
    // The id of a date is midnight UTC of its day, whatever the local zone: 1 July 2025 is day
    // 20,270 and gives 1,751,328,000.
    if (is_date) event.RecurrenceID = GetDayNumber(event.RecurrenceID) * 86'400;
    event.and_following = platform::EqualsIgnoringCase(replaced->GetParameter("RANGE"), "THISANDFUTURE");
  }
  if (event.RecurrenceID == 0) event.RRule = GetRule(vevent, "RRULE");  // one of a series does not repeat itself
  event.ExRule = GetRule(vevent, "EXRULE");
  event.RDate = times.ReadList(vevent, "RDATE");
  event.ExDate = times.ReadList(vevent, "EXDATE");
  // Taken after the times and lists above, since reading them can still raise it.
  result.has_foreign_zone = times.has_foreign_zone();

  if (const ContentLine* organizer = vevent.Find("ORGANIZER")) event.Organizer = organizer->text();
  for (const ContentLine& line : vevent.lines) {
    if (!line.Is("ATTENDEE")) continue;
    event.attendees.push_back(ReadAttendee(line));
    if (event.attendees.size() == kMostGuests) break;
  }
  for (const Component& component : vevent.components) {
    if (component.name != "VALARM" || event.alarms.size() == kMostAlarms) continue;
    // An alarm without a readable trigger is left out here; WriteAlarms finds it in the VEVENT and
    // keeps it.
    if (std::optional<Alarm> alarm = ReadAlarm(component)) event.alarms.push_back(*std::move(alarm));
  }
  event.HasAttendee = !event.attendees.empty();
  event.HasAlarm = !event.alarms.empty();
  return result;
}

}  // namespace ical
