/*
 * Brings the events of the old calendar file into the client's own calendar database. The file is
 * read where the state runs, the storing is one task on the QX_DB thread, and the views are told
 * on the main thread once that has succeeded. Old calendars are matched with those present or
 * added as new, and their events follow them. A map from UID to calendar id, read before the
 * transaction and extended while saving, decides what is there already. The UIDs are marked in the
 * context last, for a later run to tell what was brought.
 */
#include <algorithm>
#include <map>

#include "engine/calendar/default_calendars.h"
#include "engine/import/migration_states.h"
#include "engine/import/old_calendar.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace migration {
namespace {

using CalendarsByUid = std::map<std::string, int64_t>;

// The range spans all of int64_t, so the time of an event does not limit what is read. A UID that
// occurs twice keeps the calendar it was met in first, as emplace does not overwrite.
bool ReadEvents(storage::CalendarProvider* provider, CalendarsByUid* calendars) {
  std::vector<ical::EventPtr> events;
  if (!provider->GetEventsInRange(INT64_MIN, INT64_MAX, &events)) return false;
  for (const ical::EventPtr& event : events) calendars->emplace(event->Uid, event->CalendarId);
  return true;
}

bool IsEmpty(const ical::CalendarMeta& calendar, const CalendarsByUid& events) {
  return std::ranges::count(events, calendar.Id, &CalendarsByUid::value_type::second) == 0;
}

// One event in this very calendar is enough; the same UID stored in another calendar does not
// count.
bool HasEventOf(const OldCalendar::Catalog& catalog, int64_t calendar, const CalendarsByUid& events) {
  return std::ranges::any_of(catalog.events, [&](const ical::EventPtr& event) {
    const auto found = events.find(event->Uid);
    return found != events.end() && found->second == calendar;
  });
}

// Each folder of the earlier product counts its calendars from one, so the number alone does not tell whose it is: that
// of an earlier import has events of this one, or at least its name.
const ical::CalendarMeta* FindCalendar(const OldCalendar::Catalog& catalog,
                                       const std::vector<ical::CalendarMetaPtr>& present,
                                       const CalendarsByUid& events) {
  const std::string& collection = catalog.calendar.CollectionName;
  const ical::CalendarMeta *of_same_name = nullptr, *empty = nullptr;
  for (const ical::CalendarMetaPtr& calendar : present) {
    // With the collection "1", both "1" and "1-2" are candidates, the second being what
    // AddCalendar makes of a taken name, while "12" is not.
    if (calendar->CollectionName != collection && !calendar->CollectionName.starts_with(collection + "-")) continue;
    // A shared event decides at once. The weaker signs below are only remembered, since a later
    // calendar may still hold such an event.
    if (HasEventOf(catalog, calendar->Id, events)) return calendar.get();
    if (calendar->DisplayName == catalog.calendar.DisplayName) of_same_name = calendar.get();
    if (IsEmpty(*calendar, events)) empty = calendar.get();
  }
  // The name counts for more than being empty. Null if there is neither, and then SaveCalendars
  // adds a calendar.
  return of_same_name ? of_same_name : empty;
}

// In place of the client's own of that name which nobody has used.
bool AddCalendar(storage::CalendarProvider* provider, const std::vector<ical::CalendarMetaPtr>& present,
                 ical::CalendarMeta* calendar) {
  for (const ical::CalendarMetaPtr& other : present) {
    int64_t events = 0;
    // A calendar whose events cannot be counted is left alone.
    const bool is_replaced = other->DisplayName == calendar->DisplayName && qx::IsDefaultCalendar(*other) &&
                             provider->HasEvents(other->Id, &events) && events == 0;
    if (is_replaced && !provider->DeleteCalendar(other->Id)) return false;
  }
  const std::string collection = calendar->CollectionName;
  // The list still holds what was deleted above, so that name counts as taken too. If "1" is there
  // the new one becomes "1-2", and if that is there as well, "1-3".
  for (int number = 2; std::ranges::count(present, calendar->CollectionName, &ical::CalendarMeta::CollectionName) > 0;
       ++number) {
    calendar->CollectionName = collection + "-" + std::to_string(number);
  }
  return provider->AddCalendar(calendar);
}

// All that is not there yet, or nothing.
bool SaveCalendars(const MigrationContext& context, OldCalendar* old_calendar) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  std::vector<ical::CalendarMetaPtr> present;
  CalendarsByUid events;
  if (!provider || !provider->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &present) ||
      !ReadEvents(provider, &events)) {
    return false;
  }
  // A false from any step also takes back the deletion of a default calendar in AddCalendar.
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    for (OldCalendar::Catalog& catalog : old_calendar->catalogs) {
      const ical::CalendarMeta* const found = FindCalendar(catalog, present, events);
      if (!found && !AddCalendar(provider, present, &catalog.calendar)) return false;
      // A calendar without any may have been emptied to import it anew.
      const bool is_kept = found && HasEventOf(catalog, found->Id, events);
      // Whether the calendar is kept was settled before this loop, because the loop puts the
      // catalog's own events into the map and would change the answer.
      for (const ical::EventPtr& event : catalog.events) {
        // In a kept calendar, an event that was brought before and is missing now is taken as
        // removed since, and stays away.
        if (is_kept && context.HasBrought(event->Uid)) continue;
        event->CalendarId = found ? found->Id : catalog.calendar.Id;
        // The emplace fails for a UID that is stored in whichever calendar or came up earlier in
        // this run; such an event is not saved again.
        if (events.emplace(event->Uid, event->CalendarId).second && !provider->SaveEvent(event.get(), false)) {
          return false;
        }
      }
    }
    return true;
  });
}

void ShowCalendars() {
  using Notification = notify::CalendarNotification;
  Notification::GetList()->Notify(&Notification::Observer::OnCalendarsSynced, storage::kNoAccount, nullptr);
  qx::GetServices().calendars->StartReminders();
}

}  // namespace

void CalendarState::Run() {
  LOG(INFO) << "Migration calendar.";
  // Shared, because the task on the QX_DB thread still uses it after Run has returned.
  const auto old_calendar = std::make_shared<OldCalendar>();
  const std::string file = platform::FindIgnoringCase(context_->appPath, "schd.sdb");
  const bool is_read = !file.empty() && ReadOldCalendar(file, old_calendar.get());
  // Asked before anything is noted as lost. On false the state stops here and does not itself go
  // on to the next one.
  if ((!is_read || !old_calendar->lost.empty()) && !CheckDataFolder(context_)) return;
  if (!is_read) {
    LOG(ERROR) << "Could not open schd.sdb: " << context_->appPath;
    // Only a file that was found but not read is a loss; without a file there is nothing to name.
    if (!file.empty()) context_->AddLoss({.kind = Loss::kEvent, .name = platform::NameOf(file)});
    return context_->ContinueWith(std::make_unique<FinishState>(true));
  }
  for (const std::string& title : old_calendar->lost) context_->AddLoss({.kind = Loss::kEvent, .name = title});
  // The note that they are there lies in another database; without it the next run finds them.
  const auto save = [old_calendar, context = context_] {
    if (!SaveCalendars(*context, old_calendar.get())) return false;
    // Events that were skipped as present are marked too, so that their later removal is respected
    // as well.
    for (const OldCalendar::Catalog& catalog : old_calendar->catalogs) {
      for (const ical::EventPtr& event : catalog.events) context->SetBrought(event->Uid);
    }
    return StoreContext(context->Save());
  };
  shared::PostTaskForResult(shared::QX_DB, save, binder_.Bind([this](bool stored) {
    if (!stored) return context_->FailToStore("Migration calendar failure");
    shared::PostTaskToMain(ShowCalendars);
    context_->ContinueWith(std::make_unique<FinishState>(true));
  }));
}

}  // namespace migration
