/*
 * Checks what usage statistics a client collects, keeps in its database and uploads. The fixture
 * opens a client on a temporary profile, sets the clock and sends each upload to a local HTTP
 * server, which notes the report and accepts or refuses it. Tests count something, move the day,
 * run the checks that a timer would run and look at what TakeReports() returns. Opening the client
 * again on the same profile stands for a restart, so stored counts and unsent reports must survive
 * it.
 */
#include "engine/usage/statistics.h"

#include <gmock/gmock.h>

#include <atomic>
#include <list>
#include <mutex>

#include "engine/accounts/account_life_span.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/usage/action_statistics.h"
#include "engine/usage/daily_statistics.h"
#include "engine/usage/perf_stat.h"
#include "engine/usage/statistic_log.h"
#include "engine/usage/statistic_works.h"
#include "engine/usage/stored_stat.h"
#include "engine/usage/update_statistics.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/command_line.h"
#include "platform/base/time.h"
#include "platform/http/fetcher.h"
#include "platform/system/registry.h"
#include "platform/system/system_info.h"
#include "shared/version.h"
#include "storage/app/stat_provider.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/http_server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using shared::Json;
using Reports = std::vector<Json>;

constexpr const char* kUser = "anna@example.org";

// Text comes without quotes, other values as JSON and a missing one as "none". Everything can thus
// be compared as a string, and several values can be joined in one expectation.
std::string At(const Json& record, const std::string& path) {
  const Json* value = record.FindPath(path);
  return !value ? "none" : value->IsString() ? value->text() : shared::JsonWrite(*value);
}

// The result points into the record, which must outlive it. A missing or empty list gives a shared
// default value.
const Json& FirstOf(const Json& record, const std::string& list) {
  static const Json none;
  const Json* items = record.Find(list);
  return items && !items->items().empty() ? items->items().front() : none;
}

// A client whose reports go to a server on this machine, by HTTP.
class StatisticsTest : public testing::Test {
 protected:
  StatisticsTest() {
    // Replaces the user's own configuration folder before any client opens, so the tests neither
    // read nor change it.
    setenv("XDG_CONFIG_HOME", (profile_ / "config").c_str(), 1);
    shared::SetAppVersionGetter([] { return "1.2.3.4"; });
    // The last day of a year, so the next day changes the month and the year as well.
    SetDay(2026, 12, 31);
  }
  // Members are destroyed in reverse order. Without this the client would outlive server_,
  // uploads_ and lock_, which its uploader uses.
  void TearDown() override { client_.reset(); }

  // The default hour is late on purpose: from 23:00 to hour 0 of the next day is one hour, so a
  // check that waited for 24 hours would fail.
  static void SetDay(int year, int month, int day, int hour = 23) {
    platform::SetClockForTests(platform::FromLocal({.year = year, .month = month, .day = day, .hour = hour}));
  }

  // Keeps the profile, so the new client finds what the last one stored. Without a server no
  // uploader is set, and then nothing may be collected.
  void Open(bool with_server = true) {
    client_.reset();
    client_.emplace(profile_.path());
    if (with_server)
      SetStatisticUploader([this](const StatisticLog& log, StatisticCompletion done) { Upload(log, done); });
    Statistics::SetDesktop([] { return StatDesktop{1920, 1080, 150, "Green"}; });
  }
  // Taking the reports here also empties the list, so later calls return only what came after the
  // start.
  Reports Start() {
    Open();
    StartStatistics();
    return TakeReports();
  }
  // What the timer does.
  Reports CheckActions() {
    ActionStatistics::GetInstance()->CheckUpdateDB();
    ActionStatistics::GetInstance()->CheckDaily();
    return TakeReports();
  }
  Reports CheckAccounts() {
    DailyStatistics::GetInstance()->Check();
    return TakeReports();
  }

  // What the server has got since the last call, when everything under way has ended.
  Reports TakeReports() {
    // The empty task goes to the database thread behind the work already posted there, and its
    // reply shows that this work has ended. Uploads are waited for as well, since their answers
    // decide what is stored.
    bool stored = false;
    shared::PostTaskAndReply(
        shared::QX_DB, [] {}, [&] { stored = true; });
    EXPECT_TRUE(test::RunUntil([&] { return stored && uploads_.empty(); }));
    // The server's handler fills received_ under the same lock.
    const std::lock_guard hold(lock_);
    return std::exchange(received_, {});
  }
  Json Stored(const char* key) {
    return client_->OnDb([key] { return ReadStoredStat(key); });
  }

  int64_t AddAccount(const std::string& email) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = account.config.Email = email;
    account.meta.name = "Work";
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->host = "127.0.0.1";
    server->port = 1;  // nobody is there
    server->user = email;
    server->pass = "secret";
    account.config.IMAPServerConfig = server;
    return client_->AddAccount(account);
  }

  const test::TemporaryFolder profile_;
  std::optional<test::Client> client_;
  // Makes the server answer 503, which the uploader passes on as a failure. The report is noted
  // all the same, so a test can compare a refused report with its repetition.
  std::atomic<bool> refusing_ = false;

 private:
  void Upload(const StatisticLog& log, const StatisticCompletion& done) {
    using namespace platform::http;
    const std::string url = server_.Url("/" + std::to_string(log.kind) + "/" + log.category);
    // A list keeps the iterator valid while other uploads come and go.
    const auto upload = uploads_.emplace(uploads_.end(), url, Method::kPost, std::make_shared<Context>());
    upload->SetBody("application/json", log.text);
    upload->Start([this, upload, done] {
      // The completion runs before the upload leaves the list. When TakeReports() finds uploads_
      // empty, each outcome has been handled, and an upload started by the completion is already
      // waited for.
      done(upload->code() == 200);
      uploads_.erase(upload);
    });
  }

  // The lock and the list come before server_, whose handler uses them, so they are destroyed
  // after it.
  std::mutex lock_;
  Reports received_;
  test::HttpServer server_{[this](const test::HttpRequest& request) {
    EXPECT_EQ(request.target, "/5/VEDoviZod");
    const std::lock_guard hold(lock_);
    received_.push_back(shared::JsonRead(request.body));
    return test::HttpAnswer{.code = refusing_ ? 503 : 200};
  }};
  std::list<platform::http::Fetcher> uploads_;
};

TEST_F(StatisticsTest, TheRulesOfAnAccountAreCounted) {
  Start();
  // One rule for each of the two folders, hence the count of 2.
  test::SetMovingRules(AddAccount(kUser), {"Work", "Play"});
  SetDay(2027, 1, 1);
  const Reports reports = CheckActions();
  ASSERT_FALSE(reports.empty());
  EXPECT_EQ(At(FirstOf(reports.front(), "accounts_info"), "filter_rule_move_count"), "2");
}

TEST_F(StatisticsTest, WithoutAServerNothingIsCollected) {
  Open(false);
  // Taken before there is an account, so the comparison at the end also shows that the account
  // left no trace.
  const Json untouched = Statistics::BuildRecord(false);
  const int64_t account = AddAccount(kUser);
  StartStatistics();
  Statistics::IncreaseCount("op_maillist_click");
  Statistics::SetValue("stat_in_col_tow", true);
  Statistics::CountAttachmentType("a.pdf");
  // The account's counters must exist to be written to even when nothing is collected.
  ++Statistics::GetAccountStat(account)->send_mails_count;
  PerfStat::GetInstance()->RecordFetchMail(kUser, true);
  PerfStat::GetInstance()->RecordSyncTime(kUser, 2, 0);
  PerfStat::GetInstance()->RecordHugeAttachUpload(1, 1);
  UpdateStatistics::GetInstance()->AddMigrationAccount(kUser);
  UpdateStatistics::GetInstance()->Save(false);
  UpdateStatistics::GetInstance()->StartCheck();
  // A new day, when reports would be due if there were anything to report.
  SetDay(2027, 1, 1);
  CheckActions();
  CheckAccounts();
  EXPECT_EQ(shared::JsonWrite(Statistics::BuildRecord(false)), shared::JsonWrite(untouched));
  EXPECT_EQ(shared::JsonWrite(PerfStat::GetInstance()->BuildRecord()), "{}");
  EXPECT_EQ(At(UpdateStatistics::GetInstance()->BuildRecord(false), "migration_accounts"), "[]");

  Open();  // a server that comes later learns nothing of that time
  for (const char* key : {"ur", "sd", "dy", "upd"}) EXPECT_TRUE(Stored(key).IsNull()) << key;
  EXPECT_TRUE(CheckActions().empty());
}

TEST_F(StatisticsTest, AStartAndANewAccountAreReported) {
  Open();
  // Must be there before the background works start, as the startup report takes its channel from
  // it.
  platform::Registry* registry = platform::Registry::GetInstance();
  registry->CreateKey(platform::RegistryRoot::kLocalMachine, "SOFTWARE\\BRELLIN\\QUORVANE");
  registry->SetValue(platform::RegistryRoot::kLocalMachine, "SOFTWARE\\BRELLIN\\QUORVANE", {"channel", 1, "shop"});
  AddAccount(kUser);
  client_->StartBackgroundWorks();
  Reports reports = TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  // The exact number makes an added field fail here. Five of the six are checked below.
  EXPECT_EQ(reports[0].members().size(), 6u);
  EXPECT_EQ(At(reports[0], "log-type"), "startup");
  EXPECT_EQ(At(reports[0], "accounts"), R"(["anna@example.org"])");
  EXPECT_EQ(At(reports[0], "app-version"), "1.2.3.4");
  EXPECT_EQ(At(reports[0], "channel"), "shop");
  EXPECT_TRUE(At(reports[0], "uuid").ends_with(platform::GetUserMark()));

  // An account added while the client runs is reported at once, and alone, without the first one.
  const int64_t second = AddAccount("bert@example.org");
  reports = TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(At(reports[0], "log-type") + At(reports[0], "accounts"), R"(dailyStatus["bert@example.org"])");
  // The account must be in the record before its removal, or its absence afterwards would prove
  // nothing.
  EXPECT_TRUE(At(Statistics::BuildRecord(true), "accounts_info").contains("bert@"));
  const auto removed = client_->Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoRemove(second, false, removed);
  removed.Wait();
  EXPECT_FALSE(At(Statistics::BuildRecord(true), "accounts_info").contains("bert@"));
}

TEST_F(StatisticsTest, TheAccountsAreReportedOnceADay) {
  Start();
  refusing_ = true;
  // Refused, so the report stays due on the same day.
  EXPECT_EQ(CheckAccounts().size(), 1u);
  refusing_ = false;
  // Starts an upload without waiting for it. The check that follows must not send a second one, so
  // the two together give one report.
  DailyStatistics::GetInstance()->Check();
  const Reports reports = CheckAccounts();  // while that one is under way
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(At(reports[0], "log-type"), "dailyStatus");
  EXPECT_TRUE(CheckAccounts().empty());
  // That today's report has arrived is remembered across a restart.
  Start();
  EXPECT_TRUE(CheckAccounts().empty());
  SetDay(2027, 1, 1, 0);
  EXPECT_EQ(CheckAccounts().size(), 1u);

  // Unreadable content is dropped at the next start. With it goes the knowledge that today was
  // reported, so the same day is reported again.
  client_->OnDb([] { return storage::GetStatProvider()->Write("dy", "{broken"); });
  Start();
  std::string text;
  EXPECT_FALSE(client_->OnDb([&] { return storage::GetStatProvider()->Read("dy", &text); }));
  EXPECT_EQ(CheckAccounts().size(), 1u);
}

TEST_F(StatisticsTest, ADayIsReportedOnTheNextUntilItArrives) {
  Open();
  // The account exists before the statistics start, so the day's record has it from the beginning.
  const int64_t account = AddAccount(kUser);
  Start();
  Statistics::IncreaseCount("op_maillist_click", 2);
  Statistics::SetValue("stat_in_col_tow", true);
  Statistics::GetAccountStat(account)->send_mails_count += 4;
  // Only the last extension counts, and its case matters: "a.png" is a picture and "b.pdf.docx" a
  // Word file, while "c.PDF" and "d" are both "other".
  for (const char* name : {"a.png", "b.pdf.docx", "c.PDF", "d"}) Statistics::CountAttachmentType(name);
  Start();  // on the same day
  // Makes 3 with the two clicks from before the restart.
  Statistics::IncreaseCount("op_maillist_click");
  // A name that is not known beforehand is still counted, and the next day keeps it with 0.
  Statistics::IncreaseCount("not_registered", 7);
  // The day is not over, so nothing is sent, but the same check writes the counts to the database.
  EXPECT_TRUE(CheckActions().empty());
  EXPECT_EQ(At(Stored("ur"), "op_maillist_click"), "3");

  SetDay(2027, 1, 1, 0);
  refusing_ = true;
  const Reports refused = CheckActions();
  ASSERT_EQ(refused.size(), 1u);
  // "date" and "status" must not be sent. Something never counted, such as "op_readmail_print", is
  // sent as 0.
  const std::pair<const char*, const char*> expected[] = {
      {"log-type", "action"},
      {"accounts", R"(["anna@example.org"])"},
      {"date", "none"},
      {"status", "none"},
      {"op_maillist_click", "3"},
      {"op_readmail_print", "0"},
      {"not_registered", "7"},
      {"stat_in_col_tow", "true"},
      {"stat_play_audio", "true"},
      {"stat_num_accounts", "1"},
      {"stat_account_name_modified_count", "1"},
      {"stat_monitor_resolution", "1920x1080"},
      {"stat_monitor_dpi", "150"},
      {"stat_skin_select", "Green"},
      {"stat_writemail_attachment_type", R"({"excel":0,"other":2,"pdf":0,"pic":1,"ppt":0,"rar":0,"txt":0,"word":1})"}};
  for (const auto& [key, value] : expected) EXPECT_EQ(At(refused[0], key), value) << key;
  const Json& info = FirstOf(refused[0], "accounts_info");
  // Four values joined: the address as the name, "IMAP", the 4 sent mails, and "none" for the id,
  // which must not be sent.
  EXPECT_EQ(At(info, "name") + At(info, "protocol") + At(info, "send_mails_count") + At(info, "id"),
            "anna@example.orgIMAP4none");
  // The new day counts from zero although the old one has not arrived: 0 clicks and, joined to it,
  // the 7 of the first day not carried over but kept apart.
  const Json today = Stored("ur");
  EXPECT_EQ(At(today, "op_maillist_click") + At(today, "not_registered"), "07");
  EXPECT_EQ(At(FirstOf(today, "accounts_info"), "send_mails_count"), "0");

  refusing_ = false;
  Start();
  // The refused report comes again after a restart, unchanged and without anything of the new day,
  // and after its arrival never again.
  EXPECT_TRUE(CheckActions() == refused);
  EXPECT_TRUE(CheckActions().empty());
  Start();
  EXPECT_TRUE(CheckActions().empty());

  // Also a client that runs for days knows how many accounts it has.
  for (const int day : {2, 3}) {
    SetDay(2027, 1, day);
    const Reports reports = CheckActions();
    ASSERT_EQ(reports.size(), 1u);
    // Two values, not ten: 1 account and 0 clicks.
    EXPECT_EQ(At(reports[0], "stat_num_accounts") + At(reports[0], "op_maillist_click"), "10");
  }
}

TEST_F(StatisticsTest, ADayBeforeYesterdayOrInTheFutureIsDropped) {
  Start();
  // From December 31 to January 2 the stored day is two days old. Going back to January 1 then
  // leaves a stored day in the future. Both times the count is dropped and starts at 0.
  for (const int day : {2, 1}) {
    Statistics::IncreaseCount("op_maillist_click");
    SetDay(2027, 1, day);
    Start();
    EXPECT_TRUE(CheckActions().empty()) << day;
    EXPECT_EQ(At(Stored("ur"), "op_maillist_click"), "0");
  }
}

TEST_F(StatisticsTest, AnEndRightAfterTheStartKeepsTheDay) {
  Start();
  Statistics::IncreaseCount("op_maillist_click");
  Open();
  // Loading and saving with nothing in between, as when a client ends at once. The save must write
  // back the click of the run before and not an empty day.
  Statistics::Init();
  Statistics::LoadStat();
  Statistics::SaveStat();
  EXPECT_EQ(At(Stored("ur"), "op_maillist_click"), "1");
}

TEST_F(StatisticsTest, PerformanceIsReportedWhenThereIsSome) {
  const char* words[] = {"quorvane", "--perf-report-time=0:0"};
  // The option has to be set before the client and its performance statistics use it.
  platform::CommandLine::Start(2, words);
  Open();
  PerfStat* perf = PerfStat::GetInstance();
  // The clock set for the tests stands still, so exactly 250 is expected. The ticks used for the
  // sync time run on, so that one is only checked to be at least 5000.
  perf->RecordStartupCost(platform::NowMs() - 250);
  // One failure and two successes, which are summed up in one entry for the address.
  for (const bool failed : {true, false, false}) perf->RecordSetupAccount(kUser, failed);
  perf->RecordSyncTime(kUser, 2, platform::TicksMs() - 5000);
  perf->RecordHugeAttachUpload(2048, 90);
  refusing_ = true;
  perf->DelayStartScheduleReport();
  // The record empties although the server refuses the report. Performance data is not kept for
  // another try, as the last check of this test shows.
  ASSERT_TRUE(test::Becomes([&] { return perf->BuildRecord().members(); }, testing::IsEmpty()));
  const Reports reports = TakeReports();
  ASSERT_EQ(reports.size(), 1u);
  EXPECT_EQ(At(reports[0], "log-type") + At(reports[0], "startup_time_cost"), "performance250");
  EXPECT_EQ(At(reports[0], "setup_account_failure"), R"([{"email":"anna@example.org","failure":1,"success":2}])");
  EXPECT_EQ(At(reports[0], "huge_attach_upload_rate"), "[[2048,90]]");
  // What was never measured is left out, not sent as an empty list.
  EXPECT_EQ(At(reports[0], "fetch_mail_failure"), "none");
  int32_t cost = 0;
  // Two nested lists: the first entry of the sync times, and in it the first cost.
  FirstOf(FirstOf(reports[0], "sync_time_cost"), "cost").Read(&cost);
  EXPECT_GE(cost, 5000);
  perf->ScheduleReport();
  EXPECT_TRUE(TakeReports().empty());
}

TEST_F(StatisticsTest, AnImportIsReportedOnceAlsoAfterARestart) {
  Start();
  UpdateStatistics* update = UpdateStatistics::GetInstance();
  for (const char* name : {"a", "b", "a"}) update->AddMigrationAccount(name);
  // "unknown" was never added to the import, so only "b" is reported as a success.
  for (const char* name : {"b", "unknown"}) update->MigrationSucceeded(name);
  // Three calls each, but to continue counts once and to quit each time, which gives the joined
  // "13" below.
  for (int i = 0; i < 3; ++i) update->CountContinue(), update->CountQuit();
  const auto check = [&] {
    UpdateStatistics::GetInstance()->StartCheck();
    return TakeReports();
  };
  refusing_ = true;
  const Reports refused = check();
  ASSERT_EQ(refused.size(), 1u);
  EXPECT_EQ(At(refused[0], "log-type") + At(refused[0], "migration_succeed_accounts"), R"(update["b"])");
  EXPECT_EQ(At(refused[0], "continue_migrate_count") + At(refused[0], "quit_migrate_count"), "13");
  EXPECT_EQ(At(refused[0], "migration_accounts"), "none");
  EXPECT_EQ(At(FirstOf(refused[0], "migration_time"), "begin"), std::to_string(platform::NowSeconds()));
  refusing_ = false;
  Start();
  // The refused report has been stored and comes again unchanged. Once accepted, it is gone for
  // good.
  EXPECT_TRUE(check() == refused);
  Start();
  EXPECT_TRUE(check().empty());
}

// The parameter is true for IMAP and false for POP.
class ReceivedMailStatisticsTest : public StatisticsTest, public testing::WithParamInterface<bool> {};

TEST_P(ReceivedMailStatisticsTest, EachMailCountsOnce) {
  const bool imap = GetParam();
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  server.Deliver(kUser, "INBOX", "From: b@example.com\r\nSubject: 1\r\n\r\nHello\r\n");
  server.Deliver(kUser, "INBOX",
                 "From: b@example.com\r\nSubject: 2\r\nDisposition-Notification-To: b@example.com\r\n"
                 "Content-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\nContent-Type: text/plain\r\n\r\nHello\r\n"
                 "--x\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; filename=a.pdf\r\n\r\n"
                 "data\r\n--x--\r\n");
  Start();
  NewMailNotifier::GetInstance()->SetPrefetch({});  // which would count, too
  const int64_t account =
      imap ? client_->AddIMAPAccount(server, kUser, "secret") : client_->AddPOPAccount(server, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  // The second round lists and fetches the same two mails again, which must not raise the counts
  // of received mails.
  for (int round = 0; round < 2; ++round) {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(inbox, {}, kAllMails, 2, listed);
    listed.Wait();
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account, inbox.Id)) {
      const auto fetched = client_->Expect<decltype(FetchMailCallbacks::fetch_done)>();
      FetchMail(account, mail->LocalId, true, 2, {.fetch_done = fetched});
      fetched.Wait();
    }
  }
  EXPECT_EQ(Statistics::GetAccountStat(account)->recv_mails_count, 2);
  // Only the second mail asks for a receipt, and only it has an attachment.
  EXPECT_EQ(Statistics::GetAccountStat(account)->stat_recv_receipt_count, 1);
  EXPECT_EQ(At(Statistics::BuildRecord(true), "stat_recv_attachment_count"), "1");
  const Json perf = PerfStat::GetInstance()->BuildRecord();
  // Unlike received mails, fetches are counted each time: 2 mails in 2 rounds make 4.
  EXPECT_EQ(At(perf, "fetch_mail_failure"), R"([{"email":"anna@example.org","failure":0,"success":4}])");
  EXPECT_EQ(At(FirstOf(perf, "fetch_mail_time_cost"), "type"), imap ? "2" : "3");
}
INSTANTIATE_TEST_SUITE_P(IMAPAndPOP, ReceivedMailStatisticsTest, testing::Bool());

TEST(StatAccountInfoTest, ARuleCountsOnceForEachTrait) {
  std::vector<shared::filter::Rule> rules(3);
  // Two conditions differ only in their text and count as one trait, "sender_include". The third
  // gives "sender_exclude".
  rules[0].conditions = {{1, 0, "a"}, {1, 0, "b"}, {1, 1, "c"}};
  rules[0].operations = {{4, "x"}, {5, "y"}};
  rules[0].apply = 1;
  // Nine equal conditions and five equal operations add one to each trait they have. The third
  // rule stays empty and adds only to "no_history", which makes 2 with this one.
  rules[1].conditions.assign(9, {3, 0, "a"});
  rules[1].operations.assign(5, {3, "folder"});
  StatAccountInfo info;
  info.UpdateRuleStats(rules);
  // A second call replaces the numbers and doesn't add to them: the count of rules below is 3, not
  // 6.
  info.UpdateRuleStats(rules);
  const Json json = info.ToJson(true);
  std::string counted;
  for (const auto& [key, value] : json.members()) {
    // Leaves out zeros and cuts the 12 characters of "filter_rule_" and the 6 of "_count". Thus
    // "filter_rule_move_count", 22 long, becomes the 4 characters "move".
    if (key.starts_with("filter_rule_") && value != Json(0))
      counted += key.substr(12, key.size() - 18) + shared::JsonWrite(value) + " ";
  }
  EXPECT_EQ(counted,
            "delete1 five_more_condition1 forward1 forward_delete1 history1 move1 no_history2 sender_exclude1 "
            "sender_include1 subject_include1 three_condition1 two_operation1 ");
  EXPECT_EQ(info.classification_rules_count, 3);
}

}  // namespace
}  // namespace qx
