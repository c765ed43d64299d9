/*
 * Tests how a meeting invitation is answered, from the iCalendar text through the mail to the
 * whole flow. The first tests call MakeMeetingReplyText and MakeMeetingReplyMail directly and
 * parse what they return. The flow tests store mails in a client's database, reply through the
 * scheduler, and compare three results: the events in the calendar, the JSON of the meeting card
 * and the mails that a local SMTP server receives. Many cases turn on who may speak for whom, so
 * sender, organiser and attendee often differ on purpose.
 */
#include "engine/calendar/meeting_reply_flow_scheduler.h"
#include "engine/calendar/meeting_reply_mail.h"
#include "engine/frame/flow_manager.h"
#include "engine/pages/meeting_card.h"
#include "entity/part_kinds.h"
#include "platform/base/time.h"
#include "shared/json.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/peers/server.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

const std::string kInvitation =
    "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:m\r\nSEQUENCE:3\r\n"
    "DTSTART:20300107T090000Z\r\nDTEND:20300107T100000Z\r\nSUMMARY:Plans\r\nX-ROOM:12\r\n"
    "ORGANIZER;CN=Boss:mailto:boss@example.com\r\nATTENDEE;PARTSTAT=ACCEPTED:mailto:bert@example.com\r\n"
    "ATTENDEE;CN=Anna;PARTSTAT=NEEDS-ACTION:mailto:Anna@example.org\r\nATTENDEE:mailto:carl@example.com\r\n"
    "END:VEVENT\r\nEND:VCALENDAR\r\n";

ical::Event ReadEvent(const std::string& text, int32_t method) {
  ical::Calendar calendar;
  EXPECT_TRUE(calendar.Parse(text)) << text;
  EXPECT_EQ(calendar.method, method);
  // EXPECT lets the function go on after a failed parse, so a text without events gives an empty
  // event and front() is not called on an empty list.
  return calendar.events.empty() ? ical::Event() : *calendar.events.front();
}

TEST(MeetingReplyTextTest, SaysOnlyWhatTheUserSays) {
  for (const auto& [reply, status] :
       {std::pair(MeetingReply::kAccept, 2), {MeetingReply::kDecline, 3}, {MeetingReply::kMaybe, 4}}) {
    const std::string text = MakeMeetingReplyText(kInvitation, kUser, reply);
    const ical::Event event = ReadEvent(text, 2);
    ASSERT_EQ(event.attendees.size(), 1u);
    EXPECT_EQ(event.attendees[0].Email, "Anna@example.org");  // as the organiser knows her
    EXPECT_EQ(event.attendees[0].Status, status);
    // An answer keeps the number of the invitation; only the cancellation below counts it up, from
    // 3 to 4.
    EXPECT_EQ(event.sequence, 3);
    EXPECT_NE(text.find("X-ROOM:12"), text.npos);
  }
  // Li is not among the three attendees. The answer then names the user's own address in place of
  // one from the list.
  const ical::Event by_list = ReadEvent(MakeMeetingReplyText(kInvitation, "li@example.org", MeetingReply::kAccept), 2);
  ASSERT_EQ(by_list.attendees.size(), 1u);
  EXPECT_EQ(by_list.attendees[0].Email, "li@example.org");

  const ical::Event cancelled = ReadEvent(MakeMeetingReplyText(kInvitation, kUser, MeetingReply::kCancel), 3);
  EXPECT_EQ(cancelled.sequence, 4);
  EXPECT_EQ(cancelled.Status, 3);
  // Unlike an answer, which names one attendee, a cancellation keeps all three and gives each of
  // them status 3, Bert's acceptance included.
  ASSERT_EQ(cancelled.attendees.size(), 3u);
  for (const ical::Attendee& attendee : cancelled.attendees) EXPECT_EQ(attendee.Status, 3);
  EXPECT_EQ(MakeMeetingReplyText("no calendar", kUser, MeetingReply::kAccept), "");
}

// Programs of organisers take no word from anybody else, whoever the user is for the server that sends.
TEST(MeetingReplyTextTest, ComesFromTheAddressThatWasInvited) {
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kImap;
  account.meta.email = account.config.Email = kUser;
  auto server = std::make_shared<entity::SMTPServerConfig>();
  server->user = "relay@hoster.example";
  account.config.SMTPServerConfig = server;
  auto settings = std::make_shared<entity::WebMailSettings>();
  settings->senders = {{.address = {"Ann", "ann@example.org"}}};
  account.config.WebMailSettings = settings;
  const std::shared_ptr<entity::Mail> invitation = test::MakeIMAPMail(7, "Plans");
  invitation->meta->Froms.mail = "boss@example.com";
  invitation->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
  invitation->contents[0]->ContentType = entity::kCalendarBody;
  // The first three are found through the account's address, the login of the SMTP server and a
  // configured sender. The sender is spelt as the account has it and the attendee as the
  // invitation has it, as in relay and Relay. The team's address matches none of them, so both
  // fall back to the account's own.
  for (const auto& [invited, sender, attendee] :
       {std::tuple("Anna@example.org", kUser, "Anna@example.org"),
        {"Relay@hoster.example", "relay@hoster.example", "Relay@hoster.example"},
        {"ann@example.org", "ann@example.org", "ann@example.org"},
        {"team@example.org", kUser, kUser}}) {
    std::string text = kInvitation;
    text.replace(text.find("Anna@example.org"), 16, invited);
    invitation->contents[0]->OrigBody = std::make_shared<std::string>(text);
    const std::shared_ptr<entity::Mail> answer = MakeMeetingReplyMail(account, *invitation, MeetingReply::kAccept);
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->meta->Froms.mail, sender);
    const ical::Event event = ReadEvent(*answer->GetCalendarContent()->OrigBody, ical::kReply);
    ASSERT_EQ(event.attendees.size(), 1u);
    EXPECT_EQ(event.attendees[0].Email, attendee);
  }
}

class MeetingReplyFlowTest : public testing::Test {
 protected:
  // The user must exist on the server before the client adds the account with that login. The
  // calendar belongs to the account, since CountEvents looks only at the events of this account.
  void SetUp() override {
    server_.AddUser(kUser, "secret");
    client_.emplace(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret", &sending_);
    ASSERT_TRUE(client_->OnDb([&] {
      ical::CalendarMeta calendar{.AccountId = account_, .Privileges = 0x0A};
      return storage::GetCalendarProvider()->AddCalendar(&calendar);
    }));
  }

  // Every stored mail gets the same RemoteId and MessageId, so tests tell mails apart by the
  // returned LocalId alone. An empty calendar text leaves out the calendar part.
  int64_t StoreInvitation(const std::string& subject, const std::string& from, const std::string& calendar) {
    const std::shared_ptr<entity::Mail> mail = test::MakeIMAPMail(account_, subject);
    mail->meta->Mailbox = "INBOX";
    mail->meta->RemoteId = "5";
    mail->meta->MessageId = "invitation@example.com";
    mail->meta->Froms.mail = from;
    if (!calendar.empty()) {
      mail->contents.push_back(entity::CreateMailContentForAccountType(entity::kImap));
      mail->contents.back()->ContentType = 2;
      mail->contents.back()->OrigBody = std::make_shared<std::string>(calendar);
    }
    EXPECT_TRUE(client_->OnDb([&] { return storage::SaveMail(mail); }));
    return mail->meta->LocalId;
  }
  bool Reply(int64_t mail, MeetingReply reply) {
    auto* const scheduler = FlowManager::GetInstance()->Get<MeetingReplyFlowScheduler>();
    // Both requests are made before either is waited for, so the second arrives while the first
    // may still run. Both callbacks must come and say the same; that only one mail is sent is
    // checked by the callers through AwaitMails.
    const auto first = client_->Expect<MeetingReplyCallback>(), second = client_->Expect<MeetingReplyCallback>();
    scheduler->Reply(account_, mail, reply, first);
    scheduler->Reply(account_, mail, reply, second);  // a double click
    const bool done = std::get<0>(first.Wait());
    EXPECT_EQ(std::get<0>(second.Wait()), done);
    return done;
  }
  // When the time is over it returns what has come, even if that is less than asked for, so
  // callers check the size before they use an index.
  std::vector<test::ReceivedMail> AwaitMails(size_t count) {
    test::RunUntil([&] { return sending_.mails().size() >= count; }, 20000);
    return sending_.mails();
  }
  size_t CountEvents() {
    return client_->OnDb([&] {
      std::vector<ical::EventPtr> events;
      // "m" is the UID in kInvitation. Mails made from that text all name the same meeting,
      // whoever sends them.
      storage::GetCalendarProvider()->GetEventsByUid(account_, "m", &events);
      return events.size();
    });
  }

  // -1 stands for a value that the card does not have, so it cannot be taken for a real status or
  // for an update of 0.
  int ReadCard(int64_t mail, const char* value) { return ReadCard(mail).Get(value, -1); }
  // The addresses are those that count as the user's own. They decide whether the card treats him
  // as the organiser, which lets a test look at the same mail as Anna or as the boss.
  shared::Json ReadCard(int64_t mail, const std::vector<std::string>& addresses = {kUser}) {
    return shared::JsonRead(client_->OnDb([&] { return LoadMeetingCard(account_, mail, addresses); }));
  }

  // Members are destroyed in reverse order, so the client goes first, while its folder and both
  // servers still exist. The SMTP server is built from server_ and has to follow it.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  const test::SmtpServer sending_{server_};
  std::optional<test::Client> client_;
  int64_t account_ = 0;
};

TEST_F(MeetingReplyFlowTest, TheCalendarAndTheOrganiserHearIt) {
  const int64_t invitation = StoreInvitation("Plans", "desk@example.com", kInvitation);  // who has passed it on
  EXPECT_EQ(ReadCard(invitation, "status"), 1);                                          // open
  // The fallback is the opposite of what is expected, so a card without the field fails as well.
  EXPECT_FALSE(ReadCard(invitation).Get("isOrganizer", true));
  EXPECT_TRUE(ReadCard(invitation, {kUser, "Boss@example.com"}).Get("isOrganizer", false)) << "who sends by that name";
  ASSERT_TRUE(Reply(invitation, MeetingReply::kAccept));
  EXPECT_EQ(CountEvents(), 1u);
  EXPECT_EQ(shared::JsonWrite(*ReadCard(invitation).Find("before")), "{}") << "nobody has changed it";
  EXPECT_EQ(ReadCard(invitation, "status"), 2);
  EXPECT_FALSE(ReadCard(invitation).Find("another"));
  ASSERT_TRUE(Reply(invitation, MeetingReply::kDecline));
  // Declining after an acceptance takes the event out of the calendar again.
  EXPECT_EQ(CountEvents(), 0u);
  EXPECT_EQ(ReadCard(invitation, "status"), 3);
  const std::vector<test::ReceivedMail> mails = AwaitMails(2);
  ASSERT_EQ(mails.size(), 2u);  // one for each answer, whatever the clicks
  EXPECT_EQ(mails[0].recipients, std::vector<std::string>{"boss@example.com"});
  for (const char* text : {"Subject: Accepted: Plans", "In-Reply-To: <invitation@example.com>", "method=REPLY",
                           "anna<anna@example.org> has accepted the meeting."}) {
    EXPECT_NE(mails[0].data.find(text), std::string::npos) << text << "\n" << mails[0].data;
  }
  EXPECT_NE(mails[1].data.find("Subject: Declined: Plans"), std::string::npos);

  const int64_t own = StoreInvitation("Plans", kUser, kInvitation);
  ASSERT_TRUE(Reply(own, MeetingReply::kCancel));
  EXPECT_EQ(ReadCard(own, "update"), 1);  // cancelled
  const test::ReceivedMail cancellation = AwaitMails(3).back();
  // Of the three attendees only Bert is written to: Anna is the one who cancels, and Carl has no
  // PARTSTAT in the invitation.
  EXPECT_EQ(cancellation.recipients, std::vector<std::string>{"bert@example.com"});
  EXPECT_NE(cancellation.data.find("method=CANCEL"), std::string::npos);
}

// And the organiser does not hear that the user declines his meeting, nor does its card say so.
TEST_F(MeetingReplyFlowTest, AStrangerWhoNamesAMeetingHearsTheAnswerHimself) {
  const int64_t genuine = StoreInvitation("Plans", "boss@example.com", kInvitation);
  ASSERT_TRUE(Reply(genuine, MeetingReply::kAccept));
  // The text still names the boss as organiser and has the UID of the accepted meeting; only the
  // sender differs. The card marks this with "another".
  const int64_t forged = StoreInvitation("More plans", "evil@example.com", kInvitation);
  EXPECT_TRUE(ReadCard(forged).Find("another"));
  ASSERT_TRUE(Reply(forged, MeetingReply::kDecline));
  // The accepted event stays although the mail that was declined has the same UID.
  EXPECT_EQ(CountEvents(), 1u);
  const std::vector<test::ReceivedMail> mails = AwaitMails(2);
  ASSERT_EQ(mails.size(), 2u);
  // In the test above, with no such meeting in the calendar yet, the answer to a passed-on
  // invitation went to the organiser. Here the meeting is already known from the boss, so the
  // answer goes to the sender.
  EXPECT_EQ(mails[1].recipients, std::vector<std::string>{"evil@example.com"});
  EXPECT_EQ(ReadCard(forged, "status"), 3);

  // This time the stranger names himself as organiser, still under the UID of the boss's meeting.
  // Both names have five characters up to the @, so the rest of the text keeps its place.
  std::string own = kInvitation;
  own.replace(own.find("boss@"), 5, "evil@");
  ASSERT_TRUE(Reply(StoreInvitation("His plans", "evil@example.com", own), MeetingReply::kDecline));
  // His answers come back in the folder of sent mails, and the stranger gives one in his name.
  for (const auto& [from, to, invitation] : {std::tuple(kUser, "evil@example.com", kInvitation),
                                             {kUser, "evil@example.com", own},
                                             {"evil@example.com", "boss@example.com", kInvitation}}) {
    const std::shared_ptr<entity::Mail> sent = test::MakeIMAPMail(account_, "Declined");
    sent->meta->Froms.mail = from;
    sent->meta->Tos = std::vector<entity::MailAddress>{{"", to}};
    // A minute ahead of the clock, so the answer is later than the acceptance and is not passed
    // over merely for its age.
    sent->meta->OrigDate = platform::NowMs() + 60'000;
    sent->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    sent->contents[0]->ContentType = 2;
    sent->contents[0]->OrigBody =
        std::make_shared<std::string>(MakeMeetingReplyText(invitation, kUser, MeetingReply::kDecline));
    ASSERT_TRUE(client_->OnDb([&] { return shared::SaveCalendarHelper({sent}, account_); }));
  }
  // None of the three declining answers has touched the acceptance: two went to the stranger, and
  // the third was not sent by the user.
  EXPECT_EQ(ReadCard(genuine, "status"), 2);
}

TEST_F(MeetingReplyFlowTest, NobodySpeaksForAGuestWhoHasAnswered) {
  const int64_t own = StoreInvitation("Plans", "boss@example.com", kInvitation);
  // The answers are stored one after another and the counts are those after each step. Anna's own
  // refusal turns 1 and 0 into 0 and 1; the two later mails leave that as it is. Bert is accepted
  // in the invitation and yet is not counted, or the accepted ones could not fall to 0.
  const struct {
    const char *sender, *guest;
    MeetingReply reply;
    int accepted, declined;
  } answers[] = {{"anna@home.example", kUser, MeetingReply::kAccept, 1, 0},  // from another of her addresses
                 {kUser, kUser, MeetingReply::kDecline, 0, 1},
                 {"evil@example.com", kUser, MeetingReply::kAccept, 0, 1},
                 {"evil@example.com", "friend@example.com", MeetingReply::kAccept, 0, 1}};  // whom nobody has invited
  for (int64_t time = platform::NowMs(); const auto& answer : answers) {
    const std::shared_ptr<entity::Mail> mail = test::MakeIMAPMail(account_, "Answer");
    mail->meta->Froms.mail = answer.sender;
    mail->meta->Tos = std::vector<entity::MailAddress>{{"", "boss@example.com"}};
    // Each answer is a minute later than the one before, so the stranger's is the newest word on
    // Anna and still does not replace hers.
    mail->meta->OrigDate = time += 60'000;
    mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    mail->contents[0]->ContentType = entity::kCalendarBody;
    mail->contents[0]->OrigBody =
        std::make_shared<std::string>(MakeMeetingReplyText(kInvitation, answer.guest, answer.reply));
    ASSERT_TRUE(client_->OnDb([&] { return shared::SaveCalendarHelper({mail}, account_); }));
    // The card is read with the boss's address as the user's own, because it is his meeting that
    // gets the replies.
    const shared::Json card = ReadCard(own, std::vector<std::string>{"boss@example.com"});
    EXPECT_EQ(card.Find("replies")->Get("accepted", -1), answer.accepted) << answer.sender;
    EXPECT_EQ(card.Find("replies")->Get("declined", -1), answer.declined) << answer.sender;
  }
}

// As a calendar service does for its users.
TEST_F(MeetingReplyFlowTest, WhoeverHasSentTheAcceptedInvitationCancelsIt) {
  std::string cancellation = kInvitation;
  cancellation.replace(cancellation.find("REQUEST"), 7, "CANCEL");
  cancellation.replace(cancellation.find("SEQUENCE:3"), 10, "SEQUENCE:4");
  const int64_t invitation = StoreInvitation("Plans", "service@example.com", kInvitation);
  ASSERT_TRUE(Reply(invitation, MeetingReply::kAccept));
  // The same text comes from two senders, neither of whom is the organiser it names. The stranger
  // comes first, so that the event is still there to be spared; then the address that sent the
  // accepted invitation removes it.
  for (const auto& [sender, cancels] : {std::pair("evil@example.com", false), {"service@example.com", true}}) {
    const int64_t mail = StoreInvitation("Cancelled", sender, cancellation);
    const auto load = [&] { return shared::SaveCalendarHelper({storage::LoadFullMail(account_, mail)}, account_); };
    ASSERT_TRUE(client_->OnDb(load));
    EXPECT_EQ(CountEvents(), cancels ? 0u : 1u);
    EXPECT_EQ(ReadCard(mail).Get("byOrganizer", !cancels), cancels);
    EXPECT_EQ(ReadCard(invitation, "update"), cancels ? 1 : 0);
  }
}

// Many services do not count their cancellations.
TEST_F(MeetingReplyFlowTest, ACancellationMayHaveTheNumberOfItsInvitation) {
  const int64_t invitation = StoreInvitation("Plans", "boss@example.com", kInvitation);
  ASSERT_TRUE(Reply(invitation, MeetingReply::kAccept));
  std::string cancellation = kInvitation;
  cancellation.replace(cancellation.find("REQUEST"), 7, "CANCEL");
  // The number stays 3; apart from the method, the only difference is a DTSTAMP, which the
  // invitation does not have.
  cancellation.replace(cancellation.find("SEQUENCE:3"), 10, "SEQUENCE:3\r\nDTSTAMP:20300101T000000Z");
  const int64_t mail = StoreInvitation("Cancelled", "boss@example.com", cancellation);
  const auto load = [&] { return shared::SaveCalendarHelper({storage::LoadFullMail(account_, mail)}, account_); };
  ASSERT_TRUE(client_->OnDb(load));
  EXPECT_EQ(CountEvents(), 0u);
  EXPECT_EQ(ReadCard(invitation, "update"), 1);
}

TEST_F(MeetingReplyFlowTest, EverybodyGetsAnAnswer) {
  // A mail id that is not stored and a text that cannot be parsed both have to end in the callback
  // with false, or Reply would wait in vain.
  EXPECT_FALSE(Reply(4711, MeetingReply::kAccept));  // it is gone
  EXPECT_FALSE(Reply(StoreInvitation("Torn", "boss@example.com", "BEGIN:"), MeetingReply::kAccept));
  EXPECT_TRUE(Reply(StoreInvitation("Nobody", "", kInvitation), MeetingReply::kAccept));           // to write to
  EXPECT_TRUE(Reply(StoreInvitation("In words", "boss@example.com", ""), MeetingReply::kAccept));  // no calendar part
  EXPECT_EQ(AwaitMails(1).size(), 1u);
}

}  // namespace
}  // namespace qx
