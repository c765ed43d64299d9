#include "storage/calendar/calendar_app_storage.h"

#include "entity/ical_component.h"
#include "entity/ical_event_text.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"

namespace shared {
namespace {

using ical::Event;
using ical::EventPtr;

constexpr int32_t kRequest = 1;
constexpr uint32_t kMayCreateEvents = 0x0A;  // either of these privileges
constexpr char kOrganizerLine[] = "X-QX-ORGANIZER";

std::function<void()>& CalendarChangedHook() {
  static std::function<void()> hook;
  return hook;
}

// Without its people a meeting still has to know whose later mails may change it.
void ClearPeople(Event* event) {
  const std::string organizer = event->GetOrganizerEmail();
  event->Organizer.clear();
  event->attendees.clear();
  std::optional<std::vector<ical::Component>> components = ical::ParseComponents(event->ToICalString());
  if (!components || components->empty()) return;
  components->front().Replace(kOrganizerLine, {ical::ContentLine::FromText(kOrganizerLine, organizer)});
  event->Raw = components->front().Write();
}

std::string GetOrganizer(const Event& event) {
  if (std::string email = event.GetOrganizerEmail(); !email.empty()) return email;
  const std::optional<std::vector<ical::Component>> components = ical::ParseComponents(event.Raw);
  return components && !components->empty() ? components->front().GetText(kOrganizerLine) : "";
}

// The stored event that a message is about: an occurrence with an event of its own, else the series. Null: neither.
EventPtr FindTarget(const std::vector<EventPtr>& stored, int64_t recurrence_id) {
  EventPtr series = recurrence_id == 0 && !stored.empty() ? stored.front() : nullptr;
  for (const EventPtr& event : stored) {
    if (event->RecurrenceID == recurrence_id) return event;
    if (event->IsRecurring()) series = event;
  }
  return series;
}

bool RunInTransaction(const std::function<bool()>& work) {
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction(work);
}

}  // namespace

void SetCalendarChangedHook(std::function<void()> hook) {
  CalendarChangedHook() = std::move(hook);
}

void RunCalendarChangedHook() {
  if (CalendarChangedHook()) CalendarChangedHook()();
}

CalendarAppStorage::CalendarAppStorage(int64_t account_id)
    : account_id_(account_id), provider_(storage::GetCalendarProvider()) {}

int64_t CalendarAppStorage::GetDefaultCalendarId(int64_t account_id, storage::CalendarProvider* provider) {
  std::vector<ical::CalendarMetaPtr> calendars;
  provider->GetCalendars(account_id, storage::RowScope::kLive, &calendars);
  int64_t largest = 0;
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    if (!(calendar->Privileges & kMayCreateEvents)) continue;
    if (calendar->IsPrimary) return calendar->Id;
    largest = std::max(largest, calendar->Id);
  }
  if (largest != 0) return largest;
  provider->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &calendars);
  const auto local = std::ranges::find(calendars, storage::kLocalCalendar, &ical::CalendarMeta::Privileges);
  return local == calendars.end() ? 0 : (*local)->Id;
}

bool CalendarAppStorage::SaveEvent(const std::string& text, bool only_requests, bool clear_attendees) {
  ical::Calendar calendar;
  if (!provider_ || !calendar.Parse(text) || calendar.events.empty() ||
      (only_requests && calendar.method != kRequest)) {
    return false;
  }
  std::vector<EventPtr> events = calendar.events;
  const std::string uid = events.front()->Uid;
  std::erase_if(events, [&](const EventPtr& event) { return event->Uid != uid; });
  std::ranges::stable_sort(events, {}, [](const EventPtr& event) { return event->RecurrenceID != 0; });
  if (clear_attendees) {
    for (const EventPtr& event : events) ClearPeople(event.get());
  }
  return RunInTransaction([&] {
    std::vector<EventPtr> stored;
    if (!FindMeeting(uid, &stored)) return false;
    const auto series = std::ranges::find_if(stored, [](const EventPtr& event) { return event->IsRecurring(); });
    if (events.front()->RecurrenceID == 0 || series == stored.end()) return ReplaceSeries(events);
    return std::ranges::all_of(events, [&](const EventPtr& event) {
      event->CalendarId = (*series)->CalendarId;
      event->OriginalID = (*series)->Id;
      return provider_->RemoveExDate((*series)->Id, ical::FormatUtc(event->RecurrenceID)) &&
             provider_->SaveEvent(event.get(), true);
    });
  });
}

bool CalendarAppStorage::ReplaceSeries(const std::vector<EventPtr>& events) {
  const int64_t calendar_id = GetDefaultCalendarId(account_id_, provider_);
  const auto remove = [this](const EventPtr& event) { return Remove(event->Uid, event->RecurrenceID); };
  if (calendar_id == 0 || !std::ranges::all_of(events, remove)) return false;
  for (const EventPtr& event : events) {
    event->CalendarId = calendar_id;
    if (event != events.front() && events.front()->IsRecurring()) event->OriginalID = events.front()->Id;
    if (!provider_->SaveEvent(event.get(), true)) {
      LOG(ERROR) << "Meeting. Failed insert event to calendar " << calendar_id;
      return false;
    }
  }
  return true;
}

bool CalendarAppStorage::RemoveEvent(const std::string& text) {
  ical::Calendar calendar;
  if (!provider_ || !calendar.Parse(text) || calendar.events.empty()) return false;
  const Event& event = *calendar.events.front();
  return RunInTransaction([&] { return Remove(event.Uid, event.RecurrenceID); });
}

bool CalendarAppStorage::RemoveMeetings(const std::vector<MeetingChange>& changes, int* removed) {
  *removed = 0;
  int count = 0;
  const auto apply = [&](const MeetingChange& change) {
    std::vector<EventPtr> stored;
    if (!FindMeeting(change.uid, &stored)) return false;
    const EventPtr event = FindTarget(stored, change.recurrence_id);
    if (!event || change.organizer.empty() || !platform::EqualsIgnoringCase(GetOrganizer(*event), change.organizer) ||
        std::pair(event->sequence, event->TimeStamp) >= std::pair(change.sequence, change.time)) {
      return true;
    }
    ++count;
    return Remove(change.uid, change.recurrence_id);
  };
  if (!provider_ || !RunInTransaction([&] { return std::ranges::all_of(changes, apply); })) return false;
  *removed = count;
  return true;
}

// Meetings of an account without a calendar of its own are in those that belong to no account.
bool CalendarAppStorage::FindMeeting(const std::string& uid, std::vector<EventPtr>* events) {
  std::vector<EventPtr> local;
  if (!provider_->GetEventsByUid(account_id_, uid, events) ||
      !provider_->GetEventsByUid(storage::kNoAccount, uid, &local)) {
    return false;
  }
  events->insert(events->end(), local.begin(), local.end());
  return true;
}

bool CalendarAppStorage::Remove(const std::string& uid, int64_t recurrence_id) {
  if (recurrence_id == 0) {
    return provider_->RemoveEventsByUid(account_id_, uid) && provider_->RemoveEventsByUid(storage::kNoAccount, uid);
  }
  std::vector<EventPtr> stored;
  if (!FindMeeting(uid, &stored)) return false;
  const EventPtr event = FindTarget(stored, recurrence_id);
  return !event || DeleteEventInstance(event->Id, 1, recurrence_id);
}

}  // namespace shared
