/*
 * Checks which addresses are collected from mail traffic and how they are stored. Rows come in
 * either by listing mail from a test server or by handing them to a flow's Insert, which writes
 * later on the database thread; AwaitWrites therefore has to stand between an Insert and a direct
 * Read. The local table holds everybody collected, while the recent one holds those written to and
 * is trimmed.
 */
#include "engine/accounts/account_life_span.h"
#include "engine/contacts/local_contacts_flow.h"
#include "engine/listing/mail_list_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "tests/engine/contacts/contact_fixture.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

class CollectingTest : public test::ContactTest {
 protected:
  // The newest first.
  ContactMatches Read(bool recent) {
    return client_.OnDb([&] {
      ContactMatches rows;
      recent ? Storage()->recent_contact_provider()->GetNewest(1000, &rows)
             : Storage()->local_contact_provider()->GetNewest(1000, &rows);
      return rows;
    });
  }
  // What waited for one write is written by the next.
  void AwaitWrites() {
    test::AwaitDatabase(&client_);
    test::AwaitDatabase(&client_);
  }
  MatchContactResult Make(const std::string& name, const std::string& email, int64_t date) const {
    return {.AccountId = account_, .Name = name, .Email = email, .Date = date};
  }
};

TEST_F(CollectingTest, AListingRemembersSendersAndThoseWrittenTo) {
  constexpr const char* kUser = "dora@example.org";
  test::Dovecot server;
  server.AddUser(kUser, "secret");
  const auto deliver = [&](const std::string& folder, const std::string& headers) {
    server.Deliver(kUser, folder, headers + "\r\nSubject: hello\r\n\r\nHello\r\n");
  };
  // The inbox contributes the sender, whose encoded name has to be decoded, but not the address in
  // To.
  deliver("INBOX", "From: =?UTF-8?B?5p2O5Zub?= <x.si@example.org>\r\nTo: x.stranger@example.org");
  // In the sent folder it is the other way round: To and Cc are collected, From is not. The folder
  // after it contributes nobody, which leaves three rows.
  deliver("Sent", "From: x.me@example.org\r\nTo: Xaver <xaver@example.org>\r\nCc: Max <max@example.org>");
  deliver("Other", "From: Xenia <xenia@example.org>");
  const int64_t account = client_.AddIMAPAccount(server, kUser, "secret");
  for (const char* folder : {"INBOX", "Sent", "Other"}) {
    const auto listed = client_.Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account, folder), {}, kAllMails, 2, listed);
    EXPECT_EQ(std::get<1>(listed.Wait()).size(), 1u) << folder;
  }
  AwaitWrites();
  // Before the bar stand those written to, after it the other matches. 李四 is found for "x" by the
  // address and for "lisi" by the sound of the name.
  EXPECT_EQ(Match("x"), "Xaver <xaver@example.org>, Max <max@example.org> | 李四 <x.si@example.org>");
  EXPECT_EQ(Match("lisi"), " | 李四 <x.si@example.org>");
  const ContactMatches local = Read(false);
  EXPECT_EQ(local.size(), 3u);
  for (const MatchContactResult& row : local) EXPECT_NEAR(row.Date, platform::NowSeconds(), 3600);
}

TEST_F(CollectingTest, AContactIsOneRowWithItsLatestUse) {
  LocalContactsFlow flow;
  // Name and address together make a row, so Bo and Bob both keep bo@x. Bo ends with 30, the
  // largest of 10, 30 and the later 5; "none" has no @ and is refused.
  flow.Insert({Make("Bo", "bo@x", 10), Make("Bo", "bo@x", 30), Make("Bob", "bo@x", 20), Make("No", "none", 1)}, false);
  flow.Insert({Make("Bo", "bo@x", 5), Make("Cy", "cy@x", 1), Make("Di", "di@x", 9'000'000'000)}, false);
  flow.Insert({Make("Cy", "cy@x", 25)}, false);
  // With true, a row that exists gets the present time instead of the given date, while a new one
  // keeps its own: Ed enters with 3 and so comes last.
  flow.Insert({Make("Di", "di@x", 2), Make("Ed", "ed@x", 3)}, true);
  AwaitWrites();
  const ContactMatches rows = Read(false);
  ASSERT_EQ(ToText(rows), "Di <di@x>, Bo <bo@x>, Cy <cy@x>, Bob <bo@x>, Ed <ed@x>");
  EXPECT_NEAR(rows[0].Date, platform::NowSeconds(), 3600);

  flow.Insert({Make("Ed", "ed@x", 3)}, true);
  AwaitWrites();
  // Had Ed kept the date 3, the second row would be Bo with 30.
  EXPECT_NEAR(Read(false).at(1).Date, platform::NowSeconds(), 3600);  // Di and Ed, in either order
}

TEST_F(CollectingTest, AStrangerChoosesNeitherSizeNorPlaceOfHisRow) {
  LocalContactsFlow flow;
  flow.Insert(
      {Make("\u202EBo\u202C\r\nBcc: spy@x\t", "bo@x", 9'000'000'000), Make(std::string(100'000, 'n'), "n@x", 1),
       Make("Long", std::string(300, 'l') + "@x", 1), Make("Two", "a@x\r\nb@x", 1), Make("Bo", "b\u200Bo@x", 1)},
      false);
  AwaitWrites();
  const ContactMatches rows = Read(false);
  ASSERT_EQ(ToText(rows), "Bo  Bcc: spy@x <bo@x>, " + std::string(200, 'n') + " <n@x>");
  EXPECT_NEAR(rows[0].Date, platform::NowSeconds(), 3600);
}

// Else one mail would be enough to get what the user writes to somebody else.
TEST_F(CollectingTest, WhoTypesAnAddressIsOfferedNobodyWhoIsOnlyCalledSo) {
  LocalContactsFlow flow;
  flow.Insert({Make("boss@example.org", "thief@evil.test", 1)}, false);
  AwaitWrites();
  EXPECT_EQ(Match("boss@ex"), " | ");
  // The thief can be found by the real address, but the name that looks like another address is
  // not shown.
  EXPECT_EQ(Match("thief"), " |  <thief@evil.test>");
}

TEST_F(CollectingTest, OnlyTheRecentOnesAreTrimmed) {
  ContactMatches contacts;
  for (int i = 1; i <= 60; ++i) contacts.push_back(Make("", std::to_string(i) + "@x", i));
  LocalContactsFlow local;
  RecentContactsFlow recent(1);
  local.Insert(contacts, false);
  recent.Insert(contacts, false);
  // Of the dates 1 to 60 the newest 50 stay, so the oldest left is 11. Trimming may come after the
  // insert, hence the waiting.
  ASSERT_TRUE(test::Becomes([&] { return Read(true).size(); }, 50, 60000));
  EXPECT_EQ(Read(true).back().Date, 11);
  EXPECT_EQ(Read(false).size(), 60u);
}

TEST_F(CollectingTest, NothingStaysOfADeletedAccount) {
  LocalContactsFlow flow;
  flow.Insert({Make("Bo", "bo@x", 1)}, false);
  flow.Insert({Make("Cy", "cy@x", 1)}, false);  // waits, and is overtaken
  const auto removed = client_.Expect<std::function<void(bool)>>();
  // With true the rows are deleted as well, and the second Insert, still waiting, must not bring
  // back a row for an account that is gone.
  AccountLifeSpan::DoRemove(account_, true, removed);
  removed.Wait();
  AwaitWrites();
  EXPECT_EQ(ToText(Read(false)), "");
}

}  // namespace
}  // namespace qx
