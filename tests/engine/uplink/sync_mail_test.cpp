/*
 * Checks that what the user does to mails shows at once in the cached lists and in notifications,
 * and after a replay in the store and on the server. Show fills the list cache from the inbox and
 * hands out its records, which the tests then change; Cached, Stored and OnServer describe the
 * three places in the same notation. Other tests cover an account whose server is told nothing,
 * the lists of advertising senders, and updates of the cache that must queue nothing.
 */
#include "engine/uplink/sync_mail.h"

#include "engine/people/promotion_filter.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/lookup/update_cache.h"
#include "model/notify/delegates.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

class SyncMailTest : public UplinkFixture {
 protected:
  // Mails of the inbox as lists show them, by subject.
  entity::MailMetas Show(const std::string& subjects) {
    cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
    entity::MailMetas shown;
    // The outer loop runs over the subjects, so mails[0] belongs to the first letter whatever the
    // order of the cache. A letter without a mail is skipped and shifts those behind it.
    for (const char subject : subjects) {
      for (const entity::MailMetaPtr& mail : cache::GetMailListCache(account_)->GetAllMails()) {
        if (mail->Subject == std::string(1, subject)) shown.push_back(mail);
      }
    }
    return shown;
  }
  std::string Cached(const std::string& mailbox) {
    entity::MailMetas mails;
    for (const auto& [id, mail] : cache::GetMailListCache(account_)->GetMailsOfMailbox(mailbox)) mails.push_back(mail);
    return Describe(mails);
  }
};

TEST_F(SyncMailTest, WhatTheUserDoesIsDoneEverywhere) {
  Start("abcd");
  const entity::MailMetas mails = Show("abcd");
  notify::MailNotificationDelegate observer;
  std::string told;
  observer.OnMailMetasChanged = [&](const entity::MailMetas& changed) { told += Describe(changed) + "|"; };
  observer.OnMailsMoved = [&](const entity::MailMetas& moved) {
    // Names the folder of the first mail for the whole group, as one call moves its mails to one
    // target.
    told += moved[0]->Mailbox + " " + Describe(moved) + "|";
  };
  observer.OnMailsDeleted = [&](const std::vector<entity::MailKey>& deleted) {
    told += std::to_string(deleted.size()) + "|";
  };
  SyncMail::MarkRead({mails[0]});
  SyncMail::MarkRead(mails);  // the records are older than the first change
  // The second call covers all four mails but tells of three, as a is already read.
  EXPECT_EQ(told, "a.|b. c. d.|");
  // After these three calls a, c and d are read without a star, and b is unread with one: "a.",
  // "b*", "c.", "d.".
  SyncMail::MarkFlagged({mails[1], mails[2]});
  SyncMail::MarkUnflagged({mails[0], mails[2]});
  SyncMail::MarkUnread({mails[1]});
  told.clear();
  MarkMoved({mails[1], mails[2]}, "Work");
  // A move to the folder where the mail already is, and one to an empty name, must neither change
  // nor tell anything. So told holds one move and one deletion.
  MarkMoved({mails[1]}, "Work");
  MarkMoved({mails[0]}, "");
  SyncMail::DeleteMails({mails[3]});
  EXPECT_EQ(told, "Work b* c.|1|");
  EXPECT_EQ(Cached("INBOX"), "a.");
  // The mail w of the server is missing here, because Show loaded nothing but the inbox.
  EXPECT_EQ(Cached("Work"), "b* c.");

  // In its new folder, before the server has told its new id there.
  SyncMail::MarkFlagged({mails[2]});
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a.");
  EXPECT_EQ(OnServer("Work"), "b* c*. w.");
  EXPECT_EQ(Stored("INBOX"), "a.");
  EXPECT_EQ(Stored("Work"), "b* c*. w.");
}

TEST_F(SyncMailTest, AServerThatLearnsNothingIsNotTold) {
  server_.Deliver(kUser, "INBOX", MakeMessage("a"));
  server_.Deliver(kUser, "INBOX", MakeMessage("b"));
  client_ = std::make_unique<test::Client>(profile_.path());
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  List("1");
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "1");
  ASSERT_EQ(mails.size(), 2u);
  SyncMail::MarkRead(mails);
  MarkMoved({mails[0]}, "4");
  SyncMail::DeleteMails({mails[1]});
  EXPECT_EQ(Stored("1"), "");
  // The order of the two mails is not fixed, so the expected subject comes from the record that
  // was moved.
  EXPECT_EQ(Stored("4"), mails[0]->Subject + ".");
  // All three changes are complete with the store. Nothing may wait for a POP server.
  EXPECT_EQ(CountQueued(), 0u);
}

TEST_F(SyncMailTest, TheLastWordOnASenderOfAdvertisingCounts) {
  Start("");
  notify::MailNotificationDelegate observer;
  std::vector<int64_t> told;
  observer.OnPromotionListChanged = [&](int64_t account) { told.push_back(account); };
  MarkPromotion(account_, {"bert@example.org", "shop@example.org"});
  UnmarkPromotion(account_, {"bert@example.org"});
  // Two entries with the id of the account, one for each call.
  EXPECT_EQ(told, std::vector(2, account_));
  // A new client has to read the lists from the profile, so this shows that they were saved and
  // not just remembered.
  Restart();
  PromotionFilter::Addresses white, black;
  PromotionFilter::GetInstance()->GetUserLists(account_, &white, &black);
  EXPECT_EQ(white, PromotionFilter::Addresses{"bert@example.org"});
  EXPECT_EQ(black, PromotionFilter::Addresses{"shop@example.org"});
}

TEST_F(SyncMailTest, ListsFollowTheStore) {
  Start("ab");
  const entity::MailMetas mails = Show("ab");
  // Attachments are both set and cleared here, and setting wins: the mail is expected to have
  // some.
  UpdateCachedFlags({mails[0]->key()}, kSetRead | kSetStarred | kSetHasAttachments | kClearHasAttachments);
  UpdateSummaries(account_, {{mails[0]->LocalId, "Hello"}});
  const entity::MailMetaPtr changed = cache::GetMailListCache(account_)->GetMail(mails[0]->LocalId);
  EXPECT_TRUE(changed->Starred && !changed->Unread && changed->HasAttachments);
  EXPECT_EQ(*changed->Summary, "Hello");

  // A copy, so that the record in the cache keeps its old folder and OnMailSaved has to move the
  // mail from one list to the other.
  const auto saved = std::make_shared<entity::MailMeta>(*mails[1]);
  saved->Mailbox = "Work";
  OnMailSaved(saved);
  EXPECT_EQ(Cached("Work"), "b");
  saved->Deleted = true;
  OnMailSaved(saved);
  RemoveMailsCompletely(account_, {mails[0]->LocalId});
  EXPECT_EQ(Cached("INBOX") + Cached("Work"), "");
  // OnMailSaved changed the lists alone, so b is still in the inbox of the store, while the row of
  // a is really gone.
  EXPECT_EQ(Stored("INBOX"), "b");
  EXPECT_EQ(CountQueued(), 0u);
}

}  // namespace
}  // namespace qx
