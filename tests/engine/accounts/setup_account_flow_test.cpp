/*
 * Sets up accounts with SetupAccountFlow against a local mail server and checks what is in the
 * cache, in storage and, after a restart, in both. AddAccount runs the flow and waits; its second
 * argument names a removed account whose place the new one takes. Remove prepares such an account
 * with contacts and a calendar, and CountThings tells who owns them afterwards. A failed setup
 * must leave neither a new account nor a changed old one.
 */
#include "engine/accounts/setup_account_flow.h"

#include "engine/accounts/account_config_detect_flow.h"
#include "engine/accounts/account_life_span.h"
#include "engine/calendar/merge_calendars.h"
#include "entity/account_state.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "protocol/base/error_code.h"
#include "storage/account/account_removal.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "storage/mail/account_storage.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class SetupAccountFlowTest : public testing::Test {
 protected:
  SetupAccountFlowTest() {
    server_.AddUser("anna@example.org", "secret");
    server_.Deliver("anna@example.org", "Work/Done", "Subject: x\r\n\r\nx\r\n");
    Restart();
  }
  void Restart() {
    // The old client has to close the profile before the next one opens it; assignment alone would
    // build the new client first.
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }

  template <class Config>
  std::shared_ptr<const Config> MakeServer(uint16_t port, const std::string& password) {
    auto config = std::make_shared<Config>();
    config->host = "127.0.0.1";
    config->port = port;
    config->sslType = entity::ConnectionSecurity::Clear;
    config->user = "anna@example.org";
    config->pass = password;
    return config;
  }
  // Only kinds 2 and 3 get a server to receive from. Another kind comes out without one, which a
  // test below uses as an account that cannot be set up.
  entity::AccountInfo MakeAccount(entity::AccountKind kind, const std::string& password = "secret") {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = kind;
    account.meta.email = account.meta.name = account.config.Email = "anna@example.org";
    if (kind == 2)
      account.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>(server_.imap_port(), password);
    if (kind == 3) account.config.POPServerConfig = MakeServer<entity::POPServerConfig>(server_.pop3_port(), password);
    return account;
  }
  std::pair<shared::ErrorPtr, int64_t> AddAccount(const entity::AccountInfo& account, int64_t replaced = 0) {
    const auto set_up = client_->Expect<SetupAccountFlow::Callback>();
    std::make_shared<SetupAccountFlow>()->Start(account, set_up, replaced);
    const auto& [error, key] = set_up.Wait();
    // A failure gives id 0, and then the kind must be 0 too.
    EXPECT_EQ(key.kind, key.id ? account.meta.type : 0);
    return {error, key.id};
  }

  // An account that was removed. Of its contacts a server has one.
  int64_t Remove() {
    const int64_t account = AddAccount(MakeAccount(entity::kImap)).second;
    EXPECT_TRUE(client_->OnDb([&] {
      // The empty etag makes a contact still to be uploaded, with the UID "li"; "1" makes one in
      // step with the server, with the UID "li1". The different UIDs keep them two contacts.
      for (const char* const etag : {"", "1"}) {
        const auto status = *etag ? entity::kCardInStep : entity::kCardToBeUploaded;
        entity::VCard card{.AccountId = account, .Status = status, .Type = entity::kPersonalContact, .Etag = etag};
        card.Raw = std::string("BEGIN:VCARD\nVERSION:3.0\nFN:Li\nUID:li") + etag + "\nEND:VCARD\n";
        if (!storage::ContactsStorage::GetInstance()->SaveContact(&card, true)) return false;
      }
      ical::CalendarMeta calendar{.AccountId = account, .SyncId = "1"};
      if (!storage::GetCalendarProvider()->AddCalendar(&calendar)) return false;
      calendar_ = calendar.Id;
      ical::Event event{.CalendarId = calendar_, .Uid = "a", .HRef = "/a.ics", .ETag = "1"};
      return storage::GetCalendarProvider()->SaveEvent(&event, false);
    }));
    const auto removed = client_->Expect<std::function<void(bool)>>();
    AccountLifeSpan::DoRemove(account, false, removed);
    removed.Wait();
    return account;
  }
  // Contacts and calendars.
  std::pair<size_t, size_t> CountThings(int64_t account) {
    // The storage is read on the database thread through OnDb, and the pair is handed back to the
    // test.
    return client_->OnDb([&] {
      std::vector<entity::VCard> cards;
      std::vector<ical::CalendarMetaPtr> calendars;
      storage::ContactsStorage::GetInstance()->vcard_provider()->GetVCardsOfAccount(account, false, std::nullopt, false,
                                                                                    &cards);
      storage::GetCalendarProvider()->GetCalendars(account, storage::RowScope::kAll, &calendars);
      return std::pair(cards.size(), calendars.size());
    });
  }

  // Members are destroyed in reverse order, so the client ends before its server and its folder.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t calendar_ = 0;  // of the removed account
};

using Things = std::pair<size_t, size_t>;

TEST_F(SetupAccountFlowTest, AnAddressAndAPasswordBringTheMailsHome) {
  client_->StartBackgroundWorks();
  ServerConfig servers;
  servers.imap_server = servers.smtp_server = "127.0.0.1";
  servers.imap_port = server_.imap_port();
  servers.imap_count = 1;
  AccountConfigDetectFlow detection;
  detection.SetAccount("anna@example.org", "secret", &servers);
  entity::AccountInfo found;
  detection.Start(false, [&](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
    EXPECT_FALSE(error) << shared::ToText(error);
    found = *account;
  });
  // The result arrives later through the callback; a type other than 0 shows that it is there.
  ASSERT_TRUE(test::RunUntil([&] { return found.meta.type != 0; }));
  found.meta.email = found.meta.name = found.config.Email = "anna@example.org";
  const int64_t account = AddAccount(found).second;
  // The mail may arrive after the setup has reported success, so the count is awaited, not read
  // once.
  EXPECT_TRUE(test::Becomes([&] { return client_->ReadStoredMails(account, "Work/Done").size(); }, 1));
}

TEST_F(SetupAccountFlowTest, ANewAccountIsThereWithItsFoldersAndStays) {
  std::vector<int64_t> added;
  {
    // The inner block removes the observer before the client is restarted.
    notify::AccountNotificationDelegate observer;
    observer.OnAccountAdded = [&](const entity::AccountMeta& meta) { added.push_back(meta.id); };
    const auto [error, account] = AddAccount(MakeAccount(entity::kImap));
    EXPECT_FALSE(error) << shared::ToText(error);
    EXPECT_EQ(added, std::vector{account});
    EXPECT_EQ(cache::GetMailboxById(account, "Work/Done").DisplayName, "Done");
    EXPECT_EQ(cache::GetAccountConfig(account)->WebMailSettings->localSignature, "#QX_DefaultSignature#");
  }
  Restart();
  // After the restart the cache is filled anew, so these checks show that account and folders were
  // stored.
  ASSERT_TRUE(cache::GetAccount(added.front()));
  EXPECT_EQ(cache::GetMailboxById(added.front(), "Work/Done").DisplayName, "Done");
  EXPECT_EQ(cache::GetMailboxByType(added.front(), -10).Type, -10);
}

TEST_F(SetupAccountFlowTest, AKnownAddressBringsItsNewPassword) {
  const int64_t account = AddAccount(MakeAccount(entity::kImap)).second;
  // Adding the same user again gives the server a new password, while the client still holds
  // "secret".
  server_.AddUser("anna@example.org", "new");
  EXPECT_EQ(mail::CodeOf(AddAccount(MakeAccount(entity::kImap, "wrong")).first), mail::ErrorCode::Authentication);
  // A rejected login must not overwrite the password that is stored.
  EXPECT_EQ(cache::GetAccountConfig(account)->GetPassword(), "secret");
  int verified = 0;
  notify::AccountNotificationDelegate observer;
  observer.OnAccountVerified = [&](const entity::AccountMeta&) { ++verified; };
  const auto [error, known] = AddAccount(MakeAccount(entity::kImap, "new"));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(known, account);
  // The observer came after the failed attempt, so the one notice belongs to the successful login.
  EXPECT_EQ(verified, 1);
  EXPECT_EQ(cache::GetAccountCount(), 1);
  EXPECT_EQ(cache::GetAccountConfig(account)->GetPassword(), "new");
}

// The provider has moved the mails elsewhere, and now wants a token.
TEST_F(SetupAccountFlowTest, AKnownAddressBringsItsNewServerAndWayToLogIn) {
  const int64_t account = AddAccount(MakeAccount(entity::kImap)).second;
  test::Dovecot second;
  second.AddUser("anna@example.org", "secret");
  // With the first server gone, the setup can succeed only by using the new port.
  server_.Kill();
  entity::AccountInfo moved = MakeAccount(entity::kImap);
  moved.config.IMAPServerConfig = MakeServer<entity::IMAPServerConfig>(second.imap_port(), "secret");
  auto sending = std::make_shared<entity::SMTPServerConfig>();
  sending->host = "127.0.0.1";
  // The test starts no server on this port, so the sending side has to be taken over without a
  // login there.
  sending->port = 26;
  sending->user = "anna@example.org";
  sending->verifyMethod = 1;
  sending->refreshToken = "token";
  moved.config.SMTPServerConfig = sending;
  EXPECT_EQ(AddAccount(moved).second, account);
  // The first round reads the cache as the flow left it, the second what was stored.
  for (const bool restarted : {false, true}) {
    if (restarted) Restart();
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    EXPECT_EQ(config->IMAPServerConfig->port, second.imap_port());
    ASSERT_TRUE(config->SMTPServerConfig);
    EXPECT_EQ(config->SMTPServerConfig->port, 26);
    EXPECT_EQ(config->SMTPServerConfig->verifyMethod, 1);
    EXPECT_EQ(config->SMTPServerConfig->refreshToken, "token");
  }
}

// The user was told how many mails are deleted, and of nothing else.
TEST_F(SetupAccountFlowTest, OfARemovedAccountOnlyTheMailsGoAndOnlyWhenANewOneIsThere) {
  const int64_t old = Remove();
  // A reference to the live list, so the checks below see its later changes.
  const auto& removed = cache::GetCacheManager()->removed_accounts();
  entity::AccountInfo unusable = MakeAccount(entity::kPop), other = MakeAccount(entity::kImap);
  auto nobody = std::make_shared<entity::POPServerConfig>(*unusable.config.POPServerConfig);
  nobody->user.clear();
  unusable.config.POPServerConfig = nobody;
  // Three attempts that must not use up the removed account: a wrong password, an empty user name,
  // and a login that succeeds but belongs to another address.
  EXPECT_TRUE(AddAccount(MakeAccount(entity::kImap, "wrong"), old).first);
  EXPECT_TRUE(AddAccount(unusable, old).first);
  other.meta.email = other.config.Email = "ben@example.org";  // with which the user has logged in on a web page
  EXPECT_FALSE(AddAccount(other, old).first);
  EXPECT_EQ(removed.size(), 1u);
  EXPECT_EQ(CountThings(old), Things(2, 1));

  // So stands one whose folder could not be read when the client started.
  const auto rows = [] { return storage::MainStorage::GetInstance()->account_meta_provider(); };
  // The row now says active although the account was removed; the replacement has to work in this
  // state as well.
  EXPECT_TRUE(client_->OnDb([&] { return rows()->UpdateValid(old, entity::kAccountActive); }));
  // The new account uses POP where the removed one used IMAP, so contacts and calendars do not
  // depend on the kind.
  const int64_t added = AddAccount(MakeAccount(entity::kPop), old).second;
  EXPECT_TRUE(removed.empty());
  EXPECT_EQ(CountThings(added), Things(2, 1));
  // Asked with the id noted in Remove(), so the calendar must have kept it while changing its
  // owner.
  EXPECT_TRUE(client_->OnDb([&] { return WaitsForUser(calendar_); })) << "its next server may lack the event";
  EXPECT_TRUE(client_->OnDb([&] { return storage::MainStorage::GetInstance()->GetUnloadedAccounts().contains(old); }));
}

// Nobody else knows it.
TEST_F(SetupAccountFlowTest, WhatTheUserHasTypedForARemovedAccountStays) {
  const auto calendars = std::make_shared<entity::CalendarConfig>();
  const auto contacts = std::make_shared<entity::ContactConfig>();
  calendars->host = contacts->host = "own.example.org";
  // A ctag tells a client whether a collection has changed. Carried over, it could make the new
  // account's contacts look up to date.
  contacts->ctag = "7";
  entity::AccountInfo account = MakeAccount(entity::kImap);
  account.config.CalendarConfig = calendars;
  account.config.ContactConfig = contacts;
  account.config.CloudSenderName = "Anna K.";
  const int64_t old = AddAccount(account).second;
  const auto removed = client_->Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoRemove(old, false, removed);
  removed.Wait();
  entity::AccountInfo again = MakeAccount(entity::kPop);
  // This config is present but has no host, and it must not displace the one the user typed.
  again.config.CalendarConfig = std::make_shared<entity::CalendarConfig>();  // what its provider offers
  const int64_t added = AddAccount(again, old).second;
  for (const bool restarted : {false, true}) {
    if (restarted) Restart();
    const cache::AccountConfigPtr config = cache::GetAccountConfig(added);
    ASSERT_TRUE(config && config->CalendarConfig && config->ContactConfig);
    EXPECT_EQ(config->CalendarConfig->host, "own.example.org");
    EXPECT_EQ(config->ContactConfig->host, "own.example.org");
    EXPECT_EQ(config->ContactConfig->ctag, "") << "its contacts are compared anew";
    EXPECT_EQ(config->CloudSenderName, "Anna K.");
  }
  const auto left = client_->Expect<std::function<void(bool)>>();
  // The account that just inherited the settings is now the removed one, so the next setup starts
  // from it.
  AccountLifeSpan::DoRemove(added, false, left);
  left.Wait();
  entity::AccountInfo elsewhere = MakeAccount(entity::kImap);
  const auto server = std::make_shared<entity::IMAPServerConfig>(*elsewhere.config.IMAPServerConfig);
  server->host = "localhost";
  elsewhere.config.IMAPServerConfig = server;
  const cache::AccountConfigPtr config = cache::GetAccountConfig(AddAccount(elsewhere, added).second);
  ASSERT_TRUE(config);
  EXPECT_FALSE(config->CalendarConfig || config->ContactConfig) << "they would get the login of another provider";
}

TEST_F(SetupAccountFlowTest, WhoIsKilledWhileANewAccountTakesThePlaceOfARemovedOneLosesNoContacts) {
  // The declarators run from left to right, so the old account is already removed when the new one
  // is added. No id is passed for replacement, so nothing has moved yet.
  const int64_t old = Remove(), added = AddAccount(MakeAccount(entity::kImap)).second;
  client_->OnDb([&] {
    // Does only this storage step, outside the setup flow, and the client ends right after it. The
    // next start has to complete the move to the new account.
    storage::ReplaceRemovedAccount(old);
    return true;
  });
  Restart();
  EXPECT_EQ(CountThings(added), Things(2, 1));
}

TEST_F(SetupAccountFlowTest, WhatCannotBeStoredLeavesNothing) {
  entity::AccountInfo account = MakeAccount(entity::kPop);
  auto server = std::make_shared<entity::POPServerConfig>(*account.config.POPServerConfig);
  server->user.clear();
  account.config.POPServerConfig = server;
  EXPECT_TRUE(AddAccount(account).first);
  // This kind gets no server config from MakeAccount, so the setup fails for a different reason
  // than the empty user name.
  EXPECT_TRUE(AddAccount(MakeAccount(entity::kActiveSync)).first);
  EXPECT_EQ(cache::GetAccountCount(), 0);
  // The cache alone would not show a storage that was opened for a failed account and left behind.
  EXPECT_TRUE(
      client_->OnDb([] { return storage::MainStorage::GetInstance()->GetInitializedAccountStorages().empty(); }));

  // The same address with a complete config must still work after the two failures.
  const auto [error, added] = AddAccount(MakeAccount(entity::kPop));
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(cache::GetMailboxByType(added, 1).Id, "1");
}

}  // namespace
}  // namespace qx
