/*
 * Tests how mails are listed together with their whole conversation, over a local store and a test
 * mail server. A test stores mails or delivers them to the server, calls the service and waits for
 * the expected callback before it checks the answer. The paging test tells mails apart by their
 * dates alone, so each of its mails has a different one. The last two tests check helpers that
 * answer directly.
 */
#include "engine/conversations/list_session_service.h"

#include "engine/listing/mail_util.h"
#include "model/cache/accounts.h"
#include "model/lookup/mail_util.h"
#include "model/lookup/mailbox_cache_util.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/save_mail.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

class ListSessionServiceTest : public testing::Test {
 protected:
  // The members below are built before this body runs, so client_ and server_ are ready. Type 1
  // yields the inbox, whose id is "1" for this POP account.
  ListSessionServiceTest() {
    account_ = client_.AddPOPAccount(server_, "anna@example.org", "secret");
    inbox_ = cache::GetMailboxByType(account_, 1);
  }
  // An empty conversation leaves the mail on its own. The returned meta is the object that was
  // saved, so a test can pass it on.
  entity::MailMetaPtr Store(const std::string& mailbox, int64_t received, const std::string& conversation) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = mailbox;
    mail->meta->Topicid = conversation;
    mail->meta->ReceivedDate = received;
    EXPECT_TRUE(client_.OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account_), mail); }));
    return mail->meta;
  }
  static std::string Dates(const entity::MailMetas& mails) {
    std::string text;
    for (const entity::MailMetaPtr& mail : mails) text += std::to_string(mail->ReceivedDate) + " ";
    return text;
  }
  // Puts the whole answer into one text, such as "50 40 20 10 next 40". A before of 0 starts at
  // the newest mail, and the number after "next" is the before of the following page.
  std::string List(const entity::Mailbox& mailbox, int64_t before, int count) {
    const auto listed = client_.Expect<ListMailCallback>();
    ListSessionService::ListSessions(mailbox, before, count, kAllMails, listed);
    const auto& [error, mails, result] = listed.Wait();
    return (error ? "error " : "") + Dates(mails) + "next " + std::to_string(result.oldest_received);
  }

  // The order matters: client_ takes its path from profile_, and since members are destroyed in
  // reverse, the client goes before the server and the folder.
  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  test::Client client_{profile_.path()};
  int64_t account_ = 0;
  entity::Mailbox inbox_;
};

TEST_F(ListSessionServiceTest, PagesHoldWholeConversations) {
  Store("1", 10, "trip");
  Store("3", 20, "trip");  // sent
  Store("4", 25, "trip");  // deleted
  Store("1", 30, "");
  Store("1", 40, "");
  Store("1", 50, "trip");
  // The count is in conversations: trip at 50 and the single mail at 40 make two, so next is 40.
  // Trip brings its 20 and 10 along, but not the deleted 25.
  EXPECT_EQ(List(inbox_, 0, 2), "50 40 20 10 next 40");
  // Below 40 the inbox holds 30 and 10. The 10 belongs to trip, which therefore comes whole again,
  // even with its 50 above the limit.
  EXPECT_EQ(List(inbox_, 40, 2), "50 30 20 10 next 10");
  EXPECT_EQ(List(inbox_, 10, 2), "next 0");
  entity::Mailbox unknown = inbox_;
  unknown.account_id = 99;
  EXPECT_EQ(List(unknown, 0, 2), "error next 0");

  const auto grouped = client_.Expect<std::function<void(const entity::MailMetas&)>>();
  // The 60 pulls in the stored 50, 20 and 10. The 70 has no conversation, so 30 and 40 stay out.
  ListSessionService::GroupNewMails(inbox_, {Store("1", 60, "trip"), Store("1", 70, "")}, grouped);
  EXPECT_EQ(Dates(std::get<0>(grouped.Wait())), "70 60 50 20 10 ");
  const auto loaded = client_.Expect<std::function<void(const entity::MailMetas&)>>();
  // Unlike the listings, loading a conversation by its id includes the deleted 25.
  storage::MailUtil::LoadSessionMails(account_, "trip", loaded);
  EXPECT_EQ(Dates(std::get<0>(loaded.Wait())), "60 50 25 20 10 ");
}

TEST_F(ListSessionServiceTest, OlderMailsOfTheServerComeWithTheirConversation) {
  const std::string id = "Message-ID: <trip@example.org>\r\n";
  server_.AddUser("bert@example.org", "secret");
  server_.Deliver("bert@example.org", "INBOX",
                  id + "Date: Tue, 1 Dec 2026 10:00:00 +0000\r\nSubject: trip\r\n\r\nx\r\n");
  account_ = client_.AddIMAPAccount(server_, "bert@example.org", "secret");
  inbox_ = cache::GetMailboxByType(account_, 1);
  inbox_.account_id = account_;
  // The conversation is the delivered Message-ID without its angle brackets, which ties the two
  // mails together. The large date sorts this one first.
  const entity::MailMetaPtr newer = Store(inbox_.Id, 4000000000000, "trip@example.org");
  const auto listed = client_.Expect<ListMailCallback>();
  ListSessionService::ListOldSessions(inbox_, {.uid_cursor = 100}, kAllMails, 2, listed);
  const auto& [error, mails, result] = listed.Wait();
  EXPECT_FALSE(error) << shared::ToText(error);
  ASSERT_EQ(mails.size(), 2u);
  EXPECT_EQ(mails[0]->LocalId, newer->LocalId);
  EXPECT_EQ(mails[1]->Subject, "trip");
}

TEST_F(ListSessionServiceTest, NewMailsComeWithTheirConversationBeforeTheEnd) {
  server_.AddUser("bert@example.org", "secret");
  server_.Deliver("bert@example.org", "INBOX", "Message-ID: <trip@example.org>\r\nSubject: trip\r\n\r\nx\r\n");
  account_ = client_.AddIMAPAccount(server_, "bert@example.org", "secret");
  inbox_ = cache::GetMailboxByType(account_, 1);
  Store(inbox_.Id, 5, "trip@example.org");
  std::string events;
  SyncDownlinkCallbacks callbacks;
  // Both callbacks append to one text, so the check covers their order too. The delivered mail and
  // the stored one make 2.
  callbacks.listed = [&](const shared::ErrorPtr&, const entity::MailMetas& mails, const ListMailResult&) {
    events += "listed " + std::to_string(mails.size());
  };
  callbacks.synced = [&](const shared::ErrorPtr&) { events += ", synced"; };
  const auto done = client_.Expect<DoneCallback>();
  callbacks.done = done;
  ListSessionService::DownlinkNewSessions(inbox_, 2, callbacks);
  EXPECT_FALSE(std::get<0>(done.Wait()));
  EXPECT_EQ(events, "listed 2, synced");
}

TEST_F(ListSessionServiceTest, NewMailsJoinTheShownConversation) {
  const auto make = [](const std::string& conversation, const std::string& from, const std::string& to) {
    auto mail = std::make_shared<entity::MailMeta>();
    mail->MessageId = conversation;
    mail->Froms.mail = from;
    mail->Tos = std::vector<entity::MailAddress>{{"", to}};
    return mail;
  };
  const entity::MailMetas shown = {make("trip", "a@b.c", ""), make("", "", "")};
  // Only the third joins. The first has the same id but goes from the account to itself, in
  // whatever case the address is written; the second shows that empty ids do not match; the fourth
  // has an id that is not shown.
  const entity::MailMetas added = {make("trip", "anna@example.org", "Anna@example.org"), make("", "a@b.c", ""),
                                   make("trip", "anna@example.org", "a@b.c"), make("other", "a@b.c", "")};
  entity::MailMetas joining, others;
  MailUtil::SplitConversationMails(account_, shown, added, &joining, &others);
  EXPECT_EQ(joining, entity::MailMetas{added[2]});
  EXPECT_EQ(others.size(), 3u);
}

TEST(MailUtilTest, SubjectsWithoutPrefixes) {
  // Prefixes come off one after another, also with a space before the colon or a full-width colon,
  // until an unknown word such as "trip:" stops it. "Regarding:" stays although it starts with
  // "Re".
  const std::pair<std::string, std::string> cases[] = {{"Re: RE : trip: Rome", "trip: Rome"},
                                                       {"回复：Fwd: trip", "trip"},
                                                       {"Read receipt: ", ""},
                                                       {"Regarding: trip", "Regarding: trip"},
                                                       {"Tentatively accepted: trip", "trip"}};
  for (const auto& [subject, expected] : cases) {
    entity::MailMeta mail;
    mail.Subject = subject;
    EXPECT_EQ(MailUtil::GetConversationSubject(mail), expected);
  }
}

}  // namespace
}  // namespace qx
