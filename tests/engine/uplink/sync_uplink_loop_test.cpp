/*
 * Tests in which order and in what batches the uplink loop sends queued changes, and how it goes
 * on after errors. ScriptedLoop takes the place of a server: it logs each batch and answers with
 * success, or with the verdict scripted for a bad mail in it. The tests put changes into the queue
 * of account 1, which the loop reads, run passes and compare the logs.
 */
#include "engine/uplink/sync_uplink_loop.h"

#include <gtest/gtest.h>

#include "model/cache/pending_mail_set.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/run_loop.h"
#include "protocol/base/error_code.h"
#include "storage/mail/sync_provider.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

constexpr entity::AccountKey kAccount{1, entity::kImap};

// Its server takes everything but the changes of some mails.
class ScriptedLoop final : public SyncUplinkLoop {
 public:
  using SyncUplinkLoop::Verdict;
  ScriptedLoop() : SyncUplinkLoop(kAccount, 2) {}
  std::map<int64_t, Verdict> bad_mails;
  std::string log;  // "read:3" and the like, by the number of mails
  bool silent = false;

 private:
  // Answers within the call, so a whole pass is over when Start returns. With silent set nobody is
  // answered and the pass stays open until Abort.
  void Answer(const std::string& what, const DoneCallback& done) {
    const auto bad = std::ranges::find_if(
        batch(), [&](const entity::SyncInfo& change) { return bad_mails.contains(change.MailId); });
    log += what + ":" + std::to_string(batch().size()) + " ";
    if (silent) return;
    if (bad == batch().end()) return done(nullptr);
    // Set before done is called, because the loop may ask Judge from within it, and bad points
    // into a batch that may change then.
    verdict_ = bad_mails[bad->MailId];
    done(shared::MakeNetError(1, "test", ""));
  }
  Verdict Judge(const shared::ErrorPtr&) const override { return verdict_; }
  void DoMarkRead(bool unread, DoneCallback done) override { Answer(unread ? "unread" : "read", done); }
  void DoMarkStar(bool star, DoneCallback done) override { Answer(star ? "star" : "unstar", done); }
  void DoMoveMails(const std::string& target, DoneCallback done) override { Answer(target, done); }
  void DoDeleteMails(DoneCallback done) override { Answer("delete", done); }
  void DoSaveDrafts(DoneCallback done) override { Answer("draft", done); }
  void DoMarkReplied(DoneCallback done) override { Answer("replied", done); }

  Verdict verdict_ = Verdict::kRefused;
};

class SyncUplinkLoopTest : public testing::Test {
 protected:
  void Queue(entity::SyncType type, int64_t mail, const std::string& mailbox = "a", const std::string& target = {}) {
    GetQueue()->AddAll({{.account_id = 1,
                         .MailId = mail,
                         .RemoteId = std::to_string(mail),
                         .Mailbox = mailbox,
                         .MailboxDest = target,
                         .Type = type}});
  }
  static std::shared_ptr<storage::SyncCache> GetQueue() {
    return storage::SyncCacheManager::GetInstance()->GetOrCreateCache(1);
  }
  // What one pass does.
  std::string Run() {
    loop_.log.clear();
    int ended = 0;
    loop_.Start([&] { ++ended; });
    // The callback must have come exactly once, and before Start returned.
    EXPECT_EQ(ended, 1);
    return loop_.log;
  }

  // Members are destroyed in reverse order, so the loop goes before the two it runs on.
  platform::ExitManager exit_manager_;
  platform::PlainLoop tasks_;
  ScriptedLoop loop_;
};

TEST_F(SyncUplinkLoopTest, BatchesInTheOrderOfTheUser) {
  EXPECT_EQ(Run(), "");
  // A batch takes up to 100 mails, so 250 make 100, 100 and 50. Another mailbox or another target
  // begins a new batch, and drafts go one by one.
  for (int mail = 1; mail <= 250; ++mail) Queue(entity::kReadMail, mail);
  Queue(entity::kReadMail, 251, "b");
  Queue(entity::kMoveMail, 252, "a", "x");
  Queue(entity::kMoveMail, 253, "a", "y");
  for (const int64_t draft : {254, 255}) Queue(entity::kSaveDraft, draft);
  // A type that the loop does not know is passed over without a call. It must not hold up the
  // deletion behind it, nor be left for the second run.
  Queue(entity::SyncType{99}, 256);
  Queue(entity::kDeleteMail, 257);
  EXPECT_EQ(Run(), "read:100 read:100 read:50 read:1 x:1 y:1 draft:1 draft:1 delete:1 ");
  EXPECT_EQ(Run(), "");
}

TEST_F(SyncUplinkLoopTest, AFailureEndsThePassAndARefusalDoesNot) {
  Queue(entity::kStarMail, 1);
  Queue(entity::kReadMail, 2);
  loop_.bad_mails[1] = ScriptedLoop::Verdict::kUnreachable;
  // Five passes are more than the three after which a failing change lets others pass. An
  // unreachable server does not count towards that, so mail 2 keeps waiting.
  for (int pass = 0; pass < 5; ++pass) EXPECT_EQ(Run(), "star:1 ");
  loop_.bad_mails[1] = ScriptedLoop::Verdict::kRefused;
  EXPECT_EQ(Run(), "star:1 read:1 ");
}

TEST_F(SyncUplinkLoopTest, AChangeThatAlwaysFailsLetsTheOthersPass) {
  for (int mail = 1; mail <= 4; ++mail) Queue(entity::kReadMail, mail);
  Queue(entity::kDeleteMail, 2);
  Queue(entity::kStarMail, 5);
  loop_.bad_mails[2] = ScriptedLoop::Verdict::kFailed;
  // The batch of four fails and is split: mail 1 passes, mail 2 fails alone and ends the pass.
  // Mails 3 and 4 wait.
  EXPECT_EQ(Run(), "read:4 read:1 read:1 ");
  EXPECT_EQ(Run(), "read:1 ");
  EXPECT_EQ(Run(), "read:1 read:1 read:1 star:1 ");  // the third time, then those behind it
  Queue(entity::kStarMail, 6);
  // Mail 2 now fails without holding up the star of mail 6. Its own deletion still waits behind
  // it, since changes to one mail must keep their order.
  EXPECT_EQ(Run(), "read:1 star:1 ");
  loop_.bad_mails.clear();
  // Once the server takes mail 2, both of its changes go out in the order in which they were
  // queued.
  EXPECT_EQ(Run(), "read:1 delete:1 ");
}

TEST_F(SyncUplinkLoopTest, EverybodyIsAnsweredWhenTheAccountGoes) {
  Queue(entity::kSaveDraft, 1);
  loop_.silent = true;
  int ended = 0;
  loop_.Start([&] { ++ended; });
  // Comes while the first pass is still open. Its callback has to be kept and answered as well.
  loop_.Start([&] { ++ended; });
  EXPECT_EQ(ended, 0);
  // The draft counts as pending while it is on its way. Abort must release it, or it would stay so
  // for good.
  EXPECT_TRUE(PendingMailSet::GetInstance()->Contains({1, 1}));
  loop_.Abort();
  EXPECT_EQ(ended, 2);
  EXPECT_FALSE(PendingMailSet::GetInstance()->Contains({1, 1}));
}

}  // namespace
}  // namespace qx
