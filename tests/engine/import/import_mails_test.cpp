#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "engine/downlink/sync_downlink_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/import/migration.h"
#include "engine/listing/mail_list_service.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/delegates.h"
#include "platform/files/path.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/vfs.h"
#include "storage/app/app_config_provider.h"
#include "storage/base/connection.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine/import/old_folder.h"
#include "tests/engine/offline_account.h"
#include "tests/engine_harness/import.h"

namespace migration {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// The mails of an account that is here already, as an interrupted import finds it.
class ImportMailsTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(platform::CreateFolder(old_ / "acc"));
    test::WriteCfg(old_ / "global.cfg", {});
  }
  void WriteFolders(const std::string& list) { test::WriteCfg(old_ / "acc/Account.cfg", {{"mboxs", list}}); }
  static std::string Message(const std::string& name, const std::string& more = "") {
    return "Subject: " + name + "\r\nMessage-ID: <" + name + "@x>\r\n" + more + "\r\nText of " + name + "\r\n";
  }

  int64_t AddAccount(test::Client* client, entity::AccountKind kind) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = kind;
    account.meta.email = account.config.Email = "anna@example.org";
    const auto make_server = [&](auto server) {
      server->host = "127.0.0.1";
      server->port = 1;
      server->user = account.meta.email;
      server->pass = "secret";
      return server;
    };
    if (kind == entity::kPop) account.config.POPServerConfig = make_server(std::make_shared<entity::POPServerConfig>());
    if (kind == entity::kImap) {
      account.config.IMAPServerConfig = make_server(std::make_shared<entity::IMAPServerConfig>());
    }
    return client->AddAccount(account);
  }

  void Prepare(test::Client* client, int64_t account, entity::AccountKind kind, int64_t original_type, int mails = 1) {
    Prepare(client, account, kind, original_type, old_.path(), mails);
  }
  static void Prepare(test::Client* client, int64_t account, entity::AccountKind kind, int64_t original_type,
                      const std::string& data, int mails = 1) {
    AccountRecord record;
    record.qxId = account;
    record.accountType = kind;
    record.originalType = original_type;
    record.accountPath = data + "/acc";
    record.mailsCount = mails;
    ASSERT_TRUE(client->OnDb([&] {
      return StoreAccountRecord(record) && storage::GetAppConfigProvider()->SetMigrationContext(
                                               R"({"appPath":")" + data + R"(","currentMigrationType":3})");
    }));
  }

  static std::unordered_set<std::string> ReadKnownUids(test::Client* client, int64_t account) {
    return client->OnDb([&] {
      std::unordered_set<std::string> uids;
      storage::GetPopUidProvider(account)->GetAllUids(&uids);
      return uids;
    });
  }

  shared::ErrorPtr Import() {  // goes on with it
    MigrationEvents events;
    events.mailboxes_imported = cache::UpdateMailboxes;
    events.mails_imported = [this](int64_t, const std::string&, const std::vector<int64_t>&) {
      if (const auto action = std::exchange(on_first_mails_, {})) action();
    };
    events.finished = [this](const std::set<Loss>& losses, size_t) {
      for (const Loss& loss : losses) losses_.push_back(loss.folder + ":" + loss.name);
    };
    return test::RunImport("", std::move(events));
  }

  // "Inbox/a ur": the folder, the subject, and what is known of each: unread, answered, forwarded, starred.
  static std::vector<std::string> ReadMails(test::Client* client, int64_t account) {
    return client->OnDb([&] {
      std::vector<std::string> result;
      entity::Mailboxes mailboxes;
      storage::GetMailboxProvider(account)->ReadMailboxes(&mailboxes);
      for (const entity::Mailbox& mailbox : mailboxes) {
        entity::MailMetas mails;
        storage::GetMailMetaProvider(account)->GetMailsOfMailbox(mailbox.Id, 0, 1 << 20, 0, &mails);
        for (const entity::MailMetaPtr& mail : mails) {
          result.push_back((mailbox.Type == entity::kInbox ? "In" : mailbox.DisplayName) + "/" + mail->Subject + " " +
                           (mail->Unread ? "u" : "") + (mail->Replied ? "r" : "") + (mail->Forwarded ? "f" : "") +
                           (mail->Starred ? "s" : ""));
        }
      }
      return result;
    });
  }

  const test::TemporaryFolder profile_, old_;
  std::vector<std::string> losses_;
  std::function<void()> on_first_mails_;
};

TEST_F(ImportMailsTest, EachMailComesOnceWithItsFlagsDatesAndFolder) {
  WriteFolders("1\t-1\t0\tIn\r\n2\t-1\t0\tOut\r\n3\t-1\t0\tDrafts\r\n10\t-1\t0\tA\r\n11\t-1\t0\tA");
  {
    test::OldFolder in(old_ / "acc/in"), out(old_ / "acc/out"), first(old_ / "acc/Custom_1"),
        second(old_ / "acc/custom_2");
    in.Add(Message("a", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"), {.flags = 1, .uid = "ua"});
    in.Add(Message("b"), {.sent = 7, .received = 8, .starred = 1, .flags = 2 | 64, .uid = "ub"});
    in.Add(Message("gone"), {.deleted = 1, .uid = "ugone"});
    in.Add("no message", {.uid = "ulost", .title = "Lost one"});
    out.Add(Message("unsent"));
    first.Add(Message("c"));
    second.Add(Message("d"));
    second.Add(Message("c"));
  }
  test::WriteText(old_ / "acc/uidl", "old&&1&&D2\r\nulost&&1&&D1\r\n");
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(&client, account),
              UnorderedElementsAre("In/a ", "In/b urfs", "Drafts/unsent u", "A/c u", "A1/d u", "A1/c u"));
  EXPECT_THAT(losses_, ElementsAre("In:Lost one"));
  entity::MailMetas inbox = client.ReadStoredMails(account, "1");
  std::ranges::sort(inbox, {}, [](const auto& mail) { return mail->Subject; });
  EXPECT_EQ(inbox[0]->OrigDate, 946684800000);
  EXPECT_EQ(inbox[1]->OrigDate, 7000);
  EXPECT_EQ(inbox[1]->ReceivedDate, 8000);
  // The server is not to send what came, but what could not be read.
  EXPECT_THAT(ReadKnownUids(&client, account), UnorderedElementsAre("old", "ua", "ub"));
}

TEST_F(ImportMailsTest, AnImportThatIsBrokenOffAnywhereGoesOnBehindWhatIsStored) {
  constexpr int kMails = 450;
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (int i = 0; i < kMails; ++i) (i % 3 ? in : mine).Add(Message(std::to_string(i)), {.sent = i / 7});
  }
  int64_t account = 0;
  std::vector<size_t> counts;
  for (int run = 0; counts.empty() || counts.back() < kMails; ++run) {
    ASSERT_LT(run, 100);
    test::Client client(profile_.path());
    if (run == 0) {
      account = AddAccount(&client, entity::kPop);
      Prepare(&client, account, entity::kPop, 2, kMails);
    }
    double told = -1;  // what the user sees first
    notify::MigrateNotificationDelegate delegate;
    delegate.OnMigrateProgress = [&](int stage, const std::string&, double fraction) {
      if (stage == MigrationContext::kMailsStage && told < 0) told = fraction;
    };
    MigrationManager::GetInstance()->Start("", {});
    const auto count = [&] { return ReadMails(&client, account).size(); };
    const size_t before = counts.empty() ? 0 : counts.back();
    EXPECT_TRUE(test::RunUntil(
        [&] { return (told >= 0 && count() > before) || !MigrationManager::GetInstance()->IsRunning(); }));
    MigrationManager::GetInstance()->Quit();
    EXPECT_EQ(std::lround(told * kMails), before);
    counts.push_back(count());
  }
  EXPECT_GT(counts.size(), 1u);
  test::Client client(profile_.path());
  EXPECT_FALSE(Import());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), kMails);
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
}

TEST_F(ImportMailsTest, AFullDiskLosesNothingAndABrokenMailOnlyItself) {
  constexpr int kMails = 300;
  WriteFolders("1\t-1\t0\tIn");
  {
    test::OldFolder in(old_ / "acc/in");
    for (int i = 0; i < kMails; ++i) {
      std::string noise = platform::crypto::RandomBytes(1500);
      in.Add(Message(std::to_string(i)) + platform::crypto::Base64Encode(noise), {.sent = i});
    }
  }
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  storage::Connection2 disk;
  ASSERT_TRUE(disk.Open(cache::GetAccountMeta(account)->data_path + "/mail.db") &&
              disk.Execute("CREATE TRIGGER Broken BEFORE INSERT ON MailMeta WHEN NEW.Subject='250' "
                           "BEGIN SELECT RAISE(ABORT,'broken'); END"));
  disk.Close();
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
  const rlimit full{400'000, limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
  const shared::ErrorPtr error = Import();
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_TRUE(error);
  EXPECT_LT(ReadMails(&client, account).size(), kMails - 1);
  EXPECT_FALSE(Import());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), kMails - 1);
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
  EXPECT_THAT(losses_, ElementsAre("In:250"));
}

// The disk has room for the rows of a mail, but no longer for a folder.
TEST_F(ImportMailsTest, AMailWaitsForThePlaceOfItsAttachments) {
  for (const std::string name : {"in", "draft"}) {
    const test::TemporaryFolder profile, data;
    ASSERT_TRUE(platform::CreateFolder(data / "acc"));
    test::WriteCfg(data / "global.cfg", {});
    test::WriteCfg(data / "acc/Account.cfg", {{"mboxs", "1\t-1\t0\tIn\r\n3\t-1\t0\tDrafts"}});
    test::OldFolder(data / "acc/" + name).Add(Message("a", "Content-Type: application/x-plan\r\n"));
    test::Client client(profile.path());
    const int64_t account = AddAccount(&client, entity::kPop);
    Prepare(&client, account, entity::kPop, 2, data.path());
    const std::string path = client.OnDb([&] { return storage::GetAccountStorage(account)->vfs()->PathOf(1); });
    test::WriteText(platform::FolderOf(path), "in its place");
    losses_.clear();
    EXPECT_TRUE(Import());
    EXPECT_THAT(ReadMails(&client, account), IsEmpty());
    EXPECT_THAT(losses_, IsEmpty());
    platform::DeletePath(platform::FolderOf(path), false);
    EXPECT_FALSE(Import());
    EXPECT_EQ(test::ReadText(path), "Text of a\r\n");
  }
}

TEST_F(ImportMailsTest, WhatCouldNotBeTakenOverIsAskedOfTheServer) {
  const struct {
    size_t cut;  // of the index, in the place of a mail that is among "old"
    std::vector<std::string> known, losses;
  } cases[] = {{0, {"here", "deleted", "old"}, {"In:damaged", "In:cut", "In:refused"}},
               {300, {"here", "deleted"}, {"In:damaged", "In:cut", "In:refused", "In:#5"}}};
  for (const auto& each : cases) {
    const test::TemporaryFolder profile, data;
    ASSERT_TRUE(platform::CreateFolder(data / "acc"));
    test::WriteCfg(data / "global.cfg", {});
    test::WriteCfg(data / "acc/Account.cfg", {{"mboxs", "1\t-1\t0\tIn\r\n10\t-1\t0\tEmpty"}});
    std::string uidl;
    for (const char* uid : {"here", "deleted", "damaged", "cut", "refused"}) uidl += uid + std::string("&&1&&D1\r\n");
    test::WriteText(data / "acc/uidl", uidl + "old&&1&&D1\r\nother&&1&&D2&&refused\r\n");
    {
      test::OldFolder in(data / "acc/in");
      in.Add(Message("here"), {.uid = "here"});
      in.Add(Message("deleted"), {.deleted = 1, .uid = "deleted"});
      in.Add(Message("damaged"), {.uid = "damaged", .title = "damaged", .id = 77});
      in.Add("cut", {.uid = "cut", .title = "cut"});
      in.Add(Message("refused"), {.uid = "refused"});
      if (each.cut > 0) in.index() += std::string(each.cut, 'x');
    }
    test::Client client(profile.path());
    const int64_t account = AddAccount(&client, entity::kPop);
    Prepare(&client, account, entity::kPop, 2, data.path());
    storage::Connection2 store;
    ASSERT_TRUE(store.Open(cache::GetAccountMeta(account)->data_path + "/mail.db") &&
                store.Execute("CREATE TRIGGER Broken BEFORE INSERT ON MailMeta WHEN NEW.Subject='refused' "
                              "BEGIN SELECT RAISE(ABORT,'broken'); END"));
    store.Close();
    losses_.clear();
    EXPECT_FALSE(Import());
    EXPECT_THAT(ReadMails(&client, account), ElementsAre("In/here u"));
    EXPECT_THAT(losses_, testing::UnorderedElementsAreArray(each.losses));
    EXPECT_THAT(ReadKnownUids(&client, account), testing::UnorderedElementsAreArray(each.known));
  }
}

TEST_F(ImportMailsTest, MailsBehindTheEndOfACutIndexComeToo) {
  const std::string from = "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\nFrom: a@x\r\n";
  const std::string with_mail = "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=b\r\n";
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine\r\n11\t-1\t0\tOld\r\n12\t-1\t0\tBare");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1"), old(old_ / "acc/custom_2");
    for (test::OldFolder* folder : {&in, &mine, &old}) folder->Add(Message("a", from), {.uid = "a"});
    in.Add(Message("deleted", from), {.deleted = 1});
    in.Add(Message("b", from) + "From: c@x\r\nSubject: quoted\r\n\r\nmore\r\n");
    in.Add(Message("c", from + with_mail) + "--b\r\nContent-Type: message/rfc822\r\n\r\n" + Message("inner", from) +
           "--b--\r\n");
    in.Add(Message("d", from));
    mine.Add("\x01 no message");
    old.Add(Message("e", from));
    in.index().resize(in.index().size() - 1400);
    mine.index().resize(mine.index().size() - 100);
    old.index().resize(old.index().size() - 512);  // a copy that was made before
  }
  test::OldFolder(old_ / "acc/custom_3").Add(Message("f", from));
  platform::DeletePath(old_ / "acc/custom_3.indx", false);
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(&client, account),
              UnorderedElementsAre("In/a u", "In/b ", "In/c ", "In/d ", "Mine/a u", "Old/a u", "Old/e ", "Bare/f "));
  EXPECT_THAT(losses_, ElementsAre("Mine:#1"));
}

TEST_F(ImportMailsTest, ADamagedEntryStillLeadsToItsMail) {
  WriteFolders("1\t-1\t0\tIn");
  {
    test::OldFolder in(old_ / "acc/in");
    in.Add(Message("a", "From: a@x\r\n"), {.uid = "ua"});
    in.Add(Message("b", "From: a@x\r\n"), {.starred = 1, .flags = 1, .uid = "ub", .id = 77});
    in.Add(Message("c", "From: a@x\r\n"), {.id = 78});
  }
  test::WriteText(old_ / "acc/uidl", "deleted&&1&&D1\r\nub&&1&&D1\r\n");
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(&client, account), UnorderedElementsAre("In/a u", "In/b s", "In/c u"));
  EXPECT_THAT(losses_, IsEmpty());
  EXPECT_THAT(ReadKnownUids(&client, account), UnorderedElementsAre("deleted", "ua", "ub"));
}

TEST_F(ImportMailsTest, AnAccountWithoutItsFolderIsNamed) {
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  ASSERT_TRUE(platform::DeletePath(old_ / "acc", true));
  EXPECT_FALSE(Import());
  EXPECT_THAT(losses_, ElementsAre(":acc"));
}

TEST_F(ImportMailsTest, WhoSkipsAServerThatNeverAnsweredHasHisMailsAndFolders) {
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\t已发送\r\n10\t-1\t0\tMine");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  test::OldFolder(old_ / "acc/sent").Add(Message("b"));
  test::OldFolder(old_ / "acc/custom_1").Add(Message("c"));
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kImap);
  Prepare(&client, account, entity::kImap, 1);
  const int64_t without_server = AddAccount(&client, entity::kPop);
  Prepare(&client, without_server, entity::kPop, 2);
  EXPECT_TRUE(Import());
  EXPECT_EQ(ReadMails(&client, without_server).size(), 3u);  // it had its turn before
  ASSERT_TRUE(client.OnDb([&] { return storage::GetAccountConfigProvider(account)->SetMigrationType(kTakingMails); }));
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(&client, account), UnorderedElementsAre("In/a u", "已发送/b u", "Mine/c u"));
  EXPECT_EQ(cache::GetMailboxByType(account, entity::kSent).DisplayName, "已发送");
}

// Their disk is taken away in the midst, and the earlier client is used before the import goes on.
TEST_F(ImportMailsTest, MailsThatWereOutOfReachComeFromWhereTheyAreNow) {
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine");
  const auto write = [this](const std::string& folder, int begin, int end) {
    test::OldFolder file(old_ / "acc/" + folder);
    for (int i = begin; i < end; ++i) file.Add(Message(std::to_string(i)), {.sent = 1000 + i / 2});
  };
  write("in", 0, 450);
  write("custom_1", 900, 903);
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  const test::TemporaryFolder other;
  on_first_mails_ = [&] { std::filesystem::rename(old_.path(), other / "old"); };
  const shared::ErrorPtr error = Import();
  std::filesystem::rename(other / "old", old_.path());
  ASSERT_TRUE(error);
  EXPECT_EQ(error->code, MigrationContext::kDataGone);
  write("in", 20, 460);
  EXPECT_FALSE(Import());
  EXPECT_THAT(losses_, IsEmpty());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), 463u);
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
}

// It belongs to another import, which was interrupted.
TEST_F(ImportMailsTest, AnAccountWhoseDataAreOutOfReachComesOnceTheyAreBack) {
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  WriteFolders("1\t-1\t0\tIn");
  test::OldFolder(old_ / "acc/in").Add(Message("late"));
  Prepare(&client, account, entity::kPop, 2);
  const test::TemporaryFolder other;
  test::WriteCfg(other / "global.cfg", {});
  const auto read = [] { return storage::GetAppConfigProvider()->GetMigrationContext(); };
  ASSERT_TRUE(client.OnDb([&] {
    return storage::GetAppConfigProvider()->SetMigrationContext(R"({"appPath":")" + other.path() +
                                                                R"(","currentMigrationType":3})");
  }));
  std::filesystem::rename(old_ / "acc", old_ / "away");
  for (int start = 0; start < 2; ++start) {
    const shared::ErrorPtr error = Import();
    ASSERT_TRUE(error);
    EXPECT_EQ(error->code, MigrationContext::kDataGone);
    EXPECT_EQ(error->description, old_ / "acc");
    EXPECT_THAT(client.OnDb(read), HasSubstr(R"("currentMigrationType":10)"));  // all others are done
  }
  std::filesystem::rename(old_ / "away", old_ / "acc");
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(&client, account), ElementsAre("In/late u"));
  EXPECT_THAT(losses_, IsEmpty());
}

// The earlier client's list of them is gone, and with it what tells which mails the server need not send.
TEST_F(ImportMailsTest, AMailWithoutAnIdIsTheOneThatTheServerSends) {
  test::Dovecot server;
  server.AddUser("anna@example.org", "secret");
  for (const char* name : {"before", "after"}) server.Deliver("anna@example.org", "INBOX", Message(name));
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine");
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  const auto list = [&] {
    const auto listed = client.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "1"), {}, qx::kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
  };
  list();
  {
    test::OldFolder mine(old_ / "acc/custom_1"), in(old_ / "acc/in");
    mine.Add(Message("before"), {.flags = 1});
    in.Add(Message("later", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"));
  }
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  server.Deliver("anna@example.org", "INBOX", Message("later", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"));
  list();
  EXPECT_THAT(ReadMails(&client, account), UnorderedElementsAre("Mine/before ", "In/after u", "In/later u"));
}

// What a server may tell as the character between the levels of its folders.
class ImportBesideServerTest : public ImportMailsTest, public testing::WithParamInterface<char> {
 protected:
  ImportBesideServerTest()
      : server_(std::string("imap_logout_format = bodies=%{fetch_body_count}\nnamespace inbox {\n  separator = ") +
                GetParam() + "\n}\n") {
    server_.AddUser(kUser, "secret");
  }
  void Start() {
    client_ = std::make_unique<test::Client>(profile_.path());
    account_ = client_->AddIMAPAccount(server_, kUser, "secret");
  }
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
  int CountBodies() {  // that the server was asked for
    client_.reset();
    server_.Stop();
    const std::string log = server_.ReadLog();
    int count = 0;
    constexpr std::string_view kCount = "bodies=";
    for (size_t at = 0; (at = log.find(kCount, at)) != log.npos; ++at)
      count += std::stoi(log.substr(at + kCount.size()));
    return count;
  }

  static constexpr const char* kUser = "anna@example.org";
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
  int64_t account_ = 0;
};

TEST_P(ImportBesideServerTest, WhatTheServerHasIsBoundAndNotFetchedAgain) {
  const std::string received = "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\n";
  for (const char* name : {"a", "b", "newer"}) server_.Deliver(kUser, "INBOX", Message(name, received));
  server_.Deliver(kUser, "Work/Done", Message("c", received));
  server_.Deliver(kUser, "Sent", Message("sent", received));
  const std::string nameless = "Subject: nameless\r\nDate: Sat, 1 Jan 2000 00:00:00 +0000\r\n\r\nT\r\n";
  server_.DeliverAs(kUser, "INBOX", nameless, "", 946'700'000);
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\t已发送\r\n10\t-1\t1\tWork\r\n11\t10\t1\tDone\r\n12\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), done(old_ / "acc/custom_2"), mine(old_ / "acc/custom_3");
    test::OldFolder(old_ / "acc/sent").Add(Message("sent", received), {.uid = "4"});
    // The ids are those of a server that was rebuilt since.
    in.Add("", {.high_flags = 2, .uid = "8"});  // its message is on the server alone
    in.Add(Message("a", received), {.uid = "3"});
    in.Add(Message("b", received), {.uid = "1"});
    in.Add(Message("gone there", received), {.uid = "2"});
    in.Add(nameless, {.received = 946'700'007});
    done.Add(Message("c", received), {.uid = "9"});
    mine.Add(Message("d"));
  }
  Start();
  // An imported account has not seen its server's folders.
  ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailboxProvider(account_)->DeleteMailbox("Sent"); }));
  Prepare(client_.get(), account_, entity::kImap, 3);
  EXPECT_FALSE(Import());
  EXPECT_THAT(Sync(), UnorderedElementsAre("In/a u", "In/b u", "In/newer u", "In/gone there u", "In/nameless u",
                                           "Done/c u", "Mine/d u", "Sent/sent u"));
  EXPECT_EQ(Sync().size(), 8u);
  EXPECT_EQ(CountBodies(), 1);  // the new one
}

// The user sorted mails there that his server has in its inbox.
TEST_P(ImportBesideServerTest, TheServersCopyTakesTextFolderAndStar) {
  for (const char* name : {"a", "b", "c"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "INBOX", "Subject: without id\r\n\r\nT");
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    in.Add(Message("a"), {.starred = 1});
    in.Add("Subject: c\r\nMessage-ID: <c@x>\r\n\r\n", {.high_flags = 2});  // its text is on the server alone
    in.Add(Message("only here"));
    in.Add("Subject: another without id\r\n\r\nT");
    mine.Add(Message("b"));
    mine.Add(Message("b", "X: 1\r\n"));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  const auto expected = UnorderedElementsAre("In/a us", "In/c u", "In/without id u", "In/only here u",
                                             "In/another without id u", "Mine/b u", "Mine/b u");
  EXPECT_THAT(ReadMails(client_.get(), account_), expected);
  for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
    EXPECT_EQ(!mail->Summary, mail->Subject == "c" || mail->Subject == "without id") << mail->Subject;
  }
  EXPECT_THAT(Sync(), expected);
  EXPECT_EQ(CountBodies(), 0);
}

TEST_P(ImportBesideServerTest, WhoWroteToHimselfHasWhatHeSentAndWhatHeGot) {
  for (const char* name : {"both", "new"}) server_.Deliver(kUser, "INBOX", Message(name));
  server_.Deliver(kUser, "Sent", Message("both"));
  WriteFolders("1\t-1\t1\tI\r\n4\t-1\t1\tSent");
  {
    test::OldFolder in(old_ / "acc/in"), sent(old_ / "acc/sent");
    in.Add(Message("both"));
    for (const char* name : {"both", "new"}) sent.Add(Message(name));
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  const auto read = [&](std::vector<std::string> mails) {
    for (std::string& mail : mails) {
      if (!mail.starts_with("In/")) mail.replace(0, mail.find('/'), "Sent");
    }
    return mails;
  };
  const auto expected = UnorderedElementsAre("In/both u", "In/new u", "Sent/both u", "Sent/new u");
  EXPECT_THAT(read(ReadMails(client_.get(), account_)), expected);
  EXPECT_THAT(read(Sync()), expected);
}

TEST_P(ImportBesideServerTest, AClientThatEndsMeanwhileGoesOnAtItsNextStart) {
  constexpr int kMails = 120;
  WriteFolders("1\t-1\t1\tI\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (int i = 0; i < kMails; ++i) {
      if (i % 3) server_.Deliver(kUser, "INBOX", Message(std::to_string(i)));
      (i % 2 ? in : mine).Add(Message(std::to_string(i)));
    }
  }
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  for (const int ms : {1, 30, 60, 120, 240}) {
    MigrationManager::GetInstance()->Start("", {.mailboxes_imported = cache::UpdateMailboxes});
    test::RunUntil([] { return false; }, ms);
    MigrationManager::GetInstance()->Quit();
    client_.reset();
    client_ = std::make_unique<test::Client>(profile_.path());
  }
  EXPECT_FALSE(Import());
  const std::vector<std::string> mails = Sync();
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
  server_.Deliver(kUser, "INBOX", Message("a"));
  WriteFolders("1\t-1\t1\tI");
  test::OldFolder(old_ / "acc/in").Add(Message("a"));
  Start();
  Prepare(client_.get(), account_, entity::kImap, 1);
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), ElementsAre("In/a u"));
  {
    test::OldFolder in(old_ / "acc/in");
    in.Add(Message("a"));
    in.Add(Message("a", "X: 1\r\n"), {.sent = 2000});
  }
  ASSERT_TRUE(client_->OnDb([&] {
    std::shared_ptr<const AccountRecord> stored;
    if (!storage::GetAccountConfigProvider(account_)->GetMigrationContext(&stored)) return false;
    AccountRecord record = *stored;
    record.currentMigrationType = kTakingServerMails;
    record.allMailsDone = false;
    return StoreAccountRecord(record);
  }));
  EXPECT_FALSE(Import());
  EXPECT_THAT(ReadMails(client_.get(), account_), ElementsAre("In/a u", "In/a u"));
}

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
  EXPECT_THAT(Sync(), Contains("In/b u"));
  const auto synced = client_->Expect<qx::DoneCallback>();
  qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, "INBOX"),
                                                                              2, {.done = synced});
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  const std::vector<std::string> expected = {"In/a u", "In/new u", "Mine/b u", "Sent/sent u"};
  EXPECT_TRUE(test::RunUntil([&] {
    std::vector<std::string> mails = ReadMails(client_.get(), account_);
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
  for (int run = 0; run < 2; ++run) {
    const shared::ErrorPtr error = Import();
    ASSERT_TRUE(error);
    EXPECT_EQ(error->code, MigrationContext::kCannotLogIn);
  }
}

INSTANTIATE_TEST_SUITE_P(Separators, ImportBesideServerTest, testing::Values('/', '.'));

}  // namespace
}  // namespace migration
