#pragma once

#include <cstdint>
#include <functional>

#include "ui/fields/drop_down_field.h"
#include "ui/utils/cache_util.h"

namespace ui {

// A row of the list of a CalendarField: the colour and the name of a calendar.
class ClassifyItem final : public ButtonBox {
 public:
  ClassifyItem(CalendarCacheUtil::CalendarPtr calendar, bool current);
  const CalendarCacheUtil::CalendarPtr& GetCalendar() const { return calendar_; }

 private:
  void DoInit() override;

  const CalendarCacheUtil::CalendarPtr calendar_;
  const bool current_;
};

// Chooses the calendar of an event among those that take new ones, grouped by account.
class CalendarField final : public DropDownField {
 public:
  static constexpr int64_t kAllAccounts = 0;

  void SetCalendar(int64_t calendar);  // tells nobody
  int64_t GetCalendar() const { return calendar_; }
  void SetAccount(int64_t account) { account_ = account; }  // only its calendars are offered
  void SetChangedCallback(std::function<void()> callback) { changed_ = std::move(callback); }

 private:
  void DoInit() override;
  DropDownWindow* ShowDropDown() override;
  void Choose(const ClassifyItem& item);

  int64_t calendar_ = 0, account_ = kAllAccounts;
  Control* icon_ = nullptr;
  Label* name_ = nullptr;
  std::function<void()> changed_;
};

}  // namespace ui
