/*
 * Drives the meeting panel through its fields and checks the calendar text it builds from them.
 * The fixture stops the clock on a known afternoon and hosts the panel in a bare window; its
 * helpers fill a field, build an invitation and parse it back with the program's own calendar
 * reader. One test reads the text with libical instead, so that a mistake shared by writer and
 * reader shows. A look at the times builds a new invitation, so the tests see what would be sent
 * and not what the fields say.
 */
#include "ui/mail_write_window/meeting_panel.h"

#include <libical/ical.h>

#include <memory>

#include "engine/calendar/meeting_reply_mail.h"
#include "platform/base/time.h"
#include "tests/ui/support/window_test.h"
#include "ui/fields/combo_box.h"
#include "ui/fields/date_box.h"
#include "ui/fields/time_box.h"
#include "ui/framework/label.h"
#include "ui/framework/rich_edit.h"

namespace ui {
namespace {

constexpr char kOrganizer[] = "anna@example.org";

// Gives seconds since the epoch for a day in December 2026 in local time; the platform calls count
// in milliseconds, hence the division here and the factor of 1000 where a result goes back to
// them.
int64_t Local(int day, int hour, int minute) {
  return platform::FromLocal({.year = 2026, .month = 12, .day = day, .hour = hour, .minute = minute}) / 1000;
}

class MeetingPanelTest : public test::WindowTest {
 protected:
  MeetingPanelTest() {
    platform::SetClockForTests(Local(14, 14, 20) * 1000);  // a Monday
    window_ = test::HostWindow::Open("<Box name=\"root\" />");
    window_->SetPos({0, 0, 900, 300});
    panel_ = new MeetingPanel([this] { ++changes_; });
    window_->FindControl<Box>("root")->Add(panel_);
  }
  ~MeetingPanelTest() override { platform::SetClockForTests(std::nullopt); }

  template <class T>
  T* Find(const char* name) {
    return window_->FindControl<T>(name);
  }
  // The focus has to be there before Return is pressed, or the key would go to another control and
  // not to the box whose text has changed.
  void TypeTime(const char* name, const std::string& time) {
    auto* const edit = static_cast<RichEdit*>(Find<TimeBox>(name)->FindSubControl("re_time"));
    edit->SetFocus();
    edit->SetText(time);
    test::act::Press(platform::kKeyReturn);
  }
  // The semicolon in the subject and the comma in the name are separators in iCalendar, so they
  // come back whole only if the text escapes or quotes them.
  std::string Build(bool send = true) {
    return panel_->BuildInvitation(
        kOrganizer, "Plans; and more",
        {{.Name = "Bert, the baker", .Email = "bert@example.com", .Status = 1, .Role = 3, .rsvp = true}}, send);
  }
  // Returns a copy, since the parsed calendar ends with this function; a text without events gives
  // an empty event, so the comparisons in the caller fail instead of the program.
  ical::Event Read(bool send = true) {
    ical::Calendar calendar;
    EXPECT_TRUE(calendar.Parse(Build(send)));
    return calendar.events.empty() ? ical::Event() : *calendar.events.front();
  }
  std::string Times() {
    const ical::Event event = Read();
    const platform::CalendarTime start = platform::ToLocal(event.DTStart * 1000),
                                 end = platform::ToLocal(event.DTEnd * 1000);
    char text[64];
    snprintf(text, sizeof text, "%d %02d:%02d-%d %02d:%02d%s", start.day, start.hour, start.minute, end.day, end.hour,
             end.minute, event.AllDay ? " whole" : "");
    return text;
  }

  test::HostWindow* window_ = nullptr;
  MeetingPanel* panel_ = nullptr;
  int changes_ = 0;
};

// By the library that most other calendars read with.
TEST_F(MeetingPanelTest, AnotherCalendarUnderstandsTheInvitation) {
  Find<RichEdit>("rchedt_location")->SetText("Room 12, second floor");
  Find<ComboBox>("combox_recycle")->SelectItemByKey("4");
  Find<ComboBox>("combox_remind")->SelectItemByKey("3");
  EXPECT_GT(changes_, 0);
  const std::string text = Build();
  const std::unique_ptr<icalcomponent, void (*)(icalcomponent*)> calendar(icalparser_parse_string(text.c_str()),
                                                                          icalcomponent_free);
  ASSERT_TRUE(calendar) << text;
  // libical records lines it cannot read inside the tree and still returns it, so a result that is
  // not null does not prove the text good.
  EXPECT_EQ(icalcomponent_count_errors(calendar.get()), 0) << text;
  EXPECT_TRUE(icalrestriction_check(calendar.get())) << icalcomponent_as_ical_string(calendar.get());
  EXPECT_EQ(icalcomponent_get_method(calendar.get()), ICAL_METHOD_REQUEST);
  icalcomponent* const event = icalcomponent_get_first_component(calendar.get(), ICAL_VEVENT_COMPONENT);
  ASSERT_TRUE(event);
  EXPECT_STREQ(icalcomponent_get_summary(event), "Plans; and more");
  EXPECT_STREQ(icalcomponent_get_location(event), "Room 12, second floor");
  icalproperty* const organizer = icalcomponent_get_first_property(event, ICAL_ORGANIZER_PROPERTY);
  ASSERT_TRUE(organizer);
  EXPECT_STREQ(icalproperty_get_organizer(organizer), "mailto:anna@example.org");
  icalproperty* const attendee = icalcomponent_get_first_property(event, ICAL_ATTENDEE_PROPERTY);
  ASSERT_TRUE(attendee);
  EXPECT_STREQ(icalproperty_get_attendee(attendee), "mailto:bert@example.com");
  icalparameter* const rsvp = icalproperty_get_first_parameter(attendee, ICAL_RSVP_PARAMETER);
  EXPECT_TRUE(rsvp && icalparameter_get_rsvp(rsvp) == ICAL_RSVP_TRUE);
  const icaltimetype start = icalcomponent_get_dtstart(event), end = icalcomponent_get_dtend(event);
  EXPECT_EQ(icaltime_as_timet_with_zone(start, start.zone), Local(14, 15, 0)) << "its zone comes along";
  EXPECT_EQ(icaltime_as_timet_with_zone(end, end.zone), Local(14, 16, 0));
  icalproperty* const rule = icalcomponent_get_first_property(event, ICAL_RRULE_PROPERTY);
  ASSERT_TRUE(rule);
  EXPECT_EQ(icalproperty_get_rrule(rule).freq, ICAL_WEEKLY_RECURRENCE);
  EXPECT_TRUE(icalcomponent_get_first_component(event, ICAL_VALARM_COMPONENT));

  // The answer names this meeting.
  ical::Calendar answer;
  ASSERT_TRUE(answer.Parse(qx::MakeMeetingReplyText(text, "bert@example.com", qx::MeetingReply::kAccept)));
  ASSERT_EQ(answer.events.size(), 1u);
  EXPECT_EQ(answer.events[0]->Uid, icalcomponent_get_uid(event));
  EXPECT_EQ(answer.events[0]->GetAttendeeStatus("bert@example.com"), 2);
  test::SavePicture(window_->GetHandle(), "meeting_panel");
  panel_->ShowEditPage(false);
  EXPECT_TRUE(test::TextOf(window_, "lab_meeting_simple").contains("Room 12, second floor"));
  test::Click(window_, "lab_meeting_simple");
  EXPECT_TRUE(window_->FindControl("box_meeting_edit_page")->IsVisible());
}

// The steps build on each other: the meeting lasts an hour until its end is typed. A start at
// 23:30 would end at 00:30 on the next day and is cut to 23:59; after 9:00 to 9:30 has set a
// length of 30 minutes, a start at 10:00 moves the end to 10:30.
TEST_F(MeetingPanelTest, StartAndEndAgree) {
  EXPECT_EQ(Times(), "14 15:00-14 16:00") << "the next full hour";
  TypeTime("start_time", "23:30");
  EXPECT_EQ(Times(), "14 23:30-14 23:59") << "on the same day still";
  TypeTime("start_time", "9:00");
  TypeTime("end_time", "9:30");
  TypeTime("start_time", "10:00");
  EXPECT_EQ(Times(), "14 10:00-14 10:30") << "as long as before";
  TypeTime("start_time", "全天");
  // A whole day ends at midnight of the next day, because the end of an event is exclusive.
  EXPECT_EQ(Times(), "14 00:00-15 00:00 whole");
}

TEST_F(MeetingPanelTest, WhatItCannotShowStaysAsItIs) {
  ical::Calendar calendar;
  ical::Event event{.Uid = "m", .Summary = "Plans", .DTStart = Local(14, 9, 0), .DTEnd = Local(14, 10, 0)};
  event.RRule = "FREQ=DAILY;INTERVAL=2";
  event.TimeZone = "America/New_York";  // from where the user has come
  event.AddAlarm(-900);
  event.sequence = 3;
  event.Organizer = "ORGANIZER:mailto:login@example.com";
  calendar.method = 1;
  calendar.events = {std::make_shared<ical::Event>(event)};
  const std::string text = calendar.ToICalString();
  panel_->LoadInvitation(text, true);
  // The order counts: the draft is built before the first sending, so its 3 cannot come from one,
  // and the second sending starts from the loaded 3 again, giving 4 and not 5.
  const ical::Event draft = Read(false), sent = Read(), again = Read();
  EXPECT_EQ(sent.RRule, "FREQ=DAILY;INTERVAL=2");
  EXPECT_EQ(sent.TimeZone, "America/New_York");
  ASSERT_EQ(sent.alarms.size(), 1u);
  EXPECT_EQ(sent.alarms[0].Timestamp, -900);
  EXPECT_EQ(draft.sequence, 3);
  EXPECT_EQ(sent.sequence, 4) << "so that the others take it over";
  EXPECT_EQ(again.sequence, 4) << "a sending that failed is no change";
  EXPECT_EQ(sent.Uid, "m");
  EXPECT_EQ(sent.GetOrganizerEmail(), "login@example.com") << "another one's meeting would stand beside it";
  panel_->LoadInvitation(text, false, true);
  const ical::Event anew = Read();
  EXPECT_NE(anew.Uid, "m") << "sent again as a new one";
  EXPECT_EQ(anew.GetOrganizerEmail(), kOrganizer);
}

}  // namespace
}  // namespace ui
