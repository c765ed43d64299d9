#pragma once

// CalendarPage holds the web page of the calendar, which CalendarController answers; events are only in the database,
// and the page asks for the range that it shows. What the user does to events goes through event_changes.h, which
// stores it in one transaction and then refreshes page, reminders and server; whoever changes events or calendars in
// another way calls CalendarUtil::Refresh or ReloadCalendars. An event is drawn in a bubble (CalendarSimple), edited in
// a dialog (CalendarDetail), and looked at in another bubble; of a series the dialog shows the occurrence that was
// clicked, and asks at the end which ones are meant. calendar_util.h has the days, texts and permissions,
// ui/fields/event_draft.h the rules by which begin, end and repetition agree in the dialog and in the panel of a
// meeting; what a change means for a whole series is in entity/series_change.h.

#include <cstdint>

#include "platform/base/timer.h"
#include "platform/system/system_info.h"
#include "ui/base/tab_pages.h"

namespace ui {

class CalendarView;
class LoadingState;

// The page of the calendar tab: two buttons, and a web view below them that is made when the tab is entered. A computer
// with little memory gets that back a while after the user has left.
class CalendarPage final : public TabPage {
 public:
  explicit CalendarPage(const PageViewParams& params, int64_t memory = platform::GetPhysicalMemory(),
                        int64_t close_delay_ms = 10'000)
      : params_(params), memory_(memory), close_delay_ms_(close_delay_ms) {}

  void InitCalendarView();
  void CloseCalendarView();
  CalendarView* GetView() const { return view_; }  // null: there is none now

  void NewEvent();
  void SyncCalendars();  // asks the servers, and turns the button until all have answered
  bool RemoveEvent(int64_t event, int64_t occurrence_start, bool whole_series);  // see CalendarUtil::RemoveInPage
  void EndWaitingRemoval();
  void RefreshTime();  // the day or the time is another
  void Reload();       // the calendars are others
  void ReloadEvents();
  void ShowHours(int64_t start, int64_t end);

  void OnEnter() override { InitCalendarView(); }
  void OnLeave() override { CloseCalendarView(); }
  void TakeFocus() override;
  void OnCalendarsChanged() override { Reload(); }

 private:
  void DoInit() override;
  void DoCloseCalendarView();

  const PageViewParams params_;
  const int64_t memory_, close_delay_ms_;
  LoadingState* refresh_ = nullptr;
  Box* view_box_ = nullptr;
  CalendarView* view_ = nullptr;
  platform::Timer pending_close_;
};

}  // namespace ui
