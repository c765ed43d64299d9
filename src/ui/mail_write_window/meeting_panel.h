#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "entity/ical.h"
#include "ui/fields/event_draft.h"
#include "ui/framework/box.h"

namespace ui {

class ComboBox;
class DateBox;
class RichEdit;
class TimeBox;

// The meeting to which a mail invites: when, how often, where. What the user does not touch of a loaded invitation
// stays as it is, also what the panel has no choice for. UI thread.
class MeetingPanel final : public Box {
 public:
  explicit MeetingPanel(std::function<void()> changed) : changed_(std::move(changed)) {}

  // Of a mail that is written on. "": a new meeting, which begins at the next full hour. `update`: it was sent before;
  // `as_new`: and shall be another meeting.
  void LoadInvitation(std::string_view text, bool update = false, bool as_new = false);
  bool is_touched() const { return touched_; }                 // by the user, since then
  const std::string& title() const { return event_.Summary; }  // of what was loaded
  void ShowEditPage(bool edit);                                // else one line says it all

  // The text for the others' calendars. `send`: a change counts for them from now on.
  std::string BuildInvitation(const std::string& organizer, const std::string& summary,
                              std::vector<ical::Attendee> attendees, bool send);

 private:
  using Time = platform::CalendarTime;

  void DoInit() override;
  void LoadRecurrence();
  void LoadReminder(const ical::Event& event);

  void OnTimeChanged(bool is_start, bool all_day, int hour, int minute);
  void OnDateChanged(bool is_start, const Time& date);
  void ShowTimes();
  void FillRecurrences();
  void FillReminders();
  void OnRecurrenceChanged(const std::string& key);
  void OnReminderChanged(const std::string& key);
  void ShowReminderMoment(int64_t seconds);
  int64_t GetReminderMoment() const;
  void MoveReminder(const Time& old_start);
  std::optional<Time> GetLastDay() const;
  void FitToWidth();

  void UpdateEvent();
  std::vector<ical::Alarm> MakeAlarms() const;

  const std::function<void()> changed_;
  ical::Event event_;
  std::string shown_place_;  // of it, as the field has it
  EventDraft draft_;
  bool update_ = false, touched_ = false, reminder_chosen_ = false;
  int loading_ = 0;
  enum { kNotArranged, kWide, kNarrow } arrangement_ = kNotArranged;

  DateBox *start_date_ = nullptr, *end_date_ = nullptr, *last_date_ = nullptr, *remind_date_ = nullptr;
  TimeBox *start_time_ = nullptr, *end_time_ = nullptr, *remind_time_ = nullptr;
  ComboBox *recurrence_ = nullptr, *reminder_ = nullptr;
  RichEdit* location_ = nullptr;
};

}  // namespace ui
