/*
 * Runs the client with its background works against a local mail server and checks that mails
 * reach its store, mostly without a test asking for them. Start opens a new client on the same
 * profile, so accounts and mails outlast it, and ComesIn watches the store until the expected
 * number is there. The cases are those in which mails could be missed or doubled: a restart, a
 * dead connection, more mails than a page, a limit on connections, and an account whose import is
 * not done.
 */
#include "engine/arrival/poll_notification.h"
#include "tests/engine_harness/fake_services.h"

#include <map>

#include "engine/accounts/account_life_span.h"
#include "engine/imap/push_service_imap.h"
#include "engine/listing/mail_list_service.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/services.h"
#include "storage/account/account_config_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/imap_relay.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// The constructor makes no client: a test has to call Start or fill client_ itself before it adds
// an account or uses ComesIn.
class PollNotificationTest : public testing::Test {
 protected:
  PollNotificationTest() { server_.AddUser(kUser, "secret"); }
  void Deliver(const std::string& folder, const std::string& subject) {
    server_.Deliver(kUser, folder,
                    "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
                        "@example.org>\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nHello\r\n");
  }
  void Start() {
    // The old client must be gone before the new one opens the profile. The assignment below alone
    // would build the new one while the old still lives.
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
    client_->StartBackgroundWorks();
  }
  // Waits up to 30 s for exactly this number; fewer or more at the end is a failure.
  testing::AssertionResult ComesIn(int64_t account, const std::string& mailbox, size_t count) {
    return test::Becomes([&] { return client_->ReadStoredMails(account, mailbox).size(); }, count, 30000);
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
};

TEST_F(PollNotificationTest, MailsComeInWithoutBeingAskedFor) {
  for (int i = 0; i < 120; ++i) Deliver("INBOX", std::to_string(i));  // more than a page
  Deliver("Work", "a");
  Start();
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  EXPECT_TRUE(ComesIn(account, "Work", 1));
  EXPECT_TRUE(ComesIn(account, "INBOX", 120));
  // The 120 are stored, so the 121st can only come by a later notice or listing.
  Deliver("INBOX", "pushed");
  EXPECT_TRUE(ComesIn(account, "INBOX", 121));

  client_.reset();
  // Arrives while no client runs. The account is not added again either: the new client has to
  // know it from the profile and list it by itself.
  Deliver("Work", "b");
  Start();
  EXPECT_TRUE(ComesIn(account, "Work", 2));

  // The removal answers through a callback. Without waiting for it, the look at the push service
  // could come too early.
  const auto removed = client_->Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoRemove(account, true, removed);
  EXPECT_TRUE(std::get<0>(removed.Wait()));
  EXPECT_FALSE(PushServiceIMAP::GetInstance()->IsRegistered(account));
}

TEST_F(PollNotificationTest, AfterASleepNewMailComesThoughTheLineHasDiedWithoutAWord) {
  // The client connects through the relay, while Deliver goes to the server directly. So the line
  // can die without the server noticing anything.
  test::IMAPRelay relay(server_.imap_port());
  Start();
  const int64_t account = client_->AddIMAPAccount(relay.port(), kUser, "secret");
  Deliver("INBOX", "a");
  EXPECT_TRUE(ComesIn(account, "INBOX", 1));
  // The condition is never true, so this lets the client work for the full 3 s.
  test::RunUntil([] { return false; }, 3000);  // the client has nothing to do any more but to wait
  relay.Freeze();
  Deliver("INBOX", "b");
  // Tells the client what it would hear from the system on waking.
  notify::TimeChangedNotification::GetList()->NotifyResumed();
  // 10 s instead of the 30 of ComesIn: a client that waits out a long timeout on the dead
  // connection fails here.
  EXPECT_TRUE(test::Becomes([&] { return client_->ReadStoredMails(account, "INBOX").size(); }, 2, 10000));
}

// As after a weekend in which the computer slept: the client hears of all of them at once.
TEST_F(PollNotificationTest, MoreNewMailsThanAPageLeaveNoGap) {
  Deliver("INBOX", "old");
  Deliver("Work", "last");
  Start();
  const int64_t account = client_->AddIMAPAccount(server_, kUser, "secret");
  // The summary shows that more than the head of the mail in "Work" was fetched. If the new mails
  // came before the inbox was done, the first listing might bring them and the gap could not
  // arise.
  ASSERT_TRUE(test::RunUntil(
      [&] {  // by now the inbox was brought home
        const entity::MailMetas mails = client_->ReadStoredMails(account, "Work");
        return !mails.empty() && mails[0]->Summary;
      },
      30000));
  for (int i = 0; i < 130; ++i) Deliver("INBOX", std::to_string(i));
  ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 2, {});
  // 130 new ones and the old one. A listing that ended with its first page would leave out those
  // between the page and "old".
  EXPECT_TRUE(ComesIn(account, "INBOX", 131));
}

// The user's other clients have taken the rest.
TEST(PollNotificationLimitTest, AnAccountLivesOnOneConnection) {
  constexpr int kLimit = 3;
  const test::TemporaryFolder profile;
  test::Dovecot server("mail_max_userip_connections = " + std::to_string(kLimit));
  server.AddUser(kUser, "secret");
  std::vector<std::unique_ptr<test::Peer>> phones;
  // Counts from 1, so with a limit of 3 there are two phones and one connection is left for the
  // client. The vector keeps the phones connected until the test ends.
  for (int i = 1; i < kLimit; ++i) {
    test::Peer& phone = *phones.emplace_back(std::make_unique<test::Peer>(test::ConnectToLoopback(server.imap_port())));
    // The server's greeting comes before any answer and must be read first.
    phone.ReadLine();
    phone.Write("1 LOGIN " + std::string(kUser) + " secret\r\n");
    // Passes over the lines that the server may send before the one that bears the tag of the
    // login.
    while (!phone.ReadLine().starts_with("1 OK")) {
    }
  }
  test::Client client(profile.path());
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  client.StartBackgroundWorks();
  for (const size_t count : {1, 2, 3}) {
    // The three mails are alike and have no Message-ID, yet each must be stored as a mail of its
    // own.
    server.Deliver(kUser, "INBOX", "Subject: x\r\n\r\nx\r\n");
    const auto listed = client.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 3, listed);
    // The callback brings an error that is false on success. If the listing opened a second
    // connection, the server would refuse it and the error would show here.
    EXPECT_FALSE(std::get<0>(listed.Wait())) << shared::ToText(std::get<0>(listed.Wait()));
    // The answer may be that of a listing which had asked before.
    EXPECT_TRUE(test::Becomes([&] { return client.ReadStoredMails(account, "INBOX").size(); }, count)) << count;
  }
}

// Each of its server's mails would be there twice.
TEST_F(PollNotificationTest, AnAccountThatIsBeingImportedIsListedAfterwards) {
  Deliver("INBOX", "a");
  // The background works are not started yet, so the import step can be stored before they deal
  // with the account.
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t imported = client_->AddIMAPAccount(server_, kUser, "secret");
  // Writes the step to the cache for the client that runs, and to the database for the one that
  // Start opens next.
  const auto store = [&](int32_t step) {
    const auto record = std::make_shared<entity::AccountMigrationContext>();
    record->qxId = imported;
    record->accountType = entity::kImap;
    record->currentMigrationType = step;
    cache::ChangeAccount(imported, [&](entity::AccountInfo* info) { info->config.MigrationContext = record; });
    return client_->OnDb([&] { return storage::GetAccountConfigProvider(imported)->SetMigrationContext(record); });
  };
  ASSERT_TRUE(store(migration::kTakingMails));
  Start();
  // A second account on the same mailbox serves as the measure: once its mail is there, the client
  // has had time to list, so an empty store of the imported one means left out and not late.
  const int64_t other = client_->AddIMAPAccount(server_, kUser, "secret");
  EXPECT_TRUE(ComesIn(other, "INBOX", 1));
  EXPECT_TRUE(client_->ReadStoredMails(imported, "INBOX").empty());
  ASSERT_TRUE(store(migration::kAccountDone));
  // With the import done, the word that the account is verified has to bring the listing that was
  // held back.
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(imported));
  EXPECT_TRUE(ComesIn(imported, "INBOX", 1));
}

TEST_F(PollNotificationTest, APOPAccountIsListedAtTheStart) {
  Start();
  int64_t related = 0;
  test::FakeServices::Install().cloud->after_add_account = [&](const entity::AccountMeta& added) {
    related = added.id;
  };
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  // Waits until the fake cloud has heard of the account, so the client is not closed in the middle
  // of adding it.
  EXPECT_TRUE(test::Becomes([&] { return related; }, account));
  client_.reset();
  Deliver("INBOX", "a");
  Start();
  // The server's INBOX is stored under the name "1" for a POP account.
  EXPECT_TRUE(ComesIn(account, "1", 1));
}

}  // namespace
}  // namespace qx
