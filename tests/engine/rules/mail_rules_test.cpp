/*
 * Checks what mail rules do to arriving and to stored mail, in the local store and on a test
 * server. A test sets rules, lets mails come in or starts a run over stored ones, and compares a
 * line of text for a mailbox. In such a line * after a subject means starred and . means read, so
 * "m1*." is both. Rules change the local store first and the server follows through a queue, which
 * is why Settle comes before a look at the server. The OfflineRulesTest cases need no server and
 * turn to how rules are stored, converted and tied to folders.
 */
#include "engine/accounts/account_life_span.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/new_mail_notifier.h"
#include "engine/rules/filter_history_mails_flow.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "platform/base/time.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/offline_account.h"
#include "tests/engine/rules/rules_fixture.h"

namespace qx {
namespace {

using test::MakeRule;

class MailRulesTest : public RulesFixture {
 protected:
  // Runs the account's present rules over its stored mail and blocks until the run has ended; the
  // result is null on success. The empty list of ids stands for the whole account and not for no
  // mail.
  shared::ErrorPtr FilterStoredMails() {
    const auto done = client_->Expect<DoneCallback>();
    History()->FilterMails(account_, {}, FilterManager::GetInstance()->GetRules(account_), done);
    return std::get<0>(done.Wait());
  }
  static FilterHistoryMailsFlowScheduler* History() {
    return FlowManager::GetInstance()->Get<FilterHistoryMailsFlowScheduler>();
  }
};

TEST_F(MailRulesTest, ActOnArrivingMailHereAndOnTheServer) {
  Start("");
  SetRules({MakeRule("m", {{kRuleRead}, {kRuleStar}, {kRuleMove, "Work"}}), MakeRule("d", {{kRuleDelete}}),
            MakeRule("s", {{kRuleStar}})});
  // The client in which the rules were set goes away here, so they have to come back from storage
  // before the first mail arrives.
  Restart();
  server_.Deliver(kUser, "Work", MakeMessage("d2"));  // only the inbox is looked at
  for (const char* const subject : {"m1", "d1", "s1", "a", "m2"}) Deliver(subject);
  const auto listed = client_->Expect<ListMailCallback>();
  // Five mails have arrived, but m1, d1 and m2 must not turn up in the answer, since the rules
  // take them out of the inbox first.
  ListNewMails(cache::GetMailboxById(account_, "INBOX"), {}, kAllMails, 2, listed);
  EXPECT_EQ(Describe(std::get<1>(listed.Wait())), "a s1*");
  // d2 is missing here because Work has not been listed since it was delivered.
  EXPECT_EQ(Stored("Work"), "m1*. m2*. w.");
  Settle();
  // The first element fixes the type of the pairs, which lets the others be plain braces. d2 keeps
  // its place in Work although its subject matches the rule for d.
  for (const auto& [mailbox, mails] : {std::pair("INBOX", "a s1*"), {"Work", "d2 m1*. m2*. w."}, {"Trash", "d1"}}) {
    List(mailbox);
    EXPECT_EQ(Stored(mailbox), mails);
    EXPECT_EQ(OnServer(mailbox), mails);
  }

  // Back in the inbox m1 matches its rule again, but a mail that has been sorted once is not
  // sorted a second time.
  Change("Work", "m1", "INBOX");  // the user has the last word
  Settle();
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), "a m1*. s1*");
}

TEST_F(MailRulesTest, WhatAnotherClientPutsIntoTheInboxStaysThere) {
  Start("");
  // No SMTP server answers on this port, so the forward of f cannot leave during the test.
  SendThrough(kNobodyListens);
  // The rule for w has apply 1 and would match the mail w in Work. Arriving mail must not set off
  // a run over stored mail, so w is still there afterwards.
  SetRules({MakeRule("m", {{kRuleMove, "Work"}}), MakeRule("w", {{kRuleDelete}}, 0, 1),
            MakeRule("d", {{kRuleStar}, {kRuleDelete}}), MakeRule("f", {{kRuleForward, "carl@example.com"}})});
  Receive({"m", "d", "f"});
  Settle();
  EXPECT_EQ(Stored("INBOX") + "|" + Stored("Work") + "|" + Stored("Trash"), "f|m w.|d*");
  MoveAllOnServer("INBOX", "Trash");
  for (const char* const mailbox : {"INBOX", "Trash"}) {  // they were away for so long that their rows are gone
    // Without rows for f and d the store no longer shows that the client has had them before. m
    // and w keep their rows in Work, so both ways of coming back are tried.
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, mailbox)) {
      EXPECT_TRUE(client_->OnDb([&] { return storage::GetAccountStorage(account_)->DeleteMail(mail->LocalId); }));
    }
  }
  Restart();
  const size_t jobs = CountJobs();  // nobody works them off yet
  MoveAllOnServer("Trash", "INBOX");
  MoveAllOnServer("Work", "INBOX");
  // m2 is new and leaves the inbox, which shows that the rules are at work while d, f, m and w are
  // left alone.
  Receive({"m2"});
  EXPECT_EQ(Stored("INBOX"), "d* f m w.");
  // An equal count means that the return of f has queued no second forward.
  EXPECT_EQ(CountJobs(), jobs);
}

TEST_F(MailRulesTest, WhatTheyMoveIsAnnouncedOnceWhereTheUserWantsIt) {
  Start("");
  entity::Mailboxes mailboxes = cache::GetMailboxes(account_);
  std::ranges::find(mailboxes, "Work", &entity::Mailbox::Id)->Remind = 2;
  cache::UpdateMailboxes(account_, mailboxes);
  for (const char* const mailbox : {"INBOX", "Work", "Trash"}) SetNotifiedStamp(account_, mailbox, 1000);
  std::string announced;
  // Each call adds one bar, so "a m|" is a single announcement of both mails, where two would read
  // "a|m|". The rules throw d away and mark r as read, so neither is announced.
  NewMailNotifier::GetInstance()->SetWindows(
      {.announce = [&](int64_t, const entity::MailMetas& mails) { announced += Describe(mails) + "|"; }});
  SetRules({MakeRule("m", {{kRuleMove, "Work"}}), MakeRule("d", {{kRuleDelete}}), MakeRule("r", {{kRuleRead}})});
  Receive({"a", "d", "m", "r"});
  Settle();
  List("Work");
  EXPECT_EQ(announced, "a m|");
  // The callback writes to a string of this test, so the client has to go while that string still
  // exists.
  client_.reset();
}

// At a start the newest mails are listed while all are brought home, and rules take them away under both.
TEST_F(MailRulesTest, ABacklogIsSortedWithoutDoubles) {
  Start("");
  SetRules({MakeRule("m", {{kRuleRead}, {kRuleMove, "Work"}})});
  // Of the 130 mails 13 stay in the inbox, a0 to a120, and 117 go to Work, which has 118 together
  // with w.
  for (int i = 0; i < 130; ++i) Deliver((i % 10 == 0 ? "a" : "m") + std::to_string(i));
  client_->StartBackgroundWorks();
  const auto is_sorted = [&] {
    // Each poll lists the inbox again, so that listings keep running beside the background works.
    List("INBOX");
    return client_->ReadStoredMails(account_, "Work").size() >= 118;
  };
  EXPECT_TRUE(test::RunUntil(is_sorted, kPatience));
  Settle();
  EXPECT_EQ(server_.ReadMails(kUser, "INBOX").size(), 13u);
  EXPECT_EQ(server_.ReadMails(kUser, "Work").size(), 118u);
  // The wait above also ends with more than 118 mails, so a double in the store gets past it and
  // is caught here.
  EXPECT_EQ(Stored("Work"), OnServer("Work"));
}

TEST_F(MailRulesTest, ActOnPOP3MailHereOnly) {
  StartPOP();
  const auto created = client_->Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Bills"}, 2, created);
  // The rule names the folder by its path, "Bills", while Stored wants the id that its creation
  // returns.
  const std::string bills = std::get<0>(created.Wait()).mailbox_id;
  SetRules({MakeRule("m", {{kRuleRead}, {kRuleMove, "Bills"}}), MakeRule("d", {{kRuleStar}, {kRuleDelete}})});
  Receive({"a", "m", "d"});
  // The server still has m and d in its inbox, and they must not come in once more after the
  // restart.
  Restart();
  Receive({"m2"});
  EXPECT_EQ(Stored(inbox_) + "|" + Stored(bills) + "|" + Stored(trash_), "a|m. m2.|d*");
  EXPECT_EQ(CountQueued(), 0u);
  // POP3 cannot move mail on the server, so a, m, d and m2 all stay there and nothing is queued.
  EXPECT_EQ(server_.ReadMails(kUser, "INBOX").size(), 4u);
}

TEST_F(MailRulesTest, StoredMailIsSortedOfflineAndTheServerFollows) {
  server_.Deliver(kUser, "Sent", MakeMessage("m3"));
  server_.Deliver(kUser, "Trash", MakeMessage("m4"));
  Start("am");
  // The listings give m3 and m4 their rows; without them the run could not show that it passes
  // over sent and deleted mail.
  List("Sent");
  List("Trash");
  const entity::MailMetas before = client_->ReadStoredMails(account_, "INBOX");
  // With both mails in the cache, the run has to take m out of it as well as out of the inbox in
  // the database. Only a is left.
  cache::GetMailListCache(account_)->AddMails(before);
  server_.Kill();
  // The mails are older than this timestamp. The rule for m has apply 1 and acts on them all the
  // same; the one for a has apply 0 and leaves its mail without a star.
  const auto later = static_cast<int32_t>(platform::NowSeconds() + 100);
  SetRules({MakeRule("w", {{kRuleStar}, {kRuleForward, "carl@example.com"}}, 0, 1),
            MakeRule("m", {{kRuleMove, "Work"}}, later, 1), MakeRule("a", {{kRuleStar}}, later)});
  EXPECT_FALSE(FilterStoredMails());
  // w gets its star but is not forwarded, since a forward would show up as a job.
  EXPECT_EQ(CountJobs(), 0u);
  EXPECT_EQ(cache::GetMailListCache(account_)->GetMailsOfMailbox("INBOX").size(), 1u);
  const entity::MailMetas work = client_->ReadStoredMails(account_, "Work");
  const auto subject = &entity::MailMeta::Subject;
  // The lines below dereference what they find without a check, so the test has to stop here if m
  // is not in Work.
  ASSERT_EQ(Describe(work), "m w*.");
  EXPECT_EQ((*std::ranges::find(work, "m", subject))->LocalReceivedDate,
            (*std::ranges::find(before, "m", subject))->LocalReceivedDate);

  // The server was dead during the run, so its changes are still waiting. The client goes before
  // the server returns, and the next one has to replay them from storage.
  client_.reset();
  server_.Start();
  Restart();
  Replay();
  Settle();
  EXPECT_EQ(OnServer("INBOX") + "|" + OnServer("Work") + "|" + OnServer("Sent"), "a|m w*.|m3");
  EXPECT_EQ(OnServer("Trash"), "m4") << "thrown away";
}

TEST_F(MailRulesTest, WhatIsFiledOrThrownAwayStaysThereAndGetsItsStar) {
  server_.Deliver(kUser, "Trash", MakeMessage("s2"));
  server_.Deliver(kUser, "Trash", MakeMessage("m1"));
  server_.Deliver(kUser, "Trash", MakeMessage("i2"));
  server_.Deliver(kUser, "Work", MakeMessage("i1"));
  server_.Deliver(kUser, "Work", MakeMessage("o1"));
  Start("s");
  List("Trash");
  List("Work");
  // Rules name a folder by its display path, so the path of the inbox is looked up instead of
  // using its id.
  const std::string inbox = GetDisplayPaths(cache::GetMailboxes(account_)).at("INBOX");
  // Earlier versions have added the inbox to rules for which nobody had chosen a folder.
  SetRules({MakeRule("s", {{kRuleStar}}, 0, 1), MakeRule("m", {{kRuleStar}, {kRuleMove, "Work"}}, 0, 1),
            MakeRule("i", {{kRuleStar}, {kRuleMove, inbox}}, 0, 1), MakeRule("o", {{kRuleMove, inbox}}, 0, 1)});
  EXPECT_FALSE(FilterStoredMails());
  // o1 moves because its rule does nothing else. i1 gets its star but stays in Work, as a move to
  // the inbox beside another operation is left out. In Trash only s2 changes; m1 and i2 match
  // rules that also move, and these leave them as they were.
  EXPECT_EQ(Stored("INBOX") + "|" + Stored("Work") + "|" + Stored("Trash"), "o1 s*|i1* w.|i2 m1 s2*");
}

class OfflineRulesTest : public testing::Test {
 protected:
  // Both clients use the same profile folder, so what a test sees afterwards has been read back
  // from there.
  void Restart() {
    client_.reset();
    client_.emplace(profile_.path());
  }

  // The order of these members matters: client_ opens the folder of profile_, and account_ is
  // created through client_.
  const test::TemporaryFolder profile_;
  std::optional<test::Client> client_{profile_.path()};
  const int64_t account_ = test::AddOfflineAccount(&*client_);
};

TEST_F(OfflineRulesTest, ASavedRuleActsAloneOnStoredMailAndTakesOverFromItsLastRun) {
  std::vector<std::shared_ptr<entity::MailMeta>> mails;
  for (int i = 0; i < 250; ++i) {
    mails.push_back(test::MakeIMAPMail(account_, "old")->meta);
    mails.back()->Mailbox = "INBOX";
    mails.back()->RemoteId = "-4";
    mails.back()->Unread = true;
  }
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->InsertMailMetas(mails); }));
  auto* const history = FlowManager::GetInstance()->Get<FilterHistoryMailsFlowScheduler>();
  const auto first = client_->Expect<DoneCallback>(), second = client_->Expect<DoneCallback>(),
             chosen = client_->Expect<DoneCallback>();
  // The account runs started below do not stop this run over one chosen mail, and its star is the
  // one that is counted at the end.
  history->FilterMails(account_, {mails[7]->LocalId}, {MakeRule("old", {{kRuleStar}})}, chosen);
  FilterManager::Rules rules = {MakeRule("old", {{kRuleRead}}, 0, 1), MakeRule("old", {{kRuleStar}}, 0, 1)};
  rules[0].id = "saved";
  FilterManager::GetInstance()->set_rules(account_, rules);
  history->FilterAccount(account_, "saved", first);
  // The second run for the account replaces the first, which ends with an error, and still covers
  // all 250 mails.
  history->FilterAccount(account_, "saved", second);
  EXPECT_TRUE(std::get<0>(first.Wait()));
  EXPECT_FALSE(std::get<0>(second.Wait()) || std::get<0>(chosen.Wait()));
  const entity::MailMetas stored = client_->ReadStoredMails(account_, "INBOX");
  EXPECT_EQ(std::ranges::count(stored, false, &entity::MailMeta::Unread), 250);
  // The rule without the id "saved" would star all 250 mails if it ran too. The one star belongs
  // to mails[7].
  EXPECT_EQ(std::ranges::count(stored, true, &entity::MailMeta::Starred), 1);
}

TEST_F(OfflineRulesTest, OldRulesAreConvertedOnceAndGoWithTheirAccount) {
  const std::string old =
      shared::filter::RulesToJson({MakeRule("a", {{kRuleMove, "Gone"}}, 2), MakeRule("b", {{kRuleMove, "INBOX"}}, 1)});
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetAccountConfigProvider(account_)->Set("FilterRules", old); }));
  Restart();
  // The id INBOX becomes the display name of the inbox. The folder Gone does not exist, so its
  // rule turns to 收件箱 and is invalid. b has the timestamp 1 and comes before a, which has 2.
  const std::string converted = cache::GetMailboxById(account_, "INBOX").DisplayName + " 收件箱?";
  EXPECT_EQ(test::DescribeTargets(account_), converted);

  const auto removed = client_->Expect<std::function<void(bool)>>(),
             back = client_->Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoRemove(account_, false, removed);
  removed.Wait();
  EXPECT_EQ(test::DescribeTargets(account_), "");
  AccountLifeSpan::DoActive(account_, back);
  back.Wait();
  EXPECT_EQ(test::DescribeTargets(account_), converted);
  // With the old setting empty, the rules cannot have come back through a second conversion.
  EXPECT_EQ(cache::GetAccountConfig(account_)->FilterRules, "");
}

TEST_F(OfflineRulesTest, ARemovedFolderTakesItsRulesAndNotThoseOfItsNamesake) {
  test::SetMovingRules(account_, {"B", "A/B", "A"});
  const entity::Mailbox parent{.Id = "A", .DisplayName = "A", .Type = entity::kUserFolder};
  const entity::Mailbox child{.Id = "A.B", .Parent = "A", .DisplayName = "B", .Type = entity::kUserFolder};
  // The path of the child takes in its parent and is A/B. The rule for a top folder B has the same
  // display name and must stay.
  EXPECT_TRUE(FilterManager::GetInstance()->RemoveRulesMailbox(account_, {child}, {parent}));
  Restart();
  EXPECT_EQ(test::DescribeTargets(account_), "B A");
}

TEST_F(OfflineRulesTest, FoldersMendOnlyTheRulesThatMissOne) {
  FilterManager::Rules rules = {MakeRule("a", {{kRuleMove, "A"}}), MakeRule("b", {{kRuleDelete, "half"}})};
  // Both rules start as invalid, so one that is valid at the end was mended by the check.
  for (shared::filter::Rule& rule : rules) rule.invalid = true;
  FilterManager::GetInstance()->set_rules(account_, rules);
  const entity::Mailbox folder{.Id = "A", .DisplayName = "A", .Type = entity::kUserFolder};
  EXPECT_TRUE(FilterManager::GetInstance()->CheckRulesMailbox(account_, {folder}));
  // a finds its folder and is valid again. b does not move mail, so a folder cannot mend it.
  EXPECT_EQ(test::DescribeTargets(account_), "A half?");
}

}  // namespace
}  // namespace qx
