/*
 * Finds the zone that a calendar's name for it means, and converts between a zone's wall clock and
 * seconds since 1970. A zone is a string: empty for the device's own, a text that ReadZoneRules
 * can read, or a name. FromWallClock and ToWallClock test for these in that order. What FindZone
 * does not find becomes empty, and so counts as local time.
 */
#include "entity/ical_zone.h"

#include <unicode/timezone.h>

#include <optional>

#include "entity/ical_zone_rules.h"
#include "platform/base/time_zone.h"

namespace ical {
namespace {

icu::UnicodeString ToUnicode(std::string_view text) {
  return icu::UnicodeString::fromUTF8({text.data(), static_cast<int32_t>(text.size())});
}

std::string ToUtf8(const icu::UnicodeString& text) {
  std::string result;
  text.toUTF8String(result);
  return result;
}

// Null when it is UTC, or nobody knows it.
const platform::TimeZone* GetZone(const std::string& name) {
  if (name == "UTC") return nullptr;
  // A series asks for each of its occurrences.
  thread_local std::string last_name;
  // Kept for as long as the thread lives, so what Find returns has to stay valid. A null for an
  // unknown name is remembered too.
  thread_local const platform::TimeZone* last = nullptr;
  if (last_name != name) {
    last = platform::TimeZone::Find(name);
    last_name = name;
  }
  return last;
}

}  // namespace

std::string GetTzid(const std::string& zone) {
  const ZoneRulesPtr own = ReadZoneRules(zone);
  return own ? own->tzid() : zone;
}

std::string FindZone(std::string_view tzid) {
  constexpr size_t kLongest = 255;
  // Comes before the check of the length, as a text with rules may be longer than a name.
  if (ReadZoneRules(tzid)) return std::string(tzid);
  if (tzid.size() > kLongest) return {};
  for (std::string_view name = tzid; !name.empty();) {  // "/example.org/2005/Europe/Berlin"
    UErrorCode status = U_ZERO_ERROR;
    icu::UnicodeString known;
    icu::TimeZone::getCanonicalID(ToUnicode(name), known, status);
    const std::string canonical = U_SUCCESS(status) ? ToUtf8(known) : "";
    if (canonical == "Etc/UTC") return "UTC";
    if (const std::string zone(name); platform::TimeZone::Find(zone)) return zone;
    if (platform::TimeZone::Find(canonical)) return canonical;
    const size_t slash = name.find('/');
    name = slash == name.npos ? "" : name.substr(slash + 1);
  }
  UErrorCode status = U_ZERO_ERROR;
  icu::UnicodeString id;
  // Takes the whole text, as in "W. Europe Standard Time". If Windows has no such name, the result
  // is empty.
  icu::TimeZone::getIDForWindowsID(ToUnicode(tzid), nullptr, id, status);
  return ToUtf8(id);
}

std::string GetLocalZone() {
  return FindZone(platform::TimeZone::GetLocalName());
}

int64_t FromWallClock(const platform::CalendarTime& time, const std::string& zone) {
  if (zone.empty()) return platform::FromLocal(time) / 1000;
  if (const ZoneRulesPtr own = ReadZoneRules(zone)) return own->FromWallClock(time);
  const int64_t clock = platform::FromUtc(time) / 1000;
  const platform::TimeZone* const rules = GetZone(zone);
  return rules ? rules->FromClock(clock) : clock;
}

platform::CalendarTime ToWallClock(int64_t seconds, const std::string& zone) {
  if (zone.empty()) return platform::ToLocal(seconds * 1000);
  if (const ZoneRulesPtr own = ReadZoneRules(zone)) return own->ToWallClock(seconds);
  const platform::TimeZone* const rules = GetZone(zone);
  return platform::ToUtc((seconds + (rules ? rules->GetOffset(seconds) : 0)) * 1000);
}

int64_t GetDayNumber(int64_t time) {
  constexpr int64_t kDay = 86'400;
  // Midnight in UTC stands for its date in whatever zone the device is. Other times are rounded to
  // the nearest local midnight: 23:00 and 1:00 give the same day, and from noon on it is the next.
  if (time % kDay == 0) return time / kDay;
  platform::CalendarTime day = platform::ToLocal((time + kDay / 2) * 1000);
  day.hour = day.minute = day.second = day.millisecond = 0;
  return platform::FromUtc(day) / 1000 / kDay;
}

// Adds to the day's number instead of adding seconds, since a local day has 23 or 25 hours when
// the clocks change.
int64_t GetDayStart(int64_t time, int days_later) {
  return platform::FromLocal(platform::ToUtc((GetDayNumber(time) + days_later) * 86'400'000)) / 1000;
}

}  // namespace ical
