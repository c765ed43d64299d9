/*
 * Tests how MailMetaProvider stores, pages, moves and groups mails, on the storage of a real
 * account. Add stores a mail and Get reads it anew by the id it was given. The tests of
 * conversations compare only the keys from GetKey, and most of them store the same mails in
 * several orders, because the grouping must not depend on which came first. Where many cases share
 * one account, the message ids carry a mark of their case, or one would join another.
 */
#include "storage/mail/mail_meta_provider.h"

#include <random>

#include "platform/base/time.h"
#include "storage/account/account_config_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_property_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

using MailPtr = std::shared_ptr<entity::MailMeta>;

class MailMetaProviderTest : public AccountFixture {
 protected:
  // Called again within a test, it goes on in a further account, so the mails of one pass do not
  // get into the next. Both pointers are borrowed from the storage.
  void Open(entity::AccountKind kind) {
    storage_ = AddAccount(kind);
    mails_ = storage_->mailmeta_provider();
  }
  // Inserting writes the new LocalId into the record, so the returned mail can be used to find its
  // row.
  MailPtr Add(entity::MailMeta meta) {
    auto mail = std::make_shared<entity::MailMeta>(std::move(meta));
    EXPECT_TRUE(mails_->InsertMailMetas({mail}));
    return mail;
  }
  entity::MailMetaPtr Get(int64_t id) {
    entity::MailMetaPtr meta;
    mails_->GetMailMeta(id, &meta, RowScope::kAll);
    return meta;
  }
  // A mail without a Topicid is named by its own MessageId. An answer that has this id as its
  // Topicid therefore gets the same key.
  std::string GetKey(const MailPtr& mail) {  // of its conversation
    const entity::MailMetaPtr stored = Get(mail->LocalId);
    return stored->Topicid.empty() ? stored->MessageId : stored->Topicid;
  }

  AccountStorage* storage_ = nullptr;
  MailMetaProvider* mails_ = nullptr;
};

std::vector<int64_t> IdsOf(const entity::MailMetas& metas) {
  std::vector<int64_t> ids;
  for (const entity::MailMetaPtr& meta : metas) ids.push_back(meta->LocalId);
  return ids;
}

// Values that are easily damaged on the way: a size beyond 32 bits, both kinds of quotes, and a
// name with a comma, which could be taken for two addresses.
entity::MailMeta MakeFullMail() {
  entity::MailMeta meta;
  meta.RemoteId = "12";
  meta.OrigDate = 1'700'000'000'123;
  meta.ReceivedDate = 1'700'000'000'456;
  meta.Size = 5'000'000'000;
  meta.DispositionNotifycationSent = 4;
  meta.HasAttachments = meta.Starred = meta.Unread = meta.ShowOneRcpt = meta.has_calendar = true;
  meta.Mailbox = "it's \"here\"";
  // The length is given because a zero byte inside would end the text early: 4 + 1 + 4 + 1 bytes,
  // and 3 for each of the two Chinese characters, make 16.
  meta.Subject = std::string("zero\0byte 你好", 16);
  // Set but empty, which must stay distinct from a summary that is not there at all.
  meta.Summary = std::make_shared<const std::string>();
  meta.Froms = {"Li, Wei", "li@example.com"};
  meta.Tos = std::vector<entity::MailAddress>{{"A", "a@example.com"}, {"", "b@example.com"}};
  meta.ReferenceIds = std::vector<std::string>{"a@b", "c@d"};
  meta.MessageId = "id@example.com";
  meta.Imported = entity::kNotReconciled;
  meta.SentId = "sent";
  meta.ASMessageClass = "IPM.Note";
  meta.ViduduzeTag = R"(["tag"])";
  meta.SetAtMe(true);
  auto reference = std::make_shared<entity::RoravMailReferenceInfo>();
  reference->MailId = "77";
  meta.RoravReferenceInfo = reference;
  return meta;
}

TEST_F(MailMetaProviderTest, EachKindKeepsItsColumns) {
  for (const entity::AccountKind kind : kEveryAccountKind) {
    Open(kind);
    const MailPtr mail = Add(MakeFullMail());
    const entity::MailMetaPtr read = Get(mail->LocalId);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->key(), (entity::MailKey{storage_->account().id, mail->LocalId}));
    EXPECT_EQ(read->account_kind, kind);
    EXPECT_EQ(std::tie(read->RemoteId, read->OrigDate, read->ReceivedDate, read->Size, read->Mailbox, read->Subject),
              std::tie(mail->RemoteId, mail->OrigDate, mail->ReceivedDate, mail->Size, mail->Mailbox, mail->Subject));
    EXPECT_TRUE(read->HasAttachments && read->Starred && read->Unread && read->ShowOneRcpt && read->has_calendar);
    EXPECT_FALSE(read->Deleted || read->Replied || read->IsPromotion);
    EXPECT_TRUE(read->Summary && read->Summary->empty());
    EXPECT_EQ(read->Froms.name, "Li, Wei");
    EXPECT_TRUE(read->Sender.empty() && read->Ccs.empty());
    ASSERT_EQ(read->Tos.items().size(), 2u);
    EXPECT_EQ(read->Tos.items()[1].mail, "b@example.com");
    EXPECT_EQ(read->ReferenceIds.items(), mail->ReferenceIds.items());
    EXPECT_EQ(read->Imported, 2);
    EXPECT_TRUE(read->IsAtMe());
    // Not every kind keeps these values. Where a kind does not, the insert still succeeds and the
    // value reads back empty: SentId is kept for kinds 2 and 3, ASMessageClass for 4, the last two
    // for 1.
    EXPECT_EQ(read->SentId, kind == 2 || kind == 3 ? "sent" : "");
    EXPECT_EQ(read->ASMessageClass, kind == 4 ? "IPM.Note" : "");
    EXPECT_EQ(read->ViduduzeTag.empty(), kind != 1);
    EXPECT_EQ(read->RoravReferenceInfo != nullptr, kind == 1);
    // The mail was stored without this date, so the insert has to fill it in.
    EXPECT_GT(read->LocalReceivedDate, 0);
  }
}

TEST_F(MailMetaProviderTest, AChangedMailKeepsWhatHangsOnIt) {
  Open(entity::kImap);
  const MailPtr mail = Add(MakeFullMail());
  ASSERT_TRUE(storage_->property_provider()->SetSendState(mail->LocalId, 2));
  entity::MailMeta changed;
  // A LocalId that is set makes the insert change that row, while 0 adds a new one. The batch
  // below does both.
  changed.LocalId = mail->LocalId;
  changed.Subject = "changed";
  auto added = std::make_shared<entity::MailMeta>();
  ASSERT_TRUE(mails_->InsertMailMetas({std::make_shared<entity::MailMeta>(changed), added}));
  const entity::MailMetaPtr read = Get(mail->LocalId);
  EXPECT_EQ(read->Subject, "changed");
  // The new record replaces the old one as a whole: what it leaves unset is reset, apart from the
  // date on which the mail arrived here.
  EXPECT_FALSE(read->Summary);
  EXPECT_EQ(read->Imported, 0);
  EXPECT_EQ(read->LocalReceivedDate, mail->LocalReceivedDate);
  int64_t state = 0;
  // The send state is stored under the mail's id. It would be lost if the row were deleted with
  // what hangs on it and then added anew.
  EXPECT_TRUE(storage_->property_provider()->GetSendState(mail->LocalId, &state));

  // A mail that is gone does not come back, and takes the new one of its batch with it.
  changed.LocalId = 99;
  auto with_it = std::make_shared<entity::MailMeta>();
  EXPECT_FALSE(mails_->InsertMailMetas({with_it, std::make_shared<entity::MailMeta>(changed)}));
  // The new mail stands first in the batch, so it must lose its id again when the second one
  // fails.
  EXPECT_EQ(with_it->LocalId, 0);
  EXPECT_EQ(mails_->GetLastMailId(), added->LocalId);
}

// Page after page gives every mail once, although many have the same date.
TEST_F(MailMetaProviderTest, PagesLoseNothing) {
  Open(entity::kImap);
  std::mt19937 random(1);
  std::vector<MailPtr> mails;
  for (int i = 0; i < 300; ++i) {
    entity::MailMeta& meta = *mails.emplace_back(std::make_shared<entity::MailMeta>());
    meta.Mailbox = random() % 4 ? "INBOX" : "other";
    // 300 mails share 40 dates, so many dates have more than one. The dates run from -9500 to
    // 29500 and end in 500, so none is 0, which as "before" means to begin with the newest.
    meta.ReceivedDate = static_cast<int64_t>(random() % 40) * 1000 - 9500;  // some are older than 1970
    meta.Unread = random() % 2;
    meta.Starred = random() % 2;
    meta.HasAttachments = random() % 2;
    meta.Deleted = random() % 8 == 0;
    if (random() % 8) meta.MessageId = "m" + std::to_string(i);
    if (random() % 2) meta.Topicid = "t" + std::to_string(random() % 30);
  }
  ASSERT_TRUE(mails_->InsertMailMetas(mails));
  // Newest first, and for the same date the higher id first. This has to come after the insert, as
  // the ids are 0 until then.
  std::ranges::sort(mails, [](const MailPtr& a, const MailPtr& b) {
    return std::pair(a->ReceivedDate, a->LocalId) > std::pair(b->ReceivedDate, b->LocalId);
  });
  // 0 lets all mails pass, 1 the unread, 2 the starred, 3 those with attachments. Deleted ones
  // pass none of them.
  for (int filter = 0; filter < 4; ++filter) {
    const auto passes = [&](const entity::MailMeta& mail) {
      return !mail.Deleted && (filter == 0 || (filter == 1 && mail.Unread) || (filter == 2 && mail.Starred) ||
                               (filter == 3 && mail.HasAttachments));
    };
    std::vector<int64_t> inbox, starred, paged, paged_starred, paged_conversations;
    for (const MailPtr& mail : mails) {
      if (!passes(*mail)) continue;
      if (mail->Mailbox == "INBOX") inbox.push_back(mail->LocalId);
      if (mail->Mailbox != "other" && mail->Starred) starred.push_back(mail->LocalId);
    }
    entity::MailMetas page;
    // Only the date of the last mail is carried to the next page. Mails with the same date must
    // therefore come in one page, even if it gets longer than the 7 that were asked for, or the
    // rest of them would be skipped.
    for (int64_t before = 0; mails_->GetMailsOfMailbox("INBOX", before, 7, filter, &page) && !page.empty();) {
      for (const int64_t id : IdsOf(page)) paged.push_back(id);
      before = page.back()->ReceivedDate;
    }
    for (int64_t before = 0; mails_->GetStarredMails({"other"}, before, 7, filter, &page) && !page.empty();) {
      for (const int64_t id : IdsOf(page)) paged_starred.push_back(id);
      before = page.back()->ReceivedDate;
    }
    std::vector<ConversationRow> rows;
    for (int64_t before = 0; mails_->GetConversationRows("INBOX", before, 5, filter, &rows) && !rows.empty();) {
      // A row stands for one mail and not for a whole conversation, so the rows have to match the
      // plain list of the mailbox.
      for (const ConversationRow& row : rows) paged_conversations.push_back(row.mail_id);
      before = rows.back().received_date;
    }
    EXPECT_EQ(paged, inbox);
    EXPECT_EQ(paged_starred, starred);
    EXPECT_EQ(paged_conversations, inbox);
  }

  std::vector<int64_t> found, expected;
  for (const MailPtr& mail : mails) {
    // The same rule as in GetKey: the MessageId counts only for a mail without a Topicid.
    if (!mail->Deleted && (mail->Topicid == "t3" || (mail->Topicid.empty() && mail->MessageId == "m7"))) {
      expected.push_back(mail->LocalId);
    }
  }
  // The empty key must find nothing, although some mails have neither a Topicid nor a MessageId.
  EXPECT_TRUE(mails_->GetConversationMailIds({"", "t3", "m7"}, {}, &found));
  EXPECT_EQ(found, expected);
  // The second list names the mailboxes to search, and an empty one means no limit. The ids from
  // the call before must not stay in the result.
  EXPECT_TRUE(mails_->GetConversationMailIds({"t3", "m7"}, {"nowhere"}, &found));
  EXPECT_TRUE(found.empty());

  int visited = 0;
  EXPECT_TRUE(storage_->ExecuteInTransaction([&] {
    int64_t after = 0;
    do {
      // Goes through the mailbox in parts of 10 and returns the id to go on after, or 0 at the
      // end. The visitor changes the mail it is given, which may make the walk neither skip a mail
      // nor meet one twice.
      after = mails_->VisitMails("INBOX", after, 10, [&](const entity::MailMetaPtr& mail) {
        ++visited;
        return mails_->SetUnread({mail->LocalId}, true);
      });
    } while (after != 0);
    return true;
  }));
  EXPECT_EQ(visited, mails_->CountMails("INBOX"));
  std::map<std::string, int64_t> unread;
  EXPECT_TRUE(mails_->GetUnreadCounts(&unread));
  // The walk has set them all to unread, so this count has to agree with the number of visits.
  EXPECT_EQ(unread["INBOX"], visited);
}

TEST_F(MailMetaProviderTest, IdsOnTheServer) {
  for (const entity::AccountKind kind : {entity::kImap, entity::kActiveSync}) {
    Open(kind);
    const int64_t nine = Add({.RemoteId = "9", .Mailbox = "a"})->LocalId;
    // Deleted here, but the map must still list it along with the others.
    const int64_t ten = Add({.RemoteId = "10", .Deleted = true, .Mailbox = "a"})->LocalId;
    const int64_t kept = Add({.RemoteId = "11", .Mailbox = "a", .Imported = entity::kNothingToUpload})->LocalId;
    // A negative number is not an id of the server, so this mail is missing from both maps. The
    // next one has the id 9 again, but in another mailbox, where it means another mail.
    Add({.RemoteId = "-1", .Mailbox = "a"});
    Add({.RemoteId = "9", .Mailbox = "b"});
    std::vector<UidEntry> uids;
    const auto ids = [&] {
      std::vector<int64_t> result;
      for (const UidEntry& entry : uids) result.push_back(entry.mail_id);
      return result;
    };
    EXPECT_TRUE(mails_->GetUidMap("a", false, &uids));
    // Nine stands before ten; ordered as text, "10" would come first. The imported mail is listed
    // only when the second argument is true.
    EXPECT_EQ(ids(), (std::vector{nine, ten}));
    EXPECT_TRUE(mails_->GetUidMap("a", true, &uids));
    EXPECT_EQ(ids(), (std::vector{nine, ten, kept}));
    std::unordered_map<std::string, int64_t> found;
    // An id that is not stored is just absent from the result and does not make the call fail.
    EXPECT_TRUE(mails_->FindRemoteIds("a", {"9", "12"}, &found));
    EXPECT_EQ(found, (std::unordered_map<std::string, int64_t>{{"9", nine}}));
    bool has_imported = false;
    EXPECT_TRUE(mails_->HasImportedMails("a", &has_imported) && has_imported);
    EXPECT_TRUE(mails_->ResetImportedState({nine, kept}, 0) && mails_->HasImportedMails("a", &has_imported));
    EXPECT_FALSE(has_imported);
  }
}

// Where the server gives a moved mail a new id, the old one must not stand beside the new mailbox.
TEST_F(MailMetaProviderTest, MovedMails) {
  for (const entity::AccountKind kind : kEveryAccountKind) {
    Open(kind);
    const int64_t on_server = Add({.RemoteId = "9", .Mailbox = "a"})->LocalId;
    const int64_t only_here = Add({.RemoteId = "-2", .Mailbox = "a"})->LocalId;
    ASSERT_TRUE(mails_->MoveMails({on_server, only_here}, {.Id = "trash", .Type = entity::kDeletedItems}));
    // With these two kinds the old id means nothing in the new mailbox, so it becomes "-1" until
    // the server's new id is set. A mail that is only here keeps its own negative id.
    const bool gets_new_id = kind == entity::kImap || kind == entity::kActiveSync;
    EXPECT_EQ(Get(on_server)->RemoteId, gets_new_id ? "-1" : "9");
    EXPECT_EQ(Get(only_here)->RemoteId, "-2");
    // Moving a mail to the deleted items notes when that happened, and moving it out again clears
    // the date.
    EXPECT_GT(Get(on_server)->DeleteDate, 0);
    ASSERT_TRUE(mails_->MoveMails({on_server}, {.Id = "b"}) && mails_->SetRemoteId(on_server, "3"));
    EXPECT_EQ(Get(on_server)->DeleteDate, 0);
    EXPECT_TRUE(mails_->MoveMails({on_server}, {.Id = "b"}));  // it is there: the id still counts
    EXPECT_EQ(Get(on_server)->RemoteId, "3");

    auto status = std::make_shared<entity::MailMeta>(*Get(on_server));
    status->Mailbox = "c";
    status->Replied = true;
    // The Replied flag is taken over for all kinds, but a different mailbox only for kinds 1 and
    // 3. For the others the mail stays in "b".
    EXPECT_TRUE(mails_->UpdateMailStatus({status}));
    EXPECT_TRUE(Get(on_server)->Replied);
    EXPECT_EQ(Get(on_server)->Mailbox, kind == 1 || kind == 3 ? "c" : "b");
  }
}

// Whatever programs leave out of the references, and in whichever order the mails come.
TEST_F(MailMetaProviderTest, AnswersAreInTheConversationOfWhatTheyAnswer) {
  struct Answer {
    std::string id;
    std::vector<std::string> references, answered;
  };
  // Each entry holds an id, the references and what is answered. In the last case "d" answers
  // "none", which is not stored, so only "nobody", which "a" refers to as well, ties it to the
  // rest.
  std::vector<Answer> cases[] = {
      {{"a"}, {"b", {}, {"a"}}, {"c", {}, {"b"}}, {"d", {}, {"c"}}},                  // they name only the last one
      {{"a"}, {"b", {"nobody", "a"}, {"a"}}, {"c", {"nobody", "a", "b"}, {"b"}}},     // its beginning is not here
      {{"a"}, {"b", {"a"}, {"a"}}, {"c", {"b"}, {"b"}}, {"d", {"a", "b", "c"}, {}}},  // cut
      // In the middle, too, one is not here.
      {{"a", {"nobody"}, {"nobody"}}, {"b", {}, {"a"}}, {"c", {}, {"b"}}, {"d", {"nobody", "none"}, {"none"}}},
  };
  int number = 0;
  Open(entity::kImap);
  for (std::vector<Answer>& mails : cases) {
    do {
      // Makes ids such as "a-5", so that the mails of one order do not join those of another in
      // the same account.
      const std::string mark = "-" + std::to_string(++number);
      const auto name = [&](std::vector<std::string> ids) {
        for (std::string& id : ids) id += mark;
        return ids;
      };
      std::string order;
      for (const Answer& mail : mails) {
        const std::vector<std::string> references = name(mail.references), answered = name(mail.answered);
        // The Topicid handed in is only a first guess: the first reference, else the first
        // answered id. It may name a mail that is not here, or one from the middle, and the
        // provider has to bring the mails together nevertheless.
        Add({.Mailbox = "INBOX",
             .MessageId = mail.id + mark,
             .ReferenceIds = references,
             .InReplyTos = answered,
             .Topicid = !references.empty() ? references[0]
                        : !answered.empty() ? answered[0]
                                            : ""});
        order += mail.id;
      }
      std::vector<ConversationRow> rows;
      std::set<std::string> keys;
      // One page holds all that the test stores: three cases with 24 orders of 4 mails and one
      // with 6 orders of 3 make 306 rows.
      EXPECT_TRUE(mails_->GetConversationRows("INBOX", 0, 1000, 0, &rows));
      for (const ConversationRow& row : rows) {
        // The dash belongs to the mark, so "-1" does not match a key such as "a-11".
        if (row.key.ends_with(mark)) keys.insert(row.key);
      }
      // The vectors begin sorted by id, so the loop below goes through all orders and ends when
      // they are sorted again.
      EXPECT_EQ(keys.size(), 1u) << order;
    } while (std::ranges::next_permutation(mails, {}, &Answer::id).found);
  }
}

// As a new computer gets them.
TEST_F(MailMetaProviderTest, ALongConversationIsStoredAsQuicklyFromItsEnd) {
  Open(entity::kImap);
  constexpr int kMails = 2000;
  const auto store = [&](const std::string& name, bool from_end) {
    std::vector<MailPtr> mails;
    for (int i = 0; i < kMails; ++i) {
      mails.push_back(std::make_shared<entity::MailMeta>());
      mails.back()->Subject = "Re: " + name;
      mails.back()->MessageId = name + std::to_string(i);
      // Each mail answers the one before it, so from the end it names one that is not stored yet.
      // If each insert gave a new key to all mails already there, 2000 of them would need about
      // two million changes.
      mails.back()->InReplyTos = std::vector{name + std::to_string(i - 1)};
    }
    if (from_end) std::ranges::reverse(mails);
    // This measures processor time, so waiting for the disk counts little.
    const clock_t begin = clock();
    EXPECT_TRUE(mails_->InsertMailMetas(mails));
    const clock_t end = clock();
    std::set<std::string> keys;
    for (const MailPtr& mail : mails) keys.insert(GetKey(mail));
    EXPECT_EQ(keys.size(), 1u);
    return static_cast<double>(end - begin);
  };
  // Twice each: a pause of the computer may count.
  const double from_beginning = std::min(store("a", false), store("b", false));
  // The faster of two runs counts on both sides. A factor of 4 leaves room for noise but not for a
  // cost that grows with the square of the length.
  EXPECT_LT(std::min(store("y", true), store("z", true)), 4 * from_beginning);
}

// Whoever got an answer from the user knows the ids of both.
TEST_F(MailMetaProviderTest, AMailJoinsOnlyConversationsWithItsSubject) {
  // Prefixes for answers and forwards, in several languages, and tags in brackets do not make a
  // subject different. A colon alone does not end a prefix: else "Sale until 20:30" and "Dinner
  // 19:30" would both become "30". "No subject" in brackets counts as an empty one.
  const struct {
    const char *subject, *first, *second;
    const char* one;  // with which the mail is one conversation
  } cases[] = {{"Re: Dinner", "Dinner", "Re: Dinner", "123"},
               {"答复: [friends] dinner", "Dinner", "AW: Re[2]: Dinner", "123"},
               {"自动答复: Re: Dinner", "Dinner", "Re: Dinner", "123"},
               {"【外部邮件】轉寄：Dinner 19:30", "Réponse automatique : Dinner 19:30", "Dinner 19:30", "123"},
               {"Sale until 20:30", "Dinner 19:30", "Dinner 19:30", "3"},
               {"回复：（无主题）", "", "Re:", "123"},
               {"Re: Lisbon", "Dinner", "Lisbon", "23"},
               {"Re: Dinner", "Dinner", "Lisbon", "13"},
               {"Buy now", "Dinner", "Lisbon", "3"},
               {"Buy now", "Dinner", "Dinner", "3"},
               {"", "Dinner", "Lisbon", "3"},
               {"Buy now", "", "", "3"}};
  Open(entity::kImap);
  int number = 0;
  for (const auto& [subject, first, second, one] : cases) {
    for (const std::string order : {"123", "213", "132", "312", "321"}) {
      const std::string mark = std::to_string(++number);
      std::map<char, MailPtr> mails;
      for (const char which : order) {
        const std::string one = "1-" + mark, two = "2-" + mark;
        // Mail 3 refers to mail 1 and answers mail 2, so by their ids alone all three would be one
        // conversation. Only the subjects can keep them apart.
        mails[which] = which == '3'
                           ? Add({.Subject = subject,
                                  .MessageId = "3-" + mark,
                                  .ReferenceIds = std::vector{one},
                                  .InReplyTos = std::vector{two},
                                  .Topicid = one})
                           : Add({.Subject = which == '1' ? first : second, .MessageId = which == '1' ? one : two});
      }
      std::string with;
      for (const char which : {'1', '2', '3'}) {
        // Mail 3 matches itself, so "3" alone means that it joined nobody, and "13" that it joined
        // the first mail but not the second.
        if (GetKey(mails[which]) == GetKey(mails['3'])) with += which;
      }
      EXPECT_EQ(with, one) << subject << ", " << first << ", " << second << ", " << order;
    }
  }
}

TEST_F(MailMetaProviderTest, WhoTakesTheIdOfAMailStandsBesideItsConversation) {
  Open(entity::kImap);
  for (const bool stranger_first : {false, true}) {
    const std::string id = stranger_first ? "first" : "second";
    // Has the same MessageId as the mail below but another subject. One of the two must get a key
    // that is not this id, or GetKey could not tell them apart.
    const auto add_stranger = [&] { return Add({.Subject = "Buy now", .MessageId = id}); };
    MailPtr stranger = stranger_first ? add_stranger() : nullptr;
    const MailPtr mail = Add({.Subject = "Dinner", .MessageId = id});
    if (!stranger) stranger = add_stranger();
    const MailPtr answer = Add({.Subject = "Re: Dinner", .InReplyTos = std::vector{id}});
    // The answer names an id that two mails have, so the subject has to decide, whichever of them
    // was stored first.
    EXPECT_EQ(GetKey(answer), GetKey(mail)) << id;
    EXPECT_NE(GetKey(answer), GetKey(stranger)) << id;
  }
}

TEST_F(MailMetaProviderTest, AnAnswerJoinsWhatAFormerVersionHasNamedAfterAMailThatIsNotHere) {
  Open(entity::kImap);
  // Only the Topicid names the missing mail here, with no references to go by. The answer names it
  // in its references, and both have to end in the same conversation.
  const MailPtr old = Add({.Subject = "Re: Dinner", .MessageId = "old", .Topicid = "gone"});
  const MailPtr answer =
      Add({.Subject = "Re: Dinner", .MessageId = "new", .ReferenceIds = std::vector<std::string>{"gone"}});
  // Refers to the same missing mail, but has another subject and so stays outside.
  const MailPtr stranger =
      Add({.Subject = "Buy now", .MessageId = "other", .ReferenceIds = std::vector<std::string>{"gone"}});
  EXPECT_EQ(GetKey(old), GetKey(answer));
  EXPECT_NE(GetKey(old), GetKey(stranger));
}

// Whichever comes first, as on a new computer.
TEST_F(MailMetaProviderTest, WhoNamesHisAnswerAnewBeginsAConversation) {
  Open(entity::kImap);
  std::string order = "abcd";
  do {
    std::map<char, MailPtr> mails;
    // The order itself is the mark: for "abcd" the ids are "aabcd", "babcd" and so on, different
    // for each of the 24 orders.
    const auto name = [&](const char* id) { return id + order; };
    for (const char which : order) {
      // "b" and "c" both answer "a", but only "b" keeps its subject, so "c" begins a new
      // conversation.
      entity::MailMeta mail{.Subject = which < 'c' ? "Lisbon" : "Re: Porto",
                            .MessageId = name(std::string(1, which).c_str())};
      if (which != 'a') mail.ReferenceIds = std::vector{name("a")};
      if (which != 'a') mail.Topicid = name("a");
      // "d" answers "c" and still names "a" first, both in its references and as its Topicid. It
      // has to follow "c" all the same, even when it is stored before it.
      if (which == 'd') mail.ReferenceIds = std::vector{name("a"), name("c")};
      if (which != 'a') mail.InReplyTos = std::vector{name(which == 'd' ? "c" : "a")};
      mails[which] = Add(mail);
    }
    EXPECT_EQ(GetKey(mails['a']), GetKey(mails['b'])) << order;
    EXPECT_EQ(GetKey(mails['c']), GetKey(mails['d'])) << order;
    EXPECT_NE(GetKey(mails['a']), GetKey(mails['c'])) << order;
  } while (std::ranges::next_permutation(order).found);
}

TEST_F(MailMetaProviderTest, EachLongConversationIsWhole) {
  Open(entity::kImap);
  std::vector<MailPtr> mails;
  for (int i = 0; i < 1400; ++i) {
    mails.push_back(std::make_shared<entity::MailMeta>());
    // Two conversations of 700 mails, mixed one by one, so neither may be cut short when both are
    // asked for together.
    mails.back()->Topicid = i % 2 ? "trip" : "dinner";
  }
  ASSERT_TRUE(mails_->InsertMailMetas(mails));
  std::vector<int64_t> found;
  EXPECT_TRUE(mails_->GetConversationMailIds({"trip", "dinner"}, {}, &found));
  EXPECT_EQ(found.size(), mails.size());
}

TEST_F(MailMetaProviderTest, WhereNothingNewComesASteadyClockTellsWhatIsOld) {
  constexpr int64_t kDay = 86'400'000;
  const int64_t now = platform::NowMs();
  // Only the second case has an old mail: the clock has run for 40 days, was seen yesterday, and
  // the mail came 90 days ago. The others fail by a clock that has just begun, one last seen 35
  // days ago, a mail that came only 20 days ago, and a clock seen two days in the future.
  const struct {
    int64_t since, seen, came;  // days ago
    size_t old;
  } cases[] = {{0, 0, 90, 0}, {40, 1, 90, 1}, {40, 35, 90, 0}, {40, 1, 20, 0}, {40, -2, 90, 0}};
  for (const auto& c : cases) {
    Open(entity::kImap);
    // Written long before the limit of 10 days that is asked for below, so the mail's own date
    // does not stand in the way and the clock and the day of arrival decide.
    const int64_t written = now - 100 * kDay;
    Add({.RemoteId = "5", .OrigDate = written, .ReceivedDate = written, .LocalReceivedDate = now - c.came * kDay});
    ASSERT_TRUE(storage_->config_provider()->Set("ClockSince", now - c.since * kDay) &&
                storage_->config_provider()->Set("ClockSeen", c.seen == 0 ? 0 : now - c.seen * kDay));
    std::vector<entity::MailSizeMetaPtr> found;
    EXPECT_TRUE(mails_->GetBackupCandidates(-1, now - 10 * kDay, &found));
    EXPECT_EQ(found.size(), c.old) << c.since << " " << c.seen << " " << c.came;
  }
}

}  // namespace
}  // namespace storage
