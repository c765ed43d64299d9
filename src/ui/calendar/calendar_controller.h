#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "engine/pages/js_module.h"
#include "entity/ical.h"
#include "model/notify/delegates.h"
#include "shared/json.h"
#include "ui/calendar/calendar_view.h"
#include "ui/webview/web_view_controller.h"

namespace ui {

// The native side of the calendar's page. It answers the page's requests, opens the windows of events, and tells the
// page to read anew. Calendars are in their cache, events only in the database. Lives on the UI thread.
//
//   calendar_controller.cpp       what is done
//   calendar_controller_js.cpp    what the page asks and is told
class CalendarController final : public WebViewController<CalendarView> {
 public:
  explicit CalendarController(CalendarView* view);
  ~CalendarController() override;

  void InitController();  // the browser is there
  void OnJsEventHandler(const std::string& params, const qx::JsQueryPtr& callback);

  // The page reads them.
  std::string QueryCalendarSetting() const;
  std::string QueryCalendars() const;
  void QueryEvents(int64_t start, int64_t end, const qx::JsQueryPtr& callback);

  // Events. `original_start` is that of one occurrence of a series, else 0.
  // `rect` and `left` are places in the page; the days begin at `left`.
  void CreateEvent(Rect rect, int left, const ical::Event& event, const qx::JsQueryPtr& callback);
  void NewEvent(int64_t calendar, int64_t date, const qx::JsQueryPtr& callback);
  void LookEvent(Point place, int left, int64_t event, int64_t start, int64_t end, const qx::JsQueryPtr& callback);
  void EditEvent(int64_t event, int64_t start, int64_t end, const qx::JsQueryPtr& callback);
  void DeleteEvent(int64_t event, int64_t original_start, bool asked, const qx::JsQueryPtr& callback);
  // What the page will delete unless the user takes it back; the event 0: nothing. It goes also when the page does.
  void SetWaitingRemoval(int64_t event, int64_t original_start);
  void EndWaitingRemoval();  // at once: before anything else changes, or its day may be another one by then
  void OffsetEvent(int64_t event, int64_t start, int64_t end, int64_t original_start, bool all_day,
                   const qx::JsQueryPtr& callback);

  // Calendars.
  enum ModifyMask { kColor = 1, kName = 2, kVisible = 4 };
  void CreateCalendar(int64_t account, uint32_t color, const std::string& name, const qx::JsQueryPtr& callback);
  void ModifyCalendar(int64_t calendar, int mask, uint32_t color, const std::string& name, bool visible,
                      const qx::JsQueryPtr& callback);
  void RemoveCalendar(int64_t calendar, const qx::JsQueryPtr& callback);
  void VerifyAccount(int64_t account, const std::string& action, const qx::JsQueryPtr& callback);
  void ChangeToCalendar(const qx::JsQueryPtr& callback);

  // What the page is told. Before it is ready these wait.
  void NotifyCreateEvent() { Notify("notify_createEvent"); }
  void NotifyQueryCalendars() { Notify("notify_queryCalendars"); }  // and the events
  void NotifyQueryCalendarEvents() { Notify("notify_queryCalendarEvents"); }
  bool NotifyRemoveEvent(int64_t event, int64_t occurrence_start, bool whole_series);  // false: it is not there
  void NotifyShowHours(int64_t start, int64_t end);
  void NotifyRefreshTime() { Notify("notify_refreshTime"); }

 private:
  void LoadPage();
  void OnRendererGone();
  bool DeleteWaiting();
  void Notify(const char* name, const std::string& argument = "{}");
  bool MayCreateEvent(const char* action, int64_t calendar, const qx::JsQueryPtr& callback) const;
  Rect GetPopupRects(const Rect& page_rect, int left, Rect* host) const;
  void DoRemoveCalendar(const ical::CalendarMeta& calendar, const qx::JsQueryPtr& callback);

  // Two requests of the page. False: the parameters make no sense.
  static bool OnCreateEvent(CalendarController* self, const shared::Json& params, const qx::JsQueryPtr& callback);
  static bool OnModifyCalendar(CalendarController* self, const shared::Json& params, const qx::JsQueryPtr& callback);
  shared::Json DescribeAccount(int64_t account) const;  // null: it has no calendars

  notify::AccountNotificationDelegate accounts_;
  int64_t last_crash_ = 0;
  int64_t waiting_event_ = 0, waiting_start_ = 0;
};

}  // namespace ui
