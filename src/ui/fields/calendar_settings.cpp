/*
 * Keeps one set of calendar settings in memory and moves it to and from a JSON text. Loading and
 * saving go through the same list of keys. Saving first updates the text in the app's
 * configuration, then returns a task that writes it to storage.
 */
#include "ui/fields/calendar_settings.h"

#include <string>

#include "model/settings/config_service_manager.h"
#include "platform/base/log.h"
#include "shared/json.h"
#include "storage/app/app_config_provider.h"

namespace ui {
namespace {

// Passes each key with a pointer to its field, so the visitor gets the field's own type. A new
// setting needs a line here, or it is neither loaded nor saved.
template <class Visit>
void ForEachSetting(const Visit& visit) {
  CalendarSettings& settings = GetCalendarSettings();
  visit("Is24HoursFormat", &settings.Is24HoursFormat);
  visit("FirstDayIsMonday", &settings.FirstDayIsMonday);
  visit("EventStartTime", &settings.EventStartTime);
  visit("CalendarDuration", &settings.CalendarDuration);
  visit("ShowTodayCalendar", &settings.ShowTodayCalendar);
  visit("EnableChineseFestival", &settings.EnableChineseFestival);
}

}  // namespace

CalendarSettings& GetCalendarSettings() {
  static CalendarSettings settings;
  return settings;
}

void LoadCalendarSettings() {
  const std::string text = config::GetAppString("CalendarSetting");
  // Nothing stored yet: the defaults of the struct stay.
  if (text.empty()) return;
  const shared::Json stored = shared::JsonRead(text);
  ForEachSetting([&stored](const char* key, auto* value) { stored.Get(key, value); });
}

platform::Task SaveCalendarSettings() {
  shared::Json record;
  ForEachSetting([&record](const char* key, const auto* value) { record.Set(key, *value); });
  const std::string text = shared::JsonWrite(record);
  config::SetAppString("CalendarSetting", text);  // for who asks for it there
  // The task has its own copy of the text, so later changes to the settings do not reach it.
  return [text] {
    storage::AppConfigProvider* const provider = storage::GetAppConfigProvider();
    if (!provider || !provider->SetCalendarSetting(text)) LOG(ERROR) << "The calendar settings were not stored.";
  };
}

}  // namespace ui
