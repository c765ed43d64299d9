/*
 * Lists and fetches mail over POP from a real Dovecot server and compares the stored mails with
 * what was delivered. Deliver numbers the messages through their subjects, and ListNew turns a
 * listing into a short text, so most checks compare strings such as "3 2 1 ". Around this the
 * tests stop, kill or rebuild the server, restart or kill the client, move the clock and change
 * the database. What they guard is that no mail is lost, comes twice or returns after the user has
 * deleted it.
 */
#include "engine/pop/list_mail_flow_pop.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <map>
#include <optional>

#include "engine/accounts/account_life_span.h"
#include "engine/care/mail_backup_manager.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/listing/mail_list_service.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/command_line.h"
#include "platform/base/ids.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/main_storage.h"
#include "storage/base/connection.h"
#include "storage/base/damaged_databases.h"
#include "storage/calendar/meeting_mails.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine_harness/client.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";

// The higher its number, the newer. With a picture in the text and a file.
std::string MakeMessage(int number) {
  // The number becomes minutes and seconds: 61 gives 10:01:01 and 300 gives 10:05:00. The order by
  // date therefore follows the numbers through all the tests.
  char date[40];
  snprintf(date, sizeof date, "Mon, 5 Jan 2026 10:%02d:%02d +0000", number / 60 % 60, number % 60);
  return "From: bert@example.org\r\nTo: anna@example.org\r\nSubject: " + std::to_string(number) + "\r\nDate: " + date +
         "\r\nMessage-ID: <" + std::to_string(number) +
         "@example.org>\r\nMIME-Version: 1.0\r\n"
         "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>Hello " +
         std::to_string(number) +
         "</p>\r\n--b\r\nContent-Type: text/plain; name=a.txt\r\n"
         "Content-Disposition: attachment; filename=a.txt\r\n\r\nthe file\r\n--b--\r\n";
}

class ListMailFlowPOPTest : public testing::Test {
 protected:
  ListMailFlowPOPTest() { server_.AddUser(kUser, "secret"); }
  // Both ends are included.
  void Deliver(int from, int to) {
    for (int number = from; number <= to; ++number) server_.Deliver(kUser, "INBOX", MakeMessage(number));
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
};

// Keeps the order of the list and puts a space behind each subject, also the last.
std::string Subjects(const entity::MailMetas& mails) {
  std::string text;
  for (const entity::MailMetaPtr& mail : mails) text += mail->Subject + " ";
  return text;
}

// Lists and waits for the end. "errormore" means no mail, an error and more to come; an empty text
// means that nothing was new and nothing failed.
std::string ListNew(test::Client* client, const entity::Mailbox& inbox) {
  const auto listed = client->Expect<ListMailCallback>();
  ListNewMails(inbox, {}, kAllMails, 2, listed);
  const auto& [error, mails, result] = listed.Wait();
  return Subjects(mails) + (error ? "error" : "") + (result.has_more ? "more" : "");
}

TEST_F(ListMailFlowPOPTest, AServerThatRenewsItsIdsBringsNoMailTwice) {
  Deliver(1, 3);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  EXPECT_EQ(ListNew(&client, inbox), "3 2 1 ");
  // Recycles the mail with the subject 2, as the final list shows. It must stay away although the
  // server will offer it under a new id.
  client.OnDb([&] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    std::vector<int64_t> mails;
    return storage->mailmeta_provider()->GetMailIdsOfMailbox(inbox.Id, &mails) && storage->RecycleMails({mails[1]});
  });
  server_.Stop();
  // The server has to be down while its folder is rebuilt. Afterwards the ids that the client
  // remembers no longer match, and it must know the mails by something else.
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Deliver(4, 4);
  // Two equal messages that are both new must both come. Recognizing known mail may not go so far
  // as to merge them.
  server_.Deliver(kUser, "INBOX", MakeMessage(4));  // the same message twice
  EXPECT_EQ(ListNew(&client, inbox), "4 4 ");
  EXPECT_EQ(Subjects(client.ReadStoredMails(account, inbox.Id)), "4 4 3 1 ");
  EXPECT_EQ(ListNew(&client, inbox), "");
}

TEST_F(ListMailFlowPOPTest, AMailThatHasLostItsTextGetsItAgain) {
  Deliver(1, 1);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  EXPECT_EQ(ListNew(&client, cache::GetMailboxByType(account, 1)), "1 ");
  // Removes the text and leaves the mail itself listed, with 1 as its local id.
  EXPECT_TRUE(client.OnDb([&] { return storage::GetAccountStorage(account)->content_provider()->DeleteByMailId(1); }));
  // Gives the body followed by the content of the attachment, so one comparison shows that both
  // are back.
  const auto fetch = [&] {
    const auto done = client.Expect<std::function<void(const entity::MailPtr&, const shared::ErrorPtr&)>>();
    FetchMail(account, 1, false, 3, {.fetch_done = done});
    const auto& [mail, error] = done.Wait();
    return error ? "error" : *mail->contents.at(0)->OrigBody + test::ReadText(mail->attachments.at(0)->LocalPath);
  };
  server_.Stop();
  EXPECT_EQ(fetch(), "error");
  server_.Start();
  EXPECT_EQ(fetch(), "<p>Hello 1</p>the file");
  // With the server down again, the same answer proves that the text was stored and not merely
  // passed on.
  server_.Stop();
  EXPECT_EQ(fetch(), "<p>Hello 1</p>the file");
}

TEST_F(ListMailFlowPOPTest, TheCalendarLearnsOfACancelledMeeting) {
  server_.Deliver(kUser, "INBOX",
                  "From: boss@example.org\r\nSubject: 1\r\nContent-Type: text/calendar; method=CANCEL\r\n\r\n"
                  "BEGIN:VCALENDAR\r\nMETHOD:CANCEL\r\nBEGIN:VEVENT\r\nUID:m\r\nDTSTART:20300501T090000Z\r\n"
                  "ORGANIZER:mailto:boss@example.org\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n");
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  EXPECT_EQ(ListNew(&client, cache::GetMailboxByType(account, 1)), "1 ");
  // The key is made from the event, so the UID and the organizer line must be those of the
  // delivered message.
  const ical::Event event{.Uid = "m", .Organizer = "ORGANIZER:mailto:boss@example.org"};
  storage::MeetingStat update;
  EXPECT_TRUE(client.OnDb([&] {
    return storage::GetAccountStorage(account)->calendar_reply_provider()->GetUpdate(shared::GetMeetingKey(event),
                                                                                     &update);
  }));
  EXPECT_EQ(update.MeetingStatus, storage::kMeetingCancelled);
}

TEST_F(ListMailFlowPOPTest, WhatTheUserHasDeletedForGoodLeavesTheServerInTime) {
  Deliver(1, 3);
  // The date is written in UTC to go with the fixed +0000.
  char today[40];
  const time_t now = time(nullptr);
  strftime(today, sizeof today, "%a, %d %b %Y %H:%M:%S +0000", gmtime(&now));
  const std::string fresh = std::string("From: bert@example.org\r\nDate: ") + today + "\r\nSubject: ";
  server_.Deliver(kUser, "INBOX", fresh + "4\r\n\r\nHello");  // by which the clock is known to be right
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  EXPECT_EQ(ListNew(&client, inbox), "4 3 2 1 ");
  // Newest first, so mails[1] has the subject 3 and mails[2] the subject 2.
  const entity::MailMetas mails = client.ReadStoredMails(account, inbox.Id);
  EXPECT_TRUE(client.OnDb([&] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage->RecycleMails({mails[1]->LocalId}) &&
           storage->DeleteMail(mails[2]->LocalId);  // just now, and long ago
  }));
  server_.Deliver(kUser, "INBOX", fresh + "5\r\n\r\nHello");
  // The clock counts milliseconds, so this is one second after the start of 1970. Mail 5 arrives
  // under it and must still leave the server in time later on.
  platform::SetClockForTests(1000);  // has lost its date
  EXPECT_EQ(ListNew(&client, inbox), "5 ");
  platform::SetClockForTests(std::nullopt);
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, inbox.Id)) {
    if (mail->Subject != "5") continue;
    EXPECT_TRUE(client.OnDb([&] { return storage::GetAccountStorage(account)->DeleteMail(mail->LocalId); }));
  }
  // With the value 7, all five mails stay on the server at day 0 and are gone at day 9.
  cache::ChangeAccount(account, [](entity::AccountInfo* info) { info->config.MailBackupType = 7; });
  auto* const backups = MailBackupManager::GetInstance();
  for (const int days : {0, 5000, 9}) {  // 5000: the clock is wrong
    // The cast is needed: 5000 days are 432,000,000,000 milliseconds, too many for an int. The
    // offset is added to the true time because the clock is set back at the end of each round.
    platform::SetClockForTests(platform::NowMs() + int64_t{days} * 86'400'000);
    backups->Check();
    EXPECT_TRUE(test::RunUntil([&] { return !backups->IsRunning(account); }));
    platform::SetClockForTests(std::nullopt);
    EXPECT_EQ(server_.ReadMails(kUser, "INBOX").size(), days == 9 ? 0u : 5u);
  }
  // Here 3, 2 and 5 are gone by the user's hand. 4 and 1 stay although the server no longer has
  // them.
  EXPECT_EQ(Subjects(client.ReadStoredMails(account, inbox.Id)), "4 1 ");
  std::set<std::string> known;
  EXPECT_TRUE(client.OnDb([&] {
    return storage::GetPopUidProvider(account)->FindReceived({mails[1]->RemoteId, mails[2]->RemoteId}, &known);
  }));
  EXPECT_EQ(known.size(), 2u) << "an import must not bring them back";
}

TEST_F(ListMailFlowPOPTest, AMailThatWasLostByDamageHereComesAgainButNoDeletedOne) {
  Deliver(1, 3);
  // Optional, so that the client can be closed and opened again on the same profile within the
  // test.
  std::optional<test::Client> client(std::in_place, profile_.path());
  const int64_t account = client->AddPOPAccount(server_, kUser, "secret");
  EXPECT_EQ(ListNew(&*client, cache::GetMailboxByType(account, 1)), "3 2 1 ");
  // The newest is first, so this deletes the mail 3.
  const int64_t deleted = client->ReadStoredMails(account, cache::GetMailboxByType(account, 1).Id)[0]->LocalId;
  EXPECT_TRUE(client->OnDb([&] { return storage::GetAccountStorage(account)->DeleteMail(deleted); }));
  const std::string file = cache::GetAccountMeta(account)->data_path + "/mail.db";
  // The client has to be closed before the database is changed behind its back. The path was read
  // before, while the account was still loaded.
  client.reset();
  storage::Connection2 connection;
  ASSERT_TRUE(connection.Open(file, storage::Connection2::kFail));
  ASSERT_TRUE(
      connection.Execute("DROP TRIGGER MarkDeletedPopUid;DROP TRIGGER MarkRecycledPopUid;"
                         "ALTER TABLE pop_uid_table DROP COLUMN deleted"))
      << "as an earlier version has left it";
  connection.Close();
  client.emplace(profile_.path());
  // After the start the column is back, and the missing mail 3 must not be taken for a lost one.
  EXPECT_EQ(ListNew(&*client, cache::GetMailboxByType(account, 1)), "");
  client.reset();
  ASSERT_TRUE(connection.Open(file, storage::Connection2::kFail));
  // Without the trigger the row of mail 2 vanishes unmarked, which is what damage looks like.
  // Dropping a missing trigger would fail, so this also shows that the last start has created it
  // again.
  ASSERT_TRUE(connection.Execute("DROP TRIGGER MarkDeletedPopUid;DELETE FROM MailMeta WHERE Subject='2'"));
  connection.Close();
  // Must be noted before the next start, which then looks for what was lost: 2 comes again, and 3,
  // deleted by the user, does not.
  storage::MarkForRescue(file);
  client.emplace(profile_.path());
  EXPECT_EQ(ListNew(&*client, cache::GetMailboxByType(account, 1)), "2 ");
}

// A device without a clock sends each alarm with the same few headers.
TEST_F(ListMailFlowPOPTest, AMailWithoutIdentityIsNotTakenForAnEarlierOne) {
  // There is no sender, date or Message-ID, so two alarms differ in nothing but the text.
  const std::string alarm = "Subject: alarm\r\n\r\nDoor ";
  server_.Deliver(kUser, "INBOX", alarm + "1\r\n");
  test::Client client(profile_.path());
  const entity::Mailbox inbox = cache::GetMailboxByType(client.AddPOPAccount(server_, kUser, "secret"), 1);
  EXPECT_EQ(ListNew(&client, inbox), "alarm ");
  server_.Stop();
  // A maildir keeps its messages in these two folders. The first alarm is gone from the server
  // before the second arrives.
  for (const char* const folder : {"/new", "/cur"}) std::filesystem::remove_all(server_.mail_folder(kUser) + folder);
  server_.Start();
  server_.Deliver(kUser, "INBOX", alarm + "2\r\n");
  EXPECT_EQ(ListNew(&client, inbox), "alarm ");
}

TEST_F(ListMailFlowPOPTest, EachMailComesOnceAndWhole) {
  Deliver(1, 5);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);

  std::vector<int> progress;
  // The second listing is asked for before the first has ended. Both must report all five mails,
  // though each is to be stored once.
  const auto first = client.Expect<ListMailCallback>(), second = client.Expect<ListMailCallback>();
  // Packs both numbers into one: 305 means three of five.
  ListNewMails(inbox, {}, kAllMails, 1, first, [&](int done, int total) { progress.push_back(done * 100 + total); });
  ListNewMails(inbox, {}, kAllMails, 2, second);
  EXPECT_EQ(Subjects(std::get<1>(first.Wait())), "5 4 3 2 1 ");
  EXPECT_EQ(Subjects(std::get<1>(second.Wait())), "5 4 3 2 1 ");
  EXPECT_EQ(progress, (std::vector<int>{105, 205, 305, 405, 505}));

  const entity::MailMetas stored = client.ReadStoredMails(account, inbox.Id);
  ASSERT_EQ(Subjects(stored), "5 4 3 2 1 ");
  EXPECT_TRUE(stored[0]->Unread && stored[0]->HasAttachments);

  // One that the user deletes does not come again; a new one does.
  client.OnDb([&] { return storage::GetAccountStorage(account)->DeleteMail(stored[1]->LocalId); });
  EXPECT_EQ(ListNew(&client, inbox), "");
  Deliver(6, 6);
  EXPECT_EQ(ListNew(&client, inbox), "6 ");
  EXPECT_EQ(Subjects(client.ReadStoredMails(account, inbox.Id)), "6 5 3 2 1 ");

  // There is nothing older to ask a POP server for, which must come out as a plain end and not as
  // an error.
  const auto older = client.Expect<ListMailCallback>();
  ListOldMails(inbox, {}, kAllMails, 2, older);
  EXPECT_FALSE(std::get<0>(older.Wait()));
  EXPECT_FALSE(std::get<2>(older.Wait()).has_more);

  // It is here, as the windows ask for it.
  FetchMailCallbacks callbacks;
  const auto loaded = client.Expect<decltype(callbacks.mail_loaded)>();
  const auto content = client.Expect<decltype(callbacks.content_fetched)>();
  const auto done = client.Expect<decltype(callbacks.fetch_done)>();
  // The third callback is left empty on purpose, so FetchMail has to do without it.
  callbacks = {loaded, content, {}, done};
  FetchMail(account, stored[0]->LocalId, true, 3, callbacks);
  const auto& [mail, error] = done.Wait();
  EXPECT_FALSE(error);
  // Both must have come by the time fetch_done is called.
  EXPECT_TRUE(loaded.came() && content.came());
  ASSERT_TRUE(mail);
  EXPECT_NE(mail->GetBodyAsHtml().find("Hello 5"), std::string::npos);
  ASSERT_EQ(mail->attachments.size(), 1u);
  EXPECT_EQ(test::ReadText(mail->attachments[0]->LocalPath), "the file");

  const std::string received = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
  // The folder for downloads in progress must become empty again, though perhaps a little after
  // the answer.
  EXPECT_TRUE(test::Becomes([&] { return platform::ListFolder(received); }, testing::IsEmpty()));
}

TEST_F(ListMailFlowPOPTest, WhatFailsIsToldAndTheRestComesLater) {
  Deliver(1, 3);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  server_.Kill();
  // The listing must end with an error and say that there is more, so that the caller knows to try
  // again.
  EXPECT_EQ(ListNew(&client, inbox), "errormore");
  server_.Start();
  EXPECT_EQ(ListNew(&client, inbox), "3 2 1 ");

  // In the midst of a download.
  Deliver(4, 60);
  const auto cut = client.Expect<ListMailCallback>();
  ListNewMails(inbox, {}, kAllMails, 2, cut, [&](int done, int) {
    // With the three mails from before, about 23 are stored by then. The bounds leave some room,
    // as the kill does not hit an exact mail.
    if (done == 20) server_.Kill();
  });
  EXPECT_TRUE(std::get<0>(cut.Wait()));
  const size_t stored = client.ReadStoredMails(account, inbox.Id).size();
  EXPECT_GT(stored, 15u);
  EXPECT_LT(stored, 25u);
  server_.Start();
  // The text is not compared because it depends on where the download was cut. What counts is that
  // all 60 are there.
  ListNew(&client, inbox);
  EXPECT_EQ(client.ReadStoredMails(account, inbox.Id).size(), 60u);
}

TEST_F(ListMailFlowPOPTest, WhoAsksForARemovedAccountHearsIt) {
  Deliver(1, 30);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  const auto listed = client.Expect<ListMailCallback>();
  const auto removed = client.Expect<std::function<void(bool)>>();
  ListNewMails(inbox, {}, kAllMails, 2, listed, [&](int done, int) {
    // The removal starts in the middle of the listing, whose callback must nevertheless be called,
    // with an error.
    if (done == 5) AccountLifeSpan::DoRemove(account, true, removed);
  });
  EXPECT_TRUE(std::get<0>(listed.Wait()));
  EXPECT_TRUE(std::get<0>(removed.Wait()));
  EXPECT_EQ(ListNew(&client, inbox), "errormore");
  FetchMailCallbacks callbacks;
  callbacks.fetch_done = client.Expect<decltype(callbacks.fetch_done)>();
  FetchMail(account, 1, false, 3, callbacks);
}

TEST_F(ListMailFlowPOPTest, AnAccountThatIsBroughtOverIsNotListed) {
  Deliver(1, 1);
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server_, kUser, "secret");
  const entity::Mailbox inbox = cache::GetMailboxByType(account, 1);
  // Puts a new migration context into the account each time, so nothing is left over from the
  // state before.
  const auto set_state = [&](int state, bool mailboxes_synced) {
    cache::ChangeAccount(account, [&](entity::AccountInfo* info) {
      auto context = std::make_shared<entity::AccountMigrationContext>();
      context->currentMigrationType = state;
      context->mailboxesSynced = mailboxes_synced;
      info->config.MigrationContext = context;
    });
  };
  for (const int state : {1, 4, 10}) {
    set_state(state, false);
    EXPECT_EQ(ListNew(&client, inbox), "errormore") << state;
  }
  // The state 10 has just failed with the mailboxes not synced. The flag is the one thing that
  // changes, so it alone opens the way.
  set_state(10, true);
  EXPECT_EQ(ListNew(&client, inbox), "1 ");
}

TEST_F(ListMailFlowPOPTest, AClientThatIsKilledLosesNoMailAndKeepsNoneTwice) {
  const char* const words[] = {"test", "--pop-list-refresh-interval=0"};  // stores each mail at once
  // Has to come before the first client, so that the option is there when the listing starts.
  platform::CommandLine::Start(2, words);
  Deliver(1, 300);
  int64_t account = 0;
  {
    // Creates the account and closes again, so that the profile is free for the processes below.
    test::Client client(profile_.path());
    account = client.AddPOPAccount(server_, kUser, "secret");
  }
  for (int round = 0; round < 5; ++round) {
    // The client runs in a process of its own and tells a step for each report of progress, so the
    // test can kill it in the midst of its work.
    test::ClientProcess process(profile_.path(), [&](test::Client& client) {
      const auto listed = client.Expect<ListMailCallback>();
      ListNewMails(cache::GetMailboxByType(account, 1), {}, kAllMails, 2, listed, [&](int, int) { client.TellStep(); });
      listed.Wait();
    });
    // The rounds wait for 25, 30, 35, 40 and 45 steps, so each kill falls at another depth.
    EXPECT_TRUE(process.WaitForSteps(25 + 5 * round));
    // Up to ten milliseconds more, so that the kill can fall between any two writes of a mail.
    usleep(platform::Random64() % 10000);
    process.Kill();
  }
  test::Client client(profile_.path());
  // Fetches what the killed runs have left. How many that are differs from run to run, so the
  // result is not looked at.
  ListNew(&client, cache::GetMailboxByType(account, 1));
  std::map<std::string, int> times;
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, "1")) ++times[mail->Subject];
  // 300 different subjects show that none was lost, and a count of one for each shows that none
  // was stored twice.
  EXPECT_EQ(times.size(), 300u);
  for (const auto& [subject, count] : times) EXPECT_EQ(count, 1) << subject;
}

}  // namespace
}  // namespace qx
