#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/ical.h"
#include "ui/framework/label.h"
#include "ui/toast/corner_popup.h"

namespace ui {

class ListBox;

// Shows the alerts that are due, all of them: they take the place of what was shown before. Those of accounts without
// calendars are left out. UI thread.
void AddAlertsToRemindWindow(const std::vector<ical::Alert>& alerts);

struct AlertEntry {
  ical::Alert alert;
  std::shared_ptr<const ical::Event> event;
};

// One alert, which the user may put off.
class ReminderItem final : public ButtonBox {
 public:
  using DelayCallback = std::function<void(const std::string& choice)>;  // "10min", "30min", "1hour", "1day"
  ReminderItem(AlertEntry entry, DelayCallback delay) : entry_(std::move(entry)), delay_(std::move(delay)) {}

 private:
  void DoInit() override;
  void ShowMenu();

  const AlertEntry entry_;
  const DelayCallback delay_;
};

// In the corner of the screen until each alert was put off, or all were read. When it goes with the client, the
// alerts stay as they are, and come again with the next start while their events last.
class ReminderWindow final : public CornerPopup {
 public:
  static constexpr char kName[] = "ReminderWindow";
  ReminderWindow() { SetWindowId(kName); }
  void SetAlerts(std::vector<AlertEntry> entries);

  std::string GetWindowClassName() const override { return kName; }
  std::string GetSkinFolder() const override { return "calendar"; }
  std::string GetSkinFile() const override { return "reminder_window.xml"; }
  void InitWindow() override;
  void OnClose() override;

 private:
  void OnAlertDelay(int64_t alert, const std::string& choice);
  void ForgetAlerts();

  std::map<int64_t, ical::Alert> alerts_;  // by id
  std::map<int64_t, Control*> rows_;
  ListBox* list_ = nullptr;
};

}  // namespace ui
