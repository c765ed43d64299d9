#include "ui/calendar/event_changes.h"

#include <algorithm>
#include <optional>

#include "engine/usage/statistics.h"
#include "entity/ical_event_text.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"
#include "ui/fields/calendar_util.h"

namespace ui {
namespace {

using storage::CalendarProvider;

void Store(std::function<bool(CalendarProvider* provider)> change, StoredCallback done) {
  const auto run = [change = std::move(change)] {
    return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
      CalendarProvider* const provider = storage::GetCalendarProvider();
      return provider && change(provider);
    });
  };
  shared::PostTaskForResult(shared::QX_DB, run, std::move(done));
}

void FollowChange(int64_t calendar, int refresh = CalendarUtil::kRefreshAll) {
  CalendarUtil::Refresh(refresh);
  CalendarUtil::SyncCalendarOfCalendar(calendar);
}

bool EndsBeforeStart(const ical::Event& event) {
  if (event.DTStart <= event.GetEndTime()) return false;
  LOG(WARNING) << "EndTime > StartTime";
  return true;
}

// An event that the server does not know: nothing ties it to the one from which it was made.
void MakeIndependent(ical::Event* event, int64_t calendar) {
  event->Id = event->OriginalID = event->RecurrenceID = 0;
  event->CalendarId = calendar;
  event->Uid.clear();
  event->HRef.clear();
  event->ETag.clear();
}

void Detach(ical::Event* event) {
  event->ClearRecurrence();
  event->TimeZone.clear();
  event->alerts.clear();
  event->TimeStamp = event->last_modified = platform::NowSeconds();
}

// start 0: the whole event. An occurrence that was changed goes alone, and does not come back in its old shape.
void Delete(int64_t event, int64_t start) {
  const auto remove = [=]() -> std::optional<int64_t> {
    ical::Event stored{.Id = event};
    CalendarProvider* const provider = storage::GetCalendarProvider();
    if (provider && !provider->GetEvent(&stored)) return 0;  // another window was faster
    const int mode = start == 0 && stored.IsRecurring() ? 0 : 1;
    if (!shared::DeleteEventInstance(event, mode, start)) return std::nullopt;
    return stored.CalendarId;
  };
  shared::PostTaskForResult(shared::QX_DB, remove, [=](std::optional<int64_t> calendar) {
    if (!calendar) {
      LOG(ERROR) << "DeleteEvent failed. id=" << event;
      return CalendarUtil::RefreshCalendarEvents();  // the page has taken it away already
    }
    if (start == 0) {
      notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotificationObserver::OnEventRemoved, event);
    }
    FollowChange(*calendar);
    qx::Statistics::IncreaseCount("op_calendar_delete_event_count");
  });
}

// Occurrences that were deleted or changed are known by their starts: these move along with the series, or they would
// all come back.
bool MoveOccurrences(CalendarProvider* provider, int64_t account, ical::Event* series) {
  ical::Event before{.Id = series->Id};
  if (series->Id == 0 || !series->IsRecurring() || !provider->GetEvent(&before)) return true;
  const int64_t delta = series->DTStart - before.DTStart;
  if (delta == 0) return true;
  const auto shift = [&](const std::string& time) {
    const std::optional<int64_t> seconds = ical::ParseTimeText(time, series->TimeZone);
    return seconds ? ical::FormatUtc(*seconds + delta) : time;
  };
  for (std::string& date : series->ExDate) date = shift(date);
  constexpr std::string_view kUntil = "UNTIL=";
  if (size_t at = series->RRule.find(kUntil); at != std::string::npos) {
    at += kUntil.size();
    const size_t length = std::min(series->RRule.find(';', at), series->RRule.size()) - at;
    const std::string until = series->RRule.substr(at, length);
    if (until.find('T') != std::string::npos) series->RRule.replace(at, length, shift(until));
  }
  std::vector<ical::EventPtr> events;
  if (!provider->GetEventsByUid(account, series->Uid, &events)) return false;
  for (const ical::EventPtr& found : events) {
    ical::Event changed{.Id = found->Id};
    if (found->OriginalID != series->Id || !provider->GetEvent(&changed)) continue;
    changed.RecurrenceID += delta;
    if (!provider->SaveEvent(&changed, true)) return false;
  }
  return true;
}

}  // namespace

void SaveEvent(const ical::Event& event, int64_t calendar, StoredCallback done) {
  if (EndsBeforeStart(event)) return done(false);
  const bool is_new = event.Id == 0, moves = !is_new && event.CalendarId != calendar;
  const CalendarCacheUtil::CalendarPtr stored_in = CalendarCacheUtil::GetCalendar(event.CalendarId);
  const int64_t account = stored_in ? stored_in->AccountId : storage::kNoAccount;
  const auto save = [=](CalendarProvider* provider) {
    ical::Event saved = event;
    if (is_new) saved.CalendarId = calendar;
    if (!moves || saved.OriginalID == 0) {
      return MoveOccurrences(provider, account, &saved) && provider->SaveEvent(&saved, true) &&
             (!moves || provider->MoveEvent(saved, calendar));
    }
    // A changed occurrence leaves its series, which stays where it is.
    MakeIndependent(&saved, calendar);
    return shared::DeleteEventInstance(event.Id, 1, 0) && provider->SaveEvent(&saved, true);
  };
  Store(save, [=](bool stored) {
    if (stored && is_new) {
      CalendarUtil::SetCalendarVisible(calendar, true);
      CalendarUtil::RefreshCalendarList();
      qx::Statistics::IncreaseCount("op_calendar_create_event_count");
    }
    if (stored) FollowChange(calendar, is_new ? CalendarUtil::kRefreshReminders : CalendarUtil::kRefreshAll);
    if (moves) CalendarUtil::SyncCalendarOfCalendar(event.CalendarId);
    done(stored);
  });
}

void SaveOccurrence(const ical::Event& event, int64_t start, int64_t calendar, StoredCallback done) {
  if (EndsBeforeStart(event)) return done(false);
  const auto save = [=](CalendarProvider* provider) {
    ical::Event saved = event;
    Detach(&saved);
    if (event.CalendarId != calendar) {
      MakeIndependent(&saved, calendar);
      return shared::DeleteEventInstance(event.Id, 1, start) && provider->SaveEvent(&saved, true);
    }
    saved.Id = 0;
    saved.OriginalID = event.Id;
    saved.RecurrenceID = start;
    return provider->SaveEvent(&saved, true);
  };
  Store(save, [=](bool stored) {
    if (stored) FollowChange(calendar);
    if (event.CalendarId != calendar) CalendarUtil::SyncCalendarOfCalendar(event.CalendarId);
    done(stored);
  });
}

void DeleteWholeEvent(int64_t event) {
  Delete(event, 0);
}

void DeleteOccurrence(int64_t event, int64_t start) {
  Delete(event, start);
}

}  // namespace ui
