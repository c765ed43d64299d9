/*
 * Checks what the client tells about logins and reachability when a mail server changes its mind
 * or goes away. The tests run a real client against a local Dovecot, change the user's password or
 * stop the server, and count the callbacks that follow. A killed server loses its connections, so
 * the client has to log in again and meets the new state.
 */
#include "engine/accounts/heard_logins.h"

#include "engine/accounts/log_in.h"
#include "engine/listing/mail_list_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "protocol/base/session_manager.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/fake_services.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

TEST(HeardLoginsTest, APasswordThatWasChangedElsewhereIsToldOnceAndUnasked) {
  constexpr const char* kUser = "anna@example.org";
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  test::Client client(profile.path());
  int refused = 0, verified = 0;
  // Besides counting, this marks the account as not authenticated, so the check at the end shows
  // that a good login takes the mark away.
  test::FakeServices::Install().logins->login_refused = [&](const entity::AccountMeta& account) {
    ++refused;
    cache::UpdateAccountAuthentication(account.id, false);
  };
  notify::AccountNotificationDelegate events;
  events.OnAccountVerified = [&](const entity::AccountMeta&) { ++verified; };
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  client.StartBackgroundWorks();
  server.Deliver(kUser, "INBOX", "Subject: a\r\n\r\nHello\r\n");
  // The mail arrives without being asked for, which proves that the background works had logged in
  // with the old password.
  ASSERT_TRUE(test::Becomes([&] { return client.ReadStoredMails(account, "INBOX").size(); }, 1));

  server.AddUser(kUser, "changed");
  server.Kill();  // with the connections that were logged in before
  server.Start();
  EXPECT_TRUE(test::RunUntil([&] { return refused > 0; }, 15000));
  // Four more seconds must pass without a second report, although the background works go on.
  EXPECT_FALSE(test::RunUntil([&] { return refused > 1; }, 4000));
  EXPECT_EQ(verified, 0);

  server.AddUser(kUser, "secret");
  // Without the old sessions the listing has to log in anew and so prove the password.
  mail::SessionManager::GetInstance()->RemoveAllSessions();
  const auto listed = client.Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 2, listed);
  EXPECT_FALSE(std::get<0>(listed.Wait()));
  EXPECT_TRUE(test::Becomes([&] { return verified; }, 1));
  EXPECT_TRUE(cache::GetAccountConfig(account)->Authentication);
}

// Polling does not try it again so soon: the server might lock the account.
TEST(HeardLoginsTest, WhoAsksForHisMailsWhenTheServerTakesHisPasswordAgainGetsThem) {
  constexpr const char* kUser = "anna@example.org";
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  test::Client client(profile.path());
  test::FakeServices::Install();
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  // Gives the error of one listing, null when it succeeded.
  const auto list = [&] {
    const auto listed = client.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 2, listed);
    return std::get<0>(listed.Wait());
  };
  server.AddUser(kUser, "changed");
  server.Kill();
  server.Start();
  EXPECT_NE(list(), nullptr);
  server.AddUser(kUser, "secret");
  // The password is right again, yet the listing still fails: the refusal is remembered until
  // somebody logs in explicitly.
  EXPECT_NE(list(), nullptr);
  const auto logged_in = client.Expect<DoneCallback>();
  // Tries the password at once and lifts the refusal, after which the same listing works.
  LogIn(account, 2, logged_in);
  EXPECT_EQ(std::get<0>(logged_in.Wait()), nullptr);
  EXPECT_EQ(list(), nullptr);
}

TEST(HeardLoginsTest, WhatKeepsMailsAwayIsToldWhenItBeginsAndWhenItEnds) {
  constexpr const char* kUser = "anna@example.org";
  const test::TemporaryFolder profile;
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  test::Client client(profile.path());
  test::FakeServices::Install();
  const int64_t account = client.AddIMAPAccount(server, kUser, "secret");
  std::vector<bool> told;
  SetReachObserver([&](int64_t id, const shared::ErrorPtr& error) {
    EXPECT_EQ(id, account);
    // Keeps only changes, with reachable as the state before the first report. A first success
    // adds nothing, a failure adds false, a second failure adds nothing and the next success adds
    // true.
    if (!error != (told.empty() || told.back())) told.push_back(!error);
  });
  const auto list = [&] {
    const auto listed = client.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, "INBOX"), {}, kAllMails, 2, listed);
    return std::get<0>(listed.Wait());
  };
  EXPECT_FALSE(list());
  server.Kill();
  // Two failures in a row, to see that the observer's reports make one entry and not two.
  EXPECT_TRUE(list() && list());
  server.Start();
  EXPECT_FALSE(list());
  EXPECT_TRUE(test::Becomes([&] { return told; }, std::vector<bool>{false, true}));
  // The observer refers to locals of this test and must be gone before they are.
  SetReachObserver({});
}

}  // namespace
}  // namespace qx
