/*
 * Works out which occurrences of stored events touch a window, and moves or deletes single ones.
 * For reading, events go from the provider through GetInstances into an InstanceCollector, which
 * limits their number. An occurrence that is changed becomes an event of its own, whose OriginalID
 * names the series and whose RecurrenceID is the start it replaces; one that is deleted becomes an
 * excluded date of the series. A change with and_following stands for many occurrences, so
 * TakeFromFollowing has to single one out before it is edited. The steps of an edit run in one
 * transaction.
 */
#include "storage/calendar/event_instances.h"

#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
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

bool ExcludeOccurrence(storage::CalendarProvider* provider, int64_t series_id, int64_t start) {
  ical::Event series{.Id = series_id};
  if (!provider->GetEvent(&series)) return false;
  // The date is written in the form of the series. A whole day goes from its day number to the
  // midnight of Greenwich before it is formatted, so that the zone of the computer cannot push it
  // to the day before.
  const std::string date = series.AllDay ? ical::FormatDate(platform::ToUtc(ical::GetDayNumber(start) * kDay * 1000))
                                         : ical::FormatUtc(start);
  return provider->AddExDate(series_id, date) && provider->MarkEventDirty(series_id, true);
}

// Of a change that is for all behind it, the first of which has the change's own start.
int64_t GetReplaced(const ical::Event& change, int64_t start) {
  // A change that moved 10,000 to 10,900 shows the next day at 97,300; that stands for 97,300 -
  // 10,900 + 10,000 = 96,400 in the series.
  return start - change.DTStart + change.RecurrenceID;
}

// From now on the change begins with the next day of its series.
bool LeaveFirstDay(storage::CalendarProvider* provider, ical::Event change) {
  // `change` is a copy, because the caller still needs the old times to make the exception from
  // them.
  ical::Event series{.Id = change.OriginalID};
  std::vector<int64_t> replaced;
  if (!provider->GetEvent(&series) || !provider->GetRecurrenceIds(series.Id, &replaced)) return false;
  // RecurrenceID is read from its column as it is, while the starts of a whole-day series are
  // local midnights. This makes the two comparable.
  const int64_t first = series.AllDay ? ical::GetDayStart(change.RecurrenceID) : change.RecurrenceID;
  // The short window is enough for daily or weekly series and keeps the work small; a yearly one
  // is found only with 400 days, rarer ones with 4,000.
  for (const int64_t days : {40, 400, 4000}) {
    std::set<EventInstance> instances = GetInstances(series, {first, first + days * kDay}, replaced);
    // Drops the day that is being left, and whatever began earlier and still reaches into the
    // window.
    std::erase_if(instances, [&](const EventInstance& one) { return one.start <= first; });
    if (instances.empty()) continue;
    // The length is taken before the start moves. If the series goes on from 10,000 to 96,400, a
    // DTStart of 10,900 becomes 97,300, and the end follows by the same length.
    const int64_t length = change.GetDurationSeconds();
    change.RecurrenceID = instances.begin()->start;
    change.DTStart += change.RecurrenceID - first;
    change.DTEnd = change.DTStart + length;
    change.Duration.clear();
    return provider->SaveEvent(&change, true);
  }
  // Nothing is left for the change to stand for.
  return provider->DeleteEvent(change.Id);
}

// Id 0 marks it as not stored yet. The times and alarms are still those of `series`; whoever moves
// the occurrence has to set them afterwards.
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

// The window's end is outside, and so is what ends just at its start. What has no length but
// begins at the start is inside: for 100 to 200, 50 to 100 is out and 100 to 100 is in.
bool IsOutside(const EventInstance& one, const TimeWindow& window) {
  return one.start >= window.end || (one.end <= window.start && one.start < window.start);
}

// Counts what lies on each day of a window. What lies outside (RDate) shares one more.
class DayCounter {
 public:
  // The end lies at least one second behind the start, or the clamp in GetDay would have its
  // bounds reversed. Two more slots are for a day that is cut off and for what lies outside: seven
  // days give nine slots, of which the last is shared.
  explicit DayCounter(const TimeWindow& window)
      : window_{window.start, std::max(window.end, window.start + 1)},
        counts_(static_cast<size_t>((window_.end - window_.start) / kDay + 2)) {}

  // How many there are already on its first day; it is one more, unless that has enough.
  int Add(const EventInstance& one, int enough = INT_MAX) {
    const bool is_outside = IsOutside(one, window_);
    const size_t first = is_outside ? counts_.size() - 1 : GetDay(one.start);
    // One second less, so that an event ending at midnight does not count for the next day.
    // Without a length it would fall before its own first day, hence the max.
    const size_t last = is_outside ? first : std::max(GetDay(one.end - 1), first);
    const int before = counts_[first];
    for (size_t day = first; day <= last && before < enough; ++day) ++counts_[day];
    return before;
  }

 private:
  size_t GetDay(int64_t time) const {
    return static_cast<size_t>((std::clamp(time, window_.start, window_.end - 1) - window_.start) / kDay);
  }

  const TimeWindow window_;
  std::vector<int> counts_;
};

// Takes as many occurrences as a page can show in some seconds. Where there are more, all have their turns: on each day
// each calendar, and in it each event, is there once before another is there twice.
class InstanceCollector {
 public:
  explicit InstanceCollector(const TimeWindow& window) : window_(window) {}

  void Add(ical::EventPtr event, std::set<EventInstance> instances) {
    DayCounter days(window_);
    std::erase_if(instances, [&](const EventInstance& one) {
      const int turn = days.Add(one, kMostOfDay);
      // The event is not in the list yet; events_.size() is the index it gets below. It surely
      // gets there, as an occurrence with a place is one that stays.
      if (turn < kMostOfDay) places_.push_back({turn, 0, events_.size(), one});
      return turn >= kMostOfDay;
    });
    if (!instances.empty()) events_.push_back({std::move(event), std::move(instances)});
    // Sorting waits until there are ten times too many, which bounds the memory without sorting at
    // each event.
    if (places_.size() > 10 * kMost) LeaveOut();
  }

  std::vector<EventInstances> Take() {
    if (places_.size() > kMost) LeaveOut();
    // Empty events are removed only now, because the places refer to events by index. The
    // collector cannot be used after this.
    std::erase_if(events_, [](const EventInstances& one) { return one.instances.empty(); });
    return std::move(events_);
  }

 private:
  static constexpr size_t kMost = 10'000;
  struct Place {
    int of_event, of_calendar;  // that day
    size_t event;
    EventInstance instance;
  };

  void LeaveOut() {
    // The first sort puts the first occurrences of all events ahead, so these get the early turns
    // of their calendar. If one calendar has turns 0, 1 and 2 on a day, the only occurrence of
    // another has 0 and comes before the last two. The sorts are stable, so equal turns keep the
    // earlier order.
    std::ranges::stable_sort(places_, {}, &Place::of_event);
    std::map<int64_t, DayCounter> calendars;
    for (Place& place : places_) {
      const int64_t calendar = events_[place.event].event->CalendarId;
      place.of_calendar = calendars.try_emplace(calendar, window_).first->second.Add(place.instance);
    }
    std::ranges::stable_sort(places_, {}, &Place::of_calendar);
    // Must come before the resize, which forgets the places. Callers make sure that there are more
    // than kMost.
    for (size_t i = kMost; i < places_.size(); ++i) events_[places_[i].event].instances.erase(places_[i].instance);
    places_.resize(kMost);
  }

  const TimeWindow window_;
  std::vector<Place> places_;
  std::vector<EventInstances> events_;
};

}  // namespace

bool TakeFromFollowing(int64_t start, ical::Event* event) {
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  // When the first occurrence is taken, the change itself has to move on; otherwise it stays as it
  // is, and only `event` becomes something new.
  const bool is_first = start <= event->DTStart;
  if (!provider || (is_first && !LeaveFirstDay(provider, *event))) return false;
  // MakeException writes the Id of the change into OriginalID, but the exception belongs to the
  // series.
  const int64_t series = event->OriginalID;
  *event = MakeException(*event, is_first ? event->RecurrenceID : GetReplaced(*event, start));
  event->OriginalID = series;
  event->and_following = false;
  return true;
}

std::vector<EventInstances> GetEventInstances(const TimeWindow& window) {
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  std::vector<ical::EventPtr> events;
  std::map<int64_t, std::vector<int64_t>> replaced;
  std::map<int64_t, std::vector<std::string>> following;
  // No zone is further from Greenwich than a day, so this misses no whole day at the edges.
  const int64_t from = window.start - kDay, to = window.end + kDay;  // whole days are stored by the clock of Greenwich
  if (!provider || !provider->GetEventsInRange(from, to, &events) || !provider->GetExceptionMap(0, &replaced) ||
      !provider->GetFollowing(from, to, &replaced, &following)) {
    return {};
  }
  InstanceCollector collector(window);
  for (ical::EventPtr& event : events) {
    const auto dates = following.find(event->Id);
    // Such a change has no rule to unfold; the days it holds for come as dates. They were fetched
    // for the wider range, so those outside the window are removed below.
    if (dates != following.end()) event->RDate = dates->second;
    std::set<EventInstance> instances = GetInstances(*event, window, replaced[event->Id]);
    if (dates != following.end()) {
      std::erase_if(instances, [&](const EventInstance& one) { return IsOutside(one, window); });
    }
    collector.Add(std::move(event), std::move(instances));
  }
  return collector.Take();
}

bool ModifyEventInstance(int64_t event_id, const EventInstance& old_instance, const EventInstance& new_instance,
                         std::optional<bool> all_day) {
  const bool same = old_instance.start == new_instance.start && old_instance.end == new_instance.end;
  storage::CalendarProvider* provider = storage::GetCalendarProvider();
  if (event_id == 0 || same || new_instance.end < new_instance.start || !provider) return false;
  ical::Event event;
  if (!LoadEvent(provider, event_id, &event)) return true;
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    if (event.IsRecurring()) {
      event = MakeException(event, old_instance.start);
    } else if (event.and_following && event.OriginalID != 0 && !TakeFromFollowing(old_instance.start, &event)) {
      return false;
    }
    // Must run before DTStart is overwritten. With a start moved from 1,000 to 4,600, an alarm at
    // 400 goes to 4,000. For a new exception DTStart is still the start of the series, which its
    // alarms refer to.
    for (ical::Alarm& alarm : event.alarms) {
      if (alarm.TriggerType == ical::kAtTime) alarm.Timestamp += new_instance.start - event.DTStart;
    }
    event.DTStart = new_instance.start;
    event.DTEnd = new_instance.end;
    // The old length would contradict the new end.
    event.Duration.clear();
    event.AllDay = all_day.value_or(event.AllDay);
    return provider->SaveEvent(&event, true);
  });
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
    if (event.and_following) {
      // The exception is not stored: only its series and the start it replaces are needed, to
      // exclude that day.
      return TakeFromFollowing(start, &event) && ExcludeOccurrence(provider, event.OriginalID, event.RecurrenceID);
    }
    // Without the excluded date the series would show its original occurrence again, as nothing
    // replaces it any more.
    return provider->DeleteEvent(event.Id) && ExcludeOccurrence(provider, event.OriginalID, event.RecurrenceID);
  });
}

}  // namespace shared
