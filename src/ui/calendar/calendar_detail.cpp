/*
 * Shows an event in the fields of a form and makes an event from them again. SetEvent keeps the
 * stored event in event_, loads its times and repetition into draft_ and fills the fields. The
 * callbacks that DoInit sets pass choices of date, time and repetition to draft_, and ShowTimes
 * puts its state back into the boxes. GetEvent works on a copy of event_, replaces the texts that
 * were changed, lets draft_ write the rest and collects the reminders. DoInit must have run before
 * the others, as it finds the controls they use.
 */
#include "ui/calendar/calendar_detail.h"

#include <cstdlib>

#include "ui/calendar/calendar_field.h"
#include "ui/calendar/reminder_element.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/form_fields.h"
#include "ui/fields/time_box.h"
#include "ui/framework/global_resources.h"
#include "ui/framework/rich_edit.h"
#include "ui/framework/string_util.h"
#include "ui/framework/window.h"
#include "ui/framework/window_builder.h"

namespace ui {

using namespace CalendarUtil;

namespace {

// Others write times of long ago to say that an event never rings.
bool IsOwnTime(const ical::Alarm& alarm, int64_t start) {
  // The span is 8'640'000 seconds either way. An alarm one day before the start differs by 86'400
  // and counts as the event's own, so FillReminders and GetEvent move it. One from decades ago is
  // not moved.
  constexpr int64_t kManyDays = 100 * 86'400;
  return alarm.TriggerType == ical::kAtTime && std::abs(alarm.Timestamp - start) < kManyDays;
}

// What other programs wrote may be longer than what is typed here. Returns the text as the field has it.
std::string Show(const std::string& text, RichEdit* edit) {
  constexpr int kRoom = 32'767;
  // The limit is raised before the text is set, so that a long one is not cut. A size of 40'000
  // gives a limit of 72'767.
  edit->SetLimitText(static_cast<int>(text.size()) + kRoom);
  edit->SetText(text);
  return edit->GetText();
}

// A field may show a text in another form, such as its lines in one.
void TakeChanged(const RichEdit& edit, const std::string& shown, std::string* text) {
  // Compares with the text as the field showed it and not as it is stored, or a note that the
  // field merely reshaped would count as typed. An untouched text is not even trimmed.
  if (const std::string typed = edit.GetText(); typed != shown) *text = Trim(typed);
}

}  // namespace

void CalendarDetail::DoInit() {
  SetName("CalendarDetail");
  BuildBoxFromXmlCached(this, "calendar/calendar_detail.xml", [](const std::string& element) -> Control* {
    return element == "CalendarField" ? new CalendarField : CreateFormField(element);
  });
  // The cast is unchecked, so each name in the XML must belong to a control of the class of its
  // pointer.
  const auto find = [this]<class T>(const char* name, T** control) {
    *control = static_cast<T*>(FindSubControl(name));
  };
  find("re_job", &title_);
  find("re_location", &location_);
  find("re_note", &note_);
  find("choose_classify", &calendar_);
  find("begin_date", &begin_date_);
  find("end_date", &end_date_);
  find("begin_time", &begin_time_);
  find("end_time", &end_time_);
  find("recycle", &repeat_box_);
  find("reminder_list", &reminder_box_);

  for (RichEdit* edit : {title_, location_, note_}) {
    edit->AttachTextChange([this](const EventArgs&) { return modified_ = true; });
  }
  calendar_->SetChangedCallback([this] { modified_ = true; });
  begin_date_->SetDateChangedCallback([this](const std::string&, const Time& date) { OnDateChanged(true, date); });
  end_date_->SetDateChangedCallback([this](const std::string&, const Time& date) { OnDateChanged(false, date); });
  const auto time_changed = [this](bool is_begin) {
    return [this, is_begin](const std::string&, bool all_day, int hour, int minute) {
      OnTimeChanged(is_begin, all_day, hour, minute);
    };
  };
  begin_time_->SetTimeChangedCallback(time_changed(true));
  end_time_->SetTimeChangedCallback(time_changed(false));
  begin_time_->SetAllDayOption(true);
  end_time_->SetAllDayOption(true);
  repeat_box_->SetSelectCallback([this](const std::string& key, const std::string&) {
    const auto kind = static_cast<RepeatKind>(std::atoi(key.c_str()));
    // Picking the present kind again is no choice: the draft keeps its rule and modified_ stays as
    // it was.
    if (kind == draft_.repeat()) return;
    draft_.ChooseRepeat(kind);
    modified_ = true;
  });
}

// From the event to the form.

void CalendarDetail::SetEvent(const ical::Event& event, int64_t occurrence_start, int64_t occurrence_end) {
  event_ = event;
  draft_.Load(event, occurrence_start, occurrence_end);

  calendar_->SetCalendar(event.CalendarId);
  if (const CalendarCacheUtil::CalendarPtr stored = CalendarCacheUtil::GetCalendar(event.CalendarId);
      stored && event.Id > 0) {
    calendar_->SetAccount(stored->AccountId);
  }
  shown_title_ = Show(event.Summary, title_);
  shown_place_ = Show(event.Location, location_);
  shown_note_ = Show(event.Description, note_);
  title_->SetFocus();
  // Needs the loaded draft. When no usual reminder exists for these times, DidChangeTimes asks for
  // it again after each change, until the user sets a reminder.
  too_late_for_reminder_ =
      event.Id <= 0 && event.alarms.empty() && GetUsualReminder(draft_.begin(), draft_.all_day()).empty();
  FillReminders();
  ShowTimes();

  FillRepeatChoices();
  // A rule with a text of its own takes the place of what FillRepeatChoices has just shown, so
  // this has to come after it.
  if (!draft_.repeat_text().empty()) {
    repeat_box_->SetShownItem(std::to_string(draft_.repeat()), draft_.repeat_text());
  }
  repeat_box_->SetEnabled(event.OriginalID == 0);
  // Cleared last, because filling the fields above may set it through their change callbacks.
  modified_ = false;
}

// One with a time of its own rings as long before the shown occurrence as before the first.
void CalendarDetail::FillReminders() {
  const auto add = [this](const ical::Alarm* alarm) {
    auto* const element = new ReminderElement;
    reminder_box_->Add(element);
    element->SetReminder(alarm, draft_.begin(), draft_.all_day());
    // Set after SetReminder, so that this first filling cannot count as a change by the user.
    element->SetChangeCallback([this] {
      modified_ = true;
      too_late_for_reminder_ = false;
    });
    reminders_.push_back(element);
  };
  reminder_box_->RemoveAll();
  reminders_.clear();
  for (ical::Alarm alarm : event_.alarms) {
    // Works on a copy, and event_ stays as stored. If a series began on the 1st and the occurrence
    // of the 8th is shown, 604'800 seconds are added, and an alarm at 08:45 on the 1st reads 08:45
    // on the 8th. GetEvent takes the shift back.
    if (IsOwnTime(alarm, event_.DTStart)) alarm.Timestamp += draft_.GetStart() - event_.DTStart;
    add(&alarm);
  }
  // An empty row gives the user a place to set a reminder. It also keeps reminders_ from being
  // empty, which DidChangeTimes relies on.
  if (event_.alarms.empty()) add(nullptr);
}

void CalendarDetail::FillRepeatChoices() {
  repeat_box_->RemoveAll();
  for (const auto& [kind, text] : draft_.GetRepeatChoices()) {
    repeat_box_->AddItem(std::to_string(kind), text);
    if (kind == draft_.repeat()) repeat_box_->SetShownItem(std::to_string(kind), text);
  }
}

// While somebody edits.

void CalendarDetail::ShowTimes() {
  // Sets all the boxes from the draft, even if only one was touched, since a change on one side
  // may have moved the other.
  const Time &begin = draft_.begin(), &end = draft_.end();
  begin_date_->SetDate(begin);
  end_date_->SetDate(end);
  end_date_->SetMinDate(begin);
  begin_time_->SetTime(draft_.all_day(), begin.hour, begin.minute);
  end_time_->SetTime(draft_.all_day(), end.hour, end.minute);
  end_time_->SetFirstSlot(draft_.GetFirstEndSlot());
  SetDefaultStartSlot(begin_time_, begin);
  SetDefaultStartSlot(end_time_, end);
}

void CalendarDetail::DidChangeTimes() {
  modified_ = true;
  ShowTimes();
  const Time& begin = draft_.begin();
  const bool all_day = draft_.all_day();
  if (!too_late_for_reminder_) {
    for (ReminderElement* reminder : reminders_) reminder->SetEventDate(begin, all_day);
    return;
  }
  const std::vector<ical::Alarm> usual = GetUsualReminder(begin, all_day);
  // front() exists here: the flag is set only for an event without alarms, for which FillReminders
  // adds one row.
  reminders_.front()->SetReminder(usual.empty() ? nullptr : &usual.front(), begin, all_day);
}

void CalendarDetail::OnDateChanged(bool is_begin, const Time& date) {
  draft_.ChangeDate(is_begin, date);
  // Filling the list again would drop the text that SetEvent showed for a stored rule, so such a
  // rule is left alone until the user has chosen a repetition.
  if (is_begin && (event_.RRule.empty() || draft_.is_repeat_chosen())) FillRepeatChoices();
  DidChangeTimes();
}

void CalendarDetail::OnTimeChanged(bool is_begin, bool all_day, int hour, int minute) {
  if (draft_.ChangeTime(is_begin, all_day, hour, minute)) DidChangeTimes();
}

// From the form to the event.

int64_t CalendarDetail::GetCalendar() const {
  return calendar_->GetCalendar();
}

ical::Event CalendarDetail::GetEvent(bool keep_date) const {
  ical::Event event = event_;
  // A stored event without a title keeps it empty if nobody touched the field. A new event, or one
  // whose title was wiped, gets the default title.
  const bool is_named = event.Id > 0 && title_->GetText() == shown_title_;
  TakeChanged(*title_, shown_title_, &event.Summary);
  TakeChanged(*location_, shown_place_, &event.Location);
  TakeChanged(*note_, shown_note_, &event.Description);
  if (event.Summary.empty() && !is_named) event.Summary = GetStringById("STRID_CAL_DEFAULT_TITLE");

  // Comes before the reminders, which need the new DTStart and must know whether the event now
  // repeats.
  draft_.Write(keep_date, &event);
  event.alarms.clear();
  for (const ReminderElement* element : reminders_) {
    ical::Alarm alarm;
    if (!element->GetReminder(&alarm)) continue;
    // Takes back the shift of FillReminders. For a single event the alarm is again a time near
    // DTStart. For a series only the distance from the start remains: 08:45 with a start at 09:00
    // becomes -900, stored as kFromStart.
    if (IsOwnTime(alarm, draft_.GetStart())) {
      // Of a series it rings for each occurrence.
      alarm.Timestamp += (event.IsRecurring() ? 0 : event.DTStart) - draft_.GetStart();
      if (event.IsRecurring()) alarm.TriggerType = ical::kFromStart;
    }
    event.alarms.push_back(alarm);
  }
  // One reading of the clock serves both fields, so they cannot differ.
  event.TimeStamp = event.last_modified = platform::NowSeconds();
  return event;
}

}  // namespace ui
