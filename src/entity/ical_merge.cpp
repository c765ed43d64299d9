#include "entity/ical_merge.h"

#include <algorithm>

#include "entity/event_instances.h"
#include "entity/ical_component.h"
#include "entity/ical_event_text.h"
#include "entity/ical_zone.h"
#include "entity/series_change.h"
#include "platform/base/ascii.h"
#include "platform/base/time.h"
#include "shared/text.h"

namespace ical {
namespace {

using Events = std::vector<EventPtr>;

// Something that is changed as a whole.
struct Field {
  bool (*is_same)(const Event& a, const Event& b);
  void (*take)(const Event& from, Event* to);
  std::string (*note)(const Event& event);  // for the one that gives way; null: nobody would miss it
};

// Servers tidy up what they store.
std::string Tidy(std::string text) {
  std::erase(text, '\r');
  return std::string(shared::TrimAscii(text));
}

std::string NoteTime(const Event& event) {
  if (event.AllDay) return FormatDate(platform::ToUtc(GetDayNumber(event.DTStart) * 86'400'000));
  const platform::CalendarTime time = platform::ToLocal(event.DTStart * 1000);
  char text[32];
  snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d", time.year, time.month, time.day, time.hour, time.minute);
  return text;
}

template <std::string Event::*member>
constexpr Field kText = {[](const Event& a, const Event& b) { return Tidy(a.*member) == Tidy(b.*member); },
                         [](const Event& from, Event* to) { to->*member = from.*member; },
                         [](const Event& event) { return Tidy(event.*member); }};

template <auto... members>
constexpr Field kValue = {[](const Event& a, const Event& b) { return ((a.*members == b.*members) && ...); },
                          [](const Event& from, Event* to) { ((to->*members = from.*members), ...); }, nullptr};

constexpr Field kTime = {
    [](const Event& a, const Event& b) {
      return a.AllDay == b.AllDay && a.DTStart == b.DTStart && a.GetEndTime() == b.GetEndTime();
    },
    kValue<&Event::DTStart, &Event::DTEnd, &Event::Duration, &Event::AllDay, &Event::TimeZone>.take, NoteTime};

constexpr Field kAlarms = {[](const Event& a, const Event& b) {
                             return std::ranges::equal(a.alarms, b.alarms, [](const Alarm& one, const Alarm& other) {
                               return one.TriggerType == other.TriggerType && one.Timestamp == other.Timestamp;
                             });
                           },
                           [](const Event& from, Event* to) { to->alarms = from.alarms; }, nullptr};

constexpr Field kFields[] = {kText<&Event::Summary>,
                             kText<&Event::Location>,
                             kTime,
                             kAlarms,
                             kValue<&Event::RRule, &Event::RDate, &Event::ExRule, &Event::TimeZone>,
                             kValue<&Event::Status>,
                             kValue<&Event::SelfAttendeeStatus>,
                             kValue<&Event::TransparentType>,
                             kValue<&Event::Organizer>,
                             kValue<&Event::and_following>};
constexpr Field kDescription = kText<&Event::Description>;

std::string GetKey(const Attendee& attendee) {
  return platform::ToLowerAscii(attendee.Email);
}
std::string GetKey(const std::string& date) {
  const std::optional<int64_t> time = ParseTimeText(date, "UTC");
  return time ? std::to_string(*time) : date;
}

template <class T>
const T* Find(const std::vector<T>& list, const T& item) {
  const auto found = std::ranges::find_if(list, [&](const T& one) { return GetKey(one) == GetKey(item); });
  return found == list.end() ? nullptr : &*found;
}

// What the user has taken out goes, what he has put in comes.
template <class T>
void JoinLists(const Events& known, std::vector<T> Event::*member, const Event& edited, Event* there) {
  std::vector<T>& list = there->*member;
  const auto was_in = [&](const T& item) {
    return [&, member](const EventPtr& version) { return Find(version.get()->*member, item) != nullptr; };
  };
  std::erase_if(list,
                [&](const T& item) { return !Find(edited.*member, item) && std::ranges::any_of(known, was_in(item)); });
  for (const T& item : edited.*member) {
    const bool was_always_in = !known.empty() && std::ranges::all_of(known, was_in(item));
    if (!Find(list, item) && !was_always_in) list.push_back(item);
  }
}

// The user's own answer, say.
void JoinAnswers(const Events& known, const Event& edited, Event* there) {
  for (Attendee& attendee : there->attendees) {
    const Attendee* const mine = Find(edited.attendees, attendee);
    const auto says_so = [&](const EventPtr& version) {
      const Attendee* const old = Find(version->attendees, attendee);
      return !old || old->Status == mine->Status;
    };
    if (mine && (known.empty() ? attendee.Status == kNeedsAction : !std::ranges::all_of(known, says_so))) {
      attendee.Status = mine->Status;
    }
  }
}

bool IsSameList(const Event& a, const Event& b) {
  const auto answers = [](const Event& event) {
    std::set<std::pair<std::string, int32_t>> set;
    for (const Attendee& attendee : event.attendees) set.emplace(GetKey(attendee), attendee.Status);
    return set;
  };
  const auto dates = [](const Event& event) {
    std::set<std::string> set;
    for (const std::string& date : event.ExDate) set.insert(GetKey(date));
    return set;
  };
  return answers(a) == answers(b) && dates(a) == dates(b);
}

bool IsSame(const Event& a, const Event& b) {
  return kDescription.is_same(a, b) && IsSameList(a, b) &&
         std::ranges::all_of(kFields, [&](const Field& field) { return field.is_same(a, b); });
}

// Whether the server has taken the last of several known versions is open: what one of them says otherwise is the
// user's work.
enum class Choice { kTheirs, kMine, kDisputed };
Choice Choose(const Field& field, const Events& known, const Event& there, const Event& edited) {
  const auto is_as = [&](const Event& event) {
    return [&](const EventPtr& version) { return field.is_same(*version, event); };
  };
  if (field.is_same(there, edited)) return Choice::kTheirs;
  if (std::ranges::any_of(known, is_as(there))) return Choice::kMine;
  return !known.empty() && std::ranges::all_of(known, is_as(edited)) ? Choice::kTheirs : Choice::kDisputed;
}

void AddLine(const std::string& line, std::string* text) {
  if (!line.empty() && !text->contains(line)) text->append(text->empty() ? "" : "\n").append(line);
}

void JoinEvent(const Events& known, const Event& edited, Event* there) {
  std::string given_way;
  for (const Field& field : kFields) {
    const Choice choice = Choose(field, known, *there, edited);
    if (choice == Choice::kTheirs) continue;
    if (choice == Choice::kDisputed && field.note) AddLine(field.note(*there), &given_way);
    field.take(edited, there);
  }
  const Choice choice = Choose(kDescription, known, *there, edited);
  if (choice == Choice::kMine) there->Description = edited.Description;
  if (choice == Choice::kDisputed) AddLine(edited.Description, &there->Description);
  AddLine(given_way, &there->Description);
  JoinLists(known, &Event::attendees, edited, there);
  JoinLists(known, &Event::ExDate, edited, there);
  JoinAnswers(known, edited, there);
  there->sequence = std::max(there->sequence, edited.sequence);
}

std::vector<Events> ReadVersions(std::string_view text) {
  std::vector<Events> versions;
  const std::optional<std::vector<Component>> components = ParseComponents(text);
  if (!components) return versions;
  for (const Component& component : *components) {
    Calendar version;
    if (version.Parse(component.source)) versions.push_back(std::move(version.events));
  }
  return versions;
}

// The series itself has no such time.
EventPtr FindOccurrence(const Events& events, int64_t recurrence_id) {
  const auto found = std::ranges::find(events, recurrence_id, &Event::RecurrenceID);
  return found == events.end() ? nullptr : *found;
}

// First dates were cut off, or have come before it: the others are what they were.
bool HasOtherBegin(const Event& before, const Event& after) {
  const auto has = [](const Event& series, int64_t start) {
    return shared::GetInstances(series, {start, start + 1}, {}).contains({.start = start});
  };
  return before.AllDay == after.AllDay && (has(before, after.DTStart) || has(after, before.DTStart));
}

// Occurrences are known by their starts. Where the series has moved since, or elsewhere, they get its new ones.
Events FollowSeries(const Events& version, const Event& series) {
  const EventPtr own = FindOccurrence(version, 0);
  if (!own || own->RRule.empty() || (own->DTStart == series.DTStart && own->AllDay == series.AllDay)) return version;
  std::vector<int64_t> starts;
  for (const EventPtr& event : version) starts.push_back(event->RecurrenceID);
  const std::map<int64_t, int64_t> moved = shared::FindOccurrences(*own, series, starts);
  Events events;
  for (const EventPtr& event : version) {
    events.push_back(std::make_shared<Event>(*event));
    const auto place = moved.find(event->RecurrenceID);
    if (event == own) {
      events.back()->ExDate = shared::FindExcludedDates(*own, series);
    } else if (place != moved.end()) {
      events.back()->RecurrenceID = series.AllDay ? GetDayNumber(place->second) * 86'400 : place->second;
    }
  }
  return events;
}

}  // namespace

void JoinEdit(const Event& read, const Event& edited, Event* stored) {
  JoinEvent({std::make_shared<Event>(read)}, edited, stored);
  stored->TimeStamp = edited.TimeStamp;
  stored->last_modified = edited.last_modified;
}

Event MakeOccurrence(const Event& series, int64_t recurrence_id) {
  constexpr int64_t kDay = 86'400;
  const int64_t length = series.GetDurationSeconds();
  Event occurrence = series;
  occurrence.ClearRecurrence();
  occurrence.Duration.clear();
  occurrence.RecurrenceID = recurrence_id;
  occurrence.DTStart = series.AllDay ? GetDayStart(recurrence_id) : recurrence_id;
  occurrence.DTEnd = series.AllDay ? GetDayStart(recurrence_id, static_cast<int>((length + kDay / 2) / kDay))
                                   : occurrence.DTStart + length;
  return occurrence;
}

std::string WriteVersion(const std::vector<EventPtr>& events) {
  Calendar file;
  file.events = events;
  return file.ToICalString();
}

JoinedEvents JoinEdits(std::string_view known, const std::vector<EventPtr>& on_server,
                       const std::vector<EventPtr>& edited) {
  std::vector<Events> versions = ReadVersions(known);
  Calendar mine;
  mine.Parse(WriteVersion(edited));  // read as the others are
  const auto get_known = [&](int64_t recurrence_id) {
    Events found;
    for (const Events& version : versions) {
      if (const EventPtr event = FindOccurrence(version, recurrence_id)) found.push_back(event);
    }
    return found;
  };
  Events there = on_server;
  const EventPtr my_series = FindOccurrence(mine.events, 0), their_series = FindOccurrence(there, 0);
  if (my_series && their_series) {
    Event series = *their_series;
    JoinEvent(get_known(0), *my_series, &series);
    const bool is_moved_there = series.DTStart != my_series->DTStart;
    if (!is_moved_there || !HasOtherBegin(*my_series, series)) {
      for (Events& version : versions) version = FollowSeries(version, series);
      for (Events* const events : {&there, &mine.events}) *events = FollowSeries(*events, series);
    }
  }
  // Both sides may have changed an occurrence that was like its series.
  const auto get_known_or_usual = [&](int64_t recurrence_id) {
    Events found = get_known(recurrence_id);
    if (!found.empty() || recurrence_id == 0) return found;
    for (const EventPtr& series : get_known(0)) {
      found.push_back(std::make_shared<Event>(MakeOccurrence(*series, recurrence_id)));
    }
    return found;
  };
  const auto is_one_of = [](const Events& events, const Event& event) {
    return std::ranges::any_of(events, [&](const EventPtr& one) { return IsSame(*one, event); });
  };
  JoinedEvents joined;
  for (const EventPtr& event : there) {
    const EventPtr own = FindOccurrence(mine.events, event->RecurrenceID);
    if (!own && is_one_of(get_known(event->RecurrenceID), *event)) {  // the user has taken it back
      joined.is_edited = true;
      continue;
    }
    joined.events.push_back(std::make_shared<Event>(*event));
    if (own) JoinEvent(get_known_or_usual(event->RecurrenceID), *own, joined.events.back().get());
    joined.is_edited |= !IsSame(*joined.events.back(), *event);
  }
  for (const EventPtr& own : mine.events) {
    if (FindOccurrence(there, own->RecurrenceID)) continue;
    const Events before = get_known(own->RecurrenceID);
    const bool was_always_there = !versions.empty() && before.size() == versions.size();
    if (was_always_there && is_one_of(before, *own)) continue;  // others have taken it back
    joined.events.push_back(own);
    joined.is_edited = true;
  }
  return joined;
}

}  // namespace ical
