/*
 * Brings all mails of an account home with their texts and checks that none is missing, doubled or
 * empty, even when an earlier run was killed midway. BringAllHome picks the mailboxes, runs the
 * queue and waits for its one answer. The last test stands apart: it feeds DiskIdleDetector with
 * invented loads and writes down its verdict for each second.
 */
#include "engine/imap/list_all_imap_mails_task_queue.h"

#include "model/cache/accounts.h"
#include "model/lookup/listable_mailbox.h"
#include "model/lookup/mailbox_cache_util.h"
#include "protocol/base/session_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/calendar_reply_provider.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

std::string MakeMessage(int number) {
  const std::string name = std::to_string(number);
  // In quoted-printable =20 is a space, so a summary such as "Text 7" shows that the text was
  // fetched and decoded.
  return "From: bert@example.org\r\nSubject: " + name + "\r\nMessage-ID: <" + name +
         "@example.org>\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n\r\n"
         "--b\r\nContent-Type: text/html\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n<p>Text=20" +
         name +
         "</p>\r\n--b\r\nContent-Type: text/csv; name=a.csv\r\nContent-Disposition: attachment\r\n\r\nx\r\n--b--\r\n";
}

constexpr const char* kAnswerToMeeting =
    "From: bert@example.org\r\nSubject: Accepted\r\nContent-Type: text/calendar; method=REPLY\r\n\r\n"
    "BEGIN:VCALENDAR\r\nMETHOD:REPLY\r\nBEGIN:VEVENT\r\nUID:m\r\nORGANIZER:mailto:anna@example.org\r\n"
    "DTSTART:20260303T090000Z\r\nSEQUENCE:1\r\nATTENDEE;PARTSTAT=ACCEPTED:mailto:bert@example.org\r\n"
    "END:VEVENT\r\nEND:VCALENDAR\r\n";

shared::ErrorPtr BringAllHome(test::Client* client, int64_t account) {
  entity::Mailboxes mailboxes = cache::GetMailboxes(account);
  std::erase_if(mailboxes, [](const entity::Mailbox& mailbox) { return !IsListableRemoteMailbox(mailbox); });
  const auto done = client->Expect<DoneCallback>();
  // The queue lives on this stack, so the wait for its answer has to come before the return. Null
  // means success.
  ListAllImapMailsTaskQueue queue(mailboxes, done);
  queue.Run();
  return std::get<0>(done.Wait());
}

TEST(ListAllImapMailsTaskQueueTest, EverythingComesHomeWhateverHappens) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  // That makes 450 mails in INBOX and 170 in Work.
  for (int i = 0; i < 620; ++i) server.Deliver(kUser, i < 450 ? "INBOX" : "Work", MakeMessage(i));
  server.Deliver(kUser, "Answers", kAnswerToMeeting);
  {
    // The child tells its step just before the work starts and is killed a little later. Where
    // that falls is not fixed, so the checks below must hold for any point.
    test::ClientProcess killed(profile.path(), [&](test::Client& client) {
      const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
      client.TellStep();
      BringAllHome(&client, account);
    });
    ASSERT_TRUE(killed.WaitForSteps(1));
    usleep(150'000);
    killed.Kill();
  }
  // Opens the profile that the killed process has left; the account is read from it and not added
  // again.
  test::Client client(profile.path());
  const int64_t account = cache::GetAccountIds().at(0);
  EXPECT_FALSE(BringAllHome(&client, account));
  std::set<std::string> subjects;
  size_t count = 0;
  for (const char* mailbox : {"INBOX", "Work"}) {
    for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, mailbox)) {
      ++count;
      subjects.insert(mail->Subject);
      ASSERT_TRUE(mail->Summary) << mail->Subject;
      EXPECT_EQ(*mail->Summary, "Text " + mail->Subject);
    }
  }
  // The count would show a mail stored twice, the set of subjects one that is missing.
  EXPECT_EQ(count, 620u);
  EXPECT_EQ(subjects.size(), 620u);
  const auto answers = client.OnDb([&] {
    std::vector<storage::CalendarReply> replies;
    storage::GetAccountStorage(account)->calendar_reply_provider()->GetReplies("m", 1, &replies);
    return replies.size();
  });
  // The reply to the meeting is stored once, although two runs may have met it.
  EXPECT_EQ(answers, 1u);

  server.AddUser(kUser, "changed");
  server.Deliver(kUser, "INBOX", MakeMessage(700));
  // Open sessions are signed in already and would go on working; without them the next run has to
  // use the old password.
  mail::SessionManager::GetInstance()->RemoveAllSessions();
  EXPECT_TRUE(shared::IsSignInError(BringAllHome(&client, account)));
}

TEST(ListAllImapMailsTaskQueueTest, ALargeTextComesHomeBesideASmallOne) {
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  server.Deliver(
      kUser, "INBOX",
      "Subject: x\r\nMIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n"
      "--b\r\nContent-Type: text/plain\r\n\r\nsmall\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>large</p><!--" +
          std::string(1'100'000, 'x') + "-->\r\n--b--\r\n");
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  EXPECT_FALSE(BringAllHome(&client, account));
  const entity::MailMetaPtr mail = client.ReadStoredMails(account, "INBOX").at(0);
  ASSERT_TRUE(mail->Summary);
  // The page wins over the small plain text, and its long comment does not get into the summary.
  EXPECT_EQ(*mail->Summary, "large");
}

TEST(DiskIdleDetectorTest, RestsForTheWorkOfOthers) {
  const auto run = [](DiskIdleDetector* disk, int seconds, std::optional<int> others) {  // its own work takes 50%
    std::string seen;
    for (int i = 0; i < seconds; ++i) {
      // The detector sees the load of others plus its own 50%, which is there only while it allows
      // work. The sign is its verdict after the sample.
      const int own = disk->idle() ? 50 : 0;
      disk->AddSample(others ? std::optional(*others + own) : others, disk->idle());
      seen += disk->idle() ? '+' : '-';
    }
    return seen;
  };
  DiskIdleDetector disk;
  // After ten samples of 55% it rests for one. That sample holds the load of others alone, 5%, so
  // work goes on.
  EXPECT_EQ(run(&disk, 22, 5), "++++++++++-+++++++++++");
  // The samples taken at rest still show 45%, so it does not start again.
  EXPECT_EQ(run(&disk, 12, 45), "------------");
  // One quiet second is not enough after that: work is allowed at the fourth sample.
  EXPECT_EQ(run(&disk, 5, 0), "---++");
  // Without a measurement nothing holds the work back.
  EXPECT_EQ(run(&disk, 30, std::nullopt), std::string(30, '+'));
}

}  // namespace
}  // namespace qx
