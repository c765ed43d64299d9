/*
 * Lets the user choose one reminder and turns the choice back into an alarm. SetReminder stores
 * the given alarm and shows it; from then on selection_ says what is chosen and touched_ whether
 * the controls or the stored alarm count. GetReminder returns the stored alarm until touched_ is
 * set. SetEventDate adapts the choice when the event moves or changes between hours and whole
 * days.
 */
#include "ui/calendar/reminder_element.h"

#include <cstdlib>

#include "platform/base/time.h"
#include "ui/fields/calendar_settings.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/event_draft.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/window_builder.h"

namespace ui {

using namespace CalendarUtil;

namespace {

// Seconds from the start of the event.
constexpr std::pair<ReminderPreset, int64_t> kOffsets[] = {{kOnTime, 0},    {k10Minutes, -600}, {k30Minutes, -1800},
                                                           {k1Hour, -3600}, {k1Day, -86'400},   {k1Week, -604'800}};

// The entries appear in this order. k1Hour has an offset above but no entry, so the list does not
// offer it.
constexpr std::pair<ReminderPreset, const char*> kEntries[] = {
    {kNoReminder, "STRID_CAL_NOTIFY_NOT"},      {kOnTime, "STRID_CAL_NOTIFY_ONTIME"},
    {k10Minutes, "STRID_CAL_NOTIFY_10MIN"},     {k30Minutes, "STRID_CAL_NOTIFY_30MIN"},
    {k1Day, "STRID_CAL_NOTIFY_1DAY"},           {k1Week, "STRID_CAL_NOTIFY_1WEEK"},
    {kOwnDesign, "STRID_CAL_NOTIFY_OWN_DESIGN"}};

std::string ToKey(ReminderPreset preset) {
  return std::to_string(preset);
}

}  // namespace

void ReminderElement::DoInit() {
  BuildBoxFromXmlCached(this, "calendar/reminder_element.xml", CreateFormField);
  presets_ = static_cast<ComboBox*>(FindSubControl("notify"));
  own_box_ = static_cast<Box*>(FindSubControl("notify_own"));
  date_ = static_cast<DateBox*>(FindSubControl("notify_date"));
  time_ = static_cast<TimeBox*>(FindSubControl("notify_time"));
  for (const auto& [preset, id] : kEntries) presets_->AddItem(ToKey(preset), GetStringById(id));
  presets_->SetShownItem(ToKey(kNoReminder), GetStringById("STRID_CAL_NOTIFY_NOT"));
  presets_->SetSelectCallback([this](const std::string& key, const std::string&) {
    // The key is the number of the preset, as ToKey wrote it. A repeated choice is ignored, except
    // that of one's own time while its fields are hidden: that one has to open them.
    const auto preset = static_cast<ReminderPreset>(std::atoi(key.c_str()));
    // None, chosen once more, is what the user wants.
    if (preset == selection_ && preset != kNoReminder && (preset != kOwnDesign || own_box_->IsVisible())) return;
    OnSelect(preset);
    TellChange();
  });
  date_->SetDateChangedCallback([this](const std::string&, const Time&) { TellChange(); });
  time_->SetTimeChangedCallback([this](const std::string&, bool, int, int) { TellChange(); });
}

void ReminderElement::TellChange() {
  touched_ = true;
  // Calls a copy, so that the function stays alive even if the callback sets another one.
  if (const std::function<void()> changed = changed_) changed();
}

void ReminderElement::SetReminder(const ical::Alarm* reminder, const Time& start, bool all_day) {
  start_ = start;
  all_day_ = all_day;
  touched_ = false;
  selection_ = kNoReminder;
  reminder_ = reminder ? *reminder : ical::Alarm();
  std::string text = GetStringById("STRID_CAL_NOTIFY_NOT");
  // This also sets selection_, so it has to come before the key is made from it.
  if (reminder) text = ReminderToText(*reminder, &selection_);
  const bool own_time = reminder && reminder->TriggerType == ical::kAtTime;
  if (own_time) text = GetStringById("STRID_CAL_NOTIFY_OWN_DESIGN");
  presets_->SetShownItem(ToKey(selection_), text);
  own_box_->SetVisible(own_time);
  if (own_time) ShowOwnTime(reminder->Timestamp);
}

void ReminderElement::ShowOwnTime(int64_t seconds) {
  const Time time = ToLocalExploded(seconds);
  date_->SetDate(time);
  time_->SetTime(false, time.hour, time.minute);
}

int64_t ReminderElement::GetOwnTime() const {
  Time day;
  bool all_day = false;
  date_->GetDate(&day);
  time_->GetTime(&all_day, &day.hour, &day.minute);
  return LocalTime(day.year, day.month, day.day, day.hour, day.minute, 0);
}

// Of a whole day as usual, or within the next hour; else when the event begins, or what was chosen before.
int64_t ReminderElement::ProposeTime() const {
  constexpr int64_t kHour = 3600;
  if (all_day_) {
    const std::vector<ical::Alarm> usual = GetUsualReminder(start_, true);
    // Without a usual reminder the next full hour is proposed: at 10:20 that is 11:00, and at
    // 11:00 sharp 12:00.
    return usual.empty() ? (platform::NowSeconds() / kHour + 1) * kHour : usual.front().Timestamp;
  }
  ical::Alarm before;
  GetReminder(&before);
  // An alarm at a fixed time holds that time, any other an offset in seconds: a start at 14:00
  // with -1800 gives 13:30. FromLocal counts in milliseconds.
  return before.TriggerType == ical::kAtTime ? before.Timestamp : platform::FromLocal(start_) / 1000 + before.Timestamp;
}

void ReminderElement::OnSelect(ReminderPreset preset) {
  // The proposal reads the old choice through GetReminder, so it must come before selection_
  // changes.
  if (preset == kOwnDesign) ShowOwnTime(ProposeTime());
  selection_ = preset;
  own_box_->SetVisible(preset == kOwnDesign);
}

bool ReminderElement::GetReminder(ical::Alarm* reminder) const {
  if (selection_ == kNoReminder) return false;
  *reminder = reminder_;
  // An alarm with an offset that is in no preset would be lost if it were built anew from the
  // selection.
  if (!touched_) return true;
  reminder->TriggerType = selection_ == kOwnDesign ? ical::kAtTime : ical::kFromStart;
  for (const auto& [preset, offset] : kOffsets) {
    if (preset == selection_) reminder->Timestamp = offset;
  }
  if (selection_ == kOwnDesign) {
    reminder->Timestamp = GetOwnTime();
  }
  return true;
}

// A reminder that counts from the start moves along by itself.
void ReminderElement::SetEventDate(const Time& start, bool all_day) {
  // Date and kind are taken over before any return, so that a reminder chosen later is proposed
  // for the right day.
  const bool switched = all_day != std::exchange(all_day_, all_day);
  const Time old_start = std::exchange(start_, start);
  const bool has_own_time = own_box_->IsVisible();
  if (selection_ == kNoReminder) return;
  if (!switched) {
    if (!has_own_time || CompareDateTime(start, old_start) == 0) return;
    ShowOwnTime(MoveAlong(GetOwnTime(), old_start, start));
    touched_ = true;
  } else if (all_day) {
    // An offset from the start hour means little for a whole day, so the reminder becomes a fixed
    // time. all_day_ is set already, and the proposal is that for whole days.
    presets_->SetShownItem(ToKey(kOwnDesign), GetStringById("STRID_CAL_NOTIFY_OWN_DESIGN"));
    OnSelect(kOwnDesign);
    touched_ = true;
  } else if (has_own_time) {
    reminder_.TriggerType = ical::kFromStart;
    // Back to hours, the fixed time gives way to the usual lead, which is set in minutes: 15
    // becomes -900 seconds.
    reminder_.Timestamp = -GetCalendarSettings().EventStartTime * 60;
    const std::string text = ReminderToText(reminder_, &selection_);
    presets_->SetShownItem(ToKey(selection_), text);
    own_box_->SetVisible(false);
    // The lead need not be one of the presets; untouched, reminder_ is returned just as it was set
    // here.
    touched_ = false;
  }
}

}  // namespace ui
