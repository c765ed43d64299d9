/*
 * Tests moves of mails that can be taken back for a while. A move made with Begin shows in the
 * store at once, one made with Note leaves the mails in their folder at first; the server hears of
 * either later. The tests end a move, take it back or restart the client in between, and then
 * compare Stored with OnServer. After a restart LongChange::GoOn carries out what was left.
 */
#include "engine/uplink/revocable_move.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>

#include "engine/uplink/sync_mail.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/engine_harness/local_folder.h"
#include "tests/support/becomes.h"

namespace {

class FullDisk {  // no file of this process can grow
 public:
  FullDisk() {
    // A write beyond the limit raises SIGXFSZ, which ends the process by default. Ignored, it lets
    // the write fail with an error that the storage has to cope with.
    signal(SIGXFSZ, SIG_IGN);
    getrlimit(RLIMIT_FSIZE, &old_);
    // Just the soft limit drops to 0. The hard one stays, since a process without privileges could
    // not raise it again in the destructor.
    const rlimit full = {0, old_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &old_); }

 private:
  rlimit old_;
};

class RevocableMoveTest : public qx::UplinkFixture {
 protected:
  // Gives null when the folder has no such mail, so callers that use the result directly need the
  // mail to be there.
  entity::MailMetaPtr Find(const std::string& mailbox, const std::string& subject) {
    const entity::MailMetas mails = client_->ReadStoredMails(account_, mailbox);
    const auto mail = std::ranges::find(mails, subject, &entity::MailMeta::Subject);
    return mail == mails.end() ? nullptr : *mail;
  }
  std::unique_ptr<qx::RevocableMove> Move(const std::string& subject, bool only_note) {
    const entity::MailMetaPtr mail = Find("INBOX", subject);
    if (!only_note) return qx::RevocableMove::Begin({mail}, "Work");
    return qx::RevocableMove::Note(qx::LongChange(account_, entity::kMoveMail, "Work",
                                                  [id = mail->LocalId] { return std::vector{id}; }, {"INBOX"}));
  }
};

TEST_F(RevocableMoveTest, TheServerHearsOfItAtItsEndAndOfTheRestAtOnce) {
  Start("ab");
  const auto move = Move("a", false);
  EXPECT_EQ(Stored("Work"), "a w.");
  // A change to another mail must not wait for the open move: b gets its star on the server while
  // a still lies in the inbox there.
  qx::SyncMail::MarkFlagged({Find("INBOX", "b")});
  Replay();
  EXPECT_EQ(OnServer("INBOX"), "a b*");
  move->End();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "a w.");
}

TEST_F(RevocableMoveTest, WhatIsTakenBackIsAsItWasButForWhatTheUserDidToItSince) {
  Start("ab");
  // The mail must come back under the id that the server knows, or later changes would not find it
  // there.
  const std::string remote_id = Find("INBOX", "a")->RemoteId;
  for (const bool only_note : {false, true}) {
    const auto move = Move("a", only_note);
    // A dot after a subject means read, a star flagged. In the second round a is still read from
    // the first, hence "a. b".
    EXPECT_EQ(Stored("INBOX"), only_note ? "a. b" : "b");
    if (!only_note) qx::SyncMail::MarkRead({Find("Work", "a")});
    move->TakeBack();
    EXPECT_TRUE(IsReplayed());
    EXPECT_EQ(Stored("INBOX"), "a. b");
    EXPECT_EQ(Find("INBOX", "a")->RemoteId, remote_id);
    EXPECT_EQ(OnServer("INBOX"), "a. b");
    EXPECT_EQ(OnServer("Work"), "w.");
  }
  // Both moves were taken back, so nothing may be left to go on with. A forgotten note would bring
  // a to Work now, or hold up the star that follows.
  qx::LongChange::GoOn(account_);
  qx::SyncMail::MarkFlagged({Find("INBOX", "b")});  // behind it
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX"), "a. b*");
}

TEST_F(RevocableMoveTest, UnreadMailsCountWhereTheyGoAlsoWhileThatCanBeTakenBack) {
  Start("ab");
  std::map<std::string, int> unread;
  notify::MailNotificationDelegate observer;
  observer.OnUnreadCountChanged = [&](const entity::Mailbox& mailbox, int count) { unread[mailbox.Id] = count; };
  const auto counts = [&](int inbox, int work) {
    return test::RunUntil([&] { return unread["INBOX"] == inbox && unread["Work"] == work; });
  };
  // With a and b unread and w read the counts are 2 and 0, then 1 and 1 during the move. A noted
  // move counts the same, although the mail has not changed its folder yet.
  for (const bool only_note : {false, true}) {
    const auto move = Move("a", only_note);
    EXPECT_TRUE(counts(1, 1)) << only_note;
    move->TakeBack();
    EXPECT_TRUE(counts(2, 0)) << only_note;
  }
}

TEST_F(RevocableMoveTest, OnlyTheLastOfSeveralMovesIsTakenBack) {
  Start("a");
  const auto first = Move("a", false);
  qx::MarkMoved({Find("Work", "a")}, "INBOX");
  const auto last = Move("a", false);
  last->TakeBack();
  // The first move was overtaken by the later ones. Its end must not send a to Work again, on
  // either side.
  first->End();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX") + "|" + Stored("Work"), "a|w.");
  EXPECT_EQ(OnServer("INBOX") + "|" + OnServer("Work"), "a|w.");
}

TEST_F(RevocableMoveTest, AMailGoesBackToWhereItWasWhateverTheWindowThoughtOfIt) {
  Start("a");
  // Read before the move to Work, so the folder to go back to has to come from the store: a is
  // expected in Work afterwards, not in the inbox.
  const entity::MailMetaPtr opened = Find("INBOX", "a");
  qx::MarkMoved({opened}, "Work");
  const auto move = qx::RevocableMove::Begin({opened}, "Trash");
  EXPECT_EQ(Stored("Trash"), "a");
  move->TakeBack();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX") + "|" + Stored("Work") + "|" + Stored("Trash"), "|a w.|");
  EXPECT_EQ(OnServer("INBOX") + "|" + OnServer("Work") + "|" + OnServer("Trash"), "|a w.|");
}

TEST_F(RevocableMoveTest, AMailStaysInSightWhenItsFolderIsGoneBeforeItIsTakenBack) {
  Start("a");
  const auto move = qx::RevocableMove::Begin({Find("Work", "w")}, "INBOX");
  EXPECT_TRUE(client_->OnDb([this] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
    entity::Mailbox work;
    return storage->mailbox_provider()->GetMailbox("Work", &work) && storage->RemoveMailbox(work);
  }));
  // Work no longer exists, so w has to stay in the inbox instead of going back to a folder that
  // nobody can open.
  move->TakeBack();
  EXPECT_EQ(Stored("INBOX"), "a w.");
}

TEST_F(RevocableMoveTest, AMailStaysWhereItIsWhenThereIsNoRoomToTakeItBack) {
  Start("a");
  const auto move = Move("a", false);
  // An empty task that waits for the database work queued before it. The move has to be written
  // before the disk is full.
  client_->OnDb([] { return true; });
  {
    const FullDisk disk;
    move->TakeBack();
    // Waits again, so that the attempt to take the mail back fails while the limit still holds.
    client_->OnDb([] { return true; });
  }
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("INBOX") + "|" + Stored("Work"), "|a w.");
  EXPECT_TRUE(test::Becomes([this] { return OnServer("Work"); }, "a w.")) << "it is told as it is";
}

TEST_F(RevocableMoveTest, AFolderThatIsOnlyHereIsMadeForWhatTheLastRunHasMovedThere) {
  Start("a");
  EXPECT_TRUE(test::StoreLocalFolder(client_.get(), account_, "Mine"));
  const auto move = qx::RevocableMove::Note(qx::LongChange(
      account_, entity::kMoveMail, "Mine", [id = Find("INBOX", "a")->LocalId] { return std::vector{id}; }));
  // The note must have reached the database, or the next run would find nothing to go on with.
  client_->OnDb([] { return true; });
  Restart();
  qx::LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([this] { return OnServer("INBOX"); }, testing::IsEmpty()));
  EXPECT_EQ(OnServer("Mine"), "a");
}

TEST_F(RevocableMoveTest, ItHappensAlsoWhenTheClientEndsBefore) {
  Start("ab");
  // One move is begun and one just noted, and neither is ended or taken back. Both have to be
  // found in the profile by the next run.
  const auto moved = Move("a", false), noted = Move("b", true);
  client_->OnDb([] { return true; });
  Restart();
  qx::LongChange::GoOn(account_);
  EXPECT_TRUE(test::Becomes([this] { return Stored("Work"); }, "a b w."));
  EXPECT_TRUE(test::Becomes([this] { return OnServer("Work"); }, "a b w."));
}

}  // namespace
