/*
 * Edits the meeting of a mail as a form and turns it into an iCalendar invitation. LoadInvitation
 * parses a text into event_, loads draft_ from it and fills the controls; from then on the
 * callbacks attached in DoInit pass each edit of time or recurrence to draft_ and show what
 * follows from it. BuildInvitation goes the other way, from the draft and the controls through
 * event_ to text. loading_ keeps the filling from passing for an edit, and reminder_chosen_
 * decides whether the form or the loaded event supplies the alarms.
 */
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
// kNever and kOwn are items of the reminder list. OnRecurrenceChanged also takes kNever for the
// key of a meeting without repetition.
constexpr char kNever[] = "1", kOwn[] = "8", kKept[] = "EXTEND";

struct Reminder {
  const char *key, *text_id;
  int64_t seconds;  // of a timed meeting from its start, of whole days from the first midnight
};
// Negative seconds lie before the start, so ten minutes are -600. MakeAlarms searches both tables
// by key alone, so no key may occur in both.
constexpr Reminder kTimed[] = {
    {"2", "STRID_METTING_NOTIFY_ONTIME", 0},        {"3", "STRID_CAL_NOTIFY_10MIN", -10 * kMinute},
    {"4", "STRID_CAL_NOTIFY_30MIN", -30 * kMinute}, {"5", "STRID_CAL_NOTIFY_1HOUR", -kHour},
    {"6", "STRID_CAL_NOTIFY_1DAY", -kDay},          {"7", "STRID_CAL_NOTIFY_1WEEK", -7 * kDay}};
// All of these fall on eight in the morning: 28800 seconds after midnight on the day itself, and
// 28800 - 86400 = -57600 for the day before.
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

}  // namespace

void MeetingPanel::DoInit() {
  if (!BuildBoxFromXml(this, "mail_write_window/meeting_panel_box.xml", CreateFormField)) return;
  // The cast is not checked at run time: a name has to belong to a control of the member's type in
  // the XML.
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
  FindSubControl("box_meeting_simple_page")->AttachEvent(kEventButtonDown, [this](const EventArgs&) {
    ShowEditPage(true);
    return true;
  });

  for (DateBox* const box : {start_date_, end_date_, last_date_, remind_date_}) {
    box->SetDateFormatter([](const Time& date) {
      return FormatString(GetStringById("STRID_CAL_DATE_FORMAT"), date.year, date.month, date.day);
    });
  }
  // Changes made while loading_ is raised are not the user's, so they neither mark the form as
  // touched nor reach changed_.
  const auto tell = [this] {
    if (loading_ != 0) return;
    touched_ = true;
    changed_();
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
    draft_.ChooseLastDay(GetLastDay());
    tell();
  });
  remind_date_->SetDateChangedCallback([=, this](const std::string&, const Time&) {
    // From here on the form's reminder replaces the alarms of a loaded invitation.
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
      // LoadRecurrence selects the option before it sets the date. Without this test the draft
      // would be given the date that the box held before.
      if (loading_ == 0) draft_.ChooseLastDay(GetLastDay());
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
  // Raised until everything is filled in, since setting a control may run the callbacks from
  // DoInit.
  ++loading_;
  ical::Calendar calendar;
  if (!text.empty()) calendar.Parse(text);
  // Only the first event of the calendar is edited. An empty text, or one without an event, leads
  // to a new meeting.
  event_ = calendar.events.empty() ? ical::Event() : *calendar.events.front();
  // Without an id BuildInvitation makes a new one, and the copy becomes a meeting of its own.
  if (as_new) event_.Uid.clear();
  update_ = update;
  touched_ = false;
  if (calendar.events.empty()) {
    // A new meeting takes the next full hour and lasts one hour: at 14:25 it is set from 15:00 to
    // 16:00.
    Time now = ToTime(platform::NowSeconds());
    now.minute = now.second = now.millisecond = 0;
    event_.DTStart = ToSeconds(now) + kHour;
    event_.DTEnd = event_.DTStart + kHour;
  }
  // The draft goes first, because the functions below read the times and the rule from it.
  draft_.Load(event_);
  ShowTimes();
  LoadRecurrence();
  LoadReminder(event_);
  location_->SetText(event_.Location);
  // Read back from the control, so that a text which the control itself has altered does not pass
  // for an edit in UpdateEvent.
  shown_place_ = location_->GetText();
  // A new meeting takes its alarms from the form. A loaded one keeps its own, even those the form
  // does not show, until the reminder is changed.
  reminder_chosen_ = calendar.events.empty();
  --loading_;
}

void MeetingPanel::LoadRecurrence() {
  FillRecurrences();
  const std::optional<Time>& last = draft_.last_day();
  FindSubControl("box_recycle_deadline")->SetVisible(draft_.repeat() > CalendarUtil::kNoRepeat);
  // A rule of the meeting's own is shown by its text, under a key that is no number like those
  // from FillRecurrences.
  if (draft_.repeat() == CalendarUtil::kOwnRule) recurrence_->SetShownItem(kKept, draft_.repeat_text());
  static_cast<Option*>(FindSubControl(last ? "op_end_up_with" : "op_never_expire"))->Selected(true);
  last_date_->SetEnabled(last.has_value());
  last_date_->SetMinDate(draft_.begin());
  // For an endless series the disabled box shows the day on which the meeting ends.
  last_date_->SetDate(last.value_or(draft_.end()));
}

// Looks for the choice that matches the first alarm. With a start at 10:00, an alarm of -600 from
// the start is due at 9:50, and the distance of -600 selects "3". What has no match stays kOwn and
// shows its moment. In a timed meeting an alarm set from the end or at a fixed time stays kOwn
// even if the distance fits, because the choices count from the start.
void MeetingPanel::LoadReminder(const ical::Event& event) {
  std::string key = event.alarms.empty() ? kNever : kOwn;
  int64_t moment = 0;
  if (!event.alarms.empty()) {
    const ical::Alarm& alarm = event.alarms.front();
    moment = alarm.Timestamp + (alarm.TriggerType == ical::kAtTime    ? 0
                                : alarm.TriggerType == ical::kFromEnd ? event.GetEndTime()
                                                                      : event.DTStart);
    const int64_t from_start = moment - event.DTStart;
    if (draft_.all_day()) {
      for (const Reminder& choice : kWholeDays) key = choice.seconds == from_start ? choice.key : key;
    } else if (alarm.TriggerType == ical::kFromStart) {
      for (const Reminder& choice : kTimed) key = choice.seconds == from_start ? choice.key : key;
    }
  }
  // Filling rebuilds the list and may pick a substitute, so the selection comes after it.
  FillReminders();
  reminder_->SelectItemByKey(key);
  if (key == kOwn) ShowReminderMoment(moment);
}

// While somebody edits.

void MeetingPanel::OnTimeChanged(bool is_start, bool all_day, int hour, int minute) {
  // Copied before the draft changes, as MoveReminder needs both the old start and the new one.
  const Time old_start = draft_.begin();
  const bool other_kind = all_day != draft_.all_day();
  if (!draft_.ChangeTime(is_start, all_day, hour, minute)) return;
  ShowTimes();
  // Timed meetings and whole days offer different reminders, so a change between them needs
  // another list. Otherwise only a reminder with its own moment has to move.
  other_kind ? FillReminders() : MoveReminder(old_start);
}

void MeetingPanel::OnDateChanged(bool is_start, const Time& date) {
  const Time old_start = draft_.begin();
  draft_.ChangeDate(is_start, date);
  ShowTimes();
  if (!is_start) return;
  MoveReminder(old_start);
  FillRecurrences();
  Time last;
  last_date_->GetDate(&last);
  // A last day before the new start gives way to the end of the meeting: with 10 May as the last
  // day and a one-day meeting moved to 20 May, it becomes 20 May. This comes before the new
  // minimum, so that the box does not hold a date below it.
  if (CalendarUtil::CompareDate(last, draft_.begin()) < 0) last_date_->SetDate(draft_.end());
  last_date_->SetMinDate(draft_.begin());
  // A series without a last day stays endless.
  if (draft_.last_day()) draft_.ChooseLastDay(GetLastDay());
}

void MeetingPanel::ShowTimes() {
  const Time &start = draft_.begin(), &end = draft_.end();
  start_date_->SetDate(start);
  end_date_->SetDate(end);
  end_date_->SetMinDate(start);
  start_time_->SetTime(draft_.all_day(), start.hour, start.minute);
  end_time_->SetTime(draft_.all_day(), end.hour, end.minute);
  end_time_->SetFirstSlot(draft_.GetFirstEndSlot());
}

// None: it repeats for ever.
std::optional<MeetingPanel::Time> MeetingPanel::GetLastDay() const {
  if (!static_cast<const Option*>(FindSubControl("op_end_up_with"))->IsSelected()) return std::nullopt;
  Time last;
  last_date_->GetDate(&last);
  return last;
}

// One with a time of its own.
void MeetingPanel::MoveReminder(const Time& old_start) {
  std::string key, text;
  reminder_->GetSelectedItem(&key, &text);
  // The other choices are distances from the start and move with it by themselves.
  if (key != kOwn) return;
  ShowReminderMoment(MoveAlong(GetReminderMoment(), old_start, draft_.begin()));
  reminder_chosen_ = true;
}

// Their texts name the first day.
void MeetingPanel::FillRecurrences() {
  recurrence_->RemoveAll();
  for (const auto& [repeat, name] : draft_.GetRepeatChoices()) {
    // The number of the repeat kind serves as the key, and OnRecurrenceChanged turns it back with
    // atoi.
    const std::string key = std::to_string(repeat);
    recurrence_->AddItem(key, name);
    if (repeat == draft_.repeat()) recurrence_->SetShownItem(key, name);
  }
}

// A choice stays as long as there is one like it.
void MeetingPanel::FillReminders() {
  // The selection is read before the list is emptied. If "3", ten minutes before, was chosen and
  // the meeting becomes one of whole days, no such key is found and the choice falls to "-1", the
  // same day. On the way back it falls to ten minutes before. No reminder, an own moment and an
  // empty selection are left alone.
  std::string shown, text;
  reminder_->GetSelectedItem(&shown, &text);
  reminder_->RemoveAll();
  reminder_->AddItem(kNever, GetStringById("STRID_CAL_NOTIFY_NOT"));
  bool still_there = shown == kNever || shown == kOwn || shown.empty();
  const auto add = [&](const Reminder& choice) {
    reminder_->AddItem(choice.key, GetStringById(choice.text_id));
    still_there |= shown == choice.key;
  };
  draft_.all_day() ? void(std::ranges::for_each(kWholeDays, add)) : void(std::ranges::for_each(kTimed, add));
  reminder_->AddItem(kOwn, GetStringById("STRID_CAL_NOTIFY_OWN_DESIGN"));
  if (!still_there) reminder_->SelectItemByKey(draft_.all_day() ? kWholeDays[0].key : kTimed[1].key);
}

void MeetingPanel::OnRecurrenceChanged(const std::string& key) {
  draft_.ChooseRepeat(static_cast<CalendarUtil::RepeatKind>(atoi(key.c_str())));
  FindSubControl("box_recycle_deadline")->SetVisible(key != kNever);
}

void MeetingPanel::OnReminderChanged(const std::string& key) {
  reminder_chosen_ = true;
  const bool own = key == kOwn;
  remind_date_->SetVisible(own);
  remind_time_->SetVisible(own);
  // The proposal is 08:00 on the first day for whole days and one hour before the start otherwise,
  // so 09:00 for a meeting at 10:00.
  if (own) ShowReminderMoment(draft_.GetStart() + (draft_.all_day() ? 8 : -1) * kHour);
}

void MeetingPanel::ShowReminderMoment(int64_t seconds) {
  const Time time = ToTime(seconds);
  remind_date_->SetDate(time);
  remind_time_->SetTime(false, time.hour, time.minute);
}

void MeetingPanel::FitToWidth() {
  constexpr int kLeastWide = 620;
  // Exactly the scaled 620 still counts as narrow. This runs at each resize, so it goes on only if
  // the arrangement changes, and not for a panel that has no size yet.
  const auto wanted = GetPos().width() > GetWindow()->ScaleInt(kLeastWide) ? kWide : kNarrow;
  if (GetPos().empty() || wanted == arrangement_) return;
  arrangement_ = wanted;
  const bool wide = wanted == kWide;
  for (const char* name : {"box_meeting_date", "box_meeting_recycle"}) {
    auto* const row = static_cast<Box*>(FindSubControl(name));
    // The two layouts are different unique_ptr types, so one conditional expression could not
    // yield both as an argument.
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
  // The summary is made from event_, so the form has to be written there first.
  UpdateEvent();
  const std::string place = event_.Location.empty() ? "" : "，地点：" + event_.Location;
  static_cast<Label*>(FindSubControl("lab_meeting_simple"))->SetText(shared::FormatEventTime(event_) + place);
}

// From the form to the invitation.

void MeetingPanel::UpdateEvent() {
  draft_.Write(true, &event_);
  event_.TransparentType = 0;
  // A place that nobody edited stays as it came. The exchange stores the present text as well, so
  // the next call compares with that.
  if (const std::string place = location_->GetText(); place != std::exchange(shown_place_, place)) {
    event_.Location = Trim(place);  // else it may have several lines
  }
  event_.TimeStamp = platform::NowSeconds();
  if (reminder_chosen_) event_.alarms = MakeAlarms();
  event_.HasAlarm = !event_.alarms.empty();
}

int64_t MeetingPanel::GetReminderMoment() const {
  Time moment;
  bool all_day = false;
  remind_date_->GetDate(&moment);
  remind_time_->GetTime(&all_day, &moment.hour, &moment.minute);
  // ToSeconds would carry over whatever the date box had left in these fields; cleared, the alarm
  // falls on a full minute.
  moment.second = moment.millisecond = 0;
  return ToSeconds(moment);
}

std::vector<ical::Alarm> MeetingPanel::MakeAlarms() const {
  std::string key, text;
  reminder_->GetSelectedItem(&key, &text);
  // A choice from the tables becomes a distance from the start, so the alarm follows the meeting,
  // while kOwn becomes a fixed moment. kNever matches neither and yields no alarm.
  for (const Reminder& choice : kTimed) {
    if (key == choice.key) return {{.Timestamp = choice.seconds, .TriggerType = ical::kFromStart}};
  }
  for (const Reminder& choice : kWholeDays) {
    if (key == choice.key) return {{.Timestamp = choice.seconds, .TriggerType = ical::kFromStart}};
  }
  if (key != kOwn) return {};
  return {{.Timestamp = GetReminderMoment(), .TriggerType = ical::kAtTime}};
}

std::string MeetingPanel::BuildInvitation(const std::string& organizer, const std::string& summary,
                                          std::vector<ical::Attendee> attendees, bool send) {
  UpdateEvent();
  const int64_t now = platform::NowSeconds();
  // A series goes on by the clock by which it began, wherever the user is now.
  if (!event_.IsRecurring() || event_.TimeZone.empty() || event_.TimeZone == "UTC") {
    event_.TimeZone = ical::GetLocalZone();
  }
  // The guests' calendars take a change only from the organiser they know.
  const std::string known = update_ ? event_.GetOrganizerEmail() : "";
  event_.Organizer = "ORGANIZER:mailto:" + (known.empty() ? organizer : known);
  event_.Summary = summary;
  event_.attendees = std::move(attendees);
  event_.HasAttendee = !event_.attendees.empty();
  // The id stays in event_, so a later build for the same mail names the same meeting and not a
  // second one.
  if (event_.Uid.empty()) event_.Uid = platform::NewGuid();
  if (event_.created == 0) event_.created = now;
  event_.last_modified = now;
  // The sequence number is raised in a copy. With 2 in event_, a first try sends 3 and a repeated
  // one sends 3 again, not 4.
  const auto sent = std::make_shared<ical::Event>(event_);
  if (send && update_) ++sent->sequence;
  ical::Calendar calendar;
  calendar.method = ical::kRequest;
  calendar.events = {sent};
  return calendar.ToICalString();
}

}  // namespace ui
