#include "entity/calendar_json.h"

#include "entity/ical_zone.h"
#include "entity/mail_json.h"
#include "platform/base/time.h"
#include "shared/visible_text.h"

namespace shared {

namespace {

bool IsMidnight(const platform::CalendarTime& time) {
  return !time.hour && !time.minute && !time.second;
}

bool IsSameDay(const platform::CalendarTime& a, const platform::CalendarTime& b) {
  return a.year == b.year && a.month == b.month && a.day == b.day;
}

}  // namespace

int GetEventSpanKind(const ical::Event& event) {
  if (event.IsRecurring() || event.and_following) return 0;
  const int64_t start = event.DTStart, end = event.GetEndTime();
  if (event.AllDay) return ical::GetDayNumber(end) - ical::GetDayNumber(start) > 1 ? 1 : 2;
  const platform::CalendarTime first = platform::ToLocal(start * 1000);
  const platform::CalendarTime last = platform::ToLocal(std::max(end - 1, start) * 1000);  // midnight is the next day's
  const bool is_whole = end > start && IsMidnight(first) && IsMidnight(platform::ToLocal(end * 1000));
  return !IsSameDay(first, last) ? 1 : is_whole ? 2 : 3;
}

std::string FormatPageTime(int64_t time, bool all_day) {
  const platform::CalendarTime clock = all_day ? platform::ToUtc(ical::GetDayNumber(time) * 86'400'000)  //
                                               : platform::ToLocal(time * 1000);
  char text[40];
  const int length = snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d", clock.year, clock.month, clock.day,
                              clock.hour, clock.minute, clock.second);
  return std::string(text, all_day ? length - 9 : length);
}

Json CalendarEventToJson(const ical::Event& event, const std::string& untitled) {
  Json json;
  json.Set("eventId", Json::Number(event.Id));
  json.Set("calendarId", Json::Number(event.CalendarId));
  if (event.OriginalID != 0) json.Set("seriesId", Json::Number(event.OriginalID));
  const std::string title = KeepVisibleLine(event.Summary);
  json.Set("subject", title.empty() ? untitled : title);
  json.Set("dttimestamp", FormatUtcTime(event.TimeStamp));
  if (event.Status == ical::kCancelledEvent) json.Set("cancelled", true);
  if (event.SelfAttendeeStatus == ical::kNeedsAction) json.Set("unanswered", true);
  return json;
}

Json CalendarInstancesToJson(const std::vector<EventInstances>& events, const std::string& untitled) {
  constexpr const char* kGroups[] = {"repeat", "multi", "single", "normal"};
  Json json;
  for (const char* group : kGroups) json.Set(group, Json::MakeArray());
  for (const auto& [event, instances] : events) {
    Json times = Json::MakeArray();
    for (const EventInstance& instance : instances) {
      times.Add(Json::Array{FormatUtcTime(instance.start), FormatUtcTime(instance.end),
                            FormatPageTime(instance.start, event->AllDay),
                            FormatPageTime(instance.end, event->AllDay)});
    }
    Json item = CalendarEventToJson(*event, untitled);
    item.Set("instances", std::move(times));
    json.Find(kGroups[GetEventSpanKind(*event)])->Add(std::move(item));
  }
  return json;
}

}  // namespace shared
