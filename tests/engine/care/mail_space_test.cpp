/*
 * Frees space on a mail server by deleting mails there, either after keeping a whole copy here or
 * on both sides, and checks that no mail is lost on the way. Four mails lie in the inbox; a
 * MailSpaceManager or the bare free flow works on them, and then the server's subjects are
 * compared with the local rows marked kOnlyHere. An IMAPRelay between client and server alters,
 * refuses or holds back a chosen command to produce failures at a given step. The last tests do
 * the same for the automatic backup, with the clock moved.
 */
#include "engine/care/mail_space_manager.h"

#include <gmock/gmock.h>

#include "engine/care/export_mail_job.h"
#include "engine/care/mail_backup_manager.h"
#include "engine/care/mail_free_flow.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "protocol/mime/header_text.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/imap_relay.h"

namespace qx {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr const char* kUser = "anna@example.org";
// Manage turns kBetween into milliseconds and uses it as the end of its range, so mails of kOld
// are inside and those of kRecent are not.
constexpr int64_t kOld = 1'600'000'000, kRecent = 1'700'000'000, kBetween = 1'650'000'000;  // s

// The subject is repeated in the id, the text and the attachment, so parts of two mails cannot be
// mixed up unnoticed. Subjects of equal length give messages of equal size, which the test of the
// measured total relies on.
std::string MakeMessage(const std::string& subject) {
  return "From: bert@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" + subject +
         "@example.org>\r\nMIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=m\r\n\r\n"
         "--m\r\nContent-Type: text/plain\r\n\r\nText of " +
         subject +
         "\r\n--m\r\nContent-Type: text/csv; name=a.csv\r\nContent-Disposition: attachment; filename=a.csv\r\n"
         "\r\n" +
         subject + std::string(70'000, 'x') + "\r\n--m--\r\n";
}

class MailSpaceTest : public testing::Test {
 protected:
  // The account is left to the tests, since they differ in protocol and in whether the connection
  // leads through a relay. account_ has to be set before any helper that uses it is called.
  MailSpaceTest() {
    server_.AddUser(kUser, "secret");
    for (const char* subject : {"old1", "old2", "old3"}) {
      server_.DeliverAs(kUser, "INBOX", MakeMessage(subject), "S", kOld);
    }
    server_.DeliverAs(kUser, "INBOX", MakeMessage("new"), "", kRecent);
    client_ = std::make_unique<test::Client>(profile_.path());
  }

  // Returns what this listing brought, not all that is stored: after a first listing of four
  // mails, one more delivery makes the next call return one.
  entity::MailMetas List(const std::string& mailbox) {
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(cache::GetMailboxById(account_, mailbox), {}, kAllMails, 2, listed);
    return std::get<1>(listed.Wait());
  }
  // Covers the time from 0 to kBetween, which takes in old1 to old3 and leaves out new. The POP3
  // tests build their own manager, as their mails carry another date.
  std::unique_ptr<MailSpaceManager> Manage(const std::string& mailbox) {
    const cache::AccountMetaPtr meta = cache::GetAccountMeta(account_);
    return std::make_unique<MailSpaceManager>(meta->key(), entity::Mailboxes{cache::GetMailboxById(account_, mailbox)},
                                              0, kBetween * 1000);
  }
  // freed_ is overwritten by each progress report, so after the wait it says whether the last one
  // had reached the total. It keeps its former value if no report comes.
  MailSpaceResult Execute(MailSpaceManager* manager, MailSpaceMode mode) {
    const auto done = client_->Expect<MailSpaceCallback>();
    manager->Execute(
        mode, [this](uint64_t freed, uint64_t total) { freed_ = freed == total; }, done);
    return std::get<0>(done.Wait());
  }
  // Lets later connections go through a relay after the account was added with the real port. The
  // config is replaced by a changed copy, so a holder of the former pointer keeps its values.
  void SetPOPPort(uint16_t port) {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
      auto config = std::make_shared<entity::POPServerConfig>(*info->config.POPServerConfig);
      config->port = port;
      info->config.POPServerConfig = config;
    });
  }
  // Asks the server directly and not the client, so it also shows what the client does not know.
  // The 9 is the length of "Subject: ", and the subject ends at the carriage return.
  std::vector<std::string> ServerSubjects() const {
    std::vector<std::string> subjects;
    for (const std::string& mail : server_.ReadMails(kUser, "INBOX")) {
      const size_t begin = mail.find("Subject: ") + 9;
      subjects.push_back(mail.substr(begin, mail.find('\r', begin) - begin));
    }
    return subjects;
  }
  // Writes to the same path each time; the text is read before the next call replaces it.
  std::string Export(const entity::MailMetaPtr& mail) {
    const auto exported = client_->Expect<ExportMailJob::Callback>();
    ExportMailJob::Run(mail, profile_ / "out.eml", MailReader::kUser, exported);
    EXPECT_TRUE(std::get<0>(exported.Wait()));
    EXPECT_FALSE(std::get<2>(exported.Wait()));
    return test::ReadText(profile_ / "out.eml");
  }
  // The subjects of what is here with all that belongs to it; "?" before one that is not.
  std::vector<std::string> ReadBackups(const std::string& mailbox) {
    std::vector<std::string> backups;
    for (const entity::MailMetaPtr& meta : client_->ReadStoredMails(account_, mailbox)) {
      if (meta->RemoteId != entity::kOnlyHere) continue;
      const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, meta->LocalId); });
      // The sizes are checked before the first elements are used. The export is compared as well,
      // since text and attachment can be right while the message around them is not.
      const bool whole = mail->contents.size() == 1 && mail->contents[0]->OrigBody &&
                         mail->contents[0]->OrigBody->starts_with("Text of " + meta->Subject) &&
                         mail->attachments.size() == 1 &&
                         test::ReadText(mail->attachments[0]->LocalPath) == meta->Subject + std::string(70'000, 'x') &&
                         Export(meta) == MakeMessage(meta->Subject);
      backups.push_back((whole ? "" : "?") + meta->Subject);
    }
    return backups;
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
  bool freed_ = false;
};

TEST_F(MailSpaceTest, OldMailsLeaveTheImapServerOnceTheyAreHereWhole) {
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  const auto manager = Manage("INBOX");  // nothing of it was listed yet
  const auto prepared = client_->Expect<MailSpaceManager::Prepared>();
  manager->Prepare(prepared);
  const auto& [result, total, server] = prepared.Wait();
  EXPECT_EQ(result, MailSpaceResult::kDone);
  // old1, old2 and old3 have names of equal length, so three times the size of one is the sum.
  // That the server's share equals the total means that none of it has been freed yet.
  EXPECT_EQ(total, 3 * MakeMessage("old1").size());
  EXPECT_EQ(server, total);
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_TRUE(freed_);
  // The mail new lies after the end of the range and has to stay on the server.
  EXPECT_THAT(ServerSubjects(), ElementsAre("new"));
  EXPECT_THAT(ReadBackups("INBOX"), UnorderedElementsAre("old1", "old2", "old3"));
  List("INBOX");
  EXPECT_EQ(ReadBackups("INBOX").size(), 3u) << "a listing must not take them for deleted";

  // A file that is lost comes back from the message.
  const auto freed = client_->ReadStoredMails(account_, "INBOX").back();
  // The list also holds new, which is still on the server; the steps below prove something just
  // for a mail that is not.
  ASSERT_EQ(freed->RemoteId, entity::kOnlyHere);
  const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, freed->LocalId); });
  platform::DeletePath(mail->attachments[0]->LocalPath, false);
  const auto fetched = client_->Expect<DoneCallback>();
  FetchAttachment(account_, freed->LocalId, mail->attachments[0]->LocalId, 1, fetched);
  // The callback brings the error first, so nothing there means that it worked. The server has no
  // such mail any longer, hence the file can come from the stored message alone.
  EXPECT_FALSE(std::get<0>(fetched.Wait()));
  EXPECT_EQ(ReadBackups("INBOX").size(), 3u);
  EXPECT_FALSE(ReadBackups("INBOX").back().starts_with("?"));
}

TEST_F(MailSpaceTest, AFailureLosesNothingAndIsMadeGoodByTheNextRun) {
  test::IMAPRelay relay(server_.imap_port());
  account_ = client_->AddIMAPAccount(relay.port(), kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 4u);
  const auto manager = Manage("INBOX");
  // The server refuses, keeps the mail, and so does its row.
  relay.Arm({.command = "\\Deleted", .runs_as = "\\Seen", .answer = "NO not now"});
  // The relay strikes once: one of the three old mails is refused and the other two leave. Four
  // less two are on the server, and two are backups here; the refused one must not count as a
  // backup.
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kServerError);
  EXPECT_EQ(ServerSubjects().size(), 2u);
  EXPECT_EQ(ReadBackups("INBOX").size(), 2u);
  // It does it, but nobody hears of it.
  relay.Arm({.command = "EXPUNGE"});
  // The run reports an error because the answer is lost, yet the third mail is already marked as
  // only here. The next run has nothing to add to the backups but must still end well.
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kServerError);
  EXPECT_THAT(ReadBackups("INBOX"), UnorderedElementsAre("old1", "old2", "old3"));
  relay.Repair();
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_THAT(ServerSubjects(), ElementsAre("new"));
  EXPECT_THAT(ReadBackups("INBOX"), UnorderedElementsAre("old1", "old2", "old3"));
}

TEST_F(MailSpaceTest, AServerThatGivesHalfOfAMailKeepsIt) {
  test::IMAPRelay relay(server_.imap_port());
  account_ = client_->AddIMAPAccount(relay.port(), kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 4u);
  const auto manager = Manage("INBOX");
  // A partial fetch gives so many bytes from the start, while a message such as old1 has 70,287.
  // Both pieces therefore lack the closing boundary, though the server answers OK. The first round
  // frees the two other old mails; in the second just the cut one is left, so the counts stay at
  // two.
  for (const char* piece : {"<0.999>)", "<0.70200>)"}) {  // the second one has all of the attachment
    relay.Arm({.command = "BODY.PEEK[])", .runs_as = std::string("BODY.PEEK[]") + piece, .answer = "OK done"});
    EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kServerError);
    EXPECT_EQ(ServerSubjects().size(), 2u) << piece;
    EXPECT_EQ(ReadBackups("INBOX").size(), 2u);
  }
  // The relay alters one command for each Arm and has not cut the connection, so this run gets the
  // whole message without a Repair.
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_THAT(ReadBackups("INBOX"), UnorderedElementsAre("old1", "old2", "old3"));
}

TEST_F(MailSpaceTest, AfterARefusalAMovedMailGetsNoIdOfItsOldFolder) {
  test::IMAPRelay relay(server_.imap_port());
  account_ = client_->AddIMAPAccount(relay.port(), kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 4u);
  const auto manager = Manage("INBOX");
  // The server does not know this flag and will refuse. With late set, the outcome stays open
  // until Repair, which leaves time to move the mail in between.
  relay.Arm({.command = "\\Deleted", .runs_as = "\\Nonsense", .late = true});
  const auto done = client_->Expect<MailSpaceCallback>();
  manager->Execute(
      MailSpaceMode::kBackUpAndDelete, [](uint64_t, uint64_t) {}, done);
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  int moved = 0;
  for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
    if (mail->RemoteId != entity::kOnlyHere) continue;
    moved += client_->OnDb(
        [&] { return storage::GetMailMetaProvider(account_)->MoveMails({mail->LocalId}, {.Id = "Elsewhere"}); });
  }
  // Exactly one row is marked as only here at this point, so the mark is set before the server has
  // confirmed the deletion.
  ASSERT_EQ(moved, 1);
  relay.Repair();
  EXPECT_EQ(std::get<0>(done.Wait()), MailSpaceResult::kServerError);
  // A refusal normally gives the row its server id back. That id belongs to INBOX and would mean
  // nothing in Elsewhere, so the moved mail has to remain marked as only here; ReadBackups counts
  // no others.
  EXPECT_EQ(ReadBackups("Elsewhere").size(), 1u);
}

TEST_F(MailSpaceTest, AClientThatEndsInTheMiddleDoesNotShowTheMailTwice) {
  test::IMAPRelay relay(server_.imap_port());
  account_ = client_->AddIMAPAccount(relay.port(), kUser, "secret");
  // The flow is driven without a manager, so that it can be dropped halfway. It gets one mail,
  // old1, named by its LocalId alone.
  std::vector<entity::MailSizeMetaPtr> old;
  for (const entity::MailMetaPtr& mail : List("INBOX")) {
    if (mail->Subject != "old1") continue;
    old.push_back(std::make_shared<entity::MailSizeMeta>(entity::MailSizeMeta{.LocalId = mail->LocalId}));
  }
  relay.Arm({.command = "\\Deleted", .runs_as = "\\Seen", .late = true});  // the server does not get to it
  auto flow =
      MailServer::Of(cache::GetAccountMeta(account_)->type)->MakeFreeFlow(cache::GetAccountMeta(account_)->key()).flow;
  flow->Start(
      old, [](uint64_t, uint64_t) {}, [](const shared::ErrorPtr&) { ADD_FAILURE(); });
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  // Dropping the flow stands for the end of the client. The callback given to Start must not be
  // called any more; it would fail the test.
  flow = nullptr;
  relay.Repair();
  List("INBOX");
  // old1 is marked as only here but still lies on the server. The listing must recognise it, or
  // there would be five rows.
  EXPECT_EQ(client_->ReadStoredMails(account_, "INBOX").size(), 4u);

  client_.reset();
  client_ = std::make_unique<test::Client>(profile_.path());
  List("INBOX");
  const auto replayed = client_->Expect<std::function<void()>>();
  // The deletion was noted before the client ended, so the new client can replay it. Afterwards
  // the server has lost old1 and its one row here is the backup.
  StartSyncUplinkLoop(account_, 1, replayed);
  replayed.Wait();
  EXPECT_THAT(ServerSubjects(), UnorderedElementsAre("old2", "old3", "new"));
  EXPECT_THAT(ReadBackups("INBOX"), ElementsAre("old1"));
  EXPECT_EQ(client_->ReadStoredMails(account_, "INBOX").size(), 4u);
}

TEST_F(MailSpaceTest, APop3ServerKeepsWhatIsNotHereWhole) {
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  const entity::MailMetas mails = List("1");
  ASSERT_EQ(mails.size(), 4u);
  std::string damaged;
  // Spoils the local attachment of old2. The check before deleting has to notice that, so this
  // mail stays on the server while the three others leave.
  for (const entity::MailMetaPtr& meta : mails) {
    if (meta->Subject != "old2") continue;
    const auto mail = client_->OnDb([&] { return storage::LoadFullMail(account_, meta->LocalId); });
    test::WriteText(mail->attachments[0]->LocalPath, "torn");
  }
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account_);
  // Its mails have the date of their arrival, which is the server's affair.
  MailSpaceManager manager(meta->key(), {cache::GetMailboxById(account_, "1")}, 0, platform::NowMs() + 1000);
  EXPECT_EQ(Execute(&manager, MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kServerError);
  EXPECT_THAT(ServerSubjects(), ElementsAre("old2"));
  EXPECT_THAT(ReadBackups("1"), UnorderedElementsAre("old1", "old3", "new"));
}

TEST_F(MailSpaceTest, APop3ServerThatGivesHalfOfAMailKeepsIt) {
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("1").size(), 4u);
  test::IMAPRelay relay(server_.pop3_port());
  SetPOPPort(relay.port());
  // TOP gives the header and the stated number of body lines. The body has ten, from the first
  // boundary to the closing --m--, so nine leave out just that last one. Message 1 is old1; the
  // others are fetched unaltered and leave.
  relay.Arm({.command = "RETR 1", .runs_as = "TOP 1 9"});  // all but its last line
  MailSpaceManager manager(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "1")}, 0,
                           platform::NowMs() + 1000);
  EXPECT_EQ(Execute(&manager, MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kServerError);
  EXPECT_THAT(ServerSubjects(), ElementsAre("old1"));
}

TEST_F(MailSpaceTest, APop3MailWhoseFreeingWasCutOffIsFreedByTheNextRun) {
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  std::vector<entity::MailSizeMetaPtr> mails;
  for (const entity::MailMetaPtr& mail : List("1")) {
    mails.push_back(std::make_shared<entity::MailSizeMeta>(entity::MailSizeMeta{.LocalId = mail->LocalId}));
  }
  test::IMAPRelay relay(server_.pop3_port());
  SetPOPPort(relay.port());
  // A POP3 server removes the marked mails when it receives QUIT. As it gets NOOP instead, nothing
  // is deleted, though the client has already done its part.
  relay.Arm({.command = "QUIT", .runs_as = "NOOP", .late = true});  // the server does not get to it
  auto flow =
      MailServer::Of(cache::GetAccountMeta(account_)->type)->MakeFreeFlow(cache::GetAccountMeta(account_)->key()).flow;
  flow->Start(
      mails, [](uint64_t, uint64_t) {}, [](const shared::ErrorPtr&) { ADD_FAILURE(); });
  ASSERT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  flow = nullptr;
  relay.Repair();
  client_.reset();
  client_ = std::make_unique<test::Client>(profile_.path());
  // All four are still on the server, so the run below has to take them up again, even though the
  // earlier one had begun with them.
  ASSERT_EQ(ServerSubjects().size(), 4u);

  MailSpaceManager manager(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "1")}, 0,
                           platform::NowMs() + 1000);
  EXPECT_EQ(Execute(&manager, MailSpaceMode::kBackUpAndDelete), MailSpaceResult::kDone);
  EXPECT_THAT(ServerSubjects(), ElementsAre());
  EXPECT_THAT(ReadBackups("1"), UnorderedElementsAre("old1", "old2", "old3", "new"));
}

TEST_F(MailSpaceTest, DeletedMailsAreGoneOnBothSides) {
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 4u);
  // The temporary manager lives to the end of the whole expression, and Execute waits for the
  // result within it.
  EXPECT_EQ(Execute(Manage("INBOX").get(), MailSpaceMode::kDelete), MailSpaceResult::kDone);
  EXPECT_THAT(ServerSubjects(), ElementsAre("new"));
  const entity::MailMetas left = client_->ReadStoredMails(account_, "INBOX");
  ASSERT_EQ(left.size(), 1u);
  EXPECT_EQ(left[0]->Subject, "new");
}

// More than leave it in one connection.
TEST_F(MailSpaceTest, DeletedMailsAreGoneFromAPop3ServerToo) {
  // With the four mails of the fixture this makes 22. The run has to connect again by itself until
  // none is left, and the last progress report must reach the total.
  for (int i = 0; i < 18; ++i) server_.DeliverAs(kUser, "INBOX", MakeMessage(std::to_string(i)), "", kOld);
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("1").size(), 22u);
  MailSpaceManager manager(cache::GetAccountMeta(account_)->key(), {cache::GetMailboxById(account_, "1")}, 0,
                           platform::NowMs() + 1000);
  EXPECT_EQ(Execute(&manager, MailSpaceMode::kDelete), MailSpaceResult::kDone);
  EXPECT_TRUE(freed_);
  EXPECT_THAT(ServerSubjects(), ElementsAre());
  EXPECT_TRUE(client_->ReadStoredMails(account_, "1").empty());
}

TEST_F(MailSpaceTest, AMailThatCameAfterTheMeasuringIsNotDeleted) {
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 4u);
  const auto manager = Manage("INBOX");
  const auto prepared = client_->Expect<MailSpaceManager::Prepared>();
  // Prepare fixes which mails the run is about. The one delivered next has an old date and falls
  // into the range, so the date alone would not protect it from Execute.
  manager->Prepare(prepared);
  prepared.Wait();
  server_.DeliverAs(kUser, "INBOX", MakeMessage("late"), "", kOld);
  ASSERT_EQ(List("INBOX").size(), 1u);
  EXPECT_EQ(Execute(manager.get(), MailSpaceMode::kDelete), MailSpaceResult::kDone);
  EXPECT_THAT(ServerSubjects(), UnorderedElementsAre("new", "late"));
  EXPECT_EQ(client_->ReadStoredMails(account_, "INBOX").size(), 2u);
}

class AutomaticBackupTest : public MailSpaceTest {
 protected:
  // Adds a fifth mail that has a Date header of the present day, unlike the other four. It is made
  // before a test moves the clock, so its date is the real one.
  AutomaticBackupTest() {
    const std::string date = "Date: " + mime::FormatDate(platform::NowMs()) + "\r\n";
    server_.DeliverAs(kUser, "INBOX", date + MakeMessage("today"), "", platform::NowSeconds());
  }
  // The clock is shared by the whole process; left as it is, it would falsify the tests that
  // follow.
  ~AutomaticBackupTest() override { platform::SetClockForTests(std::nullopt); }
  // The number of days a mail stays on the server before the backup may take it. A negative number
  // switches the backup off.
  void KeepDays(int days) {
    cache::ChangeAccount(account_, [days](entity::AccountInfo* info) { info->config.MailBackupType = days; });
  }
  // If Check starts nothing, the wait is over at once, so this also serves where no mail is due.
  void BackUp() {
    auto* const backups = MailBackupManager::GetInstance();
    backups->Check();
    ASSERT_TRUE(test::RunUntil([&] { return !backups->IsRunning(account_); }));
  }
};

TEST_F(AutomaticBackupTest, TakesWhatIsOldEnough) {
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 5u);
  auto* const backups = MailBackupManager::GetInstance();
  KeepDays(-3);
  backups->Check();
  EXPECT_FALSE(backups->IsRunning(account_));
  KeepDays(7);
  {
    // A living manager for the account keeps the automatic backup from starting. The block ends
    // its life before the next steps.
    const auto manager = Manage("INBOX");
    backups->Check();
    EXPECT_FALSE(backups->IsRunning(account_)) << "the user is at it himself";
  }
  const auto set_kind = [&](entity::AccountKind kind) {
    cache::ChangeAccount(account_, [kind](entity::AccountInfo* info) { info->meta.type = kind; });
  };
  set_kind(entity::kWebmail);
  backups->Check();
  EXPECT_FALSE(backups->IsRunning(account_)) << "webmail stays where it is";
  set_kind(entity::kImap);
  BackUp();  // all of them came here today
  EXPECT_EQ(ServerSubjects().size(), 5u);
  // Nine days on, the five mails have been here longer than the seven that are kept, so even today
  // may leave.
  platform::SetClockForTests(platform::NowMs() + int64_t{9} * 86'400'000);
  BackUp();
  EXPECT_THAT(ServerSubjects(), ElementsAre());
  EXPECT_EQ(ReadBackups("INBOX").size(), 5u);
}

// Runs once with a clock far behind and once with one far ahead, so the arrival noted for the
// mails is wrong in either direction.
class WrongClockTest : public AutomaticBackupTest, public testing::WithParamInterface<int> {};

TEST_P(WrongClockTest, LetsNoRecentMailLeaveTheServerAlsoWhenItIsRightAgain) {
  platform::SetClockForTests(platform::FromUtc({.year = GetParam(), .month = 3}));
  account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  ASSERT_EQ(List("INBOX").size(), 5u);
  KeepDays(7);
  BackUp();
  // By the wrong clock the mails have just arrived, so none is due, whatever their own dates say.
  EXPECT_EQ(ServerSubjects().size(), 5u);
  platform::SetClockForTests(std::nullopt);
  BackUp();
  // With the clock right again, an arrival noted in 1970 would make every mail look old enough.
  // today has to stay because of its own date, while the four from earlier years leave.
  EXPECT_THAT(ServerSubjects(), ElementsAre("today"));
}
INSTANTIATE_TEST_SUITE_P(Years, WrongClockTest, testing::Values(1970, 2040));

}  // namespace
}  // namespace qx
