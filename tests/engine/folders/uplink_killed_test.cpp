/*
 * Has a child process change mails at random until it is killed, at times with the server dead as
 * well, then lets a new client on the same profile catch up. Both sides must then hold the same
 * mails, with none lost or doubled. The child writes its deletions to files, which outlive it and
 * tell the test which mails may be gone.
 */
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/base/ids.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

// One character for each mail, without w, which the fixture delivers to Work.
constexpr char kMails[] = "abcdefghijklmnopqrstuvxyz0123456789";

// Random changes of a user, while the client or the server is killed again and again.
class UplinkKilledTest : public UplinkFixture {
 protected:
  void Note(const std::string& file, const std::string& subject) {
    std::ofstream(profile_ / file, std::ios::app) << subject;
  }

  // In a process that is going to be killed.
  void ChangeMails(test::Client* client, unsigned seed) {
    client_.reset(client);
    std::mt19937 random(seed);
    const char* const kFolders[] = {"INBOX", "Work"};
    while (true) {
      const int from = random() % 2, what = random() % 12;
      test::RunUntil([] { return false; }, random() % 20);
      const entity::MailMetas mails = client_->ReadStoredMails(account_, kFolders[from]);
      if (mails.empty()) continue;
      const std::string subject = mails[random() % mails.size()]->Subject;
      // Noted before and after: if the process dies in between, the mail may be gone or still
      // there.
      if (what == 0) Note("being deleted", subject);
      // Of the twelve numbers 0 deletes, 1 to 3 star, 4 to 6 mark as read and 7 to 11 move to the
      // other folder.
      Change(kFolders[from], subject, what == 0 ? "delete" : what < 4 ? "star" : what < 7 ? "read" : kFolders[!from]);
      if (what == 0) Note("deleted", subject);
      if (random() % 8 == 0) ListNewMails(cache::GetMailboxById(account_, kFolders[random() % 2]), {}, 0, 2, {});
      client_->TellStep();
    }
  }
};

TEST_F(UplinkKilledTest, BothSidesAgreeInTheEnd) {
  Start(kMails);
  client_.reset();
  const unsigned seed = platform::Random64();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  for (int round = 0; round < 12; ++round) {
    const unsigned process_seed = random();
    test::ClientProcess process(profile_.path(), [&](test::Client& client) { ChangeMails(&client, process_seed); });
    EXPECT_TRUE(process.WaitForSteps(5 + random() % 10));
    usleep(random() % 20000);
    // In rounds 3, 7 and 11 the process has to go on for five steps without a server before it is
    // killed, so changes pile up that a later client must send.
    if (round % 4 != 3) continue;
    server_.Kill();
    EXPECT_TRUE(process.WaitForSteps(5));
    process.Kill();
    server_.Start();
  }

  client_ = std::make_unique<test::Client>(profile_.path());
  for (int pass = 0; pass < 3; ++pass) {  // what comes to light in one folder may have to be done in the other
    for (const char* const mailbox : {"INBOX", "Work"}) List(mailbox);
    Replay();
  }
  EXPECT_TRUE(IsReplayed());
  std::string left;
  for (const char* const mailbox : {"INBOX", "Work"}) {
    const std::string here = Stored(mailbox);
    EXPECT_EQ(here, OnServer(mailbox)) << mailbox;
    left += here + " ";
  }
  const std::string deleted = test::ReadText(profile_ / "deleted"), tried = test::ReadText(profile_ / "being deleted");
  for (const char mail : std::string(kMails) + "w") {
    const auto count = std::ranges::count(left, mail);
    // A mail deleted for certain must be gone, one whose deletion was only begun may be there or
    // not, and any other must be there exactly once.
    EXPECT_LE(count, deleted.contains(mail) ? 0 : 1) << mail;
    EXPECT_GE(count, tried.contains(mail) ? 0 : 1) << mail;
  }
}

}  // namespace
}  // namespace qx
