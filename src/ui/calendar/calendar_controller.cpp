/*
 * Serves the calendar page: it answers the page's queries, opens the windows for events and passes
 * changes on to the storage. Database work is posted to QX_DB, and its result comes back as an
 * answer to the page, an update of the cached calendars or a refresh. The removal of an event can
 * wait in waiting_event_ and waiting_start_ until DeleteEvent confirms it or DeleteWaiting carries
 * it out. Several methods answer the callback before their work is done, so success there means
 * only that the request has arrived.
 */
#include "ui/calendar/calendar_controller.h"

#include <optional>

#include "engine/calendar/default_calendars.h"
#include "engine/usage/statistics.h"
#include "entity/calendar_json.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "shared/scheme_url.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/calendar_storage.h"
#include "storage/calendar/event_instances.h"
#include "ui/base/html_loader.h"
#include "ui/base/main_window_base.h"
#include "ui/base/window_util.h"
#include "ui/calendar/calendar_edit_window.h"
#include "ui/calendar/calendar_look_window.h"
#include "ui/calendar/calendar_prompts.h"
#include "ui/calendar/event_changes.h"
#include "ui/fields/calendar_util.h"
#include "ui/fields/event_draft.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window.h"
#include "ui/login_window/reverify_util.h"
#include "ui/webview/page_script.h"

namespace ui {

using CalendarUtil::SyncAccountCalendars;

CalendarController::CalendarController(CalendarView* view) : WebViewController(view) {
  accounts_.OnAccountAdded = [this](const entity::AccountMeta&) { NotifyQueryCalendars(); };
  accounts_.OnAccountRemoved = [this](const entity::AccountMeta&) {
    // With the last account gone the page is not asked to query again.
    if (cache::GetAccountCount() > 0) NotifyQueryCalendars();
  };
}

CalendarController::~CalendarController() {
  // A removal that still waits is carried out now, or the event would come back after the page had
  // already dropped it.
  DeleteWaiting();
}

// The page.

void CalendarController::InitController() {
  view()->GetAppHost()->SetWebReadyCallback(ToWeakCallback([this](const std::string& params) { OnWebReady(params); }));
  view()->GetHandlerHub()->SetRenderCrashCallback(ToWeakCallback([this] { OnRendererGone(); }));
  LoadPage();
}

void CalendarController::LoadPage() {
  const std::string html = HtmlLoader::GetInstance()->GetCalendarPage();
  if (html.empty()) {
    LOG(ERROR) << "InitController: Load viewer html failed";
    return;
  }
  // Reset before the loading, so that NotifyRemoveEvent does not take the new page for ready on
  // the strength of the old one.
  ResetWebReady();
  view()->LoadString(html, qx::MakePageUrl(qx::WebUiPage::kCalendar));
}

// All pages share one renderer, which a mail can kill. One that dies at once again is left alone for a while.
void CalendarController::OnRendererGone() {
  constexpr int64_t kPauseMs = 10'000;
  // The exchange stores this crash and returns the one before. Crashes at 50,000 and 53,000 ms are
  // 3,000 apart, so the second waits 10,000 ms; one at 65,000 comes 12,000 after that and loads
  // again at once.
  const int64_t now = platform::TicksMs(), delay = now - std::exchange(last_crash_, now) < kPauseMs ? kPauseMs : 0;
  LOG(WARNING) << "The calendar has lost its renderer";
  // DeleteWaiting rather than EndWaitingRemoval, as there is no page left to notify.
  DeleteWaiting();
  shared::PostDelayedTask(shared::QX_MAIN, ToWeakCallback([this] { LoadPage(); }), delay);
}

void CalendarController::Notify(const char* name, const std::string& argument) {
  ExecuteScript(WebUICall(name, argument), kDefaultWebReadyKey);
}

void CalendarController::NotifyShowHours(int64_t start, int64_t end) {
  shared::Json json;
  json.Set("start", shared::FormatPageTime(start, false));
  json.Set("end", shared::FormatPageTime(end, false));
  Notify("notify_showHours", shared::JsonWrite(json));
}

// False means that the page was not ready and has not been told, so the caller cannot count on it
// to show the removal. The start is sent only for a single occurrence, and as text, while the id
// goes as a number.
bool CalendarController::NotifyRemoveEvent(int64_t event, int64_t occurrence_start, bool whole_series) {
  if (!IsWebReady(kDefaultWebReadyKey)) return false;
  shared::Json json;
  json.Set("eventId", shared::Json::Number(event));
  if (whole_series) json.Set("whole", true);
  if (occurrence_start > 0) json.Set("start", std::to_string(occurrence_start));
  Notify("notify_removeEvent", shared::JsonWrite(json));
  return true;
}

// Returns the page rectangle in screen coordinates. The host rectangle gets its right edge from
// the browser, its left edge from the page coordinate `left`, and its top and bottom from the work
// area, so a popup may use the full height of the monitor and not just that of the page.
Rect CalendarController::GetPopupRects(const Rect& page_rect, int left, Rect* host) const {
  const Rect area = GetMonitorWorkArea(view()->GetWindow()->GetHandle());
  *host = view()->GetBrowser()->ScreenRect();
  host->left = view()->PageToScreen({left, 0, left, 0}).left;
  host->top = area.top;
  host->bottom = area.bottom;
  return view()->PageToScreen(page_rect);
}

// Events.

void CalendarController::QueryEvents(int64_t start, int64_t end, const qx::JsQueryPtr& callback) {
  // The title for events without one is fetched here and captured, since the lambda runs on the
  // database thread. An empty string is the sign of failure for the answer below.
  const auto read = [window = shared::TimeWindow{start, end}, untitled = GetStringById("STRID_CAL_NO_TITLE")] {
    // Without the database there is no answer: "no events" would empty the page.
    if (!storage::GetCalendarProvider()) return std::string();
    return shared::JsonWrite(shared::CalendarInstancesToJson(shared::GetEventInstances(window), untitled));
  };
  shared::PostTaskForResult(shared::QX_DB, read, [callback](const std::string& events) {
    events.empty() ? callback->Failure(-1, "QueryEvents failure.") : callback->Success(events);
  });
}

// Answers the callback in both cases, so a caller must not answer again and simply returns on
// false. The existence of the calendar is tested before its permission, which gives a missing
// calendar its own message.
bool CalendarController::MayCreateEvent(const char* action, int64_t calendar, const qx::JsQueryPtr& callback) const {
  const char* refusal = !CalendarCacheUtil::GetCalendar(calendar)                ? "Calendar not exist."
                        : !CalendarUtil::GetEventPermissionById(calendar).create ? "Calendar permission forbidden."
                                                                                 : nullptr;
  if (!refusal) {
    callback->Success("");
    return true;
  }
  LOG(ERROR) << action << ": " << refusal << " id=" << calendar;
  callback->Failure(-1, refusal);
  return false;
}

void CalendarController::CreateEvent(Rect rect, int left, const ical::Event& event, const qx::JsQueryPtr& callback) {
  if (!MayCreateEvent("CreateEventW", event.CalendarId, callback)) return;
  // A right or bottom of 0 stands for a point: {100, 200, 0, 0} becomes {100, 200, 100, 200}.
  // Without this the rectangle would end before it starts.
  if (rect.right == 0) rect.right = rect.left;
  if (rect.bottom == 0) rect.bottom = rect.top;
  Rect host;
  const Rect anchor = GetPopupRects(rect, left, &host);
  ShowEventEditBubble(anchor, host, event);
}

void CalendarController::NewEvent(int64_t calendar, int64_t date, const qx::JsQueryPtr& callback) {
  if (!MayCreateEvent("NewEvent", calendar, callback)) return;
  const CalendarUtil::Time day = CalendarUtil::ToLocalExploded(date);
  ical::Event event;
  event.CalendarId = calendar;
  event.DTStart = date;
  event.AllDay = true;
  // The end is the start of the next day and not date plus 24 hours, which would miss midnight on
  // days when the clocks change.
  event.DTEnd = CalendarUtil::NextDayStart(day.year, day.month, day.day);
  event.alarms = GetUsualReminder(day, true);
  ShowEventEditWindow(event, 0, 0);
}

void CalendarController::LookEvent(Point place, int left, int64_t event, int64_t start, int64_t end,
                                   const qx::JsQueryPtr& callback) {
  callback->Success("");
  Rect host;
  const Rect anchor = GetPopupRects({place.x, place.y, place.x, place.y}, left, &host);
  ShowEventLookWindow(event, start, end, anchor, host);
}

void CalendarController::EditEvent(int64_t event, int64_t start, int64_t end, const qx::JsQueryPtr& callback) {
  callback->Success("");
  ShowEventEditWindowEx(event, start, end);
}

// A start of 0 or less means the whole event, which is deleted without a question. With a start,
// the first call asks whether one occurrence or the series is meant, and a call with `asked` set
// carries out the removal that has been waiting.
void CalendarController::DeleteEvent(int64_t event, int64_t original_start, bool asked,
                                     const qx::JsQueryPtr& callback) {
  callback->Success("");
  const bool waits = waiting_event_ == event && waiting_start_ == original_start;
  if (original_start <= 0 || waits) waiting_event_ = 0;
  if (original_start <= 0) return DeleteWholeEvent(event);
  if (asked) {
    // Both the event and the start must match what waits, so a late or repeated confirmation does
    // not delete a second time.
    if (waits) DeleteOccurrence(event, original_start);  // else it has gone already
    return;
  }
  ShowRecurrenceChoice(GetMainWindow()->GetHandle(), false, [event, original_start](int answer) {
    if (answer != kNoChoice) RemoveWithWayBack(event, original_start, answer == kWholeSeries);
  });
}

// Holds one removal at a time: what waited before is replaced without being carried out, so it has
// to be ended first.
void CalendarController::SetWaitingRemoval(int64_t event, int64_t original_start) {
  waiting_event_ = event;
  waiting_start_ = original_start;
}

bool CalendarController::DeleteWaiting() {
  // Cleared before the deletion, so that a second call, for example from the destructor, finds
  // nothing and returns false.
  const int64_t event = std::exchange(waiting_event_, 0);
  if (event != 0) waiting_start_ > 0 ? DeleteOccurrence(event, waiting_start_) : DeleteWholeEvent(event);
  return event != 0;
}

void CalendarController::EndWaitingRemoval() {
  if (DeleteWaiting()) Notify("notify_removalEnded");
}

// Whatever comes of it, the page reads anew: it has already moved the event.
void CalendarController::OffsetEvent(int64_t event, int64_t start, int64_t end, int64_t original_start, bool all_day,
                                     const qx::JsQueryPtr& callback) {
  callback->Success("");
  // Before the move is posted, so that the waiting removal is requested first and the page no
  // longer offers to take it back.
  EndWaitingRemoval();
  const auto move = [=] {
    ical::Event stored{.Id = event};
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    if (!provider || !provider->GetEvent(&stored)) return int64_t{0};
    shared::EventInstance from;
    // For one occurrence the old span is rebuilt from the stored duration: a start of 1,000,000
    // and 3,600 seconds give 1,000,000 to 1,003,600. Without an original start `from` stays at its
    // default.
    if (original_start > 0) from = {original_start, original_start + stored.GetDurationSeconds()};
    shared::ModifyEventInstance(event, from, {start, end}, all_day);
    return stored.CalendarId;
  };
  shared::PostTaskForResult(shared::QX_DB, move, [](int64_t calendar) {
    CalendarUtil::Refresh(CalendarUtil::kRefreshAll);
    CalendarUtil::SyncCalendarOfCalendar(calendar);
  });
}

// Calendars.

void CalendarController::CreateCalendar(int64_t account, uint32_t color, const std::string& name,
                                        const qx::JsQueryPtr& callback) {
  constexpr int32_t kLocalKind = 2;
  // Shared by the database task and the answer, so the object that the storage was given is the
  // one that enters the cache. The cache is touched only after the storage has accepted it.
  const auto calendar = std::make_shared<ical::CalendarMeta>();
  calendar->AccountId = account;
  calendar->AccountType = account == storage::kNoAccount ? kLocalKind : 0;
  calendar->DisplayName = name;
  calendar->Privileges = storage::kLocalCalendar;
  calendar->Color = color;
  const auto add = [calendar] {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    return provider && provider->AddCalendar(calendar.get());
  };
  shared::PostTaskForResult(shared::QX_DB, add, [calendar, callback](bool added) {
    if (!added) return callback->Failure(-1, "Create calendar failed.");
    CalendarCacheUtil::AddCalendar(calendar);
    callback->Success(R"({"action":"add"})");
    SyncAccountCalendars(calendar->AccountId, true);
    qx::Statistics::IncreaseCount("op_calendar_create_calendar_count");
  });
}

// The page shows the change at once; when it cannot be stored, it is taken back.
void CalendarController::ModifyCalendar(int64_t id, int mask, uint32_t color, const std::string& name, bool visible,
                                        const qx::JsQueryPtr& callback) {
  const CalendarCacheUtil::CalendarPtr before = CalendarCacheUtil::GetCalendar(id);
  if (!before) {
    LOG(ERROR) << "ModifyCalendar: Calendar not found. " << id;
    return callback->Failure(-1, "Calendar not found.");
  }
  // A copy, because `before` must stay unchanged: it is what goes back into the cache if the
  // storing fails.
  const auto changed = std::make_shared<ical::CalendarMeta>(*before);
  if (mask & kColor) changed->Color = color;
  if (mask & kName) changed->DisplayName = name;
  if (mask & kVisible) changed->Visible = visible;
  CalendarCacheUtil::UpdateCalendar(changed);
  callback->Success(R"({"action":"modify"})");
  const auto store = [=] {
    return storage::CalendarStorage::GetInstance()->ExecuteInTransaction([&] {
      storage::CalendarProvider* const provider = storage::GetCalendarProvider();
      // Members outside the mask count as done. The chain stops at the first setter that fails,
      // and the transaction gets false, so a new name is not reported as stored when the color was
      // refused.
      return provider && (!(mask & kColor) || provider->SetCalendarColor(id, color)) &&
             (!(mask & kName) || provider->SetCalendarName(id, name)) &&
             (!(mask & kVisible) || provider->SetCalendarVisible(id, visible));
    });
  };
  shared::PostTaskForResult(shared::QX_DB, store, [before](bool stored) {
    if (stored) return SyncAccountCalendars(before->AccountId, true);
    CalendarCacheUtil::UpdateCalendar(before);
    CalendarUtil::RefreshCalendarList();
  });
  if (mask & kColor) qx::Statistics::IncreaseCount("op_calendar_color_modify_count");
  if (mask & kName) qx::Statistics::IncreaseCount("op_calendar_name_modify_count");
}

// Deletes an empty calendar at once and asks before one with events. A calendar that is already
// gone counts as success, since the page wants just that state.
void CalendarController::RemoveCalendar(int64_t id, const qx::JsQueryPtr& callback) {
  const CalendarCacheUtil::CalendarPtr calendar = CalendarCacheUtil::GetCalendar(id);
  if (!calendar) {
    LOG(WARNING) << "RemoveCalendar: Calendar has been removed. id=" << id;
    return callback->Success(R"({"action":"remove"})");
  }
  const auto is_empty = [id] {
    int64_t events = 0;
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    // A failed count gives false, the same as a calendar with events, so in doubt the user is
    // asked.
    return provider && provider->HasEvents(id, &events) && events == 0;
  };
  shared::PostTaskForResult(shared::QX_DB, is_empty, ToWeakCallback([this, calendar, callback](bool empty) {
                              if (empty) return DoRemoveCalendar(*calendar, callback);
                              ShowCalendarDeletePrompt(GetMainWindow()->GetHandle(), calendar->DisplayName,
                                                       ToWeakCallback([this, calendar, callback](bool remove) {
                                                         remove ? DoRemoveCalendar(*calendar, callback)
                                                                : callback->Success(R"({"action":""})");
                                                       }));
                            }));
}

void CalendarController::DoRemoveCalendar(const ical::CalendarMeta& calendar, const qx::JsQueryPtr& callback) {
  using Added = std::vector<ical::CalendarMeta>;
  // The calendar is captured by value, as the reference does not have to outlive the call. No
  // value means that the removal failed; an empty list means that it succeeded and no default
  // calendar was added.
  const auto remove = [calendar]() -> std::optional<Added> {
    storage::CalendarProvider* const provider = storage::GetCalendarProvider();
    if (!provider || !provider->RemoveCalendar(calendar.Id)) return std::nullopt;
    Added added;
    // Runs after the removal, so that it sees the calendars that are left. What it adds is handed
    // back, because the cache is updated in the answer and not on the database thread.
    qx::InitDefaultCalendars(true, &added);
    return added;
  };
  shared::PostTaskForResult(shared::QX_DB, remove, [calendar, callback](const std::optional<Added>& added) {
    if (!added) return callback->Failure(-1, "Remove calendar failed.");
    callback->Success(R"({"action":"remove"})");
    // Observers are told while the cache still holds the calendar, so they can look it up by its
    // id. The list is refreshed only after the cache has lost the old one and gained the added
    // ones.
    notify::CalendarNotification::GetList()->Notify(&notify::CalendarNotificationObserver::OnCalendarRemoved,
                                                    calendar.Id);
    CalendarCacheUtil::RemoveCalendar(calendar.Id);
    for (const ical::CalendarMeta& one : *added) {
      CalendarCacheUtil::AddCalendar(std::make_shared<ical::CalendarMeta>(one));
    }
    CalendarUtil::RefreshCalendarList();
    CalendarUtil::Refresh(CalendarUtil::kRefreshReminders);
    SyncAccountCalendars(calendar.AccountId, true);
    qx::Statistics::IncreaseCount("op_calendar_delete_calendar_count");
  });
}

// Accounts.

void CalendarController::VerifyAccount(int64_t account, const std::string& action, const qx::JsQueryPtr& callback) {
  callback->Success("");
  VLOG(2) << "AccountCalendar.action: id=" << account << ",type=" << action;
  if (!cache::GetAccount(account)) {
    LOG(WARNING) << "VerifyAccount: Account not exist, id=" << account;
    return;
  }
  // Only "auth" leads to a new login. Other actions open the trouble prompt, and its callback
  // makes the page show the account as loading.
  if (action == "auth") return ReverifyAccount(account);
  const auto retried = ToWeakCallback([this, account] {
    shared::Json loading;
    loading.Set("accountId", shared::Json::Number(account));
    Notify("setAccountCalendarLoading", shared::JsonWrite(loading));
  });
  ShowCalendarTrouble(account, action, retried);
}

void CalendarController::ChangeToCalendar(const qx::JsQueryPtr& callback) {
  callback->Success("");
  GetMainWindow()->GotoSettingsLabel("calendar");
}

}  // namespace ui
