// Searching the words of a mailbox of 100,000 mails: every mail that matches, and the first page of them with what
// matched, against `notmuch search` over the same mails.
// Links: storage
#include "bench/notmuch.h"
#include "bench/support.h"
#include "platform/files/files.h"
#include "storage/search/match_expression.h"
#include "storage/search/search_storage.h"

namespace {

using bench::Expect;
using bench::RunNotmuch;

// Builds a search index of generated mails in a temporary folder, without a client or an account,
// and puts ten questions to it and to notmuch. Our side of a round has two steps, as a result list
// needs them: the ids of all matches, then the details of up to 50 of them. The sums of the
// medians make the closing ratio.
constexpr int kMails = 100'000, kPage = 50;

struct Query {
  const char* name;
  // Goes to MatchInScope and has to ask the same as the prefixes in `notmuch`: in the table below
  // 1 stands beside from or to, 2 beside from, 4 beside subject.
  int scope;
  std::vector<std::string> words;  // as a user types them
  std::string notmuch;             // the same question
};

std::vector<Query> MakeQueries() {
  using Mails = bench::StoredMails;
  const auto word = Mails::GetWord;
  const auto chinese = Mails::GetChineseWord;
  // Senders are drawn by rank, so person 3 writes about 3.6% of the mails and person 1501 about 8
  // of the 100,000.
  const entity::MailAddress person = Mails::GetPerson(3), rare_person = Mails::GetPerson(1501);
  return {{"frequent word", 0, {word(10)}, word(10)},
          {"word", 0, {word(400)}, word(400)},
          {"rare word", 0, {word(20'000)}, word(20'000)},
          {"two words", 0, {word(40), word(90)}, word(40) + " " + word(90)},
          {"two rarer words", 0, {word(300), word(700)}, word(300) + " " + word(700)},
          {"frequent Chinese word", 0, {chinese(10)}, chinese(10)},
          {"Chinese word", 0, {chinese(900)}, chinese(900)},
          {"address", 1, {person.mail}, "from:" + person.mail + " or to:" + person.mail},
          {"rare address", 2, {rare_person.mail}, "from:" + rare_person.mail},
          {"subject only", 4, {word(30)}, "subject:" + word(30)}};
}

void FillIndex(storage::SearchStorage* index) {
  bench::StoredMails maker;
  double seconds = 0;
  for (int number = 1; number <= kMails;) {
    std::vector<storage::SearchStorage::Item> items;
    for (; items.size() < 50 && number <= kMails; ++number) items.push_back({number, maker.Make(number)});
    // Only Apply is timed; making the 50 mails of a batch is not.
    seconds += bench::Measure([&] { Expect(index->Apply(items), "indexing"); });
  }
  printf("Indexed %d mails in %.1f s, %.0f MB\n", kMails, seconds, platform::GetFileInfo(index->path())->size / 1e6);
}

}  // namespace

int main() {
  const std::string folder = platform::CreateTemporaryFolder("/tmp", "bench-search-");
  storage::SearchStorage index(folder + "/search.db");
  bool is_new = false;
  Expect(index.Initialize(&is_new), "open the index");
  FillIndex(&index);
  bench::PrepareNotmuch(kMails);
  bench::Times sum;
  for (const Query& query : MakeQueries()) {
    const storage::MatchExpression expression = storage::MatchInScope(query.scope, query.words);
    storage::SearchStorage::IdsAndRanks ids;
    std::vector<qx::SearchMailHit> hits;
    const bench::Times times = bench::Compare(
        5,
        [&] {
          Expect(index.QueryIds(expression, &ids), query.name);
          // The first 50 ids in the order of QueryIds. The set sorts them by id, which does not
          // matter here, as the hits are merely counted.
          std::set<int64_t> page;
          for (const auto& [id, rank] : ids) {
            if (page.size() < kPage) page.insert(id);
          }
          Expect(index.QueryHits(expression, page, &hits) && hits.size() == page.size(), query.name);
        },
        [&] {
          RunNotmuch({"search", query.notmuch});
        });
    printf("%-22s %6zu mails  %6.1f ms  notmuch %7.1f ms\n", query.name, ids.size(), times.ours * 1e3,
           times.other * 1e3);
    // With no match at all the check of the hits passes as 0 == 0, so an empty result has to be
    // caught here.
    Expect(!ids.empty(), query.name);
    sum.ours += times.ours;
    sum.other += times.other;
  }
  platform::DeletePath(folder, true);
  bench::Report("search", 0.2, sum, 1e3, "ms");
}
