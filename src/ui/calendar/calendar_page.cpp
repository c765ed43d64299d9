/*
 * Makes the calendar's web view when the tab is entered, removes it some time after the tab is
 * left, and hands requests on to its controller. CloseCalendarView only starts a timer, which
 * InitCalendarView stops if the user returns in time. While there is no view, view_ is null and
 * requests are dropped. Synchronising does not depend on the view.
 */
#include "ui/calendar/calendar_page.h"

#include <utility>

#include "model/settings/services.h"
#include "platform/base/log.h"
#include "ui/calendar/calendar_controller.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/window_builder.h"
#include "ui/utils/loading_state.h"

namespace ui {

void CalendarPage::DoInit() {
  BuildBoxFromXml(this, "main_window/calendar_page.xml", [](const std::string& element) -> Control* {
    return element == "LoadingState" ? new LoadingState : nullptr;
  });
  view_box_ = static_cast<Box*>(FindSubControl("view_box"));
  refresh_ = static_cast<LoadingState*>(FindSubControl("calendar_refresh"));
  refresh_->SetStyle(LoadingState::kOnRail);
  refresh_->SetIconSet(true);
  refresh_->SetTooltip("同步日历");
  AttachBubbledEvent(kEventClick, [this](const EventArgs& args) {
    const std::string& name = args.sender->GetName();
    if (name == "bb_add_event") NewEvent();
    if (name == "btn_refresh") {
      SyncCalendars();
      TakeFocus();
    }
    return true;
  });
}

// The view.

void CalendarPage::InitCalendarView() {
  // Stopped before view_ is tested: a user who comes back during the delay keeps the old view, and
  // the timer must not take it away later.
  pending_close_.Stop();
  if (view_) {
    VLOG(1) << "InitCalendarView: Calendar view has created.";
    return;
  }
  view_ = new CalendarView;
  view_box_->Add(view_);
  view_->Start(params_);
}

void CalendarPage::CloseCalendarView() {
  constexpr int64_t kEnoughMemory = int64_t{2} << 30;
  if (!view_) {
    VLOG(1) << "CloseCalendarView: Calendar view has closed.";
    return;
  }
  // The limit is 2147483648 bytes, which an int could not hold. A computer with exactly that much
  // keeps its view; one with half of it goes on to the timer.
  if (memory_ >= kEnoughMemory) return;
  LOG(INFO) << "CloseCalendarView: Close calendar view 10s later.";
  pending_close_.Start(close_delay_ms_, [this] { DoCloseCalendarView(); });
}

void CalendarPage::DoCloseCalendarView() {
  if (IsVisible()) return;
  LOG(INFO) << "Do close calendar view.";
  // view_ is already null when Remove runs, so a call that comes back to the page during the
  // removal finds no view.
  view_box_->Remove(std::exchange(view_, nullptr));
}

void CalendarPage::TakeFocus() {
  if (view_) view_->SetFocusToBrowser();
}

// What the page is told.

void CalendarPage::NewEvent() {
  if (view_) view_->GetController()->NotifyCreateEvent();
}

// False tells the caller that the page has not taken the removal, which is also the answer when
// there is no view.
bool CalendarPage::RemoveEvent(int64_t event, int64_t occurrence_start, bool whole_series) {
  return view_ && view_->GetController()->NotifyRemoveEvent(event, occurrence_start, whole_series);
}

void CalendarPage::EndWaitingRemoval() {
  if (view_) view_->GetController()->EndWaitingRemoval();
}

void CalendarPage::RefreshTime() {
  if (view_) view_->GetController()->NotifyRefreshTime();
}

void CalendarPage::Reload() {
  if (view_) view_->GetController()->NotifyQueryCalendars();
}

void CalendarPage::ReloadEvents() {
  if (view_) view_->GetController()->NotifyQueryCalendarEvents();
}

void CalendarPage::ShowHours(int64_t start, int64_t end) {
  if (view_) view_->GetController()->NotifyShowHours(start, end);
}

// The servers. Every callback holds `end`; the last one that goes ends the turning.
void CalendarPage::SyncCalendars() {
  if (refresh_->IsRefreshing()) return;
  const std::set<int64_t> accounts = CalendarUtil::GetCalendarAccounts();
  if (accounts.empty()) return;
  LOG(INFO) << "SyncCalendars: Begin";
  refresh_->StartRefreshing();
  // The pointer is null and serves only for its deleter, which runs when the last copy goes. With
  // three accounts there are three copies in the callbacks and one here, which goes at the return.
  // A callback that is destroyed without being called also counts as finished.
  const std::shared_ptr<void> end(nullptr, ToWeakCallback([this](void*) {
                                    LOG(INFO) << "SyncCalendars: End";
                                    refresh_->StopRefreshing();
                                  }));
  for (const int64_t account : accounts) {
    qx::GetServices().calendars->Sync(account, [end](const shared::ErrorPtr&) {});
  }
}

}  // namespace ui
