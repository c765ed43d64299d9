/*
 * Tests mails that wait for a delivery time, with a clock that the test sets itself. Save stores a
 * draft with a time, TickAfter moves the clock and lets the checker look once, and a mail that is
 * due goes through the outbox to a test SMTP server. A time that passes while the client is closed
 * makes a mail missed: it stays a draft and is reported through the callback for outdated mails.
 * Restart replaces the client on the same profile, so what the checker knows after it comes from
 * storage. Cases with an offline account look into the outbox instead of the server.
 */
#include "engine/sending/schedule_mail_checker.h"

#include <gtest/gtest.h>

#include "engine/downlink/downlink_service.h"
#include "engine/lock/app_locker.h"
#include "engine/sending/mail_send_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/time.h"
#include "platform/files/path.h"
#include "storage/app/main_storage.h"
#include "storage/base/connection.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/offline_account.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";
constexpr int64_t kHourMs = 3'600'000;

class ScheduleMailCheckerTest : public testing::Test {
 protected:
  // The clock set by a test holds for the whole process and would otherwise carry over into the
  // next one.
  ~ScheduleMailCheckerTest() override { platform::SetClockForTests(std::nullopt); }

  static ScheduleMailChecker* Checker() { return ScheduleMailChecker::GetInstance(); }
  void Restart() {
    client_.reset();
    client_.emplace(profile_.path());
    test::AwaitDatabase(&*client_);
    // The probe reads network_ at each call, so a test can change the network without setting it
    // again.
    Checker()->SetNetworkProbe([this] { return network_; });
  }
  // hours 0: without a delivery time.
  int64_t Save(const std::string& subject, int hours, int64_t draft = 0) {
    const auto mail = test::MakeIMAPMail(account_, subject);
    mail->meta->SetScheduleDelivery(hours != 0);
    mail->meta->OrigDate = start_ + hours * kHourMs;
    const auto saved = client_->Expect<WriteMailCallback>();
    // A draft id other than 0 names the mail that this one replaces, which is how a test changes a
    // time or takes it away.
    SaveDraft(false, mail, {.draft = {account_, draft}}, saved);
    return std::get<0>(saved.Wait())->meta->LocalId;
  }
  bool IsStored(int64_t mail) {
    entity::MailMetaPtr meta;
    return client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->GetMailMeta(mail, &meta) && meta; });
  }
  std::string MoveTo(int64_t mail, const std::string& mailbox) {  // where it was
    return client_->OnDb([&] {
      entity::MailMetaPtr stored;
      EXPECT_TRUE(storage::GetMailMetaProvider(account_)->GetMailMeta(mail, &stored));
      // Changes a copy of the stored row and writes it back directly, so only the mailbox differs
      // and the delivery time stays.
      entity::MailMeta moved = *stored;
      moved.Mailbox = mailbox;
      EXPECT_TRUE(storage::GetMailMetaProvider(account_)->UpdateMailMeta(moved));
      return stored->Mailbox;
    });
  }
  std::string outbox() const { return storage::GetOutboxMailboxId(cache::GetAccountMeta(account_)->key()); }
  void TickAfter(int hours) {
    // The hours count from start_ and not from the last tick, so calling this twice with 1 looks
    // twice at the same moment.
    platform::SetClockForTests(start_ + hours * kHourMs);
    Checker()->Tick();
    // Confirmed, loaded, put into the outbox.
    for (int step = 0; step < 3; ++step) test::AwaitDatabase(&*client_);
  }
  void ExpectLastSent(size_t count, const std::string& subject) {
    // Waits for at least count mails, so that one too many ends the wait at once and then fails
    // the exact check below.
    ASSERT_TRUE(test::Becomes([&] { return sending_.mails().size(); }, testing::Ge(count), 30000));
    const auto mails = sending_.mails();
    EXPECT_TRUE(mails.size() == count && mails.back().data.contains("Subject: " + subject)) << subject;
  }

  // Taken from the real clock before a test sets its own. Delivery times and clock settings are
  // counted from here.
  const int64_t start_ = platform::NowMs();
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  const test::SmtpServer sending_{server_};
  std::optional<test::Client> client_;
  int64_t account_ = 0;
  platform::ConnectionType network_ = platform::ConnectionType::kEthernet;
};

TEST_F(ScheduleMailCheckerTest, SendsWhatTheUserStillWantsWhenItsTimeHasCome) {
  server_.AddUser(kUser, "secret");
  Restart();
  account_ = client_->AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t due = Save("due", 1);
  Restart();
  // The inner Save runs first and sets one hour; the outer one replaces that draft and sets three.
  // "plain" below loses its time in the same way.
  const int64_t edited = Save("edited", 1), later = Save("later", 3, Save("later", 1));
  const int64_t plain = Save("plain", 0, Save("plain", 1)), deleted = Save("deleted", 1);
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetAccountStorage(account_)->RecycleMails({deleted}); }));
  Checker()->Suspend(account_, edited);
  network_ = platform::ConnectionType::kNone;  // the computer has just woken up
  // due has reached its time, but without a network it has to stay a draft and be tried again.
  TickAfter(1);
  EXPECT_TRUE(IsStored(due));
  network_ = platform::ConnectionType::kWifi;
  TickAfter(1);
  // Exactly one mail may leave, although four others had a time of one hour at first: one is
  // suspended, one has moved to three hours, one has no time any more and one is deleted.
  ExpectLastSent(1, "due");
  EXPECT_TRUE(IsStored(edited) && IsStored(later) && IsStored(plain));
  EXPECT_FALSE(Checker()->IsEmpty());

  Checker()->Resume(account_, edited);
  // edited was due at one hour and goes at two. A delay while the client is running does not make
  // a mail missed.
  TickAfter(2);
  ExpectLastSent(2, "edited");
  TickAfter(3);
  ExpectLastSent(3, "later");
  EXPECT_TRUE(Checker()->IsEmpty());
}

TEST_F(ScheduleMailCheckerTest, ADraftThatIsPutBackKeepsItsTimeThroughRestartAndSynchronisation) {
  server_.AddUser(kUser, "secret");
  Restart();
  account_ = client_->AddIMAPAccount(server_, kUser, "secret", &sending_);
  const int64_t mail = Save("back", 1);
  const std::string drafts = MoveTo(mail, "Trash");
  Restart();
  // The mail lies in Trash, so the new client does not count it among those that wait.
  EXPECT_TRUE(Checker()->IsEmpty());
  MoveTo(mail, drafts);
  const auto synced = client_->Expect<DoneCallback>();
  SyncDownlinkMails(cache::GetMailboxById(account_, drafts), 2, synced);
  ASSERT_FALSE(std::get<0>(synced.Wait()));
  // Sets the clock without a tick, so that the next line sees the mail due but not yet sent.
  platform::SetClockForTests(start_ + kHourMs);
  EXPECT_FALSE(Checker()->IsEmpty());  // due, and not sent yet
  TickAfter(1);
  ExpectLastSent(1, "back");
}

TEST_F(ScheduleMailCheckerTest, AMailThatTheFullDiskKeepsBackGoesLater) {
  Restart();
  account_ = test::AddOfflineAccount(&*client_);
  const int64_t due = Save("due", 1);
  storage::Connection2 disk;
  ASSERT_TRUE(disk.Open(platform::JoinPath(cache::GetAccountMeta(account_)->data_path, "mail.db")));
  // The trigger belongs to the database file, so it also stops the client's own connections. Each
  // insert into MailMeta fails as on a full disk, while reading and updating still work.
  ASSERT_TRUE(disk.Execute("CREATE TRIGGER Full BEFORE INSERT ON MailMeta BEGIN SELECT RAISE(ABORT,'full'); END"));
  TickAfter(1);
  EXPECT_TRUE(client_->ReadStoredMails(account_, outbox()).empty());
  // The mail had been taken up for sending and has to return to those that wait, or it would be
  // lost until the next start.
  EXPECT_TRUE(test::RunUntil([&] { return !Checker()->IsEmpty(); }));
  ASSERT_TRUE(disk.Execute("DROP TRIGGER Full"));
  TickAfter(1);
  EXPECT_EQ(client_->ReadStoredMails(account_, outbox()).size(), 1u);
  // When it fails its draft is there again, and waits for no time.
  EXPECT_TRUE(client_->OnDb([&] {
    entity::MailMetaPtr draft;
    // The draft is not gone after it went to the outbox, but kAll is needed to find it. Its time
    // has been cleared, so it cannot be sent a second time by the checker.
    return storage::GetMailMetaProvider(account_)->GetMailMeta(due, &draft, storage::RowScope::kAll) &&
           !draft->IsScheduleDelivery();
  }));
}

TEST_F(ScheduleMailCheckerTest, AMissedMailIsToldWhenSomebodyCanHearIt) {
  Restart();
  account_ = test::AddOfflineAccount(&*client_);
  const int64_t missed = Save("missed", 1);
  MoveTo(Save("thrown away", 1), "Trash");
  platform::SetClockForTests(start_ + 2 * kHourMs);
  Restart();  // a run without a window
  // Nobody has set a callback in this run, and the tick must not use up the message about the
  // missed mail.
  TickAfter(2);
  std::vector<entity::MailKey> told;
  // In the first pass the lock stays closed and in the second it is opened. told lives outside the
  // loop, so the check in the second pass also proves that the first has told nothing.
  for (const bool unlocks : {false, true}) {
    Restart();
    AppLocker* locker = AppLocker::GetInstance();
    locker->SetDesktop({.show_unlock_window = [] {}});
    locker->EnableLock("1234");
    ASSERT_TRUE(locker->Start());
    Checker()->SetOutdatedCallback([&](const auto& mails) { told = mails; });
    EXPECT_TRUE(told.empty());
    if (unlocks) locker->Unlock("1234", nullptr);
    TickAfter(2);
  }
  // Only missed is told, once. The other mail had the same time but lies in Trash.
  EXPECT_EQ(told, std::vector<entity::MailKey>(1, {account_, missed}));
  EXPECT_TRUE(IsStored(missed));
}

TEST_F(ScheduleMailCheckerTest, AMailThatMissedItsTimeStaysADraftAndIsToldOnce) {
  Restart();
  account_ = test::AddOfflineAccount(&*client_);
  const int64_t missed = Save("missed", 1);
  Save("waiting", 5);
  // The same start twice: the first run tells the mail, and the second has to remember that and
  // tell none.
  for (const size_t expected : {1, 0}) {
    platform::SetClockForTests(start_ + 2 * kHourMs);
    Restart();
    std::vector<entity::MailKey> told;
    Checker()->SetOutdatedCallback([&](const auto& mails) { told = mails; });
    TickAfter(2);
    EXPECT_EQ(told, std::vector<entity::MailKey>(expected, {account_, missed}));
    EXPECT_TRUE(IsStored(missed));
    // The mail with five hours is still waiting, so a missed one beside it does not empty the
    // checker.
    EXPECT_FALSE(Checker()->IsEmpty());
  }
}

TEST_F(ScheduleMailCheckerTest, AMailWaitsAgainWhenOnlyTheClockWasAhead) {
  // The corrected clock is noticed either at a start or through the notification while the client
  // runs, and both ways are tried, each with its own account.
  for (const bool restarts : {true, false}) {
    Restart();
    account_ = test::AddOfflineAccount(&*client_);
    Save("ahead", 2);
    ASSERT_TRUE(client_->OnDb([&] {
      storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
      const auto received = test::MakeIMAPMail(account_, "received");
      received->meta->Mailbox = "INBOX";
      received->meta->ReceivedDate = start_;
      entity::Mailbox inbox;
      inbox.Id = "INBOX";
      inbox.Type = entity::kInbox;
      return storage->mailbox_provider()->InsertMailbox(inbox) && storage::SaveMail(storage, received);
    }));
    platform::SetClockForTests(start_ + 8 * kHourMs);
    Restart();
    size_t told = 0;
    Checker()->SetOutdatedCallback([&](const auto& mails) { told += mails.size(); });
    // At eight hours the mail, due at two, counts as missed.
    EXPECT_TRUE(test::Becomes([&] { return told; }, 1)) << restarts;
    // A clock that has lost its date, or is behind, says nothing; the right one does.
    for (const int64_t now : {int64_t{1000}, start_ - kHourMs, start_ + kHourMs}) {
      // Of the three clocks only start_ plus one hour lies between the received mail, dated
      // start_, and the delivery at two hours. With it the mail waits again; with the two earlier
      // ones the checker stays empty.
      platform::SetClockForTests(now);
      if (restarts) Restart();
      notify::TimeChangedNotification::GetList()->NotifyTimeChanged();
      for (int step = 0; step < 3; ++step) test::AwaitDatabase(&*client_);
      EXPECT_EQ(Checker()->IsEmpty(), now < start_) << restarts;
    }
    TickAfter(2);
    EXPECT_EQ(client_->ReadStoredMails(account_, outbox()).size(), 1u) << restarts;
    // The second pass saves and starts anew, and needs a clock that is right again.
    platform::SetClockForTests(start_);
  }
}

}  // namespace
}  // namespace qx
