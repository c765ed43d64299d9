#include "ui/mail_write_window/meeting_panel.h"

#include <algorithm>
#include <cstdio>

#include "entity/event_text.h"
#include "entity/ical_zone.h"
#include "platform/base/ids.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace ui {
namespace {

using Time = platform::CalendarTime;

constexpr int64_t kMinute = 60, kHour = 60 * kMinute, kDay = 24 * kHour;
constexpr int kFromStart = 0, kFromEnd = 1, kAbsolute = 2;
constexpr int kRequest = 1;
constexpr int kAllDaySlot = 50;  // beyond all others
constexpr char kNever[] = "1", kOwn[] = "8", kKept[] = "EXTEND";
enum Repeat { kNotAtAll = 1, kDaily, kWorkdays, kWeekly, kMonthly, kYearly };

struct Reminder {
  const char *key, *text_id;
  int64_t seconds;  // of a timed meeting from its start, of whole days from the first midnight
};
constexpr Reminder kTimed[] = {
    {"2", "STRID_METTING_NOTIFY_ONTIME", 0},        {"3", "STRID_CAL_NOTIFY_10MIN", -10 * kMinute},
    {"4", "STRID_CAL_NOTIFY_30MIN", -30 * kMinute}, {"5", "STRID_CAL_NOTIFY_1HOUR", -kHour},
    {"6", "STRID_CAL_NOTIFY_1DAY", -kDay},          {"7", "STRID_CAL_NOTIFY_1WEEK", -7 * kDay}};
constexpr Reminder kWholeDays[] = {{"-1", "STRID_CAL_THE_SAME_DAY", 8 * kHour},
                                   {"-2", "STRID_CAL_ONE_DAY_BEFORE", 8 * kHour - kDay},
                                   {"-3", "STRID_CAL_TWO_DAYS_BEFORE", 8 * kHour - 2 * kDay},
                                   {"-4", "STRID_CAL_ONE_WEEK_BEFORE", 8 * kHour - 7 * kDay}};

int64_t ToSeconds(const Time& time) {
  return platform::FromLocal(time) / 1000;
}

Time ToTime(int64_t seconds) {
  return platform::ToLocal(seconds * 1000);
}

int64_t GetMidnight(const Time& day, int days_later = 0) {
  return ToSeconds({.year = day.year, .month = day.month, .day = day.day + days_later});
}

bool IsSameDay(const Time& a, const Time& b) {
  return GetMidnight(a) == GetMidnight(b);
}

int GetSlot(const Time& time) {
  return time.minute == 0    ? time.hour * 2
         : time.minute <= 30 ? time.hour * 2 + 1
         : time.hour == 23   ? kAllDaySlot
                             : time.hour * 2 + 2;
}

std::string GetWeekday(const Time& time) {
  constexpr const char* kNames[] = {"日", "一", "二", "三", "四", "五", "六"};
  return kNames[time.weekday % 7];
}

// The day of an UNTIL value: a date, or a moment in UTC.
std::optional<Time> ReadUntil(const std::string& rule) {
  const size_t at = rule.find("UNTIL=");
  Time time;
  if (at == rule.npos || sscanf(rule.c_str() + at, "UNTIL=%4d%2d%2d", &time.year, &time.month, &time.day) != 3) {
    return std::nullopt;
  }
  char utc = 0;
  const int read = sscanf(rule.c_str() + at + 14, "T%2d%2d%2d%c", &time.hour, &time.minute, &time.second, &utc);
  return read == 4 && utc == 'Z' ? platform::ToLocal(platform::FromUtc(time)) : time;
}

int GetRepeat(const std::string& rule) {  // 0: of another kind
  const auto has = [&](const char* part) { return rule.contains(part); };
  if (rule.empty()) return kNotAtAll;
  if (has("INTERVAL=") || has("COUNT=") || has("BYSETPOS=")) return 0;
  if (has("FREQ=DAILY")) return kDaily;
  if (has("FREQ=WEEKLY")) {
    const size_t days = rule.find("BYDAY=");
    if (has("BYDAY=MO,TU,WE,TH,FR")) return kWorkdays;
    return days == rule.npos || rule.substr(days, rule.find(';', days) - days).find(',') == rule.npos ? kWeekly : 0;
  }
  if (has("FREQ=MONTHLY")) return has("BYMONTHDAY=") ? kMonthly : 0;
  return has("FREQ=YEARLY") && !has("BYDAY=") ? kYearly : 0;
}

}  // namespace

void MeetingPanel::DoInit() {
  if (!BuildBoxFromXml(this, "mail_write_window/meeting_panel_box.xml", CreateFormField)) return;
  const auto find = [this]<class T>(const char* name, T** control) {
    *control = static_cast<T*>(FindSubControl(name));
  };
  find("start_date", &start_date_);
  find("end_date", &end_date_);
  find("end_up_with_date", &last_date_);
  find("remind_date", &remind_date_);
  find("start_time", &start_time_);
  find("end_time", &end_time_);
  find("remind_time", &remind_time_);
  find("combox_recycle", &recurrence_);
  find("combox_remind", &reminder_);
  find("rchedt_location", &location_);

  for (DateBox* const box : {start_date_, end_date_, last_date_, remind_date_}) {
    box->SetDateFormatter([](const Time& date) {
      return FormatString(GetStringById("STRID_CAL_DATE_FORMAT"), date.year, date.month, date.day);
    });
  }
  const auto tell = [this] {
    if (loading_ == 0) changed_();
  };
  for (const bool is_start : {true, false}) {
    (is_start ? start_date_ : end_date_)->SetDateChangedCallback([=, this](const std::string&, const Time& date) {
      OnDateChanged(is_start, date);
      tell();
    });
    TimeBox* const time = is_start ? start_time_ : end_time_;
    time->SetAllDayOption(true);
    time->SetTimeChangedCallback([=, this](const std::string&, bool all_day, int hour, int minute) {
      OnTimeChanged(is_start, all_day, hour, minute);
      tell();
    });
  }
  last_date_->SetDateChangedCallback([=, this](const std::string&, const Time&) {
    recurrence_chosen_ = true;
    tell();
  });
  remind_date_->SetDateChangedCallback([=, this](const std::string&, const Time&) {
    reminder_chosen_ = true;
    tell();
  });
  remind_time_->SetTimeChangedCallback([=, this](const std::string&, bool, int, int) {
    reminder_chosen_ = true;
    tell();
  });
  recurrence_->SetSelectCallback([=, this](const std::string& key, const std::string&) {
    OnRecurrenceChanged(key);
    tell();
  });
  reminder_->SetSelectCallback([=, this](const std::string& key, const std::string&) {
    OnReminderChanged(key);
    tell();
  });
  for (const char* name : {"op_never_expire", "op_end_up_with"}) {
    const bool ends = std::string_view(name) == "op_end_up_with";
    FindSubControl(name)->AttachSelect([=, this](const EventArgs&) {
      last_date_->SetEnabled(ends);
      recurrence_chosen_ = true;
      tell();
      return true;
    });
  }
  location_->AttachTextChange([=](const EventArgs&) {
    tell();
    return true;
  });
  AttachResize([this](const EventArgs&) {
    FitToWidth();
    return true;
  });
  LoadInvitation("");
}

// From the invitation to the form.

void MeetingPanel::LoadInvitation(std::string_view text, bool update, bool as_new) {
  ++loading_;
  ical::Calendar calendar;
  if (!text.empty()) calendar.Parse(text);
  event_ = calendar.events.empty() ? ical::Event() : *calendar.events.front();
  if (as_new) event_.Uid.clear();
  update_ = update;
  if (calendar.events.empty()) {
    Time now = ToTime(platform::NowSeconds());
    now.minute = now.second = now.millisecond = 0;
    event_.DTStart = ToSeconds(now) + kHour;
    event_.DTEnd = event_.DTStart + kHour;
  }
  LoadTimes(event_);
  LoadRecurrence(event_.RRule);
  LoadReminder(event_);
  location_->SetText(event_.Location);
  recurrence_chosen_ = reminder_chosen_ = calendar.events.empty();
  --loading_;
}

void MeetingPanel::LoadTimes(const ical::Event& event) {
  all_day_ = event.AllDay;
  start_ = ToTime(event.DTStart);
  end_ = ToTime(event.GetEndTime());
  if (all_day_) end_ = ToTime(std::max(GetMidnight(end_, -1), event.DTStart));
  length_ = all_day_ ? 60 : std::clamp<int64_t>((event.GetEndTime() - event.DTStart) / kMinute, 0, 24 * 60);
  ShowTimes();
}

void MeetingPanel::LoadRecurrence(const std::string& rule) {
  FillRecurrences();
  const int repeat = GetRepeat(rule);
  const std::optional<Time> last = ReadUntil(rule);
  FindSubControl("box_recycle_deadline")->SetVisible(repeat > kNotAtAll);
  if (repeat != 0) {
    recurrence_->SelectItemByKey(std::to_string(repeat));
  } else {
    recurrence_->SetShownItem(kKept, shared::DescribeRecurrenceRule(rule, true));
  }
  static_cast<Option*>(FindSubControl(last ? "op_end_up_with" : "op_never_expire"))->Selected(true);
  last_date_->SetEnabled(last.has_value());
  last_date_->SetMinDate(start_);
  last_date_->SetDate(last.value_or(end_));
}

void MeetingPanel::LoadReminder(const ical::Event& event) {
  std::string key = event.alarms.empty() ? kNever : kOwn;
  int64_t moment = 0;
  if (!event.alarms.empty()) {
    const ical::Alarm& alarm = event.alarms.front();
    moment = alarm.Timestamp + (alarm.TriggerType == kAbsolute  ? 0
                                : alarm.TriggerType == kFromEnd ? event.GetEndTime()
                                                                : event.DTStart);
    const int64_t from_start = moment - event.DTStart;
    if (all_day_) {
      for (const Reminder& choice : kWholeDays) key = choice.seconds == from_start ? choice.key : key;
    } else if (alarm.TriggerType == kFromStart) {
      for (const Reminder& choice : kTimed) key = choice.seconds == from_start ? choice.key : key;
    }
  }
  FillReminders();
  reminder_->SelectItemByKey(key);
  if (key == kOwn) ShowReminderMoment(moment);
}

// While somebody edits.

void MeetingPanel::OnTimeChanged(bool is_start, bool all_day, int hour, int minute) {
  const bool other_kind = std::exchange(all_day_, all_day) != all_day;
  if (all_day) {
    start_.hour = start_.minute = end_.hour = end_.minute = 0;
  } else {
    Time& changed = is_start ? start_ : end_;
    changed.hour = hour;
    changed.minute = minute;
    if (other_kind) {
      Time& other = is_start ? end_ : start_;
      other.hour = hour;
      other.minute = minute;
    }
    if (ToSeconds(start_) >= ToSeconds(end_)) EndAsUsual();
    if (!is_start) length_ = std::abs((end_.hour - start_.hour) * 60 + end_.minute - start_.minute);
  }
  ShowTimes();
  if (other_kind) FillReminders();
}

void MeetingPanel::OnDateChanged(bool is_start, const Time& date) {
  Time& changed = is_start ? start_ : end_;
  changed = ToTime(ToSeconds(
      {.year = date.year, .month = date.month, .day = date.day, .hour = changed.hour, .minute = changed.minute}));
  if (GetMidnight(start_) > GetMidnight(end_) || (!all_day_ && ToSeconds(start_) >= ToSeconds(end_))) {
    all_day_ ? void(end_ = start_) : EndAsUsual();
  }
  ShowTimes();
  if (!is_start) return;
  FillRecurrences();
  Time last;
  last_date_->GetDate(&last);
  if (GetMidnight(last) < GetMidnight(start_)) last_date_->SetDate(end_);
  last_date_->SetMinDate(start_);
}

// On the same day still.
void MeetingPanel::EndAsUsual() {
  end_ = ToTime(ToSeconds(start_) + std::max<int64_t>(length_, 1) * kMinute);
  if (IsSameDay(start_, end_)) return;
  end_ = start_;
  end_.hour = 23;
  end_.minute = 59;
}

void MeetingPanel::ShowTimes() {
  start_date_->SetDate(start_);
  end_date_->SetDate(end_);
  end_date_->SetMinDate(start_);
  start_time_->SetTime(all_day_, start_.hour, start_.minute);
  end_time_->SetTime(all_day_, end_.hour, end_.minute);
  end_time_->SetFirstSlot(all_day_ ? kAllDaySlot : IsSameDay(start_, end_) ? GetSlot(start_) : 0);
}

// Their texts name the first day.
void MeetingPanel::FillRecurrences() {
  const std::pair<int, std::string> choices[] = {
      {kNotAtAll, GetStringById("STRID_CAL_RRULE_NOT")},
      {kDaily, GetStringById("STRID_CAL_RRULE_EVERYDAY")},
      {kWorkdays, GetStringById("STRID_CAL_RRULE_WEEKDAY")},
      {kWeekly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYWEEK"), GetWeekday(start_))},
      {kMonthly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYMONTH"), start_.day)},
      {kYearly, FormatString(GetStringById("STRID_CAL_RRULE_EVERYYEAR"), start_.month, start_.day)},
  };
  std::string shown, text;
  recurrence_->GetSelectedItem(&shown, &text);
  recurrence_->RemoveAll();
  for (const auto& [repeat, name] : choices) {
    const std::string key = std::to_string(repeat);
    recurrence_->AddItem(key, name);
    if (key == shown) recurrence_->SetShownItem(key, name);
  }
}

// A choice stays as long as there is one like it.
void MeetingPanel::FillReminders() {
  std::string shown, text;
  reminder_->GetSelectedItem(&shown, &text);
  reminder_->RemoveAll();
  reminder_->AddItem(kNever, GetStringById("STRID_CAL_NOTIFY_NOT"));
  bool still_there = shown == kNever || shown == kOwn || shown.empty();
  const auto add = [&](const Reminder& choice) {
    reminder_->AddItem(choice.key, GetStringById(choice.text_id));
    still_there |= shown == choice.key;
  };
  all_day_ ? void(std::ranges::for_each(kWholeDays, add)) : void(std::ranges::for_each(kTimed, add));
  reminder_->AddItem(kOwn, GetStringById("STRID_CAL_NOTIFY_OWN_DESIGN"));
  if (!still_there) reminder_->SelectItemByKey(all_day_ ? kWholeDays[0].key : kTimed[1].key);
}

void MeetingPanel::OnRecurrenceChanged(const std::string& key) {
  recurrence_chosen_ = true;
  FindSubControl("box_recycle_deadline")->SetVisible(key != kNever);
}

void MeetingPanel::OnReminderChanged(const std::string& key) {
  reminder_chosen_ = true;
  const bool own = key == kOwn;
  remind_date_->SetVisible(own);
  remind_time_->SetVisible(own);
  if (own) ShowReminderMoment(all_day_ ? GetMidnight(start_) + 8 * kHour : ToSeconds(start_) - kHour);
}

void MeetingPanel::ShowReminderMoment(int64_t seconds) {
  const Time time = ToTime(seconds);
  remind_date_->SetDate(time);
  remind_time_->SetTime(false, time.hour, time.minute);
}

void MeetingPanel::FitToWidth() {
  constexpr int kLeastWide = 620;
  const auto wanted = GetPos().width() > GetWindow()->ScaleInt(kLeastWide) ? kWide : kNarrow;
  if (GetPos().empty() || wanted == arrangement_) return;
  arrangement_ = wanted;
  const bool wide = wanted == kWide;
  for (const char* name : {"box_meeting_date", "box_meeting_recycle"}) {
    auto* const row = static_cast<Box*>(FindSubControl(name));
    wide ? row->ReSetLayout(std::make_unique<HLayout>()) : row->ReSetLayout(std::make_unique<VLayout>());
  }
  FindSubControl("box_end_date")->SetMargin(0, wide ? 0 : 8, 0, 0);
  FindSubControl("box_recycle_deadline")->SetMargin(wide ? 12 : 0, wide ? 0 : 8, 0, 0);
}

void MeetingPanel::ShowEditPage(bool edit) {
  if (edit == FindSubControl("box_meeting_edit_page")->IsVisible()) return;
  FindSubControl("box_meeting_edit_page")->SetVisible(edit);
  FindSubControl("box_meeting_simple_page")->SetVisible(!edit);
  if (edit) return;
  UpdateEvent();
  const std::string place = event_.Location.empty() ? "" : "，地点：" + event_.Location;
  static_cast<Label*>(FindSubControl("lab_meeting_simple"))->SetText(shared::FormatEventTime(event_) + place);
}

// From the form to the invitation.

void MeetingPanel::UpdateEvent() {
  event_.AllDay = all_day_;
  event_.DTStart = all_day_ ? GetMidnight(start_) : ToSeconds(start_) / kMinute * kMinute;
  event_.DTEnd = all_day_ ? GetMidnight(end_, 1) : ToSeconds(end_) / kMinute * kMinute;
  event_.Duration.clear();
  event_.TransparentType = 0;
  event_.Location = Trim(location_->GetText());
  event_.TimeStamp = platform::NowSeconds();
  std::string key, text;
  recurrence_->GetSelectedItem(&key, &text);
  if (recurrence_chosen_ && key != kKept) {
    event_.ClearRecurrence();
    event_.RRule = MakeRule();
  }
  if (reminder_chosen_) event_.alarms = MakeAlarms();
  event_.HasAlarm = !event_.alarms.empty();
}

std::string MeetingPanel::MakeRule() const {
  constexpr const char* kDays[] = {"SU", "MO", "TU", "WE", "TH", "FR", "SA"};
  std::string key, text, rule;
  recurrence_->GetSelectedItem(&key, &text);
  switch (atoi(key.c_str())) {
    case kDaily:
      rule = "FREQ=DAILY";
      break;
    case kWorkdays:
      rule = "FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR";
      break;
    case kWeekly:
      rule = std::string("FREQ=WEEKLY;BYDAY=") + kDays[start_.weekday % 7];
      break;
    case kMonthly:
      rule = FormatString("FREQ=MONTHLY;BYMONTHDAY=%d", start_.day);
      break;
    case kYearly:
      rule = FormatString("FREQ=YEARLY;BYMONTHDAY=%d;BYMONTH=%d", start_.day, start_.month);
      break;
    default:
      return "";
  }
  if (!static_cast<const Option*>(FindSubControl("op_end_up_with"))->IsSelected()) return rule;
  // Of the same kind as the start, and the last day counts.
  Time last;
  last_date_->GetDate(&last);
  if (all_day_) return rule + FormatString(";UNTIL=%04d%02d%02d", last.year, last.month, last.day);
  const Time utc = platform::ToUtc((GetMidnight(last, 1) - 1) * 1000);
  return rule + FormatString(";UNTIL=%04d%02d%02dT%02d%02d%02dZ", utc.year, utc.month, utc.day, utc.hour, utc.minute,
                             utc.second);
}

std::vector<ical::Alarm> MeetingPanel::MakeAlarms() const {
  std::string key, text;
  reminder_->GetSelectedItem(&key, &text);
  for (const Reminder& choice : kTimed) {
    if (key == choice.key) return {{.Timestamp = choice.seconds, .TriggerType = kFromStart}};
  }
  for (const Reminder& choice : kWholeDays) {
    if (key == choice.key) return {{.Timestamp = choice.seconds, .TriggerType = kFromStart}};
  }
  if (key != kOwn) return {};
  Time moment;
  bool all_day = false;
  remind_date_->GetDate(&moment);
  remind_time_->GetTime(&all_day, &moment.hour, &moment.minute);
  moment.second = moment.millisecond = 0;
  return {{.Timestamp = ToSeconds(moment), .TriggerType = kAbsolute}};
}

std::string MeetingPanel::BuildInvitation(const std::string& organizer, const std::string& summary,
                                          std::vector<ical::Attendee> attendees, bool send) {
  UpdateEvent();
  const int64_t now = platform::NowSeconds();
  event_.TimeZone = ical::GetLocalZone();
  event_.Organizer = "ORGANIZER:mailto:" + organizer;
  event_.Summary = summary;
  event_.attendees = std::move(attendees);
  event_.HasAttendee = !event_.attendees.empty();
  if (event_.Uid.empty()) event_.Uid = platform::NewGuid();
  if (event_.created == 0) event_.created = now;
  event_.last_modified = now;
  const auto sent = std::make_shared<ical::Event>(event_);
  if (send && update_) ++sent->sequence;
  ical::Calendar calendar;
  calendar.method = kRequest;
  calendar.events = {sent};
  return calendar.ToICalString();
}

}  // namespace ui
