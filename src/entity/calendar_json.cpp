#include "entity/calendar_json.h"

#include "entity/mail_json.h"
#include "platform/base/time.h"

namespace shared {

int GetEventSpanKind(const ical::Event& event) {
  if (event.IsRecurring()) return 0;
  const int64_t start = event.DTStart * 1000, end = event.GetEndTime() * 1000;
  const platform::CalendarTime first = platform::ToLocal(start), last = platform::ToLocal(end);
  const auto is_midnight = [](const platform::CalendarTime& t) { return !t.hour && !t.minute && !t.second; };
  if (!is_midnight(first) || !is_midnight(last)) {
    return first.year == last.year && first.month == last.month && first.day == last.day ? 3 : 1;
  }
  // By the calendar: a day has 23 or 25 hours when the clocks change.
  platform::CalendarTime next = first;
  ++next.day;
  return end > platform::FromLocal(next) ? 1 : 2;
}

Json CalendarEventToJson(const ical::Event& event, const std::string& untitled) {
  Json json;
  json.Set("eventId", Json::Number(event.Id));
  json.Set("calendarId", Json::Number(event.CalendarId));
  json.Set("subject", event.Summary.empty() ? untitled : event.Summary);
  json.Set("dttimestamp", FormatUtcTime(event.TimeStamp));
  return json;
}

Json CalendarInstancesToJson(const std::vector<EventInstances>& events, const std::string& untitled) {
  constexpr const char* kGroups[] = {"repeat", "multi", "single", "normal"};
  Json json;
  for (const char* group : kGroups) json.Set(group, Json::MakeArray());
  for (const auto& [event, instances] : events) {
    Json times = Json::MakeArray();
    for (const EventInstance& instance : instances) {
      times.Add(Json::Array{FormatUtcTime(instance.start), FormatUtcTime(instance.end)});
    }
    Json item = CalendarEventToJson(*event, untitled);
    item.Set("instances", std::move(times));
    json.Find(kGroups[GetEventSpanKind(*event)])->Add(std::move(item));
  }
  return json;
}

}  // namespace shared
