/*
 * Sends mails to a local Dovecot server and checks which of them the client announces to the user,
 * in which order and how often. Watch ties the push and poll services to the notification flow,
 * whose findings end in the announce callback and are gathered in announced_; IsAnnounced then
 * waits for that string. The last test leaves out the server's mails and hands listings straight
 * to the notifier. Services, notifier and test clock are shared by the whole process, so callbacks
 * must be set before an account is registered, and a changed clock must be set back.
 */
#include "engine/arrival/mail_notification_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/push_service_imap.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/pop/push_service_pop.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/base/time.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// The members are destroyed from the last to the first: the client goes before the server it talks
// to and before the folder that holds its profile.
class NewMailTest : public testing::Test {
 protected:
  // The settings are extra lines for the server's configuration. The user must exist on the server
  // before a test adds an account that logs in.
  explicit NewMailTest(const std::string& settings = {}) : server_(settings) {
    server_.AddUser(kUser, "secret");
    client_ = std::make_unique<test::Client>(profile_.path());
  }
  // The subject also makes the Message-ID, so different subjects give different mails. The Date
  // header is the same for all of them and cannot show which came later.
  void Deliver(const std::string& subject) {
    server_.Deliver(kUser, "INBOX",
                    "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
                        "@example.org>\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nHello\r\n");
  }
  // From now on new mail is looked for; what came before is old.
  void Watch(PushService* service, int64_t account) {
    // Waits for the next full second of the wall clock, counted in ticks: if the clock ends in 300
    // ms, that is 700 ms plus the 50 below. IMAP gives the arrival of a mail in whole seconds, so
    // a mail from before and one from after could otherwise bear the same time.
    const int64_t next_second = platform::TicksMs() + 1000 - platform::NowMs() % 1000;
    ASSERT_TRUE(test::RunUntil([&] { return platform::TicksMs() > next_second + 50; }));  // the clock of files lags
    // Subjects are joined without a separator in the order of their announcement, so with subjects
    // of one letter the string shows order, gaps and repetitions.
    NewMailNotifier::GetInstance()->SetWindows({.announce = [this](int64_t, const entity::MailMetas& mails) {
      for (const entity::MailMetaPtr& mail : mails) announced_ += mail->Subject;
    }});
    // Makes the callback for both ways; the flag tells the scheduler whether the server pushed or
    // a poll is due.
    const auto look = [](bool push) {
      return [push](int64_t id) {
        FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(id, push);
      };
    };
    PushServiceIMAP::GetInstance()->SetPushCallback(look(true));
    service->SetPollCallback(look(false));
    // Comes last, so that the first event of the account finds its callbacks in place.
    service->Register(account);
  }
  // Waits for the length and compares afterwards, so a wrong or surplus subject fails at once
  // instead of after 30 s. A repetition that comes later shows in the next call: a second "b"
  // would spoil "bcdef".
  bool IsAnnounced(const std::string& subjects) {
    return test::RunUntil([&] { return announced_.size() >= subjects.size(); }, 30000) && announced_ == subjects;
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  std::string announced_;
};

TEST_F(NewMailTest, IsAnnouncedAtOnceAndOnce) {
  Deliver("a");
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  Watch(PushServiceIMAP::GetInstance(), account);
  // The old mail must be stored first; it never appears in the expected strings, which begin with
  // "b".
  ASSERT_TRUE(test::Becomes([&] { return client_->ReadStoredMails(account, "INBOX").size(); }, 1));
  Deliver("b");
  EXPECT_TRUE(IsAnnounced("b")) << announced_;
  // Within the same second, too.
  for (const char* const subject : {"c", "d", "e", "f"}) {
    Deliver(subject);
    // The result is not looked at here, since the comparison after the loop also finds a mail that
    // is missing. Waiting for each one lets the next arrive right behind an announcement.
    test::RunUntil([&] { return announced_.ends_with(subject); }, 10000);
  }
  EXPECT_TRUE(IsAnnounced("bcdef")) << announced_;

  // The connection breaks and "g" arrives while nobody listens, so the client has to connect again
  // and find by itself what it missed.
  server_.Kill();
  Deliver("g");
  server_.Start();
  EXPECT_TRUE(IsAnnounced("bcdefg")) << announced_;
}

// As on a computer that another system shares, whose clock shows the hour of a zone.
TEST_F(NewMailTest, IsAnnouncedWhileTheClockIsAhead) {
  Deliver("a");
  // Eight hours ahead, for the client alone: the server goes on stamping mails with the true time,
  // so "b" looks eight hours old to the client.
  platform::SetClockForTests(platform::NowMs() + 28'800'000);
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  Watch(PushServiceIMAP::GetInstance(), account);
  // The stamp is the mark that later mails are measured against. "b" must not arrive before it is
  // there, or it might count as old.
  EXPECT_TRUE(test::RunUntil([&] { return HasNotifiedStamp(account, "INBOX"); }));
  Deliver("b");
  EXPECT_TRUE(IsAnnounced("b")) << announced_;
  // Gives back the real clock. The checks above do not end the test when they fail, so this line
  // is reached after them too.
  platform::SetClockForTests(std::nullopt);
}

TEST_F(NewMailTest, ALongRowOfMailsDoesNotHoldBackTheNext) {
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  Watch(PushServiceIMAP::GetInstance(), account);
  for (char subject = 'a'; subject <= 'z'; ++subject) {
    Deliver({subject});
    // The first mail may take 30 s, as the account has to log in and list first; each later one
    // must be told within 4.5 s, however many went before.
    ASSERT_TRUE(test::RunUntil([&] { return announced_.ends_with(subject); }, subject == 'a' ? 30000 : 4500))
        << subject;
  }
}

class WithoutIdleTest : public NewMailTest {
 protected:
  // A server that does not offer IDLE cannot push, which leaves polling as the way to find the
  // mail.
  WithoutIdleTest() : NewMailTest("imap_capability = IMAP4rev1") {}
};

TEST_F(WithoutIdleTest, PollingFindsIt) {
  PushServiceIMAP* const service = PushServiceIMAP::GetInstance();
  service->SetPollInterval(200);
  Watch(service, client_->AddIMAPAccount(server_, kUser, "secret"));
  Deliver("a");
  EXPECT_TRUE(IsAnnounced("a")) << announced_;
}

TEST_F(NewMailTest, OfAPOPAccountIsPolled) {
  PushServicePOP* const service = PushServicePOP::GetInstance();
  service->SetPollInterval(200);
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  Watch(service, account);
  // With a stamp of 1 the header's date in January 2026 is later and counts as news. Against a
  // stamp of the present it would be old.
  SetNotifiedStamp(account, "1", 1);  // these mails carry the date of their header
  Deliver("a");
  EXPECT_TRUE(IsAnnounced("a")) << announced_;
}

// Mails as a listing brings them, and what the user hears of them.
TEST_F(NewMailTest, OnlyNewsIsTold) {
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxById(account, "INBOX");
  int64_t last_id = 0;
  // Ids count up with each call, so the numbers in the expected strings say which call made the
  // mail.
  const auto make = [&](int64_t date, const std::string& mailbox = "INBOX") {
    entity::MailMeta mail{
        .LocalId = ++last_id, .account_id = account, .account_kind = entity::kImap, .ReceivedDate = date};
    mail.Unread = true;
    mail.Mailbox = mailbox;
    return std::make_shared<const entity::MailMeta>(mail);
  };
  notify::MailNotificationDelegate observer;
  std::string told;
  observer.OnNewMails = [&](const entity::Mailbox&, const entity::MailMetas& mails) {
    for (const auto& mail : mails) told += std::to_string(mail->LocalId) + " ";
  };
  // The three callbacks write to one string, which thus also fixes their order: new mails, then
  // the reminder, then the list.
  observer.OnMailsUpdated = [&](const auto&...) { told += "listed|"; };
  NewMailNotifier* const notifier = NewMailNotifier::GetInstance();
  notifier->SetWindows({.announce = [&](auto&&...) { told += "remind "; }});
  const auto list = [&](const entity::MailMetas& mails) { notifier->OnMailsListed(inbox, mails); };

  platform::SetClockForTests(platform::NowMs() + 36'000'000);  // is set right later
  // The clock is ten hours ahead, so this mail bears the true present. If the wrong clock left its
  // mark, mail 3 below would lie ten hours before it and stay untold.
  list({make(platform::NowMs() - 36'000'000)});
  platform::SetClockForTests(std::nullopt);
  list({make(platform::NowMs() - 3'600'000)});
  EXPECT_EQ(std::exchange(told, ""), "listed|listed|");  // came before the start
  list({make(platform::NowMs())});
  EXPECT_EQ(std::exchange(told, ""), "3 remind listed|");
  SetNotifiedStamp(account, "INBOX", 1000);
  // Mail 4 has just the date of the stamp and is not news; mail 5 is later and is.
  list({make(1000), make(2000)});
  EXPECT_EQ(std::exchange(told, ""), "5 remind listed|");
  // Mail 6 shares its date with mail 5, which was told already, and is news all the same. Listed a
  // second time, it is not told again.
  const auto next = make(2000);
  list({next});
  list({next});
  EXPECT_EQ(std::exchange(told, ""), "6 remind listed|listed|");
  list({make(3000, "Elsewhere")});  // a rule took it to a folder that is not known yet
  // Two listings give a single "listed|", and mail 7 is not told. Its date still moves the stamp
  // of the inbox to 3000.
  list({});
  EXPECT_EQ(std::exchange(told, ""), "listed|");
  EXPECT_EQ(GetNotifiedStamp(account, "INBOX"), 3000);
  cache::SetRemindNewMails(account, false);
  // Without reminders the observer still hears of mail 8; just "remind" is left out.
  list({make(4000)});
  EXPECT_EQ(std::exchange(told, ""), "8 listed|");

  // Mail 9 is dated an hour ahead. It is told, but must not push the mark beyond the present, or
  // mail 10 would be taken for old.
  const auto future = make(platform::NowMs() + 3'600'000), present = make(platform::NowMs());
  list({future});
  list({future, present});
  EXPECT_EQ(std::exchange(told, ""), "9 listed|10 listed|");
  // The copy keeps id 10 and its date is far beyond the stamp of 1000 in the new folder. That it
  // was told in the inbox is what keeps it silent here.
  auto moved = std::make_shared<entity::MailMeta>(*present);
  moved->Mailbox = "Trash";
  SetNotifiedStamp(account, "Trash", 1000);
  notifier->OnMailsListed(cache::GetMailboxById(account, "Trash"), {moved});
  EXPECT_EQ(told, "listed|");
}

}  // namespace
}  // namespace qx
