#include "engine/import/migration_states.h"
#include "engine/import/old_calendar.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace migration {
namespace {

// The calendar's own id: its events are to be stored. 0: they are there. None: it failed.
std::optional<int64_t> AddCalendar(storage::CalendarProvider* provider, OldCalendar::Catalog* catalog,
                                   const std::vector<ical::CalendarMetaPtr>& present) {
  ical::CalendarMeta& calendar = catalog->calendar;
  const auto known = std::ranges::find(present, calendar.CollectionName, &ical::CalendarMeta::CollectionName);
  if (known == present.end()) {
    if (!provider->AddCalendar(&calendar)) return std::nullopt;
    return calendar.Id;
  }
  int64_t count = 0;
  if (!provider->HasEvents((*known)->Id, &count)) return std::nullopt;
  return count == 0 ? (*known)->Id : 0;
}

// Calendars and events, or nothing of them: a calendar with events is one that is whole.
bool SaveCalendars(OldCalendar* old_calendar) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  std::vector<ical::CalendarMetaPtr> present;
  if (!provider || !provider->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &present)) return false;
  return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
    for (OldCalendar::Catalog& catalog : old_calendar->catalogs) {
      const std::optional<int64_t> id = AddCalendar(provider, &catalog, present);
      if (!id) return false;
      for (const ical::EventPtr& event : *id != 0 ? catalog.events : std::vector<ical::EventPtr>()) {
        event->CalendarId = *id;
        if (!provider->SaveEvent(event.get(), false)) return false;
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
  const auto old_calendar = std::make_shared<OldCalendar>();
  const std::string file = platform::FindIgnoringCase(context_->appPath, "schd.sdb");
  if (file.empty() || !ReadOldCalendar(file, old_calendar.get())) {
    LOG(ERROR) << "Could not open schd.sdb: " << context_->appPath;
    if (!file.empty()) context_->AddLoss({.kind = Loss::kEvent, .name = platform::NameOf(file)});
    return context_->ContinueWith(std::make_unique<FinishState>(true));
  }
  for (const std::string& title : old_calendar->lost) context_->AddLoss({.kind = Loss::kEvent, .name = title});
  // The note that they are there lies in another database; without it the next run finds them.
  const auto save = [old_calendar, context = context_] {
    return SaveCalendars(old_calendar.get()) && storage::GetAppConfigProvider()->SetMigrationContext(context->Save());
  };
  shared::PostTaskForResult(shared::QX_DB, save, binder_.Bind([this](bool stored) {
    if (!stored) return context_->FailToStore("Migration calendar failure");
    shared::PostTaskToMain(ShowCalendars);
    context_->ContinueWith(std::make_unique<FinishState>(true));
  }));
}

}  // namespace migration
