#pragma once

#include "entity/ical.h"
#include "ui/framework/label.h"

namespace ui {

class CalendarField;
class RichEdit;
class TimeBox;

// The short form of a new event: title, calendar and time.
class CalendarSimple final : public VBox {
 public:
  void SetEvent(const ical::Event& event);
  ical::Event GetEvent(bool default_title) const;  // with the usual length and reminder, unless it was given others
  bool HasTitle() const;

 private:
  void DoInit() override;

  CalendarField* calendar_ = nullptr;
  RichEdit* title_ = nullptr;
  Label* date_ = nullptr;
  TimeBox* time_ = nullptr;
  ical::Event event_;
};

}  // namespace ui
