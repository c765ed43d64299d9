/*
 * Imports the mails of an earlier client into an IMAP account while a real Dovecot holds some of
 * the same mails, and checks that each ends up in the right folder, as often as it should, with
 * its own text. A test delivers mails to the server, writes the old folders to disk, then calls
 * Start and Import. A new account goes through Prepare first; one that was here before has a Sync
 * instead, and Import gets the old path. Replay sends the changes made here, and a Sync after it
 * shows whether the server agrees. Mails are compared as text, such as "In/a u".
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <ranges>

#include "engine/downlink/sync_downlink_flow.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/import/folder_list.h"
#include "engine/listing/mail_list_service.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/service_settings.h"
#include "storage/account/account_config_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/sync_provider.h"
#include "tests/engine/import/import_mails.h"
#include "tests/engine/import/old_folder.h"
#include "tests/engine_harness/local_folder.h"
#include "tests/peers/imap_relay.h"

namespace migration {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// What a server may tell as the character between the levels of its folders.
class ImportBesideServerTest : public ImportMailsTest, public testing::WithParamInterface<char> {
 protected:
  // Dovecot writes the number of bodies it has sent into its log when a session logs out, and
  // CountBodies reads it there. The separator is the parameter of the test, so nested folders are
  // tried with each.
  ImportBesideServerTest()
      : server_(std::string("imap_logout_format = bodies=%{fetch_body_count}\nnamespace inbox {\n  separator = ") +
                GetParam() + "\n}\n") {
    server_.AddUser(kUser, "secret");
  }
  // The client works on profile_, which outlives it. Who wants a fresh account in a second round
  // has to empty that folder first.
  void Start() {
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  }
  // Lists each folder to its end before the next, so that the result does not depend on which
  // answer comes first. A listing that fails is reported, but the others still run.
  std::vector<std::string> Sync() {  // all folders
    const auto synced = client_->Expect<qx::SyncFoldersCallback>();
    qx::SyncFolders(account_, 2, synced);
    for (const entity::Mailbox& mailbox : std::get<1>(synced.Wait())) {
      const auto listed = client_->Expect<qx::ListMailCallback>();
      qx::ListNewMails(mailbox, {}, qx::kAllMails, 2, listed);
      EXPECT_FALSE(std::get<0>(listed.Wait()));
    }
    return ReadMails(client_.get(), account_);
  }
  // Returns when the uplink loop has called back. Most tests compare the mails before and after
  // it, because a wrong move that was queued here would show only once the server has carried it
  // out.
  void Replay() {  // what was done here
    const auto replayed = client_->Expect<std::function<void()>>();
    qx::StartSyncUplinkLoop(account_, 2, replayed);
    replayed.Wait();
  }
  // Has to be the last step of a test: the client goes first, so that its sessions end and are
  // logged, then the server, and only then is the log read. There is no client_ afterwards.
  int CountBodies() {  // that the server was asked for
    client_.reset();
    server_.Stop();
    const std::string log = server_.ReadLog();
    int count = 0;
    constexpr std::string_view kCount = "bodies=";
    // Adds up all sessions: with "bodies=1" and later "bodies=0" in the log the result is 1. The
    // step at the end of the loop moves past the hit, or find would return the same one for ever.
    for (size_t at = 0; (at = log.find(kCount, at)) != log.npos; ++at)
      count += std::stoi(log.substr(at + kCount.size()));
    return count;
  }

  static constexpr const char* kUser = "anna@example.org";
  // Without a Message-ID the import has to know this mail by other signs. The tests deliver it
  // with the time 946'700'000 and give the old copy 946'700'007, so a difference of seven seconds
  // must not make two mails of it.
  static constexpr const char* kNameless = "Subject: nameless\r\nDate: Sat, 1 Jan 2000 00:00:00 +0000\r\n\r\nT\r\n";
  // Declared before client_, so it is destroyed after it, and the client never outlives its
  // server.
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
};

TEST_P(ImportBesideServerTest, WhatTheServerHasIsBoundAndNotFetchedAgain) {
  const std::string received = "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\n";
  for (const char* name : {"a", "b"}) server_.Deliver(kUser, "INBOX", Message(name, received));
  server_.Deliver(kUser, "Work/Done", Message("c", received));
  server_.Deliver(kUser, "Sent", Message("sent", received));
  server_.DeliverAs(kUser, "INBOX", kNameless, "", 946'700'000);
  // The third column is 1 for a folder of the server and 0 for one that only the earlier client
  // had. Folders from 10 on lie in custom_1, custom_2 and so on by their place in the list, so 11,
  // Done, is custom_2.
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\t已发送\r\n10\t-1\t1\tWork\r\n11\t10\t1\tDone\r\n12\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), done(old_ / "acc/custom_2"), mine(old_ / "acc/custom_3");
    test::OldFolder(old_ / "acc/sent").Add(Message("sent", received), {.uid = "4"});
    // The ids are those of a server that was rebuilt since.
    in.Add("", {.high_flags = 2, .uid = "8"});  // its message is on the server alone
    in.Add(Message("a", received), {.uid = "3"});
    in.Add(Message("b", received), {.uid = "1"});
    in.Add(Message("gone there", received), {.uid = "2"});
    in.Add(kNameless, {.received = 946'700'007});
    done.Add(Message("c", received), {.uid = "9"});
    mine.Add(Message("d"));
  }
  Start();
  // An imported account has not seen its server's folders.
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailboxProvider(account_)->DeleteMailbox("Sent"); }));
  Prepare(client_.get(), account_, entity::kImap, 3);
  EXPECT_FALSE(Import());
  server_.Deliver(kUser, "INBOX", Message("newer", received));
  EXPECT_THAT(Sync(), UnorderedElementsAre("In/a u", "In/b u", "In/newer u", "In/gone there u", "In/nameless u",
                                           "Done/c u", "Mine/d u", "Sent/sent u"));
  // Five mails in In and one each in Done, Mine and Sent make eight. Listing again must not add a
  // second copy of a mail that the import has bound.
  EXPECT_EQ(Sync().size(), 8u);
  EXPECT_TRUE(test::RunUntil([&] {  // its text is fetched behind the listing
    return std::ranges::any_of(client_->ReadStoredMails(account_, "INBOX"),
                               [](const auto& mail) { return mail->Subject == "newer" && mail->Summary; });
  }));
  EXPECT_EQ(CountBodies(), 1);  // the new one
}

// The user sorted mails there that his server has in its inbox.
TEST_P(ImportBesideServerTest, TheServersCopyTakesTextFolderAndStar) {
  // The server has b in its inbox and the earlier client has it in Mine, so b is expected in Mine
  // alone. The mail in Trash stays there, although the old inbox still holds it.
  for (const char* name : {"a", "b", "c"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Trash", Message("thrown away since"));
  server_.Deliver(kUser, "INBOX", "Subject: without id\r\n\r\nT");
  server_.DeliverAs(kUser, "INBOX", kNameless, "", 946'700'000);
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    in.Add(Message("a"), {.starred = 1});
    in.Add("Subject: c\r\nMessage-ID: <c@x>\r\n\r\n", {.high_flags = 2});  // its text is on the server alone
    in.Add(Message("only here"));
    in.Add(Message("thrown away since"));
    in.Add("Subject: another without id\r\n\r\nT");
    in.Add(kNameless, {.received = 946'700'007});
    mine.Add(Message("b"));
    // The same Message-ID, but another header. The first b takes the copy of the server, and the
    // second has to come as a mail of its own, so Mine shows b twice.
    mine.Add(Message("b", "X: 1\r\n"));
  }
  Start();
  // The last argument decides what becomes of a mail that the server has in one folder and the
  // earlier client in a folder of its own. The tests that pass 1 expect it to move there, those
  // that pass 3 expect a copy in both.
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  const auto expected =
      UnorderedElementsAre("In/a us", "In/c u", "In/without id u", "In/only here u", "In/nameless u",
                           "In/another without id u", "Mine/b u", "Mine/b u", "Trash/thrown away since u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
    // These two have no text here: the old copy of c is only a header, and the other was never in
    // the old folders. All others took their text from the old files.
    EXPECT_EQ(!mail->Summary, mail->Subject == "c" || mail->Subject == "without id") << mail->Subject;
  }
  EXPECT_THAT(Sync(), expected);
  EXPECT_EQ(CountBodies(), 0);
}

// He went on with his mails elsewhere before he came here.
TEST_P(ImportBesideServerTest, WhatWasMovedDeletedOrUnstarredSinceStaysSo) {
  server_.Deliver(kUser, "Work", Message("moved"));
  server_.DeliverAs(kUser, "Work", kNameless, "", 946'700'000);
  server_.Deliver(kUser, "Trash", Message("thrown away"));
  server_.Deliver(kUser, "INBOX", Message("star taken away"));
  const auto expected =
      UnorderedElementsAre("Work/moved u", "Work/nameless u", "Trash/thrown away u", "In/star taken away u");
  // The first round imports into a new account, the second into one that has listed the server
  // before. The server is not reset between them, so a change that the first Replay wrongly sent
  // would spoil the second round as well.
  for (const bool was_here : {false, true}) {
    WriteOldAccount(old_.path(), 3, "1\t-1\t1\tI");
    {
      test::OldFolder in(old_ / "acc/in");
      // All three are starred in the old folder and none on the server. The expected lines have no
      // s, so the state on the server wins.
      for (const char* name : {"moved", "thrown away", "star taken away"}) in.Add(Message(name), {.starred = 1});
      in.Add(kNameless, {.received = 946'700'007});
    }
    Start();
    if (was_here) {
      Sync();
    } else {
      Prepare(client_.get(), account_, entity::kImap, 3);
    }
    EXPECT_FALSE(Import(was_here ? old_.path() : ""));
    EXPECT_THAT(ReadMails(client_.get(), account_), expected);
    Replay();
    EXPECT_THAT(Sync(), expected);
    // The client has to be gone before its profile is emptied. The next Start then makes the
    // account anew.
    client_.reset();
    for (const auto& entry : std::filesystem::directory_iterator(profile_.path())) std::filesystem::remove_all(entry);
  }
}

// The import brings what lies here without the server, when that does not answer.
TEST_P(ImportBesideServerTest, WhatWasMovedSinceIsThereOnceThoughTheServerWasAway) {
  server_.Deliver(kUser, "Work", Message("moved"));
  server_.Deliver(kUser, "Trash", Message("thrown away"));
  server_.Deliver(kUser, "INBOX", Message("still there"));
  // Shares its date and its time of delivery with kNameless, so the two can be told apart only by
  // what else they hold, such as the subject.
  const std::string without_id = "Subject: without id\r\nDate: Sat, 1 Jan 2000 00:00:00 +0000\r\n\r\nT\r\n";
  server_.DeliverAs(kUser, "Work", kNameless, "", 946'700'000);
  server_.DeliverAs(kUser, "INBOX", without_id, "", 946'700'000);
  WriteOldAccount(old_.path(), 3, "1\t-1\t1\tI\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_2");
    for (const char* name : {"moved", "thrown away", "still there", "gone there"}) in.Add(Message(name));
    for (const std::string& mail : {std::string(kNameless), without_id}) in.Add(mail, {.received = 946'700'007});
    mine.Add(Message("moved"));  // a copy of its own
  }
  for (const bool is_away : {false, true}) {
    test::IMAPRelay relay(server_.imap_port());
    // Start would connect to the server itself. Here the account has to go through the relay, so
    // that the test can disturb it.
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(relay.port(), kUser, "secret");
    Prepare(client_.get(), account_, entity::kImap, 3);
    if (is_away) {
      server_.Kill();
    } else {
      // Strikes at the LIST command. The check of has_struck below makes sure that this happened
      // in the second round, as the test would otherwise pass without any disturbance. In the
      // first round nothing is armed, because the server is killed instead.
      relay.Arm({.command = "LIST", .passes = true});
    }
    EXPECT_FALSE(Import());
    if (is_away) server_.Start();
    EXPECT_THAT(Sync(), UnorderedElementsAre("Work/moved u", "Work/nameless u", "Trash/thrown away u",
                                             "In/still there u", "In/without id u", "In/gone there u", "Mine/moved u"));
    client_.reset();
    EXPECT_NE(relay.has_struck(), is_away);
    for (const auto& entry : std::filesystem::directory_iterator(profile_.path())) std::filesystem::remove_all(entry);
  }
}

// By another device, into a folder that was listed before.
TEST_P(ImportBesideServerTest, WhatIsMovedWhileTheServerIsListedIsThereOnce) {
  server_.Deliver(kUser, "INBOX", Message("a"));
  server_.Deliver(kUser, "Work", Message("moved"));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t1\tWork");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  test::OldFolder(old_ / "acc/custom_1").Add(Message("moved"));
  Start();
  Prepare(client_.get(), account_, entity::kImap, 3);
  // Runs in the middle of the import. It plays the other device by hand: the mail vanishes from
  // Work and is delivered to the inbox, which may have been listed by then.
  on_first_mails_ = [this] {
    // A maildir keeps new mails in new and those that a session has seen in cur. By now the mail
    // may lie in either.
    for (const char* const part : {"/.Work/new", "/.Work/cur"}) {
      for (const auto& mail : std::filesystem::directory_iterator(server_.mail_folder(kUser) + part)) {
        std::filesystem::remove(mail);
      }
    }
    server_.Deliver(kUser, "INBOX", Message("moved"));
  };
  EXPECT_FALSE(Import());
  EXPECT_THAT(Sync(), UnorderedElementsAre("In/a u", "In/moved u"));
}

// Scanners, faxes and scripts send all their mails so, some within a second.
TEST_P(ImportBesideServerTest, MailsThatShareAMessageIdKeepEachItsText) {
  WriteFolders("1\t-1\t1\tI");
  // The first two characters become the hour in the date. The last three pages therefore share
  // Message-ID and date, 12:00:00, and differ only in subject and text.
  const std::vector<std::string> pages = {"10", "11", "12", "12 again", "12 last"};
  const auto make = [](const std::string& page) {
    return "Subject: " + page + "\r\nMessage-ID: <scan@x>\r\nDate: Mon, 5 Jan 2026 " + page.substr(0, 2) +
           ":00:00 +0000\r\n\r\nText of " + page + "\r\n";
  };
  // Backwards, so that pairing the mails by their order would give them the wrong texts.
  for (const std::string& page : pages | std::views::reverse) server_.Deliver(kUser, "INBOX", make(page));
  {
    test::OldFolder in(old_ / "acc/in");
    // page[1] is a character, so 10 gives 1000 + 48 = 1048, 11 gives 1049, and the three pages of
    // 12 all give 1050. The time does not tell those three apart either.
    for (const std::string& page : pages) in.Add(make(page), {.sent = 1000 + page[1]});
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 3);
  EXPECT_FALSE(Import());
  EXPECT_EQ(Sync().size(), pages.size());
  for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
    // Stops here when the text is missing, since the next line reads through the pointer.
    ASSERT_TRUE(mail->Summary) << mail->Subject;
    EXPECT_EQ(*mail->Summary, "Text of " + mail->Subject);
  }
}

// A folder of an IMAP account that only the earlier client had holds copies.
TEST_P(ImportBesideServerTest, AnOldImapAccountMovesNothingOnItsServer) {
  server_.Deliver(kUser, "Work", Message("filed since"));
  for (const char* name : {"copied", "header"}) server_.Deliver(kUser, "INBOX", Message(name));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_2");
    in.Add(Message("copied"));
    in.Add("", {.high_flags = 2, .uid = "2"});
    // The server has all three in other folders. Each must stay where it is there and also be in
    // Mine, before and after Replay.
    for (const char* name : {"filed since", "copied", "header"}) mine.Add(Message(name));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 3);
  EXPECT_FALSE(Import());
  const auto expected = UnorderedElementsAre("Work/filed since u", "In/copied u", "In/header u", "Mine/filed since u",
                                             "Mine/copied u", "Mine/header u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  Replay();
  EXPECT_THAT(Sync(), expected);
}

// It made the folders before the server was asked, and this has fewer, or calls them otherwise.
TEST_P(ImportBesideServerTest, AnImportThatAnEarlierVersionHasBegunLeavesNoFolderOut) {
  server_.Deliver(kUser, "INBOX", Message("a"));
  server_.Deliver(kUser, "Work", Message("w"));
  // The server has only the inbox and Work. Done and Gone are marked as folders of the server but
  // are missing there, and Mine never was one. All three must keep their mails.
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t1\tWork\r\n11\t10\t1\tDone\r\n12\t-1\t1\tGone\r\n13\t-1\t0\tMine");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  test::OldFolder(old_ / "acc/custom_1").Add(Message("w"));
  test::OldFolder(old_ / "acc/custom_2").Add(Message("d"));
  test::OldFolder(old_ / "acc/custom_3").Add(Message("g"));
  test::OldFolder(old_ / "acc/custom_4").Add(Message("m"));
  Start();
  Prepare(client_.get(), account_, entity::kImap, 3);
  // Puts the account into the state in which such an import left it: the folders are made from the
  // old list alone, their numbers are in the record, and the stage is kPrepared. Import then has
  // to go on from there.
  ASSERT_TRUE(client_->OnDb([&] {
    std::shared_ptr<const AccountRecord> stored;
    if (!storage::GetAccountConfigProvider(account_)->GetMigrationContext(&stored)) return false;
    // The stored record is shared and const, so the change is made to a copy and stored as a
    // whole.
    AccountRecord record = *stored;
    record.currentMigrationType = kPrepared;
    const MappedFolders mapped = migration::MakeMailboxes({account_, entity::kImap}, ReadFolders(record.accountPath));
    record.accountMbox = mapped.numbers;
    for (const auto& mailbox : mapped.mailboxes) storage::GetMailboxProvider(account_)->InsertMailbox(mailbox);
    return StoreAccountRecord(record);
  }));
  EXPECT_FALSE(Import());
  const auto expected = UnorderedElementsAre("In/a u", "Work/w u", "Done/d u", "Gone/g u", "Mine/m u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  Replay();
  EXPECT_THAT(Sync(), expected);
}

// Its index marks mails in a way that means something else where they came by IMAP.
TEST_P(ImportBesideServerTest, AnAccountThatWasNotOfImapBringsAllItsMails) {
  WriteOldAccount(old_.path(), 2, "1\t-1\t0\tIn");
  // In an account of type 3 this value goes with mails whose text is on the server alone. Here the
  // type is 2, and the mail must come although the server has nothing of the kind.
  test::OldFolder(old_ / "acc/in").Add(Message("marked"), {.high_flags = 2});
  Start();
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_THAT(ReadMails(client_.get(), account_), ElementsAre("In/marked u"));
}

// Both folders are unknown to the server, and their mails decide. The mail in Mine is only here,
// so the folder stays local. The server has b, so Sorted is made there, and b moves from the inbox
// into it.
TEST_P(ImportBesideServerTest, AFolderThatWasOnlyHereStaysHere) {
  for (const char* name : {"a", "b"}) server_.Deliver(kUser, "INBOX", Message(name));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine\r\n11\t-1\t0\tSorted");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1"), sorted(old_ / "acc/custom_2");
    in.Add(Message("a"));
    mine.Add(Message("only here"));
    sorted.Add(Message("b"));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  // Before Replay, because b can move on the server only when its new folder exists there.
  const auto made = client_->Expect<qx::SyncLocalFoldersCallback>();
  qx::SyncLocalFolders(account_, 2, made);
  EXPECT_FALSE(std::get<2>(made.Wait()));
  Replay();
  EXPECT_THAT(Sync(), UnorderedElementsAre("In/a u", "Mine/only here u", "Sorted/b u"));
  std::map<std::string, int> states;
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_)) states[mailbox.DisplayName] = mailbox.SyncState;
  EXPECT_EQ(states["Mine"], entity::kNotOnServer);
  EXPECT_EQ(states["Sorted"], entity::kOnServer);
}

// Its mails show whether it is: the server gets none before they are here.
TEST_P(ImportBesideServerTest, AFolderWhoseMailsAreStillToComeIsNotMadeThere) {
  Start();
  ASSERT_TRUE(test::StoreLocalFolder(client_.get(), account_, "Mine"));
  // The same folder is tried twice, first while the record says that mails are still to come, then
  // when it says that they are done. Only the second call may make it on the server.
  for (const bool all_mails_done : {false, true}) {
    cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
      auto record = std::make_shared<AccountRecord>();
      record->wasHere = true;
      record->allMailsDone = all_mails_done;
      info->config.MigrationContext = record;
    });
    const auto made = client_->Expect<qx::SyncLocalFoldersCallback>();
    qx::SyncLocalFolders(account_, 2, made);
    EXPECT_EQ(std::get<1>(made.Wait()), all_mails_done);
  }
}

// He works with it since, here and elsewhere.
TEST_P(ImportBesideServerTest, AnAccountThatWasHereGetsWhatItLacks) {
  for (const char* name : {"same", "sorted", "new"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Work/Done", Message("filed since"));
  server_.Deliver(kUser, "Sent Items", Message("sent"));
  WriteOldAccount(old_.path(), 3,
                  "1\t-1\t1\tI\r\n4\t-1\t1\t已发送\r\n10\t-1\t1\tWork\r\n11\t10\t1\tDone\r\n12\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), sent(old_ / "acc/sent"), done(old_ / "acc/custom_2"),
        mine(old_ / "acc/custom_3");
    // All three carry the same uid, so nothing can be bound by it. The flag shows whose state
    // counts: "gone there" comes from the old folder and has no u, while "same" is known here and
    // keeps its u.
    for (const char* name : {"same", "filed since", "gone there"}) in.Add(Message(name), {.flags = 1, .uid = "1"});
    sent.Add(Message("sent"));
    done.Add(Message("old"));
    for (const char* name : {"sorted", "only here"}) mine.Add(Message(name));
  }
  Start();
  Sync();
  // Delivered after the Sync, so the account does not know this mail when the import begins.
  server_.Deliver(kUser, "INBOX", Message("newest"));
  EXPECT_FALSE(Import(old_.path()));
  const auto expected =
      UnorderedElementsAre("In/same u", "In/sorted u", "In/new u", "In/newest u", "In/gone there ", "Sent Items/sent u",
                           "Done/filed since u", "Done/old u", "Mine/sorted u", "Mine/only here u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  Replay();
  EXPECT_THAT(Sync(), expected);
  // A second run over the same folders must find everything in place and add nothing.
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_THAT(Sync(), expected);
}

// What the earlier client had by POP3, or of the maker's enterprise mail, it had sorted into folders of its own.
TEST_P(ImportBesideServerTest, WhatDidNotComeByImapMovesNothingInAnAccountThatWasHere) {
  // Settings hold for the whole process, so they are set back at the end. Otherwise the tests that
  // run later would see them too.
  shared::SetServiceSettings(shared::JsonRead(R"({"enterprise_mail":{"imap_host":"127.0.0.1"}})"));
  for (const char* name : {"a", "sorted"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Work", Message("filed since"));
  const auto expected =
      UnorderedElementsAre("In/a u", "In/sorted u", "Mine/sorted u", "Mine/only here u", "Work/filed since u");
  for (const int old_type : {1, 2}) {
    WriteOldAccount(old_.path(), old_type, "1\t-1\t0\tI\r\n10\t-1\t0\tMine");
    {
      test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
      in.Add(Message("a"));
      // The place on the server decides. "sorted" is in the inbox there and gets a copy in Mine.
      // "filed since" has been put into Work, so it stays there and Mine gets none. "only here" is
      // unknown to the server and simply comes.
      for (const char* name : {"sorted", "filed since", "only here"}) mine.Add(Message(name));
    }
    Start();
    Sync();
    EXPECT_FALSE(Import(old_.path()));
    EXPECT_THAT(ReadMails(client_.get(), account_), expected);
    Replay();
    EXPECT_THAT(Sync(), expected);
    client_.reset();
    for (const auto& entry : std::filesystem::directory_iterator(profile_.path())) std::filesystem::remove_all(entry);
  }
  shared::SetServiceSettings({});
}

// What lies in a folder of the server is older news than what the server says today.
TEST_P(ImportBesideServerTest, AMailThatHasLeftAFolderOfTheServerDoesNotGoBackThere) {
  for (const char* name : {"taken out", "sorted"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Work", Message("w"));
  // Work is marked as a folder of the server, Mine as one of the earlier client. "taken out" lies
  // in the old Work but in the inbox today, so it stays in the inbox alone. "sorted" lies in Mine
  // and is expected in both places.
  WriteOldAccount(old_.path(), 3, "1\t-1\t1\tI\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine");
  {
    test::OldFolder work(old_ / "acc/custom_1"), mine(old_ / "acc/custom_2");
    for (const char* name : {"taken out", "w"}) work.Add(Message(name));
    mine.Add(Message("sorted"));
  }
  Start();
  Sync();
  EXPECT_FALSE(Import(old_.path()));
  Replay();
  EXPECT_THAT(Sync(), UnorderedElementsAre("In/taken out u", "In/sorted u", "Work/w u", "Mine/sorted u"));
}

// He has cleared the server of them since.
TEST_P(ImportBesideServerTest, WhatTheUserKeepsInAFolderOfHisOwnDoesNotPassAwayWithTheServersCopy) {
  // Each mail is named after its folder. Mine holds a copy of both, and these must come although
  // the copies of the server are cleared away or in Trash. The old inbox holds the one from Trash
  // as well, and that must not bring it back to In.
  for (const char* folder : {"INBOX", "Trash"}) server_.Deliver(kUser, folder, Message(folder));
  WriteOldAccount(old_.path(), 3, "1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (const char* name : {"INBOX", "Trash"}) mine.Add(Message(name));
    in.Add(Message("Trash"));
  }
  Start();
  Sync();
  for (const char* const folder : {"/new", "/cur"}) std::filesystem::remove_all(server_.mail_folder(kUser) + folder);
  const std::vector<entity::MailMetaPtr> cleared = client_->ReadStoredMails(account_, "INBOX");
  // The next line takes the first mail, so there has to be one.
  ASSERT_EQ(cleared.size(), 1u);
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetAccountStorage(account_)->RecycleMails({cleared[0]->LocalId}); }));
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_THAT(ReadMails(client_.get(), account_),
              UnorderedElementsAre("Mine/INBOX u", "Mine/Trash u", "Trash/Trash u"));
}

// The account knows "same" and "sorted" when the server goes away. "later" and "sorted later" have
// reached the server but not the client, so the import takes them as mails that lie only here.
// When the server is back, they must be matched with its copies.
TEST_P(ImportBesideServerTest, AnAccountThatWasHereTakesOldMailsWithoutItsServerToo) {
  for (const char* name : {"same", "sorted"}) server_.Deliver(kUser, "INBOX", Message(name));
  Start();
  Sync();
  for (const char* name : {"later", "sorted later"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Stop();
  WriteOldAccount(old_.path(), 3, "1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (const char* name : {"same", "later", "gone there"}) in.Add(Message(name));
    for (const char* name : {"sorted", "sorted later", "only here"}) mine.Add(Message(name));
  }
  EXPECT_TRUE(Import(old_.path()));
  // The first run ends with an error because the server does not answer. With the stage set to
  // kTakingMails the next run takes the old mails without it.
  ASSERT_TRUE(
      client_->OnDb([&] { return storage::GetAccountConfigProvider(account_)->SetMigrationType(kTakingMails); }));
  EXPECT_FALSE(Import());
  std::vector<std::string> expected = {"In/same u",     "In/sorted u",         "In/later u",      "In/gone there u",
                                       "Mine/sorted u", "Mine/sorted later u", "Mine/only here u"};
  EXPECT_THAT(ReadMails(client_.get(), account_), testing::UnorderedElementsAreArray(expected));
  server_.Start();
  Replay();
  Sync();
  const auto synced = client_->Expect<qx::DoneCallback>();
  // Sync has only listed the folder. This flow brings the changes of the inbox as well, and the
  // test waits for its end before it compares.
  qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, "INBOX"),
                                                                              2, {.done = synced});
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  Replay();
  expected.push_back("In/sorted later u");  // the server keeps what it has
  EXPECT_THAT(Sync(), testing::UnorderedElementsAreArray(expected));
}

TEST_P(ImportBesideServerTest, ATextThatIsOnTheServerAloneIsThereWhenItIsRead) {
  for (const char* name : {"a", "b"}) server_.Deliver(kUser, "INBOX", Message(name));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    // Only the header is here, and the flag says so. The Message-ID is the one link to the mail on
    // the server, from which the text has to come.
    in.Add("Subject: a\r\nMessage-ID: <a@x>\r\n\r\n", {.high_flags = 2});
    mine.Add("Subject: b\r\nMessage-ID: <b@x>\r\n\r\n", {.high_flags = 2});
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), UnorderedElementsAre("In/a u", "Mine/b u"));
  Replay();
  // Relies on the local ids of a new profile, which holds just these two mails.
  for (const int64_t id : {1, 2}) {
    const auto fetched = client_->Expect<std::function<void(const entity::MailPtr&, const shared::ErrorPtr&)>>();
    qx::FetchMail(account_, id, true, 2, {.fetch_done = fetched});
    EXPECT_FALSE(std::get<1>(fetched.Wait()));
    const std::shared_ptr<entity::Mail> mail = client_->OnDb([&] { return storage::LoadFullMail(account_, id); });
    // Either pointer may be empty when the text has not come, and the next line reads through
    // both.
    ASSERT_TRUE(mail && mail->meta->Summary);
    EXPECT_EQ(*mail->meta->Summary, "Text of " + mail->meta->Subject);
  }
}

// All mails of the server are shown before those of the earlier client are read.
TEST_P(ImportBesideServerTest, WhatTheUserDoesToMailsMeanwhileStays) {
  for (const char* name : {"moved", "deleted", "left"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Work", Message("sorted"));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_2");
    for (const char* name : {"moved", "deleted", "left"}) in.Add(Message(name));
    mine.Add(Message("sorted"));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  // Runs while the mails of the server are shown and the old ones are not yet read. "moved" goes
  // to Work and "deleted" goes away, although the old inbox still holds both, so the import must
  // not put them back.
  on_first_mails_ = [this] {
    qx::SyncUplinkService service;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
      entity::SyncInfo change =
          storage::MakeMoveSyncInfo({account_, entity::kImap}, mail->LocalId, mail->RemoteId, mail->Mailbox, "Work");
      if (mail->Subject == "moved") service.QueueStar(account_, 2, {change});
      // The change was made as a move to Work. Only its type is altered for the deletion, after
      // the move has been queued with its own copy in the list.
      change.Type = entity::kDeleteMail;
      if (mail->Subject == "deleted") service.QueueDelete(account_, 2, {change});
    }
    // Has no work of its own. What counts is its place behind the queued changes and before the
    // import goes on.
    client_->OnDb([] { return true; });
  };
  EXPECT_FALSE(Import());
  const auto expected = UnorderedElementsAre("In/left u", "Work/moved u", "Mine/sorted u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  Replay();
  EXPECT_THAT(Sync(), expected);
}

// Each side has a mail in both folders and one in a single folder, and these differ: the server
// has "new" in the inbox, the earlier client has it in Sent. A copy in one folder must not stand
// in for the copy in the other, so three names give six mails.
TEST_P(ImportBesideServerTest, WhoWroteToHimselfHasWhatHeSentAndWhatHeGot) {
  for (const char* name : {"both", "new"}) server_.Deliver(kUser, "INBOX", Message(name));
  for (const char* name : {"both", "gone there"}) server_.Deliver(kUser, "Sent", Message(name));
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\tSent");
  {
    test::OldFolder in(old_ / "acc/in"), sent(old_ / "acc/sent");
    for (const char* name : {"both", "gone there"}) in.Add(Message(name));
    for (const char* name : {"both", "new"}) sent.Add(Message(name));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  // The folder for sent mails may go by another name, so whatever stands before the slash becomes
  // Sent: "Sent Items/new u" turns into "Sent/new u". Lines of the inbox stay as they are.
  const auto read = [&](std::vector<std::string> mails) {
    for (std::string& mail : mails) {
      if (!mail.starts_with("In/")) mail.replace(0, mail.find('/'), "Sent");
    }
    return mails;
  };
  const auto expected = UnorderedElementsAre("In/both u", "In/new u", "In/gone there u", "Sent/both u", "Sent/new u",
                                             "Sent/gone there u");
  EXPECT_THAT(read(ReadMails(client_.get(), account_)), expected);
  EXPECT_THAT(read(Sync()), expected);
}

// Mails that he got have gone through servers, which wrote lines into them.
TEST_P(ImportBesideServerTest, WhatTheUserDoesMeanwhileToWhatHeHasSentStaysToo) {
  // The copy that he got has a Received line and the one that he sent has none. That is how the
  // two differ, although they share the rest.
  server_.Deliver(kUser, "INBOX", "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\n" + Message("to himself"));
  for (const char* name : {"deleted", "filed", "left"}) server_.Deliver(kUser, "Sent", Message(name));
  server_.Deliver(kUser, "Work", Message("w"));
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\tSent");
  {
    test::OldFolder sent(old_ / "acc/sent");
    for (const char* name : {"deleted", "filed", "left", "to himself"}) sent.Add(Message(name));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  // Prepares a move to Work and then sets the type that the caller wants, so deletions and moves
  // take the same way through QueueDelete.
  const auto change = [this](const std::string& mailbox, const std::string& subject, entity::SyncType type) {
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, mailbox)) {
      if (mail->Subject != subject) continue;
      entity::SyncInfo info =
          storage::MakeMoveSyncInfo({account_, entity::kImap}, mail->LocalId, mail->RemoteId, mail->Mailbox, "Work");
      info.Type = type;
      qx::SyncUplinkService().QueueDelete(account_, 2, {info});
    }
    client_->OnDb([] { return true; });
  };
  // The hook replaces itself: its first call deletes the mail in the inbox, its second changes
  // those in Sent. The deleted mail must still come to Sent, since there it is the copy that he
  // sent.
  on_first_mails_ = [&] {
    change("INBOX", "to himself", entity::kDeleteMail);
    on_first_mails_ = [&] {
      change("Sent", "deleted", entity::kDeleteMail);
      change("Sent", "filed", entity::kMoveMail);
    };
  };
  EXPECT_FALSE(Import());
  const auto expected = UnorderedElementsAre("Sent/left u", "Sent/to himself u", "Work/filed u", "Work/w u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  Replay();
  EXPECT_THAT(Sync(), expected);
}

TEST_P(ImportBesideServerTest, AClientThatEndsMeanwhileGoesOnAtItsNextStart) {
  constexpr int kMails = 120;
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (int i = 0; i < kMails; ++i) {
      // Two of three mails are on the server, 80 of 120. Odd numbers lie in the old inbox and even
      // ones in Mine, so there are mails of each folder with and without a copy on the server: 1
      // has one, 3 has none.
      if (i % 3) server_.Deliver(kUser, "INBOX", Message(std::to_string(i)));
      (i % 2 ? in : mine).Add(Message(std::to_string(i)));
    }
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  // Breaks the import off after ever longer times, to meet it at different stages. Each new client
  // opens the same profile and has only what was stored there. The account is not added again, so
  // account_ still holds.
  for (const int ms : {1, 30, 60, 120, 240}) {
    MigrationManager::GetInstance()->Start("", {.mailboxes_imported = cache::UpdateMailboxes});
    // The condition is never true, so this simply lets the import run for the given time.
    test::RunUntil([] { return false; }, ms);
    MigrationManager::GetInstance()->Quit();
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }
  EXPECT_FALSE(Import());
  const std::vector<std::string> mails = Sync();
  // The list shows mails that are missing, the set shows those that came twice under one name.
  // Both have to count 120.
  const std::set<std::string> each(mails.begin(), mails.end());
  EXPECT_EQ(mails.size(), kMails);
  EXPECT_EQ(each.size(), kMails);
  for (int i = 0; i < kMails; ++i) {
    EXPECT_TRUE(each.contains((i % 2 ? "In/" : "Mine/") + std::to_string(i) + " u")) << i;
  }
  EXPECT_EQ(CountBodies(), 0);
}

// As a client finds it that ended between them.
TEST_P(ImportBesideServerTest, TheSecondMailWithOneIdComesAlsoInAnotherRun) {
  for (const char* name : {"a", "b"}) server_.Deliver(kUser, "INBOX", Message(name));
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  test::OldFolder(old_ / "acc/custom_1").Add(Message("b"));
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), UnorderedElementsAre("In/a u", "Mine/b u"));
  Replay();
  // Each old folder now has a second mail with the same Message-ID, as if the first run had ended
  // before it came to that one.
  for (const std::string name : {"a", "b"}) {
    test::OldFolder folder(old_ / (name == "a" ? "acc/in" : "acc/custom_1"));
    folder.Add(Message(name));
    folder.Add(Message(name, "X: 1\r\n"), {.sent = 2000});
  }
  // Sets the record back to the stage at which the mails of the server are taken, and marks the
  // work as not done, so that Import goes through the folders again. The first mails must not be
  // doubled by that.
  ASSERT_TRUE(client_->OnDb([&] {
    std::shared_ptr<const AccountRecord> stored;
    if (!storage::GetAccountConfigProvider(account_)->GetMigrationContext(&stored)) return false;
    AccountRecord record = *stored;
    record.currentMigrationType = kTakingServerMails;
    record.allMailsDone = false;
    return StoreAccountRecord(record);
  }));
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), UnorderedElementsAre("In/a u", "In/a u", "Mine/b u", "Mine/b u"));
}

// The server stops after the account is prepared. The old mails come without it, and "new", which
// only the server has, is missing until it is back. Then the copy of b in its inbox has to give
// way to the one in Mine.
TEST_P(ImportBesideServerTest, WhatLiesHereComesAlsoWithoutTheServer) {
  for (const char* name : {"a", "b", "new"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Sent", Message("sent"));
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\tSent\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), sent(old_ / "acc/sent"), mine(old_ / "acc/custom_1");
    in.Add(Message("a"));
    sent.Add(Message("sent"));
    mine.Add(Message("b"));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  server_.Stop();
  EXPECT_TRUE(Import());
  ASSERT_TRUE(
      client_->OnDb([&] { return storage::GetAccountConfigProvider(account_)->SetMigrationType(kTakingMails); }));
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), UnorderedElementsAre("In/a u", "Sent/sent u", "Mine/b u"));
  server_.Start();
  // The listing shows b in the inbox again, as the server still has it there. It is gone from
  // there only after the flow below, which is why the end waits for the state and does not compare
  // at once.
  EXPECT_THAT(Sync(), Contains("In/b u"));
  const auto synced = client_->Expect<qx::DoneCallback>();
  qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, "INBOX"),
                                                                              2, {.done = synced});
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  const std::vector<std::string> expected = {"In/a u", "In/new u", "Mine/b u", "Sent/sent u"};
  EXPECT_TRUE(test::RunUntil([&] {
    std::vector<std::string> mails = ReadMails(client_.get(), account_);
    // expected is compared as a list, so it has to be written in sorted order.
    std::ranges::sort(mails);
    return mails == expected;
  }));
}

TEST_P(ImportBesideServerTest, ARefusedLoginIsCalledSoAlsoWhenAnotherHasHeardIt) {
  WriteFolders("1\t-1\t1\tI");
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  server_.AddUser(kUser, "changed");
  server_.Stop();  // with the connection that is logged in
  server_.Start();
  // The second run has to give the same reason as the first and not some general failure, although
  // the refusal has been met before.
  for (int run = 0; run < 2; ++run) {
    const shared::ErrorPtr error = Import();
    ASSERT_TRUE(error);
    EXPECT_EQ(error->code, MigrationContext::kCannotLogIn);
  }
}

// Both accounts import from the same old folder. The one with the changed password fails and stays
// empty, and its error is what Import returns, yet the other must have its mail by then.
TEST_P(ImportBesideServerTest, AnAccountWhoseServerRefusesHoldsNoOtherUp) {
  constexpr const char* kOther = "ben@example.org";
  server_.AddUser(kOther, "secret");
  WriteFolders("1\t-1\t1\tI");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  Start();
  const int64_t other = client_->AddIMAPAccount(server_, kOther, "secret");
  for (const int64_t account : {account_, other}) Prepare(client_.get(), account, entity::kImap, 3);
  server_.AddUser(kUser, "changed");
  server_.Stop();  // with the connection that is logged in
  server_.Start();
  const shared::ErrorPtr error = Import();
  ASSERT_TRUE(error);
  EXPECT_EQ(error->code, MigrationContext::kCannotLogIn);
  EXPECT_THAT(ReadMails(client_.get(), account_), testing::IsEmpty());
  EXPECT_THAT(ReadMails(client_.get(), other), ElementsAre("In/a u"));
}

// Runs each test above once with either separator. The tests always write nested folders with a
// slash, as in Work/Done, whatever the server uses.
INSTANTIATE_TEST_SUITE_P(Separators, ImportBesideServerTest, testing::Values('/', '.'));

}  // namespace
}  // namespace migration
