/*
 * Shows due reminders in a popup in the corner, where each can be put off or all dismissed.
 * AddAlertsToRemindWindow reads the events on the database thread; ShowAlerts then filters them on
 * the UI thread and fills the one window, which it creates when needed. The window keeps its
 * alerts and its rows in two maps with the alert's Id as key, and both change together. On
 * closing, its alerts are noted in ClosedAlerts, so that the next round does not show them again.
 */
#include "ui/calendar/reminder_window.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>

#include "model/cache/accounts.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/calendar/calendar_provider.h"
#include "ui/base/windows_manager.h"
#include "ui/fields/calendar_util.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/list_box.h"
#include "ui/framework/window_builder.h"
#include "ui/menu/menu_ex.h"

namespace ui {
namespace {

// Each with the time at which it rang: one that is put off rings again.
struct ClosedAlerts {
  // Pairs of the alert's Id and its AlarmTime. Filled when the window closes and kept outside it,
  // since each window is a new object.
  std::set<std::pair<int64_t, int64_t>> alerts;
};

// Each event once: the latest of its alerts takes the place of those before it, which would say the same again.
std::vector<AlertEntry> ReadEvents(const std::vector<ical::Alert>& alerts) {
  constexpr size_t kMostRows = 100;
  std::vector<AlertEntry> entries;
  storage::CalendarProvider* const provider = storage::GetCalendarProvider();
  if (!provider) return entries;
  std::set<int64_t> events, replaced;
  // Goes from the last alert to the first, so the input must have the latest at its end. With
  // alerts 1, 2 and 3 for the events 7, 8 and 7, the rows are 3 and 2, and alert 1 is deleted.
  for (const ical::Alert& alert : alerts | std::views::reverse) {
    if (!events.insert(alert.EventId).second) {
      // Beyond the limit of rows an alert is neither shown nor deleted, so it can come in a later
      // round.
      replaced.insert(alert.Id);
    } else if (entries.size() < kMostRows) {
      const auto event = std::make_shared<ical::Event>();
      event->Id = alert.EventId;
      const bool rings = provider->GetEvent(event.get()) && !event->Deleted && event->Status != ical::kCancelledEvent;
      if (rings) entries.push_back({alert, event});
    }
  }
  if (!replaced.empty()) provider->DeleteAlerts(replaced);
  return entries;
}

// On another device: an answer from here takes the event out of the calendar.
bool HasDeclined(const ical::Event& event) {
  const CalendarCacheUtil::CalendarPtr calendar = CalendarCacheUtil::GetCalendar(event.CalendarId);
  // A calendar or account that is not in the cache counts as not declined, and the reminder is
  // shown.
  const cache::AccountMetaPtr account = calendar ? cache::GetAccountMeta(calendar->AccountId) : nullptr;
  return account && event.GetAttendeeStatus(account->email) == ical::kDeclined;
}

void ShowAlerts(std::vector<AlertEntry> entries) {
  const std::set<int64_t> calendars = CalendarUtil::GetCalendarIds(true, false);
  const auto& closed = platform::Lazy<ClosedAlerts>::Get()->alerts;
  std::erase_if(entries, [&](const AlertEntry& entry) {
    return !calendars.contains(entry.event->CalendarId) || closed.contains({entry.alert.Id, entry.alert.AlarmTime}) ||
           HasDeclined(*entry.event);
  });
  auto* window = WindowsManager::GetInstance()->FindWindow<ReminderWindow>(ReminderWindow::kName);
  // Nothing is left to show, perhaps because the events were deleted meanwhile; a window that is
  // still open would show old rows.
  if (entries.empty()) return window ? window->Close(1) : void();
  if (!window) {
    window = new ReminderWindow;
    if (!window->CreatePopup()) return;
  }
  window->SetAlerts(std::move(entries));
}

}  // namespace

void AddAlertsToRemindWindow(const std::vector<ical::Alert>& alerts) {
  shared::PostTaskForResult(
      shared::QX_DB, [alerts] { return ReadEvents(alerts); }, ShowAlerts);
}

// A row.

void ReminderItem::DoInit() {
  BuildBoxFromXmlCached(this, "calendar/reminder_item.xml");
  const ical::Event& event = *entry_.event;
  // An alert with its own Begin shows that time, as the start stored in a series is that of its
  // first occurrence.
  const int64_t start = entry_.alert.Begin != 0 ? entry_.alert.Begin : event.DTStart;
  FindSubControl("icon")->SetBkColorValue(CalendarUtil::GetCalendarColor(event.CalendarId));
  static_cast<Label*>(FindSubControl("time"))->SetText(CalendarUtil::FormatMoment(start, event.AllDay));
  auto* const info = static_cast<Label*>(FindSubControl("info"));
  info->SetText(CalendarUtil::GetTitle(event));
  info->SetToolTipText(info->GetText());
  FindSubControl("bb_delay")->AttachClick([this](const EventArgs&) {
    shared::PostTaskToMain([delay = delay_] { delay("10min"); });  // which takes the row away
    return true;
  });
  FindSubControl("btn_angle")->AttachClick([this](const EventArgs&) {
    ShowMenu();
    return true;
  });
}

// Above the window: that lies over all others, and would hide it.
void ReminderItem::ShowMenu() {
  const Rect button = FindSubControl("bb_delay")->GetPosWithScrollOffset();
  auto* const menu = new MenuEx;
  const Point above = {platform::ToScreen(GetWindow()->GetHandle(), {button.left, 0}).x,
                       GetWindow()->GetPos().top - Scale(3)};
  if (!menu->Init("calendar/reminder.xml", above, MenuEx::kUpward)) return;
  // Holds a copy of the callback, not the row: the row may be gone when the user chooses.
  menu->SetCallback([delay = delay_](const std::string& name, const std::string&) {
    shared::PostTaskToMain([delay, name] { delay(name); });
  });
  menu->AdjustPosition();
}

// The window.

void ReminderWindow::InitWindow() {
  list_ = FindControl<ListBox>("alert_list");
  FindControl("btn_close_all")->AttachClick([this](const EventArgs&) {
    // Before Close, while alerts_ still names what is to be deleted.
    ForgetAlerts();
    Close(1);
    return true;
  });
  FindControl("closebtn")->AttachClick([this](const EventArgs&) {
    ForgetAlerts();
    return true;
  });
}

void ReminderWindow::SetAlerts(std::vector<AlertEntry> entries) {
  // The earliest alarm comes first; with equal alarms the start of the event decides, then its
  // time stamp.
  std::ranges::sort(entries, {}, [](const AlertEntry& entry) {
    return std::tuple(entry.alert.AlarmTime, entry.event->DTStart, entry.event->TimeStamp);
  });
  {
    // The block ends the lock before the window is placed, so the rows are exchanged in one go and
    // painting is free again when it is shown.
    const WindowPaintLock lock(this);
    alerts_.clear();
    // The rows belong to the list, and the pointers here are dropped together with them.
    rows_.clear();
    list_->RemoveAll();
    for (AlertEntry& entry : entries) {
      // Taken out first, since the entry is moved into its row below.
      const int64_t id = entry.alert.Id;
      alerts_[id] = entry.alert;
      auto* const row = new ReminderItem(
          std::move(entry), ToWeakCallback([this, id](const std::string& choice) { OnAlertDelay(id, choice); }));
      rows_[id] = row;
      list_->Add(row);
    }
  }
  platform::IsVisible(GetHandle()) ? MoveToCorner() : ShowAtCorner();
}

void ReminderWindow::OnAlertDelay(int64_t id, const std::string& choice) {
  const std::map<std::string, int> minutes = {{"10min", 10}, {"30min", 30}, {"1hour", 60}, {"1day", 1440}};
  const auto found = alerts_.find(id);
  const auto chosen = minutes.find(choice);
  // A posted choice can arrive after its row was replaced, and a name that is not in the table has
  // no time to add.
  if (found == alerts_.end() || chosen == minutes.end()) return;
  ical::Alert alert = found->second;
  // Counted from now, not from the old alarm: put off by 30min at 14:05, it rings at 14:35.
  alert.AlarmTime = platform::NowSeconds() + int64_t{chosen->second} * 60;
  alert.State = 1;
  const auto store = [alert] {
    if (auto* provider = storage::GetCalendarProvider()) provider->UpdateAlert(alert);
  };
  // The reminders are read again only after the new time is stored; sooner, they would still find
  // the old one.
  shared::PostTaskAndReply(shared::QX_DB, store, [] { CalendarUtil::Refresh(CalendarUtil::kRefreshReminders); });
  alerts_.erase(found);
  // Takes the row out of the map and the list in one step, so no pointer to a removed row stays
  // behind.
  list_->Remove(rows_.extract(id).mapped());
  alerts_.empty() ? Close(1) : MoveToCorner();
}

void ReminderWindow::OnClose() {
  // Alerts that were put off have left alerts_ already and are not noted here. One that gets a new
  // time later makes a different pair and is shown.
  for (const auto& [id, alert] : alerts_) platform::Lazy<ClosedAlerts>::Get()->alerts.emplace(id, alert.AlarmTime);
  CornerPopup::OnClose();
}

void ReminderWindow::ForgetAlerts() {
  // The task gets its own set of Ids, as the window may be closed before the database thread runs
  // it.
  std::set<int64_t> ids;
  for (const auto& [id, alert] : alerts_) ids.insert(id);
  shared::PostTaskToDb([ids] {
    if (auto* provider = storage::GetCalendarProvider()) provider->DeleteAlerts(ids);
  });
}

}  // namespace ui
