/*
 * Runs a SearchStorage on a database file in a temporary folder, from learning mails to finding
 * them again. Add stamps a mail with a growing time and hands it to Apply; Find and FindHits turn
 * words into a MatchExpression and ask QueryIds or QueryHits, whose results come newest first. The
 * tests share the fixture's storage, folder and clock, and some close the storage and open it
 * again on the same file. What was learned survives that only if SetComplete was called before.
 */
#include "storage/search/search_storage.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "storage/base/connection.h"
#include "storage/search/match_expression.h"
#include "storage/search/search_rank_table.h"
#include "tests/support/test_support.h"

namespace storage {
namespace {

using Ids = std::vector<int64_t>;
using Words = std::vector<std::string>;

// A text with its hits in brackets.
std::string Mark(const qx::SearchHitText& text) {
  // Goes from the last hit to the first, and sets the closing bracket before the opening one, so
  // that positions still to be used don't shift. For a hit at 0 of length 6, "]" goes in at 6 and
  // then "[" at 0. This needs hits in ascending order without overlap.
  std::string marked = text.text;
  for (auto hit = text.hits.rbegin(); hit != text.hits.rend(); ++hit) {
    marked.insert(hit->pos + hit->len, "]").insert(hit->pos, "[");
  }
  return marked;
}

class SearchStorageTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(Open()); }
  // The new storage is constructed before the assignment destroys an old one. Tests that open the
  // file again therefore reset storage_ first.
  bool Open() {
    storage_ = std::make_unique<SearchStorage>(folder_ / "search.db");
    return storage_->Initialize(&is_new_);
  }

  static std::shared_ptr<entity::Mail> MakeMail(const std::string& subject, const std::string& html = {}) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Subject = subject;
    mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>(html);
    return mail;
  }
  // Received one after the other.
  bool Add(int64_t id, const std::shared_ptr<entity::Mail>& mail) {
    // The time grows with each call, also for an id that is added again, so the order of the
    // results follows the calls and not the ids.
    mail->meta->ReceivedDate = ++time_;
    return storage_->Apply({{id, mail}});
  }
  Ids Find(const MatchExpression& expression) {
    SearchStorage::IdsAndRanks found;
    EXPECT_TRUE(storage_->QueryIds(expression, &found));
    Ids ids;
    for (const auto& [id, rank] : found) ids.push_back(id);
    return ids;
  }
  Ids Find(const Words& words, int scope = 0) { return Find(MatchInScope(scope, words)); }
  qx::SearchMailHit FindHits(const Words& words) {
    std::vector<qx::SearchMailHit> hits;
    EXPECT_TRUE(storage_->QueryHits(MatchWordPrefixes(words), 1, 0, &hits));
    // Without a hit the result is an empty SearchMailHit, whose optional fields are unset.
    return hits.empty() ? qx::SearchMailHit() : hits.front();
  }

  // Declared before storage_ and so destroyed after it: the storage is gone before its folder.
  const test::TemporaryFolder folder_;
  std::unique_ptr<SearchStorage> storage_;
  bool is_new_ = false;
  int64_t time_ = 1'700'000'000'000;
};

TEST_F(SearchStorageTest, FindsTheNewestFirst) {
  // The tag inside "review" must not cut the word in two, and the text of the style element must
  // not be found.
  auto first = MakeMail("关于明天的会议安排", "<p>Please <b>re</b>view the Reports</p><style>hidden</style>");
  first->meta->Froms = {"Mary", "mary.lily@example.com"};
  first->meta->Tos = std::vector<entity::MailAddress>{{"李伟", "li@example.com"}, {"", "bob@example.com"}};
  auto second = MakeMail("Annual report", "<p>会上的议题</p>");
  second->meta->Froms = {"Lily", "lily@example.com"};
  second->meta->Ccs = std::vector<entity::MailAddress>{{"Bob", "bob@example.com.cn"}};
  second->attachments = {entity::CreateMailAttachmentForAccountType(entity::kImap),
                         entity::CreateMailAttachmentForAccountType(entity::kImap)};
  second->attachments[0]->Name = "logo.png";
  second->attachments[1]->Name = "2024年度预算_final.xlsx";
  ASSERT_TRUE(Add(9, first) && Add(2, second));

  // Words match from their beginning, so "port" doesn't find "report". Scope 4 finds the report in
  // the subject of mail 2, 5 the one in the body of mail 9, and 6 both; the unknown scope 99 finds
  // what 0 would. A "-" holds no word and is ignored beside "report", but if nothing else is left
  // the query succeeds with no results.
  const struct {
    int scope;
    Words words;
    Ids ids;
  } kCases[] = {
      {0, {"会议"}, {9}},
      {0, {"议"}, {2, 9}},
      {0, {"REPO"}, {2, 9}},
      {0, {"review", "会议"}, {9}},
      {0, {"port"}, {}},
      {0, {"hidden"}, {}},
      {0, {"年度预算"}, {2}},
      {7, {"预算"}, {2}},
      {7, {"report"}, {}},
      {4, {"report"}, {2}},
      {5, {"report"}, {9}},
      {6, {"report"}, {2, 9}},
      {1, {"lily@exa"}, {2, 9}},
      {2, {"bob"}, {}},
      {3, {"bob"}, {2, 9}},
      {3, {"李"}, {9}},
      {0, {"report", "-"}, {2, 9}},
      {0, {"-", "*"}, {}},
      {0, {"ｆｉｎａｌ"}, {2}},
      {99, {"final"}, {2}},
  };
  for (const auto& [scope, words, ids] : kCases) EXPECT_EQ(Find(words, scope), ids) << scope << " " << words.front();

  // Whole addresses only.
  EXPECT_EQ(Find(MatchAnySender({"lily@example.com"})), Ids{2});
  EXPECT_EQ(Find(MatchAnySender({"lily@example.com", "Mary.Lily@Example.com"})), (Ids{2, 9}));
  EXPECT_EQ(Find(MatchSentToAny({"bob@example.com"}, {"lily@example.com", "mary.lily@example.com"})), Ids{9});
  EXPECT_EQ(Find(MatchCorrespondence({"lily@example.com", "li@example.com"}, {"mary.lily@example.com"})), (Ids{2, 9}));
}

TEST_F(SearchStorageTest, ChangedAndDeletedMailsAreRight) {
  ASSERT_TRUE(Add(1, MakeMail("old", "same")) && Add(2, MakeMail("other", "same")));
  // Applying a known id replaces its words and its time.
  ASSERT_TRUE(Add(1, MakeMail("new", "same")));
  EXPECT_EQ(Find({"old"}), Ids());
  EXPECT_EQ(Find({"new"}), Ids{1});
  EXPECT_EQ(Find({"same"}), (Ids{1, 2}));  // received later now
  // A null mail deletes the id. An id that was never there and an empty batch both count as
  // success.
  ASSERT_TRUE(storage_->Apply({{2, nullptr}, {77, nullptr}}) && storage_->Apply({}));
  EXPECT_EQ(Find({"same"}), Ids{1});
}

TEST_F(SearchStorageTest, ShowsWhatSurroundsAWordOfALongText) {
  // Writes the number in base 26 with the lowest digit first: 0 is "aaaaa", 3 is "daaaa" and
  // 50,000 is "czvca". Five letters allow more than 11 million words, so the 400,000 of the book
  // are all different.
  const auto make_word = [](int number) {
    std::string word = "     ";
    for (char& letter : word) letter = static_cast<char>('a' + number % 26), number /= 26;
    return word;
  };
  std::string book;  // of two megabytes
  for (int word = 0; word < 400'000; ++word) book += make_word(word) + " ";
  book += "the end";
  const auto expect_piece = [&](const std::string& word) {
    // The piece begins up to 40 bytes before the word, or at the start of the text, and has at
    // most 200 bytes. For word 399,999 at byte 2,399,994 just 53 bytes remain, and substr stops at
    // the end.
    const size_t at = book.find(word), begin = at - std::min<size_t>(at, 40);
    std::string expected = book.substr(begin, 200);
    expected.insert(at - begin + word.size(), "]").insert(at - begin, "[");
    EXPECT_EQ(Mark(FindHits({word}).Content.value_or(qx::SearchHitText())), expected);
  };
  ASSERT_TRUE(Add(3, MakeMail("long", book)));
  for (const int number : {0, 3, 50'000, 234'567, 399'999}) expect_piece(make_word(number));
  // The first "end" is not the last word of the book but the beginning of "endaa", word 2,370 at
  // byte 14,220.
  expect_piece("end");
  // expect_piece holds book by reference, so it now compares with the short text.
  book = "The end";
  ASSERT_TRUE(Add(3, MakeMail("short", book)));
  expect_piece("end");
}

TEST_F(SearchStorageTest, TellsWhatMatched) {
  std::string body;
  // These 300 characters separate the two places of 报告 in the body, more than one piece can hold.
  for (int i = 0; i < 100; ++i) body += "前文。";
  auto mail = MakeMail("Straßenfest: strasse", "<p>" + body + "季度报告 und Straßen</p><p>" + body + "报告</p>");
  mail->meta->Froms = {"Strass, Eva", "eva@strass.example.com"};
  mail->meta->Tos = std::vector<entity::MailAddress>{{"Nobody", "n@example.com"}, {"", "Strasse@example.com"}};
  mail->attachments = {entity::CreateMailAttachmentForAccountType(entity::kImap),
                       entity::CreateMailAttachmentForAccountType(entity::kImap)};
  mail->attachments[0]->Name = "a.pdf";
  mail->attachments[1]->Name = "报告\nStrass.pdf";
  ASSERT_TRUE(Add(1, mail));
  const qx::SearchMailHit hit = FindHits({"strass", "报告"});
  EXPECT_EQ(hit.mail_id, 1);
  // The rank is the time at which the mail was received.
  EXPECT_EQ(hit.rank, time_);
  // "ß" counts as "ss", so the six typed letters cover the five of "Straß".
  EXPECT_EQ(Mark(*hit.Subject), "[Straß]enfest: [strass]e");
  // Lists hold just the entries that matched: "Nobody" is missing from Tos, and fields without a
  // match are unset.
  ASSERT_TRUE(hit.Froms && hit.Froms->size() == 1 && hit.Tos && hit.Tos->size() == 1 && !hit.Ccs && !hit.Bccs);
  EXPECT_EQ(Mark(hit.Froms->front().name_hits) + Mark(hit.Froms->front().address_hits),
            "[Strass], Evaeva@[strass].example.com");
  EXPECT_EQ(hit.Tos->front().name, "");
  EXPECT_EQ(Mark(hit.Tos->front().address_hits), "[Strass]e@example.com");
  ASSERT_TRUE(hit.Attachments && hit.Attachments->size() == 1);
  // The line break in the name is shown as a space, and "a.pdf" is left out.
  EXPECT_EQ(Mark(hit.Attachments->front()), "[报告] [Strass].pdf");
  // 40 characters, the hits near the first one, 200 in all.
  ASSERT_TRUE(hit.Content);
  const std::string piece = Mark(*hit.Content);
  EXPECT_NE(piece.find("。季度[报告] und [Straß]en"), std::string::npos) << piece;
  // 40 characters of three bytes each stand before the first hit, which puts its bracket at byte
  // 120.
  EXPECT_EQ(piece.find("[报告]"), 40 * 3u);
  EXPECT_EQ(hit.Content->hits.size(), 2u);
}

TEST_F(SearchStorageTest, GivesPagesAndScopes) {
  for (int id = 1; id <= 9; ++id) ASSERT_TRUE(Add(id, MakeMail(id % 2 ? "odd number" : "even number")));
  const auto ids_of = [](const std::vector<qx::SearchMailHit>& hits) {
    Ids ids;
    for (const qx::SearchMailHit& hit : hits) ids.push_back(hit.mail_id);
    return ids;
  };
  std::vector<qx::SearchMailHit> hits;
  // The odd ids from the newest are 9, 7, 5, 3, 1; skipping one and taking two gives 7 and 5. Each
  // call replaces what hits held before.
  EXPECT_TRUE(storage_->QueryHits(MatchWordPrefixes({"odd"}), 2, 1, &hits));
  EXPECT_EQ(ids_of(hits), (Ids{7, 5}));
  // Of the ids given, 2 doesn't match and 50 doesn't exist.
  EXPECT_TRUE(storage_->QueryHits(MatchWordPrefixes({"odd"}), std::set<int64_t>{1, 2, 9, 50}, &hits));
  EXPECT_EQ(ids_of(hits), (Ids{9, 1}));
  // An empty set allows no mail at all; it doesn't mean that there is no restriction.
  EXPECT_TRUE(storage_->QueryHits(MatchWordPrefixes({"odd"}), std::set<int64_t>{}, &hits));
  EXPECT_TRUE(hits.empty());
}

TEST_F(SearchStorageTest, HostileTextsAreOnlyLookedFor) {
  // The body has a NUL, a comment that is never closed and bytes that are not UTF-8, and the mail
  // must still be learned.
  auto mail = MakeMail("x\" OR Subject:* ) NEAR( 'quoted' {Froms}", std::string("a\0b <!-- ", 9) + "\xFF\xC0");
  mail->meta->Froms = {"Eve <eve@x> \n", "<\"\n>@evil"};
  ASSERT_TRUE(Add(1, mail) && Add(2, MakeMail("innocent")));
  for (const std::string text :
       {"x\" OR Subject:*", "\"", "\"\"\"x", "x*", "'quoted'", "{Froms}", "^x", "x AND", "(x"}) {
    const Ids ids = Find({text});
    EXPECT_TRUE(ids.empty() || ids == Ids{1}) << text;
    // A lone quote holds no word, and "AND" is looked for as a word, which mail 1 doesn't have.
    // The other texts must find mail 1, and none may find mail 2.
    EXPECT_EQ(ids.empty(), text == "\"" || text == "x AND") << text;
  }
  // If the quote after the NUL ended the term, the rest would act as an operator and find the
  // "innocent" mail.
  EXPECT_EQ(Find({std::string("x\0\" OR innocent", 15)}), Ids());
  EXPECT_EQ(Find({"\xFF\xC0"}), Ids());
  EXPECT_EQ(Find({"evil"}), Ids{1});

  // As deep as 32 terms can stand; one more is too many.
  MatchExpression deep("x", true);
  // Each of the 31 rounds puts one more term in front and nests the former expression on the
  // right, which makes 32 terms.
  for (int i = 1; i < 32; ++i) {
    MatchExpression outer("x", true, {"Subject", "Froms"});
    outer.Or(deep);
    deep = outer;
  }
  EXPECT_EQ(Find(deep), Ids{1});
  EXPECT_EQ(Find(Words(32, "x")), Ids{1});
  // Too many terms give an empty result, not an error: Find also expects QueryIds to return true.
  EXPECT_EQ(Find(Words(33, "x")), Ids());
  std::string endless;
  while (endless.size() < 1 << 20) endless += "x ";
  EXPECT_EQ(Find({endless}), Ids());
}

TEST_F(SearchStorageTest, WhatIsWorthNothingIsMadeAnew) {
  EXPECT_TRUE(is_new_);
  ASSERT_TRUE(Add(1, MakeMail("kept")));
  storage_.reset();
  ASSERT_TRUE(Open());
  // SetComplete wasn't called before closing, so the file is emptied on opening and the caller
  // learns from is_new_ that all mails must be added again.
  EXPECT_TRUE(is_new_) << "nobody had queued all mails";
  EXPECT_EQ(Find({"kept"}), Ids());

  ASSERT_TRUE(storage_->SetComplete() && Add(1, MakeMail("kept")));
  storage_.reset();
  ASSERT_TRUE(Open());
  EXPECT_FALSE(is_new_);
  EXPECT_EQ(Find({"kept"}), Ids{1});

  storage_.reset();
  Connection2 other;
  // Another user version in the file is enough to have it made anew, although it was complete.
  ASSERT_TRUE(other.Open(folder_ / "search.db", Connection2::kFail) && other.SetUserVersion(1000));
  other.Close();
  ASSERT_TRUE(Open());
  EXPECT_TRUE(is_new_) << "words were cut otherwise";

  storage_.reset();
  // The file is no database any more; Initialize has to replace it and leave a storage that works,
  // as the Add below shows.
  test::WriteText(folder_ / "search.db", std::string(10'000, 'x'));
  ASSERT_TRUE(Open());
  EXPECT_TRUE(is_new_) << "damaged";
  EXPECT_TRUE(Add(1, MakeMail("kept")));

  // The folder doesn't exist, so Initialize fails, and later calls must return false too.
  SearchStorage nowhere(folder_ / "missing/search.db");
  EXPECT_FALSE(nowhere.Initialize(&is_new_));
  EXPECT_FALSE(nowhere.Apply({{1, nullptr}}));
}

TEST_F(SearchStorageTest, QuestionsAreAnsweredWhileALongTextIsLearned) {
  ASSERT_TRUE(Add(1, MakeMail("Boats")));
  std::string text;
  while (text.size() < 8'000'000) text += "words upon words of a book about boats, ";
  const auto book = MakeMail("Book", text);
  // Set by the learner when Add returns true, and read here without a lock.
  std::atomic<bool> is_learned = false;
  std::thread learner([&] { is_learned = Add(2, book); });
  int answers = 0;
  // The bound ends the loop if Add fails and the flag is never set.
  while (!is_learned && answers < 1'000'000) {
    const Ids found = Find({"boats"});
    // The flag is read again after the query, as the book may have been finished meanwhile. What
    // counts are answers given during the learning, which show mail 1 alone.
    answers += found == Ids{1} && !is_learned;
  }
  // The thread uses locals by reference and must end before they do; after it the book is surely
  // there and comes first as the newer mail.
  learner.join();
  EXPECT_GT(answers, 1);
  EXPECT_EQ(Find({"boats"}), (Ids{2, 1}));
}

TEST_F(SearchStorageTest, RanksStayAsTheyWere) {
  Connection2 connection;
  ASSERT_TRUE(connection.Open(":memory:") && RegisterRankFunction(&connection));
  SearchRankTable table(&connection);
  // Adding a rank for a known id succeeds but keeps the first value, so 100 is read below and not
  // 200.
  ASSERT_TRUE(table.CreateTable() && table.AddRank(5, 100) && table.AddRank(5, 200));
  EXPECT_TRUE(table.HasRank(5) && !table.HasRank(6));
  const StatementPtr statement =
      connection.Prepare("SELECT RecvTime,QXRank('42',1),QXRank(NULL),QXRank() IS NULL FROM SearchRank");
  // none starts at 7 so that the expected 0 must come from the query.
  int64_t time = 0, number = 0, none = 7, empty = 0;
  ASSERT_TRUE(statement && statement->Step() && ReadColumns(*statement, 0, &time, &number, &none, &empty));
  EXPECT_EQ(std::vector({time, number, none, empty}), (std::vector<int64_t>{100, 42, 0, 1}));
  EXPECT_TRUE(table.RemoveRank(5) && !table.HasRank(5));
}

}  // namespace
}  // namespace storage
