/*
 * Checks how mail rules are judged and what they cause. MatchConditions decides whether one rule
 * fits a mail; CollectOperations joins the operations of the rules for a mail, and FilterExecute
 * turns them into sync changes and forward jobs for one account. Both tests run a table of cases
 * on the mail from MakeMail. The second writes changes and jobs as one short text to compare, then
 * repeats some rules for other account types, other folders and a mail that is not new.
 */
#include "engine/rules/mail_filter.h"

#include <gtest/gtest.h>

#include "engine/rules/automator_job.h"
#include "engine/rules/filter_execute.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine/rules/rules_test_support.h"

namespace qx {
namespace {

using shared::filter::Condition;
using shared::filter::Operation;
using shared::filter::Rule;
using test::MakeRule;

entity::MailMeta MakeMail() {
  entity::MailMeta mail;
  mail.Mailbox = "INBOX";
  mail.Unread = true;
  // In milliseconds, while rules carry seconds: this is the last millisecond of second 100, so a
  // rule made at 100 still applies and one made at 101 does not.
  mail.ReceivedDate = 100'999;
  mail.Subject = "Your Invoice";
  mail.Froms = {"Bert Baker", "bert@shop.example"};
  mail.Sender = {"Mailer", "list@relay.example"};
  mail.Tos = std::vector<entity::MailAddress>{{"Anna", "anna@example.org"}};
  // Its name is not ASCII, so the receiver case with "伟" shows that names are searched as well as
  // addresses.
  mail.Ccs = std::vector<entity::MailAddress>{{"李伟", "li@example.org"}};
  mail.Bccs = std::vector<entity::MailAddress>{{"", "hidden@example.org"}};
  return mail;
}

// Wanted senders are alternatives: "carl@" or "bert@" is enough. Once an unwanted sender is among
// them, every condition must hold, as it must for subjects and receivers. A sender condition looks
// at name and address of both From and Sender, so "lacks Mailer" fails through Sender alone.
// Letter case counts. An empty text, an unknown kind or no condition at all makes the rule fit
// nothing, even when negated, so a damaged rule cannot catch every mail.
TEST(MailFilterTest, Conditions) {
  enum { kSender = 1, kReceiver, kSubject, kHas = 0, kLacks };
  const struct {
    const char* name;
    std::vector<Condition> conditions;
    bool matches;
  } kCases[] = {
      {"none", {}, false},
      {"none that is understood", {{9, kHas, "Invoice"}}, false},
      {"an unknown one beside", {{9, kHas, "x"}, {kSubject, kHas, "Invoice"}}, false},
      {"letter case", {{kSubject, kHas, "invoice"}}, false},
      {"empty", {{kSubject, kHas, ""}}, false},
      {"empty, negated", {{kSubject, kLacks, ""}}, false},
      {"all subjects", {{kSubject, kHas, "Invoice"}, {kSubject, kHas, "Offer"}}, false},
      {"subject lacks", {{kSubject, kLacks, "Offer"}}, true},
      {"name of From", {{kSender, kHas, "Baker"}}, true},
      {"address of Sender", {{kSender, kHas, "@relay"}}, true},
      {"Sender has what must lack", {{kSender, kLacks, "Mailer"}}, false},
      {"one wanted sender is enough", {{kSender, kHas, "carl@"}, {kSender, kHas, "bert@"}}, true},
      {"no wanted sender", {{kSender, kHas, "carl@"}, {kSender, kHas, "dora@"}}, false},
      {"an unwanted one needs all", {{kSender, kHas, "carl@"}, {kSender, kLacks, "dora@"}}, false},
      {"and all hold", {{kSender, kHas, "bert@"}, {kSender, kLacks, "dora@"}}, true},
      {"sender and subject", {{kSender, kHas, "bert@"}, {kSubject, kHas, "Offer"}}, false},
      {"To, Cc by name, Bcc", {{kReceiver, kHas, "anna@"}, {kReceiver, kHas, "伟"}, {kReceiver, kHas, "hidden"}}, true},
      {"all receivers", {{kReceiver, kHas, "anna@"}, {kReceiver, kHas, "bert@"}}, false},
      {"receiver lacks", {{kReceiver, kLacks, "li@"}}, false},
  };
  for (const auto& each : kCases) {
    Rule rule;
    rule.conditions = each.conditions;
    EXPECT_EQ(MatchConditions(MakeMail(), rule), each.matches) << each.name;
  }
}

// "read >Work forward:carl"
std::string Execute(const FilterExecute& executor, const entity::MailMeta& mail, const std::vector<Rule>& rules,
                    bool is_new = true) {
  std::vector<entity::SyncInfo> changes;
  std::vector<entity::Automator> jobs;
  // Operations are joined over all rules first; the executor then splits them, with moves and
  // flags going to changes and forwards to jobs.
  executor.Execute(mail, is_new, CollectOperations(mail, rules), &changes, &jobs);
  std::string text;
  for (const entity::SyncInfo& change : changes) {
    text += change.Type == entity::kMoveMail ? " >" + change.MailboxDest
                                             : (change.Type == entity::kReadMail ? " read" : " star");
  }
  for (const entity::Automator& job : jobs) {
    // A job whose parameters cannot be parsed makes value() throw, which fails the test.
    const ForwardParameters parameters = ForwardParameters::Parse(job.Param).value();
    text += (parameters.deleted ? " forward and delete:" : " forward:") + parameters.receiver;
  }
  // Each piece starts with a blank, and this drops the first one. An empty text is cut at 0 and
  // stays "", where cutting at 1 would throw.
  return text.substr(!text.empty());
}

// Rules name a folder by the path of its display names, not by its id: "A/B" leads to the id
// "A.B". Sent, Local and Node are there to be refused as targets: a folder with a role of its own,
// one not yet on the server, and one that holds no mail.
entity::Mailboxes MakeFolders() {
  return {{.Id = "INBOX", .DisplayName = "收件箱", .Type = entity::kInbox, .SyncState = entity::kOnServer},
          {.Id = "Sent", .DisplayName = "Sent", .Type = entity::kSent, .SyncState = entity::kOnServer},
          {.Id = "Trash", .DisplayName = "Trash", .Type = entity::kDeletedItems, .SyncState = entity::kOnServer},
          {.Id = "A", .DisplayName = "A", .Type = entity::kUserFolder, .SyncState = entity::kOnServer},
          {.Id = "A.B", .Parent = "A", .DisplayName = "B", .Type = entity::kUserFolder, .SyncState = entity::kOnServer},
          {.Id = "Local", .DisplayName = "Local", .Type = entity::kUserFolder, .SyncState = entity::kNotOnServer},
          {.Id = "Node",
           .DisplayName = "Node",
           .Type = entity::kUserFolder,
           .SyncState = entity::kOnServer,
           .Selectable = false},
          {.Id = "[Gmail]/All", .DisplayName = "All", .Type = entity::kUserFolder, .SyncState = entity::kOnServer}};
}

TEST(MailFilterTest, WhatRulesDoTogether) {
  const auto rule = [](std::vector<Operation> operations, int32_t time = 0, int apply = 0) {
    return MakeRule("Invoice", std::move(operations), time, apply);
  };
  // Works on its own copy of the rule; the member pointer picks which flag is set.
  const auto off = [](Rule rule, bool Rule::*flag) { return rule.*flag = true, rule; };
  const Operation read{kRuleRead}, star{kRuleStar}, remove{kRuleDelete}, to_a{kRuleMove, "A"}, to_b{kRuleMove, "A/B"},
      forward{kRuleForward, "carl"}, forward_away{kRuleForwardAndDelete, "dora"};
  // The newest fitting rule decides on moving and deleting, while flags add up: an older move to A
  // with read and a newer one to A/B with star give "read star >A.B". A newer deletion also drops
  // an older forward. An older deletion gives way to a newer rule that fits, even if that one only
  // stars, so "forward and delete" becomes a plain forward. Over IMAP a real move displaces the
  // forward; a move to the folder the mail is already in does not.
  const struct {
    const char* name;
    std::vector<Rule> rules;  // the oldest first
    const char* outcome;
  } kCases[] = {
      {"the newer move", {rule({to_a, read}), rule({to_b, star})}, "read star >A.B"},
      {"the newer deletes", {rule({to_a, forward}), rule({remove})}, ">Trash"},
      {"the older does not", {rule({remove}), rule({to_a})}, ">A"},
      {"unless the newer does not fit", {rule({remove}), MakeRule("Offer", {to_a})}, ">Trash"},
      {"nor after forwarding", {rule({forward_away}), rule({star})}, "star forward:dora"},
      {"the newer forward", {rule({forward}), rule({forward_away})}, "forward and delete:dora"},
      {"switched off", {off(rule({star}), &Rule::disable), off(rule({read}), &Rule::invalid)}, ""},
      {"made in the same second", {rule({star}, 100)}, "star"},
      {"made later", {rule({star}, 101)}, ""},
      {"made later, for old mail too", {rule({star, forward}, 101, 1)}, "star"},
      {"IMAP moves or forwards", {rule({to_a, forward})}, ">A"},
      {"there already", {rule({{kRuleMove, "收件箱"}, forward})}, "forward:carl"},
      {"an id is no path", {rule({read, {kRuleMove, "A.B"}})}, "read"},
      {"no folder to sort into", {rule({{kRuleMove, "Sent"}})}, ""},
      {"not on the server yet", {rule({{kRuleMove, "Local"}})}, ""},
      {"holds no mail", {rule({{kRuleMove, "Node"}})}, ""},
  };
  const FilterExecute imap({1, entity::kImap}, MakeFolders(), false, false);
  for (const auto& each : kCases) EXPECT_EQ(Execute(imap, MakeMail(), each.rules), each.outcome) << each.name;

  const std::vector all{rule({read, to_a, forward})}, to_view{rule({{kRuleMove, "All"}})};
  const FilterExecute pop({1, entity::kPop}, MakeFolders(), false, false),
      gmail({1, entity::kImap}, MakeFolders(), true, true);
  EXPECT_EQ(Execute(pop, MakeMail(), all), "read >A forward:carl");
  // A mail that is not new is still marked and moved, but no longer forwarded.
  EXPECT_EQ(Execute(pop, MakeMail(), all, false), "read >A");
  // For this account type the same rules cause nothing at all.
  EXPECT_EQ(Execute(FilterExecute({1, entity::kActiveSync}, MakeFolders(), false, false), MakeMail(), all), "");
  EXPECT_EQ(Execute(imap, MakeMail(), to_view), ">[Gmail]/All");
  // With both flags set, the "All" folder is no target for a move, whereas the plain IMAP account
  // above moves the mail there.
  EXPECT_EQ(Execute(gmail, MakeMail(), to_view), "");
  entity::MailMeta elsewhere = MakeMail();
  elsewhere.Mailbox = "[Gmail]/All";
  EXPECT_EQ(Execute(imap, elsewhere, all), "");
  // With the flags set, a mail lying in "All" is marked as read but neither moved nor forwarded;
  // the plain account leaves it alone. In Sent, even the marking is left out.
  EXPECT_EQ(Execute(gmail, elsewhere, all), "read");
  elsewhere.Mailbox = "Sent";
  EXPECT_EQ(Execute(gmail, elsewhere, all), "");
}

}  // namespace
}  // namespace qx
