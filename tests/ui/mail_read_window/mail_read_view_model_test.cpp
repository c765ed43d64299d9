/*
 * Feeds a MailReadViewModel with lists of mails and checks what it reports to the page that shows
 * them. Request wraps a list from Make, SetData compares it with the list held before, and
 * GetNextBatchMails hands mails out from the cursor on. What SetData found is read from changes(),
 * so a test looks there before it sends the next request. Text flattens a list to ids, so one
 * comparison covers content and order.
 */
#include "ui/mail_read_window/mail_read_view_model.h"

#include <gtest/gtest.h>

#include <numeric>

#include "tests/ui/support/window_test.h"
#include "ui/mail_read_window/mail_read_view.h"

namespace ui {
namespace {

// Mails are named by their ids; a higher one is newer.
class MailReadViewModelTest : public test::WindowTest {
 protected:
  // Lists share the topic "t" unless another is given, which makes two requests two states of one
  // conversation.
  static entity::MailMetas Make(const std::vector<int64_t>& ids, const std::string& topic = "t") {
    entity::MailMetas mails;
    for (const int64_t id : ids) {
      const auto mail = std::make_shared<entity::MailMeta>();
      mail->account_id = 1;
      mail->LocalId = id;
      mail->ReceivedDate = id * 1000;
      mail->Topicid = topic;
      mails.push_back(mail);
    }
    return mails;
  }
  // A space follows the last id too: ids 3 and 2 give "3 2 ", and an empty list gives "".
  static std::string Text(const entity::MailMetas& mails) {
    std::string text;
    for (const entity::MailMetaPtr& mail : mails) text += std::to_string(mail->LocalId) + ' ';
    return text;
  }
  static std::string Text(const std::vector<entity::MailKey>& mails) {
    std::string text;
    for (const entity::MailKey& mail : mails) text += std::to_string(mail.mail_id) + ' ';
    return text;
  }
  static MailReadViewShowRequest Request(entity::MailMetas mails, int type = kConversationSession) {
    return {.account_id = 1, .mailbox_id = "INBOX", .data = {.session_type = type, .mails = std::move(mails)}};
  }

  // Each test gets a new fixture and so an empty model; only a test that loops over cases has to
  // replace it.
  MailReadViewModel model_{MailReadView::kMailPage};
};

TEST_F(MailReadViewModelTest, HandsOutBatches) {
  std::vector<int64_t> ids(45);
  std::iota(ids.begin(), ids.end(), 1);
  ASSERT_TRUE(model_.SetData(Request(Make(ids)), false));
  model_.set_batch_size(20);
  // Each call takes a batch, this one as well: 45 to 26, then 25 to 6, then the five from 5 to 1.
  // The ids went in ascending, so 45 in front shows that the model sorts by itself.
  EXPECT_EQ(model_.GetNextBatchMails().front()->LocalId, 45);
  EXPECT_EQ(model_.GetNextBatchMails().size(), 20u);
  EXPECT_EQ(model_.GetNextBatchMails().size(), 5u);
  EXPECT_TRUE(model_.GetNextBatchMails().empty());
  // An empty list is refused with false, and still the mails held before are gone.
  EXPECT_FALSE(model_.SetData(Request({}), false));
  EXPECT_TRUE(model_.empty());
}

// What a conversation becomes while it is read: the page keeps what it has been given, and nothing comes twice.
TEST_F(MailReadViewModelTest, AConversationChangesInPlace) {
  struct Case {
    std::vector<int64_t> before;
    // Serves as the batch size, so that a single call hands out exactly this many.
    int handed;
    std::vector<int64_t> after;
    bool show_all;
    const char *added, *removed;
    // Counts the mails of the new list that the page has: after an answer to 3 and 2 these are 4,
    // 3 and 2. When 4 goes out of 5 and 4, it falls from 2 to 1.
    int cursor;
    const char* rest;
  };
  const Case cases[] = {
      {{3, 2, 1}, 2, {4, 3, 2, 1}, false, "4 ", "", 3, "1 "},    // an answer comes
      {{3, 2, 1}, 3, {3, 2, 1}, false, "", "", 3, ""},           // nothing has changed
      {{5, 4, 3, 2}, 2, {5, 3, 2}, false, "", "4 ", 1, "3 2 "},  // the last that was handed goes
      {{5, 4, 3, 2}, 3, {5, 4, 3}, false, "", "", 3, ""},        // one goes that the page does not know
      {{5, 4, 3}, 3, {5, 4, 3, 1}, false, "", "", 3, "1 "},      // older mail is found
      {{1}, 1, {2, 1}, false, "2 ", "", 2, ""},                  // a single mail is answered
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(Text(Make(c.before)) + "-> " + Text(Make(c.after)));
    // Without a new model, SetData would compare with the mails and the cursor of the case before.
    model_ = MailReadViewModel(MailReadView::kMailPage);
    model_.SetData(Request(Make(c.before)), false);
    model_.set_batch_size(c.handed);
    model_.GetNextBatchMails();
    ASSERT_TRUE(model_.SetData(Request(Make(c.after)), false));
    EXPECT_EQ(model_.changes().show_all, c.show_all);
    EXPECT_EQ(Text(model_.changes().added), c.added);
    EXPECT_EQ(Text(model_.changes().removed), c.removed);
    EXPECT_EQ(model_.cursor(), c.cursor);
    // More than any case has left, so one call returns the whole rest.
    model_.set_batch_size(99);
    EXPECT_EQ(Text(model_.GetNextBatchMails()), c.rest);
  }
  // Another conversation is another set.
  ASSERT_TRUE(model_.SetData(Request(Make({9, 8}, "other")), false));
  // The model still holds 2 and 1 under topic "t"; the other topic makes this a new set instead of
  // two added mails.
  EXPECT_TRUE(model_.changes().show_all);
  EXPECT_EQ(Text(model_.mails()), "9 8 ");
}

// A list whose tab is entered again asks for what its reader is in the middle of.
TEST_F(MailReadViewModelTest, AFixedSetStaysUntilItIsAnother) {
  MailReadViewShowRequest request = Request(Make({3, 2}));
  request.fixed_set = true;
  model_.SetData(request, false);
  model_.GetNextBatchMails();
  model_.SetData(request, false);
  EXPECT_FALSE(model_.changes().show_all);
  EXPECT_EQ(model_.cursor(), 2);
  // Without fixed_set the 4 would merely be added, as in the first case of the table above. Here
  // the whole set counts as another one, and the cursor goes back to 0.
  request.data.mails = Make({4, 3, 2});
  model_.SetData(request, false);
  EXPECT_TRUE(model_.changes().show_all);
  EXPECT_EQ(model_.cursor(), 0);
}

TEST_F(MailReadViewModelTest, MailsComeAndGo) {
  model_.SetData(Request(Make({6, 5, 3, 2})), false);
  model_.set_batch_size(2);
  model_.GetNextBatchMails();
  // 5 is there already and comes in once. 7 sorts before the handed 6 and 5, so the cursor moves
  // from 2 to 3, while 4 sorts behind it and waits for its batch.
  model_.AppendMails(Make({7, 5, 4}));
  EXPECT_EQ(Text(model_.mails()), "7 6 5 4 3 2 ");
  EXPECT_EQ(model_.cursor(), 3);
  // The ids are grouped by account, so 7 of account 2 does not touch the 7 of account 1. Two
  // handed mails go and the cursor falls to 1, behind 7, so that 4 and 3 come next.
  EXPECT_EQ(Text(model_.RemoveMails({{1, {6, 5, 2}}, {2, {7}}})), "2 5 6 ");
  EXPECT_EQ(Text(model_.GetNextBatchMails()), "4 3 ");
}

TEST_F(MailReadViewModelTest, ASelectionChangesByItsDifference) {
  model_.SetData(Request(Make({1, 2}), kSelectionSession), false);
  EXPECT_TRUE(model_.changes().reload_page);
  EXPECT_EQ(Text(model_.changes().pages_to_add), "1 2 ");
  model_.SetData(Request(Make({2, 3}), kSelectionSession), false);
  EXPECT_FALSE(model_.changes().reload_page);
  // 2 is in both selections and keeps its page; only 3 comes and 1 goes.
  EXPECT_EQ(Text(model_.changes().pages_to_add), "3 ");
  EXPECT_EQ(Text(model_.changes().pages_to_remove), "1 ");
  model_.SetData(Request(Make({2, 3}), kSelectionSession), true);  // with a new page
  // A new page has nothing on it yet, so the unchanged selection is added in full.
  EXPECT_EQ(Text(model_.changes().pages_to_add), "2 3 ");
  model_.SetData(Request(Make({2})), false);
  EXPECT_TRUE(model_.changes().other_kind);
  EXPECT_EQ(model_.page_mode(), MailReadView::kMailPage);
}

}  // namespace
}  // namespace ui
