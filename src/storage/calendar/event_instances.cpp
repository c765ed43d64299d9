#include "storage/calendar/event_instances.h"

#include "entity/ical_event_text.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace shared {
namespace {

constexpr int64_t kDay = 86400;

// False: it does not exist.
bool LoadEvent(storage::CalendarProvider* provider, int64_t id, ical::Event* event) {
  event->Id = id;
  if (provider->GetEvent(event)) return true;
  LOG(WARNING) << "Event to deleted is not exists:" << id;
  return false;
}

bool IsMidnight(int64_t time) {
  const platform::CalendarTime local = platform::ToLocal(time * 1000);
  return local.hour == 0 && local.minute == 0 && local.second == 0;
}

bool ExcludeOccurrence(storage::CalendarProvider* provider, int64_t series_id, int64_t start) {
  return provider->AddExDate(series_id, ical::FormatUtc(start)) && provider->MarkEventDirty(series_id, true);
}

ical::Event MakeException(const ical::Event& series, int64_t replaced_start) {
  ical::Event exception = series;
  exception.Id = 0;
  exception.OriginalID = series.Id;
  exception.RecurrenceID = replaced_start;
  exception.ClearRecurrence();
  exception.TimeZone.clear();
  exception.TimeStamp = platform::NowSeconds();
  return exception;
}

}  // namespace

std::vector<EventInstances> GetEventInstances(const TimeWindow& window) {
  std::vector<EventInstances> result;
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  std::vector<ical::EventPtr> events;
  std::map<int64_t, std::vector<int64_t>> replaced;
  // A day more: whole days are stored as midnights of the zone in which the computer was.
  if (!provider || !provider->GetEventsInRange(window.start - kDay, window.end + kDay, &events) ||
      !provider->GetExceptionMap(0, &replaced)) {
    return result;
  }
  for (ical::EventPtr& event : events) {
    std::set<EventInstance> instances = GetInstances(*event, window, replaced[event->Id]);
    if (!instances.empty()) result.push_back({std::move(event), std::move(instances)});
  }
  return result;
}

bool ModifyEventInstance(int64_t event_id, const EventInstance& old_instance, const EventInstance& new_instance) {
  const bool same = old_instance.start == new_instance.start && old_instance.end == new_instance.end;
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  if (event_id == 0 || same || new_instance.end < new_instance.start || !provider) return false;
  ical::Event event;
  if (!LoadEvent(provider, event_id, &event)) return true;
  if (event.IsRecurring()) event = MakeException(event, old_instance.start);
  constexpr int kOwnTime = 2;
  for (ical::Alarm& alarm : event.alarms) {
    if (alarm.TriggerType == kOwnTime) alarm.Timestamp += new_instance.start - event.DTStart;
  }
  event.DTStart = new_instance.start;
  event.DTEnd = new_instance.end;
  event.Duration.clear();
  // Between whole days and hours the user drags it from one row of the calendar to another.
  event.AllDay =
      new_instance.end > new_instance.start && IsMidnight(new_instance.start) && IsMidnight(new_instance.end);
  return provider->SaveEvent(&event, true);
}

bool DeleteEventInstance(int64_t event_id, int mode, int64_t start) {
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  if (!provider) return false;
  if (mode == 0) return provider->RemoveEvent(event_id);
  ical::Event event;
  if (!LoadEvent(provider, event_id, &event)) return true;
  if (mode != 1) return false;
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    if (event.IsRecurring()) return ExcludeOccurrence(provider, event.Id, start);
    if (event.OriginalID == 0) return provider->RemoveEvent(event.Id);
    return provider->DeleteEvent(event.Id) && ExcludeOccurrence(provider, event.OriginalID, event.RecurrenceID);
  });
}

}  // namespace shared
