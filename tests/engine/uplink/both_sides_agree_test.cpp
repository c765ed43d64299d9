/*
 * Lets client processes make random changes to mails, kills them at arbitrary moments and then
 * checks that the store and the server hold the same mails. One process fills the account, and
 * eight more work on the same profile one after the other. Afterwards the test starts a client of
 * its own, lists both folders and replays what is queued. The file "deleted" in the profile
 * outlives the killed processes and tells which mails may be missing.
 */
#include <fstream>
#include <random>

#include "engine/uplink/sync_mail.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

class BothSidesAgreeTest : public UplinkFixture {
 protected:
  static constexpr int kMails = 26;

  // A user who never rests. What he deletes he notes first.
  void Work(test::Client& client, int seed) {
    std::minstd_rand random(seed);
    client.StartBackgroundWorks();
    for (;;) {
      entity::MailMetas mails = client.ReadStoredMails(account_, "INBOX");
      const entity::MailMetas others = client.ReadStoredMails(account_, "Work");
      mails.insert(mails.end(), others.begin(), others.end());
      const entity::MailMetaPtr mail = mails.at(random() % mails.size());
      switch (random() % 12) {
        case 0:
        case 1:
          SyncMail::MarkRead({mail});
          break;
        case 2:
          SyncMail::MarkUnread({mail});
          break;
        case 3:
        case 4:
          SyncMail::MarkFlagged({mail});
          break;
        case 5:
          SyncMail::MarkUnflagged({mail});
          break;
        case 6:
          // At least 14 of the 26 mails must be there, so 13 remain, and random() % mails.size()
          // above does not divide by zero. With the second draw a deletion comes about once in 48
          // steps.
          if (random() % 4 != 0 || mails.size() <= kMails / 2) break;  // else none is left to work on and to check
          std::ofstream(profile_ / "deleted", std::ios::app) << mail->Subject << std::flush;
          SyncMail::DeleteMails({mail});
          break;
        case 7:
          ListNewMails(cache::GetMailboxById(account_, "Work"), {}, kAllMails, 2, {});
          break;
        default:
          MarkMoved({mail}, mail->Mailbox == "Work" ? "INBOX" : "Work");
      }
      client.TellStep();
      // The condition never holds, so this just keeps the loop running until the limit is over,
      // and a kill can hit work that is half done.
      test::RunUntil([] { return false; }, static_cast<int>(random() % 20));
    }
  }
};

TEST_F(BothSidesAgreeTest, WhateverIsKilledMeanwhile) {
  std::string subjects;
  for (int i = 0; i < kMails; ++i) subjects += static_cast<char>('a' + i);
  // 25 letters are left to deliver. With the one in Work each letter from a to z exists once,
  // which the count at the end builds on.
  std::erase(subjects, 'w');  // lies in the other folder
  // All in processes of their own: this one must not have threads when it starts them.
  {
    test::ClientProcess process(profile_.path(), [&](test::Client& client) {
      for (const char subject : subjects) server_.Deliver(kUser, "INBOX", MakeMessage({subject}));
      const int64_t account = client.AddIMAPAccount(server_, kUser, "secret");
      for (const char* const folder : {"INBOX", "Work"}) {
        const auto listed = client.Expect<ListMailCallback>();
        ListNewMails(cache::GetMailboxById(account, folder), {}, kAllMails, 2, listed);
        listed.Wait();
      }
    });
    ASSERT_TRUE(process.Wait());
  }
  // The account was added in another process, so its id has to be set by hand here.
  account_ = 1;
  std::minstd_rand random(std::random_device{}());
  for (int round = 0; round < 8; ++round) {
    const int seed = static_cast<int>(random());
    test::ClientProcess process(profile_.path(), [&](test::Client& client) { Work(client, seed); });
    ASSERT_TRUE(process.WaitForSteps(10 + static_cast<int>(random() % 20)));
    // The four odd rounds also work without a server, and may be killed as soon as it is back,
    // with changes still waiting.
    if (round % 2 == 1) {
      server_.Stop();
      ASSERT_TRUE(process.WaitForSteps(static_cast<int>(random() % 10)));
      server_.Start();
      ASSERT_TRUE(process.WaitForSteps(static_cast<int>(random() % 10)));
    }
    process.Kill();
  }

  Restart();
  client_->StartBackgroundWorks();
  List("INBOX");
  List("Work");
  EXPECT_TRUE(IsReplayed());
  // Lists once more now that the queue is empty, so that a mail brought back or doubled by the
  // first replay would show.
  List("INBOX");
  List("Work");
  EXPECT_TRUE(IsReplayed());
  std::string kept;
  for (const char* const folder : {"INBOX", "Work"}) {
    EXPECT_EQ(Stored(folder), OnServer(folder)) << folder;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, folder)) kept += mail->Subject;
  }
  const std::string deleted = test::ReadText(profile_ / "deleted");
  for (char subject = 'a'; subject < 'a' + kMails; ++subject) {
    // Each mail adds one letter to kept: 2 would be a mail doubled by a move, 0 a lost one.
    const auto count = std::ranges::count(kept, subject);
    // The client may have been killed between the note and the deletion.
    EXPECT_TRUE(count == 1 || (count == 0 && deleted.contains(subject))) << subject << " in " << kept;
  }
}

}  // namespace
}  // namespace qx
