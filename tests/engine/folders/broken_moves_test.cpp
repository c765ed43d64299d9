/*
 * Puts a relay between the mail client and the IMAP server, lets it spoil or delay one command,
 * and checks that changes of mails still come out right on the server and in the store. The usual
 * order is to fill the folders, Start the client at the relay's port, Arm a fault, change mails,
 * Repair the relay and Replay what is queued. Folders are compared as strings of one-letter
 * subjects, with * for a star and . for a read mail; w is in Work from the start.
 */
#include <filesystem>

#include "engine/downlink/downlink_service.h"
#include "engine/folders/folder_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/uplink/uplink_service.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"

namespace qx {
namespace {

using Fault = test::IMAPRelay::Fault;

// Mails of one size and date: only their text tells them apart. message_id "": it has none.
std::string MakeTwin(const std::string& subject, const std::string& message_id) {
  return "From: bert@example.org\r\nSubject: " + subject + "\r\n" +
         (message_id.empty() ? "" : "Message-ID: <" + message_id + ">\r\n") + "\r\nHello\r\n";
}

// One way for a batch of moves to break. The hidden capabilities decide which commands the client
// can use: without MOVE it has to copy, mark as deleted and expunge, and can be cut off after each
// of these steps.
struct Case {
  const char* name;
  std::vector<std::string> hidden;  // capabilities
  Fault fault;
};

// GoogleTest finds this by its name and signature and shows the case by name when a test fails,
// instead of the bytes of the struct.
void PrintTo(const Case& test, std::ostream* out) {
  *out << test.name;
}

class BrokenMovesTest : public UplinkFixture, public testing::WithParamInterface<Case> {
 protected:
  // The relay is a member of this class and dies before the members of the base, so the client
  // that is connected to it has to go first.
  ~BrokenMovesTest() override { client_.reset(); }

  void Deliver(const std::string& folder, const std::string& message) {
    server_.Deliver(kUser, folder, message);
    // A Maildir has the INBOX in its root and Work in "/.Work", with fresh arrivals in "new". The
    // server takes the date of a message from the time of its file, so equal times leave twins
    // without a difference in date.
    for (const auto& file : std::filesystem::directory_iterator(server_.mail_folder(kUser) +
                                                                (folder == "INBOX" ? "" : "/." + folder) + "/new")) {
      std::filesystem::last_write_time(file, date_);
    }
  }
  // In one batch, which goes wrong.
  void MoveToWork(const std::string& subjects) {
    std::vector<entity::SyncInfo> moves;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
      // Looks for the subject as a piece of the string, which does for subjects of one letter:
      // "anost" picks a, n, o, s and t and leaves b.
      if (!subjects.contains(mail->Subject)) continue;
      moves.push_back(
          storage::MakeMoveSyncInfo({account_, entity::kImap}, mail->LocalId, mail->RemoteId, "INBOX", "Work"));
    }
    // Armed before anything is queued, or the command could pass the relay unharmed.
    relay_.Arm(GetParam().fault);
    SyncUplinkService().QueueStar(account_, 2, moves);
    ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
    Replay();
  }
  void ExpectOnBothSides(const std::string& inbox, const std::string& work) {
    // First what is left in the queue has to reach the server, then each folder is listed, so that
    // the store is compared after it has seen the server's final state.
    Replay();
    EXPECT_TRUE(IsReplayed());
    for (const auto& [folder, mails] : {std::pair("INBOX", inbox), {"Work", work}}) {
      List(folder);
      EXPECT_EQ(OnServer(folder), mails);
      EXPECT_EQ(Stored(folder), mails);
    }
  }

  test::IMAPRelay relay_{server_.imap_port(), GetParam().hidden};
  // Taken once for each test, so a mail that is delivered after the move has the same date as
  // those before it.
  const std::filesystem::file_time_type date_ = std::filesystem::file_time_type::clock::now();
};

// Five mails leave the INBOX, and b stays. Then o gets a star, s is deleted and n goes back, all
// before the client can know how the batch ended. A move that is simply repeated would show up as
// a second copy, and a twin taken for its neighbour as a star or a deletion on the wrong letter.
TEST_P(BrokenMovesTest, EachMailArrivesOnceAndKeepsWhatWasDoneToIt) {
  Deliver("INBOX", MakeTwin("n", ""));
  Deliver("INBOX", MakeTwin("o", ""));
  Deliver("INBOX", MakeTwin("s", "same@example.org"));
  Deliver("INBOX", MakeTwin("t", "same@example.org"));
  Start("ab", relay_.port());
  MoveToWork("anost");
  Change("Work", "o", "star");
  Change("Work", "s", "delete");
  Change("Work", "n", "INBOX");
  // The client starts again while the relay is still broken, so it can finish the moves only with
  // what it had stored.
  Restart();
  relay_.Repair();
  ExpectOnBothSides("b n", "a o* t w.");
}

// Here the listing of Work meets the copies on the server before the queue is replayed. It must
// not store them as new mails beside the a and n that were moved there locally.
TEST_P(BrokenMovesTest, AListingThatComesBeforeTheRepetitionDoublesNothing) {
  Deliver("INBOX", MakeTwin("n", ""));
  Start("ab", relay_.port());
  MoveToWork("an");
  Change("Work", "n", "delete");
  Change("Work", "a", "star");
  relay_.Repair();
  List("Work");
  List("INBOX");
  ExpectOnBothSides("b", "a* w.");
}

// A fault with one string loses the answer to that command. A second string takes the place of the
// first on the way to the server: UID MOVE turned into UID COPY leaves the mails in both folders,
// as if the server had stopped halfway. A third string is the answer that the client gets.
const Case kCases[] = {
    {"AnswerLost", {}, {"UID MOVE"}},
    {"ServerEndedBetweenCopyAndExpunge", {}, {"UID MOVE", "UID COPY"}},
    {"ServerFailedBetweenCopyAndExpunge", {}, {"UID MOVE", "UID COPY", "NO [SERVERBUG] Internal error"}},
    {"CopyAnswerLost", {"MOVE"}, {"UID COPY"}},
    {"BrokenBeforeExpunge", {"MOVE"}, {"UID STORE"}},
    {"OldServerCopyAnswerLost", {"MOVE", "UIDPLUS"}, {"UID COPY"}},
    {"OldServerExpungeAnswerLost", {"MOVE", "UIDPLUS"}, {"EXPUNGE"}},
};
INSTANTIATE_TEST_SUITE_P(Faults, BrokenMovesTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

using UndoneMovesTest = BrokenMovesTest;

// Nothing was copied, and the target has what looks like the copies.
TEST_P(UndoneMovesTest, NoOtherMailIsTakenForTheCopy) {
  Deliver("INBOX", MakeTwin("n", ""));
  Deliver("INBOX", MakeTwin("s", "same@example.org"));
  Start("a", relay_.port());
  // Same text as the a that is about to be moved. Since the move copies nothing, both must be in
  // Work at the end, hence "a a".
  Deliver("Work", MakeMessage("a"));  // the very same, there before the move and not listed
  MoveToWork("ans");
  // These come after the failed move and differ from n and s only in their text; t even has the
  // Message-ID of s. If they were taken for the copies, o would get the star and t would be
  // deleted.
  Deliver("Work", MakeTwin("o", ""));
  Deliver("Work", MakeTwin("t", "same@example.org"));
  Change("Work", "s", "delete");
  Change("Work", "n", "star");
  relay_.Repair();
  ExpectOnBothSides("", "a a n* o t w.");
}

// The alias gives this test a suite name of its own, so it runs with these two faults and not with
// kCases, where copies do arise. A search in place of the move or copy changes nothing on the
// server.
INSTANTIATE_TEST_SUITE_P(Faults, UndoneMovesTest,
                         testing::Values(Case{"Server", {}, {"UID MOVE", "UID SEARCH UID"}},
                                         Case{"OldServer", {"MOVE", "UIDPLUS"}, {"UID COPY", "UID SEARCH UID"}}),
                         [](const auto& info) { return info.param.name; });

class SlowServerTest : public UplinkFixture {
 protected:
  // Repaired first, so that no answer is held back any longer while the client shuts down.
  ~SlowServerTest() override {
    relay_.Repair();
    client_.reset();
  }
  test::IMAPRelay relay_{server_.imap_port()};
};

TEST_F(SlowServerTest, AListingBringsNoMailBackThatHasLeftMeanwhile) {
  Start("a", relay_.port());
  // The server moves the mail, but the answer is lost, so the client has a in Work without its new
  // UID.
  relay_.Arm({"UID MOVE"});
  Change("INBOX", "a", "Work");
  Replay();
  relay_.Repair();
  // It finds a message whose UID is not known yet, and is slow to bring it.
  relay_.Arm({.command = "BODYSTRUCTURE", .late = true});
  const auto listed = client_->Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxById(account_, "Work"), {}, kAllMails, 2, listed);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  // The listing already has a in hand when it leaves Work again. Storing the late answer as it is
  // would bring a back as a second mail.
  Change("Work", "a", "INBOX");
  EXPECT_TRUE(IsReplayed());
  relay_.Repair();
  listed.Wait();
  EXPECT_EQ(Stored("Work"), "w.");
  EXPECT_EQ(Stored("INBOX"), "a");
}

// It gets its mark with the end of the one before.
TEST_F(SlowServerTest, AMoveThatFollowsAnotherIsNotRepeatedEither) {
  Start("ab", relay_.port());
  server_.Deliver(kUser, "Work", MakeMessage("b"));  // the very same, there before the move and not listed
  server_.Stop();
  Change("INBOX", "a", "Trash");
  Change("INBOX", "b", "Work");
  Replay();
  // In the INBOX a has UID 1 and b has UID 2, so the first move passes and only the second is
  // turned into a copy.
  relay_.Arm({"UID MOVE 2", "UID COPY 2"});
  server_.Start();
  Replay();
  ASSERT_TRUE(relay_.has_struck());
  Restart();
  relay_.Repair();
  Replay();
  EXPECT_TRUE(IsReplayed());
  // One b was in Work before and one was moved; a repeated copy would make it three.
  EXPECT_EQ(OnServer("INBOX") + "|" + OnServer("Trash") + "|" + OnServer("Work"), "|a|b b w.");
}

TEST_F(SlowServerTest, ADraftThatIsMovedAfterItsUploadBrokeOffIsThereOnce) {
  server_.Deliver(kUser, "Drafts", MakeMessage("x"), true);
  Start("", relay_.port());
  const auto synced = client_->Expect<SyncFoldersCallback>();  // which knows the folder by its name
  SyncFolders(account_, 2, synced);
  synced.Wait();
  const auto mail = std::make_shared<entity::Mail>();
  mail->meta = std::make_shared<entity::MailMeta>();
  mail->meta->account_id = account_;
  mail->meta->account_kind = entity::kImap;
  mail->meta->Subject = "d";
  mail->meta->Froms.mail = kUser;
  mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
  mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>Hello</p>");
  // The upload is cut off, so the client moves a draft of which it does not know whether the
  // server has it.
  relay_.Arm({"APPEND"});
  SaveDraft(false, mail, {}, client_->Expect<WriteMailCallback>());
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  Replay();
  Change("Drafts", "d", "Work");
  relay_.Repair();
  Replay();
  List("Drafts");
  EXPECT_TRUE(IsReplayed());
  List("Work");
  EXPECT_EQ(OnServer("Drafts"), "x.");
  EXPECT_EQ(OnServer("Work"), "d. w.");
  EXPECT_EQ(Stored("Work"), "d. w.");
}

TEST_F(SlowServerTest, AChangeOutlivesAServerThatIsBusyForAMoment) {
  Start("a", relay_.port());
  // The server gets -FLAGS and sets no star, and the client is told to try again. The star at the
  // end can only come from a repetition.
  relay_.Arm({"+FLAGS", "-FLAGS", "NO [INUSE] Try again"});
  Change("INBOX", "a", "star");
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a*");
}

TEST_F(SlowServerTest, AMailThatIsDeletedWhileItsFlagsAreAskedForStopsNothing) {
  Start("ab", relay_.port());
  const entity::Mailbox inbox = cache::GetMailboxById(account_, "INBOX");
  // Marks the mails as read on the server past the client's own changes, so the store learns it
  // only through SyncMailsStatus below.
  auto read = std::make_shared<mail::IMAPStoreFlagsOperation>(CreateReceivingSessionInfo(account_), 3);
  read->SetIndexes(shared::IndexSet::CreateWithRange(shared::MakeFullRange()));
  read->SetFlags(mail::kSeen);
  const auto stored = client_->Expect<mail::IMAPStoreFlagsOperation::Callback>();
  read->SetCallback(stored);
  mail::GetIMAPOperationManager()->Add(read);
  stored.Wait();

  relay_.Arm({.command = "FLAGS RFC822.SIZE)", .late = true});
  const auto synced = client_->Expect<DoneCallback>();
  SyncMailsStatus(inbox, client_->ReadStoredMails(account_, "INBOX"), 2, synced);
  ASSERT_TRUE(test::RunUntil([this] { return relay_.has_struck(); }));
  Change("INBOX", "a", "delete");
  EXPECT_TRUE(IsReplayed());
  relay_.Repair();
  // The answer still speaks of a, which is gone here. That must be no error, and the dot behind b
  // shows that the rest of the answer was used.
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  EXPECT_EQ(Stored("INBOX"), "b.");
}

}  // namespace
}  // namespace qx
