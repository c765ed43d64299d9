#include <gmock/gmock.h>

#include <filesystem>

#include "engine/accounts/account_life_span.h"
#include "engine/calendar/default_calendars.h"
#include "engine/import/migration.h"
#include "engine/import/old_data.h"
#include "engine/import/qx_info.h"
#include "entity/ical.h"
#include "model/cache/accounts.h"
#include "model/notify/delegates.h"
#include "platform/base/time.h"
#include "shared/service_settings.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/calendar/calendar_provider.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/mail/account_storage.h"
#include "tests/engine/import/old_client.h"
#include "tests/engine/import/old_folder.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/client.h"
#include "tests/engine_harness/import.h"
#include "tests/support/becomes.h"

namespace migration {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr char kCalendar[] = R"(
CREATE TABLE tb_catalog(id,seq,name,color,def);
INSERT INTO tb_catalog VALUES(5,1,'工作',16711680,1);
CREATE TABLE tb_nocycle_schedule(id,subject,allday,start,"end",catalog,content,createtime,modifytime,refer,reminders,
  bMeeting,cal);
INSERT INTO tb_nocycle_schedule VALUES(1,'牙医',0,1699963200,1699966800,5,'',0,0,0,'3,4',0,0),
  (2,'别人的会议',0,1699963200,1699966800,5,'',0,0,0,'',1,0), (3,'没有日历',0,1699963200,1699966800,77,'',0,0,0,'',0,0);
CREATE TABLE tb_cycle_schedule(id,subject,allday,start,"end",catalog,content,createtime,modifytime,reminders,rate,
  lastingtime,skiptime,bMeeting,cal);
INSERT INTO tb_cycle_schedule VALUES(1,'例会',0,1699963200,0,5,'',0,0,'','4',3600,'1700568000;',0,0),
  (2,'怪事',0,1699963200,0,5,'',0,0,'','9',3600,'',0,0);
CREATE TABLE tb_notify(id,refer,cycle,notiref,schdtime,status,remindtype,timecnt,nextremind);
INSERT INTO tb_notify VALUES(3,1,0,0,0,0,1,900,0),(4,2,0,0,0,0,1,60,0),(5,1,0,0,0,0,1,60,0);
)";

class ImportTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(platform::CreateFolder(old_ / "Mail")); }

  void AddOldAccount(int id, const std::string& email, std::map<std::string, std::string> values) {
    const std::string folder = old_ / "Mail/" + email;
    ASSERT_TRUE(platform::CreateFolder(folder));
    values["account_mailaddr"] = email;
    values["account_pass"] = test::SealOldPassword("geheim" + std::to_string(id));
    test::WriteCfg(folder + "/Account.cfg", values);
    accounts_ += (accounts_.empty() ? "" : "|") + std::to_string(id) + "*Mail\\" + email;
  }
  void WriteGlobal() { test::WriteCfg(old_ / "global.cfg", {{"accounts", accounts_}, {"startset", "7"}}); }

  // One contact is this account's, and one everybody's.
  void WriteContactsAndCalendar(const std::string& email) {
    test::OldAddressBookWriter own, common;
    own.Add("Anna", "anna1@example.org", "Name:Anna\n");
    own.Write(old_ / ("Mail/" + email + "/address"));
    common.Add("Bert", "bert1@example.org", "Name:Bert\n");
    ASSERT_TRUE(platform::CreateFolder(old_ / "address"));
    common.Write(old_ / "address/common");
    platform::sql::Connection calendar;
    ASSERT_TRUE(calendar.Open(old_ / "schd.sdb") && calendar.Execute(kCalendar));
    calendar.Close();
  }

  // Until it has ended. False: by an error.
  bool Import(const std::string& path) {
    return !test::RunImport(path, {.accounts_imported =
                                       [this](const auto& accounts) {
                                         outcomes_ = accounts;
                                         if (on_accounts_) on_accounts_();
                                       },
                                   .finished = [this](const std::set<Loss>& losses, size_t) { losses_ = losses; }});
  }

  static std::vector<std::string> ReadContacts(test::Client* client) {
    return client->OnDb([] {
      std::vector<std::string> names;
      std::vector<entity::ContactEx> contacts;
      storage::ContactsStorage::GetInstance()->contact_ex_provider()->GetAllContacts(&contacts);
      for (const entity::ContactEx& contact : contacts) names.push_back(contact.Name);
      return names;
    });
  }
  static std::vector<std::string> ReadEvents(test::Client* client) {
    return client->OnDb([] {
      std::vector<std::string> titles;
      std::vector<ical::EventPtr> events;
      storage::GetCalendarProvider()->GetEventsInRange(0, INT32_MAX, &events);
      for (const ical::EventPtr& event : events) titles.push_back(event->Summary + " " + event->RRule);
      return titles;
    });
  }

  const test::TemporaryFolder profile_, old_;
  std::string accounts_;
  std::vector<AccountOutcome> outcomes_;
  std::function<void()> on_accounts_;
  std::set<Loss> losses_;
};

TEST_F(ImportTest, AccountsContactsAndCalendarsComeOverEachOnce) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  AddOldAccount(12, "wang@letterbox.example",
                {{"account_type", "2"},
                 {"popset", "1"},
                 {"server_recv", "pop.letterbox.example"},
                 {"port_recv", "995"},
                 {"server_smtp", "smtp.letterbox.example"},
                 {"port_smtp", "25"}});
  AddOldAccount(13, "zhao@firma.example", {{"account_type", "1"}, {"contactset", "16384"}});
  AddOldAccount(14, "who@firma.example", {{"account_type", "9"}});
  accounts_ += "|15*D:\\lost|b";
  WriteGlobal();
  WriteContactsAndCalendar("wang@letterbox.example");

  test::Client client(profile_.path());
  ASSERT_TRUE(Import(old_.path()));
  const auto get = [](const std::string& email) { return cache::FindAccountByEmail(email); };
  ASSERT_EQ(cache::GetAccountCount(), 3);
  EXPECT_EQ(get("li@ostrel.example")->config.RoravServerConfig->pass, "geheim11");
  const entity::AccountConfig& pop = get("wang@letterbox.example")->config;
  EXPECT_EQ(pop.POPServerConfig->host, "pop.letterbox.example");
  EXPECT_EQ(pop.POPServerConfig->sslType, entity::ConnectionSecurity::TLS);
  EXPECT_EQ(pop.SMTPServerConfig->sslType, entity::ConnectionSecurity::Clear);
  EXPECT_EQ(pop.SMTPServerConfig->pass, "geheim12");
  EXPECT_TRUE(get("zhao@firma.example")->config.MigrationContext->noImport);
  EXPECT_EQ(get("zhao@firma.example")->config.MigrationContext->currentMigrationType, kAccountDone);
  EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
  EXPECT_THAT(ReadEvents(&client), UnorderedElementsAre("牙医 ", "例会 FREQ=WEEKLY;BYDAY=TU"));
  std::vector<std::string> lost;
  for (const Loss& loss : losses_) lost.push_back(loss.email + loss.name);
  EXPECT_THAT(lost, UnorderedElementsAre("who@firma.example", "D:\\lost", "zhao@firma.example", "没有日历", "怪事"));
  EXPECT_THAT(test::ReadText(old_ / "qxinfo"), HasSubstr(R"("importStatus":2)"));
  std::map<std::string, AccountFault> faults;
  for (const AccountOutcome& outcome : outcomes_) faults[outcome.email] = outcome.fault;
  EXPECT_EQ(faults["who@firma.example"], AccountFault::kUnknownKind);
  EXPECT_EQ(faults["D:\\lost"], AccountFault::kNoFolder);

  // The user tries it once more: all of it is there.
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(cache::GetAccountCount(), 3);
  EXPECT_EQ(std::ranges::count(outcomes_, AccountOutcome::kExists, &AccountOutcome::kind), 3);
  EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
  EXPECT_EQ(ReadEvents(&client).size(), 2u);
}

// Whatever the last run has stored without being able to note it.
TEST_F(ImportTest, AnInterruptedImportGoesOnWithoutLosingOrDoublingAnything) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  test::OldAddressBookWriter book;
  book.Add("Anna", "anna1@example.org", "Name:Anna\n");
  book.Write(old_ / "Mail/li@ostrel.example/address");
  platform::sql::Connection calendar;
  ASSERT_TRUE(calendar.Open(old_ / "schd.sdb") && calendar.Execute(kCalendar));
  calendar.Close();
  {
    test::Client client(profile_.path());
    ASSERT_TRUE(Import(old_.path()));
    ASSERT_TRUE(client.OnDb([&] {
      const int64_t id = storage::MainStorage::GetInstance()->GetInitializedAccountStorages().front()->account().id;
      storage::CalendarProvider* const calendars = storage::GetCalendarProvider();
      std::vector<ical::EventPtr> events;
      calendars->GetEventsInRange(0, INT32_MAX, &events);  // as if they had never been stored
      return std::ranges::all_of(events, [&](const auto& event) { return calendars->DeleteEvent(event->Id); }) &&
             storage::GetAccountConfigProvider(id)->SetMigrationType(kTakingMails) &&
             storage::GetAppConfigProvider()->SetMigrationContext(R"({"appPath":")" + old_.path() +
                                                                  R"(","currentMigrationType":3})");
    }));
  }
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(""));
  EXPECT_THAT(ReadContacts(&client), ElementsAre("Anna"));
  EXPECT_EQ(ReadEvents(&client).size(), 2u);
  EXPECT_THAT(client.OnDb([] { return storage::GetAppConfigProvider()->GetMigrationContext(); }),
              HasSubstr(R"("currentMigrationType":10)"));
}

// The user brings the folder of another computer while the first one is still coming.
TEST_F(ImportTest, AnImportThatTakesThePlaceOfAnotherBringsWhatThatOneHadLeft) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  test::OldAddressBookWriter common;
  common.Add("Bert", "bert1@example.org", "Name:Bert\n");
  ASSERT_TRUE(platform::CreateFolder(old_ / "address"));
  common.Write(old_ / "address/common");
  const test::TemporaryFolder other;
  test::WriteCfg(other / "global.cfg", {});
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(other.path()));
  bool has_accounts = false;
  MigrationManager::GetInstance()->Start(old_.path(), {.accounts_imported = [&](const auto&) {
                                           has_accounts = true;
                                           MigrationManager::GetInstance()->Quit();
                                         }});
  ASSERT_TRUE(test::RunUntil([&] { return has_accounts; }));
  ASSERT_TRUE(client.OnDb([&] {  // wherever it was stopped
    return storage::GetAppConfigProvider()->SetMigrationContext(R"({"appPath":")" + old_.path() +
                                                                R"(","currentMigrationType":3})");
  }));
  ASSERT_TRUE(Import(other.path()));
  EXPECT_THAT(ReadContacts(&client), ElementsAre("Bert"));
  EXPECT_EQ(cache::FindAccountByEmail("li@ostrel.example")->config.MigrationContext->currentMigrationType,
            kAccountDone);
}

TEST_F(ImportTest, AnAccountThatTakesNoOldMailsIsNamed) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  test::Client client(profile_.path());
  entity::AccountInfo account;
  account.meta.type = account.config.Type = entity::kActiveSync;
  account.meta.email = account.config.Email = "li@ostrel.example";
  const auto server = std::make_shared<entity::ActiveSyncServerConfig>();
  server->user = account.meta.email;
  account.config.ActiveSyncServerConfig = server;
  client.AddAccount(account);
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(cache::GetAccountCount(), 1);
  ASSERT_EQ(losses_.size(), 1u);
  EXPECT_EQ(losses_.begin()->fault, AccountFault::kTakesNone);
}

TEST_F(ImportTest, AccountsComeAlsoWhenTheirListIsDamaged) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  AddOldAccount(12, "zhao@ostrel.example", {{"account_type", "1"}});
  for (const char* list : {"", "1*Ma\x01l"}) {
    platform::DeletePath(old_ / "global.cfg", false);
    test::WriteCfg(old_ / "global.cfg", {{*list ? "accounts" : "startset", list}});
    EXPECT_EQ(ListOldAccounts(old_.path()).size(), 2u) << list;
  }
  test::WriteText(old_ / "global.cfg", "SQLite format 3");
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(cache::GetAccountCount(), 2);
}

TEST_F(ImportTest, WithoutTheirListAccountsComeAlsoFromWhereTheUserHasPutThem) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  ASSERT_TRUE(platform::CreateFolder(old_ / "Post/2019"));
  std::filesystem::rename(old_ / "Mail", old_ / "Post/2019/Mail");
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(cache::GetAccountCount(), 1);
}

TEST_F(ImportTest, WithoutTheListOfAccountsTheFullerFolderOfAnAddressComes) {
  const std::map<std::string, std::string> settings = {{"account_type", "2"}, {"mboxs", "1\t-1\t1\tI"}};
  AddOldAccount(11, "li@ostrel.example", settings);
  const std::string forgotten = old_ / "Mail/li@ostrel.example", used = old_ / "Mail/used";
  std::filesystem::copy(forgotten, used, std::filesystem::copy_options::recursive);
  test::OldFolder(used + "/in")
      .Add(
          "Subject: a\r\nMessage-ID: <a@x>\r\nX-ZMIME-ATTACHMENT: path=\"attachment\\gone\"\r\n"
          "Content-Type: application/x-plan\r\n\r\n");
  test::Client client(profile_.path());
  EXPECT_EQ(FindOldDataFolder(old_.path()), old_.path());
  ASSERT_TRUE(Import(old_.path()));
  ASSERT_EQ(cache::GetAccountCount(), 1);
  const auto get_last_folder = [] {
    return cache::FindAccountByEmail("li@ostrel.example")->config.MigrationContext->accountPath;
  };
  EXPECT_EQ(get_last_folder(), used);
  ASSERT_FALSE(losses_.empty());
  EXPECT_EQ(losses_.rbegin()->kind, Loss::kKnownAccount);
  EXPECT_EQ(losses_.rbegin()->name, forgotten);
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(get_last_folder(), forgotten) << "also while the first one lacks an attachment";
}

// Each computer counts its calendars from one.
TEST_F(ImportTest, ASecondFolderKeepsItsEvents) {
  const auto write = [](const test::TemporaryFolder& folder, const std::string& name, const std::string& event) {
    std::string text = kCalendar;
    const std::pair<std::string, std::string> names[] = {{"工作", name}, {"牙医", event}, {"例会", event + " weekly"}};
    for (const auto& [from, to] : names) text.replace(text.find(from), from.size(), to);
    platform::sql::Connection calendar;
    EXPECT_TRUE(calendar.Open(folder / "schd.sdb") && calendar.Execute(text));
    test::WriteCfg(folder / "global.cfg", {});
  };
  const test::TemporaryFolder same_name, other_name;
  write(old_, "工作", "a");
  write(same_name, "工作", "b");
  write(other_name, "Home", "c");
  test::Client client(profile_.path());
  for (const test::TemporaryFolder* folder : {&old_, &same_name, &other_name, &old_, &other_name}) {
    ASSERT_TRUE(Import(folder->path()));
  }
  const std::string weekly = " weekly FREQ=WEEKLY;BYDAY=TU";
  EXPECT_THAT(ReadEvents(&client), UnorderedElementsAre("a ", "b ", "c ", "a" + weekly, "b" + weekly, "c" + weekly));
  const auto names = client.OnDb([] {
    std::vector<ical::CalendarMetaPtr> calendars;
    storage::GetCalendarProvider()->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &calendars);
    std::vector<std::string> result;
    for (const auto& calendar : calendars) {
      if (calendar->CollectionName.starts_with("Zephyrine")) result.push_back(calendar->DisplayName);
    }
    return result;
  });
  EXPECT_THAT(names, UnorderedElementsAre("工作", "Home"));
}

TEST_F(ImportTest, WhatAllAccountsShareDoesNotWaitForAServer) {
  shared::SetServiceSettings(shared::JsonRead(R"({"enterprise_mail":{"imap_host":"127.0.0.1"}})"));
  AddOldAccount(11, "li@firma.example", {{"account_type", "1"}});
  AddOldAccount(12, "wang@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  WriteContactsAndCalendar("wang@ostrel.example");
  {
    test::Client client(profile_.path());
    EXPECT_FALSE(Import(old_.path()));  // nobody listens there
    EXPECT_FALSE(losses_.empty());      // of the calendar
    EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
    EXPECT_EQ(ReadEvents(&client).size(), 2u);
    EXPECT_FALSE(Import(""));
    ASSERT_TRUE(client.OnDb([] {  // the user skips the server
      const auto accounts = storage::MainStorage::GetInstance()->GetInitializedAccountStorages();
      return std::ranges::all_of(accounts, [](const storage::AccountStorage* account) {
        std::shared_ptr<const AccountRecord> record;
        return account->config_provider()->GetMigrationContext(&record) &&
               (record->currentMigrationType == kAccountDone ||
                account->config_provider()->SetMigrationType(kTakingMails));
      });
    }));
  }
  test::Client client(profile_.path());
  EXPECT_TRUE(Import(""));
  EXPECT_EQ(cache::FindAccountByEmail("li@firma.example")->config.MigrationContext->currentMigrationType, kAccountDone);
  EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
  EXPECT_EQ(ReadEvents(&client).size(), 2u);
  shared::SetServiceSettings({});
}

// The event of one calendar may have been copied from another, with its uid.
TEST_F(ImportTest, ACalendarThatTheUserHasFilledStaysBesideTheImportedOne) {
  platform::sql::Connection calendar;
  ASSERT_TRUE(calendar.Open(old_ / "schd.sdb") && calendar.Execute(kCalendar));
  test::WriteCfg(old_ / "global.cfg", {});
  test::Client client(profile_.path());
  ASSERT_TRUE(client.OnDb([] {
    qx::InitDefaultCalendars(false, nullptr);
    std::vector<ical::CalendarMetaPtr> calendars;
    storage::GetCalendarProvider()->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &calendars);
    std::ranges::sort(calendars, {}, [](const ical::CalendarMetaPtr& each) { return each->DisplayName == "工作"; });
    int64_t start = 1'700'000'000;
    return calendars.size() == 2 && std::ranges::all_of(calendars, [&](const ical::CalendarMetaPtr& each) {
             ical::Event event;
             event.CalendarId = each->Id;
             event.Uid = "one";
             event.Summary = each->DisplayName + " own";
             event.DTStart = ++start;
             event.DTEnd = start + 1;
             return storage::GetCalendarProvider()->SaveEvent(&event, false);
           });
  }));
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_THAT(ReadEvents(&client), testing::IsSupersetOf({"工作 own ", "生活 own "}));
}

TEST_F(ImportTest, WhatTheUserDeletesFromAnImportStaysAway) {
  test::OldAddressBookWriter common;
  for (const char* name : {"Bert", "Carl"}) {
    common.Add(name, std::string(name) + "1@example.org", "Name:" + std::string(name) + "\n");
  }
  ASSERT_TRUE(platform::CreateFolder(old_ / "address"));
  common.Write(old_ / "address/common");
  platform::sql::Connection calendar;
  ASSERT_TRUE(calendar.Open(old_ / "schd.sdb") && calendar.Execute(kCalendar));
  test::WriteCfg(old_ / "global.cfg", {});
  test::Client client(profile_.path());
  test::AddOfflineAccount(&client, "anna");
  client.OnDb([] { return qx::InitDefaultCalendars(false, nullptr), true; });
  const auto read_names = [&] {
    return client.OnDb([] {
      std::map<std::string, int64_t> ids;
      std::vector<ical::CalendarMetaPtr> calendars;
      storage::GetCalendarProvider()->GetCalendars(storage::kNoAccount, storage::RowScope::kLive, &calendars);
      EXPECT_EQ(calendars.size(), 2u);  // the client's own of that name has given way
      for (const auto& each : calendars) ids[each->DisplayName] = each->Id;
      return ids;
    });
  };
  ASSERT_TRUE(Import(old_.path()));
  ASSERT_EQ(read_names().count("工作"), 1u);
  client.OnDb([] {
    std::vector<ical::EventPtr> events;
    storage::GetCalendarProvider()->GetEventsInRange(0, INT32_MAX, &events);
    const auto found = std::ranges::find(events, "牙医", &ical::Event::Summary);
    std::vector<entity::ContactEx> contacts;
    storage::ContactsStorage::GetInstance()->contact_ex_provider()->GetAllContacts(&contacts);
    const auto bert = std::ranges::find(contacts, "Bert", &entity::ContactEx::Name);
    return found != events.end() && storage::GetCalendarProvider()->RemoveEvent((*found)->Id) &&
           bert != contacts.end() && storage::ContactsStorage::GetInstance()->DeleteContacts({bert->CID}, true);
  });
  ASSERT_TRUE(
      calendar.Execute("INSERT INTO tb_nocycle_schedule VALUES(9,'新的',0,1699963200,1699966800,5,'',0,0,0,'',0,0)"));
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_THAT(ReadEvents(&client), UnorderedElementsAre("新的 ", "例会 FREQ=WEEKLY;BYDAY=TU"));
  EXPECT_THAT(ReadContacts(&client), ElementsAre("Carl"));
  // Who has thrown the calendar away wants it anew.
  client.OnDb([id = read_names()["工作"]] { return storage::GetCalendarProvider()->RemoveCalendar(id); });
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(ReadEvents(&client).size(), 3u);
}

// He has removed it with its data. That a few of its people are in the new address book, from a server, says nothing.
TEST_F(ImportTest, WhoBeginsAgainWithAnAccountGetsAllItsContacts) {
  AddOldAccount(12, "wang@letterbox.example", {{"account_type", "2"}});
  WriteGlobal();
  test::OldAddressBookWriter own;
  for (const char* name : {"Anna", "Bert"}) {
    own.Add(name, std::string(name) + "1@example.org",
            "Name:" + std::string(name) + "\nEmails:" + name + "1@example.org\n");
  }
  own.Write(old_ / "Mail/wang@letterbox.example/address");
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(old_.path()));
  const auto find = [] { return cache::FindAccountByEmail("wang@letterbox.example")->meta.id; };
  const auto removed = client.Expect<std::function<void(bool)>>();
  qx::AccountLifeSpan::DoRemove(find(), true, removed);
  ASSERT_TRUE(std::get<0>(removed.Wait()));
  ASSERT_THAT(ReadContacts(&client), IsEmpty());
  on_accounts_ = [&] {
    client.OnDb([id = find()] {
      entity::VCard anna = {.AccountId = id, .Type = entity::kPersonalContact, .Etag = "1"};
      anna.Raw = "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Anna\r\nEMAIL:Anna1@example.org\r\nEND:VCARD\r\n";
      return storage::ContactsStorage::GetInstance()->SaveContact(&anna, true);
    });
  };
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
}

TEST_F(ImportTest, WhatWasLostIsToldAlsoWhenTheClientEndsBeforeTheAccountIsDone) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  test::OldAddressBookWriter book;
  book.Add("Anna", "anna1@example.org", "Name:Anna\n");
  book.Write(old_ / "Mail/li@ostrel.example/address");
  platform::DeletePath(old_ / "Mail/li@ostrel.example/address.mbox", false);
  {
    test::Client client(profile_.path());
    bool has_contacts = false;
    notify::MigrateNotificationDelegate delegate;
    delegate.OnMigrateProgress = [&](int stage, const std::string&, double) {
      if (stage != MigrationContext::kContactsStage || has_contacts) return;
      has_contacts = true;
      MigrationManager::GetInstance()->Quit();
    };
    MigrationManager::GetInstance()->Start(old_.path(), {});
    ASSERT_TRUE(test::RunUntil([&] { return has_contacts; }));
  }
  test::Client client(profile_.path());
  ASSERT_TRUE(Import(""));
  ASSERT_EQ(losses_.size(), 1u);
  EXPECT_EQ(losses_.begin()->name, "Anna");
}

TEST_F(ImportTest, ADiskThatIsTakenAwayMeanwhileLosesNothing) {
  AddOldAccount(11, "li@ostrel.example", {{"account_type", "1"}});
  AddOldAccount(12, "zhao@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  WriteContactsAndCalendar("zhao@ostrel.example");

  test::Client client(profile_.path());
  const std::string away = old_.path() + ".away";
  bool is_first = true;
  for (int last = 2; last < 20; ++last) {  // reports of the progress before that
    int reports = 0;
    notify::MigrateNotificationDelegate delegate;
    delegate.OnMigrateProgress = [&](int, const std::string&, double) {
      if (++reports == last) rename(old_.path().c_str(), away.c_str());
    };
    Import(std::exchange(is_first, false) ? old_.path() : "");
    rename(away.c_str(), old_.path().c_str());
  }
  ASSERT_TRUE(Import(""));
  EXPECT_THAT(ReadContacts(&client), UnorderedElementsAre("Anna", "Bert"));
  EXPECT_EQ(ReadEvents(&client).size(), 2u);
  for (const Loss& loss : losses_) EXPECT_EQ(loss.kind, Loss::kEvent) << loss.name;
}

TEST_F(ImportTest, WhoGivesUpOneFolderGetsTheOthers) {
  const test::TemporaryFolder other;
  for (const test::TemporaryFolder* folder : {&old_, &other}) {
    test::WriteCfg(*folder / "global.cfg", {{"accounts", ""}});
    test::OldAddressBookWriter common;
    common.Add("Bert", "bert1@example.org", folder == &old_ ? "Name:Bert\n" : "Name:Carl\n");
    ASSERT_TRUE(platform::CreateFolder(*folder / "address"));
    common.Write(*folder / "address/common");
  }
  test::Client client(profile_.path());
  test::AddOfflineAccount(&client, "anna");
  const std::string gone = old_ / "gone";
  ASSERT_TRUE(client.OnDb([&] {
    return storage::GetAppConfigProvider()->SetMigrationContext(R"({"appPath":")" + gone +
                                                                R"(","currentMigrationType":3,"waiting":[")" +
                                                                old_.path() + R"(",")" + other.path() + R"("]})");
  }));
  EXPECT_FALSE(Import(""));
  MigrationManager::GetInstance()->GiveUp(gone);
  EXPECT_TRUE(test::Becomes([&] { return ReadContacts(&client).size(); }, 2));
  MigrationManager::GetInstance()->Quit();
}

TEST_F(ImportTest, AClientThatEndsWaitsForTheImportAndNoLonger) {
  for (int id = 1; id < 20; ++id) AddOldAccount(id, std::to_string(id) + "@ostrel.example", {{"account_type", "1"}});
  WriteGlobal();
  test::Client client(profile_.path());
  MigrationManager::GetInstance()->Start(old_.path(), {});
  MigrationManager::GetInstance()->Quit();
  MigrationManager::GetInstance()->Start("", {});
  MigrationManager::GetInstance()->Quit();
  ASSERT_TRUE(Import(old_.path()));
  EXPECT_EQ(cache::GetAccountCount(), 19);
}

}  // namespace
}  // namespace migration
