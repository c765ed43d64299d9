/*
 * Tests the search from the stored mail to the highlighted text. Store saves a mail and hands it
 * to the index, which catches up later, so WaitForIndex has to come before the first check. A
 * search then takes two steps: Search gets the ids that match a condition, and Load turns such a
 * page of ids into results with their pieces of text. Searches answer through callbacks, and a
 * newer search or a cancel silences the one before.
 */
#include "engine/search/search_manager.h"

#include "model/lookup/search_index_util.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "storage/search/match_expression.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// The word goes in twice, as typed and as an expression for words that begin with it, so "brown"
// also finds Browning.
cache::SearchMailCondition MakeCondition(const std::string& word, int purpose = 0) {
  cache::SearchMailCondition condition;
  condition.purpose = purpose;
  condition.keyword = word;
  condition.expression = std::make_shared<storage::MatchExpression>(storage::MatchWordPrefixes({word}));
  return condition;
}

// The text with what is highlighted in brackets.
std::string ToText(const std::vector<cache::SearchTextPiece>& pieces) {
  std::string text;
  for (const auto& piece : pieces) text += piece.highlighted ? "[" + piece.text + "]" : piece.text;
  return text;
}

class SearchManagerTest : public testing::Test {
 protected:
  SearchManagerTest() {
    // The distance from the start of the array is the index, which gives the users anna0 and
    // anna1.
    for (int64_t& account : accounts_) {
      account =
          client_.AddPOPAccount(server_, "anna" + std::to_string(&account - accounts_) + "@example.org", "secret");
    }
  }
  // Sender and recipient are the same in each mail. "brown" matches Brown and Browning alike, so a
  // test can see which of the two is shown.
  void Store(int64_t account, const std::string& mailbox, int64_t received, const std::string& subject) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = mailbox;
    mail->meta->Subject = subject;
    mail->meta->ReceivedDate = received;
    mail->meta->Froms = entity::MailAddress("Bert Brown", "bert@example.org");
    mail->meta->Tos = std::vector<entity::MailAddress>{{"Browning", "carl@example.org"}};
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account), mail); }));
    search::SearchIndexUtil::AddIndex(account, {mail->meta});
  }
  std::vector<SearchMailId> Search(const cache::SearchMailCondition& condition) {
    const auto searched = client_.Expect<SearchMailIdsClosure::Callback>();
    SearchManager::GetInstance()->SearchMailIds(condition, searched);
    // The answer must not come from within SearchMailIds, hence this check before the wait.
    EXPECT_FALSE(searched.came());
    return std::get<0>(searched.Wait());
  }
  // Repeats a search for "plan" until it finds count mails. Mails that a search does not show must
  // not be counted: the first test stores six and waits for 4.
  void WaitForIndex(size_t count) {
    EXPECT_TRUE(test::Becomes([&] { return Search(MakeCondition("plan", 0)).size(); }, count));
  }
  std::string Load(const cache::SearchMailCondition& condition, const std::vector<SearchMailId>& page) {
    const auto loaded = client_.Expect<SearchMailsClosure::Callback>();
    SearchManager::GetInstance()->SearchMails(condition, page, loaded);
    std::string text;
    for (const cache::SearchResultPtr& result : std::get<0>(loaded.Wait())) {
      text += result->meta->Subject + ": " + ToText(result->subject) + ", " + ToText(result->person) + "\n";
    }
    return text;
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  test::Client client_{profile_.path()};
  int64_t accounts_[2];
};

TEST_F(SearchManagerTest, FindsWhatTheUserMaySee) {
  const auto [first, second] = accounts_;
  Store(first, "1", 10, "plan one");
  Store(first, "1", 30, "plan three");
  Store(first, "2", 20, "plan draft");
  Store(first, "4", 40, "plan deleted");
  Store(second, "1", 50, "plan of the second");
  Store(second, "1", 60, "nothing");
  WaitForIndex(4);

  const auto find = [&](cache::SearchMailCondition condition) {
    std::vector<SearchMailId> ids = Search(condition);
    // Groups the ids by account. The sort is stable and so keeps the order of the search within an
    // account, which is newest first: 30 20 10, then 50 for the second.
    std::ranges::stable_sort(ids, {}, &SearchMailId::account_id);
    std::string text;
    for (const SearchMailId& id : ids) text += std::to_string(id.rank) + " ";
    return text;
  };
  cache::SearchMailCondition condition = MakeCondition("plan");
  EXPECT_EQ(find(condition), "30 20 10 50 ");
  // With purpose 1 the draft, which has the rank 20, is left out.
  EXPECT_EQ(find(MakeCondition("plan", 1)), "30 10 50 ");
  condition.range = 1;
  condition.account_id = second;
  EXPECT_EQ(find(condition), "50 ");
  // The range still asks for a single account, and one that does not exist gives no mails instead
  // of those of all accounts.
  condition.account_id = 99;
  EXPECT_EQ(find(condition), "");
  condition.range = 2;
  condition.account_id = first;
  condition.mailbox_id = "2";
  EXPECT_EQ(find(condition), "20 ");
  // A condition without a word and an expression finds nothing, rather than everything.
  EXPECT_EQ(find({}), "");
}

TEST_F(SearchManagerTest, ShowsWhatMatched) {
  const int64_t account = accounts_[0];
  Store(account, "1", 10, "the long way to the plan B");
  Store(account, "3", 20, "plan");
  WaitForIndex(2);
  // The hit in the long subject begins at position 20. The text shown starts eight characters
  // before it, at the space after "way", behind three dots. No person is shown, since "plan"
  // matches none.
  EXPECT_EQ(Load(MakeCondition("plan"), Search(MakeCondition("plan"))),
            "the long way to the plan B: ... to the [plan] B, \nplan: [plan], \n");
  // Of a mail that the user sent the recipient is shown.
  EXPECT_EQ(Load(MakeCondition("brown"), Search(MakeCondition("brown"))),
            "the long way to the plan B: , Bert [Brown]\nplan: , [Brown]ing\n");
  std::vector<SearchMailId> page = Search(MakeCondition("plan"));
  // Results for ids that are marked as coming from the server have no pieces, although the word is
  // in both subjects.
  for (SearchMailId& id : page) id.from_server = true;
  EXPECT_EQ(Load(MakeCondition("plan"), page), "the long way to the plan B: , \nplan: , \n");

  const auto people = client_.Expect<SearchMultipleFieldClosure::Callback>();
  SearchManager::GetInstance()->SearchMultipleField(MakeCondition("bert"), people);
  // Element 1 of the answer holds the mails. "bert" is in the name and in the address of the
  // sender, so both are shown and marked.
  const cache::SearchResults& mails = std::get<0>(people.Wait())[1];
  ASSERT_EQ(mails.size(), 2u);
  EXPECT_EQ(ToText(mails[0]->person), "[Bert] Brown <[bert]@example.org>");
}

TEST_F(SearchManagerTest, ANewSearchReplacesTheOneBefore) {
  int answers = 0;
  const auto count = [&](const std::vector<SearchMailId>&) { ++answers; };
  SearchManager* const manager = SearchManager::GetInstance();
  manager->SearchMailIds(MakeCondition("plan"), count);
  // Waits for its own answer, and the search started before it must not give one.
  Search(MakeCondition("plan"));
  manager->SearchMailIds(MakeCondition("plan"), count);
  manager->CancelSearch();
  const auto people = client_.Expect<SearchMultipleFieldClosure::Callback>();
  manager->SearchMultipleField(MakeCondition("bert"), people);
  // CancelSearch does not stop a search over several fields. Waiting for its answer also gives a
  // stray one from the cancelled search time to arrive before the check.
  manager->CancelSearch();
  people.Wait();
  EXPECT_EQ(answers, 0);
}

}  // namespace
}  // namespace qx
