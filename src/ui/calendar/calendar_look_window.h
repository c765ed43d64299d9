#pragma once

#include <cstdint>

#include "entity/ical.h"
#include "ui/tips/arrow_window.h"

namespace ui {

// The bubble that tells what an event is, and offers to change or delete it as far as its calendar allows. `anchor` is
// the event in the calendar, `bounds` where the bubble may lie.
void ShowEventLookWindow(int64_t event, int64_t occurrence_start, int64_t occurrence_end, const Rect& anchor,
                         const Rect& bounds);

class CalendarLookWindow final : public ArrowWindow {
 public:
  CalendarLookWindow(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end, Direction side,
                     Position position);

  std::string GetWindowClassName() const override { return "CalendarLookWindow"; }
  bool OnKey(const platform::KeyEvent& event) override;
  void OnFocus(bool focused) override;

 private:
  void InitContent() override;
  void OnClick(const std::string& name);
  void Delete();

  const ical::Event event_;
  const int64_t occurrence_start_, occurrence_end_;
};

}  // namespace ui
