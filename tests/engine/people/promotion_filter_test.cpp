/*
 * Checks how the filter tells advertising from other mail by an XML rule, the lists of the service
 * and those of the user. Rule and lists are set under sync keys, stored in the profile, and then
 * applied to made-up mails through CheckMail, CheckMails or MakeCheck. Where neither a rule nor a
 * list has anything to say, the flag that the mail already carries has to stay.
 */
#include "engine/people/promotion_filter.h"

#include <gtest/gtest.h>

#include "tests/engine/offline_account.h"

namespace qx {
namespace {

// The conditions are tried from the top and the first that holds decides: empty means no
// advertising, agg means advertising. "in" looks for an entry within the field, so "invoice" is
// found in "Your INVOICE" when case is ignored. The odd capitals in IF and TRUE must make no
// difference.
constexpr const char* kRule = R"(<rules>
  <if><conds><from match="in">${USER_FROM_WHITE_LIST}</from></conds><then><empty/></then></if>
  <IF><conds><or><from match="in">${USER_FROM_BLACK_LIST}</from>
                 <from match="in" ignore-case="TRUE">${SYS_FROM_ADDRESS_BLACK_LIST}</from>
                 <from match="contains">${SYS_DOMAINS_WHITE_LIST}</from></or></conds><then><agg/></then></IF>
  <if><conds><and><from match="in">${SYS_DOMAINS_WHITE_LIST}</from>
                  <subject match="in" ignore-case="true">${SYS_SUBJECT_WHITE_LIST}</subject></and></conds>
      <then><empty/></then></if>
  <if><conds><not><from match="in">${SYS_FROM_DOMAINS_BLACK_LIST}</from></not></conds><then><empty/></then></if>
  <if><conds><from match="in">${SYS_FROM_DOMAINS_BLACK_LIST}</from></conds><then><agg/></then></if>
</rules>)";

entity::MailMetaPtr MakeMail(int64_t account, const char* sender, const char* subject, bool promotion) {
  auto mail = test::MakeIMAPMail(account, subject)->meta;
  mail->Froms.mail = sender;
  mail->IsPromotion = promotion;
  return mail;
}

TEST(PromotionFilterTest, TheFirstConditionDecidesAlsoAfterARestart) {
  const test::TemporaryFolder profile;
  int64_t account = 0;
  {
    test::Client client(profile.path());
    account = test::AddOfflineAccount(&client);
    PromotionFilter* filter = PromotionFilter::GetInstance();
    filter->SetRule("7", kRule);
    filter->SetSysLists("8", {{{"shop.example", "good.example"}, {"invoice", ""}, {"shop.example"}, {"Ad@x.example"}}});
    filter->SetUserLists(account, "9", {"ad@y.example"}, {"friend@shop.example"});
    filter->AddToWhiteList(account, {"friend@shop.example"});
    filter->AddToBlackList(account, {"ad@y.example"});
  }
  const test::Client client(profile.path());
  const PromotionFilter* filter = PromotionFilter::GetInstance();
  // The three keys 7, 8 and 9 in a row, read by a new client from the same profile.
  EXPECT_EQ(filter->GetRuleSyncKey() + filter->GetSysListSyncKey() + filter->GetUserDownSyncKey(account), "789");
  // The user's own additions were not sent, and that must be remembered over the restart.
  EXPECT_NE(filter->GetUserUpSyncFlag(account), "");
  const struct {
    const char *sender, *subject;
    bool promotion;
  } cases[] = {
      {"friend@shop.example", "Sale", false},
      {"ad@y.example", "", true},
      {"AD@y.example", "", false},
      {"aD@x.example", "", true},
      {"sale@shop.example", "Sale", true},
      {"a@good.example", "", false},
      {"sale@shop.example", "Your INVOICE", false},
      {"", "", false},
  };
  for (const auto& [sender, subject, promotion] : cases) {
    // Each mail starts with the opposite of the expected flag, so a filter that writes nothing
    // fails.
    entity::MailMetas mails = {MakeMail(account, sender, subject, !promotion)};
    filter->CheckMails(&mails);
    EXPECT_EQ(mails[0]->IsPromotion, promotion) << sender << " " << subject;
  }
}

TEST(PromotionFilterTest, WhatTheUserSaysOfASenderHoldsWithoutARule) {
  const test::TemporaryFolder profile;
  test::Client client(profile.path());
  const int64_t account = test::AddOfflineAccount(&client);
  PromotionFilter* const filter = PromotionFilter::GetInstance();
  filter->AddToBlackList(account, {"sale@shop.example"});
  filter->AddToWhiteList(account, {"friend@shop.example"});
  // Without a rule, letter case does not matter to the user's list: Sale@ meets the entry sale@. A
  // sender on neither list keeps the stored flag, as the last two cases show with both values.
  const struct {
    const char* sender;
    bool stored, expected;
  } cases[] = {{"Sale@shop.example", false, true},
               {"friend@shop.example", true, false},
               {"other@shop.example", false, false},
               {"other@shop.example", true, true}};
  for (const auto& [sender, stored, expected] : cases) {
    const entity::MailMetaPtr mail = MakeMail(account, sender, "", stored);
    EXPECT_EQ(filter->CheckMail(mail), expected) << sender;
    // The prepared check has to agree with CheckMail.
    EXPECT_EQ(filter->MakeCheck(account)(*mail), expected) << sender;
  }
}

TEST(PromotionFilterTest, ARuleThatIsNotUnderstoodWholeChangesNoMail) {
  const test::TemporaryFolder profile;
  const test::Client client(profile.path());
  PromotionFilter* filter = PromotionFilter::GetInstance();
  // One fault each: a missing end tag, an unknown action, an unknown kind of match, an unknown
  // list and an unknown element.
  const std::pair<std::string, std::string> faults[] = {
      {"</rules>", ""}, {"<agg/>", "<drop/>"}, {"contains", "like"}, {"USER_FROM_BLACK", "X"}, {"<IF>", "<else/><IF>"}};
  for (const auto& [right, wrong] : faults) {
    std::string rule = kRule;
    // Each round begins with the good rule, under which the flag goes from true to false. With the
    // faulty one it must stay true, so no part of the old or the new rule may still be at work.
    filter->SetRule("1", rule);
    EXPECT_FALSE(filter->CheckMail(MakeMail(1, "a@example.org", "", true)));
    filter->SetRule("2", rule.replace(rule.find(right), right.size(), wrong));
    EXPECT_TRUE(filter->CheckMail(MakeMail(1, "a@example.org", "", true))) << wrong;
    // Neither "1" nor "2": the key falls back to "0" together with the rule.
    EXPECT_EQ(filter->GetRuleSyncKey(), "0");
  }
}

}  // namespace
}  // namespace qx
