/*
 * Turns the JSON requests of the calendar page into calls of CalendarController, and builds the
 * JSON that the page reads back. OnJsEventHandler parses a request, finds its action in a table
 * and gives the value under that name to a handler. The handler checks the parameters with the
 * helpers at the top, then answers through the callback or passes it on to the method that does
 * the work. One that returns false has not answered, so the refusal is sent in one place. The
 * local calendars travel as one more account, under storage::kNoAccount.
 */
#include "entity/calendar_json.h"
#include "entity/ical_event_text.h"
#include "model/cache/accounts.h"
#include "model/lookup/calendar_sync_error.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/calendar/calendar_controller.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/calendar_util.h"

namespace ui {
namespace {

using shared::Json;

// queryCalendarViewType reads under this key what updateViewType stored, so the page gets back the
// view that it last reported.
constexpr char kViewTypeKey[] = "CalendarPageType";

// A missing id reads as 0, which handlers that need one refuse by their test for less than 1.
// Where 0 has a meaning, as in removalWaits, it goes through.
int64_t GetId(const Json& params, const char* key) {
  return params.Get(key, int64_t{0});
}

// Times are texts: those that the page was given are decimal seconds, its own are what the clock shows, as
// FormatPageTime writes them.
bool IsWholeDay(const Json& params, const char* key) {
  // A date alone has ten characters, and a text with a clock time is longer. The dash is asked for
  // as well because decimal seconds such as "1799712000" also have ten.
  return params.Get(key, std::string()).size() == std::string_view("2027-01-12").size() &&
         params.Get(key, std::string()).contains('-');
}
// Gives 0 for a time that is missing or cannot be read, so callers that need one only test for a
// positive value.
int64_t GetTime(const Json& params, const char* key) {
  std::string text = params.Get(key, std::string());
  if (text.contains('-')) {
    // Without its dashes and colons the text has the compact form that ParseTimeText is given
    // here: "2027-01-12" becomes "20270112".
    std::erase_if(text, [](char c) { return c == '-' || c == ':'; });
    return ical::ParseTimeText(text, "").value_or(0);
  }
  // Seconds are accepted only as a text. The number 1799712000 without quotes gives 0.
  const Json* const value = params.Find(key);
  int64_t seconds = 0;
  return value && value->IsString() && value->Read(&seconds) ? seconds : 0;
}

std::string GetText(const Json& params, const char* key) {
  return params.Get(key, std::string());
}

// Without a color object the result is 0, which createCalendar refuses; modifyCalendar looks for
// the object itself to build its mask. A missing part counts as 0, and a part keeps only its low
// eight bits, so 256 becomes 0 as well.
uint32_t GetColor(const Json& params) {
  const Json* const color = params.Find("color");
  if (!color) return 0;
  const auto part = [color](const char* key) { return static_cast<uint8_t>(color->Get(key, 0)); };
  return CalendarUtil::PackColor({part("a"), part("r"), part("g"), part("b")});
}

// The options of the account have a say only in the rights over the calendar itself. Those over
// its events follow from the calendar's privileges alone.
Json DescribeCalendar(const ical::CalendarMeta& calendar, int64_t account_options) {
  const CalendarUtil::ColorParts parts = CalendarUtil::UnpackColor(calendar.Color);
  const auto may = CalendarUtil::GetCalendarPermission(account_options, calendar.Privileges);
  const auto events = CalendarUtil::GetEventPermission(calendar.Privileges);
  Json color, json;
  color.Set("a", parts.a);
  color.Set("r", parts.r);
  color.Set("g", parts.g);
  color.Set("b", parts.b);
  json.Set("calendarId", Json::Number(calendar.Id));
  json.Set("name", calendar.DisplayName);
  json.Set("select", calendar.Visible);
  // The key is sent only when it is true, so its absence means an ordinary calendar.
  if (calendar.Privileges == storage::kFestivalCalendar) json.Set("festival", true);
  json.Set("color", std::move(color));
  // The bits are inverted rights, and 0 allows everything. A calendar that may be modified but not
  // removed gets 0 | 2 = 2. If its events may be created but neither modified nor removed,
  // eventPermission is 0 | 2 | 4 = 6.
  json.Set("calendarPermission", (may.modify ? 0 : 1) | (may.remove ? 0 : 2));  // what is not allowed
  json.Set("eventPermission", (events.create ? 0 : 1) | (events.modify ? 0 : 2) | (events.remove ? 0 : 4));
  return json;
}

}  // namespace

// One action for each request: the first of the table that it holds. A handler answers false for parameters that make
// no sense.
void CalendarController::OnJsEventHandler(const std::string& request, const qx::JsQueryPtr& callback) {
  using Handler = bool (*)(CalendarController*, const Json&, const qx::JsQueryPtr&);
  // The lambdas capture nothing, since they must convert to plain function pointers in a constant
  // table. That is why the controller comes in as self.
  static constexpr std::pair<const char*, Handler> kActions[] = {
      {"queryCalendarSetting",
       [](CalendarController* self, const Json&, const qx::JsQueryPtr& callback) {
         callback->Success(self->QueryCalendarSetting());
         return true;
       }},
      {"queryCalendars",
       [](CalendarController* self, const Json&, const qx::JsQueryPtr& callback) {
         callback->Success(self->QueryCalendars());
         return true;
       }},
      {"queryCalendarEvents",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t start = GetTime(params, "startDate"), end = GetTime(params, "endDate");
         // A missing end reads as 0 and so fails the second test together with empty and reversed
         // ranges.
         if (start <= 0 || end <= start) return false;
         self->QueryEvents(start, end, callback);
         return true;
       }},
      {"queryFestivals",
       [](CalendarController*, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t start = GetTime(params, "startDate"), end = GetTime(params, "endDate");
         if (start <= 0 || end <= start) return false;
         // A well-formed request gets this failure and returns true, so that refuse does not
         // answer a second time.
         callback->Failure(-1, "Not support now!");
         return true;
       }},
      {"createEvent", &CalendarController::OnCreateEvent},
      {"newEvent",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t calendar = GetId(params, "calendarId"), date = GetTime(params, "date");
         if (calendar < 1 || date <= 0) return false;
         self->NewEvent(calendar, date, callback);
         return true;
       }},
      {"lookEvent",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t event = GetId(params, "eventId");
         if (event < 1) return false;
         // Only the event id is required here. A place or time that the page left out goes on as
         // 0.
         self->LookEvent({params.Get("x", 0), params.Get("y", 0)}, params.Get("left", 0), event,
                         GetTime(params, "startDate"), GetTime(params, "endDate"), callback);
         return true;
       }},
      {"deleteEvent",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t event = GetId(params, "eventId");
         if (event < 1) return false;
         // Without originalStartTime the start is 0, which means the event itself and not one
         // occurrence.
         self->DeleteEvent(event, GetTime(params, "originalStartTime"), params.Get("asked", false), callback);
         return true;
       }},
      {"removalWaits",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         // The id is not tested, because 0 is a proper request here: it says that nothing waits
         // any more.
         self->SetWaitingRemoval(GetId(params, "eventId"), GetTime(params, "originalStartTime"));
         callback->Success("");
         return true;
       }},
      {"editEvent",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t event = GetId(params, "eventId");
         if (event < 1) return false;
         self->EditEvent(event, GetTime(params, "startDate"), GetTime(params, "endDate"), callback);
         return true;
       }},
      {"offsetEvent",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t event = GetId(params, "eventId");
         if (event < 1) return false;
         // The form of startTime decides whether the event becomes an all-day one: "2027-01-12"
         // does it, seconds or a text with a clock time do not.
         self->OffsetEvent(event, GetTime(params, "startTime"), GetTime(params, "endTime"),
                           GetTime(params, "originalStartTime"), IsWholeDay(params, "startTime"), callback);
         return true;
       }},
      {"createCalendar",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t account = GetId(params, "accountId");
         const std::string name = GetText(params, "name");
         // kNoAccount is let through by name, since local calendars can be created too and the
         // test for less than 1 must not depend on its value.
         if ((account < 1 && account != storage::kNoAccount) || GetColor(params) == 0 || name.empty()) return false;
         self->CreateCalendar(account, GetColor(params), name, callback);
         return true;
       }},
      {"removeCalendar",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t calendar = GetId(params, "calendarId");
         if (calendar < 1) return false;
         self->RemoveCalendar(calendar, callback);
         return true;
       }},
      {"modifyCalendar", &CalendarController::OnModifyCalendar},
      {"changeToCalendar",
       [](CalendarController* self, const Json&, const qx::JsQueryPtr& callback) {
         self->ChangeToCalendar(callback);
         return true;
       }},
      {"verifyAccount",
       [](CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
         const int64_t account = GetId(params, "accountId");
         const std::string action = GetText(params, "actionType");
         if (account < 1 || action.empty()) return false;
         self->VerifyAccount(account, action, callback);
         return true;
       }},
      {"queryCalendarViewType",
       [](CalendarController*, const Json&, const qx::JsQueryPtr& callback) {
         const std::string type = config::GetAppString(kViewTypeKey);
         Json json;
         json.Set("viewType", type.empty() ? "month" : type);
         callback->Success(shared::JsonWrite(json));
         return true;
       }},
      {"updateViewType",
       [](CalendarController*, const Json& params, const qx::JsQueryPtr&) {  // asks for no answer
         // A good view type is stored without a reply, but an empty one returns false and so still
         // gets the failure from refuse.
         const std::string type = GetText(params, "viewType");
         if (!type.empty()) config::StoreAppText(kViewTypeKey, type);
         return !type.empty();
       }},
  };
  // Sends the one answer for bad parameters. A handler that has already used the callback must
  // therefore return true, or the page would be answered twice.
  const auto refuse = [&](const char* action) {
    LOG(WARNING) << action << ": invalid params. " << request;
    callback->Failure(-1, "invalid params.");
  };
  if (request.empty()) return callback->Failure(-1, "Params is null.");
  const Json json = shared::JsonRead(request);
  // A list or a bare value is valid JSON too, but it has no named action to look for.
  if (!json.IsObject()) return refuse("Response.GetAsDictionary");
  for (const auto& [name, handler] : kActions) {
    // The handler gets the value under the action's name and not the whole request:
    // {"removeCalendar": {"calendarId": 7}} ends in RemoveCalendar with 7.
    const Json* const params = json.Find(name);
    if (!params) continue;
    VLOG(2) << "OnJsEventHandler: " << name;  // the rest may be the user's own words
    if (!handler(this, *params, callback)) refuse(name);
    return;
  }
  LOG(ERROR) << "OnJsEventHandler: Unknown method, " << request;
  callback->Failure(-1, "Unknown method");
}

// Without an end the event gets the usual length.
bool CalendarController::OnCreateEvent(CalendarController* self, const Json& params, const qx::JsQueryPtr& callback) {
  ical::Event event;
  event.CalendarId = GetId(params, "calendarId");
  event.DTStart = GetTime(params, "startDate");
  if (event.CalendarId < 1) return false;
  const int64_t end = GetTime(params, "endDate");
  // An end that is not after the start counts as none, also the 0 of a missing one, and DTEnd
  // keeps its default.
  if (end > event.DTStart) event.DTEnd = end;
  // From the month view the event is all-day whatever form its start has. In other views only a
  // bare date makes it so.
  event.AllDay = GetText(params, "viewType") == "month" || IsWholeDay(params, "startDate");
  Rect rect;
  if (const Json* place = params.Find("rect")) {
    rect = {place->Get("left", 0), place->Get("top", 0), place->Get("right", 0), place->Get("bottom", 0)};
  }
  self->CreateEvent(rect, params.Get("left", 0), event, callback);
  return true;
}

bool CalendarController::OnModifyCalendar(CalendarController* self, const Json& params,
                                          const qx::JsQueryPtr& callback) {
  const int64_t calendar = GetId(params, "calendarId");
  if (calendar < 1) return false;
  // The mask records which keys were sent, so that a real value can be told from a default.
  // {"calendarId": 7, "select": false} gives 4, and the colour 0 and empty name passed along with
  // it do not count.
  const int mask =
      (params.Find("color") ? kColor : 0) | (params.Find("name") ? kName : 0) | (params.Find("select") ? kVisible : 0);
  if (mask == 0) {
    // This failure has its own text, and the method still returns true to keep refuse from adding
    // another.
    callback->Failure(-1, "What do you want to modify?");
  } else {
    self->ModifyCalendar(calendar, mask, GetColor(params), GetText(params, "name"), params.Get("select", false),
                         callback);
  }
  return true;
}

// What the page reads.

std::string CalendarController::QueryCalendarSetting() const {
  const CalendarSettings& settings = GetCalendarSettings();
  Json json;
  json.Set("is24HoursFormat", settings.Is24HoursFormat);
  json.Set("firstDayIsMonday", settings.FirstDayIsMonday);
  json.Set("calendarDuration", settings.CalendarDuration);
  json.Set("showTodayCalendar", settings.ShowTodayCalendar);
  json.Set("enableChineseFestival", settings.EnableChineseFestival);
  // The time goes out in the page's clock form, the one with dashes that GetTime takes back.
  json.Set("now", shared::FormatPageTime(platform::NowSeconds(), false));
  return shared::JsonWrite(json);
}

std::string CalendarController::QueryCalendars() const {
  Json list = Json::MakeArray(), json;
  std::vector<int64_t> accounts = cache::GetAccountIds();
  // Puts the local calendars at the head of the list, before the accounts in the order of the
  // cache.
  accounts.insert(accounts.begin(), storage::kNoAccount);
  for (const int64_t account : accounts) {
    // An account that is unknown or has no calendar comes back as null and is left out. The local
    // entry is listed even when its calendarList is empty.
    if (Json entry = DescribeAccount(account); !entry.IsNull()) list.Add(std::move(entry));
  }
  json.Set("calendars", std::move(list));
  json.Set("calendarForNewEvents", Json::Number(CalendarUtil::GetCalendarForNewEvents()));
  return shared::JsonWrite(json);
}

Json CalendarController::DescribeAccount(int64_t id) const {
  const bool is_local = id == storage::kNoAccount;
  // Each use of account below stands behind a test of is_local, so the local entry does not depend
  // on what the cache returns for its id.
  const cache::AccountInfoPtr account = cache::GetAccount(id);
  if (!is_local && (!account || !CalendarUtil::HasCalendar(account->config, true))) return {};
  const int64_t options = is_local ? 0 : account->config.CalendarAllowedOptions;
  Json json, list = Json::MakeArray();
  json.Set("accountId", Json::Number(id));
  json.Set("accountName", is_local ? CalendarUtil::GetLocalAccountName() : CalendarUtil::GetAccountName(account->meta));
  // The missing sign-in is tested before the sync error and so hides it. Local calendars have no
  // status.
  json.Set("status", is_local ? "" : !account->config.Authentication ? "auth" : GetCalendarSyncErrorSource(id));
  // is_local is asked first because the options of the local entry are just 0 and say nothing
  // about its rights.
  json.Set("createCalendar", is_local || CalendarUtil::CanCreateCalendar(options));
  CalendarCacheUtil::Calendars calendars = CalendarCacheUtil::GetAccountCalendars(id);
  // Sorts this method's own list, so the order in the cache stays as it is.
  CalendarUtil::SortCalendars(&calendars);
  for (const CalendarCacheUtil::CalendarPtr& calendar : calendars) list.Add(DescribeCalendar(*calendar, options));
  json.Set("calendarList", std::move(list));
  return json;
}

}  // namespace ui
