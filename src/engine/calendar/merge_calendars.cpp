#include "engine/calendar/merge_calendars.h"

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "storage/app/app_config_provider.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"

namespace qx {
namespace {

using ical::CalendarMeta;
using ical::EventPtr;

constexpr char kNoToken[] = "^{@QXCalendar}.NoSyncID$";  // the server knows the calendar, and we no token of it

// What a server got again.
struct Restoration {
  int64_t time = 0;           // seconds
  bool listed = false;        // it has shown it since
  std::set<int64_t> waiting;  // events that it has lost again

  bool operator==(const Restoration&) const = default;
};
using Restorations = std::map<int64_t, Restoration>;  // by calendar

constexpr char kRestorationsKey[] = "CalendarRestorations";

Restorations ReadRestorations() {
  Restorations restorations;
  std::string text;
  const storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  if (!config || !config->Get(kRestorationsKey, &text)) return restorations;
  const shared::Json json = shared::JsonRead(text);
  if (!json.IsArray()) return restorations;
  for (const shared::Json& item : json.items()) {
    std::vector<int64_t> waiting;
    item.Get("waiting", &waiting);
    restorations[item.Get("calendar", int64_t{0})] = {.time = item.Get("time", int64_t{0}),
                                                      .listed = item.Get("listed", false),
                                                      .waiting = {waiting.begin(), waiting.end()}};
  }
  return restorations;
}

void StoreRestorations(const Restorations& restorations) {
  shared::Json json = shared::Json::MakeArray();
  for (const auto& [calendar, restored] : restorations) {
    shared::Json item;
    item.Set("calendar", calendar);
    item.Set("time", restored.time);
    item.Set("listed", restored.listed);
    item.Set("waiting", std::vector<int64_t>(restored.waiting.begin(), restored.waiting.end()));
    json.Add(std::move(item));
  }
  storage::AppConfigProvider* const config = storage::GetAppConfigProvider();
  if (!config || !config->Set(kRestorationsKey, shared::JsonWrite(json))) LOG(WARNING) << "Calendar losses not noted";
}

Restorations& GetRestorations() {  // QX_DB
  struct All {
    Restorations restorations = ReadRestorations();
  };
  return platform::Lazy<All>::Get()->restorations;
}

bool RunInTransaction(const std::function<bool()>& work) {
  const Restorations before = GetRestorations();
  if (storage::GetCalendarProvider() && storage::CalendarStorage::GetInstance()->ExecuteInTransaction(work)) {
    if (GetRestorations() != before) StoreRestorations(GetRestorations());
    return true;
  }
  GetRestorations() = before;  // else the next run would take the loss for the user's will
  return false;
}

// For calendars to which their server gives none.
uint32_t ChooseColor(size_t number) {
  constexpr uint32_t kColors[] = {0xFF60A3E6, 0xFFF17A73, 0xFFFBC673, 0xFF6FBF8B, 0xFF9B8AE0, 0xFF5CBFC4};
  return kColors[number % std::size(kColors)];
}

// Whether anything has changed.
bool TakeProperties(const caldav::CalendarProperties& properties, CalendarMeta* calendar) {
  bool changed = false;
  const auto take = [&changed](const auto& value, auto* member) {
    changed |= *member != value;
    *member = value;
  };
  take(properties.name, &calendar->DisplayName);
  take(properties.description, &calendar->Description);
  take(properties.owner, &calendar->OwnerAccount);
  take(properties.order, &calendar->CalendarOrder);
  take(properties.privileges, &calendar->Privileges);
  if (properties.color != 0) take(properties.color, &calendar->Color);
  return changed;
}

using StatesByHref = std::map<std::string, storage::EventSyncState>;  // decoded

bool ReadStates(int64_t calendar, StatesByHref* states) {
  std::map<std::string, storage::EventSyncState> stored;
  if (!storage::GetCalendarProvider()->GetEventSyncStates(calendar, &stored)) return false;
  for (auto& [href, state] : stored) states->emplace(webdav::DecodeHref(href), std::move(state));
  return true;
}

bool IsLoss(size_t gone, size_t known) {
  constexpr size_t kFew = 3, kTimesAsMany = 4;
  return gone > kFew && gone >= kTimesAsMany * known;
}

bool IsLostAgain(const Restoration& restored) {
  constexpr int64_t kSoonSeconds = 24 * 60 * 60;
  return restored.listed && (!restored.waiting.empty() || platform::NowSeconds() - restored.time < kSoonSeconds);
}

bool PutUpAgain(int64_t calendar, const StatesByHref& events) {
  LOG(ERROR) << "The server has lost " << events.size() << " events of calendar " << calendar << "; they go up again";
  GetRestorations()[calendar] = {.time = platform::NowSeconds()};
  return std::ranges::all_of(
      events, [](const auto& entry) { return storage::GetCalendarProvider()->ForgetUpload(entry.second.event_id); });
}

class CalendarMerger {
 public:
  CalendarMerger(int64_t account, const std::vector<ServerCalendar>& calendars, const std::set<int64_t>& stale)
      : account_(account), stale_(stale), provider_(storage::GetCalendarProvider()) {
    for (const ServerCalendar& calendar : calendars) server_.emplace(calendar.collection, &calendar);
  }

  bool Merge() {
    std::vector<ical::CalendarMetaPtr> stored;
    if (!provider_->GetCalendars(account_, storage::RowScope::kAll, &stored)) return false;
    const bool answered = !server_.empty();
    const bool knows_any = std::ranges::any_of(stored, [&](const ical::CalendarMetaPtr& calendar) {
      return !calendar->SyncId.empty() && server_.contains(calendar->CollectionName);
    });
    for (const ical::CalendarMetaPtr& calendar : stored) {
      const auto node = server_.extract(calendar->CollectionName);
      if (node ? !MergeKnown(*node.mapped(), calendar.get()) : answered && !DropVanished(*calendar, knows_any))
        return false;
    }
    return std::ranges::all_of(server_, [&](const auto& entry) { return Add(*entry.second, stored.size()); });
  }
  std::vector<ChangedCalendar> TakeChanged() { return std::move(changed_); }

 private:
  bool MergeKnown(const ServerCalendar& server, CalendarMeta* calendar) {
    if (calendar->Deleted) return true;  // it goes there with the next run
    const std::string& token = server.properties.GetToken();
    if (token.empty() || token != calendar->SyncId || stale_.contains(calendar->Id)) {
      changed_.push_back(
          {calendar->Id, calendar->CollectionName, token, caldav::CanCreateEvents(server.properties.privileges)});
    }
    const bool was_unknown = calendar->SyncId.empty();
    if (was_unknown) calendar->SyncId = kNoToken;
    const bool changed = !calendar->Dirty && TakeProperties(server.properties, calendar);
    return (!changed && !was_unknown) || provider_->UpdateCalendar(*calendar);
  }

  // One that the server never had waits for the day on which it takes it.
  bool DropVanished(const CalendarMeta& calendar, bool knows_others) {
    if (calendar.SyncId.empty()) return true;
    StatesByHref events;
    if (!knows_others && !calendar.Deleted && caldav::CanCreateEvents(calendar.Privileges)) {
      if (!ReadStates(calendar.Id, &events)) return false;
      if (IsLoss(events.size(), 0)) {
        return provider_->SetCalendarSyncId(calendar.Id, "") && PutUpAgain(calendar.Id, events);
      }
    }
    LOG(INFO) << "Calendar " << calendar.Id << " has gone from the server";
    return provider_->DeleteCalendar(calendar.Id);
  }

  bool Add(const ServerCalendar& server, size_t stored) {
    CalendarMeta calendar;
    calendar.AccountId = account_;
    calendar.CollectionName = server.collection;
    calendar.SyncId = kNoToken;
    calendar.IsPrimary = server.is_primary;
    calendar.Color = ChooseColor(stored + changed_.size());
    TakeProperties(server.properties, &calendar);
    if (calendar.DisplayName.empty()) calendar.DisplayName = server.collection;
    if (!provider_->AddCalendar(&calendar)) return false;
    changed_.push_back({calendar.Id, calendar.CollectionName, server.properties.GetToken(),
                        caldav::CanCreateEvents(server.properties.privileges)});
    return true;
  }

  const int64_t account_;
  const std::set<int64_t>& stale_;
  storage::CalendarProvider* const provider_;
  std::map<std::string, const ServerCalendar*> server_;
  std::vector<ChangedCalendar> changed_;
};

// One file of the server.
struct EventFile {
  std::string href, etag;
  std::vector<EventPtr> events;  // the series first
};

std::optional<EventFile> ParseFile(const std::string& href, const caldav::EventData& data) {
  ical::Calendar calendar;
  if (!calendar.Parse(data.text) || calendar.events.empty()) {
    LOG(ERROR) << "An event of the server cannot be read: " << href;
    return std::nullopt;
  }
  EventFile file{href, data.etag, std::move(calendar.events)};
  std::ranges::stable_sort(file.events, {}, [](const EventPtr& event) { return event->RecurrenceID != 0; });
  return file;
}

// stored: the event that lies here for the file; 0: none. It keeps its id: a window may show it.
bool StoreFile(int64_t calendar, int64_t stored, const EventFile& file) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  const EventPtr& first = file.events.front();
  if (!provider->DeleteEventsByUid(calendar, first->Uid) || (stored != 0 && !provider->DeleteEvent(stored)))
    return false;
  for (const EventPtr& event : file.events) {
    event->CalendarId = calendar;
    event->HRef = file.href;
    event->ETag = file.etag;
    if (event == first) {
      event->Id = stored;
    } else if (first->RecurrenceID == 0) {
      event->OriginalID = first->Id;
    }
    if (!provider->SaveEvent(event.get(), false)) return false;
  }
  return true;
}

}  // namespace

std::optional<std::vector<ChangedCalendar>> MergeCalendars(int64_t account,
                                                           const std::vector<ServerCalendar>& calendars,
                                                           const std::set<int64_t>& stale) {
  std::optional<std::vector<ChangedCalendar>> changed;
  RunInTransaction([&] {
    CalendarMerger merger(account, calendars, stale);
    if (!merger.Merge()) return false;
    changed = merger.TakeChanged();
    return true;
  });
  return changed;
}

std::optional<std::vector<std::string>> CompareEvents(const std::map<std::string, std::string>& etags,
                                                      ChangedCalendar* calendar) {
  std::vector<std::string> wanted;
  const bool compared = RunInTransaction([&] {
    StatesByHref stored;
    if (!ReadStates(calendar->id, &stored)) return false;
    const auto found = GetRestorations().find(calendar->id);
    Restoration* const restored = found == GetRestorations().end() ? nullptr : &found->second;
    size_t known = 0;
    for (const auto& [href, etag] : etags) {
      const auto node = stored.extract(webdav::DecodeHref(href));
      known += !node.empty();
      if (!node || (!node.mapped().dirty && (etag.empty() || node.mapped().etag != etag))) wanted.push_back(href);
    }
    std::set<int64_t> gone;
    for (const auto& [href, state] : stored) gone.insert(state.event_id);
    std::erase_if(stored, [](const auto& entry) { return entry.second.dirty; });
    if (restored) {
      std::erase_if(restored->waiting, [&](int64_t event) { return !gone.contains(event); });
      restored->listed |= known > stored.size();
      std::erase_if(stored, [&](const auto& entry) { return restored->waiting.contains(entry.second.event_id); });
      calendar->waits_for_user = !restored->waiting.empty();
    }
    if (calendar->takes_events && IsLoss(stored.size(), known)) {
      if (!restored || !IsLostAgain(*restored)) return PutUpAgain(calendar->id, stored);
      for (const auto& [href, state] : stored) restored->waiting.insert(state.event_id);
      return calendar->waits_for_user = true;
    }
    return std::ranges::all_of(
        stored, [](const auto& entry) { return storage::GetCalendarProvider()->DeleteEvent(entry.second.event_id); });
  });
  return compared ? std::optional(std::move(wanted)) : std::nullopt;
}

bool DecideLoss(int64_t account, bool restore) {
  return RunInTransaction([&] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    std::vector<ical::CalendarMetaPtr> calendars;
    if (!provider->GetCalendars(account, storage::RowScope::kLive, &calendars)) return false;
    return std::ranges::all_of(calendars, [&](const ical::CalendarMetaPtr& calendar) {
      const auto restored = GetRestorations().find(calendar->Id);
      if (restored == GetRestorations().end() || restored->second.waiting.empty()) return true;
      const Restoration lost = std::exchange(restored->second, {.time = platform::NowSeconds()});
      return std::ranges::all_of(lost.waiting, [&](int64_t event) {
        return restore ? provider->ForgetUpload(event) : provider->DeleteEvent(event);
      });
    });
  });
}

bool StoreEvents(int64_t calendar, const std::map<std::string, caldav::EventData>& events) {
  return RunInTransaction([&] {
    StatesByHref stored;
    if (!ReadStates(calendar, &stored)) return false;
    return std::ranges::all_of(events, [&](const auto& entry) {
      const auto state = stored.find(webdav::DecodeHref(entry.first));
      if (state != stored.end() && state->second.dirty) return true;  // changed here while the answer came
      const std::optional<EventFile> file = ParseFile(entry.first, entry.second);
      return !file || StoreFile(calendar, state == stored.end() ? 0 : state->second.event_id, *file);
    });
  });
}

bool StoreToken(int64_t calendar, const std::string& token) {
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  return provider && provider->SetCalendarSyncId(calendar, token.empty() ? kNoToken : token);
}

}  // namespace qx
