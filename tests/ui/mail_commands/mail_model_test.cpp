/*
 * Drives a ui::MailModel through adding, removing, filtering and regrouping, and compares the rows
 * it then lists. The fixture makes mails whose number is both identity and age, hands them to the
 * cache and then to the model, and turns the rows into one line such as "3/3 2". Further tests
 * cover places held for mails that are not listed yet, and time limits with a hundred thousand
 * mails. The key is set to the inbox before a test adds anything.
 */
#include "ui/mail_commands/mail_model.h"

#include "engine/rules/aggregation_rules.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "tests/ui/support/window_test.h"
#include "ui/mail_commands/mail_list_cache_util.h"

namespace {

class MailModelTest : public test::WindowTest {
 protected:
  MailModelTest() { model_.SetKey({.mailbox = inbox_}); }
  // The greater id is the newer mail, since the id is also the date. Mails sharing a topic form a
  // conversation and an empty topic stands alone. The rule test relies on odd and even ids having
  // different senders.
  std::shared_ptr<entity::MailMeta> Mail(int64_t id, const std::string& topic = "", const std::string& mailbox = "") {
    auto mail = std::make_shared<entity::MailMeta>();
    mail->LocalId = mail->ReceivedDate = id;
    mail->account_id = account_;
    mail->Mailbox = mailbox.empty() ? inbox_.Id : mailbox;
    mail->Topicid = topic;
    mail->Froms = {"", id % 2 ? "odd@b.example" : "even@b.example"};
    return mail;
  }
  // Returns the model's answer: false when it has all these mails already.
  bool Add(const entity::MailMetas& mails) {
    ui::MailListCacheUtil::AddMails(mails);
    return model_.AddMails(mails);
  }
  // A row reads as its mail id, then "/" and the number of children if it is a collection, with
  // "rule" in front if a rule gathered it. Each row's last mail must also lead back to that row,
  // which tests the index along the way.
  std::string Rows() const {
    std::string text;
    for (const ui::MailInfoPtr& row : model_.GetRows()) {
      text += text.empty() ? "" : " ";
      text += row->type == ui::kRuleCollection ? "rule" : "";
      text += std::to_string(row->id.mail_id);
      if (row->IsCollection()) text += "/" + std::to_string(row->children->size());
      EXPECT_EQ(model_.GetRow(model_.IndexOf(row->GetMailIds().back())), row);
    }
    return text;
  }

  const int64_t account_ = AddAccount("lin@a.example");
  const entity::Mailbox inbox_ = cache::GetMailboxByType(account_, entity::kInbox);
  ui::MailModel model_;
};

TEST_F(MailModelTest, ConversationsAreRowsOfTheirNewestMailHere) {
  // The row is named 3 after the newest mail in the inbox but counts 1, 3 and 9, because the one
  // in Sent belongs to the conversation too.
  EXPECT_TRUE(Add({Mail(1, "a"), Mail(2), Mail(3, "a"), Mail(9, "a", "Sent"), Mail(8, "b", "Sent")}));
  EXPECT_EQ(Rows(), "3/3 2") << "a conversation in other folders alone is none of this one's";
  EXPECT_TRUE(Add({Mail(4, "a")}));
  EXPECT_FALSE(Add({Mail(4, "a"), Mail(2)}));
  EXPECT_EQ(Rows(), "4/4 2");
  EXPECT_TRUE(model_.RemoveMails({{account_, 4}, {account_, 2}}));
  EXPECT_EQ(Rows(), "3/3");
  // This leaves only 9, which is in Sent, so the row goes.
  EXPECT_TRUE(model_.RemoveMails({{account_, 1}, {account_, 3}}));
  EXPECT_EQ(Rows(), "");
  EXPECT_TRUE(model_.AddMails({Mail(1, "a"), Mail(3, "a"), Mail(9, "a", "Sent")}));  // taken back
  EXPECT_EQ(Rows(), "3/3");
}

TEST_F(MailModelTest, WhenMostGoTheRestStays) {
  Add({Mail(1, "a"), Mail(2), Mail(3, "b"), Mail(4, "b"), Mail(5), Mail(6), Mail(7, "c")});
  // Four of seven mails go. The repeated 6 does no harm, and {2, 1} leaves mail 1 alone because
  // the account differs. Without 4, mail 3 is a plain row again.
  EXPECT_TRUE(model_.RemoveMails({{account_, 7}, {account_, 6}, {account_, 6}, {account_, 5}, {account_, 4}, {2, 1}}));
  EXPECT_EQ(Rows(), "3 2 1");
  EXPECT_TRUE(Add({Mail(8, "b"), Mail(9, "a")}));
  EXPECT_EQ(Rows(), "9/2 8/2 2");
}

TEST_F(MailModelTest, RulesGatherAndLetGo) {
  Add({Mail(1), Mail(2), Mail(3), Mail(5)});
  qx::AddSenderAggregationRule(account_, "odd@b.example");
  model_.RegroupByRules();
  EXPECT_EQ(Rows(), "rule5/3 2");
  // Removing the rule takes this key, copied here because the row itself is gone after regrouping.
  const std::string key = model_.GetRow(0)->key;
  qx::RemoveAggregationRule(account_, key);
  model_.RegroupByRules();
  EXPECT_EQ(Rows(), "5 3 2 1");
}

TEST_F(MailModelTest, AFilterAdmitsAndLetsStay) {
  model_.SetKey({.filter = ui::MailListKey::kUnread, .mailbox = inbox_});
  const auto unread = Mail(1), read = Mail(2);
  unread->Unread = true;
  Add({unread, read});
  EXPECT_EQ(Rows(), "1");
  model_.SetKey({.filter = ui::MailListKey::kAtMe, .mailbox = inbox_});
  model_.ApplyFilterToAll();
  EXPECT_EQ(Rows(), "");
}

TEST_F(MailModelTest, WhatIsNotListedYetHasItsPlace) {
  Add({Mail(9), Mail(5, "talk")});
  model_.SetUnlisted(ui::UnlistedRows({{8, 8}, {7, 7}, {4, 4}, {3, 3}, {2, 2}, {1, 1}}));
  // "?" marks a place without a row. An index counts listed rows only, a place counts both kinds:
  // at first mail 5 has index 1 and place 3.
  const auto places = [this] {
    std::string text;
    for (int place = 0; place < model_.GetPlaceCount(); ++place) {
      const ui::MailInfoPtr row = model_.GetRowAt(place);
      text += std::to_string(model_.GetTimeAt(place)) + (row ? " " : "? ");
      EXPECT_TRUE(!row || model_.GetPlaceOf(model_.IndexOf(row->id)) == place);
    }
    return text;
  };
  EXPECT_EQ(places(), "9 8? 7? 5 4? 3? 2? 1? ");
  Add({Mail(3), Mail(4, "talk")});  // the second belongs to a row that is listed
  EXPECT_EQ(places(), "9 8? 7? 5 3 2? 1? ");
  // 7 and 2 go while 8 and 1 stay; the listed 5 and 3 are not touched.
  EXPECT_TRUE(model_.DropUnlisted({8, 2}));  // a page without them: they have gone
  EXPECT_EQ(places(), "9 8? 5 3 1? ");
  EXPECT_TRUE(model_.RemoveMails({{account_, 8}, {account_, 9}}));
  EXPECT_EQ(places(), "5 3 1? ");
  EXPECT_EQ(model_.GetRowAt(-1), nullptr);
  EXPECT_EQ(model_.GetTimeAt(3), 0);
}

// Far above what they take, and far below what anything quadratic would.
TEST_F(MailModelTest, AHundredThousandMailsAreNoBurden) {
  constexpr int kMails = 100'000, kPage = 50;
  entity::MailMetas mails;
  for (int i = 1; i <= kMails; ++i) mails.push_back(Mail(i * 10, i % 5 ? "t" + std::to_string(i / 2) : ""));
  Add(mails);
  const auto measure = [](const char* what, const auto& work) {
    const int64_t start = platform::NowMs();
    work();
    const int64_t ms = platform::NowMs() - start;
    RecordProperty(what, static_cast<int>(ms));
    return ms;
  };
  entity::MailMetas page;
  // These ids end in 3 and the others in 0, so the page lands between existing rows, not at an
  // end.
  for (int i = 0; i < kPage; ++i) page.push_back(Mail(500'003 + i * 10));
  EXPECT_LT(measure("page", [&] { Add(page); }), 1000);
  std::vector<cache::MailId> half;
  for (const ui::MailInfoPtr& row : model_.GetRows()) {
    // Whole rows are taken, so the last one may exceed the half by a mail.
    if (half.size() < kMails / 2)
      for (const cache::MailId& mail : row->GetMailIds()) half.push_back(mail);
  }
  EXPECT_LT(measure("delete", [&] { model_.RemoveMails(half); }), 5000);
  EXPECT_LT(measure("index",
                    [&] {
                      // Some 50,000 mails remain, at most two to a row, so 10,000 rows are there
                      // to ask for.
                      for (int i = 0; i < 10'000; ++i) model_.IndexOf(model_.GetKey(i));
                    }),
            100);
}

}  // namespace
