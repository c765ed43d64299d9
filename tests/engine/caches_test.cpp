/*
 * Tests the caches in memory for accounts, mails, contacts, mail groups, signatures and rules,
 * without a server or a database. Most tests fill a cache, change it and compare what it hands
 * out; some use an observer that writes events to a string, so their order counts too. Caches
 * reached through a getter are shared and can depend on each other, as when a removed account
 * takes its calendars along, while others are made locally. One test compares a look-up with a
 * plain walk, another compares processor time for few and many records.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <random>

#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/calendar_cache.h"
#include "model/cache/cloud_data_cache.h"
#include "model/cache/contacts_cache.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/cache/mail_qun_cache.h"
#include "model/cache/mailbox_cache.h"
#include "model/cache/search_mail_cache.h"
#include "model/cache/send_status_cache.h"
#include "model/notify/delegates.h"

namespace cache {
namespace {

class CachesTest : public testing::Test {
 protected:
  // The kind of account stands in both meta and config, and the address serves as the user name as
  // well.
  void AddAccount(int64_t id, const std::string& email) {
    auto server = std::make_shared<entity::IMAPServerConfig>();
    server->user = email;
    entity::AccountInfo account;
    account.meta.id = id;
    account.meta.type = account.config.Type = entity::kImap;
    account.meta.email = email;
    account.config.IMAPServerConfig = server;
    GetCacheManager()->AddAccountCache(account);
  }
  platform::ExitManager exit_manager_;
};

entity::MailMetaPtr MakeMail(int64_t id, const std::string& mailbox, int64_t account = 1) {
  auto mail = std::make_shared<entity::MailMeta>();
  mail->LocalId = id;
  mail->account_id = account;
  mail->Mailbox = mailbox;
  return mail;
}

TEST_F(CachesTest, AccountsAreFoundAndChanged) {
  AddAccount(7, "Li@Example.com");
  AddAccount(3, "wei@example.com");
  AddAccount(7, "other@example.com");  // the first one stays
  EXPECT_EQ(GetAccountIds(), (std::vector<int64_t>{3, 7}));
  EXPECT_EQ(FindAccountByEmail("lI@eXample.com")->meta.id, 7);
  EXPECT_EQ(FindAccountByEmail("li@example.co"), nullptr);
  EXPECT_EQ(GetCacheManager()->FindAccountCacheByUserName("li@example.com"), nullptr);
  EXPECT_EQ(GetActiveAccountIds(true), (std::set<int64_t>{-1, 3, 7}));

  // Keeps the config from before the change. A change must put a new object in its place, since
  // others may still read the old one.
  const AccountConfigPtr before = GetAccountConfig(7);
  entity::CalendarConfig calendar;
  calendar.host = "dav.example.com";
  SetCalendarConfig(7, &calendar);
  SetContactConfigPath(7, false, "/book/");    // has none
  EXPECT_EQ(before->CalendarConfig, nullptr);  // what was handed out stays as it was
  EXPECT_EQ(GetAccountConfig(7)->CalendarConfig->host, "dav.example.com");
  EXPECT_FALSE(HasContactServer(7));
  // No account has this id; the call must do nothing.
  SetAccountName(99, "nobody");

  auto calendars = std::vector{std::make_shared<ical::CalendarMeta>(), std::make_shared<ical::CalendarMeta>()};
  calendars[0]->Id = 1, calendars[0]->AccountId = 7;
  calendars[1]->Id = 2, calendars[1]->AccountId = 3;
  GetCalendarCache()->AddCalendars(calendars);
  // Takes the calendar of account 7 along and leaves that of account 3.
  GetCacheManager()->RemoveAccountCache(7);
  EXPECT_EQ(GetAccount(7), nullptr);
  EXPECT_EQ(GetCalendarCache()->GetAllCalendars(), std::vector<CalendarCache::CalendarPtr>{calendars[1]});
}

// The look-up by mailbox against a walk over all mails, while mails come, move and go.
TEST_F(CachesTest, MailsAreFoundByMailboxWhateverHappensToThem) {
  MailListCache cache;
  // The fixed seed gives the same steps in each run, so a failure can be repeated. With 40 ids and
  // three mailboxes the same mail is soon added, moved and removed again.
  std::mt19937 random(1);
  for (int step = 0; step < 5000; ++step) {
    const int64_t id = random() % 40 + 1;
    const entity::MailMetaPtr mail = MakeMail(id, std::string(1, 'a' + random() % 3));
    switch (random() % 4) {
      case 0:
        // The same mail twice in one call, as with the ids below: the look-up must neither hold it
        // twice nor stumble over the second removal.
        cache.AddMails({mail, mail});
        break;
      case 1:
        cache.UpdateMail(mail);
        break;
      case 2:
        cache.RemoveMails({id, id});
        break;
      default:
        cache.UpdateEntry({mail, 2, false, true});
    }
    for (const std::string mailbox : {"a", "b", "c"}) {
      // The expected result is made without the look-up, by filtering all mails. The comparison
      // includes the order, so both must list the mails alike.
      entity::MailMetas expected = cache.GetAllMails();
      std::erase_if(expected, [&](const auto& other) { return other->Mailbox != mailbox; });
      entity::MailMetas found;
      for (const auto& [mail_id, other] : cache.GetMailsOfMailbox(mailbox)) found.push_back(other);
      ASSERT_EQ(found, expected);
    }
  }
}

// Processor time, which other programs do not lengthen. A walk or a copy would take hundreds of times as long.
TEST_F(CachesTest, LookUpsAndChangesDoNotSlowDownWithTheNumberOfRecords) {
  // Fills the caches first and times just the 2000 rounds after that. It needs at least 100 mails
  // and 10 contacts, or the ids below would fall to 0 and less.
  const auto measure = [](int mail_count, int contact_count) {
    MailListCache mails;
    ContactsCache contacts;
    for (int id = 1; id <= mail_count; ++id) mails.AddMails({MakeMail(id, "inbox")});
    for (int id = 1; id <= contact_count; ++id) {
      const auto info = std::make_shared<qx::ContactInfo>();
      info->contact.CID = id;
      info->contact.Uid = std::to_string(id);
      contacts.SetContact(info);
      entity::ContactView view;
      view.email = info->contact.Uid;
      contacts.SetContactView(view);
    }
    const std::clock_t begin = std::clock();
    for (int step = 0; step < 2000; ++step) {
      // Goes round the last 100 mails and 10 contacts: with 300 mails the ids run from 300 down to
      // 201, then start again.
      const int mail = mail_count - step % 100, contact = contact_count - step % 10;
      mails.UpdateMail(MakeMail(mail, "work"));
      EXPECT_EQ(mails.GetMailsOfMailbox("work").at(mail), mails.GetMail(mail));
      mails.RemoveMails({mail});
      // Puts the mail back, so each round begins with the same number of records and the size
      // checked below is the full one.
      mails.AddMails({MakeMail(mail, "inbox")});
      EXPECT_EQ(std::ssize(mails.GetMailsOfMailbox("inbox")), mail_count);
      contacts.SetContact(contacts.FindContactById(contact));
      EXPECT_TRUE(contacts.GetContact(std::to_string(contact)) && contacts.GetContactView(std::to_string(contact)));
    }
    return std::clock() - begin;
  };
  const std::clock_t few = measure(300, 10), many = measure(300'000, 10'000);
  RecordProperty("ratio", std::to_string(1.0 * many / few));
  // There are a thousand times as many records. A factor of 10 leaves room for the slow growth of
  // a search tree and for slower memory, but not for a walk over all of them.
  EXPECT_LT(many, few * 10);
}

TEST_F(CachesTest, AddingKeepsAndUpdatingReplacesAMail) {
  MailListCache cache;
  const entity::MailMetaPtr old = MakeMail(5, "a"), changed = MakeMail(5, "a");
  cache.AddMails({old});
  cache.UpdateEntry({old, 1, false, true});
  // The id is known, so the old object stays; the comparison is one of pointers and tells the two
  // equal mails apart.
  cache.AddMails({changed});
  EXPECT_EQ(cache.GetMail(5), old);
  // Replaces the mail but keeps the rest of its entry: the send state stays 1 and the content
  // stays not ready.
  cache.UpdateMail(changed);
  // An update does not add: mail 6 is unknown and stays so, and a null mail is passed over.
  cache.UpdateMail(MakeMail(6, "a"));
  cache.UpdateMail(nullptr);
  EXPECT_EQ(cache.GetAllMails(), entity::MailMetas{changed});
  EXPECT_EQ(cache.FindEntry(5).send_state, 1);
  EXPECT_FALSE(cache.FindEntry(5).content_ready);
  // For an unknown id the entry is a default one, whose content counts as ready.
  EXPECT_TRUE(cache.FindEntry(6).content_ready);
}

TEST_F(CachesTest, TheSendStateReachesListsAndTheSearch) {
  AddAccount(1, "li@example.com");
  GetMailListCache(1)->AddMails({MakeMail(5, "a")});
  for (SearchMailCache* search : {GetSearchMailCache(), GetSearchMailCache2()}) {
    for (const entity::MailMetaPtr& mail : {MakeMail(5, "a"), MakeMail(9, "b", 2)}) {
      auto result = std::make_shared<SearchResultEntity>();
      result->meta = mail;
      search->AddResults({result});
    }
  }
  // Keys are pairs of account and mail id. Mail 6 is in no list, and its state must not create an
  // entry, so the size stays 1.
  GetSendStatusCache()->UpdateSendStatus({{{1, 5}, 1}, {{2, 9}, 2}, {{1, 6}, 2}});
  EXPECT_EQ(GetMailListCache(1)->FindEntry(5).send_state, 1);
  EXPECT_EQ(GetMailListCache(1)->entries().size(), 1u);
  EXPECT_EQ(GetSearchMailCache()->FindResult({2, 9})->send_state, 2);
  // The second search cache holds the same result but is not told of send states.
  EXPECT_EQ(GetSearchMailCache2()->FindResult({2, 9})->send_state, 0);
}

TEST_F(CachesTest, NewContactViewsTellWhatDiffers) {
  std::string events;
  notify::ContactsNotificationDelegate observer;
  const auto tell = [&](const char* what) {
    return [&events, what](const std::vector<entity::ContactView>& views) {
      for (const auto& view : views) events += what + view.email + " ";
    };
  };
  observer.OnContactViewsAdded = tell("+");
  observer.OnContactViewsRemoved = tell("-");
  observer.OnContactViewChanged = [&](const entity::ContactView& view) { events += "=" + view.email + " "; };
  observer.OnContactViewsChangeEnd = [&] { events += ". "; };
  const auto view = [](const std::string& email, const std::string& name) {
    entity::ContactView result;
    result.email = email;
    result.Name = name;
    return std::pair(email, result);
  };
  ContactsCache* cache = GetContactsCache();
  cache->ReplaceContactViews({view("a@x", "A"), view("b@x", "B"), view("c@x", "C")});
  // At the first filling there are additions alone, and the end of changes is not told.
  EXPECT_EQ(std::exchange(events, ""), "+a@x +b@x +c@x ");
  cache->ReplaceContactViews({view("a@x", "A"), view("B@x", "New"), view("d@x", "D")});
  // "B@x" is the old "b@x" in another case, so it is a change and not a new view; "a@x" is the
  // same as before and causes no event. The dot ends the changes, before the removal of "c@x".
  EXPECT_EQ(events, "+d@x =B@x . -c@x ");
  EXPECT_EQ(cache->GetContactView("b@X")->Name, "New");
  // Adding leaves a view that is there as it is, also when the address differs in case.
  cache->AddContactViews({view("A@x", "Other").second});
  EXPECT_EQ(cache->GetContactView("a@x")->Name, "A");
}

TEST_F(CachesTest, GroupsKnowTheirMembers) {
  ContactsCache cache;
  const auto contact = [](const std::string& uid, int64_t cid, entity::ContactKind type,
                          std::vector<std::string> emails) {
    auto info = std::make_shared<qx::ContactInfo>();
    info->contact.Uid = uid;
    info->contact.Name = "Name " + uid;
    info->contact.CID = cid;
    info->contact.ContactType = type;
    info->emails = std::move(emails);
    return info;
  };
  cache.ResetContacts({contact("a", 1, entity::kPersonalContact, {"a@x", "a2@x"}),
                       contact("b", 2, entity::kPersonalContact, {}),
                       contact("c", 3, entity::kEnterpriseContact, {"c@x"})});
  auto group = std::make_shared<qx::GroupInfo>();
  group->uid = "friends";
  group->cid = 10;
  // Of these, "b" has no address and "gone" has no card.
  group->members = {"a", "b", "gone"};
  cache.SetGroup(group);
  using People = ContactsCache::NamesAndAddresses;
  // With true, each member gives its first address, otherwise all of them. "b" does not appear,
  // having none.
  EXPECT_EQ(cache.GetGroupContacts("friends", true), (People{{"Name a", "a@x"}}));
  EXPECT_EQ(cache.GetGroupContacts("friends", false), (People{{"Name a", "a@x"}, {"Name a", "a2@x"}}));
  EXPECT_FALSE(cache.GroupHasMailAddress("others"));
  EXPECT_EQ(cache.GetContactCounts().local_contacts, 2);
  // The group 10 counts "a" and "b"; a member without a card is left out, one without an address
  // is not.
  EXPECT_EQ(cache.GetContactCounts().groups, (std::map<int64_t, int>{{10, 2}}));
  // "a@x" belongs to a personal contact and is therefore not among the enterprise views.
  EXPECT_EQ(cache.GetEnterpriseContactViews(0, {"c@x", "a@x"}).size(), 1u);

  // The same card in another book, and cards without a UID.
  const auto copy = contact("a", 4, entity::kPersonalContact, {"a@x", "a4@x"});
  copy->contact.AccountId = 7;
  cache.AddContacts({copy, contact("", 5, entity::kPersonalContact, {}), contact("", 6, entity::kPersonalContact, {})});
  // Two personal cards from before and three new ones. Neither the shared UID "a" nor the two
  // empty UIDs may make cards replace each other.
  EXPECT_EQ(cache.GetLocalContactViews().size(), 5u);
  // Both cards of "a" add their addresses, but "a@x", which they share, appears once.
  EXPECT_EQ(cache.GetGroupContacts("friends", false),
            (People{{"Name a", "a@x"}, {"Name a", "a2@x"}, {"Name a", "a4@x"}}));
  auto of_account = std::make_shared<qx::GroupInfo>(*group);
  of_account->account_id = 7;
  cache.SetGroup(of_account);
  // The group now belongs to account 7, so its member "a" is looked for in that account's book
  // first and is the copy.
  EXPECT_EQ(cache.GetGroupContactViews("friends").at(0), copy);
  cache.RemoveContacts({copy});
  // With the copy gone, the UID leads to the first card again.
  EXPECT_EQ(cache.GetContact("a")->contact.CID, 1);
}

TEST_F(CachesTest, TheUserWritesToAMailGroupAsItsOwnerOrMember) {
  MailQunCache* cache = GetMailQunCache();
  AddAccount(1, "li@example.com");
  cache->AddMember("qun@x", {.QunAddress = "qun@x", .Email = "wei@example.com", .Name = "Wei"});
  // The one member so far is not an account of the user, which gives the account id 0.
  EXPECT_EQ(cache->FindOwnAccount("qun@x").account_id, 0);
  cache->AddMember("qun@x", {.QunAddress = "qun@x", .Email = "li@example.com", .Name = "Li"});
  EXPECT_EQ(cache->FindOwnAccount("qun@x").name, "Li");
  AddAccount(2, "owner@example.com");
  auto info = std::make_shared<entity::QunProfile>();
  info->OwnerEmail = "owner@example.com";
  cache->SetQunInfo("qun@x", info);
  // The user is now both a member with account 1 and the owner with account 2; the owner goes
  // first.
  EXPECT_EQ(cache->FindOwnAccount("qun@x").account_id, 2);
  EXPECT_EQ(cache->FindOwnAccount("other@x").account_id, 0);
}

TEST_F(CachesTest, SignaturesWaitForTheirUpload) {
  auto* cache = GetSignatureCache();
  EXPECT_FALSE(cache->HasPendingChanges());
  auto signature = std::make_shared<cloud::Signature>();
  signature->id = "s";
  cache->UpdateItems({signature});
  EXPECT_TRUE(cache->HasPendingChanges());
  // States 1 to 3 need no upload; 4, 5 and 0 still wait for one. Each step sets a new state on the
  // same signature, so the answer must follow in both directions.
  for (const auto& [state, pending] : {std::pair{1, false}, {2, false}, {3, false}, {4, true}, {5, true}, {0, true}}) {
    cache->SetState("s", state);
    EXPECT_EQ(cache->HasPendingChanges(), pending) << state;
  }
  // An item without a state does not wait, although the signature itself was not removed.
  cache->RemoveStates({"s"});
  EXPECT_FALSE(cache->HasPendingChanges());
  EXPECT_EQ(GetMailTemplateCache(2), nullptr);
}

TEST_F(CachesTest, TheNewestRuleGathersAMail) {
  MailManageRulesCache cache;
  ASSERT_TRUE(cache.LoadFromJsonString(R"({"data":[{"Type":2,"Value":"li@x","ModifyTime":5},
                                                   {"Type":1,"Value":"Report","ModifyTime":9}]})"));
  // The last text has one good rule beside one without a value and is refused as a whole. The
  // count below shows that a refused text leaves the loaded rules alone.
  for (const char* broken : {"{}", "[]", "x", R"({"data":[{"Type":1,"Value":"a"},{"Type":1}]})"}) {
    EXPECT_FALSE(cache.LoadFromJsonString(broken)) << broken;
  }
  ASSERT_EQ(cache.Count(), 2);
  entity::MailMetas mails;
  for (const auto& [from, subject] : {std::pair{"li@x", "The Report"}, {"li@x", "Hello"}, {"wei@x", "Hello"}}) {
    entity::MailMeta mail;
    mail.Froms.mail = from;
    mail.Subject = subject;
    mails.push_back(std::make_shared<entity::MailMeta>(mail));
  }
  entity::MailMetas rest = mails;
  const auto matched = cache.MatchMails(&rest);
  // Rules are ordered by their time, the newest first. The first mail fits both rules and goes to
  // the newer one, "Report" with 9 against 5; the second fits "li@x" alone.
  EXPECT_EQ(matched.at(cache.GetRules()[0].key), entity::MailMetas{mails[0]});
  EXPECT_EQ(matched.at(cache.GetRules()[1].key), entity::MailMetas{mails[1]});
  // Matched mails are taken out of the list that was passed in, so what no rule wants remains.
  EXPECT_EQ(rest, entity::MailMetas{mails[2]});

  qx::MailManageRule sender;
  sender.Type = 2;
  sender.Value = "li@x";
  cache.AddRule(sender);
  // A rule with the same type and value takes the place of the old one, so there are still two,
  // and it now stands first as the newest.
  EXPECT_EQ(cache.Count(), 2);
  EXPECT_EQ(cache.GetRules()[0].Value, "li@x");
}

}  // namespace
}  // namespace cache
