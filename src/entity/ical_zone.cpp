#include "entity/ical_zone.h"

#include <unicode/vtzone.h>

#include <optional>

#include "entity/ical_zone_rules.h"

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

using ZonePtr = std::unique_ptr<icu::BasicTimeZone>;

// Null when the zone database does not have it.
ZonePtr MakeZone(const std::string& name) {
  const icu::UnicodeString id = ToUnicode(name.empty() ? GetLocalZone() : name);
  std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(id));
  if (*zone == icu::TimeZone::getUnknown()) return nullptr;
  return ZonePtr(dynamic_cast<icu::BasicTimeZone*>(zone.release()));
}

int64_t FromWallClockIn(const icu::BasicTimeZone& zone, const platform::CalendarTime& time) {
  const int64_t wall_ms = platform::FromUtc(time);
  UErrorCode status = U_ZERO_ERROR;
  int32_t raw = 0, saving = 0;
  zone.getOffsetFromLocal(static_cast<UDate>(wall_ms), UCAL_TZ_LOCAL_FORMER, UCAL_TZ_LOCAL_FORMER, raw, saving, status);
  return (wall_ms - raw - saving) / 1000;
}

// Null for a zone that goes by its name.
const ZoneRules* FindOwnRules(const std::string& zone) {
  if (!zone.starts_with("BEGIN:VTIMEZONE")) return nullptr;
  // A series asks for each of its occurrences.
  thread_local std::string last_zone;
  thread_local std::optional<ZoneRules> last;
  if (!last || last_zone != zone) {
    const std::optional<std::vector<Component>> components = ParseComponents(zone);
    last.emplace(components && !components->empty() ? components->front() : Component());
    last_zone = zone;
  }
  return last->ok() ? &*last : nullptr;
}

}  // namespace

std::string GetTzid(const std::string& zone) {
  const ZoneRules* const own = FindOwnRules(zone);
  return own ? own->tzid() : zone;
}

std::string FindZone(std::string_view tzid) {
  if (const std::string zone(tzid); FindOwnRules(zone)) return zone;
  for (std::string_view name = tzid; !name.empty();) {  // "/example.org/2005/Europe/Berlin"
    UErrorCode status = U_ZERO_ERROR;
    icu::UnicodeString known;
    icu::TimeZone::getCanonicalID(ToUnicode(name), known, status);
    if (U_SUCCESS(status)) return ToUtf8(known) == "Etc/UTC" ? "UTC" : std::string(name);
    const size_t slash = name.find('/');
    name = slash == name.npos ? "" : name.substr(slash + 1);
  }
  UErrorCode status = U_ZERO_ERROR;
  icu::UnicodeString id;
  icu::TimeZone::getIDForWindowsID(ToUnicode(tzid), nullptr, id, status);
  return ToUtf8(id);
}

std::string GetLocalZone() {
  const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createDefault());
  icu::UnicodeString id;
  return FindZone(ToUtf8(zone->getID(id)));
}

int64_t FromWallClock(const platform::CalendarTime& time, const std::string& zone) {
  if (const ZoneRules* const own = FindOwnRules(zone)) return own->FromWallClock(time);
  const ZonePtr rules = zone.empty() || zone == "UTC" ? nullptr : MakeZone(zone);
  if (rules) return FromWallClockIn(*rules, time);
  return (zone.empty() ? platform::FromLocal(time) : platform::FromUtc(time)) / 1000;
}

platform::CalendarTime ToWallClock(int64_t seconds, const std::string& zone) {
  if (zone.empty()) return platform::ToLocal(seconds * 1000);
  if (const ZoneRules* const own = FindOwnRules(zone)) return own->ToWallClock(seconds);
  int32_t raw = 0, saving = 0;
  if (const ZonePtr rules = MakeZone(zone)) {
    UErrorCode status = U_ZERO_ERROR;
    rules->getOffset(static_cast<UDate>(seconds * 1000), false, raw, saving, status);
  }
  return platform::ToUtc(seconds * 1000 + raw + saving);
}

std::string WriteZone(const std::string& tzid, int64_t from) {
  const std::string name = FindZone(tzid);
  if (name.empty()) return {};
  const std::unique_ptr<icu::VTimeZone> zone(icu::VTimeZone::createVTimeZoneByID(ToUnicode(name)));
  if (!zone) return {};
  // Only changes after this time are written. Before the first of them other clients know no offset.
  constexpr int64_t kOneYear = 366 * 86'400;
  UErrorCode status = U_ZERO_ERROR;
  icu::UnicodeString text;
  zone->write(static_cast<UDate>((from - kOneYear) * 1000), text, status);
  if (U_FAILURE(status)) return {};
  text.findAndReplace(ToUnicode("TZID:" + name + "\r\n"), ToUnicode("TZID:" + tzid + "\r\n"));
  return ToUtf8(text);
}

}  // namespace ical
