/*
 * Joins the user's edits with what the server holds by now, measured against versions known from
 * before. Choose decides for each Field whose value holds; JoinEvent applies that to one event and
 * merges its guests, excluded dates and answers one by one. JoinEdit does so for a single event,
 * JoinEdits for a series with its changed occurrences, matched by RecurrenceID. The series comes
 * first there, because a moved start gives the occurrences new ids. Where both sides have changed
 * a summary, location or time, the user's value wins and the server's is noted in the description.
 */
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
  // Serves for comparing and for notes only; take copies the text untouched. "Lunch" with and
  // without a line break at its end counts as equal.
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
      // The end is compared as a moment, so an end at 10:00 equals one hour from 9:00. TimeZone is
      // copied with the times but not compared: the same moments named in another zone are no
      // change.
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
// Stands outside kFields, because in a dispute both descriptions are kept and the notes of the
// other fields are added to them.
constexpr Field kDescription = kText<&Event::Description>;

std::string GetKey(const Attendee& attendee) {
  return platform::ToLowerAscii(attendee.Email);
}
std::string GetKey(const std::string& date) {
  // The same date written in two ways gets one key: "20250701" and "20250701T000000Z" both give
  // "1751328000".
  const std::optional<int64_t> time = ParseTimeText(date, "UTC");
  return time ? std::to_string(*time) : date;
}

template <class T>
std::set<std::string> GetKeys(const std::vector<T>& list) {
  std::set<std::string> keys;
  for (const T& item : list) keys.insert(GetKey(item));
  return keys;
}

// What the user has taken out goes, what he has put in comes.
template <class T>
void JoinLists(const Events& known, std::vector<T> Event::*member, const Event& edited, Event* there) {
  std::vector<std::set<std::string>> versions;
  for (const EventPtr& version : known) versions.push_back(GetKeys(version.get()->*member));
  const auto has = [](const std::string& key) {
    return [&key](const std::set<std::string>& version) { return version.contains(key); };
  };
  std::vector<T>& list = there->*member;
  const std::set<std::string> wanted = GetKeys(edited.*member);
  // An entry goes when the user no longer has it but a known version did. One that no known
  // version held was added by others and stays. With known {a, b}, edited {a, c} and there {b, d},
  // b goes and d stays.
  std::erase_if(list, [&](const T& item) {
    const std::string key = GetKey(item);
    return !wanted.contains(key) && std::ranges::any_of(versions, has(key));
  });
  std::set<std::string> taken = GetKeys(list);
  for (const T& item : edited.*member) {
    const std::string key = GetKey(item);
    // In the same example c comes in, while a, which the known version held and the server has
    // dropped, stays out: the result is {d, c}. Without known versions nothing counts as dropped
    // by others.
    const bool was_always_in = !versions.empty() && std::ranges::all_of(versions, has(key));
    if (!was_always_in && taken.insert(key).second) list.push_back(item);
  }
}

using Answers = std::map<std::string, int32_t>;  // AttendeeStatus of each guest
Answers GetAnswers(const Event& event) {
  Answers answers;
  for (const Attendee& attendee : event.attendees) answers.emplace(GetKey(attendee), attendee.Status);
  return answers;
}

// The user's own answer, say.
void JoinAnswers(const Events& known, const Event& edited, Event* there) {
  std::vector<Answers> versions;
  for (const EventPtr& version : known) versions.push_back(GetAnswers(*version));
  const Answers now = GetAnswers(edited);
  for (Attendee& attendee : there->attendees) {
    const auto mine = now.find(GetKey(attendee));
    if (mine == now.end()) continue;
    // A version without this guest says nothing against the server. The user's answer holds only
    // if some known version had another one; if he left a known NEEDS-ACTION alone, a DECLINED on
    // the server stays.
    const auto says_so = [&](const Answers& version) {
      const auto old = version.find(mine->first);
      return old == version.end() || old->second == mine->second;
    };
    // Without known versions nobody can tell who answered last, so only an open answer is filled
    // in.
    if (known.empty() ? attendee.Status == kNeedsAction : !std::ranges::all_of(versions, says_so)) {
      attendee.Status = mine->second;
    }
  }
}

bool IsSameList(const Event& a, const Event& b) {
  return GetAnswers(a) == GetAnswers(b) && GetKeys(a.ExDate) == GetKeys(b.ExDate);
}

bool IsSame(const Event& a, const Event& b) {
  // Stamps and sequence are not compared, so a difference in these alone is no edit.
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
  // With "Lunch" known: if only the server says "Dinner", that is kept; if only the user does, his
  // is taken; if they say two new things, it is disputed. Without known versions each difference
  // is disputed.
  if (field.is_same(there, edited)) return Choice::kTheirs;
  if (std::ranges::any_of(known, is_as(there))) return Choice::kMine;
  return !known.empty() && std::ranges::all_of(known, is_as(edited)) ? Choice::kTheirs : Choice::kDisputed;
}

void AddLine(const std::string& line, std::string* text) {
  // A line that is already somewhere in the text is not added again, so joining twice does not
  // repeat it.
  if (!line.empty() && !text->contains(line)) text->append(text->empty() ? "" : "\n").append(line);
}

void JoinEvent(const Events& known, const Event& edited, Event* there) {
  // The notes are held back until the description itself is settled, as taking the user's would
  // wipe them out.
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

// A series with its changed occurrences, found by their RecurrenceID; the series itself has none.
class Version {
 public:
  explicit Version(Events events) : events_(std::move(events)) {
    // emplace keeps the first event of each id; a second one is reached only through events(),
    // which JoinEdits relies on.
    for (const EventPtr& event : events_) by_id_.emplace(event->RecurrenceID, event);
  }
  const Events& events() const { return events_; }
  EventPtr Find(int64_t recurrence_id) const {
    const auto found = by_id_.find(recurrence_id);
    return found == by_id_.end() ? nullptr : found->second;
  }

 private:
  Events events_;
  std::map<int64_t, EventPtr> by_id_;
};

std::vector<Version> ReadVersions(std::string_view text) {
  std::vector<Version> versions;
  const std::optional<std::vector<Component>> components = ParseComponents(text);
  if (!components) return versions;
  // Each component at the top is one version. Those that cannot be parsed are left out, and an
  // unreadable text gives none, as if nothing were known.
  for (const Component& component : *components) {
    Calendar version;
    if (version.Parse(component.source)) versions.emplace_back(std::move(version.events));
  }
  return versions;
}

// First dates were cut off, or have come before it: the others are what they were.
bool HasOtherBegin(const Event& before, const Event& after) {
  const auto has = [](const Event& series, int64_t start) {
    return shared::GetInstances(series, {start, start + 1}, {}).contains({.start = start});
  };
  // A weekly series cut to begin a week later still hits an old occurrence, so its ids hold. A
  // move from 9:00 to 10:00 hits none either way.
  return before.AllDay == after.AllDay && (has(before, after.DTStart) || has(after, before.DTStart));
}

// Occurrences are known by their starts. Where the series has moved since, or elsewhere, they get its new ones.
Version FollowSeries(const Version& version, const Event& series) {
  const EventPtr own = version.Find(0);
  if (!own || own->RRule.empty() || (own->DTStart == series.DTStart && own->AllDay == series.AllDay)) return version;
  std::vector<int64_t> starts;
  for (const EventPtr& event : version.events()) starts.push_back(event->RecurrenceID);
  const std::map<int64_t, int64_t> moved = shared::FindOccurrences(*own, series, starts);
  Events events;
  for (const EventPtr& event : version.events()) {
    events.push_back(std::make_shared<Event>(*event));
    const auto place = moved.find(event->RecurrenceID);
    if (event == own) {
      events.back()->ExDate = shared::FindExcludedDates(*own, series);
    } else if (place != moved.end()) {
      // The same form that ReadEvent gives to the id of a date: midnight UTC. An occurrence
      // without a new place keeps its id.
      events.back()->RecurrenceID = series.AllDay ? GetDayNumber(place->second) * 86'400 : place->second;
    }
  }
  return Version(std::move(events));
}

}  // namespace

void JoinEdit(const Event& read, const Event& edited, Event* stored) {
  // What was read is the only known version here. The two stamps are the edit's, whatever the join
  // has decided.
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
  // Half a day is added to round to whole days, since a day can last 23 or 25 hours: (82,800 +
  // 43,200) / 86,400 gives 1.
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
  std::vector<Version> versions = ReadVersions(known);
  Calendar file;
  // Without this round trip through text, a mere difference in form could be taken for an edit.
  file.Parse(WriteVersion(edited));  // read as the others are
  const auto get_known = [&](int64_t recurrence_id) {
    Events found;
    for (const Version& version : versions) {
      if (const EventPtr event = version.Find(recurrence_id)) found.push_back(event);
    }
    return found;
  };
  Version mine(std::move(file.events)), there(on_server);
  const EventPtr my_series = mine.Find(0), their_series = there.Find(0);
  if (my_series && their_series) {
    // This joined series only tells where the series will start; the loop below joins it again for
    // the result.
    Event series = *their_series;
    JoinEvent(get_known(0), *my_series, &series);
    const bool is_moved_there = series.DTStart != my_series->DTStart;
    if (!is_moved_there || !HasOtherBegin(*my_series, series)) {
      // Known versions, server and user must all get the new ids, or the same occurrence would no
      // longer be matched.
      for (Version& version : versions) version = FollowSeries(version, series);
      for (Version* const version : {&there, &mine}) *version = FollowSeries(*version, series);
    }
  }
  // Both sides may have changed an occurrence that was like its series.
  const auto get_known_or_usual = [&](int64_t recurrence_id) {
    // Where no known version lists the occurrence, it is compared with what each known series
    // would have made of it. That keeps an untouched field from looking disputed.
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
  for (const EventPtr& event : there.events()) {
    const bool is_second = there.Find(event->RecurrenceID) != event;  // for the same occurrence: it stays as it is
    const EventPtr own = is_second ? event : mine.Find(event->RecurrenceID);
    // Only an occurrence that the server left as it was known is removed; if others have changed
    // it since, it stays.
    if (!own && is_one_of(get_known(event->RecurrenceID), *event)) {  // the user has taken it back
      joined.is_edited = true;
      continue;
    }
    joined.events.push_back(std::make_shared<Event>(*event));
    if (!own || own == event) continue;
    JoinEvent(get_known_or_usual(event->RecurrenceID), *own, joined.events.back().get());
    joined.is_edited |= !IsSame(*joined.events.back(), *event);
  }
  for (const EventPtr& own : mine.events()) {
    if (there.Find(own->RecurrenceID)) continue;
    const Events before = get_known(own->RecurrenceID);
    // get_known gives at most one event for each version, so equal counts mean that every version
    // had it. One that the user has changed since is kept even if others deleted it.
    const bool was_always_there = !versions.empty() && before.size() == versions.size();
    if (was_always_there && is_one_of(before, *own)) continue;  // others have taken it back
    joined.events.push_back(own);
    joined.is_edited = true;
  }
  return joined;
}

}  // namespace ical
