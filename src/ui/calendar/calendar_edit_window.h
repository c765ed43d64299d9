#pragma once

#include <cstdint>
#include <vector>

#include "entity/ical.h"
#include "model/notify/delegates.h"
#include "ui/base/dialog_window.h"
#include "ui/tips/arrow_window.h"

namespace ui {

class CalendarDetail;
class CalendarSimple;

// Where events are made and changed. UI thread.

// A bubble beside the place in the calendar where the user has drawn an event. `bounds` is where it may lie.
void ShowEventEditBubble(const Rect& anchor, const Rect& bounds, const ical::Event& event);
// The whole form. Of a series the occurrence that was clicked is shown; 0 and 0: the event itself. changed: the
// occurrences that differ in a new series.
void ShowEventEditWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end,
                         const std::vector<ical::Event>& changed = {});
void ShowEventEditWindowEx(int64_t event, int64_t occurrence_start, int64_t occurrence_end);  // a stored one

// The bubble. When the user turns away, an event that has a title is kept.
class CalendarBubble final : public ArrowWindow {
 public:
  CalendarBubble(const ical::Event& event, Direction side, Position position);

  std::string GetWindowClassName() const override { return "CalendarBubble"; }
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;

 private:
  void InitContent() override;
  void OnClick(const std::string& name);
  void Save();
  void OnDropDown(bool open);

  const ical::Event event_;
  CalendarSimple* form_ = nullptr;
  bool drop_down_open_ = false;  // it has the focus, and the bubble stays
  bool done_ = false;
  platform::Timer after_drop_down_;
};

// The dialog. It stays until the event is stored, and goes when the event or its calendar does.
class CalendarEditWindow final : public DialogWindow {
 public:
  static constexpr char kName[] = "CalendarEditWindow";
  CalendarEditWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end,
                     const std::vector<ical::Event>& changed);

  void InitWindow() override;
  Control* CreateControl(const std::string& element) override;
  bool OnKey(const platform::KeyEvent& event) override;

 private:
  void OnClick(const std::string& name) override;
  void Save();
  void SaveAs(int answer);
  void DidSave(bool saved);

  const ical::Event event_;
  const int64_t occurrence_start_, occurrence_end_;
  const std::vector<ical::Event> changed_;
  CalendarDetail* form_ = nullptr;
  bool saving_ = false;
  notify::CalendarNotificationDelegate calendars_;
};

}  // namespace ui
