// What another device did is seen here without anybody looking at the folder.
#include <filesystem>

#include "engine/arrival/mail_notification_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/imap/push_service_imap.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Folders are compared as text, Stored for the client and OnServer for the server: the subjects in
// order, * after a flagged mail and . after a read one. So a*. b means that a is flagged and read,
// and b neither.
class InStepTest : public UplinkFixture {
 protected:
  explicit InStepTest(const std::string& settings = {}) : UplinkFixture(settings) {}

  // A poll, until it is over.
  void Poll() {
    auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
    // False makes it an ordinary poll, which looks at all folders; a fetch caused by a push passes
    // true.
    scheduler->StartFetch(account_, false);
    EXPECT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account_); }, 60000));
  }
  // Stops at the first folder that differs and carries both texts, so a failure shows what each
  // side has.
  testing::AssertionResult Agrees() {
    for (const std::string folder : {"INBOX", "Work"}) {
      const std::string here = Stored(folder), there = OnServer(folder);
      if (here != there) return testing::AssertionFailure() << folder << " here: " << here << ", there: " << there;
    }
    return testing::AssertionSuccess();
  }
  bool IsComplete(const std::string& mailbox) {
    // The provider is used on the database thread, not on that of the test.
    return client_->OnDb([&] {
      storage::AgreedStatus agreed;
      storage::GetMailboxProvider(account_)->GetAgreedStatus(mailbox, &agreed);
      return agreed.complete;
    });
  }
  void ExpectPollsToAgree() {
    Start("abcdef");
    Poll();
    ASSERT_TRUE(Agrees());
    // The mails a to f have the UIDs 1 to 6. Elsewhere a is flagged, b and c are read, d is copied
    // to Work, d and e are then removed, and w in Work becomes unread.
    RunElsewhere({"SELECT INBOX", "UID STORE 1 +FLAGS (\\Flagged)", "UID STORE 2,3 +FLAGS (\\Seen)", "UID COPY 4 Work",
                  "UID STORE 4:5 +FLAGS (\\Deleted)", "EXPUNGE", "SELECT Work", "UID STORE 1 -FLAGS (\\Seen)"});
    Change("INBOX", "a", "read");  // its server has yet to learn it
    Change("INBOX", "f", "Work");
    // The server may still have the older state here, and this poll must not undo the two local
    // changes with it. Once they are replayed, the next poll has both: a is flagged from there and
    // read from here, and f is in Work beside the copy of d.
    Poll();
    EXPECT_TRUE(IsReplayed());
    Poll();
    EXPECT_TRUE(Agrees());
    EXPECT_EQ(Stored("INBOX"), "a*. b. c.");
    EXPECT_EQ(Stored("Work"), "d f w");
    // A new client has just what was stored to compare with. Taking the flag from a and removing
    // c, UID 3, must leave a. b.
    Restart();
    RunElsewhere({"SELECT INBOX", "UID STORE 1 -FLAGS (\\Flagged)", "UID STORE 3 +FLAGS (\\Deleted)", "EXPUNGE"});
    Poll();
    EXPECT_EQ(Stored("INBOX"), "a. b.");
  }
  void ExpectPushToBring(const std::vector<std::string>& hidden, const std::string& work) {
    // The relay keeps the capabilities named in hidden from the client.
    relay_.emplace(server_.imap_port(), hidden);
    Start("a", relay_->port());
    Poll();
    // Both folders get a new mail, but the fetch below is that of a push. The inbox must have it
    // in either case; for the other folder the caller says what to expect.
    for (const char* folder : {"INBOX", "Work"}) server_.Deliver(kUser, folder, MakeMessage("x"));
    auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
    scheduler->StartFetch(account_, true);
    EXPECT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account_); }, 60000));
    EXPECT_EQ(Stored("INBOX"), "a x");
    EXPECT_EQ(Stored("Work"), work);
  }

  std::optional<test::IMAPRelay> relay_;
};

TEST_F(InStepTest, APollSeesAllThatOthersDid) {
  ExpectPollsToAgree();
  EXPECT_TRUE(IsComplete("INBOX"));
}

// The setting replaces the capabilities that Dovecot announces, so extensions such as CONDSTORE
// are missing and the same changes must be found without them.
class WithoutCountedChangesTest : public InStepTest {
 protected:
  WithoutCountedChangesTest() : InStepTest("imap_capability = IMAP4rev1 UIDPLUS") {}
};

TEST_F(WithoutCountedChangesTest, APollSeesAllThatOthersDid) {
  ExpectPollsToAgree();
}

TEST_F(InStepTest, FoldersComeAndGoWithAPoll) {
  Start("a");
  Poll();
  bool listed = false;  // a poll goes on with the folders when it is over
  SyncFolders(account_, 1, [&](int64_t, const entity::Mailboxes&, const shared::ErrorPtr&) { listed = true; });
  ASSERT_TRUE(test::RunUntil([&] { return listed; }));
  // The mail w moves to the new folder before its old one is deleted, and UNSELECT leaves Work
  // first, so that it is not deleted while open.
  RunElsewhere({"CREATE Letters", "SELECT Work", "UID MOVE 1 Letters", "UNSELECT", "DELETE Work"});
  Poll();
  const auto has_followed = [this] {
    return cache::GetMailboxById(account_, "Letters").Selectable && Stored("Work").empty();
  };
  EXPECT_TRUE(test::RunUntil(has_followed, 10000));
}

TEST_F(InStepTest, AllNewMailsComeWithTheirTexts) {
  Start("a");
  Poll();
  std::vector<std::string> commands;  // a mail laid into the server's folder may be seen a second later only
  for (const std::string folder : {"INBOX", "Work"}) {
    // The letters b to m make twelve mails, thirteen for each folder with the one from Start.
    for (char subject = 'b'; subject < 'n'; ++subject) {
      const std::string mail = MakeMessage({subject});
      // The + in {n+} marks a literal that is sent without waiting for the server to agree, so
      // command and mail can go out as one string. The number must be the size of the mail in
      // bytes.
      commands.push_back("APPEND " + folder + " (\\Seen) {" + std::to_string(mail.size()) + "+}\r\n" + mail);
    }
  }
  RunElsewhere(commands);
  Poll();
  const auto has_texts = [this] {
    for (const std::string folder : {"INBOX", "Work"}) {
      const entity::MailMetas mails = client_->ReadStoredMails(account_, folder);
      if (mails.size() != 13 || std::ranges::any_of(mails, [](const auto& mail) { return !mail->Summary; }))
        return false;
    }
    return true;
  };
  EXPECT_TRUE(test::RunUntil(has_texts, 20000)) << Agrees().message();
}

TEST_F(InStepTest, AMailThatComesBehindTheListingIsNotForgotten) {
  test::IMAPRelay relay(server_.imap_port());
  Start("a", relay.port());
  Poll();
  Poll();
  ASSERT_TRUE(Agrees());
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  // The relay holds the poll up at this command until Repair, and has_struck tells when it has got
  // there.
  relay.Arm({.command = "UID SEARCH", .late = true});
  auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
  scheduler->StartFetch(account_, false);
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  // The search may have been answered without y, which must still be fetched. It may come after
  // the poll is over, hence the waiting comparison at the end.
  server_.Deliver(kUser, "Work", MakeMessage("y"));
  relay.Repair();
  EXPECT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account_); }, 60000));
  EXPECT_TRUE(test::Becomes([&] { return Stored("Work"); }, "w. x y"));
}

TEST_F(InStepTest, AFolderThatTakesLongKeepsNoOtherWaiting) {
  relay_.emplace(server_.imap_port());
  Start("a", relay_->port());
  Poll();
  Restart();  // no connection has the folder open
  const std::string mail = MakeMessage("x"), append = " {" + std::to_string(mail.size()) + "+}\r\n" + mail;
  RunElsewhere({"APPEND INBOX" + append, "APPEND Work" + append});
  // Takes hold because of the restart: with the inbox still open on a connection, there might be
  // no SELECT to hold up.
  relay_->Arm({.command = "SELECT \"INBOX\"", .late = true});
  auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
  scheduler->StartFetch(account_, false);
  // Work has to be complete while the inbox is still held up. The next two checks prove that it
  // really was, or a quick poll would pass as well.
  EXPECT_TRUE(test::Becomes([&] { return Stored("Work"); }, "w. x"));
  EXPECT_TRUE(test::RunUntil([&] { return relay_->has_struck(); }));
  EXPECT_EQ(Stored("INBOX"), "a");
  relay_->Repair();
  EXPECT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account_); }, 60000));
  EXPECT_TRUE(Agrees());
}

TEST_F(InStepTest, AMailThatComesDuringAPollAndGoesAgainIsNotLeftBehind) {
  relay_.emplace(server_.imap_port());
  Start("a", relay_->port());
  Poll();
  Restart();  // no connection has the folder open
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  relay_->Arm({.command = R"(LIST "" "*" RETURN (STATUS)", .late = true});
  auto* const scheduler = FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>();
  scheduler->StartFetch(account_, false);
  ASSERT_TRUE(test::RunUntil([&] { return relay_->has_struck(); }));
  // Arrives while the list of folders with their numbers is held up, so what is noted for Work may
  // be older than the mails fetched in the same poll.
  server_.Deliver(kUser, "Work", MakeMessage("y"));
  relay_->Repair();
  EXPECT_TRUE(test::RunUntil([&] { return !scheduler->IsRunning(account_); }, 60000));
  ASSERT_EQ(Stored("Work"), "w. x y");
  // After w and x, y has UID 3. Without it the folder has as many mails as before y came, so a
  // client that compared just this number with an old listing would see no change and keep y.
  RunElsewhere({"SELECT Work", "UID STORE 3 +FLAGS (\\Deleted)", "EXPUNGE"});
  Poll();
  EXPECT_EQ(Stored("Work"), "w. x");
}

TEST_F(InStepTest, AServerThatDoesNotTellOfAllFoldersAtOnceIsAskedForEach) {
  test::IMAPRelay relay(server_.imap_port());
  Start("a", relay.port());
  Poll();
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  // The one command for all folders is refused although the server announces it. The same poll
  // must still bring x, by asking folder by folder.
  relay.Arm({.command = R"(LIST "" "*" RETURN (STATUS)", .runs_as = "NONE", .answer = "NO [SERVERBUG] not now"});
  Poll();
  EXPECT_TRUE(relay.has_struck());
  EXPECT_EQ(Stored("Work"), "w. x");
}

TEST_F(InStepTest, APushOfTheInboxBringsOtherFoldersAlong) {
  ExpectPushToBring({}, "w. x");
}

TEST_F(InStepTest, ButNotWhereTheServerWouldHaveToBeAskedForEach) {
  // Without LIST-STATUS a push leaves Work as it was, and the next ordinary poll makes up for it.
  ExpectPushToBring({"LIST-STATUS"}, "w.");
  Poll();
  EXPECT_EQ(Stored("Work"), "w. x");
}

TEST_F(InStepTest, TheInboxFollowsWithinTwoSeconds) {
  Start("abc");
  PushServiceIMAP* const service = PushServiceIMAP::GetInstance();
  // Without this callback a push would start no fetch, and no poll is made after the changes
  // below.
  service->SetPushCallback(
      [](int64_t id) { FlowManager::GetInstance()->Get<MailNotificationFlowScheduler>()->StartFetch(id, true); });
  service->Register(account_);
  Poll();
  test::RunUntil([] { return false; }, 1500);  // the first look is over
  // The rows build on one another. A mail marked as deleted stays as it is here until EXPUNGE
  // removes it, so the third row expects the same text as the second.
  const std::pair<const char*, const char*> cases[] = {{"UID STORE 1 +FLAGS (\\Seen)", "a. b c"},
                                                       {"UID STORE 2 +FLAGS (\\Flagged)", "a. b* c"},
                                                       {"UID STORE 3 +FLAGS (\\Deleted)", "a. b* c"},
                                                       {"EXPUNGE", "a. b*"}};
  for (const auto& [command, expected] : cases) {
    RunElsewhere({"SELECT INBOX", command});
    EXPECT_TRUE(test::Becomes([&] { return Stored("INBOX"); }, expected, 2000)) << command;
  }
}

TEST_F(InStepTest, WhatWaitsForAConnectionGoesWithTheFirstOne) {
  Start("ab");
  Poll();
  server_.Kill();
  Change("INBOX", "a", "star");
  // Waits for the end of each attempt. Attempts that fail must neither lose the change nor queue
  // it again, so one entry is left after three of them.
  for (int click = 0; click < 3; ++click) {
    const auto tried = client_->Expect<std::function<void()>>();
    StartSyncUplinkLoop(account_, 2, tried);
    tried.Wait();
  }
  EXPECT_EQ(CountQueued(), 1u);
  server_.Start();
  // Nothing here asks for the star to be sent again: the connection that the poll makes has to
  // take the waiting change along.
  Poll();
  EXPECT_TRUE(test::Becomes([this] { return CountQueued(); }, 0, 5000));
  EXPECT_EQ(OnServer("INBOX"), "a* b");
}

TEST_F(InStepTest, AFolderThatIsEmptyByMistakeLosesNothing) {
  Start("abc");
  Poll();
  // Dovecot keeps a folder of this kind in a directory with a dot before its name.
  const std::filesystem::path folder = server_.mail_folder(kUser) + "/.Work", aside = folder.string() + "-aside";
  server_.Deliver(kUser, "Work", MakeMessage("x"));
  Poll();
  ASSERT_EQ(Stored("Work"), "w. x");
  server_.Stop();
  std::filesystem::rename(folder, aside);  // its disk is away
  server_.Start();
  // The server now has an empty folder of the same name. Neither the first poll nor the second may
  // take this for the removal of w and x.
  RunElsewhere({"CREATE Work"});
  Poll();
  Poll();
  EXPECT_EQ(Stored("Work"), "w. x");
  server_.Stop();
  // A directory cannot be renamed onto one that is not empty, so the folder created in between has
  // to go first. The server is stopped meanwhile, so it does not see the exchange half done.
  std::filesystem::remove_all(folder);
  std::filesystem::rename(aside, folder);
  server_.Start();
  Poll();
  Poll();
  EXPECT_TRUE(Agrees());
  EXPECT_EQ(Stored("Work"), "w. x");
}

}  // namespace
}  // namespace qx
