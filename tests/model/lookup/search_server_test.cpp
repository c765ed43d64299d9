/*
 * Searches mail on a running Dovecot server through the client and checks what is found, listed,
 * stored and announced. A search yields mail ids grouped by account and folder; the lister turns
 * the ids of one folder into mails, from the local store or by fetching and saving them. The tests
 * put mails on the server first, then add the account, whose id is needed to pick its hits out of
 * a result. The later tests disturb this path with rebuilt folders, a dead server, a removed
 * account and requests that overtake each other.
 */
#include <filesystem>

#include "engine/accounts/account_life_span.h"
#include "engine/downlink/downlink_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/list_mail_flow_scheduler.h"
#include "engine/listing/mail_list_service.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/search/search_manager.h"
#include "engine/search/search_server_flow.h"
#include "engine/search/search_service.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "storage/search/match_expression.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";
using Ids = std::vector<std::string>;

// The expression is built from the same words and scope that are stored raw beside it, so a test
// that alters the words or scope must make a new condition.
cache::SearchMailCondition MakeCondition(const std::vector<std::string>& words, int scope = 0) {
  cache::SearchMailCondition condition;
  condition.keywords = words;
  condition.scope = scope;
  condition.expression = std::make_shared<storage::MatchExpression>(storage::MatchInScope(scope, words));
  return condition;
}

// The multiset sorts the subjects and keeps duplicates, so results can be compared whatever order
// the mails came in, and a mail that appears twice is noticed.
std::string Subjects(const entity::MailMetas& mails) {
  std::multiset<std::string> subjects;
  for (const entity::MailMetaPtr& mail : mails) subjects.insert(mail->Subject);
  std::string text;
  for (const std::string& subject : subjects) text += subject + ";";
  return text;
}

class SearchServerTest : public testing::Test {
 protected:
  SearchServerTest() { server_.AddUser(kUser, "secret"); }
  void Deliver(const std::string& folder, const std::string& subject, const std::string& body = "Hello",
               const std::string& people = "From: bert@example.org\r\nTo: anna@example.org") {
    // The counter gives each mail its own Message-ID, so mails with equal subjects, such as the
    // many "hay", remain different mails.
    server_.Deliver(kUser, folder,
                    people + "\r\nSubject: " + subject + "\r\nMessage-ID: <" + std::to_string(++delivered_) +
                        "@example.org>\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n" + body +
                        "\r\n");
  }
  void RebuildInbox() {
    server_.Stop();  // a connection that has the folder open may notice it late
    server_.RebuildFolder(kUser, "INBOX");
    server_.Start();
  }
  void AddAccount() { account_ = client_.AddIMAPAccount(server_, kUser, "secret"); }

  ServerHits Search(const cache::SearchMailCondition& condition) {
    const auto searched = client_.Expect<SearchServerClosure::Callback>();
    SearchManager::GetInstance()->SearchServer(condition, searched);
    // The answer may not come from within the call itself, even when there is nothing to search.
    EXPECT_FALSE(searched.came());
    // An error and hits can come together, so both are kept: the error in the fixture, the hits as
    // the return value.
    error_ = std::get<0>(searched.Wait());
    return std::get<1>(searched.Wait());
  }
  // The subscripts create what is missing, so an account or folder without hits gives an empty
  // list.
  Ids SearchInbox(const std::string& word) { return Search(MakeCondition({word}))[account_]["INBOX"]; }
  entity::MailMetas List(const std::string& mailbox, const Ids& ids) {
    const auto listed = client_.Expect<ListServerClosure::Callback>();
    lister_.List(account_, mailbox, ids, listed);
    EXPECT_FALSE(listed.came());
    error_ = std::get<0>(listed.Wait());
    return std::get<1>(listed.Wait());
  }
  // Each listing overwrites error_. After a search with hits it holds the error of the last
  // listing, and after one without hits that of the search.
  std::string Find(const cache::SearchMailCondition& condition) {
    ServerHits hits = Search(condition);
    entity::MailMetas mails;
    for (const auto& [mailbox, ids] : hits[account_]) std::ranges::copy(List(mailbox, ids), std::back_inserter(mails));
    return Subjects(mails);
  }
  entity::Mailbox Inbox() const { return cache::GetMailboxById(account_, "INBOX"); }
  void ListNew() {
    const auto listed = client_.Expect<ListMailCallback>();
    ListNewMails(Inbox(), {}, kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
  }
  entity::MailMetas Stored() { return client_.ReadStoredMails(account_, "INBOX"); }

  // Declared before the client that works in it, so the folder is removed only after the client
  // has been destroyed.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  test::Client client_{profile_.path()};
  SearchService service_;
  ListServerClosure lister_;
  shared::ErrorPtr error_;  // of the last search or listing
  int64_t account_ = 0;
  int delivered_ = 0;
};

TEST_F(SearchServerTest, FindsMailsThatAreNotHere) {
  Deliver("INBOX", "plan one", "apples");
  Deliver("INBOX", "=?utf-8?B?5a2j5bqm6K6h5YiS?=", "明天开会", "From: carl@example.com\r\nCc: dora@example.com");
  // Quotes, backslash, parentheses and braces have a meaning in IMAP commands, and {3} looks like
  // the announcement of a literal. "plan" stands in the body alone, so scope 0 finds this mail and
  // scope 4, which looks at subjects, does not.
  Deliver("INBOX", "say \"a\\b\" (ALL) {3}", "plan", "From: dora@example.com\r\nTo: carl@example.com");
  Deliver("Work", "plan two");
  Deliver("Trash", "plan deleted");
  AddAccount();
  // Without this role the absence of "plan deleted" from the results below would prove nothing
  // about deleted mail.
  ASSERT_EQ(cache::GetMailboxByType(account_, 4).Id, "Trash");
  const std::string odd = "say \"a\\b\" (ALL) {3};";
  // Carl sent the second mail and received the third, so scope 2 finds senders only. Dora is in Cc
  // of the second and sent the third, so scope 3 finds recipients only. Line breaks and command
  // words inside a keyword must stay text: the case with DELETE finds nothing, and Work can still
  // be searched afterwards. 32 words are accepted, 33 are refused.
  const struct {
    std::vector<std::string> words;
    int scope;
    std::string found;
    bool refused = false;
  } cases[] = {
      {{"plan"}, 0, "plan one;plan two;" + odd},
      {{"plan", "apples"}, 0, "plan one;"},
      {{"two\tPLAN"}, 4, "plan two;"},
      {{"plan"}, 4, "plan one;plan two;"},
      {{"carl"}, 2, "季度计划;"},
      {{"dora"}, 3, "季度计划;"},
      {{"计划", "开会"}, 0, "季度计划;"},
      {{"\"a\\b\"", "(ALL)", "{3}"}, 4, odd},
      {{"x\")", "OR", "ALL"}, 0, ""},
      {{"plan\r\nx DELETE Work\r\n"}, 0, ""},
      {{std::string("plan\0two", 8)}, 0, "plan two;"},
      {{"\xff\xfe"}, 0, ""},
      {{std::string(100'000, 'a')}, 0, "", true},
      {std::vector<std::string>(32, std::string(32, '"')), 0, ""},  // the longest command
      {std::vector<std::string>(33, "plan"), 0, "", true},
      {{" "}, 0, ""},
      {{"apples"}, 5, ""},
  };
  for (const auto& [words, scope, found, refused] : cases) {
    // The word is cut for the message because one of the cases has 100,000 characters.
    EXPECT_EQ(Find(MakeCondition(words, scope)), found) << words[0].substr(0, 30) << " in " << scope;
    EXPECT_EQ(error_ != nullptr, refused) << words[0].substr(0, 30) << ": " << shared::ToText(error_);
  }
  // The cases have found the same inbox mails repeatedly, but each is stored once.
  EXPECT_EQ(Stored().size(), 3u);
  // Ids come newest first; mail 2 is missing because "plan" is nowhere in it.
  EXPECT_EQ(SearchInbox("plan"), (Ids{"3", "1"}));

  cache::SearchMailCondition condition = MakeCondition({"plan"});
  condition.range = 2;
  condition.account_id = account_;
  condition.mailbox_id = "Work";
  EXPECT_EQ(Find(condition), "plan two;");
  // With purpose 1 one matching address is enough. Carl brings the second and third mail, the
  // unknown address hinders nothing, and "apples", which is in the body of "plan one", does not
  // bring that mail.
  condition = MakeCondition({"nobody@example.com", "carl@example.com", "apples"});
  condition.purpose = 1;
  EXPECT_EQ(Find(condition), odd + "季度计划;");

  EXPECT_TRUE(test::RunUntil(
      [&] {  // the index has them, too
        const auto searched = client_.Expect<std::function<void(const SearchService::MailIds&)>>();
        service_.SearchMailIds(MakeCondition({"plan"}, 4), searched);
        // A null answer counts as not yet, so the polling goes on until both subjects with "plan"
        // are indexed.
        const SearchService::MailIds ids = std::get<0>(searched.Wait());
        return ids && ids->size() == 2;
      },
      60000));
}

TEST_F(SearchServerTest, AFolderThatDoesNotExistCountsAsSearched) {
  Deliver("INBOX", "plan");
  Deliver("Gone", "plan, too");
  AddAccount();
  // The folder vanishes on the server after the account was added, so the client can still know it
  // and ask for it.
  std::filesystem::remove_all(server_.mail_folder(kUser) + "/.Gone");
  EXPECT_EQ(Find(MakeCondition({"plan"})), "plan;");
  EXPECT_FALSE(error_) << shared::ToText(error_);
}

TEST_F(SearchServerTest, AFoundMailHidesNoOtherFromTheListings) {
  for (int number = 1; number <= 52; ++number) Deliver("INBOX", number == 3 ? "needle" : "hay");
  AddAccount();
  bool backlog = false;
  FlowManager::GetInstance()->Get<ListMailFlowScheduler>()->SetBacklogCallback([&](int64_t) { backlog = true; });
  // A page has 50 mails, here the ids 52 down to 3, and the needle is number 3. Its being stored
  // already must not make the listing believe that everything older is here, too.
  const entity::MailMetas found = List("INBOX", SearchInbox("needle"));  // the last of the first page
  ASSERT_EQ(found.size(), 1u);
  ListNew();
  // The needle and 49 others; mails 1 and 2 are still missing, which is why a backlog has to be
  // reported.
  EXPECT_EQ(Stored().size(), 50u);
  EXPECT_TRUE(backlog);

  const auto compared = client_.Expect<DoneCallback>();
  SyncDownlinkMails(Inbox(), 2, compared);
  EXPECT_FALSE(std::get<0>(compared.Wait()));
  client_.StartBackgroundWorks();
  EXPECT_TRUE(test::Becomes([&] { return Stored().size(); }, 52, 60000));
  const entity::MailMetas again = List("INBOX", SearchInbox("needle"));
  ASSERT_EQ(again.size(), 1u);
  // The same local id shows that the comparison and the background work kept the stored mail and
  // did not replace it.
  EXPECT_EQ(again[0]->LocalId, found[0]->LocalId);
}

TEST_F(SearchServerTest, AFoundMailSilencesNoNewOneThatCameBeforeIt) {
  Deliver("INBOX", "hay");
  const auto now = std::filesystem::file_time_type::clock::now();
  // Must run before the needle is delivered: only "hay" is in the directory now, so it alone
  // becomes ten minutes older.
  for (const auto& file : std::filesystem::directory_iterator(server_.mail_folder(kUser) + "/new")) {
    std::filesystem::last_write_time(file, now - std::chrono::minutes(10));  // when the server got it
  }
  Deliver("INBOX", "needle");
  AddAccount();
  // One hour back, so that both mails, the one of ten minutes ago included, are later than the
  // last announcement.
  SetNotifiedStamp(account_, "INBOX", platform::NowMs() - 3'600'000);
  std::string announced;
  NewMailNotifier::GetInstance()->SetWindows(
      {.show_tip = [&](const entity::Mailbox&, const entity::MailMetas& mails) { announced += Subjects(mails); }});
  // Listing the needle first announces the newer mail before the older one is known here.
  const entity::MailMetas found = List("INBOX", SearchInbox("needle"));
  ListNew();
  // Subjects() sorts within one call, so this order can only come from two announcements, the
  // needle's first.
  EXPECT_EQ(announced, "needle;hay;");
  ASSERT_EQ(Stored().size(), 2u);
  EXPECT_GT(found.at(0)->ReceivedDate, Stored()[1]->ReceivedDate);
}

TEST_F(SearchServerTest, AMailThatARuleMovesIsShownAndStoredOnce) {
  Deliver("INBOX", "plan");
  Deliver("Work", "other");
  AddAccount();
  FilterManager::GetInstance()->set_rules(account_, {test::MakeRule("plan", {{kRuleMove, "Work"}})});
  // The rule is applied while the found mail is being listed, so the result already names the
  // target folder although INBOX was asked for.
  const entity::MailMetas found = List("INBOX", SearchInbox("plan"));
  ASSERT_EQ(found.size(), 1u);
  EXPECT_EQ(found[0]->Mailbox, "Work");
  // The move reaches the server later, and only then does the mail have an id in Work to list it
  // by.
  EXPECT_TRUE(test::RunUntil([&] { return Search(MakeCondition({"plan"}))[account_].contains("Work"); }, 60000));
  EXPECT_EQ(Subjects(List("Work", Search(MakeCondition({"plan"}))[account_]["Work"])), "plan;");
  // Listing it by its new id finds the mail already stored by the rule and adds no second one.
  EXPECT_EQ(Subjects(client_.ReadStoredMails(account_, "Work")), "plan;");
  EXPECT_TRUE(Stored().empty());
}

TEST_F(SearchServerTest, IdsCountOnlyUntilTheFolderIsRebuilt) {
  Deliver("INBOX", "plan one");
  Deliver("INBOX", "plan two");
  AddAccount();
  const Ids ids = SearchInbox("plan");
  ASSERT_EQ(ids.size(), 2u);
  // ids[1] is the older mail, "plan one". Ids that are malformed or that the folder does not have
  // are skipped without spoiling the valid one, which is now stored.
  EXPECT_EQ(Subjects(List("INBOX", {ids[1], "0", "x", "77"})), "plan one;");
  RebuildInbox();
  // "plan one" comes from the store; "plan two" would have to be fetched by an id from before the
  // rebuild.
  EXPECT_EQ(Subjects(List("INBOX", ids)), "plan one;");  // the fetch is refused
  EXPECT_TRUE(error_);
  EXPECT_EQ(Find(MakeCondition({"two"})), "plan two;");
  EXPECT_EQ(Subjects(Stored()), "plan one;plan two;");

  const Ids stale = SearchInbox("plan");
  RebuildInbox();
  // This time the client learns of the rebuild before the old ids are used, so they no longer lead
  // even to mails that were stored.
  ListNew();
  EXPECT_EQ(Subjects(List("INBOX", stale)), "");
  EXPECT_TRUE(error_);
  EXPECT_EQ(Find(MakeCondition({"plan"})), "plan one;plan two;");
}

TEST_F(SearchServerTest, WhatCannotBeSearchedDoesNotStopTheRest) {
  // Without an account a search is empty but no failure, while a listing, which names its account,
  // fails.
  EXPECT_TRUE(Search(MakeCondition({"plan"})).empty());
  EXPECT_FALSE(error_);
  EXPECT_TRUE(List("INBOX", {"1"}).empty());
  EXPECT_TRUE(error_);
  const int64_t pop = client_.AddPOPAccount(server_, "bert@example.org", "secret");
  const int64_t exchange = client_.AddPOPAccount(server_, "carl@example.org", "secret");
  // Turns an account that was added as POP into an ActiveSync one, which gives a second kind that
  // cannot be searched.
  cache::ChangeAccount(exchange,
                       [](entity::AccountInfo* info) { info->meta.type = info->config.Type = entity::kActiveSync; });
  EXPECT_FALSE(CanSearchOnServer(0));
  cache::SearchMailCondition of_exchange = MakeCondition({"plan"});
  // Range 1 asks for this account alone, so its inability is an error. In the search over all
  // accounts further down, the same account is passed over silently.
  of_exchange.range = 1;
  of_exchange.account_id = exchange;
  EXPECT_TRUE(Search(of_exchange).empty());
  EXPECT_TRUE(error_);
  account_ = exchange;
  EXPECT_TRUE(List("INBOX", {"1"}).empty());
  EXPECT_TRUE(error_);

  Deliver("INBOX", "plan one");
  Deliver("INBOX", "plan two");
  AddAccount();
  EXPECT_TRUE(CanSearchOnServer(0) && CanSearchOnServer(account_) && !CanSearchOnServer(pop));
  EXPECT_EQ(Search(MakeCondition({"plan"})), (ServerHits{{account_, {{"INBOX", {"2", "1"}}}}}));
  EXPECT_FALSE(error_) << "the result is all that can be had";
  const auto set_migration = [&](std::shared_ptr<const entity::AccountMigrationContext> context) {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) { info->config.MigrationContext = context; });
  };
  // The mere presence of a migration context makes the search fail with its own error category;
  // the context is taken away again for the steps that follow.
  set_migration(std::make_shared<entity::AccountMigrationContext>());
  EXPECT_TRUE(Search(MakeCondition({"plan"})).empty());
  EXPECT_TRUE(error_ && error_->category == shared::Error::kMigration);
  set_migration(nullptr);

  // Brings mail 1 into the store while the server still runs.
  const std::string stored = Subjects(List("INBOX", {"1"}));
  EXPECT_NE(stored, "");
  server_.Kill();
  EXPECT_TRUE(Search(MakeCondition({"plan"})).empty());
  EXPECT_TRUE(error_);
  // Mail 1 is answered from the store and mail 2 cannot be fetched, so the caller gets a partial
  // result together with an error.
  EXPECT_EQ(Subjects(List("INBOX", {"1", "2"})), stored);
  EXPECT_TRUE(error_);
}

// The removal wins: the third folder of the search, and the saving of the listed mail, wait behind it for the database.
TEST_F(SearchServerTest, RequestsForAnAccountThatIsRemovedMeanwhileFail) {
  for (const char* folder : {"INBOX", "Work", "Home"}) Deliver(folder, "plan");
  AddAccount();
  // The ids are fetched beforehand because the listing has to be under way at the same time as the
  // search.
  const Ids ids = SearchInbox("plan");
  const auto searched = client_.Expect<SearchServerClosure::Callback>();
  const auto listed = client_.Expect<ListServerClosure::Callback>();
  SearchManager::GetInstance()->SearchServer(MakeCondition({"plan"}), searched);
  lister_.List(account_, "INBOX", ids, listed);
  // Follows both requests without waiting for either. Their callbacks must still come, with an
  // error and without partial results.
  AccountLifeSpan::DoRemove(account_, false, {});
  EXPECT_TRUE(std::get<0>(searched.Wait()));
  EXPECT_TRUE(std::get<1>(searched.Wait()).empty());
  EXPECT_TRUE(std::get<0>(listed.Wait()));
  EXPECT_TRUE(std::get<1>(listed.Wait()).empty());
}

TEST_F(SearchServerTest, OnlyTheLastRequestIsAnswered) {
  Deliver("INBOX", "plan");
  AddAccount();
  int answers = 0;
  // Generic, so that one counter fits both the search and the listing callback.
  const auto count = [&](const auto&, const auto&) { ++answers; };
  SearchManager::GetInstance()->SearchServer(MakeCondition({"plan"}), count);
  // This search replaces the first one, whose callback must then stay silent. The next one is
  // cancelled, and the counted listing is replaced by the one inside List().
  const Ids ids = SearchInbox("plan");
  SearchManager::GetInstance()->SearchServer(MakeCondition({"plan"}), count);
  service_.CancelSearch();
  lister_.List(account_, "INBOX", ids, count);
  EXPECT_EQ(Subjects(List("INBOX", ids)), "plan;");
  EXPECT_EQ(answers, 0);
}

}  // namespace
}  // namespace qx
