/*
 * Checks how contacts travel between the store, the cache of views by address, and the observers,
 * and how duplicate cards are merged. Tests write rows to the store directly, then trigger a
 * reload, an update or a merge, and compare the cache and the stored cards with what they expect.
 * Store access runs on the database thread while the cache follows later, so Views() waits before
 * it reads. Writing to the store does not by itself inform the cache: a test has to call
 * ReloadContactViews, UpdateContactViews or a setter of the cache.
 */
#include "engine/accounts/account_life_span.h"
#include "engine/contacts/contact_merger.h"
#include "entity/vcard.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/drq_contacts_cache.h"
#include "model/lookup/contact_factory.h"
#include "model/lookup/contact_order.h"
#include "model/notify/delegates.h"
#include "storage/contacts/contact_ex_provider.h"
#include "storage/contacts/vcard_sync_provider.h"
#include "tests/engine/contacts/contact_fixture.h"

namespace qx {
namespace {

using Ids = std::vector<int64_t>;

class AddressBookTest : public test::ContactTest {
 protected:
  // Builds from the store what the cache and ContactFactory take: the contact together with its
  // addresses. A missing row fails the test but still returns the object.
  ContactInfoPtr ReadInfo(int64_t cid) {
    const auto info = std::make_shared<ContactInfo>();
    EXPECT_TRUE(client_.OnDb([&] {
      return Storage()->contact_ex_provider()->GetByCid(cid, &info->contact) &&
             Storage()->contact_ex_provider()->GetEmailsByCid(cid, &info->emails);
    }));
    return info;
  }
  // Keyed by CID, so a test can look up the cards it saved. Indexing the result with an unknown
  // CID would add an empty card; check with contains() where absence matters.
  std::map<int64_t, entity::VCard> ReadCards(int64_t account) {
    std::vector<entity::VCard> rows;
    EXPECT_TRUE(client_.OnDb(
        [&] { return Storage()->vcard_provider()->GetVCardsOfAccount(account, false, std::nullopt, true, &rows); }));
    std::map<int64_t, entity::VCard> cards;
    for (const entity::VCard& card : rows) cards[card.CID] = card;
    return cards;
  }
  // "address=Name …", when all readings have ended.
  std::string Views() {
    // One wait covers what is queued at that moment; an answer that queues a further reading needs
    // another wait.
    for (int i = 0; i < 3; ++i) test::AwaitDatabase(&client_);
    std::string text;
    // Addresses are lower-cased for the text, so it does not matter whether "a@x" or "A@x" became
    // the key.
    for (const auto& [address, view] : cache_->views())
      text += platform::ToLowerAscii(address) + "=" + view->Name + " ";
    return text;
  }

  cache::ContactsCache* const cache_ = cache::GetContactsCache();
};

TEST_F(AddressBookTest, ViewsComeAndGoWithTheAccounts) {
  // Five rows compete for two addresses. A name that merely repeats the address loses to a real
  // one, a contact of account_ beats one saved without an account, and account 99 does not exist
  // here, so b@x gets no view.
  SaveContact("a@x", {"a@x"});
  SaveContact("A", {"A@x"});
  SaveContact("Anna", {"a@x"}, account_);
  SaveContact("Annie", {"a@x"}, account_);
  SaveContact("Away", {"b@x"}, 99);
  client_.StartBackgroundWorks();
  EXPECT_EQ(Views(), "a@x=Anna ");

  const auto removed = client_.Expect<std::function<void(bool)>>();
  // With false the stored contacts survive the removal, which is why DoActive can bring Anna back
  // below.
  AccountLifeSpan::DoRemove(account_, false, removed);
  removed.Wait();
  EXPECT_EQ(Views(), "a@x=A ");
  const auto active = client_.Expect<std::function<void(bool)>>();
  AccountLifeSpan::DoActive(account_, active);
  active.Wait();
  EXPECT_EQ(Views(), "a@x=Anna ");

  ReloadContactViews();
  SaveContact("Late", {"c@x"}, account_, kEnterprise);  // behind that reading
  // The first reading may already have passed the place where "Late" was added, so this second
  // request must not be dropped as a repetition of the first.
  ReloadContactViews();
  EXPECT_EQ(Views(), "a@x=Anna c@x=Late ");
}

TEST_F(AddressBookTest, ChangesReachCacheAndObservers) {
  // A transcript of the notifications: + for added, ~ for changed, - for removed. It is declared
  // before the observer and so outlives the handlers that write to it.
  std::string events;
  notify::ContactsNotificationDelegate observer;
  observer.OnContactsAdded = [&](const ContactInfos& added) { events += "+" + added.at(0)->pinyin + " "; };
  observer.OnContactChanged = [&](const ContactInfoPtr& changed) { events += "~" + changed->pinyin + " "; };
  observer.OnContactsRemoved = [&](const ContactInfos& gone) { events += "-" + gone.at(0)->pinyin + " "; };
  observer.OnGroupsAdded = [&](const GroupInfos& added) { events += "+" + std::to_string(added.size()) + " "; };
  observer.OnGroupChanged = [&](const GroupInfoPtr& changed) { events += "~" + changed->name + " "; };
  observer.OnGroupsRemoved = [&](const GroupInfos& gone) { events += "-" + gone.at(0)->name + " "; };

  const int64_t li = SaveContact("李四", {"a@x", "b@x"}), other = SaveContact("Other", {"b@x"});
  // The cache does not hold this contact yet, so the update is reported as added, under its pinyin
  // "lisi"; the same call further down finds it and reports a change.
  ContactFactory::UpdateContactViews({}, {ReadInfo(li)});
  EXPECT_EQ(Views(), "a@x=李四 b@x=李四 ");

  ReloadContactViews();  // finds the old addresses, and answers after they were dropped
  entity::VCard card = {.CID = li, .AccountId = -1, .Type = kPersonal, .Raw = "FN:Li\r\nUID:u1\r\nEMAIL:c@x\r\n"};
  ASSERT_TRUE(client_.OnDb([&] { return Storage()->SaveContact(&card, true); }));
  ContactFactory::UpdateContactViews({}, {ReadInfo(li)});
  // The card gave up both old addresses. a@x disappears, while b@x falls back to Other, which was
  // hidden behind it.
  EXPECT_EQ(Views(), "b@x=Other c@x=Li ");

  ASSERT_TRUE(client_.OnDb([&] { return Storage()->DeleteContacts({li, other}, true); }));
  ContactFactory::UpdateContactViews({li, other}, {});  // of the second the cache has only the view
  EXPECT_EQ(Views(), "");

  const auto group = [](int64_t cid, const char* name) {
    return std::make_shared<GroupInfo>(GroupInfo{.name = name, .cid = cid});
  };
  ContactFactory::UpdateGroups({}, {group(1, "one"), group(2, "two")});
  // Group 1 goes and is reported as "-one", 3 was not there and reports nothing, and 2 is known,
  // so it counts as changed. The removal is reported before the change.
  ContactFactory::UpdateGroups({1, 3}, {group(2, "deux")});
  EXPECT_EQ(events, "+lisi ~Li -Li +2 -one ~deux ");
}

TEST_F(AddressBookTest, AMergedCardLacksNoLine) {
  // The first card is the base and the others are merged into it. They mix LF and CRLF, a folded
  // NOTE line, a quoted-printable soft break and a colon inside a quoted parameter, all of which
  // the parser must read before it can compare lines.
  const std::string merged = vcard::MergeCards(
      "BEGIN:VCARD\nUID:1\nFN:Bo\nTITLE:Cook\nORG:;\nMARKED:0\nEMAIL:bo@x\nNOTE:first\nitem1.TEL:1\n"
      "item1.X-LABEL:home\nEND:VCARD",
      {"BEGIN:VCARD\r\nUID:2\r\nFN:Bo\r\nTITLE:Boss\r\nORG:a;b;c\r\nMARKED:1\r\nEMAIL;TYPE=WORK:BO@x\r\nNOTE:sec\r\n "
       "ond\r\n"
       "NOTE:third\r\nTEL:1\r\nitem1.TEL:2\r\nitem1.X-LABEL:home\r\nEND:VCARD\r\n",
       "BEGIN:VCARD\nUID:3\nNOTE:third\nLABEL;ENCODING=QUOTED-PRINTABLE:a=\nb\nX-OWN;A=\"b:c\":d\\,e\nEND:VCARD\n"});
  // Cook stays and Boss moves to a line of its own; the empty ORG and MARKED:0 are filled from the
  // second card. BO@x and TEL:1 are recognised as repeated, and "third" enters the note once. The
  // second card's item1 becomes m1-item1, so that its label stays with TEL:2 and does not mix with
  // the item1 of the base. The UIDs 2 and 3 are dropped.
  EXPECT_EQ(merged,
            "BEGIN:VCARD\r\nUID:1\r\nFN:Bo\r\nTITLE:Cook\r\nORG:a;b;c\r\nMARKED:1\r\nEMAIL:bo@x\r\n"
            "NOTE:first\\nsecond\\nthird\r\nitem1.TEL:1\r\nitem1.X-LABEL:home\r\nX-QX-OTHER-TITLE:Boss\r\n"
            "m1-item1.TEL:2\r\nm1-item1.X-LABEL:home\r\nLABEL;ENCODING=QUOTED-PRINTABLE:ab\r\n"
            "X-OWN;A=\"b:c\":d\\,e\r\nEND:VCARD\r\n");
}

TEST_F(AddressBookTest, DuplicatesBecomeOneInStoreGroupsAndCache) {
  const int64_t kept = SaveCard("FN:Bo\r\nUID:k\r\nEMAIL:bo@x\r\nTEL:1", -1, kPersonal, "e1");
  // Neither the space after the name nor the capitals in the address keep this card from being a
  // duplicate.
  const int64_t uploaded = SaveCard("FN:Bo \r\nUID:a\r\nEMAIL:BO@x\r\nTEL:1\r\nTEL:2", -1, kPersonal, "e2");
  const int64_t only_here = SaveCard("FN:Bo\r\nUID:b\r\nEMAIL:bo@x\r\nNOTE:call");
  // None of these may be merged: the first has one more address, the second belongs to another
  // account, the third is of another type, and the two named Cy have no address that could prove
  // them the same.
  const Ids others = {SaveContact("Bo", {"bo@x", "more@x"}), SaveContact("Bo", {"bo@x"}, account_),
                      SaveContact("Bo", {"bo@x"}, -1, kEnterprise), SaveContact("Cy", {}), SaveContact("Cy", {})};
  const int64_t group = SaveCard(
      "FN:Team\r\nUID:g\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:a\r\n"
      "X-QX-ADDRESSBOOK-MEMBER:u1\r\nX-QX-ADDRESSBOOK-MEMBER:b");
  for (const int64_t cid : {kept, uploaded, only_here}) cache_->SetContact(ReadInfo(cid));
  for (const int64_t cid : others) cache_->SetContact(ReadInfo(cid));
  cache_->SetGroup(std::make_shared<GroupInfo>(GroupInfo{"g", "Team", -1, group, {"a", "b", "u1"}}));

  const auto first = client_.Expect<storage::ContactMerger::MergeCallback>();
  const auto second = client_.Expect<storage::ContactMerger::MergeCallback>();
  storage::ContactMerger::MergeContacts(first);
  // Requested while the first merge is still pending, and answered with the same result. A
  // separate second pass would find nothing left to merge and return empty lists.
  storage::ContactMerger::MergeContacts(second);
  EXPECT_EQ(first.Wait(), std::tuple(Ids{uploaded, only_here}, Ids{kept}, Ids{group}));
  EXPECT_EQ(second.Wait(), first.Wait());

  std::map<int64_t, entity::VCard> cards = ReadCards(-1);
  // Removal depends on the Etag: the card without one vanishes from the store, while the one with
  // "e2" stays as a row with Status 2.
  EXPECT_FALSE(cards.contains(only_here));
  EXPECT_EQ(cards[uploaded].Status, 2);
  EXPECT_EQ(std::tie(cards[kept].Status, cards[kept].Etag, cards[group].Status), std::tuple(1, "e1", 1));
  EXPECT_TRUE(cards[kept].Raw.contains("TEL:1\r\nTEL:2\r\nNOTE:call\r\n")) << cards[kept].Raw;
  // Members a and b both become k, which must be listed once; u1 was not merged and stays.
  EXPECT_TRUE(
      cards[group].Raw.ends_with("group\r\nX-QX-ADDRESSBOOK-MEMBER:k\r\nX-QX-ADDRESSBOOK-MEMBER:u1\r\nEND:VCARD\r\n"));
  EXPECT_EQ(cache_->GetGroup(group)->members, (std::set<std::string>{"k", "u1"}));
  EXPECT_FALSE(cache_->GetContact("a"));

  // Who is behind the store changes nothing.
  const auto stale = client_.Expect<storage::ContactMerger::MergeCallback>();
  // The list is out of date: one card is already marked as removed, one belongs to another account
  // and one is a group, so nothing remains to merge with the kept card.
  storage::ContactMerger::BatchMergeContacts({{{kept, uploaded, others[1], group}, {group}}}, stale);
  EXPECT_EQ(stale.Wait(), std::tuple(Ids{}, Ids{}, Ids{}));
}

TEST_F(AddressBookTest, FatherAndSonStayTwo) {
  const Ids cids = {SaveCard("FN:Hans\r\nUID:a\r\nEMAIL:berg@x\r\nBDAY:1950-05-05"),
                    SaveCard("FN:Hans\r\nUID:b\r\nEMAIL:berg@x\r\nBDAY:1985-06-06"),
                    SaveCard("FN:Hans\r\nUID:c\r\nEMAIL:berg@x\r\nBDAY:19500505")};
  const auto merged = client_.Expect<storage::ContactMerger::MergeCallback>();
  storage::ContactMerger::BatchMergeContacts({{cids}}, merged);
  // 19500505 and 1950-05-05 are the same day, so the third card goes into the first. The card with
  // 1985 differs in the birthday alone and appears in neither list.
  EXPECT_EQ(merged.Wait(), std::tuple(Ids{cids[2]}, Ids{cids[0]}, Ids{}));
}

TEST_F(AddressBookTest, ALongMergeLetsOthersInAndFindsTheGroupsItself) {
  std::vector<storage::DuplicateContacts> duplicates;
  // Contacts saved here get the UIDs u1, u2 and so on, a pair at a time, so the even number of a
  // pair is the one that goes.
  for (int i = 0; i < 25; ++i) duplicates.push_back({{SaveContact("Bo", {"bo@x"}), SaveContact("Bo", {"bo@x"})}});
  const std::string team =
      "FN:Team\r\nX-QX-ADDRESSBOOK-KIND:group\r\nX-QX-ADDRESSBOOK-MEMBER:u2\r\n"
      "X-QX-ADDRESSBOOK-MEMBER:u50";
  // Our own groups hold contacts of all accounts.
  duplicates.push_back({{SaveContact("Cy", {"cy@x"}, account_), SaveContact("Cy", {"cy@x"}, account_)}});
  const int64_t group = SaveCard(team + "\r\nX-QX-ADDRESSBOOK-MEMBER:u52");
  SaveCard(team, account_);  // of another address book, whose UIDs are its own

  const auto merged = client_.Expect<storage::ContactMerger::MergeCallback>();
  storage::ContactMerger::BatchMergeContacts(duplicates, merged);
  size_t cards_meanwhile = 0;
  // This task is queued after the merge was started. It counts more cards than remain at the end
  // only if the merge gives up the database thread between its steps.
  shared::PostTaskToDb([&] {
    std::vector<entity::VCard> cards;
    Storage()->vcard_provider()->GetVCardsOfAccount(-1, false, std::nullopt, false, &cards);
    cards_meanwhile = cards.size();
  });
  const auto& [removed, kept, groups] = merged.Wait();
  // 25 pairs and the one of account_ make 26. The group was not named in the request and must be
  // found; the group in account_ lists u2 and u50 as well but is left alone.
  EXPECT_EQ(std::tuple(removed.size(), kept.size(), groups), std::tuple(26u, 26u, Ids{group}));
  std::map<int64_t, entity::VCard> cards = ReadCards(-1);
  EXPECT_GT(cards_meanwhile, cards.size());
  // u2, u50 and u52 are replaced by the partners that were kept: u1, u49 and u51.
  EXPECT_TRUE(cards[group].Raw.contains("MEMBER:u1\r\nX-QX-ADDRESSBOOK-MEMBER:u49\r\nX-QX-ADDRESSBOOK-MEMBER:u51"))
      << cards[group].Raw;
}

TEST_F(AddressBookTest, AllClientsKeepTheSameOfTwoCards) {
  Ids cids;
  for (const char* href : {"b.vcf", "a.vcf"}) {
    entity::VCard card = {.AccountId = account_, .Type = kPersonal, .Etag = "e", .Href = href, .Raw = "FN:Bo\r\nUID:"};
    card.Raw += std::string(href) + "\r\nEMAIL:bo@x\r\n";
    ASSERT_TRUE(client_.OnDb([&] { return Storage()->SaveContact(&card, true); }));
    // SaveContact has written the new CID into the card. b.vcf is saved first and so comes first
    // in the list.
    cids.push_back(card.CID);
  }
  const auto merged = client_.Expect<storage::ContactMerger::MergeCallback>();
  storage::ContactMerger::BatchMergeContacts({{cids}}, merged);
  // a.vcf is kept although it was saved later: the choice follows the Href, which clients of one
  // server share, and not the order in which this store received the cards.
  EXPECT_EQ(merged.Wait(), std::tuple(Ids{cids[0]}, Ids{cids[1]}, Ids{}));
}

TEST_F(AddressBookTest, ContactsWithoutAServerMoveIntoTheCloudAccount) {
  const int64_t served = test::AddOfflineAccount(&client_, "served@example.org");
  // A contact server in the configuration is what sets this account apart from account_.
  cache::ChangeAccount(served, [](entity::AccountInfo* info) {
    auto config = std::make_shared<entity::ContactConfig>();
    config->host = "127.0.0.1";
    info->config.ContactConfig = config;
  });
  const int64_t moving = SaveContact("Bo", {"bo@x"}, account_);
  SaveContact("Cy", {"cy@x"}, served);
  // Without a binding the call moves nothing.
  MoveContactsToCloud();
  EXPECT_EQ(ReadCards(account_).size(), 1u);

  cache::GetAppCloudCache()->SetBinding(1, {.openid = "bound"});
  MoveContactsToCloud();
  // Views() also waits for the move to end, and the assertion stops the test before the view of
  // bo@x would be dereferenced in vain.
  ASSERT_EQ(Views(), "bo@x=Bo cy@x=Cy ");
  EXPECT_EQ(cache_->GetContactView("bo@x")->AccountId, -1);
  // The card keeps its CID in the new account and gets Status 1, like the changed cards after a
  // merge.
  EXPECT_EQ(ReadCards(-1)[moving].Status, 1);
  EXPECT_EQ(ReadCards(served).size(), 1u);
}

}  // namespace
}  // namespace qx
