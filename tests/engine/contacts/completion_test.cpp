/*
 * Checks what is proposed while somebody types an address, and the searches for contacts, groups
 * and mail groups around it. Tests fill the sources separately: Collect writes collected rows
 * straight to their tables and SaveContact writes the address book. They then compare the answer
 * as text, with recent matches before the bar and the others after it. Sorting and the removal of
 * duplicates are also tested alone, on lists in memory. Mail groups additionally depend on the
 * binding in the app cloud cache.
 */
#include "engine/contacts/contact_merger.h"
#include "engine/contacts/contact_search.h"
#include "engine/search/search_manager.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/lookup/contact_order.h"
#include "storage/contacts/qun_providers.h"
#include "storage/search/match_expression.h"
#include "tests/engine/contacts/contact_fixture.h"

namespace qx {
namespace {

class CompletionTest : public test::ContactTest {
 protected:
  // An account of 0 stands for the fixture's own. The rows go to the provider without a flow, so
  // their dates arrive unchanged.
  void Collect(bool recent, const std::string& name, const std::string& email, int64_t date, int64_t account = 0) {
    EXPECT_TRUE(client_.OnDb([&] {
      const ContactMatches rows = {
          {.AccountId = account ? account : account_, .Name = name, .Email = email, .Date = date}};
      return recent ? Storage()->recent_contact_provider()->InsertAll(rows)
                    : Storage()->local_contact_provider()->InsertAll(rows);
    }));
  }
};

TEST_F(CompletionTest, ProposesEachAddressOnceInTheOrderOfItsSources) {
  Collect(true, "Alice", "alice@r", 9);
  Collect(true, "lily", "lily@r", 1);
  Collect(false, "Lily L", "lily@r", 5);
  Collect(false, "Lina", "lina@p", 5);
  Collect(false, "Lisa", "lisa@l", 3);
  Collect(false, "Lisa at home", "lisa@l", 4);
  Collect(false, "Li of an account that is away", "away@l", 4, 99);
  SaveContact("Zoe", {"li.zoe@p"});
  SaveContact("Olivia", {"o@p"});
  SaveContact("李四", {"si@p"});
  SaveContact("Lina", {"z@p", "lina@p", "lily@r"}, account_);
  SaveContact("Li Away", {"li@away"}, 99);
  SaveContact("Anne", {"li.anne@e"}, account_, kEnterprise);
  SaveContact("Lionel", {"lisa@l", "lionel@e"}, account_, kEnterprise);

  const std::string personal = "Lina <lina@p>, Lina <z@p>, 李四 <si@p>, Olivia <o@p>, Zoe <li.zoe@p>, ";
  // A name that begins with the text goes before one that merely contains it: lily with date 1
  // precedes Alice with date 9. Zoe matches by address alone and ends the personal contacts. What
  // an earlier source has shown is left out later, so Lina lacks lily@r and Lionel lacks lisa@l.
  // Rows of account 99 do not appear.
  EXPECT_EQ(Match("Li"), "lily <lily@r>, Alice <alice@r> | " + personal +
                             "Lisa at home <lisa@l>, Lisa <lisa@l>, Lionel <lionel@e>, Anne <li.anne@e>");
  // With false the collected addresses are left out, and lisa@l is free to appear under Lionel.
  EXPECT_EQ(Match("Li", false),
            "lily <lily@r>, Alice <alice@r> | " + personal + "Lionel <lionel@e>, Lionel <lisa@l>, Anne <li.anne@e>");
  // The initials of the syllables li and si are enough.
  EXPECT_EQ(Match("ls"), " | 李四 <si@p>");
  EXPECT_EQ(Match(""), " | ");

  const auto forgotten = client_.Expect<std::function<void()>>();
  storage::ForgetCollectedAddress("lily@r", true, true, forgotten);
  forgotten.Wait();
  // The recent row had hidden the same address in Lina's card; once it is forgotten, the card's
  // entry shows.
  EXPECT_EQ(Match("lily"), " | Lina <lily@r>");
}

TEST_F(CompletionTest, TheBestNameOfAnAddressStays) {
  // All names belong to bo@x. Different real names stay side by side, so "Bo Li" and "Li" both
  // survive. The part before the @, the full address and the empty name are worth less, in this
  // order, and one of them remains only where nothing better exists.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"bo", "Bo Li", "bo@x", "Bo Li", "Li", "Li"}, "Bo Li <bo@x>, Li <bo@x>"},
      {{"bo@x", "bo", "bo"}, "bo <bo@x>"},
      {{"", "bo"}, "bo <bo@x>"},
      {{"bo@x", "", "bo@x"}, "bo@x <bo@x>"},
  };
  for (const auto& [names, expected] : cases) {
    ContactMatches matches;
    for (const std::string& name : names) matches.push_back({.Name = name, .Email = "bo@x"});
    RemoveDuplicateMatches(&matches);
    EXPECT_EQ(ToText(matches), expected);
  }
}

TEST_F(CompletionTest, NamesHaveTheirOrder) {
  // Written in the expected order: the empty name, Chinese names by sound, names in Latin letters,
  // digits, then signs. Inside a name a letter also goes before a digit, so "ab" precedes "a1".
  const std::vector<std::string> names = {"",  "阿", "李",  "李娜", "李小龙", "林建国", "张", "章",
                                          "B", "a",  "a李", "ab",   "a1",     "1",      "#"};
  ContactMatches matches, expected;
  for (const std::string& name : names) {
    for (const char* email : {"a", "b"}) expected.push_back({.Name = name, .Email = email});
  }
  // The input is the exact reverse, so a sort that did nothing would fail; the addresses a and b
  // settle equal names.
  matches.assign(expected.rbegin(), expected.rend());
  ContactOrder::SortByName(&matches);
  EXPECT_EQ(ToText(matches), ToText(expected));

  // Group names follow another rule: Chinese ones stand among the letters by their sound, so 李
  // falls between b2 and Z.
  const std::vector<std::string> groups = {"", "阿", "B", "b", "ba", "b2", "李", "Z", "1", "#"};
  std::vector<std::string> sorted(groups.rbegin(), groups.rend());
  std::ranges::sort(sorted, CompareNames);
  EXPECT_EQ(sorted, groups);
}

TEST_F(CompletionTest, WhatIsTypedStandsForItself) {
  for (const char* name : {"5%", "a_b", "O'Neil", "plain"}) {
    Collect(true, name, std::string("r@") + name[0], 1);
    Collect(false, name, std::string("l@") + name[0], 1);
    SaveContact(name, {std::string("p@") + name[0]});
  }
  // As a wildcard, % would match all four names, but it finds only the one that contains it.
  EXPECT_EQ(Match("%"), "5% <r@5> | 5% <p@5>, 5% <l@5>");
  EXPECT_EQ(Match("_"), "a_b <r@a> | a_b <p@a>, a_b <l@a>");
  EXPECT_EQ(Match("'"), "O'Neil <r@O> | O'Neil <p@O>, O'Neil <l@O>");
  // "p_" would match the beginning of "plain" if the underscore stood for any letter. The texts
  // with SQL in them must find nothing, and the query for "plain" below shows that the tables are
  // still intact.
  for (const char* text : {"\\", "p_", "' OR 1=1 --", "%'; DROP TABLE LocalContact; --"}) EXPECT_EQ(Match(text), " | ");
  EXPECT_EQ(Match("plain"), "plain <r@p> | plain <p@p>, plain <l@p>");
}

TEST_F(CompletionTest, FollowsTheAddressBookAndTheLastKey) {
  const int64_t first = SaveContact("Bert", {"old@x"});
  EXPECT_EQ(Match("bert"), " | Bert <old@x>");
  SaveContact("Bertha", {"new@x"});
  EXPECT_TRUE(client_.OnDb([&] { return Storage()->DeleteContacts({first}, true); }));

  int replaced = 0;
  // The request for "bert" replaces this one, whose callback must then stay silent. MatchEx is
  // another kind of request and is answered in spite of it.
  Scheduler()->Match("b", [&](const ContactMatches&, const ContactMatches&) { ++replaced; });
  const auto other_kind = client_.Expect<MatchInputContactsFlow::Callback>();
  Scheduler()->MatchEx("b", other_kind);
  EXPECT_EQ(Match("bert"), " | Bertha <new@x>");
  other_kind.Wait();
  EXPECT_EQ(replaced, 0);

  const auto again = client_.Expect<MatchInputContactsFlow::Callback>();
  // The next request is made from inside the callback of the previous one, so the scheduler must
  // be ready for a new one before it reports.
  Scheduler()->Match("b", [&](const ContactMatches&, const ContactMatches&) { Scheduler()->Match("be", again); });
  EXPECT_EQ(ToText(std::get<1>(again.Wait())), "Bertha <new@x>");
}

TEST_F(CompletionTest, FindsGroupsAndMailGroups) {
  SaveContact("Team lead", {"lead@x"});
  const int64_t team = SaveCard("FN:Team\r\nUID:g\r\nX-QX-ADDRESSBOOK-KIND:group");
  const auto groups = client_.Expect<std::function<void(const GroupSearch::Groups&)>>();
  GroupSearch::Search("tea", groups);
  // "Team lead" begins with the same letters but is a contact, so the group alone is found.
  ASSERT_EQ(std::get<0>(groups.Wait()).size(), 1u);
  const entity::ContactEx& group = *std::get<0>(groups.Wait())[0];
  EXPECT_EQ(std::tie(group.CID, group.Name, group.Uid), std::tuple(team, "Team", "g"));

  EXPECT_TRUE(client_.OnDb([] { return Storage()->qun_provider()->Save({{.Address = "team@q", .Name = "Ours"}}); }));
  // The first pass runs without a binding and finds nothing; the binding set at its end lets the
  // second pass find the same stored row.
  for (const size_t expected : {0, 1}) {
    const auto found = client_.Expect<std::function<void(const std::vector<entity::QunProfile>&)>>();
    MailQunSearch::Search("tea", found);
    EXPECT_EQ(std::get<0>(found.Wait()).size(), expected);
    cache::GetAppCloudCache()->SetBinding(1, {.openid = "bound"});
  }
}

TEST_F(CompletionTest, TheSearchBoxNamesContactsWithTheirMatchesMarked) {
  const auto suggest = [&](const std::string& word) {
    const cache::SearchMailCondition condition = {
        .keyword = word,
        .keywords = {word},
        .expression = std::make_shared<storage::MatchExpression>(storage::MatchWordPrefixes({word}))};
    const auto found = client_.Expect<SearchMultipleFieldClosure::Callback>();
    SearchManager::GetInstance()->SearchMultipleField(condition, found);
    std::vector<std::string> lines;
    for (const cache::SearchResultPtr& result : std::get<0>(found.Wait())[0]) {
      std::string& line = lines.emplace_back();
      // Marked pieces are put in brackets, so one comparison checks both the text and the place of
      // the marks.
      for (const auto& piece : result->person) line += piece.highlighted ? "[" + piece.text + "]" : piece.text;
    }
    return lines;
  };
  SaveContact("Anna Hanna", {"z@x", "anna@x"});
  SaveContact("Anna Away", {"away@x"}, 99);
  for (int i = 0; i < 51; ++i) SaveContact("Bert", {std::to_string(i) + "@x"});
  // Case is ignored, and matches inside a word are marked too, as in H[ann]a. A contact gives one
  // line for each address, and the one of account 99 is absent.
  EXPECT_EQ(suggest("ANN"), (std::vector<std::string>{"[Ann]a H[ann]a <z@x>", "[Ann]a H[ann]a <[ann]a@x>"}));
  // 51 contacts match, but the list ends at 50.
  EXPECT_EQ(suggest("bert").size(), 50u);
  EXPECT_TRUE(suggest("nobody").empty());
}

}  // namespace
}  // namespace qx
