/*
 * Drives a mail from the writer through drafts and outbox to an SMTP server and on to the folder
 * of sent mails, with a client on a temporary profile and mail servers run by the test. The common
 * path is Write, then ToOutbox, then SendMail, whose report ends the wait; Send joins the last
 * two. Tests of failures put a scripted server in place of the usual one, or end, kill or restart
 * the client on the same profile. They then compare what the client stored with what the servers
 * received, so that a lost mail shows as well as one sent twice. Much of the work goes on after a
 * callback, which is why many checks wait for a value with Becomes or RunUntil.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <map>

#include "engine/accounts/account_life_span.h"
#include "engine/application/startup_state.h"
#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/sending/send_failure.h"
#include "engine/sending/sent_auto_save_manager.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ids.h"
#include "platform/crypto/crypto.h"
#include "platform/files/path.h"
#include "storage/base/connection.h"
#include "storage/calendar/calendar_app_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contact_address_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/imap_relay.h"
#include "tests/peers/server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";
constexpr const char* kDrafts = "&g0l6P3ux-";  // as the client makes it

class SendMailFlowTest : public testing::Test {
 protected:
  void SetUp() override { server_.AddUser(kUser, "secret"); }
  // The windows are global and hold lambdas that refer to locals of a test, so they must be
  // emptied before the next test runs.
  void TearDown() override { GetSendFailureWindows() = {}; }

  // Builds a mail in memory and stores nothing. The account must exist already, because its kind
  // is read from the cache. The result is not const, so a test can add to it before it is saved.
  std::shared_ptr<entity::Mail> Write(int64_t account, const std::string& subject) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account;
    mail->meta->account_kind = cache::GetAccountMeta(account)->type;
    mail->meta->Subject = subject;
    mail->meta->Froms.mail = kUser;
    mail->meta->Tos = std::vector<entity::MailAddress>{{"Bert", "bert@example.com"}};
    // This blind copy makes two recipients of one visible address. It must reach the envelope and
    // the contacts but not appear in the text that is sent.
    mail->meta->Bccs = std::vector<entity::MailAddress>{{"", "secret@example.com"}};
    mail->contents = {entity::CreateMailContentForAccountType(mail->meta->account_kind)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
    return mail;
  }
  // Returns the mail as the callback hands it over, not the one that was passed in. Sending works
  // with this stored one, whose LocalId tells it from others in the outbox.
  entity::MailPtr ToOutbox(test::Client* client, const entity::MailPtr& mail,
                           const WriteMailAssociation& association = {}) {
    const auto saved = client->Expect<WriteMailCallback>();
    SaveMailToOutbox(mail, association, saved);
    const entity::MailPtr stored = std::get<0>(saved.Wait());
    EXPECT_TRUE(stored);
    return stored;
  }
  // The errors of the report: "", or "sender's code" for each mail.
  std::string Send(test::Client* client, const entity::MailPtr& mail, const WriteMailAssociation& association = {}) {
    // The answer has to be set up before SendMail is called, as it is the callback that takes the
    // report.
    const auto reported = client->Expect<SendReportCallback>();
    SendMail(ToOutbox(client, mail, association), association, {}, reported);
    std::string text;
    for (const SendMailResult& result : std::get<0>(reported.Wait())) {
      // Results are joined without a separator, so a test with a single mail compares with "sent"
      // or, for a mail that is too large, with "SMTP 53".
      text += result.error ? result.error->domain + " " + std::to_string(result.error->code) : "sent";
    }
    return text;
  }
  // Changes a copy of the settings and puts it in place of the old object. Whoever still holds the
  // old pointer goes on with settings that do not change under him.
  static void ChangeSending(int64_t account, const std::function<void(entity::SMTPServerConfig* config)>& change) {
    cache::ChangeAccount(account, [&](entity::AccountInfo* info) {
      auto config = std::make_shared<entity::SMTPServerConfig>(*info->config.SMTPServerConfig);
      change(config.get());
      info->config.SMTPServerConfig = config;
    });
  }
  // Puts a blank after each subject, the last one included: two mails may give "taken refused "
  // and an empty folder gives "". The order is that of ReadStoredMails.
  std::string Subjects(test::Client* client, int64_t account, const std::string& mailbox) {
    std::string text;
    for (const entity::MailMetaPtr& mail : client->ReadStoredMails(account, mailbox)) text += mail->Subject + " ";
    return text;
  }
  // How many addresses the account has among the recent and among the local contacts.
  static std::pair<int, int> CountContacts(test::Client* client, int64_t account) {
    return client->OnDb([account] {
      const auto count = [account](storage::ContactAddressProvider* provider) -> int {
        std::vector<entity::ContactAddress> rows;
        provider->ReadAll(&rows);
        // A set, because an address with several rows counts once.
        std::set<std::string> addresses;
        for (const entity::ContactAddress& row : rows) {
          if (row.AccountId == account) addresses.insert(row.Email);
        }
        return addresses.size();
      };
      const storage::ContactsStorage* const contacts = storage::ContactsStorage::GetInstance();
      return std::pair(count(contacts->recent_contact_provider()), count(contacts->local_contact_provider()));
    });
  }
  // To a meeting of the user's own, for which he has a calendar.
  static void AddInvitation(test::Client* client, entity::Mail* mail) {
    // The invitation becomes a further content beside the HTML text. Its organizer is kUser, and
    // its UID "m" is what CountMeetings looks for.
    mail->contents.push_back(entity::CreateMailContentForAccountType(mail->meta->account_kind));
    mail->contents.back()->ContentType = 2;
    mail->contents.back()->OrigBody = std::make_shared<std::string>(
        "BEGIN:VCALENDAR\r\nVERSION:2.0\r\nMETHOD:REQUEST\r\nBEGIN:VEVENT\r\nUID:m\r\nDTSTART:20300107T090000Z\r\n"
        "DTEND:20300107T100000Z\r\nORGANIZER:mailto:anna@example.org\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
    // The calendar is stored at once, though the mail is still in memory. Without it the account
    // would have nowhere to enter the meeting.
    EXPECT_TRUE(client->OnDb([&] {
      ical::CalendarMeta calendar{.AccountId = mail->meta->account_id, .Privileges = 0x0A};
      return storage::GetCalendarProvider()->AddCalendar(&calendar);
    }));
  }
  // Looks in the calendars of one account, so a test with two accounts can check them one after
  // the other.
  static size_t CountMeetings(test::Client* client, int64_t account) {
    return client->OnDb([account] {
      std::vector<ical::EventPtr> events;
      storage::GetCalendarProvider()->GetEventsByUid(account, "m", &events);
      return events.size();
    });
  }
  std::string OutboxOf(int64_t account) {
    return storage::GetOutboxMailboxId({account, cache::GetAccountMeta(account)->type});
  }

  // With ShowOneRcpt the mail goes out once per recipient: Bert, the blind copy, Carl and Dora
  // make four deliveries. A failure in between therefore leaves some served and others not.
  std::shared_ptr<entity::Mail> WriteToEach(int64_t account) {
    const auto mail = Write(account, "to each");
    mail->meta->ShowOneRcpt = true;
    mail->meta->Ccs = std::vector<entity::MailAddress>{{"", "carl@example.com"}, {"", "dora@example.com"}};
    return mail;
  }
  // A server that takes two mails; what it does with the next one says `refuse`.
  static std::function<void(test::Peer&)> TakeTwo(std::vector<std::string>* reached,
                                                  std::function<void(test::Peer&)> refuse) {
    // The list belongs to the caller and must outlive the server. It also counts over several
    // connections, so a client that connects anew for the next recipient does not start again from
    // zero.
    return [reached, refuse = std::move(refuse)](test::Peer& peer) {
      peer.Write("220 hello\r\n");
      std::string recipient;
      for (std::string line; !(line = peer.ReadLine()).empty();) {
        if (line.starts_with("RCPT")) recipient = line.substr(9, line.size() - 10);
        peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
        if (line != "DATA") continue;
        while (peer.ReadLine() != ".") continue;
        // The body has been read to its closing dot here, so the third mail is handed over
        // completely before `refuse` decides on it. It is not added to the list.
        if (reached->size() == 2) {
          refuse(peer);
          continue;
        }
        // Noted before the answer goes out, so the list has the recipient by the time the client
        // can learn of the success.
        reached->push_back(recipient);
        peer.Write("250 taken\r\n");
      }
    };
  }
  // Takes a copy of the list and adds the two mails that came to the usual server. Two from the
  // scripted server and two from here make the four recipients; one served twice or left out fails
  // the match.
  void ExpectEachOnce(std::vector<std::string> reached) {
    for (const test::ReceivedMail& mail : sending_.WaitForMails(2)) reached.push_back(mail.recipients.at(0));
    EXPECT_THAT(reached, testing::UnorderedElementsAre("bert@example.com", "carl@example.com", "dora@example.com",
                                                       "secret@example.com"));
  }

  // As many mails of each subject lie in the folder here as on the server.
  void ExpectSame(test::Client* client, int64_t account, const std::string& folder) {
    // Local changes have to reach the server before its folder is listed. The other way round, a
    // draft that is still to be uploaded or deleted would look like a difference.
    const auto replayed = client->Expect<std::function<void()>>();
    StartSyncUplinkLoop(account, 2, replayed);
    replayed.Wait();
    const auto listed = client->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, folder), {}, kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
    // Counts instead of sets, so that a second copy of a mail on one side is noticed.
    std::map<std::string, int> here, there;
    for (const entity::MailMetaPtr& mail : client->ReadStoredMails(account, folder)) ++here[mail->Subject];
    for (const std::string& mail : server_.ReadMails(kUser, folder)) ++there[SubjectOf(mail)];
    EXPECT_EQ(here, there);
  }
  // Takes the rest of the line after the first "Subject: ", which is 9 characters long. The text
  // must contain that header, and an encoded or folded subject is not unfolded; the subjects here
  // are short and plain.
  static std::string SubjectOf(const std::string& mail) {
    const size_t begin = mail.find("Subject: ") + 9;
    return mail.substr(begin, mail.find_first_of("\r\n", begin) - begin);
  }

  // Outlives the clients of a test, so a second client opened on the same path finds what the
  // first one stored.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  // Built from server_, which therefore has to be declared first. The limit of 1000000 is what a
  // body of 2000000 characters exceeds in the tests of refused mails.
  const test::SmtpServer sending_{server_, {.largest_mail = 1000000}};
};

// Goes through the same steps with an IMAP and then a POP account: an automatic draft with an
// attachment and an invitation is sent as an answer. The draft's content must arrive, the question
// must be marked, and contacts and calendar must be filled.
TEST_F(SendMailFlowTest, AnAnswerWithAFileIsSentAndFiled) {
  test::Client client(profile_.path());
  test::WriteText(profile_ / "file.txt", "the file");
  // The hook copies the shared pointer, so the counter lives as long as the hook does.
  const auto calendar_changes = std::make_shared<int>(0);
  shared::SetCalendarChangedHook([=] { ++*calendar_changes; });
  for (const bool imap : {true, false}) {
    const int64_t account = imap ? client.AddIMAPAccount(server_, kUser, "secret", &sending_)
                                 : client.AddPOPAccount(server_, kUser, "secret", &sending_);
    const auto question = Write(account, "question");
    question->meta->Mailbox = cache::GetMailboxByType(account, 1).Id;
    question->meta->RemoteId = "5";
    ASSERT_TRUE(client.OnDb([&] { return storage::SaveMail(question); }));

    // Both subjects begin with "an", which lets the loop at the end check the two mails with one
    // text.
    const auto mail = Write(account, imap ? "answer" : "another");
    mail->attachments = {entity::CreateMailAttachmentForAccountType(mail->meta->account_kind)};
    mail->attachments[0]->Name = "file.txt";
    mail->attachments[0]->LocalPath = profile_ / "file.txt";
    AddInvitation(&client, mail.get());
    const auto drafted = client.Expect<WriteMailCallback>();
    SaveDraft(true, mail, {}, drafted);
    const entity::MailPtr draft = std::get<0>(drafted.Wait());
    ASSERT_TRUE(draft);

    std::vector<int> states;
    // Lives for one round, so the states of the first account do not mix with those of the second.
    notify::SendNotificationDelegate observer;
    observer.OnSendStatusChanged = [&](int64_t, int64_t, int state) { states.push_back(state); };
    // The association names the question, which gets its mark as replied, and the automatic draft
    // that the sent mail replaces.
    EXPECT_EQ(Send(&client, draft, {.type = 1, .ref = question->meta->key(), .auto_draft = draft->meta->key()}),
              "sent");
    // State 1 comes when sending begins and 0 when it has succeeded. A mail that fails ends with
    // 2, as the next test reads from the storage.
    EXPECT_EQ(states, (std::vector<int>{1, 0}));
    EXPECT_EQ(Subjects(&client, account, OutboxOf(account)), "");
    EXPECT_EQ(Subjects(&client, account, cache::GetMailboxByType(account, 3).Id), mail->meta->Subject + " ");
    EXPECT_TRUE(client.ReadStoredMails(account, question->meta->Mailbox)[0]->Replied);
    // Two addresses, Bert's and the blind copy's, among the recent as well as the local contacts.
    // They may be written after the report, hence the wait.
    EXPECT_TRUE(test::Becomes([&] { return CountContacts(&client, account); }, std::pair(2, 2)));
    EXPECT_EQ(CountMeetings(&client, account), 1u);
    // Reading sets the counter back to 0, so the second round again waits for exactly one change
    // of its own.
    EXPECT_TRUE(test::Becomes([&] { return std::exchange(*calendar_changes, 0); }, 1)) << "nobody shows it";
  }
  shared::SetCalendarChangedHook({});
  const auto received = sending_.WaitForMails(2);
  ASSERT_EQ(received.size(), 2u);
  for (const test::ReceivedMail& mail : received) {
    EXPECT_EQ(mail.sender, kUser);
    // The envelope has Bert and the blind copy, while the text must not name the latter.
    EXPECT_EQ(mail.recipients.size(), 2u);
    EXPECT_TRUE(mail.data.contains("Subject: an") && mail.data.contains("file.txt")) << mail.data;
    EXPECT_FALSE(mail.data.contains("secret@example.com"));
  }
}

TEST_F(SendMailFlowTest, WhatCannotBeSentStaysWithItsReason) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  std::string shown;
  // A refused login opens ask_login and other failures open `show`. Both write to one string, so
  // the last text tells which window came.
  GetSendFailureWindows().show = [&](int64_t, int64_t, const std::string& subject, const SendFailure& failure) {
    shown = subject + " " + std::to_string(failure.page);
  };
  GetSendFailureWindows().ask_login = [&](int64_t id, int64_t) { shown = "login " + std::to_string(id); };

  const auto large = Write(account, "large");
  // Twice what the server accepts. The refusal has code 53, for which the user is led to page 10.
  large->contents[0]->OrigBody = std::make_shared<std::string>(2000000, 'x');
  EXPECT_EQ(Send(&client, large), "SMTP 53");
  EXPECT_EQ(shown, "large 10");
  const auto drafted = client.Expect<WriteMailCallback>();
  SaveDraft(false, Write(account, "small"), {}, drafted);
  const entity::MailPtr draft = std::get<0>(drafted.Wait());
  // The draft is saved before the password is spoiled, so the failure concerns the sending alone.
  ChangeSending(account, [](entity::SMTPServerConfig* config) { config->pass = "wrong"; });
  EXPECT_EQ(Send(&client, draft, {.draft = draft->meta->key()}), "SMTP 5");
  EXPECT_EQ(shown, "login " + std::to_string(account));
  // Neither mail was sent, so neither may have left its recipients among the contacts.
  EXPECT_EQ(CountContacts(&client, account), std::pair(0, 0));
  // In its folder, whether that was made before the failure or after it.
  EXPECT_TRUE(test::Becomes([&] { return Subjects(&client, account, kDrafts); }, "small "));

  entity::MailPtr small;
  // Both failed mails must lie in the outbox with state 2 and a reason for the user, so that they
  // can still be shown after a restart.
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, OutboxOf(account))) {
    std::string reason;
    int64_t state = 0;
    EXPECT_TRUE(client.OnDb([&] {
      auto* const properties = storage::GetMailPropertyProvider(account);
      return properties->GetSendState(mail->LocalId, &state) && properties->GetSendError(mail->LocalId, &reason);
    }));
    EXPECT_EQ(state, 2);
    EXPECT_TRUE(reason.starts_with("原因："));
    if (mail->Subject != "small") continue;
    const auto again = Write(account, "small");
    // Carries over the number of the failed mail, so saving it replaces the one in the outbox.
    // With a new number the old "small" would stay there beside the large mail.
    again->meta->LocalId = mail->LocalId;
    small = again;
  }
  ASSERT_TRUE(small);
  // The user corrects the password and sends it again.
  ChangeSending(account, [](entity::SMTPServerConfig* config) { config->pass = "secret"; });
  EXPECT_EQ(Send(&client, small, {.draft = draft->meta->key()}), "sent");
  EXPECT_EQ(Subjects(&client, account, OutboxOf(account)), "large ");
  // The draft may have moved from the mailbox it was first saved in to the folder on the server,
  // so both places are checked.
  EXPECT_EQ(Subjects(&client, account, draft->meta->Mailbox) + Subjects(&client, account, kDrafts), "");
  EXPECT_EQ(sending_.WaitForMails(1).size(), 1u);
}

TEST_F(SendMailFlowTest, EachMailOfEachAccountIsSentOnceAndAllAreReported) {
  test::Client client(profile_.path());
  server_.AddUser("carl@example.org", "secret");
  const int64_t first = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t second = client.AddIMAPAccount(server_, "carl@example.org", "secret", &sending_);
  std::vector<entity::MailPtr> mails;
  // Odd numbers go to the first account and even ones to the second, three mails each.
  for (int i = 0; i < 6; ++i) mails.push_back(ToOutbox(&client, Write(i % 2 ? first : second, std::to_string(i))));
  // A mail that the user takes back in time is not sent.
  const entity::MailPtr taken_back = ToOutbox(&client, Write(first, "taken back"));
  int reports = 0;
  notify::SendNotificationDelegate observer;
  // Counts reports that cover all seven mails at once; a report for a part of them would leave the
  // count at 0.
  observer.OnSendReport = [&](const std::vector<SendMailResult>& results) { reports += results.size() == 7; };
  std::vector<test::Answer<SendReportCallback>> answers;
  for (const entity::MailPtr& mail : mails) {
    // Asking twice for a mail must give two answers but one delivery. Six mails asked for twice
    // and the one taken back make 13 answers.
    for (int times = 0; times < 2; ++times)
      SendMail(mail, {}, {}, answers.emplace_back(client.Expect<SendReportCallback>()));
  }
  SendMail(taken_back, {}, {}, answers.emplace_back(client.Expect<SendReportCallback>()));
  const auto cleaned = client.Expect<std::function<void()>>();
  // Comes after SendMail, so the mail is withdrawn while it is already in the queue.
  CleanWriteMail(first, taken_back->meta->LocalId, cleaned);
  for (const auto& answer : answers) {
    const auto& results = std::get<0>(answer.Wait());
    ASSERT_EQ(results.size(), 7u);
    // The one error belongs to the mail that was taken back, which is reported like the others
    // instead of being dropped.
    EXPECT_EQ(std::ranges::count_if(results, [](const SendMailResult& result) { return result.error != nullptr; }), 1);
  }
  EXPECT_EQ(reports, 1);
  // Subjects of one digit take two characters with their blank, so six filed mails give 12.
  EXPECT_EQ(Subjects(&client, first, "Sent").size() + Subjects(&client, second, "Sent").size(), 12u);
  sending_.WaitForMails(6);
  // The wait above is over with the sixth mail. This pause gives a wrong seventh the time to
  // arrive before the count.
  usleep(300000);
  EXPECT_EQ(sending_.mails().size(), 6u);
}

TEST_F(SendMailFlowTest, NoDraftStaysBehind) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  // The fault to be caught depends on timing, so the draft is sent twelve times, after pauses of 0
  // to 19 ms. The upload may then be waiting, under way or done when the mail leaves.
  for (int i = 0; i < 12; ++i) {
    const auto drafted = client.Expect<WriteMailCallback>();
    SaveDraft(false, Write(account, std::to_string(i)), {}, drafted);
    const entity::MailPtr draft = std::get<0>(drafted.Wait());
    // At another moment of its upload.
    test::RunUntil([] { return false; }, static_cast<int>(platform::Random64() % 20));
    EXPECT_EQ(Send(&client, draft, {.draft = draft->meta->key()}), "sent");
  }
  // The deletion of an uploaded draft has to reach the server as well, so the pending changes are
  // replayed before both sides are checked.
  const auto replayed = client.Expect<std::function<void()>>();
  StartSyncUplinkLoop(account, 2, replayed);
  replayed.Wait();
  EXPECT_EQ(Subjects(&client, account, kDrafts), "");
  EXPECT_TRUE(server_.ReadMails(kUser, kDrafts).empty());
  EXPECT_EQ(client.ReadStoredMails(account, "Sent").size(), 12u);
}

TEST_F(SendMailFlowTest, AMailLeavesAlthoughItsDraftIsStuck) {
  test::IMAPRelay relay(server_.imap_port());
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(relay.port(), kUser, "secret", &sending_);
  // The relay stands between client and IMAP server and disturbs the APPEND that uploads the
  // draft. Mail goes out over the SMTP server directly and is not touched by it.
  relay.Arm({.command = "APPEND", .late = true});
  const auto drafted = client.Expect<WriteMailCallback>();
  SaveDraft(false, Write(account, "urgent"), {}, drafted);
  const entity::MailPtr draft = std::get<0>(drafted.Wait());
  // Without this wait the mail could be sent before the upload has got stuck, and the test would
  // prove nothing.
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  EXPECT_EQ(Send(&client, draft, {.draft = draft->meta->key()}), "sent");
  relay.Repair();
  ExpectSame(&client, account, kDrafts);
  // ExpectSame would also accept a draft left behind on both sides, so the folder is checked to be
  // empty too.
  EXPECT_TRUE(server_.ReadMails(kUser, kDrafts).empty());
}

TEST_F(SendMailFlowTest, WhoWaitsForMailsHearsOfNewFailuresOnly) {
  // The server holds back its answer to mail n until `allowed` is at least n. The test raises it
  // step by step and so decides when a mail fails or succeeds; it is atomic because two threads
  // use it.
  std::atomic<int> allowed = 0;
  int mails = 0;
  test::Server strict([&](test::Peer& peer) {
    peer.Write("220 strict\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
      if (line != "DATA") continue;
      while (peer.ReadLine() != ".") continue;
      ++mails;
      while (allowed < mails) usleep(1000);
      // The second mail is accepted, the first and third are refused.
      peer.Write(mails == 2 ? "250 taken\r\n" : "550 5.7.1 spam\r\n");
    }
  });
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  ChangeSending(account, [&](entity::SMTPServerConfig* config) { config->port = strict.port(); });
  int failures = 0;
  GetSendFailureWindows().show = [&](int64_t, int64_t, const std::string&, const SendFailure&) { ++failures; };
  const auto send = [](const entity::MailPtr& mail) { SendMail(mail, {}, {}, {}); };
  for (const char* subject : {"refused", "taken"}) SaveMailToOutbox(Write(account, subject), {}, send);
  // The server has answered no mail yet, so the two must count as being sent.
  EXPECT_TRUE(IsSendingMails());
  client.OnDb([] { return true; });
  // Both lie in the outbox while the first still waits for its answer, the later one listed first.
  ASSERT_TRUE(test::Becomes([&] { return Subjects(&client, account, OutboxOf(account)); }, "taken refused "));
  allowed = 1;
  ASSERT_TRUE(test::Becomes([&] { return failures; }, 1));
  const auto ended = client.Expect<std::function<void(bool)>>();
  // Asked after the failure of the first mail has been shown. That failure is known already, so
  // the success of the second alone makes the answer true.
  AwaitSentMails(ended);
  allowed = 2;
  EXPECT_TRUE(std::get<0>(ended.Wait()));
  EXPECT_FALSE(IsSendingMails());

  const auto failed = client.Expect<std::function<void(bool)>>();
  SaveMailToOutbox(Write(account, "refused"), {}, send);
  // Called directly after the request to save, so the wait must include a mail that is just on its
  // way to the outbox. It is refused while someone waits, hence false.
  AwaitSentMails(failed);
  allowed = 3;
  EXPECT_FALSE(std::get<0>(failed.Wait()));
}

TEST_F(SendMailFlowTest, AMailThatIsDeletedInTheQueueIsADraftAgain) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const auto drafted = client.Expect<WriteMailCallback>();
  SaveDraft(false, Write(account, "rather not"), {}, drafted);
  const entity::MailPtr draft = std::get<0>(drafted.Wait());
  const WriteMailAssociation association{.draft = draft->meta->key()};
  // The association links the queued mail to its draft, which is what allows it to turn back into
  // one.
  const entity::MailPtr queued = ToOutbox(&client, draft, association);
  SyncMail::DeleteMails({queued->meta});
  ASSERT_TRUE(test::Becomes([&] { return Subjects(&client, account, OutboxOf(account)); }, testing::IsEmpty()));
  const auto reported = client.Expect<SendReportCallback>();
  // The test still holds the mail although its stored form has left the outbox. Sending must
  // notice that and report an error instead of delivering it.
  SendMail(queued, association, {}, reported);
  EXPECT_TRUE(std::get<0>(reported.Wait()).at(0).error);
  EXPECT_TRUE(test::Becomes([&] { return Subjects(&client, account, kDrafts); }, "rather not "));
  // The draft must exist once on either side, not twice from its first upload and its return.
  ExpectSame(&client, account, kDrafts);
}

TEST_F(SendMailFlowTest, AMailMayChangeItsSenderMeanwhile) {
  test::Client client(profile_.path());
  server_.AddUser("carl@example.org", "secret");
  const int64_t first = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t second = client.AddPOPAccount(server_, "carl@example.org", "secret", &sending_);
  // Mails with the same numbers in the other account must not suffer.
  const auto question = Write(first, "question"), other = Write(second, "other");
  question->meta->Mailbox = "INBOX";
  question->meta->RemoteId = "5";
  other->meta->Mailbox = cache::GetMailboxByType(second, 1).Id;
  ASSERT_TRUE(client.OnDb([&] { return storage::SaveMail(question) && storage::SaveMail(other); }));
  const auto mail = Write(first, "answer");
  mail->attachments = {entity::CreateMailAttachmentForAccountType(entity::kImap)};
  mail->attachments[0]->LocalPath = profile_ / "file.txt";
  test::WriteText(profile_ / "file.txt", "the file");
  // Reply, draft and automatic draft are all tied to the first account, while the mail will leave
  // from the second. Sending has to clean up in the account that a key names.
  WriteMailAssociation association{.type = 1, .ref = question->meta->key()};
  const auto drafted = client.Expect<WriteMailCallback>(), saved = client.Expect<WriteMailCallback>();
  SaveDraft(false, mail, association, drafted);
  association.draft = std::get<0>(drafted.Wait())->meta->key();
  // Saves the same mail once more as an automatic draft, so there are two drafts to be removed
  // later.
  SaveDraft(true, std::get<0>(drafted.Wait()), association, saved);
  association.auto_draft = std::get<0>(saved.Wait())->meta->key();

  const auto switched = client.Expect<WriteMailCallback>();
  SwitchWriteMailAccount(std::get<0>(saved.Wait()), association, first, second, switched);
  const entity::MailPtr moved = std::get<0>(switched.Wait());
  ASSERT_EQ(moved->meta->account_id, second);
  EXPECT_EQ(Send(&client, moved, association), "sent");
  // The mark on the question and the removal of the draft happen in the first account and may
  // follow the report.
  EXPECT_TRUE(test::RunUntil(
      [&] { return client.ReadStoredMails(first, "INBOX")[0]->Replied && Subjects(&client, first, kDrafts).empty(); }));
  EXPECT_EQ(Subjects(&client, first, storage::GetLocalDraftMailboxId({first, entity::kImap})), "");
  EXPECT_EQ(Subjects(&client, second, storage::GetLocalDraftMailboxId({second, entity::kPop})), "");
  // Must survive: a key applied to the wrong account could hit this mail.
  EXPECT_EQ(Subjects(&client, second, other->meta->Mailbox), "other ");
  EXPECT_EQ(Subjects(&client, second, cache::GetMailboxByType(second, 3).Id), "answer ");
  const auto received = sending_.WaitForMails(1);
  // The file has to come along with the switch; its content is looked for in the Base64 form that
  // attachments have in a mail.
  EXPECT_TRUE(received.size() == 1 && received[0].data.contains(platform::crypto::Base64Encode("the file")));
}

TEST_F(SendMailFlowTest, AScheduledMailIsSentWhenItsTimeComes) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const auto mail = Write(account, "later");
  mail->meta->SetScheduleDelivery(true);
  const auto drafted = client.Expect<WriteMailCallback>();
  SaveDraft(false, mail, {}, drafted);
  // Starts the sending at once instead of waiting for a clock. The sender is a temporary that is
  // gone after this statement, so the work must go on without it.
  ScheduleMailSender(account, std::get<0>(drafted.Wait())->meta->LocalId).Start();
  EXPECT_TRUE(test::Becomes([&] { return Subjects(&client, account, "Sent"); }, "later "));
  EXPECT_EQ(sending_.WaitForMails(1).size(), 1u);
  // The mail was stored as a draft and passed through the outbox; neither may keep a copy once it
  // is filed as sent.
  EXPECT_EQ(Subjects(&client, account, kDrafts) + Subjects(&client, account, OutboxOf(account)), "");
}

TEST_F(SendMailFlowTest, AnAccountThatGoesAnswersForItsMails) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const entity::MailPtr first = ToOutbox(&client, Write(account, "1")), second = ToOutbox(&client, Write(account, "2"));
  const auto one = client.Expect<SendReportCallback>(), two = client.Expect<SendReportCallback>();
  SendMail(first, {}, {}, one);
  SendMail(second, {}, {}, two);
  const auto removed = client.Expect<std::function<void(bool)>>();
  // Removes the account while its mails are in the queue. Their callbacks must still be answered,
  // or whoever waits for the report would wait forever.
  AccountLifeSpan::DoRemove(account, true, removed);
  EXPECT_EQ(std::get<0>(one.Wait()).size(), 2u);
  // Just the second mail is required to have failed, as the first may already be on its way when
  // the account goes.
  EXPECT_TRUE(std::get<0>(two.Wait())[1].error);
  removed.Wait();
}

TEST_F(SendMailFlowTest, AnAccountThatComesBackOffersItsMailAgain) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t mail = ToOutbox(&client, Write(account, "1"))->meta->LocalId;
  const auto removed = client.Expect<std::function<void(bool)>>(), back = client.Expect<std::function<void(bool)>>();
  // The mail lies in the outbox and was not handed to SendMail. It must come back with state 2,
  // that of a failed mail, so that the user can send it again.
  AccountLifeSpan::DoRemove(account, false, removed);
  removed.Wait();
  AccountLifeSpan::DoActive(account, back);
  ASSERT_TRUE(std::get<0>(back.Wait()));
  int64_t state = 0;
  EXPECT_TRUE(client.OnDb([&] { return storage::GetMailPropertyProvider(account)->GetSendState(mail, &state); }));
  EXPECT_EQ(state, 2);
}

TEST_F(SendMailFlowTest, AMailThatIsBeingSentWhenTheClientEndsIsRecorded) {
  std::atomic<bool> has_mail = false;
  test::Server slow([&](test::Peer& peer) {
    peer.Write("220 slow\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
      if (line != "DATA") continue;
      while (peer.ReadLine() != ".") continue;
      // Set once the whole body has arrived. The answer follows a second later, and the client is
      // ended in between.
      has_mail = true;
      usleep(1000000);
      peer.Write("250 taken\r\n");
    }
  });
  // Declared outside the block, since the second client needs the number that the first one got.
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
    ChangeSending(account, [&](entity::SMTPServerConfig* config) { config->port = slow.port(); });
    SendMail(ToOutbox(&client, Write(account, "last words")), {}, {}, {});
    // The client is destroyed at the end of this block. It has to wait for the server's answer and
    // store it, otherwise the next client would not find the mail among the sent ones.
    EXPECT_TRUE(test::RunUntil([&] { return has_mail.load(); }));
  }
  test::Client client(profile_.path());
  EXPECT_EQ(Subjects(&client, account, "Sent"), "last words ");
}

TEST_F(SendMailFlowTest, AfterAKillASeparateMailGoesToTheRestOnly) {
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  }
  std::vector<std::string> reached;
  std::atomic<bool> stuck = false;
  // The third mail is received but gets no answer: the server waits for a further line that does
  // not come. This is the moment at which the process is killed.
  std::optional<test::Server> slow(std::in_place, TakeTwo(&reached, [&](test::Peer& peer) {
                                     stuck = true;
                                     peer.ReadLine();
                                   }));
  // Runs in a process of its own, which can be killed without ending the test. The scripted server
  // stays in the test's process, so `stuck` and the list are seen here.
  const auto work = [&](test::Client& client) {
    ChangeSending(account, [&](entity::SMTPServerConfig* config) { config->port = slow->port(); });
    SendMail(ToOutbox(&client, WriteToEach(account)), {}, {}, {});
    // Keeps the process alive for up to a minute; it is killed long before that.
    test::RunUntil([] { return false; }, 60000);
  };
  test::ClientProcess process(profile_.path(), work, true);
  process.LetGo();
  // Gives up after 10000 times 2 ms, about 20 seconds, so a client that never gets there does not
  // hang the test.
  for (int i = 0; i < 10000 && !stuck; ++i) usleep(2000);
  process.Kill();
  slow.reset();

  test::Client client(profile_.path());
  const entity::MailMetas outbox = client.ReadStoredMails(account, OutboxOf(account));
  ASSERT_EQ(outbox.size(), 1u);
  // The next start must list the mail as interrupted, under the key it has in the outbox.
  EXPECT_EQ(StartupState::GetInstance()->interrupted_mails, std::vector{outbox[0]->key()});
  // Loaded from the storage, because the record of who has been served must have survived the
  // kill. The third recipient got no confirmation and is served again with the fourth.
  EXPECT_EQ(Send(&client, client.OnDb([&] { return storage::LoadFullMail(account, outbox[0]->LocalId); })), "sent");
  ExpectEachOnce(reached);
}

TEST_F(SendMailFlowTest, AnotherAccountSendsASeparateMailToTheRestOnly) {
  std::vector<std::string> reached;
  std::optional<test::Server> strict(
      std::in_place, TakeTwo(&reached, [](test::Peer& peer) { peer.Write("550 5.7.1 enough for today\r\n"); }));
  test::Client client(profile_.path());
  server_.AddUser("carl@example.org", "secret");
  const int64_t first = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t second = client.AddPOPAccount(server_, "carl@example.org", "secret", &sending_);
  ChangeSending(first, [&](entity::SMTPServerConfig* config) { config->port = strict->port(); });
  // Two recipients are served and the third is refused with a 550, so the mail as a whole fails
  // and stays in the outbox.
  EXPECT_EQ(Send(&client, WriteToEach(first)), "SMTP 30");
  strict.reset();
  const int64_t failed = client.ReadStoredMails(first, OutboxOf(first)).at(0)->LocalId;
  const auto switched = client.Expect<WriteMailCallback>();
  // The switch has to carry over who has been served already. Otherwise the second account would
  // write to all four and two would get the mail twice.
  SwitchWriteMailAccount(client.OnDb([&] { return storage::LoadFullMail(first, failed); }), {}, first, second,
                         switched);
  EXPECT_EQ(Send(&client, std::get<0>(switched.Wait())), "sent");
  ExpectEachOnce(reached);
}

TEST_F(SendMailFlowTest, AFullDiskOnlyDelaysWhatBecomesOfAMail) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  storage::Connection2 disk;
  // A second connection to the account's database, through which the test can make chosen writes
  // of the client fail.
  ASSERT_TRUE(disk.Open(platform::JoinPath(cache::GetAccountMeta(account)->data_path, "mail.db")));
  bool ended = false;
  notify::SendNotificationDelegate observer;
  // A mail is over for the server at 100 percent or, if refused, when the failure is shown. Either
  // comes while the result cannot be stored yet.
  observer.OnSendProgress = [&](int64_t, int64_t, int64_t percent) { ended |= percent == 100; };
  GetSendFailureWindows().show = [&](int64_t, int64_t, const std::string&, const SendFailure&) { ended = true; };
  // Each row names a step and the insert that fails at it: the note that sending begins, the note
  // that the mail was taken, and the text of a refusal.
  const struct {
    const char *step, *not_stored;
    bool is_sent = true;
  } cases[] = {{"begin", "NEW.Type=3 AND NEW.Prop1=1"},
               {"taken", "NEW.Type=3 AND NEW.Prop1=0"},
               {"refused", "NEW.Type=4", false}};
  std::string sent, kept;
  for (const auto& each : cases) {
    SCOPED_TRACE(each.step);
    const auto mail = Write(account, each.step);
    if (!each.is_sent) mail->contents[0]->OrigBody = std::make_shared<std::string>(2000000, 'x');
    (each.is_sent ? sent : kept) += each.step + std::string(" ");
    const entity::MailPtr queued = ToOutbox(&client, mail);
    // Made after the mail is in the outbox, so that saving it there is not disturbed.
    ASSERT_TRUE(disk.Execute("CREATE TRIGGER Full BEFORE INSERT ON MailProperty WHEN " + std::string(each.not_stored) +
                             " BEGIN SELECT RAISE(ABORT,'full'); END"));
    ended = false;
    const auto reported = client.Expect<SendReportCallback>();
    SendMail(queued, {}, {}, reported);
    client.OnDb([] { return true; });
    ASSERT_TRUE(test::RunUntil([&] { return ended; }));
    // There is room again from here on. The report is awaited after this line, as the client may
    // hold it back until the result is stored.
    ASSERT_TRUE(disk.Execute("DROP TRIGGER Full"));
    EXPECT_EQ(!std::get<0>(reported.Wait()).at(0).error, each.is_sent);
  }
  EXPECT_EQ(Subjects(&client, account, OutboxOf(account)), kept);
  // Compares lengths because the folder may list the mails in another order: "begin " and "taken "
  // make 12 characters either way.
  EXPECT_EQ(Subjects(&client, account, "Sent").size(), sent.size());
  int64_t state = 0;
  const int64_t refused = client.ReadStoredMails(account, OutboxOf(account)).at(0)->LocalId;
  EXPECT_TRUE(client.OnDb([&] { return storage::GetMailPropertyProvider(account)->GetSendState(refused, &state); }));
  // The refusal could not be recorded at first, yet the mail must end as a failed one and not as
  // one still being sent.
  EXPECT_EQ(state, 2);
}

TEST_F(SendMailFlowTest, AMailWhoseAnswerWasLostIsFoundAmongTheSentOnes) {
  std::string data;
  std::optional<test::Server> cut(std::in_place, [&](test::Peer& peer) {
    peer.Write("220 short\r\n");
    for (std::string line; !(line = peer.ReadLine()).empty();) {
      peer.Write(line == "DATA" ? "354 go on\r\n" : "250 well\r\n");
      if (line != "DATA") continue;
      while ((line = peer.ReadLine()) != ".") data += line + "\r\n";
      // Ends the connection after the body without an answer. The client cannot know whether the
      // mail was accepted.
      return;
    }
  });
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  SentAutoSaveManager::GetInstance()->Resume(account);
  ChangeSending(account, [&](entity::SMTPServerConfig* config) { config->port = cut->port(); });
  std::string reason;
  GetSendFailureWindows().show = [&](int64_t, int64_t, const std::string&, const SendFailure& failure) {
    reason = failure.reason;
  };
  const auto invitation = Write(account, "in doubt");
  AddInvitation(&client, invitation.get());
  const auto drafted = client.Expect<WriteMailCallback>();
  SaveDraft(false, invitation, {}, drafted);
  const entity::MailPtr draft = std::get<0>(drafted.Wait());
  EXPECT_EQ(Send(&client, draft, {.draft = draft->meta->key()}), "SMTP 1");
  // Code 1 otherwise reads as a failed connection. Here the body had been handed over, so the user
  // gets a reason of its own that leaves the result open.
  EXPECT_EQ(reason, kUnconfirmedReason);
  cut.reset();
  EXPECT_EQ(Subjects(&client, account, OutboxOf(account)), "in doubt ");
  // As long as the mail is in doubt, its meeting is not entered.
  EXPECT_EQ(CountMeetings(&client, account), 0u);

  server_.Deliver(kUser, "Sent", data, true);  // as some servers do by themselves
  // Fetching the sent mails brings the proof. The client must recognize its own mail there, take
  // it out of the outbox and do what follows a success: file it, drop the draft and enter the
  // meeting.
  FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(account, true, {});
  EXPECT_TRUE(test::Becomes([&] { return Subjects(&client, account, OutboxOf(account)); }, testing::IsEmpty()));
  EXPECT_EQ(Subjects(&client, account, "Sent"), "in doubt ");
  EXPECT_EQ(Subjects(&client, account, kDrafts), "");
  EXPECT_TRUE(test::Becomes([&] { return CountMeetings(&client, account); }, 1))
      << "it counts in the user's own calendar";
  // The copy that was found must stay the only one; a copy uploaded by the client would make two.
  ExpectSame(&client, account, "Sent");
}

TEST_F(SendMailFlowTest, AMeetingIsEnteredByTheNextStartWhenThereWasNoTime) {
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
    const auto invitation = Write(account, "meet");
    AddInvitation(&client, invitation.get());
    // Reads the mails whose meeting is noted but not entered yet. That note is what a later start
    // works from.
    std::vector<int64_t> waiting;
    const auto read_waiting = [&] { return storage::GetMailPropertyProvider(account)->FindMeetingsToEnter(&waiting); };
    std::vector<int64_t> noted;  // when the server gets it
    notify::SendNotificationDelegate observer;
    // Looks during the sending itself: the note has to be stored before the server has the mail,
    // or a kill right after delivery would lose the meeting.
    observer.OnSendProgress = [&](int64_t, int64_t, int64_t) {
      if (client.OnDb(read_waiting) && !waiting.empty()) noted = waiting;
    };
    EXPECT_EQ(Send(&client, invitation), "sent");
    EXPECT_EQ(noted.size(), 1u);
    // Once the meeting is in the calendar the note is gone, so that the next start does not enter
    // it again.
    EXPECT_TRUE(test::RunUntil([&] { return client.OnDb(read_waiting) && waiting.empty(); }));
    ASSERT_EQ(CountMeetings(&client, account), 1u);
    // As if it had been killed before that.
    ASSERT_TRUE(client.OnDb([&] {
      std::vector<ical::EventPtr> events;
      storage::GetCalendarProvider()->GetEventsByUid(account, "m", &events);
      // Takes the meeting out and sets the note again, which is the state that a kill between the
      // two steps leaves.
      return storage::GetCalendarProvider()->DeleteEvent(events.at(0)->Id) &&
             storage::GetMailPropertyProvider(account)->SetMeetingToEnter(noted.at(0), true);
    }));
  }
  test::Client client(profile_.path());
  client.StartBackgroundWorks();
  EXPECT_TRUE(test::Becomes([&] { return CountMeetings(&client, account); }, 1, 20000));
}

TEST_F(SendMailFlowTest, TheServerGetsWhatItDoesNotKeepItself) {
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
    // The server does not file sent mails by itself, and the client does not know this yet. Both
    // mails are so far just in its own folder.
    EXPECT_EQ(Send(&client, Write(account, "1")), "sent");
    EXPECT_EQ(Send(&client, Write(account, "2")), "sent");
  }
  // The client ended before it was known what the server does.
  test::Client client(profile_.path());
  client.StartBackgroundWorks();
  // The background works have to find out that no copies appear and then upload both. This takes
  // patience, so the wait is longer than usual.
  EXPECT_TRUE(test::Becomes([&] { return server_.ReadMails(kUser, "Sent").size(); }, 2, 40000));
  EXPECT_EQ(cache::GetAccountConfig(account)->SentAutoSaveType, 1);
  EXPECT_EQ(Send(&client, Write(account, "3")), "sent");
  // The third mail is uploaded now that the answer is known; ExpectSame then makes sure that no
  // mail was uploaded twice.
  EXPECT_TRUE(test::Becomes([&] { return server_.ReadMails(kUser, "Sent").size(); }, 3));
  ExpectSame(&client, account, "Sent");
}

TEST_F(SendMailFlowTest, AServerThatWasOnlyLateWithItsCopyIsFoundOut) {
  constexpr int kUndecided = 0, kClientSaves = 1, kServerSaves = 2;
  constexpr int64_t kLateMs = 8000;
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
  // Starts from a settled answer that will turn out to be wrong.
  cache::ChangeAccount(account, [](entity::AccountInfo* info) { info->config.SentAutoSaveType = kClientSaves; });
  EXPECT_EQ(Send(&client, Write(account, "1")), "sent");
  EXPECT_TRUE(test::Becomes([&] { return server_.ReadMails(kUser, "Sent").size(); }, 1));
  ExpectSame(&client, account, "Sent");
  EXPECT_EQ(cache::GetAccountConfig(account)->SentAutoSaveType, kClientSaves);
  std::string copy = server_.ReadMails(kUser, "Sent")[0];
  // Delivers the same mail a second time, as a server does that files its copy after the client
  // has uploaded one. Two copies of one mail put the settled answer in doubt.
  server_.Deliver(kUser, "Sent", copy, true);
  ExpectSame(&client, account, "Sent");
  EXPECT_TRUE(test::Becomes([&] { return cache::GetAccountConfig(account)->SentAutoSaveType; }, kUndecided));

  // From now on it gets more time.
  SentAutoSaveManager::GetInstance()->SetPatience({.usual_ms = 0, .late_ms = kLateMs});
  EXPECT_EQ(Send(&client, Write(account, "2")), "sent");
  const entity::MailMetas sent = client.ReadStoredMails(account, "Sent");
  const auto find = [&](const std::string& subject) {
    return **std::ranges::find(sent, subject, [](const entity::MailMetaPtr& mail) { return mail->Subject; });
  };
  const entity::MailMeta first = find("1"), second = find("2");
  // Turns the copy of the first mail into one of the second by exchanging both identifiers and the
  // subject. By these the client can take it for the mail it has just sent.
  for (const auto& [old_text, new_text] : {std::pair{first.MessageId, second.MessageId},
                                           {first.SentId, second.SentId},
                                           {std::string("Subject: 1"), std::string("Subject: 2")}}) {
    const size_t at = copy.find(old_text);
    ASSERT_NE(at, copy.npos) << old_text;
    copy.replace(at, old_text.size(), new_text);
  }
  server_.Deliver(kUser, "Sent", copy, true);
  EXPECT_TRUE(
      test::Becomes([&] { return cache::GetAccountConfig(account)->SentAutoSaveType; }, kServerSaves, 3 * kLateMs));
  // Two copies of the first mail and one of the second. A fourth would mean that the client
  // uploaded its own as well.
  EXPECT_EQ(server_.ReadMails(kUser, "Sent").size(), 3u) << "one of the second mail";
}

TEST_F(SendMailFlowTest, AClientThatIsKilledLosesNoMailAndSendsNoneTwice) {
  constexpr int kRounds = 12, kMails = 8;
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret", &sending_);
    constexpr int kClientSaves = 1;
    // Settled beforehand and written to the stored settings, since the processes that follow have
    // to find it there.
    config::GetAccountConfigService(account)->SetInt("SentAutoSaveType", kClientSaves);
  }
  std::deque<test::ClientProcess> processes;
  for (int round = 0; round < kRounds; ++round) {
    const auto work = [&](test::Client& client) {
      notify::SendNotificationDelegate observer;
      // Reports each change of state to the test, which uses the number of steps to choose the
      // moment of the kill.
      observer.OnSendStatusChanged = [&](int64_t, int64_t, int) { client.TellStep(); };
      for (int i = 0; i < kMails; ++i) {
        // Gives each mail a number of its own: round 2 writes 16 to 23, and all rounds together 0
        // to 95. The subject alone then identifies a mail in the counts below.
        SaveMailToOutbox(Write(account, std::to_string(round * kMails + i)), {},
                         [](const entity::MailPtr& mail) { SendMail(mail, {}, {}, {}); });
      }
      test::RunUntil([] { return false; }, 60000);
    };
    processes.emplace_back(profile_.path(), work, true);
  }
  std::set<std::string> written;
  for (int round = 0; round < kRounds; ++round) {
    test::ClientProcess& process = processes[round];
    process.LetGo();
    // Each is told when it stands in the outbox and when it was sent.
    EXPECT_TRUE(process.WaitForSteps(kMails + round % kMails));
    // Up to 15 ms more, so that the kills fall on different points of the work.
    usleep(platform::Random64() % 15000);
    process.Kill();
    for (int i = 0; i < kMails; ++i) written.insert(std::to_string(round * kMails + i));
  }

  test::Client client(profile_.path());
  client.StartBackgroundWorks();
  std::map<std::string, int> kept, sent, received;
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, OutboxOf(account))) ++kept[mail->Subject];
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, "Sent")) ++sent[mail->Subject];
  // Taken before the checks below, because reading sent[subject] for a mail that is not there adds
  // an entry and makes the map grow.
  const size_t sent_count = sent.size();
  // Counts anew at each call and is true when all mails filed as sent have been seen by the
  // server.
  const auto count_received = [&] {
    received.clear();
    for (const test::ReceivedMail& mail : sending_.mails()) ++received[SubjectOf(mail.data)];
    return std::ranges::all_of(sent, [&](const auto& each) { return received.contains(each.first); });
  };
  // Mails in doubt come as well, so the number of all says nothing.
  EXPECT_TRUE(test::RunUntil(count_received));
  // Leaves time for a mail that is wrongly sent again; the counts are then taken once more.
  usleep(500000);
  count_received();
  size_t in_doubt = 0;
  for (const std::string& subject : written) {
    // A mail lies either in the outbox or among the sent ones. 0 would be a lost mail, and 2 one
    // that was filed without leaving the outbox.
    EXPECT_EQ(kept[subject] + sent[subject], 1) << subject;
    EXPECT_LE(received[subject], 1) << subject;
    EXPECT_GE(received[subject], sent[subject]) << subject;
    // Adds 1 for a mail that the server has and the client does not know to be sent.
    in_doubt += received[subject] > sent[subject];
  }
  EXPECT_LE(in_doubt, static_cast<size_t>(kRounds));  // only the one that the server took in the moment of the kill
  // Makes sure that the kills fell into the sending: if hardly a mail had been sent, the checks
  // above would pass without saying much.
  EXPECT_GE(sent_count, static_cast<size_t>(kRounds));
  EXPECT_TRUE(test::Becomes([&] { return server_.ReadMails(kUser, "Sent").size(); }, testing::Ge(sent_count)));
  ExpectSame(&client, account, "Sent");
}

}  // namespace
}  // namespace qx
