/*
 * Runs calendar texts from mails through the storage code and checks what they leave in the user's
 * calendar. Two ways lead in: a mail that arrives, passed to SaveCalendarHelper, and an answer
 * that the user gives, passed to ApplyMeetingAnswerToCalendar. The tests share one meeting Uid and
 * one organiser, so what differs between two texts is the sender, the sequence number, the time or
 * the occurrence. Order matters: a test usually accepts an invitation first and then sees whether
 * a later mail or answer may alter it. Results are read back as the number of instances in March
 * 2025, as stored events, or as the recorded updates and replies.
 */
#include "storage/calendar/meeting_mails.h"

#include "entity/forged_mail.h"
#include "entity/reading_number.h"
#include "storage/account/account_config_provider.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/calendar/event_instances.h"
#include "storage/mail/save_mail.h"
#include "tests/storage/calendar/calendar_fixture.h"
#include "tests/support/last_run.h"

namespace shared {
namespace {

using storage::CalendarReply;

// Gives each test one IMAP account with one calendar, and the helpers that build, receive and
// answer a meeting text.
class MeetingMailsTest : public storage::CalendarFixture {
 protected:
  void SetUp() override {
    CalendarFixture::SetUp();
    account_ = AddAccount(entity::kImap);
    // An answer fails if there is no calendar to write to, as WhereMeetingsGo shows, so the
    // account gets one before any test runs.
    AddCalendar(account_->account().id);
  }

  static std::string MakeCalendar(const char* method, const std::string& lines) {
    return std::string("BEGIN:VCALENDAR\nMETHOD:") + method +
           "\nBEGIN:VEVENT\nUID:m\nORGANIZER:mailto:boss@example.com\n" + lines + "\nEND:VEVENT\nEND:VCALENDAR\n";
  }
  static entity::MailContentPtr MakePart(const std::string& text) {
    auto part = entity::CreateMailContentForAccountType(entity::kImap);
    part->ContentType = 2;
    part->OrigBody = std::make_shared<std::string>(text);
    return part;
  }
  // Stands for the arrival of a mail with one calendar part. True does not mean that the calendar
  // has changed: mails from strangers and forged ones return true as well, so a test must look at
  // the calendar itself.
  bool Receive(const std::string& from, const std::string& text, bool forged = false) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Froms = {"", from};
    mail->meta->OrigDate = 1740000000000;
    mail->contents = {MakePart(text)};
    entity::SetForged(forged, mail.get());
    return SaveCalendarHelper({nullptr, mail}, account_->account().id);
  }
  // Stands for the user's answer to an invitation: kind 1 accepts, 3 accepts tentatively and 2
  // declines, which takes the meeting out of the calendar. The sender is the one who mailed the
  // invitation, and he need not be its organiser.
  bool Answer(int kind, const std::string& text, const std::string& address = "li@example.com",
              const std::string& sender = "boss@example.com") {
    return ApplyMeetingAnswerToCalendar(account_->account().id, address, sender, MakePart(text), 2, kind, true);
  }
  // Counts instances and not events, so one weekly event with four dates counts as 4. A meeting
  // that is moved to April drops out of the count.
  size_t CountInMarch() {
    size_t count = 0;
    for (const auto& event : GetEventInstances({Time("20250301"), Time("20250401")})) count += event.instances.size();
    return count;
  }

  // Falls on the Mondays 3, 10, 17 and 24 March, hence the many expectations of 4.
  const std::string series_ =
      "DTSTAMP:20250201T000000Z\nDTSTART:20250303T090000Z\nRRULE:FREQ=WEEKLY;COUNT=4\nSEQUENCE:1";
  storage::AccountStorage* account_ = nullptr;
};

TEST_F(MeetingMailsTest, OnlyTheOrganiserCancels) {
  // The second turn accepts the invitation with sequence 1 after the cancellation with sequence 2
  // has been applied. It counts 4 again, so what the user accepts himself is not held back by the
  // earlier cancellation.
  for (const char* address : {"li@example.com", "li@gmail.com"}) {  // with the attendees removed, and kept
    ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_), address));
    EXPECT_EQ(CountInMarch(), 4u);
    const std::string cancel = MakeCalendar("CANCEL", "DTSTAMP:20250202T000000Z\nDTSTART:20250303T090000Z\nSEQUENCE:2");
    ASSERT_TRUE(Receive("stranger@example.com", cancel));
    ASSERT_TRUE(Receive("", cancel));
    // Here the sender and the ORGANIZER line agree with each other, but not with the organiser of
    // the accepted meeting. Comparing the two within the mail would not be enough.
    std::string forged = cancel;
    forged.replace(forged.find("boss@"), 5, "evil@");
    ASSERT_TRUE(Receive("evil@example.com", forged));
    ASSERT_TRUE(Receive("boss@example.com", MakeCalendar("REQUEST", series_)));  // the old invitation once more
    EXPECT_EQ(CountInMarch(), 4u);
    // The capital letter checks that addresses are compared without regard to case.
    ASSERT_TRUE(Receive("Boss@example.com", cancel));
    EXPECT_EQ(CountInMarch(), 0u);
  }
}

TEST_F(MeetingMailsTest, WhatHasEndedTheClientIsNotReadAgain) {
  const test::TemporaryFolder folder;
  const std::string cancel = MakeCalendar("CANCEL", "DTSTAMP:20250202T000000Z\nDTSTART:20250303T090000Z\nSEQUENCE:2");
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  // The number is made from the text, so it must come from the very string that is received next.
  // It sets up a last run that ended while reading this text; the cancellation is then skipped,
  // though the same one from the same sender empties the month in the test above.
  test::BeginAfterCrash(folder / "reading", entity::GetReadingNumber(cancel));
  ASSERT_TRUE(Receive("boss@example.com", cancel));
  EXPECT_EQ(CountInMarch(), 4u);
}

TEST_F(MeetingMailsTest, AChangedOccurrenceMayBeAcceptedBeforeItsSeries) {
  const std::string moved =
      MakeCalendar("REQUEST", "RECURRENCE-ID:20250310T090000Z\nDTSTART:20250311T150000Z\nSUMMARY:Later\nSEQUENCE:2");
  ASSERT_TRUE(Answer(1, moved));
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  // Three regular dates and the moved one make 4. If the series ignored the occurrence stored
  // before it, 10 March would appear beside 11 March and the count would be 5.
  EXPECT_EQ(CountInMarch(), 4u);
  const auto found = GetEventInstances({Time("20250310"), Time("20250312")});
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0].event->Summary, "Later");
}

TEST_F(MeetingMailsTest, AnInvitationThatTheUserSendsAgainReplacesHisFirstOne) {
  // The user's own outgoing invitation has no sender, hence std::nullopt, and passes 1 and 0 where
  // Answer passes 2 and the kind.
  const auto send = [&](const char* organizer, int sequence) {
    const std::string text = MakeCalendar("REQUEST", "DTSTART:20250303T090000Z\nSEQUENCE:" + std::to_string(sequence));
    return ApplyMeetingAnswerToCalendar(account_->account().id, organizer, std::nullopt, MakePart(text), 1, 0, true);
  };
  // Looks for a recorded update with status 2 and sequence 1. The key is built from an event with
  // just a Uid and an organiser, whose field holds the whole property line. The pair is compared
  // only if GetUpdate has found something.
  const auto is_changed = [&] {
    ical::Event event{.Uid = "m", .Organizer = "ORGANIZER:mailto:boss@example.com"};
    storage::MeetingStat update;
    return account_->calendar_reply_provider()->GetUpdate(GetMeetingKey(event), &update) &&
           std::pair(update.MeetingStatus, update.CorrespondSequence) == std::pair(2, 1);
  };
  ASSERT_TRUE(send("boss@example.com", 0));
  EXPECT_FALSE(is_changed());
  // The sequence is already higher here, so it is the address, which is not the organiser's, that
  // keeps this from counting as a change.
  ASSERT_TRUE(send("li@example.com", 1));  // who has only passed it on
  EXPECT_FALSE(is_changed());
  ASSERT_TRUE(send("boss@example.com", 1));
  EXPECT_TRUE(is_changed());
}

// Its organiser and guests are known to the server, which another device has told of them.
TEST_F(MeetingMailsTest, AnAnswerChangesOnlyItselfInAMeetingThatAnotherDeviceHasStored) {
  const std::string people =
      "ATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:li@example.com\nATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:tom@example.com";
  const std::string invitation = MakeCalendar("REQUEST", "DTSTART:20250303T090000Z\nSEQUENCE:1\n" + people);
  ical::Calendar there;
  ASSERT_TRUE(there.Parse(invitation));
  ical::Event& event = *there.events.front();
  // The event is stored as if it had come from the server, with a file name and details that the
  // invitation lacks. Whatever the answer overwrites by mistake shows up in the checks below.
  event.CalendarId = CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_);
  event.HRef = "/m.ics";
  event.Description = "Tell them of the tram.";
  // The last attendee is tom. The invitation answered next still has him as NEEDS-ACTION, so the
  // answer must not copy its guest list over the stored one.
  event.attendees.back().Status = ical::kDeclined;  // as he has said since
  ASSERT_TRUE(provider_->SaveEvent(&event, false));
  ASSERT_TRUE(Answer(1, invitation));

  ical::Event stored{.Id = event.Id};
  ASSERT_TRUE(provider_->GetEvent(&stored));
  EXPECT_TRUE(stored.Dirty);
  EXPECT_EQ(stored.HRef, "/m.ics");
  EXPECT_EQ(stored.Description, event.Description);
  EXPECT_EQ(stored.GetOrganizerEmail(), "boss@example.com");
  EXPECT_EQ(stored.GetAttendeeStatus("li@example.com"), ical::kAccepted);
  EXPECT_EQ(stored.GetAttendeeStatus("tom@example.com"), ical::kDeclined);

  // An older copy of the invitation, with sequence 0 and 07:00 in place of 09:00. The answer to it
  // counts and makes li tentative, but its outdated start does not replace the stored one. Both
  // replacements keep the length of the text.
  std::string earlier = invitation;
  earlier.replace(earlier.find("T09"), 3, "T07").replace(earlier.find("SEQUENCE:1"), 10, "SEQUENCE:0");
  ASSERT_TRUE(Answer(3, earlier));
  ASSERT_TRUE(provider_->GetEvent(&stored));
  EXPECT_EQ(stored.GetAttendeeStatus("li@example.com"), ical::kTentative);
  EXPECT_EQ(stored.DTStart, Time("20250303T090000Z"));

  // A newer sequence takes the path of a changed invitation. The guests must still be two
  // afterwards, neither doubled nor lost.
  std::string later = invitation;
  later.replace(later.find("SEQUENCE:1"), 10, "SEQUENCE:2");
  ASSERT_TRUE(Answer(3, later));
  ASSERT_TRUE(provider_->GetEvent(&stored));
  EXPECT_EQ(stored.GetAttendeeStatus("li@example.com"), ical::kTentative);
  EXPECT_EQ(stored.attendees.size(), 2u);
}

// A phone has one calendar for the invitations of all accounts.
TEST_F(MeetingMailsTest, AMeetingInTheCalendarOfAnotherAccountIsAnsweredThere) {
  const auto get_address = [](int64_t account) {
    std::string address;
    EXPECT_TRUE(storage::GetAccountConfigProvider(account)->GetEmail(&address));
    return address;
  };
  const int64_t other = AddAccount(entity::kPop)->account().id, calendar = AddCalendar(other);
  const std::string own = get_address(account_->account().id);
  const std::string guest = "\nATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:";
  // If just the first account is invited, its answer goes into the event in the other account's
  // calendar: 4 instances, and 0 after declining. If both are invited, that event belongs to the
  // other account, so the answer makes a copy of its own: 8 instances, and 4 after declining. The
  // turn with both comes last because it leaves those 4 behind.
  for (const bool invites_both : {false, true}) {
    const std::string invitation =
        MakeCalendar("REQUEST", series_ + guest + own + (invites_both ? guest + get_address(other) : ""));
    ical::Calendar there;
    ASSERT_TRUE(there.Parse(invitation));
    ical::Event& event = *there.events.front();
    event.CalendarId = calendar;
    ASSERT_TRUE(provider_->SaveEvent(&event, false));
    ASSERT_TRUE(Answer(1, invitation, own));
    EXPECT_EQ(CountInMarch(), invites_both ? 8u : 4u);
    ASSERT_TRUE(provider_->GetEvent(&event));
    EXPECT_EQ(event.GetAttendeeStatus(own), invites_both ? ical::kNeedsAction : ical::kAccepted);
    ASSERT_TRUE(Answer(2, invitation, own));
    EXPECT_EQ(CountInMarch(), invites_both ? 4u : 0u);
  }
}

TEST_F(MeetingMailsTest, AChangedInvitationBeginsWithWhatTheCalendarHasNow) {
  const std::string sent = MakeCalendar("REQUEST", "DTSTART:20250303T090000Z\nDTEND:20250303T100000Z\nLOCATION:Room 7");
  const int64_t account = account_->account().id;
  // Before the meeting is in the calendar there is nothing to bring up to date, and the result is
  // empty.
  EXPECT_EQ(CalendarAppStorage(account).MakePresent(sent), "");
  ASSERT_TRUE(ApplyMeetingAnswerToCalendar(account, "boss@example.com", std::nullopt, MakePart(sent), 1, 0, true));
  std::vector<ical::EventPtr> stored;
  ASSERT_TRUE(provider_->GetEventsByUid(account, "m", &stored) && stored.size() == 1);
  ical::Event own{.Id = stored[0]->Id};
  ASSERT_TRUE(provider_->GetEvent(&own));
  // One day in seconds: the start goes from 3 to 4 March, 09:00 UTC, and the end moves along so
  // that the length stays an hour.
  own.DTStart += 86'400;
  own.DTEnd += 86'400;
  own.Summary = "Budget";
  own.Description = "Not for the others.";
  own.AddAlarm(-900);
  ASSERT_TRUE(provider_->SaveEvent(&own, true));
  const std::string present = CalendarAppStorage(account).MakePresent(sent);
  ical::Calendar now;
  ASSERT_TRUE(now.Parse(present));
  EXPECT_EQ(now.events[0]->DTStart, Time("20250304T090000Z"));
  EXPECT_EQ(now.events[0]->GetOrganizerEmail(), "boss@example.com");
  EXPECT_EQ(now.events[0]->Summary, "Budget");
  EXPECT_EQ(now.events[0]->alarms.size(), 1u);
  // The text is meant for the guests, so the user's private description stays out of it, while the
  // new time, the title and the alarm go in.
  EXPECT_EQ(now.events[0]->Description, "");

  // Sending the new text writes it back over the stored event. That must not erase the description
  // that the text lacks, nor add the alarm a second time.
  ASSERT_TRUE(ApplyMeetingAnswerToCalendar(account, "boss@example.com", std::nullopt, MakePart(present), 1, 0, true));
  ASSERT_TRUE(provider_->GetEvent(&own));
  EXPECT_EQ(own.Description, "Not for the others.");
  EXPECT_EQ(own.alarms.size(), 1u);
}

TEST_F(MeetingMailsTest, WhatTheUserHasNotedInAMeetingStaysWhenHeAnswersAnew) {
  const std::string invitation = MakeCalendar("REQUEST", series_ + "\nDESCRIPTION:Agenda");
  ASSERT_TRUE(Answer(3, invitation));
  std::vector<ical::EventPtr> stored;
  ASSERT_TRUE(provider_->GetEventsByUid(account_->account().id, "m", &stored) && stored.size() == 1);
  ical::Event event{.Id = stored[0]->Id};
  ASSERT_TRUE(provider_->GetEvent(&event));
  event.Description = "Agenda, and take the slides.";
  // The user has removed 10 March himself. Answering the unchanged invitation again must not bring
  // it back, so 3 of the 4 dates remain.
  event.ExDate = {"20250310T090000Z"};
  ASSERT_TRUE(provider_->SaveEvent(&event, true));
  ASSERT_TRUE(Answer(1, invitation));
  ASSERT_TRUE(provider_->GetEvent(&event));
  EXPECT_EQ(event.Description, "Agenda, and take the slides.");
  EXPECT_EQ(CountInMarch(), 3u);
}

// As many services write it.
TEST_F(MeetingMailsTest, ACancellationWithoutANumberCancels) {
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", "DTSTAMP:20250201T000000Z\nDTSTART:20250303T090000Z")));
  // Neither text has a SEQUENCE; the cancellation differs by its DTSTAMP, which is a day later,
  // and it has no start either.
  ASSERT_TRUE(Receive("boss@example.com", MakeCalendar("CANCEL", "DTSTAMP:20250202T000000Z")));
  EXPECT_EQ(CountInMarch(), 0u);
}

// Whatever the user answers to somebody who knows its Uid, also when he names its organiser, or none.
TEST_F(MeetingMailsTest, AStrangersInvitationIsAnotherMeeting) {
  const std::string li = "li@example.com", evil = "evil@example.com";
  const std::string genuine = MakeCalendar("REQUEST", series_), line = "ORGANIZER:mailto:boss@example.com\n";
  for (const std::string& organizer :
       {std::string("ORGANIZER:mailto:evil@example.com\n"), line,
        "ORGANIZER;SENT-BY=\"mailto:evil@example.com\"" + line.substr(9), std::string()}) {
    SCOPED_TRACE(organizer);
    std::string forged = MakeCalendar("REQUEST", "DTSTAMP:20250202T000000Z\nDTSTART:20250304T030000Z\nSEQUENCE:3");
    forged.replace(forged.find(line), line.size(), organizer);
    ASSERT_TRUE(Answer(1, genuine));
    // Starting from the 4 genuine dates, declining the stranger's invitation removes nothing,
    // accepting it adds one meeting, accepting it again adds no second one, and declining it takes
    // away just that one.
    for (const auto& [answer, count] : {std::pair(2, 4u), {1, 5u}, {1, 5u}, {2, 4u}}) {
      ASSERT_TRUE(Answer(answer, forged, li, evil));
      EXPECT_EQ(CountInMarch(), count);
    }
    // He came first; the organiser's own meeting takes the place that he claimed, and no other.
    ASSERT_TRUE(Answer(2, genuine));
    ASSERT_TRUE(Answer(1, forged, li, evil));
    ASSERT_TRUE(Answer(1, genuine));
    ASSERT_TRUE(Answer(2, forged, li, evil));
    EXPECT_EQ(CountInMarch(), 4u);
    ASSERT_TRUE(Answer(2, genuine));
    EXPECT_EQ(CountInMarch(), 0u);
  }
}

// Many organisers write by way of a service.
TEST_F(MeetingMailsTest, WhoeverSentTheAcceptedInvitationMayChangeIt) {
  const std::string li = "li@example.com", service = "calendar@service.example";
  // A single meeting with a higher sequence, which takes the place of the series: the count falls
  // from 4 to 1. A count of 5 would mean that it had been stored beside the series.
  const std::string changed = MakeCalendar("REQUEST", "DTSTART:20250304T030000Z\nSEQUENCE:3");
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_), li, service));
  ASSERT_TRUE(Answer(1, changed, li, service));
  EXPECT_EQ(CountInMarch(), 1u);
  ASSERT_TRUE(Answer(2, changed, li, service));
  EXPECT_EQ(CountInMarch(), 0u);

  const std::string when = "DTSTAMP:20250203T000000Z\nDTSTART:20250304T030000Z\nSEQUENCE:";
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_), li, service));
  ASSERT_TRUE(Receive(service, MakeCalendar("REQUEST", when + "4")));
  EXPECT_EQ(CountInMarch(), 1u);
  // Another address in the same domain may not cancel. The whole address has to match the one that
  // sent the accepted invitation.
  ASSERT_TRUE(Receive("other@service.example", MakeCalendar("CANCEL", when + "5")));
  EXPECT_EQ(CountInMarch(), 1u);
  ASSERT_TRUE(Receive(service, MakeCalendar("CANCEL", when + "5")));
  EXPECT_EQ(CountInMarch(), 0u);
}

TEST_F(MeetingMailsTest, ChangesOfOneOccurrence) {
  const std::string second = "RECURRENCE-ID:20250310T090000Z\nDTSTAMP:20250203T000000Z\nSEQUENCE:2\n";
  std::string invitation = MakeCalendar("REQUEST", series_);
  // The second event in the same text moves 17 March to the 18th, so one answer has to store the
  // series and its exception together. The count stays 4.
  invitation.insert(invitation.find("END:VCALENDAR"),
                    "BEGIN:VEVENT\nUID:m\nRECURRENCE-ID:20250317T090000Z\nDTSTART:20250318T120000Z\nEND:VEVENT\n");
  ASSERT_TRUE(Answer(3, invitation));
  EXPECT_EQ(CountInMarch(), 4u);
  EXPECT_EQ(GetEventInstances({Time("20250318"), Time("20250319")}).size(), 1u);

  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", second + "DTSTART:20250311T120000Z")));
  // Has the same sequence and DTSTAMP as the text before it, yet the later answer wins: the
  // occurrence moves on from 11 to 12 March and is not stored twice.
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", second + "DTSTART:20250312T120000Z")));
  EXPECT_EQ(CountInMarch(), 4u);
  EXPECT_EQ(GetEventInstances({Time("20250312"), Time("20250313")}).size(), 1u);
  ASSERT_TRUE(Receive("boss@example.com", MakeCalendar("CANCEL", "RECURRENCE-ID:20250310T090000Z\nSEQUENCE:3")));
  // The cancellation above removed the occurrence of 10 March and this answer declines that of the
  // 24th, which leaves the 3rd and the moved one on the 18th.
  ASSERT_TRUE(Answer(2, MakeCalendar("REQUEST", "RECURRENCE-ID:20250324T090000Z\nDTSTART:20250324T090000Z")));
  EXPECT_EQ(CountInMarch(), 2u);
  // Declining the series also takes its separately stored occurrences with it, or the one on 18
  // March would remain.
  ASSERT_TRUE(Answer(2, invitation));
  EXPECT_EQ(CountInMarch(), 0u);
}

TEST_F(MeetingMailsTest, OccurrencesWithoutTheirSeries) {
  const std::string first = MakeCalendar("REQUEST", "RECURRENCE-ID:20250303T090000Z\nDTSTART:20250303T090000Z");
  ASSERT_TRUE(Answer(1, first));
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", "RECURRENCE-ID:20250310T090000Z\nDTSTART:20250310T090000Z")));
  // Answering an occurrence again replaces the stored one, even while there is no series that it
  // could belong to.
  ASSERT_TRUE(Answer(3, first));
  EXPECT_EQ(CountInMarch(), 2u);
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  // The series fills in 17 and 24 March; the two occurrences already stored stand in for its own
  // dates and are not counted twice.
  EXPECT_EQ(CountInMarch(), 4u);
}

TEST_F(MeetingMailsTest, AChangedOccurrenceAcceptedAnewIsNotExcluded) {
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  std::string moved;
  for (const char* sequence : {"2", "3"}) {
    moved = MakeCalendar("REQUEST",
                         "RECURRENCE-ID:20250310T090000Z\nDTSTART:20250311T120000Z\nSEQUENCE:" + std::string(sequence));
    ASSERT_TRUE(Receive("boss@example.com", moved));
  }
  EXPECT_EQ(CountInMarch(), 4u);
  ASSERT_TRUE(Answer(1, moved));
  EXPECT_EQ(CountInMarch(), 4u);
  std::vector<ical::EventPtr> events;
  ASSERT_TRUE(provider_->GetEventsByUid(account_->account().id, "m", &events));
  // One row for the series and one for the moved occurrence. The occurrence replaces its date
  // through its RECURRENCE-ID, so that date must not be in the exclusion list as well.
  ASSERT_EQ(events.size(), 2u);
  for (const ical::EventPtr& event : events) EXPECT_TRUE(event->ExDate.empty()) << event->ExDate.front();
}

// It must not vanish before the user has read of it: at home, and on his phone, which has it from the server.
TEST_F(MeetingMailsTest, AChangedMeetingStaysAndWaitsForAnAnswer) {
  const int64_t account = account_->account().id;
  // Reads the full event anew each time, through the Id found by its Uid. It uses EXPECT because
  // ASSERT returns without a value and cannot stand in a lambda that returns one; the Id 0 avoids
  // reading from an empty list.
  const auto read = [&] {
    std::vector<ical::EventPtr> events;
    EXPECT_TRUE(provider_->GetEventsByUid(account, "m", &events));
    EXPECT_EQ(events.size(), 1u);
    ical::Event event{.Id = events.empty() ? 0 : events[0]->Id};
    EXPECT_TRUE(provider_->GetEvent(&event));
    return event;
  };
  const std::string first = "DTSTAMP:20250201T000000Z\nDTSTART:20250303T090000Z\nDTEND:20250303T100000Z\n";
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", first + "LOCATION:Room 7\nSEQUENCE:1")));
  ical::Event event = read();
  ASSERT_EQ(event.alarms.size(), 1u) << "the user's own usual one";
  EXPECT_EQ(event.alarms[0].Timestamp, -600);
  // Differs from the usual -600, so that the check after the change can tell a kept alarm from a
  // newly made one.
  event.alarms[0].Timestamp = -1200;
  event.HRef = "/c/own.ics";
  ASSERT_TRUE(provider_->SaveEvent(&event, false));

  const std::string changed = MakeCalendar(
      "REQUEST",
      "DTSTAMP:20250202T000000Z\nDTSTART:20250304T120000Z\nDTEND:20250304T130000Z\nLOCATION:Room 8\nSEQUENCE:2");
  ASSERT_TRUE(Receive("stranger@example.com", changed));
  EXPECT_EQ(read().DTStart, event.DTStart);
  // The second arrival finds the meeting already changed. It must not take that state for the
  // earlier one, or GetBefore would below name 4 March and Room 8.
  for (int i = 0; i < 2; ++i) ASSERT_TRUE(Receive("boss@example.com", changed));
  const ical::Event open = read();
  EXPECT_EQ(ical::FormatUtc(open.DTStart), "20250304T120000Z");
  // 1 means that the meeting waits for the user's answer; accepting it sets 0 again.
  EXPECT_EQ(open.SelfAttendeeStatus, 1);
  EXPECT_EQ(std::pair(open.Id, open.HRef), std::pair(event.Id, event.HRef)) << "it is the same file on the server";
  EXPECT_TRUE(open.Dirty);
  ASSERT_EQ(open.alarms.size(), 1u);
  EXPECT_EQ(open.alarms[0].Timestamp, -1200);
  const std::string before = CalendarAppStorage(account).GetBefore(open, "boss@example.com");
  // The start at 09:00 UTC reads 10:00 here, so the expected text depends on the tests running in
  // a zone one hour ahead of UTC in March.
  EXPECT_EQ(before, "2025-3-3 周一 10:00～11:00\nRoom 7\n");

  ASSERT_TRUE(Answer(1, changed));
  EXPECT_EQ(read().SelfAttendeeStatus, 0);
  EXPECT_EQ(CalendarAppStorage(account).GetBefore(open, "boss@example.com"), before) << "the card still says it";
  ASSERT_TRUE(Receive("boss@example.com", changed));
  EXPECT_EQ(read().SelfAttendeeStatus, 0) << "the same mail once more is no change";
}

TEST_F(MeetingMailsTest, WhatTheServerCallsAForgeryChangesNothingBeforeTheUserTrustsIt) {
  const auto count_replies = [&] {
    std::vector<CalendarReply> replies;
    EXPECT_TRUE(account_->calendar_reply_provider()->GetReplies("m", 1, &replies));
    return replies.size();
  };
  ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  const size_t replies = count_replies();  // his own
  // Lies in April, so that applying either the cancellation or the changed invitation would lower
  // the count for March.
  const std::string later = "DTSTAMP:20250202T000000Z\nDTSTART:20250401T090000Z\nSEQUENCE:2";
  const std::string cancel = MakeCalendar("CANCEL", later);
  ASSERT_TRUE(Receive("boss@example.com", cancel, true));
  ASSERT_TRUE(Receive("boss@example.com", MakeCalendar("REQUEST", later), true));
  // Has sequence 1, the one that count_replies asks for, so a stored reply would raise the number.
  ASSERT_TRUE(Receive("bo@example.com",
                      MakeCalendar("REPLY", "SEQUENCE:1\nATTENDEE;PARTSTAT=DECLINED:mailto:bo@example.com"), true));
  EXPECT_EQ(CountInMarch(), 4u);
  EXPECT_EQ(count_replies(), replies);

  auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->Froms = {"", "boss@example.com"};
  mail->contents = {MakePart(cancel)};
  entity::SetForged(true, mail.get());
  ASSERT_TRUE(storage::SaveMail(account_, mail));
  // The mail is named by its account and LocalId, so it has to be saved first. Trusting it applies
  // the cancellation that was held back until then.
  ASSERT_TRUE(TrustMeetingMail({account_->account().id, mail->meta->LocalId}));
  EXPECT_EQ(CountInMarch(), 0u);
}

// What the cards go by.
TEST_F(MeetingMailsTest, UpdatesAreThoseOfOneOccurrenceAndOfItsOrganiser) {
  // Tells whether a card with these lines would find an update. Nothing is accepted in this test,
  // so updates are recorded even for meetings that the calendar does not hold.
  const auto has_update = [&](const std::string& lines) {
    ical::Calendar card;
    EXPECT_TRUE(card.Parse(MakeCalendar("REQUEST", lines)));
    storage::MeetingStat update;
    return account_->calendar_reply_provider()->GetUpdate(GetMeetingKey(*card.events.at(0)), &update);
  };
  const std::string second = "RECURRENCE-ID:20250310T090000Z\nDTSTART:20250310T090000Z\n";
  const std::string cancel = MakeCalendar("CANCEL", second + "SEQUENCE:2");
  std::string forged = cancel;
  forged.replace(forged.find("boss@"), 5, "evil@");
  // Two ways to fail: first a stranger names the true organiser, then he names himself. The second
  // must not be found under the key of the boss's meeting.
  ASSERT_TRUE(Receive("evil@example.com", cancel));
  ASSERT_TRUE(Receive("evil@example.com", forged));
  EXPECT_FALSE(has_update(second));
  ASSERT_TRUE(Receive("boss@example.com", cancel));
  EXPECT_TRUE(has_update(second));
  EXPECT_FALSE(has_update(series_));
  EXPECT_FALSE(has_update("RECURRENCE-ID:20250317T090000Z\nDTSTART:20250317T090000Z\n"));
}

TEST_F(MeetingMailsTest, WhereMeetingsGo) {
  EXPECT_FALSE(Answer(1, MakeCalendar("CANCEL", series_)));
  EXPECT_FALSE(Answer(1, "no calendar"));
  ASSERT_TRUE(provider_->DeleteAccountCalendars(account_->account().id));
  EXPECT_FALSE(Answer(1, MakeCalendar("REQUEST", series_)));  // no calendar to write to
  ical::CalendarMeta local;
  local.Privileges = storage::kLocalCalendar;
  ASSERT_TRUE(provider_->AddCalendar(&local));
  // With the account's calendars gone, the local calendar takes the meeting, and the second answer
  // does not double it.
  for (int i = 0; i < 2; ++i) ASSERT_TRUE(Answer(1, MakeCalendar("REQUEST", series_)));
  EXPECT_EQ(CountInMarch(), 4u);
  const int64_t first = AddCalendar(account_->account().id), last = AddCalendar(account_->account().id);
  EXPECT_GT(last, first);
  // With no primary calendar marked, the one with the lower Id is chosen, ahead of the local one.
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), first);
  std::vector<ical::CalendarMetaPtr> calendars;
  ASSERT_TRUE(provider_->GetCalendars(account_->account().id, storage::RowScope::kLive, &calendars));
  for (const ical::CalendarMetaPtr& calendar : calendars) {
    // Assigned for each calendar, so that exactly one is primary.
    calendar->IsPrimary = calendar->Id == last;
    ASSERT_TRUE(provider_->UpdateCalendar(*calendar));
  }
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), last);
  // The user is to see them.
  ASSERT_TRUE(provider_->SetCalendarVisible(last, false));
  // Visibility goes before the primary mark, so the first calendar is chosen while the primary one
  // is hidden.
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), first);
  // His other devices are, too.
  ASSERT_TRUE(provider_->SetCalendarVisible(first, false));
  // With both hidden, the primary one is chosen again and not the visible local calendar, which
  // belongs to no server.
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), last);
  ASSERT_TRUE(account_->config_provider()->Set("EnableCalendar", false));
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), local.Id);
  ASSERT_TRUE(account_->config_provider()->Set("EnableCalendar", true));
  // An empty calendar configuration has the same effect as switching the calendar off: meetings go
  // to the local one.
  ASSERT_TRUE(account_->config_provider()->SetCalendarConfig(std::make_shared<entity::CalendarConfig>()));
  EXPECT_EQ(CalendarAppStorage::GetDefaultCalendarId(account_->account().id, provider_), local.Id);
}

TEST_F(MeetingMailsTest, AMovedMeetingHasANewNumberWhereItIsTheUsersOwn) {
  const int64_t calendar = AddCalendar(account_->account().id);
  std::string address;
  ASSERT_TRUE(storage::GetAccountConfigProvider(account_->account().id)->GetEmail(&address));
  // The expected number after the move is 3 if the user is the organiser and 2 if the boss is.
  // Only the organiser may count up the sequence of a meeting.
  for (const auto& [organizer, number] : {std::pair(address, 3), {"boss@example.com", 2}}) {
    ical::Event event = MakeEvent(calendar,
                                  "SEQUENCE:2\nDTSTAMP:20250101T000000Z\nDTSTART:20250312T090000Z\n"
                                  "DTEND:20250312T100000Z\nATTENDEE:mailto:bert@example.com\n"
                                  "ORGANIZER:mailto:" +
                                      organizer);
    ASSERT_TRUE(provider_->SaveEvent(&event, false));
    event.Summary = "Plans";
    ASSERT_TRUE(provider_->SaveEvent(&event, true));
    // A new title alone does not raise the number, even for the organiser. The move by 1800
    // seconds, to 09:30, does.
    EXPECT_EQ(event.sequence, 2);
    event.DTStart += 1800;
    ASSERT_TRUE(provider_->SaveEvent(&event, true));
    EXPECT_EQ(event.sequence, number) << organizer;
    // The DTSTAMP is renewed together with the number, so the old one is still in the raw text
    // exactly where the number has stayed 2.
    EXPECT_EQ(event.Raw.contains("DTSTAMP:20250101T000000Z"), number == 2);
    EXPECT_TRUE(event.Raw.contains("SEQUENCE:" + std::to_string(number)));
  }
}

TEST_F(MeetingMailsTest, Replies) {
  const auto reply = [](const std::string& guests) {
    return MakeCalendar("REPLY", "SEQUENCE:1\nDTSTART:20250303T090000Z\n" + guests);
  };
  const std::string bo = "ATTENDEE;PARTSTAT=TENTATIVE:mailto:bo@example.com";
  ASSERT_TRUE(Receive("bo@example.com", reply(bo)));
  // From another of his addresses.
  ASSERT_TRUE(Receive("mo@home.example", reply("ATTENDEE;PARTSTAT=ACCEPTED:mailto:mo@example.com")));
  // Lists two attendees, and the sender's address picks the second one, again without regard to
  // case.
  ASSERT_TRUE(Receive("al@example.com", reply(bo + "\nATTENDEE;PARTSTAT=DECLINED:mailto:Al@example.com")));
  // Neither attendee matches the sender. The reply is stored as the fourth row but adds nothing to
  // the counts: mo has accepted, Al has declined and bo is tentative.
  ASSERT_TRUE(Receive("stranger@example.com", reply(bo + "\nATTENDEE;PARTSTAT=DECLINED:mailto:cy@example.com")));
  std::vector<CalendarReply> replies;
  ASSERT_TRUE(account_->calendar_reply_provider()->GetReplies("m", 1, &replies));
  ASSERT_EQ(replies.size(), 4u);
  int accepted = 0, declined = 0, tentative = 0;
  CountMeetingReplies(replies, &accepted, &declined, &tentative);
  EXPECT_EQ(std::tuple(accepted, declined, tentative), std::tuple(1, 1, 1));
  // Bo's two rows differ in case but count once, by the row listed first. By his other row he and
  // al would fall under the same answer, and the counts could not be 1 and 1. The variables still
  // hold 1, 1, 1, so a tentative count of 0 also shows that they are set anew and not added to.
  replies = {{3, 2, "m", 1, "Bo@example.com"}, {2, 3, "m", 1, "bo@example.com"}, {1, 3, "m", 1, "al@example.com"}};
  CountMeetingReplies(replies, &accepted, &declined, &tentative);
  EXPECT_EQ(std::tuple(accepted, declined, tentative), std::tuple(1, 1, 0));
}

}  // namespace
}  // namespace shared
