/*
 * Plays both ends of the synchronisation of account settings, rules, profile and hotkeys, without
 * a network. A test changes something locally, lets the groups put their requests into a recorder,
 * and acts as the cloud by storing a tag for an answered upload or applying JSON with a new tag.
 * The state to watch is the tag and the pending change kept for each kind, which must survive a
 * restart on the same profile. The later tests merge two lists of mail rules after a logout, a
 * lost answer or a change on another computer.
 */
#include <gtest/gtest.h>

#include "engine/accounts/account_life_span.h"
#include "engine/cloud/cloud_groups.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/rule_folders.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/settings/config_service_manager.h"
#include "shared/service_settings.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/fake_services.h"

namespace cache {
namespace {

using enum AccountCloudCache::Item;
using shared::JsonRead;

// Records requests by kind instead of sending them. A second request of the same kind replaces the
// first, and the address is that of the last upload.
struct Requests final : qx::CloudSettingsRequester {
  void Download(int64_t, int kind, const std::string&, const std::string& tag) override { downloads[kind] = tag; }
  void Upload(int64_t, int kind, const std::string& to, const std::string& payload, const std::string&) override {
    uploads[kind] = payload;
    address = to;
  }
  std::map<int, std::string> downloads, uploads;
  std::string address;
};

class CloudCachesTest : public testing::Test {
 protected:
  CloudCachesTest() {
    // Without the maker's services there is no cloud account to know anything of.
    shared::SetServiceSettings(JsonRead(R"({"channel":{"session_key":"key","locate_name":"localhost:9"}})"));
    Restart();
    account_ = test::AddOfflineAccount(&*client_);
  }
  // The settings are global to the process, so they are emptied again for the tests that follow.
  ~CloudCachesTest() override { shared::SetServiceSettings({}); }
  // The profile folder outlives the client, so only what was written there comes back. The account
  // keeps its id, but pointers to caches have to be fetched again afterwards.
  void Restart() {
    client_.reset();
    client_.emplace(profile_.path());
  }
  AccountCloudCache* Cloud() { return GetAccountCloudCache(account_); }
  qx::AccountCloudGroups Groups() const { return qx::AccountCloudGroups(account_); }
  // One round of requests that is never answered: no tag changes until a test calls SetTag. It is
  // more than a query, as an upload leaves a trace that later merges depend on; some tests call it
  // for that alone and drop the result.
  Requests Exchange() {
    Requests requests;
    Groups().RequestDownloads(&requests);
    Groups().RequestRuleDownloads(&requests);
    Groups().UploadChanges(&requests);
    Groups().UploadRules(&requests);
    return requests;
  }

  const test::TemporaryFolder profile_;
  std::optional<test::Client> client_;
  int64_t account_ = 0;
};

TEST_F(CloudCachesTest, AChangeIsUploadedAfterARestartAndWinsUntilThen) {
  GetAppCloudCache()->AddRelateEmails({"Anna@Example.org"});
  bool travels_soon = false;
  test::FakeServices::Install().cloud->sync_settings = [&] { travels_soon = true; };
  storage::AccountConfigUtil::UpdateSignatureInfo(account_, "mine", {.mark_cloud = true});
  EXPECT_TRUE(travels_soon);
  Restart();
  const shared::Json theirs = JsonRead(R"({"signatureId":"theirs"})");
  // The local change is still pending, so this answer must not replace it: "mine" is uploaded
  // below, and no download is requested for the same kind.
  Groups().Apply(kSignature, theirs, "1");
  const Requests first = Exchange();
  EXPECT_EQ(first.uploads, (std::map<int, std::string>{{kSignature, R"({"signatureId":"mine"})"}}));
  EXPECT_EQ(first.address, "Anna@Example.org");
  EXPECT_FALSE(first.downloads.contains(kSignature));

  Cloud()->MarkChanged(kSignature);  // while it is on its way
  // Tag "2" answers the upload that left before the second mark, so one more upload is due. Tag
  // "3" settles that one, and after it the cloud's value is accepted.
  Cloud()->SetTag(kSignature, "2");
  EXPECT_EQ(Exchange().uploads.size(), 1u);
  Cloud()->SetTag(kSignature, "3");
  Restart();
  EXPECT_EQ(Exchange().downloads.at(kSignature), "3");
  Groups().Apply(kSignature, theirs, "4");
  EXPECT_EQ(GetAccountConfig(account_)->SignatureInfo, "theirs");
  EXPECT_TRUE(Exchange().uploads.empty());
}

TEST_F(CloudCachesTest, TheSenderNameOfTheCloudIsUsedAndAnAccountThatComesBackAsksAnew) {
  Groups().Apply(kSenderName, JsonRead(R"({"senderName":"Anna Li"})"), "1");
  // Removes the account and activates it again. Each callback is waited for, so that the
  // activation doesn't start before the removal has finished.
  const auto bring_back = [&] {
    const auto removed = client_->Expect<std::function<void(bool)>>(),
               activated = client_->Expect<std::function<void(bool)>>();
    qx::AccountLifeSpan::DoRemove(account_, false, removed);
    removed.Wait();
    qx::AccountLifeSpan::DoActive(account_, activated);
    EXPECT_TRUE(std::get<0>(activated.Wait()));
  };
  bring_back();
  const auto settings = GetAccountConfig(account_)->WebMailSettings;
  ASSERT_TRUE(settings && settings->senders.size() == 1);
  EXPECT_EQ(settings->senders[0].address.name, "Anna Li");
  // An empty tag asks for the whole content again, although "1" was stored before the removal.
  EXPECT_EQ(Exchange().downloads.at(kSenderName), "");

  using Addresses = std::vector<std::string>;
  const Addresses address = {GetAccountMeta(account_)->email};
  const struct {
    const char* cloud;
    Addresses related;
    const char* tag;
  } cases[] = {{"one", address, "1"}, {"another", address, ""}, {"one", {}, ""}};  // which forgets what it leaves
  // The tag lasts only if the cloud account is the same and the address still belongs to it. Row
  // one meets both and keeps "1", row two changes the cloud id, and row three drops the address;
  // the last two ask with an empty tag.
  for (const auto& [cloud, related, tag] : cases) {
    GetAppCloudCache()->SetCloudId("one");
    Cloud()->SetTag(kClassifyRules, "1");
    GetAppCloudCache()->SetCloudId(cloud);
    GetAppCloudCache()->SetRelateEmails(related);
    bring_back();
    EXPECT_EQ(Exchange().downloads.at(kClassifyRules), tag);
  }
}

TEST_F(CloudCachesTest, WhatIsInvalidIsAskedForAgainAndWhatTheCloudLacksIsSent) {
  storage::AccountConfigUtil::UpdateAccountName(account_, "Work");
  // The answer has no alias while the account is named "Work" here, so the name counts as
  // something that the cloud lacks and is uploaded.
  Groups().Apply(kProfiles, JsonRead("{}"), "1");
  // A number is not accepted as data for these four kinds. The tag "1" must then not be stored, or
  // the next request would claim to have content that was never taken.
  for (const int item : {kNoticeFolders, kImapMapping, kManageRules, kClassifyRules}) {
    Groups().Apply(item, JsonRead(R"({"data":7})"), "1");
    EXPECT_EQ(Cloud()->GetSyncTag(item), "") << item;
  }
  // Comparing the whole map also shows that the four refused answers cause no upload.
  EXPECT_EQ(Exchange().uploads, (std::map<int, std::string>{{kProfiles, R"({"alias":"Work"})"}}));
}

TEST_F(CloudCachesTest, RulesThatTheCloudHasNeverSeenStayUnlessItHasMore) {
  // The values count up from "0", so a shorter list is the beginning of a longer one and the count
  // alone tells which side was kept.
  const auto make_rules = [](int count) {
    shared::Json::Array rules;
    for (int i = 0; i < count; ++i) rules.emplace_back(shared::Json::Object{{"Type", 1}, {"Value", std::to_string(i)}});
    return shared::Json(shared::Json::Object{{"data", rules}});
  };
  // Without a local tag the longer list wins: 3 here against 2 there stay and are uploaded, 2
  // against 3 give way. With tag "l" and no change, even an empty list from the server replaces 3
  // rules, but an answer without the data (-1) doesn't. Equal tags mean there is nothing new, so 1
  // rule stays against 2.
  const struct {
    const char *local_tag, *server_tag;
    bool changed;
    int local, server, kept;  // server -1: the answer lacks them
    bool uploads;
  } cases[] = {
      {"", "s", false, 3, 2, 3, true},    {"", "s", false, 2, 3, 3, false}, {"l", "s", false, 3, 0, 0, false},
      {"l", "s", false, 3, -1, 3, false}, {"l", "s", true, 3, 3, 3, true},  {"", "", false, 5, 0, 5, true},
      {"l", "l", false, 1, 2, 1, false},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    // The cases share one account, so the tag and the mark of the case before must go first.
    Cloud()->Reset();
    Cloud()->SetTag(kManageRules, test.local_tag);
    if (test.changed) Cloud()->MarkChanged(kManageRules);
    GetMailManageRulesCache(account_)->LoadFromJson(make_rules(test.local));
    Groups().Apply(kManageRules, test.server < 0 ? shared::Json() : make_rules(test.server), test.server_tag);
    EXPECT_EQ(GetMailManageRulesCache(account_)->Count(), test.kept);
    EXPECT_EQ(Exchange().uploads.contains(kManageRules), test.uploads);
  }
}

TEST_F(CloudCachesTest, MailRulesTravelWithoutTheirVerdict) {
  qx::FilterManager* const manager = qx::FilterManager::GetInstance();
  qx::FilterManager::Rules rules(1);
  rules[0].conditions = {{.type = 3, .value = "invoice"}};
  rules[0].operations = {{.type = 3, .value = "Not here"}};
  rules[0].invalid = true;
  manager->set_rules(account_, rules);
  Cloud()->MarkChanged(kClassifyRules);
  // The text sent holds no verdict, so the invalid flag seen at the end can only have been worked
  // out again on this side.
  const std::string sent = Exchange().uploads.at(kClassifyRules);
  EXPECT_FALSE(sent.contains("invalid")) << sent;
  Cloud()->SetTag(kClassifyRules, "1");
  // Empties the list without marking a change, so the answer applied next is taken whole instead
  // of being merged with a local deletion.
  manager->set_rules(account_, {});
  Groups().Apply(kClassifyRules, JsonRead(sent), "2");
  rules = manager->GetRules(account_);
  ASSERT_EQ(rules.size(), 1u);
  EXPECT_EQ(rules[0].conditions.at(0).value, "invoice");
  EXPECT_TRUE(rules[0].invalid);  // found out here
}

// Plays logins and logouts by calling the caches directly. The usual path is Agree to reach a
// common state and log out, Change while logged out, then Restart, Log and Apply with what the
// cloud has by then.
class RulesAfterALogoutTest : public CloudCachesTest {
 protected:
  using Rules = qx::FilterManager::Rules;
  // The value is what Describe prints. All rules start with timestamp 1, so a test shows an edit
  // by setting 9.
  static shared::filter::Rule Make(const char* value) {
    shared::filter::Rule rule;
    rule.conditions = {{.type = 3, .value = value}};
    rule.operations = {{.type = 6}};
    rule.timestamp = 1;
    return rule;
  }
  static void Log(const char* cloud_id) {
    // Has to be asked before SetCloudId below replaces the id that is compared. Only another
    // account makes the rules' state be forgotten; the same one must find it again.
    const bool is_other = GetAppCloudCache()->IsOtherAccount(cloud_id);
    for (const AccountInfoPtr& account : GetAccounts()) {
      if (is_other) GetAccountCloudCache(account->meta.id)->ForgetRules();
    }
    GetAppCloudCache()->SetCloudId(cloud_id);
  }
  // Both sides have them when the user logs out. Answers what the cloud account has.
  shared::Json Agree(const char* cloud_id, const Rules& rules) {
    Log(cloud_id);
    GetAppCloudCache()->SetBinding(1, {"anna", "anna", ""});
    qx::FilterManager::GetInstance()->set_rules(account_, rules);
    Cloud()->MarkChanged(kClassifyRules);
    const shared::Json there = JsonRead(Exchange().uploads.at(kClassifyRules));
    Cloud()->SetTag(kClassifyRules, "1");
    // From here on it is the logout: the tag has confirmed the upload, and what is remembered of
    // the agreed rules has to outlast these two calls.
    GetAppCloudCache()->Clear();
    Cloud()->ForgetCopies();
    return there;
  }
  void Change(const std::function<void(Rules* rules)>& change) {
    Rules rules = qx::FilterManager::GetInstance()->GetRules(account_);
    change(&rules);
    qx::FilterManager::GetInstance()->set_rules(account_, rules);
    // Setting the rules alone doesn't report them as changed; this call does, as in a change made
    // by the user.
    qx::SyncRulesToCloud(account_);
  }
  std::string Describe() const {
    std::string text;
    for (const auto& rule : qx::FilterManager::GetInstance()->GetRules(account_)) {
      text += rule.conditions.at(0).value + (rule.disable ? "(off) " : " ");
    }
    return text;
  }
};

TEST_F(RulesAfterALogoutTest, WhatWasDeletedHereComesBackSwitchedOffAndWhatWasEditedHereIsOneRule) {
  const shared::Json there = Agree("one", {Make("edited"), Make("deleted"), Make("kept")});
  // The cloud still has "edited", "deleted" and "kept". Three rules result, not four: "new" takes
  // the place of "edited" instead of standing beside it, while "deleted" returns disabled. This
  // differs from the cloud's list, so an upload is due.
  Change([](Rules* rules) {
    rules->erase(rules->begin() + 1);
    (*rules)[0].conditions[0].value = "new";
    (*rules)[0].timestamp = 9;
  });
  Restart();
  Log("one");
  Groups().Apply(kClassifyRules, there, "2");
  EXPECT_EQ(Describe(), "deleted(off) kept new ");
  EXPECT_TRUE(Cloud()->FindState(kClassifyRules)->MustUpload());
}

TEST_F(RulesAfterALogoutTest, OneThatAnotherComputerHasDeletedDeletesNoMoreMails) {
  const struct {
    const char *before, *after;  // the cloud accounts, "" without a name
    bool edited;                 // here, meanwhile
    const char* rules;
  } cases[] = {
      {"one", "one", false, "kept "},
      {"one", "one", true, "kept deleted(off) "},
      {"", "one", false, "kept deleted(off) "},  // nobody knows
      {"one", "other", false, "kept deleted "},  // which has never had it
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    int told = 0;
    qx::GetReturnedRulesHook() = [&](int64_t) { ++told; };
    shared::Json there = Agree(test.before, {Make("kept"), Make("deleted")});
    if (test.edited) Change([](Rules* rules) { (*rules)[1].timestamp = 9; });
    // Leaves only "kept" in the cloud's list, as if another computer had deleted the second rule.
    there.Set("data", shared::Json::Array{there.Find("data")->items()[0]});
    Restart();
    Log(test.after);
    Groups().Apply(kClassifyRules, there, "2");
    EXPECT_EQ(Describe(), test.rules);
    // The count must equal 0 or 1, so the hook runs exactly once when a rule comes back switched
    // off and not at all otherwise.
    EXPECT_EQ(told, std::string_view(test.rules).contains("off"));
    // The hook refers to a counter that ends with this round of the loop, so it must be emptied
    // before that.
    qx::GetReturnedRulesHook() = {};
    Cloud()->ForgetRules();
  }
}

TEST_F(RulesAfterALogoutTest, OneThatIsDeletedAfterItsUploadLostTheAnswerStaysDeleted) {
  // Runs once with no rules agreed before and once with "kept" already confirmed under tag "1".
  for (const char* const there_before : {"", "kept"}) {
    SCOPED_TRACE(there_before);
    Log("one");
    GetAppCloudCache()->SetBinding(1, {"anna", "anna", ""});
    Rules rules;
    if (*there_before) rules.push_back(Make(there_before));
    qx::FilterManager::GetInstance()->set_rules(account_, rules);
    if (*there_before) {
      Cloud()->MarkChanged(kClassifyRules);
      Exchange();
      Cloud()->SetTag(kClassifyRules, "1");
    }
    Change([](Rules* all) { all->push_back(Make("deleted")); });
    // The upload is taken by the cloud, but no SetTag follows: its answer is lost.
    const shared::Json taken = JsonRead(Exchange().uploads.at(kClassifyRules));
    Restart();
    Change([](Rules* all) { all->pop_back(); });
    // The cloud returns the very list that was sent from here, with "deleted" in it. The rule was
    // known to be on its way, so its absence here is a deletion; it stays away and the shorter
    // list still has to be uploaded.
    Groups().Apply(kClassifyRules, taken, "2");
    EXPECT_EQ(Describe(), *there_before ? "kept " : "");
    EXPECT_TRUE(Cloud()->FindState(kClassifyRules)->MustUpload());
    *Cloud()->FindState(kClassifyRules) = {};
  }
}

TEST_F(RulesAfterALogoutTest, OneThatIsGoneThereAfterItsUploadLostTheAnswerStaysSwitchedOffAndIsToldOf) {
  int told = 0;
  qx::GetReturnedRulesHook() = [&](int64_t) { ++told; };
  for (const bool logs_out : {false, true}) {
    for (const bool is_first : {false, true}) {
      SCOPED_TRACE(std::to_string(logs_out) + std::to_string(is_first));
      Log("one");
      GetAppCloudCache()->SetBinding(1, {"anna", "anna", ""});
      qx::FilterManager::GetInstance()->set_rules(account_, {Make("kept")});
      Cloud()->MarkChanged(kClassifyRules);
      const shared::Json kept = JsonRead(Exchange().uploads.at(kClassifyRules));
      // In the is_first rounds even the upload of "kept" stays unanswered, so there is no tag to
      // start from.
      if (!is_first) Cloud()->SetTag(kClassifyRules, "1");
      Change([](Rules* rules) { rules->push_back(Make("deleted")); });
      // Sends "kept" and "deleted" without an answer. The cloud then shows only "kept", so the
      // added rule is neither dropped nor left active but switched off, and the hook runs once.
      Exchange();
      if (logs_out) {
        GetAppCloudCache()->Clear();
        Cloud()->ForgetCopies();
      }
      Restart();
      if (logs_out) Log("one");
      told = 0;
      Groups().Apply(kClassifyRules, kept, "2");
      EXPECT_EQ(Describe(), "kept deleted(off) ");
      EXPECT_EQ(told, 1);
      *Cloud()->FindState(kClassifyRules) = {};
    }
  }
  qx::GetReturnedRulesHook() = {};
}

// Whichever of the two computers this is, and also when both have sent theirs at the same time.
TEST_F(RulesAfterALogoutTest, OneThatIsDeletedHereAndEditedThereStaysSwitchedOffAndIsToldOf) {
  int told = 0;
  qx::GetReturnedRulesHook() = [&](int64_t) { ++told; };
  const auto edit = [](Rules* rules) { (*rules)[1].timestamp = 9; };
  const auto remove = [](Rules* rules) { rules->pop_back(); };
  for (const bool deletes : {false, true}) {
    // Covers both orders: either the own change is still unsent when the other list arrives, or it
    // was already confirmed under tag "2".
    for (const bool sends : {false, true}) {
      SCOPED_TRACE(std::to_string(deletes) + std::to_string(sends));
      Agree("one", {Make("kept"), Make("edited")});
      Log("one");
      qx::FilterManager::GetInstance()->set_rules(account_, {Make("kept"), Make("edited")});
      Cloud()->MarkChanged(kClassifyRules);
      const shared::Json both = JsonRead(Exchange().uploads.at(kClassifyRules));
      Cloud()->SetTag(kClassifyRules, "1");
      shared::Json theirs = both;
      shared::Json::Array rules = both.Find("data")->items();
      // The other computer does the opposite of this one: it edits the second rule if that is
      // deleted here, and deletes it if it is edited here. The cast gives both branches the type
      // void.
      deletes ? void(rules[1].Set("timestamp", 9)) : rules.pop_back();
      theirs.Set("data", rules);

      if (deletes) Change(remove);
      if (!deletes) Change(edit);
      if (sends) {
        Exchange();
        Cloud()->SetTag(kClassifyRules, "2");
      }
      told = 0;
      Groups().Apply(kClassifyRules, theirs, "3");
      EXPECT_EQ(Describe(), "kept edited(off) ");
      EXPECT_EQ(told, 1);
      EXPECT_TRUE(Cloud()->FindState(kClassifyRules)->MustUpload());
      Cloud()->ForgetRules();
    }
  }
  qx::GetReturnedRulesHook() = {};
}

// It was there when the other computer asked, which then sent its own rules.
TEST_F(RulesAfterALogoutTest, OneThatIsDeletedWhileAnotherComputerSendsItComesBackSwitchedOff) {
  Log("one");
  GetAppCloudCache()->SetBinding(1, {"anna", "anna", ""});
  qx::FilterManager::GetInstance()->set_rules(account_, {Make("kept"), Make("deleted")});
  Cloud()->MarkChanged(kClassifyRules);
  const shared::Json both = JsonRead(Exchange().uploads.at(kClassifyRules));
  Cloud()->SetTag(kClassifyRules, "1");
  // This deletion is sent and confirmed under tag "2", unlike one whose answer is lost. When "3"
  // still brings the rule, another computer has sent it since, so it returns switched off instead
  // of vanishing.
  Change([](Rules* rules) { rules->pop_back(); });
  Exchange();
  Cloud()->SetTag(kClassifyRules, "2");
  Restart();  // and has no line for a while
  Groups().Apply(kClassifyRules, both, "3");
  EXPECT_EQ(Describe(), "kept deleted(off) ");
}

TEST_F(CloudCachesTest, AProfileThatCouldNotBeSentBeforeTheLogoutWaitsForItsAccount) {
  AppCloudCache* cloud = GetAppCloudCache();
  cloud->SetCloudId("one");
  cloud->ApplyProfile(JsonRead(R"({"nickname":"An","company":"Firm"})"), "1");
  cloud->SetProfileField(AppCloudCache::kNickname, "Anna");
  // The unsent nickname must disappear from view here but be kept aside for account "one";
  // "another" may not see it.
  cloud->Clear();
  EXPECT_EQ(cloud->GetProfile().nickname, "");
  Restart();
  cloud = GetAppCloudCache();
  cloud->SetCloudId("another");
  EXPECT_EQ(cloud->GetProfile().nickname, "");
  cloud->Clear();
  cloud->SetCloudId("one");
  cloud->ApplyProfile(JsonRead(R"({"nickname":"An","company":"Other"})"), "2");  // changed elsewhere meanwhile
  // Merged field by field: the nickname changed here wins over "An", while the company, untouched
  // here, follows the cloud to "Other".
  EXPECT_EQ(cloud->GetProfile().nickname + cloud->GetProfile().company, "AnnaOther");
  EXPECT_TRUE(cloud->profile_sync()->MustUpload());
}

TEST_F(CloudCachesTest, TheCloudAccountIsKeptSealedUntilTheLogout) {
  GetAppCloudCache()->SetCloudToken("the token");
  GetAppCloudCache()->SetBinding(2, {"old", "Anna", "picture"});
  // The new binding has no picture. An empty field keeps the old one, so the openid becomes "new"
  // and the avatar stays "picture".
  GetAppCloudCache()->ApplyCloudInfo({.sync_tag = "1", .bindings = {{2, {"new", "An"}}}, .relate_emails = {"a@b.c"}});
  // The first address is already there and isn't added twice. The second differs only in case and
  // counts as another address.
  GetAppCloudCache()->AddRelateEmails({"a@b.c", "A@b.c"});
  qx::AppCloudGroups::ApplyHotkeys(JsonRead(R"({"ShowMainWindow":0,"WriteMail":116})"), "h");
  GetAppCloudCache()->SetProfileField(AppCloudCache::kCompany, "Firm");
  EXPECT_FALSE(config::GetAppString("CloudInfo").contains("the token"));
  Restart();
  AppCloudCache* cloud = GetAppCloudCache();
  EXPECT_EQ(cloud->GetCloudToken(), "the token");
  EXPECT_EQ(cloud->GetBinding(2).openid + cloud->GetBinding(2).avatar_url, "newpicture");
  EXPECT_EQ(cloud->GetRelateEmails(), (std::vector<std::string>{"a@b.c", "A@b.c"}));
  EXPECT_EQ(qx::ShortcutManager::GetInstance()->GetHotkeyText(qx::kShortcutWriteMail), "F5");
  cloud->ApplyProfile(JsonRead(R"({"company":"Other"})"), "p");
  Requests requests;
  qx::AppCloudGroups::RequestDownloads(&requests);
  qx::AppCloudGroups::UploadChanges(&requests);
  // Kind 2 is missing among the downloads because the company changed here is unsent; it appears
  // only as an upload, still with "Firm" after the cloud answered "Other".
  EXPECT_EQ(requests.downloads, (std::map<int, std::string>{{0, "1"}, {1, "h"}}));
  EXPECT_TRUE(requests.uploads.size() == 1 && requests.uploads[2].contains("Firm"));

  cloud->Clear();
  // Restarting after the logout shows that the data is gone from the profile too, not just from
  // memory.
  Restart();
  cloud = GetAppCloudCache();
  EXPECT_FALSE(cloud->HasAnyBinding());
  EXPECT_EQ(cloud->GetCloudToken() + cloud->GetProfile().company + cloud->GetSyncTag(1), "");
}

}  // namespace
}  // namespace cache
