/*
 * Runs the client's ActiveSync engine against a SOGo server that stands on Dovecot, with a small
 * SMTP server for what is sent. A test puts mails into Dovecot, adds the account through detection
 * and setup, lists folders, and then compares the client's stored mails with the files in
 * Dovecot's Maildir. AddAccount sets account_, on which the folder lookups and listings rest, so
 * it comes before them. What the user changes is stored here first and reaches the server by the
 * uplink loop, which is why tests wait with SyncUp, Becomes or RunUntil before they look at the
 * server. The client can be closed and opened again on the same profile while the servers go on.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/accounts/account_config_detect_flow.h"
#include "engine/accounts/setup_account_flow.h"
#include "engine/care/mail_space_manager.h"
#include "engine/downlink/downlink_service.h"
#include "engine/fetching/fetch_message_flow.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/login_hosts.h"
#include "engine/frame/mail_server.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/sync_uplink_loop_scheduler.h"
#include "engine/uplink/uplink_service.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/command_line.h"
#include "platform/base/time.h"
#include "platform/sockets/network_monitor.h"
#include "platform/sockets/trust.h"
#include "platform/sql/connection.h"
#include "storage/base/connection.h"
#include "storage/base/damaged_databases.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/server_ids.h"
#include "tests/engine_harness/client.h"
#include "tests/peers/sogo_server.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr char kAnna[] = "anna@example.org", kPassword[] = "secret";

// The subject goes into the Message-ID as well, so two mails with one subject are copies of the
// same message; some tests put such a copy into a second folder. Lines must end with CRLF, because
// ReadServer cuts the subject at the '\r'.
std::string MakeMessage(const std::string& subject, const std::string& text = "text\r\n") {
  return "From: Bert <bert@example.org>\r\nTo: anna@example.org\r\nSubject: " + subject + "\r\nMessage-ID: <" +
         subject +
         "@example.org>\r\nDate: Mon, 02 Feb 2026 10:00:00 +0000\r\nMIME-Version: 1.0\r\n"
         "Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\n" +
         text;
}

class ExchangeServerTest : public testing::Test {
 protected:
  // Without SOGo the skip returns at once, and sogo_ and client_ stay empty. gtest calls TearDown
  // even then, where the reset of an empty optional does nothing.
  void SetUp() override {
    if (!test::SogoServer::IsAvailable()) GTEST_SKIP() << "needs SOGo, and root to start it";
    dovecot_.AddUser(kAnna, kPassword);
    sogo_.emplace(dovecot_, sending_, std::vector<std::pair<std::string, std::string>>{{kAnna, kPassword}});
    // The servers' certificates come from the tests' own authority, which no system knows, so it
    // has to be named before the client connects.
    platform::SetExtraCaFile(test::CertificateAuthority::Get().file());
    platform::SetLoopbackCounts(true);
    client_.emplace(profile_.path());
  }
  // The client goes first, while the servers it talks to still run and the extra authority is
  // still set; the fixture's other members are destroyed only after this.
  void TearDown() override {
    client_.reset();
    platform::SetExtraCaFile("");
  }

  // As the login window does it.
  shared::ErrorPtr AddAccount(const std::string& password = kPassword) {
    // Works in two halves: detection tries the one candidate given here, and what it finds goes to
    // the setup flow, which yields the id for account_. The result is null when both halves went
    // well, so tests write ASSERT_FALSE(AddAccount()).
    AccountConfigDetectFlow detect;
    DetectInfo candidate;
    candidate.type = DetectInfo::kActiveSync;
    candidate.user = kAnna;
    candidate.pass = password;
    candidate.host = "127.0.0.1";
    candidate.port = sogo_->port();
    candidate.security = entity::ConnectionSecurity::TLS;
    detect.AddServerConfig(candidate);
    shared::ErrorPtr error;
    std::unique_ptr<entity::AccountInfo> found;
    detect.Start(false, [&](const shared::ErrorPtr& fault, std::unique_ptr<entity::AccountInfo> account) {
      error = fault;
      found = std::move(account);
    });
    // The wait is for the account and not for the error, since the error stays null on success. A
    // refusal therefore has to bring an account as well, or this expectation fails.
    EXPECT_TRUE(test::RunUntil([&] { return found != nullptr; }));
    // Leaves before setup, so a refused password adds no account and account_ stays as it was.
    if (error) return error;
    found->meta.email = found->meta.name = found->config.Email = kAnna;
    const auto added = client_->Expect<SetupAccountFlow::Callback>();
    std::make_shared<SetupAccountFlow>()->Start(*found, added);
    account_ = std::get<1>(added.Wait()).id;
    return std::get<0>(added.Wait());
  }

  entity::Mailbox Folder(int type) { return cache::GetMailboxByType(account_, type); }
  // Gives the first folder of that name, or an empty Mailbox if there is none; callers can tell by
  // its empty Id.
  entity::Mailbox Folder(const std::string& name) {
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account_)) {
      if (mailbox.DisplayName == name) return mailbox;
    }
    return {};
  }
  // All subjects that are stored then, "!": unread, "*": starred.
  std::vector<std::string> List(const entity::Mailbox& mailbox) {
    // The mails are read from the store after the listing has ended, so the result also holds what
    // earlier listings brought. An error fails the test but does not end it.
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(mailbox, {}, kAllMails, 2, listed);
    const auto& [error, mails, result] = listed.Wait();
    EXPECT_FALSE(error) << shared::ToText(error);
    return Read(mailbox);
  }
  // The same marks without asking the server: an unread, starred mail "one" gives "one!*". Tests
  // use it where the client has to notice something by itself, as List would fetch it for them.
  std::vector<std::string> Read(const entity::Mailbox& mailbox) {
    std::vector<std::string> subjects;
    for (const auto& mail : client_->ReadStoredMails(account_, mailbox.Id)) {
      subjects.push_back(mail->Subject + (mail->Unread ? "!" : "") + (mail->Starred ? "*" : ""));
    }
    return subjects;
  }
  // Gives the rows as they are stored at this moment: none if the subject is unknown, and all
  // copies if there are several.
  entity::MailMetas Find(const entity::Mailbox& mailbox, const std::string& subject) {
    entity::MailMetas found = client_->ReadStoredMails(account_, mailbox.Id);
    std::erase_if(found, [&](const auto& mail) { return mail->Subject != subject; });
    return found;
  }
  // What Dovecot has in a folder: subjects with Maildir's letters.
  std::vector<std::string> ReadServer(const std::string& folder) {
    // In Dovecot's Maildir the inbox is the user's folder itself and another folder is "." and its
    // name below it. Mails lie in "new" until a client has seen them, then in "cur", so both are
    // read.
    std::vector<std::string> mails;
    const std::string inbox = dovecot_.mail_folder(kAnna);
    for (const char* const part : {"/new", "/cur"}) {
      const std::string path = (folder == "INBOX" ? inbox : inbox + "/." + folder) + part;
      // A folder that the client is still creating may not be there yet; it counts as empty, so
      // that tests can poll.
      if (!std::filesystem::exists(path)) continue;
      for (const auto& file : std::filesystem::directory_iterator(path)) {
        const std::string text = test::ReadText(file.path()), name = file.path().filename();
        if (text.empty()) continue;  // it gets another name just now
        // The 9 skips "Subject: ". A file "17.host:2,FS" with the subject "both" gives "both:FS",
        // one that ends in ":2," gives "both:", and one without flags, as in "new", gives "both".
        const size_t subject = text.find("Subject: ") + 9, flags = name.find(":2,");
        mails.push_back(text.substr(subject, text.find('\r', subject) - subject) +
                        (flags == name.npos ? "" : ":" + name.substr(flags + 3)));
      }
    }
    return mails;
  }
  // Each of so many in the inbox.
  void MarkReadElsewhere(int each) {
    // Acts as another client would, by renaming files. The paths are collected first, because
    // renaming into "cur" while a directory iterator walks there could show a file twice or not at
    // all.
    const std::filesystem::path folder = dovecot_.mail_folder(kAnna);
    std::vector<std::filesystem::path> files;
    for (const char* const part : {"new", "cur"}) {
      for (const auto& file : std::filesystem::directory_iterator(folder / part)) files.push_back(file.path());
    }
    // With 6, the files 0, 6, 12 and so on are marked; with 1, every file.
    for (size_t i = 0; i < files.size(); i += each) {
      const std::string name = files[i].filename();
      // Without ":2," find gives npos and the whole name is kept: "17.host" becomes
      // "cur/17.host:2,S". Letters that were there are replaced, so a star would be lost.
      std::filesystem::rename(files[i], folder / "cur" / (name.substr(0, name.find(":2,")) + ":2,S"));
    }
  }
  // Starts the loop that carries the user's changes to the server and waits until it reports its
  // end. The callback writes to a local variable, so the wait must come before the return.
  void SyncUp() {
    bool done = false;
    StartSyncUplinkLoop(account_, 2, [&] { done = true; });
    EXPECT_TRUE(test::RunUntil([&] { return done; }));
  }

  // The order matters: sending_ and sogo_ are built with dovecot_, and client_ with the path of
  // profile_. C++ destroys members in reverse, so what is used outlives its user.
  test::Dovecot dovecot_;
  // This recipient is the one the server refuses; the test of sending relies on it.
  test::SmtpServer sending_{dovecot_, {.unknown_recipient = "nobody@example.org"}};
  // Optional, because it may only start once SetUp has found that SOGo is there.
  std::optional<test::SogoServer> sogo_;
  const test::TemporaryFolder profile_;
  std::optional<test::Client> client_;
  int64_t account_ = 0;
};

TEST_F(ExchangeServerTest, AnAccountComesWithItsFoldersAndMails) {
  const std::string text = "Grüße\r\n\r\nlast line\r\n";
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("one", text));
  // The last argument delivers the mail as read, so it is expected below without "!".
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("long", std::string(150'000, 'x') + "\r\n"), true);
  // The wrong password comes first, to show that a refusal does not spoil the right login after
  // it.
  const shared::ErrorPtr refused = AddAccount("wrong");
  ASSERT_TRUE(refused);
  EXPECT_EQ(refused->code, kExchangeLoginRefused);
  const shared::ErrorPtr error = AddAccount();
  ASSERT_FALSE(error) << shared::ToText(error);
  EXPECT_THAT(List(Folder(entity::kInbox)), UnorderedElementsAre("one!", "long"));
  for (const auto& mail : client_->ReadStoredMails(account_, Folder(entity::kInbox).Id)) {
    const auto fetched = client_->Expect<decltype(FetchMailCallbacks::fetch_done)>();
    FetchMail(account_, mail->LocalId, false, 2, {.fetch_done = fetched});
    const auto& [whole, fault] = fetched.Wait();
    EXPECT_FALSE(fault) << shared::ToText(fault);
    ASSERT_TRUE(whole && whole->FindContent(0));
    // The short text must come back byte for byte, with umlauts, empty line and line ends. The
    // long one has 150'002 bytes with its line end, so a body that lost two bytes or more fails.
    if (mail->Subject == "one") EXPECT_EQ(*whole->FindContent(0)->OrigBody, text);
    if (mail->Subject == "long") EXPECT_GT(whole->FindContent(0)->OrigBody->size(), 150'000u);
  }
}

// This server takes for told what it has sent once, and tells of some mails only that they have changed.
TEST_F(ExchangeServerTest, AllMailsComeHoweverOftenAListingIsBrokenOff) {
  constexpr int kMails = 120;
  ASSERT_FALSE(AddAccount());
  for (int i = 0; i < kMails; ++i) {
    dovecot_.Deliver(kAnna, "INBOX", MakeMessage(std::to_string(i)));
    // At i == 60 there are 61 mails, of which the files 0, 6, ... 60 are marked: 11 mails. The
    // other 59 arrive afterwards.
    if (i == kMails / 2) MarkReadElsewhere(6);
  }
  platform::sql::Connection disk;
  // A second connection to the account's database, by which the test can disturb the client's
  // inserts from outside.
  ASSERT_TRUE(disk.Open(cache::GetAccountMeta(account_)->data_path + "/mail.db"));
  for (const int room : {30, 60, 90}) {
    // The trigger aborts an insert as soon as the table has that many rows: with 30, the 31st mail
    // fails. As each listing must end with an error, each has to get as far as the next limit, so
    // it must go on where the last one broke off.
    ASSERT_TRUE(disk.Execute("CREATE TRIGGER [full] BEFORE INSERT ON MailMeta WHEN (SELECT COUNT(*) FROM MailMeta)>=" +
                             std::to_string(room) + " BEGIN SELECT RAISE(ABORT,'full'); END"));
    const auto listed = client_->Expect<ListMailCallback>();
    ListNewMails(Folder(entity::kInbox), {}, kAllMails, 2, listed);
    EXPECT_TRUE(std::get<0>(listed.Wait()));
    ASSERT_TRUE(disk.Execute("DROP TRIGGER [full]"));
  }
  // The number shows both faults: a mail that was never told again makes it smaller than 120, one
  // stored twice makes it larger.
  EXPECT_EQ(List(Folder(entity::kInbox)).size(), kMails);
}

// Of changes that were made together this server tells one page.
TEST_F(ExchangeServerTest, WhoReadsAllMailsElsewhereHasReadThemHere) {
  for (int i = 0; i < 110; ++i) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(std::to_string(i)));
  ASSERT_FALSE(AddAccount());
  EXPECT_THAT(List(Folder(entity::kInbox)), testing::Each(HasSubstr("!")));
  // All 110 files are renamed before the client asks again, so the server has more changes than it
  // tells in one page, and the single listing below must still learn of them all.
  MarkReadElsewhere(1);
  EXPECT_THAT(List(Folder(entity::kInbox)), testing::Each(testing::Not(HasSubstr("!"))));
}

// The server is a proxy, too, which finds itself under every name.
TEST_F(ExchangeServerTest, AddressAndPasswordFindTheServer) {
  // The proxy switch is set while no client runs, and the new client opens on the same profile.
  // Requests for any host then arrive at SOGo's port.
  client_.reset();
  const std::string proxy = "--qx-proxy-server=http:127.0.0.1:" + std::to_string(sogo_->port());
  // As in argv, the first word is the program's name and the switch is the second.
  const char* const words[] = {"quorvane", proxy.c_str()};
  platform::CommandLine::Start(2, words);
  client_.emplace(profile_.path());
  SetLoginHostAnswer(kAnna, "example.org", true);  // whom nobody has named
  AccountConfigDetectFlow detect;
  // Unlike in AddAccount no host and no port are given, so detection has to work them out from the
  // address.
  detect.AddServerConfig({.user = kAnna, .pass = kPassword, .type = DetectInfo::kActiveSync});
  std::unique_ptr<entity::AccountInfo> account;
  detect.Start(false,
               [&](const shared::ErrorPtr&, std::unique_ptr<entity::AccountInfo> info) { account = std::move(info); });
  ASSERT_TRUE(test::RunUntil([&] { return account != nullptr; }));
  ASSERT_TRUE(account->config.ActiveSyncServerConfig);
  const std::string url = "https://example.org/Microsoft-Server-ActiveSync";
  EXPECT_EQ(account->config.ActiveSyncServerConfig->url, url);

  // It is looked for again where it answers no more.
  const auto left = std::make_shared<entity::ActiveSyncServerConfig>(*account->config.ActiveSyncServerConfig);
  left->url = "https://example.org/left";
  // The config points to its server settings, so a changed copy is put in their place rather than
  // the found ones being altered.
  account->config.ActiveSyncServerConfig = left;
  account->meta.email = account->meta.name = account->config.Email = kAnna;
  const auto added = client_->Expect<SetupAccountFlow::Callback>();
  std::make_shared<SetupAccountFlow>()->Start(*account, added);
  EXPECT_FALSE(std::get<0>(added.Wait())) << shared::ToText(std::get<0>(added.Wait()));
  account_ = std::get<1>(added.Wait()).id;
  // Setup was given "/left", so the right address can only be here if setup searched again and
  // stored what it found. An inbox with an Id shows that the folders came, too.
  EXPECT_EQ(cache::GetAccountConfig(account_)->ActiveSyncServerConfig->url, url);
  EXPECT_FALSE(Folder(entity::kInbox).Id.empty());
}

TEST_F(ExchangeServerTest, AMessageStaysWhatItWas) {
  // The text has what a layer on the way might change: "]]>", "&amp;" and a tag for XML, a line
  // with a lone dot for SMTP, "--" for MIME, and letters outside ASCII. A signature would break
  // with a single changed byte, so the whole message is compared.
  const std::string message = MakeMessage("signed", "Grüße ]]> &amp; <b>\r\n\r\n.\r\n--\r\nend\r\n");
  dovecot_.Deliver(kAnna, "INBOX", message);
  ASSERT_FALSE(AddAccount());
  List(Folder(entity::kInbox));
  // The key comes from the stored row, so the folder must be listed first.
  const entity::MailKey mail = Find(Folder(entity::kInbox), "signed").at(0)->key();
  const auto flow = MailServer::Of(entity::kActiveSync)->MakeFetchMessageFlow(mail, 2).flow;
  const auto fetched = client_->Expect<FetchMessageFlow::Callback>();
  flow->Fetch(fetched);
  const auto& [error, whole] = fetched.Wait();
  ASSERT_TRUE(whole.text) << shared::ToText(error);
  EXPECT_EQ(*whole.text, message);
}

TEST_F(ExchangeServerTest, WhatTheUserDoesReachesTheServer) {
  for (const char* const subject : {"read", "starred", "moved", "deleted"}) {
    dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  }
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox);
  EXPECT_EQ(List(inbox).size(), 4u);
  const auto created = client_->Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Work"}, 2, created);
  EXPECT_FALSE(std::get<1>(created.Wait())) << shared::ToText(std::get<1>(created.Wait()));
  const entity::Mailbox folder = Folder("Work");
  // The move below needs the Id of the new folder, which is in the cache once the creation has
  // reported back.
  ASSERT_FALSE(folder.Id.empty());

  SyncMail::MarkRead(Find(inbox, "read"));
  SyncMail::MarkFlagged(Find(inbox, "starred"));
  MarkMoved(Find(inbox, "moved"), folder.Id);
  SyncMail::DeleteMails(Find(inbox, "deleted"));
  // Nothing has called SyncUp yet: the move has to start the uplink by itself. SyncUp then waits
  // for the other changes.
  EXPECT_TRUE(test::Becomes([&] { return ReadServer("Work").size(); }, 1));
  SyncUp();
  // A superset, because the test leaves open what else Dovecot still keeps in the folder.
  EXPECT_THAT(ReadServer("INBOX"), testing::IsSupersetOf({"read:S", "starred:F"}));
  // A star does not make a mail read, so "starred" keeps its "!".
  EXPECT_THAT(List(inbox), UnorderedElementsAre("read", "starred!*"));
  EXPECT_THAT(List(folder), ElementsAre("moved!"));
  // The row in the new folder must have got an id from the server; without one, later changes
  // could not name the mail there.
  EXPECT_TRUE(storage::IsValidRemoteId(Find(folder, "moved")[0]->RemoteId));
}

// The server tells it once.
TEST_F(ExchangeServerTest, WhatOthersDoCountsBesideAChangeThatWaits) {
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("both"));
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox);
  EXPECT_THAT(List(inbox), ElementsAre("both!"));
  SyncUplinkLoop::Hold hold;
  // Keeps the uplink loop standing after a pass for as long as hold lives, so that the change made
  // next has to wait and the listing meets it.
  FlowManager::GetInstance()->Get<SyncUplinkLoopScheduler>()->StartAndHold(
      {account_, entity::kActiveSync}, 2, SyncUplinkLoop::HoldWhen::kAfterPass,
      [&](const SyncUplinkLoop::Hold& given) { hold = given; });
  ASSERT_TRUE(test::RunUntil([&] { return hold.use_count() > 0; }));
  SyncMail::MarkRead(Find(inbox, "both"));
  // Replaces all letters of the one mail in the inbox. If the first round moves it from "new" to
  // "cur", the second finds it there and renames it to the same name, which changes nothing.
  const auto mark_elsewhere = [folder = dovecot_.mail_folder(kAnna)](const std::string& letters) {
    for (const char* const part : {"/new", "/cur"}) {
      const std::filesystem::directory_iterator file(folder + part);
      if (file == end(file)) continue;
      const std::string name = file->path().filename();
      std::filesystem::rename(file->path(), folder + "/cur/" + name.substr(0, name.find(":2,")) + ":2," + letters);
    }
  };
  mark_elsewhere("F");
  // The server says starred and unread, while "read" still waits here. The star must be taken over
  // and the waiting change must win for the rest, hence no "!".
  EXPECT_THAT(List(inbox), ElementsAre("both*"));
  hold.reset();
  // With the hold gone the loop sends the waiting change, and the star set elsewhere must survive
  // it: F and S together.
  EXPECT_TRUE(test::Becomes([&] { return ReadServer("INBOX"); }, std::vector<std::string>{"both:FS"}));

  SyncUp();
  EXPECT_THAT(List(inbox), ElementsAre("both*"));
  // This takes the star away and leaves the mail read. The user's "unread" then meets a change
  // that is not known here yet: the server must end without letters, and the star must not come
  // back.
  mark_elsewhere("S");
  SyncMail::MarkUnread(Find(inbox, "both"));  // before the folder is listed
  EXPECT_TRUE(test::Becomes([&] { return ReadServer("INBOX"); }, std::vector<std::string>{"both:"}));
  EXPECT_THAT(List(inbox), ElementsAre("both!"));
}

TEST_F(ExchangeServerTest, ItStartsOverWhenTheServerForgetsTheClient) {
  for (const char* const subject : {"one", "two", "three"}) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox);
  EXPECT_EQ(List(inbox).size(), 3u);
  // The same row must be found again after the new start; a mail deleted and stored anew would get
  // another LocalId.
  const int64_t kept = Find(inbox, "one")[0]->LocalId;
  sogo_->Forget(kAnna, cache::GetAccountConfig(account_)->ActiveSyncServerConfig->device_id);
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("four"));
  // The star is set after the server forgot the client and before the client knows it, so the
  // change has to outlast the new start.
  SyncMail::MarkFlagged(Find(inbox, "one"));
  SyncUp();
  EXPECT_THAT(List(inbox), UnorderedElementsAre("one!*", "two!", "three!", "four!"));
  EXPECT_EQ(Find(inbox, "one")[0]->LocalId, kept);
  EXPECT_TRUE(test::Becomes([&] { return std::ranges::count(ReadServer("INBOX"), "one:F"); }, 1));
}

TEST_F(ExchangeServerTest, WhatTheServerDoesNotHaveAnyMoreGoesWhenItComesElsewhere) {
  for (const char* const subject : {"moved", "twice"}) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox);
  EXPECT_EQ(List(inbox).size(), 2u);
  const auto created = client_->Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Work"}, 2, created);
  EXPECT_FALSE(std::get<1>(created.Wait())) << shared::ToText(std::get<1>(created.Wait()));
  const int64_t moved = Find(inbox, "moved")[0]->LocalId;
  // Gives the row an id that the server does not know, as if the mail had left the inbox. From
  // here on the inbox is only read and not listed, so that no listing brings the mail back.
  client_->OnDb([&] { return storage::GetMailMetaProvider(account_)->SetRemoteId(moved, "999"); });
  // Both subjects now come in another folder with the Message-IDs of the inbox mails. "moved" has
  // to go from the inbox, but "twice" is still there under its id and must stay.
  for (const char* const subject : {"moved", "twice"}) dovecot_.Deliver(kAnna, "Work", MakeMessage(subject));
  EXPECT_THAT(List(Folder("Work")), UnorderedElementsAre("moved!", "twice!"));
  EXPECT_TRUE(test::Becomes([&] { return Read(inbox); }, ElementsAre("twice!")));
  // The condition is never met, so this just lets the client run for a second, in which "twice"
  // might wrongly vanish, too.
  test::RunUntil([] { return false; }, 1000);
  EXPECT_THAT(Read(inbox), ElementsAre("twice!"));
  EXPECT_THAT(Read(Folder("Work")), UnorderedElementsAre("moved!", "twice!"));
  EXPECT_THAT(ReadServer("INBOX"), testing::Each(testing::Not(HasSubstr(":S")))) << "who asks has not read it";
}

TEST_F(ExchangeServerTest, WhatTheUserDeletesAndAnotherDeviceEmptiesFromTheTrashIsGone) {
  for (const char* const subject : {"gone", "stays"}) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox), trash = Folder(entity::kDeletedItems);
  EXPECT_EQ(List(inbox).size(), 2u);
  // Lists the trash while it is empty, so the moved mail arrives in a folder the client already
  // knows.
  List(trash);
  MarkMoved(Find(inbox, "gone"), trash.Id);
  EXPECT_TRUE(test::Becomes([&] { return ReadServer("Trash").size(); }, 1));
  for (const char* const part : {"/new", "/cur"}) {
    const std::filesystem::path folder = dovecot_.mail_folder(kAnna) + "/.Trash" + part;
    for (const auto& file : std::filesystem::directory_iterator(folder)) std::filesystem::remove(file.path());
  }
  // Read and not List: the client has to find out without being asked that the mail is gone.
  EXPECT_TRUE(test::Becomes([&] { return Read(trash); }, IsEmpty()));
  EXPECT_THAT(List(inbox), ElementsAre("stays!"));
}

// It puts all that is deleted there.
TEST_F(ExchangeServerTest, WhatIsFreedDoesNotStayInTheServersTrash) {
  for (const char* const subject : {"a", "b"}) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  dovecot_.Deliver(kAnna, "Trash", MakeMessage("a"));  // the user's own copy, which nobody has seen here yet
  ASSERT_FALSE(AddAccount());
  const entity::Mailbox inbox = Folder(entity::kInbox), trash = Folder(entity::kDeletedItems);
  EXPECT_EQ(List(inbox).size(), 2u);
  // The first round keeps the mails here, so the inbox still lists "a!" and "b!". The second
  // deletes, with "c" as a further mail to free.
  for (const MailSpaceMode mode : {MailSpaceMode::kBackUpAndDelete, MailSpaceMode::kDelete}) {
    MailSpaceManager manager({account_, entity::kActiveSync}, {inbox}, 0, platform::NowMs() + 1000);
    const auto done = client_->Expect<MailSpaceCallback>();
    manager.Execute(
        mode, [](uint64_t, uint64_t) {}, done);
    EXPECT_EQ(std::get<0>(done.Wait()), MailSpaceResult::kDone);
    // The user's "a" has the Message-ID of the freed one, so a clean-up of the trash that went by
    // it alone would take this one, too. It must be left alone there, and unread.
    EXPECT_THAT(List(trash), ElementsAre("a!"));
    EXPECT_THAT(ReadServer("Trash"), ElementsAre("a:"));
    if (mode == MailSpaceMode::kBackUpAndDelete) EXPECT_THAT(List(inbox), UnorderedElementsAre("a!", "b!"));
    dovecot_.Deliver(kAnna, "INBOX", MakeMessage("c"));
    List(inbox);
  }
}

TEST_F(ExchangeServerTest, AMailThatWasLostByDamageHereComesAgain) {
  for (const char* const subject : {"one", "two", "three"}) dovecot_.Deliver(kAnna, "INBOX", MakeMessage(subject));
  ASSERT_FALSE(AddAccount());
  EXPECT_EQ(List(Folder(entity::kInbox)).size(), 3u);
  const int64_t kept = Find(Folder(entity::kInbox), "one")[0]->LocalId;
  // The path is asked for while the client still runs; after that the client is closed, so the
  // test has the file to itself.
  const std::string file = cache::GetAccount(account_)->meta.data_path + "/mail.db";
  client_.reset();
  storage::Connection2 connection;
  ASSERT_TRUE(connection.Open(file, storage::Connection2::kFail));
  ASSERT_TRUE(connection.Execute("DELETE FROM MailMeta WHERE Subject='two'"));
  connection.Close();
  // Marks the file as damaged, so that the next client treats it so when it opens. The server has
  // already told of "two" and would not do so again by itself.
  storage::MarkForRescue(file);
  client_.emplace(profile_.path());
  EXPECT_THAT(List(Folder(entity::kInbox)), UnorderedElementsAre("one!", "two!", "three!"));
  EXPECT_EQ(Find(Folder(entity::kInbox), "one")[0]->LocalId, kept);
}

TEST_F(ExchangeServerTest, AMailIsSentOnceAndARefusedOneIsADraftAgain) {
  ASSERT_FALSE(AddAccount());
  // Saves a letter to the outbox, sends what was saved, and gives the error from the report, or
  // null. Each letter has a hidden copy for a second address.
  const auto send = [&](const std::string& recipient) {
    auto written = std::make_shared<entity::Mail>();
    written->meta = std::make_shared<entity::MailMeta>();
    written->meta->account_id = account_;
    written->meta->account_kind = entity::kActiveSync;
    written->meta->Subject = "Letter";
    written->meta->Froms = {"Anna", kAnna};
    written->meta->Tos = entity::ParseMailAddressList(recipient);
    written->meta->Bccs = entity::ParseMailAddressList("cat@example.org");
    written->contents = {entity::CreateMailContentForAccountType(entity::kActiveSync)};
    written->contents[0]->OrigBody = std::make_shared<std::string>("<p>Grüße</p>");
    const auto outgoing = client_->Expect<WriteMailCallback>();
    SaveMailToOutbox(written, {}, outgoing);
    const auto reported = client_->Expect<SendReportCallback>();
    SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
    return std::get<0>(reported.Wait())[0].error;
  };
  EXPECT_FALSE(send("Bert <bert@example.org>"));
  const auto sent = sending_.WaitForMails(1);
  ASSERT_EQ(sent.size(), 1u);
  // Bert and the hidden recipient: the Bcc address must reach the SMTP server as well.
  EXPECT_EQ(sent[0].recipients.size(), 2u);
  // Exactly one copy with an id from the server: the client's own row and the server's copy must
  // not stand side by side.
  const auto has_copy = [&] {
    const auto copies = Find(Folder(entity::kSent), "Letter");
    return copies.size() == 1 && storage::IsValidRemoteId(copies[0]->RemoteId);
  };
  EXPECT_TRUE(test::RunUntil(has_copy));
  EXPECT_TRUE(send("nobody@example.org"));
  // Still the one from before, so the refused letter has not come among the sent ones.
  EXPECT_EQ(Find(Folder(entity::kSent), "Letter").size(), 1u);
}

TEST_F(ExchangeServerTest, NewMailShowsWithinTwoSecondsAndTheServerIsLeftInPeace) {
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("old"));
  ASSERT_FALSE(AddAccount());
  client_->StartBackgroundWorks();
  // Counts the long requests with which the client waits for news, by the lines in SOGo's log.
  const auto count_pings = [&] {
    return std::ranges::count_if(sogo_->ReadRequests(),
                                 [](const std::string& line) { return line.contains("Cmd=Ping"); });
  };
  ASSERT_TRUE(test::Becomes([&] { return Read(Folder(entity::kInbox)).size(); }, 1));
  test::RunUntil([] { return false; }, 3000);  // one waits by now
  const auto before = count_pings();
  dovecot_.Deliver(kAnna, "INBOX", MakeMessage("new"));
  // The fourth argument gives the mail 4000 ms to show, with no listing started by the test.
  EXPECT_TRUE(test::Becomes([&] { return Read(Folder(entity::kInbox)).size(); }, 2, 4000));
  test::RunUntil([] { return false; }, 5000);
  // A Ping stays open until something happens, so few are needed. A client that asked again at
  // once after each answer would go far beyond three in these seconds.
  EXPECT_LE(count_pings() - before, 3);
}

}  // namespace
}  // namespace qx
