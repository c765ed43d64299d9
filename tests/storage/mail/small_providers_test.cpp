/*
 * Drives the smaller providers of an account's storage: send properties, known UIDs, scheduled
 * mails, automators, meeting updates with their answers, and the queue of the search index. The
 * first three tests call the providers directly and read back what they wrote. The last one starts
 * the threads, posts its work to the database and waits until a plain map, which stands for the
 * index, has the expected entries.
 */
#include "platform/base/time.h"
#include "shared/thread_manager.h"
#include "storage/mail/calendar_reply_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/queue_providers.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/search_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/storage/mail/account_fixture.h"
#include "tests/support/becomes.h"

namespace storage {
namespace {

using SmallProvidersTest = AccountFixture;

TEST_F(SmallProvidersTest, Properties) {
  AccountStorage* storage = AddAccount(entity::kImap);
  MailPropertyProvider* properties = storage->property_provider();
  EXPECT_FALSE(properties->SetSendState(7, 1));  // no such mail
  auto mail = std::make_shared<entity::MailMeta>();
  ASSERT_TRUE(storage->mailmeta_provider()->InsertMailMetas({mail}));
  const int64_t id = mail->LocalId;
  ASSERT_TRUE(properties->SetSendState(id, 1) && properties->SetSendState(id, 2) && properties->SetDraftId(id, 5) &&
              properties->SetReference(id, 1, 9) && properties->SetSendError(id, "原因") &&
              properties->ReplaceDraftId(5, 6));
  int64_t number = 0, other = 0;
  std::string text;
  EXPECT_TRUE(properties->GetReference(id, &number, &other) && number == 1 && other == 9);
  EXPECT_TRUE(properties->GetSendError(id, &text) && text == "原因");
  std::map<int64_t, int64_t> states;
  // 99 names no mail and still gets an entry, with 0; for the real mail the second SetSendState
  // has replaced 1 by 2.
  EXPECT_TRUE(properties->GetProperties({id, 99}, &states));
  EXPECT_EQ(states, (std::map<int64_t, int64_t>{{id, 2}, {99, 0}}));
  std::vector<int64_t> mails;
  // Nobody set 6 on the mail itself: ReplaceDraftId(5, 6) has turned its 5 into 6.
  EXPECT_TRUE(properties->FindMailsByDraft(6, &mails));
  EXPECT_EQ(mails, std::vector{id});
}

TEST_F(SmallProvidersTest, IdsAndQueues) {
  AccountStorage* webmail = AddAccount(entity::kWebmail);
  ASSERT_TRUE(webmail->rorav_uid_provider()->Insert({{"u1", "e1"}, {"u2", "e2"}, {"u3", "e3"}}));
  std::set<std::string> found;
  // Remove takes the second half of a pair and the first half goes with it, so u1 is no longer
  // found. Find accepts either half: u2 matches as a first one, e3 as a second one, x as neither.
  EXPECT_TRUE(webmail->rorav_uid_provider()->Remove({"e1"}) &&
              webmail->rorav_uid_provider()->Find({"u1", "u2", "e3", "x"}, &found));
  EXPECT_EQ(found, (std::set<std::string>{"u2", "e3"}));

  AccountStorage* pop = AddAccount(entity::kPop);
  std::unordered_set<std::string> uids;
  EXPECT_TRUE(pop->pop_uid_provider()->InsertUid("a", 0) && pop->pop_uid_provider()->Insert({"a", "b"}, 0) &&
              pop->pop_uid_provider()->GetAllUids(&uids));
  EXPECT_EQ(uids, (std::unordered_set<std::string>{"a", "b"}));

  std::vector<ScheduledMail> scheduled;
  EXPECT_TRUE(pop->schedule_mail_provider()->Set(4, 1) && pop->schedule_mail_provider()->Set(4, 2) &&
              pop->schedule_mail_provider()->GetAll(&scheduled));
  ASSERT_EQ(scheduled.size(), 1u);
  EXPECT_EQ(scheduled[0].time, 2);

  std::vector<entity::Automator> automators = {{.MailId = 1, .Param = "p"}, {.MailId = 2}}, read;
  // Save fills in the ids, so automators[1].Id can be used for the removal that follows.
  ASSERT_TRUE(pop->automator_provider()->Save(&automators));
  EXPECT_TRUE(pop->automator_provider()->Remove(automators[1].Id) && pop->automator_provider()->Load(0, 10, &read));
  ASSERT_EQ(read.size(), 1u);
  EXPECT_EQ(read[0].Param, "p");
}

TEST_F(SmallProvidersTest, MeetingsAndAnswers) {
  CalendarReplyProvider* replies = AddAccount(entity::kImap)->calendar_reply_provider();
  const int64_t now = platform::NowSeconds();
  bool stored = false;
  const auto save = [&](int sequence, int64_t time) {
    return replies->SaveUpdateIfNewer(
        {.CalUid = "u", .MailTime = time, .CorrespondSequence = sequence, .EndTime = now - 5}, &stored);
  };
  EXPECT_FALSE(replies->SaveUpdateIfNewer({}, &stored));
  // The sequence decides before the time: after (1, 100) the same pair is not stored again, (0,
  // 200) loses although it is later, and (2, 50) wins although it is earlier.
  EXPECT_TRUE(save(1, 100) && stored);
  EXPECT_TRUE(save(1, 100) && !stored);
  EXPECT_TRUE(save(0, 200) && !stored);
  EXPECT_TRUE(save(2, 50) && stored);
  const CalendarReply reply{.ReplyTime = 10, .Uid = "u", .Sequence = 2, .Replyer = "a@example.com"};
  std::vector<CalendarReply> all;
  EXPECT_TRUE(replies->AddReplyIfAbsent(reply) && replies->AddReplyIfAbsent(reply) &&
              replies->GetReplies("u", 2, &all));
  EXPECT_EQ(all.size(), 1u);
  MeetingStat stat;
  // The meeting ended five seconds ago, so the purge takes it. The list still holds one answer
  // from the call above, which GetReplies has to clear. GetUpdate succeeds for a meeting that is
  // gone and leaves the end at 0.
  EXPECT_TRUE(replies->PurgeExpired() && replies->GetReplies("u", 2, &all) && replies->GetUpdate("u", &stat));
  EXPECT_TRUE(all.empty());
  EXPECT_EQ(stat.EndTime, 0);
}

// With an index that only notes what it learns.
TEST_F(SmallProvidersTest, TheIndexLearnsWhatIsQueued) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const int64_t account_id = storage->account().id;
  const auto add = [&](const std::string& mailbox) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = mailbox;
    EXPECT_TRUE(SaveMail(storage, mail));
    return mail;
  };
  const auto first = add("INBOX"), temporary = add(GetLocalTempMailboxId(storage->account())), second = add("INBOX");
  ASSERT_TRUE(storage->search_provider()->DeleteMail(99));

  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  std::mutex lock;
  std::map<int64_t, bool> index;  // whether the mail is in it
  bool works = true;
  // Returning false stands for an index that failed. An item without a mail is one to take out,
  // noted as false: mail 99 and the mail in the temporary mailbox come that way.
  const auto apply = [&](const std::vector<SearchStorage::Item>& items) {
    std::lock_guard guard(lock);
    for (const SearchStorage::Item& item : items) index[item.mail_id] = item.mail != nullptr;
    return works;
  };
  const auto wait_for = [&](const std::map<int64_t, bool>& expected) {
    const auto is_there = [&] {
      std::lock_guard guard(lock);
      return index == expected;
    };
    EXPECT_TRUE(test::RunUntil(is_there));
  };
  shared::PostTaskToDb([&] { GetSearchProvider(account_id)->StartIndexing(apply, true); });
  wait_for(
      {{first->meta->LocalId, true}, {temporary->meta->LocalId, false}, {second->meta->LocalId, true}, {99, false}});

  std::atomic<int> answers = 0;
  // The mail is recycled before it is queued, so it arrives as an item without a mail and its
  // entry turns from true to false.
  shared::PostTaskToDb([&] {
    storage->mailmeta_provider()->RecycleMail(first->meta->LocalId);
    storage->search_provider()->IndexMailMetas({first->meta}, [&] { ++answers; });
  });
  EXPECT_TRUE(test::Becomes([&] { return answers.load(); }, 1));
  EXPECT_FALSE(index[first->meta->LocalId]);

  // A failure leaves the queue for the next start, and nobody waits for ever.
  shared::PostTaskToDb([&] {
    works = false;
    storage->search_provider()->IndexMailMetas({second->meta}, [&] { ++answers; });
  });
  EXPECT_TRUE(test::Becomes([&] { return answers.load(); }, 2));
  // apply notes items even when it reports a failure, so the old entries have to go before the
  // next wait compares the whole map.
  index.clear();
  works = true;
  shared::PostTaskToDb([&] { GetSearchProvider(account_id)->StartIndexing(apply, false); });
  wait_for({{second->meta->LocalId, true}});
  // Before the locals go out of scope: apply holds lock, index and works by reference.
  shared::ThreadManager::GetInstance()->Stop();
}

}  // namespace
}  // namespace storage
