/*
 * Runs the import of an earlier client's data against an account that was added here first, was
 * removed, or comes from an earlier import. A test delivers mails to a server, lists them, changes
 * some of them here and writes the old data with WriteOldAccount and OldFolder. Import then has to
 * join the two sets, so that each mail is stored once and later decisions of the user hold. Each
 * test creates client_ itself, at the moment it needs, before it lists or reads anything.
 * outcomes_[0] belongs to the latest Import, while ReadMails shows the stored result as folder,
 * subject and flags.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "engine/accounts/account_life_span.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/listing/mail_list_service.h"
#include "engine/rules/filter_manager.h"
#include "engine/uplink/uplink_service.h"
#include "engine/webmail/request_context_getter.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/sockets/network_monitor.h"
#include "protocol/channel/session_manager.h"
#include "protocol/rorav/core.h"
#include "shared/service_settings.h"
#include "storage/base/connection.h"
#include "storage/base/damaged_databases.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/outgoing_mail.h"
#include "tests/engine/import/import_mails.h"
#include "tests/engine/import/old_folder.h"
#include "tests/engine_harness/webmail_account.h"
#include "tests/peers/channel_services.h"

namespace migration {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

// Who adds his account first, and brings the data of the earlier client later.
class ImportIntoAccountTest : public ImportMailsTest {
 protected:
  static constexpr char kUser[] = "anna@example.org";
  // One folder a line: its number, its parent (-1 for none), whether the server knew it, and its
  // name. Deep has the parent 10 and so lies in Mine. The files of 10 are in acc/custom_1 and
  // those of 11 in acc/custom_2.
  static constexpr char kFolders[] = "1\t-1\t0\tIn\r\n4\t-1\t0\tSent\r\n10\t-1\t0\tMine\r\n11\t10\t0\tDeep";

  ImportIntoAccountTest() { server_.AddUser(kUser, "secret"); }

  // Lists the inbox, mailbox "1", and waits for the callback, so that what follows can read the
  // stored mails. A listing that reports an error fails the test but does not end it.
  void List(int64_t account) {
    const auto listed = client_->Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "1"), {}, qx::kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
  }
  // Looks in the inbox alone, so a mail moved elsewhere gives null like one that does not exist.
  // With equal subjects the first one read is returned.
  entity::MailMetaPtr FindMail(int64_t account, const std::string& subject) {
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account, "1")) {
      if (mail->Subject == subject) return mail;
    }
    return nullptr;
  }
  // Waits until the removal is reported, because the next step of a test already imports into the
  // same profile.
  bool Remove(int64_t account) {
    const auto removed = client_->Expect<std::function<void(bool)>>();
    qx::AccountLifeSpan::DoRemove(account, false, removed);
    return std::get<0>(removed.Wait());
  }

  // Members are destroyed in reverse order: client_ goes before the server it talks to, and both
  // go before what the base class holds, such as the profile folder.
  test::Dovecot server_;
  std::unique_ptr<test::Client> client_;
};

TEST_F(ImportIntoAccountTest, EachOldMailIsThereOnceAndWhatWasDeletedHereStaysAway) {
  for (const char* name : {"same", "read", "sorted", "deleted", "thrown away", "new", "to himself"}) {
    // The Received header is part of the text on the server and is repeated in the old copies
    // below. The copy in the Sent folder lacks it, which is how the two mails "to himself" differ.
    server_.Deliver(kUser, "INBOX", "Received: by x\r\n" + Message(name));
  }
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  List(account);
  const entity::MailMetaPtr deleted = FindMail(account, "deleted"), thrown = FindMail(account, "thrown away");
  ASSERT_TRUE(deleted && thrown);
  const entity::Mailbox trash = cache::GetMailboxByType(account, entity::kDeletedItems);
  // Two ways to get rid of a mail: one loses its record, the other lies in the trash. The import
  // must neither bring back the first nor put a second copy of the other into the inbox.
  ASSERT_TRUE(client_->OnDb([&] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage->DeleteMail(deleted->LocalId) && storage->mailmeta_provider()->MoveMails({thrown->LocalId}, trash);
  }));
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in"), sent(old_ / "acc/sent"), mine(old_ / "acc/custom_1"),
        deep(old_ / "acc/custom_2");
    const std::string received = "Received: by x\r\n";
    in.Add(received + Message("same"));
    in.Add(received + Message("read"), {.starred = 1, .flags = 0x43});  // and answered and forwarded
    // The record of this mail is gone by now, but the old copy carries the same server id, by
    // which it can still be known as deleted.
    in.Add(received + Message("deleted"), {.uid = deleted->RemoteId});
    in.Add(received + Message("thrown away"));
    in.Add(received + Message("to himself"));
    in.Add(Message("old"), {.flags = 1, .uid = "left the server"});
    in.Add(Message("old", "X: 1\r\n"), {.sent = 2000});  // the sender gives all his mails one id
    sent.Add(Message("to himself"));
    // Here this mail lies unread in the inbox, in the old data read and in Mine. The import has to
    // move the stored one and take over its state, not add another.
    mine.Add(received + Message("sorted"), {.flags = 1});
    deep.Add(Message("deep"));
  }
  EXPECT_FALSE(Import(old_.path()));
  ASSERT_EQ(outcomes_.size(), 1u);
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kImported);
  EXPECT_THAT(losses_, IsEmpty());
  // A mail without flags shows "u", one with the lowest flag set does not. "In/read u" thus
  // becomes "In/read rfs" through 0x43, while "new", which the old data lack, stays as it was.
  // Both mails named "old" remain although they share one id.
  const auto expected =
      UnorderedElementsAre("In/same u", "In/read rfs", "In/new u", "In/to himself u", "In/old ", "In/old u",
                           "已发送/to himself u", "Mine/sorted ", "Deep/deep u", trash.DisplayName + "/thrown away u");
  EXPECT_THAT(ReadMails(client_.get(), account), expected);
  // Only mails that were not here count: the two named "old", the sent copy of "to himself" and
  // "deep". Those that were merely matched, moved or marked do not.
  EXPECT_EQ(cache::GetAccount(account)->config.MigrationContext->mailsTaken, 4);
  // The server still offers all seven mails, so a new listing would double or revive those that
  // the import had changed without keeping their ids.
  List(account);
  EXPECT_THAT(ReadMails(client_.get(), account), expected);

  // Again, and from a copy that nobody has seen.
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kExists);
  const test::TemporaryFolder copy;
  std::filesystem::copy(old_.path(), copy.path(), std::filesystem::copy_options::recursive);
  // The copy counts as new data and is gone through in full, but each of its mails is found here
  // already. The import after it shows that the first folder is still remembered beside the copy.
  EXPECT_FALSE(Import(copy.path()));
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kImported);
  EXPECT_THAT(ReadMails(client_.get(), account), expected);
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kExists);
}

// The earlier client counts its accounts on each computer, so the first ones have the same number.
TEST_F(ImportIntoAccountTest, TheDataOfASecondComputerAreNotTakenForThoseOfTheFirst) {
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  // Each call writes a new folder with the same account path inside, and drops it at the end. The
  // lambda returns nothing because ASSERT_TRUE needs a void function; a failure there leaves the
  // lambda only, not the test.
  const auto import = [&](const std::string& subjects) {
    const test::TemporaryFolder stick;
    ASSERT_TRUE(platform::CreateFolder(stick / "acc"));
    WriteOldAccount(stick.path(), 2, kFolders);
    {
      test::OldFolder in(stick / "acc/in");
      for (const char subject : subjects) in.Add(Message(std::string(1, subject)));
    }
    EXPECT_FALSE(Import(stick.path()));
  };
  import("ab");
  import("bcd");
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kImported);
  // The first import brings a and b. The second finds b stored and adds c and d, so four mails
  // remain from five.
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/a u", "In/b u", "In/c u", "In/d u"));
  import("bcd");
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kExists);
}

// He has tried this client, has gone on with the earlier one, and comes back.
TEST_F(ImportIntoAccountTest, MailsThatTheEarlierClientHasGotSinceComeWithTheNextImport) {
  client_ = std::make_unique<test::Client>(profile_.path());
  WriteOldAccount(old_.path(), 2, kFolders);
  test::WriteText(old_ / "acc/black", "blocked@example.org\r\n");
  const auto import = [&](const std::string& subjects) {
    {
      test::OldFolder in(old_ / "acc/in");
      for (const char subject : subjects) {
        const std::string name(1, subject);
        // Only a has an id from the server. The deletion of a is thus remembered for a mail with
        // an id, and that of b, further down, for one without.
        in.Add(Message(name), {.uid = subject == 'a' ? "its id" : "", .title = name});
      }
    }
    EXPECT_FALSE(Import(old_.path()));
    return outcomes_[0].kind;
  };
  EXPECT_EQ(import("ab"), AccountOutcome::kImported);
  const int64_t account = cache::FindAccountByEmail(kUser)->meta.id;
  const auto remove = [&](const std::string& subject) {
    const entity::MailMetaPtr mail = FindMail(account, subject);
    ASSERT_TRUE(mail);
    EXPECT_TRUE(client_->OnDb([&] { return storage::GetAccountStorage(account)->DeleteMail(mail->LocalId); }));
  };
  remove("a");
  EXPECT_EQ(qx::FilterManager::GetInstance()->GetRules(account).size(), 1u);
  // The one rule came from the blocked address. It is cleared as the user might do, and the
  // imports that follow must not set it up again, which the last line checks.
  qx::FilterManager::GetInstance()->set_rules(account, {});
  EXPECT_EQ(import("ab"), AccountOutcome::kExists);
  // One more mail is enough for the data to count as changed. Only c is added, since b is stored
  // and a was deleted here.
  EXPECT_EQ(import("abc"), AccountOutcome::kImported);
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/b u", "In/c u"));
  remove("b");
  EXPECT_EQ(import("abd"), AccountOutcome::kImported) << "as many as before, but others";
  // c stays although the old data no longer hold it: an import adds, but does not remove. b stays
  // away because it was deleted just before.
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/c u", "In/d u"));
  EXPECT_EQ(import("abd"), AccountOutcome::kExists);
  EXPECT_THAT(qx::FilterManager::GetInstance()->GetRules(account), IsEmpty());
}

// A device sends them without an id, and they are equally long.
TEST_F(ImportIntoAccountTest, TwoAlarmsOfOneMinuteAreNotTakenForEachOther) {
  // The two texts differ in one digit of the subject. Date, length and body are the same, so none
  // of these may decide alone that two mails are one.
  const auto make_alarm = [](const std::string& door) {
    return "Subject: door " + door + "\r\nDate: Mon, 5 Jan 2026 10:00:00 +0000\r\n\r\nOpen\r\n";
  };
  server_.Deliver(kUser, "INBOX", make_alarm("1"));
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  List(account);
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in");
    for (const char* door : {"1", "2"}) in.Add(make_alarm(door));
  }
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/door 1 u", "In/door 2 u"));
}

TEST_F(ImportIntoAccountTest, WhatDamageHasTakenComesAgainFromItsServerOrWithTheNextImport) {
  // With %u Dovecot gives the mail's UID as its POP3 id. The first mail delivered gets 1, which is
  // the uid of "there" in the old data, while no mail has 0.
  test::Dovecot server("pop3_uidl_format = %u\n");
  server.AddUser(kUser, "secret");
  server.Deliver(kUser, "INBOX", Message("there"));
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in");
    in.Add(Message("there"), {.uid = "1"});
    in.Add(Message("gone there"), {.uid = "0"});
    in.Add(Message("whole"));
  }
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server, kUser, "secret");
  EXPECT_FALSE(Import(old_.path()));
  List(account);
  EXPECT_EQ(ReadMails(client_.get(), account).size(), 3u);
  const std::string file = cache::GetAccountMeta(account)->data_path + "/mail.db";
  // The database file is opened directly below, so the client has to be closed first. The
  // connection in turn is closed before a client opens the profile again.
  client_.reset();
  storage::Connection2 connection;
  ASSERT_TRUE(connection.Open(file, storage::Connection2::kFail));
  // The pattern matches "there" and "gone there" but not "whole". The trigger goes first, so that
  // the rows are simply missing, as after damage, and are not noted as deleted by the user.
  ASSERT_TRUE(connection.Execute("DROP TRIGGER MarkDeletedPopUid;DELETE FROM MailMeta WHERE Subject LIKE '%there'"));
  connection.Close();
  storage::MarkForRescue(file);
  client_ = std::make_unique<test::Client>(profile_.path());
  List(account);
  // The server still has "there" and sends it again. "gone there" can come only from the old data.
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/there u", "In/whole u"));
  EXPECT_FALSE(Import(old_.path()));
  // The folder has not changed since its first import and would count as known. After the rescue
  // it must be gone through again, or "gone there" would be lost for good.
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kImported);
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/there u", "In/gone there u", "In/whole u"));
}

TEST_F(ImportIntoAccountTest, ARemovedAccountComesBackForWhoeverHasItsPassword) {
  WriteOldAccount(old_.path(), 2, kFolders);
  test::OldFolder(old_ / "acc/in").Add(Message("old"));
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  server_.Deliver(kUser, "INBOX", Message("new"));
  List(account);
  ASSERT_TRUE(Remove(account));
  EXPECT_FALSE(Import(old_.path()));
  ASSERT_EQ(cache::GetAccountCount(), 1);
  // Reading by the old number shows that the removed account itself is back, with "new" from
  // before its removal, and that no other was made in its place.
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/new u", "In/old u"));

  // With all that it had, also where nothing is left to import.
  ASSERT_TRUE(Remove(account));
  EXPECT_FALSE(Import(old_.path()));
  // No mail is added this time, yet the outcome is not kExists, because the account itself has
  // come back.
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kImported);
  EXPECT_EQ(ReadMails(client_.get(), account).size(), 2u);

  ASSERT_TRUE(Remove(account));
  const test::TemporaryFolder strange;
  std::filesystem::copy(old_.path(), strange.path(), std::filesystem::copy_options::recursive);
  platform::DeletePath(strange / "acc/Account.cfg", false);
  // The same address with another password. The old data alone do not prove that the account is
  // his, so the import has to ask for a login.
  test::WriteCfg(strange / "acc/Account.cfg",
                 {{"account_type", "2"}, {"account_mailaddr", kUser}, {"account_pass", test::SealOldPassword("x")}});
  // Stands for a login that succeeds: it activates the removed account and calls done only after
  // that, so the import goes on with an account that is there.
  log_in_ = [&](const std::string& email, const std::function<void()>& done) {  // with the one of today
    EXPECT_EQ(email, kUser);
    qx::AccountLifeSpan::DoActive(account, [done](bool) { done(); });
  };
  EXPECT_FALSE(Import(strange.path()));
  ASSERT_EQ(cache::GetAccountCount(), 1);
  EXPECT_THAT(ReadMails(client_.get(), account), UnorderedElementsAre("In/new u", "In/old u"));

  ASSERT_TRUE(Remove(account));
  // This login ends without activating anything. The account must then stay removed, and the
  // import reports kNeedsLogin instead of creating another. The former handler is kept, to show
  // that a later login still brings everything back.
  const auto restore = std::exchange(log_in_, [](const std::string&, const std::function<void()>& done) { done(); });
  EXPECT_FALSE(Import(strange.path()));
  EXPECT_EQ(cache::GetAccountCount(), 0) << "no second one beside it";
  ASSERT_EQ(outcomes_.size(), 1u);
  EXPECT_EQ(outcomes_[0].fault, AccountFault::kNeedsLogin);
  log_in_ = restore;
  EXPECT_FALSE(Import(strange.path()));
  EXPECT_EQ(ReadMails(client_.get(), account).size(), 2u);

  ASSERT_TRUE(Remove(account));
  log_in_ = [&](const std::string&, const std::function<void()>& done) {  // he gives up what it has
    qx::AccountLifeSpan::DoRemoveDeactive(account);
    done();
  };
  EXPECT_FALSE(Import(strange.path()));
  ASSERT_EQ(cache::GetAccountCount(), 1);
  // With the removed account given up during the login, nothing stands in the way of a new one,
  // which has to get a number of its own.
  EXPECT_NE(cache::FindAccountByEmail(kUser)->meta.id, account);
}

// A disk that was not there, or a folder that was forgotten.
TEST_F(ImportIntoAccountTest, AttachmentsThatWereOutOfReachComeWithTheNextImport) {
  client_ = std::make_unique<test::Client>(profile_.path());
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    for (const char* name : {"moved", "deleted", "second", "copied"}) {
      // The mail holds only a path to its attachment, relative to the account folder. That folder
      // does not exist at first, so the five mails, four in the inbox and one in Mine, give five
      // losses.
      const std::string lines = "Content-Type: application/x-plan; name=" + std::string(name) +
                                ".bin\r\nContent-Disposition: attachment\r\nX-ZMIME-ATTACHMENT: path=\"attachment\\" +
                                name + ".bin\"\r\n";
      in.Add(Message(name, lines));
      if (name == std::string("copied")) mine.Add(Message(name, lines));
    }
  }
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_EQ(losses_.size(), 5u);
  const int64_t account = cache::FindAccountByEmail(kUser)->meta.id;
  std::map<std::string, int64_t> mails;
  for (const auto& mail : client_->ReadStoredMails(account, "1")) mails[mail->Subject] = mail->LocalId;
  ASSERT_EQ(mails.size(), 4u);
  ASSERT_TRUE(client_->OnDb([&] {
    std::vector<int64_t> ids;
    // Two mails carry this id. Taking away the one from the inbox leaves the copy in Mine, kept
    // under the name "copy" so that both can be checked.
    storage::GetMailMetaProvider(account)->GetMailIdsByMessageId("copied@x", &ids);
    std::erase(ids, mails["copied"]);
    return ids.size() == 1 && (mails["copy"] = ids[0]) != 0;
  }));
  const entity::Mailbox trash = cache::GetMailboxByType(account, entity::kDeletedItems);
  ASSERT_TRUE(client_->OnDb([&] {
    storage::AccountStorage* const storage = storage::GetAccountStorage(account);
    return storage->DeleteMail(mails["deleted"]) && storage->mailmeta_provider()->MoveMails({mails["moved"]}, trash);
  }));
  // Gives the content of the attachments by mail, with "-" for one that is not complete. A mail
  // without attachments gets no entry, as "deleted" has none. The texts are joined, so an
  // attachment stored twice would show as "a plana plan".
  const auto read_files = [&] {
    return client_->OnDb([&] {
      std::map<std::string, std::string> files;
      for (const auto& [name, id] : mails) {
        std::vector<entity::MailAttachmentPtr> found, links;
        storage::GetAccountStorage(account)->attachment_provider()->GetAttachmentsByMailId(id, &found, &links);
        for (const auto& file : found) files[name] += file->IsComplete() ? test::ReadText(file->LocalPath) : "-";
      }
      return files;
    });
  };
  using Files = std::map<std::string, std::string>;
  ASSERT_TRUE(platform::CreateFolder(old_ / "acc/attachment"));
  test::WriteText(old_ / "acc/attachment/moved.bin", "a plan");
  EXPECT_FALSE(Import(old_.path()));
  // "moved" gets its file although it now lies in the trash: the import has to find the mail
  // wherever it was put.
  EXPECT_EQ(read_files(), (Files{{"moved", "a plan"}, {"second", "-"}, {"copied", "-"}, {"copy", "-"}}));
  test::WriteText(old_ / "acc/attachment/second.bin", "b");
  test::WriteText(old_ / "acc/attachment/deleted.bin", "c");
  test::WriteText(old_ / "acc/attachment/copied.bin", "d");
  // The check below is meant for the next import alone, so the losses of the earlier ones are
  // dropped.
  losses_.clear();
  EXPECT_FALSE(Import(old_.path()));
  // One file, copied.bin, completes both mails that name it. deleted.bin is there as well, but its
  // mail does not come back for it.
  EXPECT_EQ(read_files(), (Files{{"moved", "a plan"}, {"second", "b"}, {"copied", "d"}, {"copy", "d"}}));
  EXPECT_THAT(losses_, Each(EndsWith(".bin"))) << "no mail, which its server would send again";
  EXPECT_FALSE(Import(old_.path()));
  EXPECT_EQ(outcomes_[0].kind, AccountOutcome::kExists);
}

// Some of his mails are not listed here yet.
TEST_F(ImportIntoAccountTest, WhatWasSortedOrThrownAwaySinceOnTheWebStaysThere) {
  test::ChannelServices services;
  platform::SetLoopbackCounts(true);
  shared::SetServiceSettings(shared::JsonRead(services.settings()));
  client_ = std::make_unique<test::Client>(profile_.path());
  shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Startup(); });
  rorav::Core::GetInstance()->SetContextProvider(std::make_shared<qx::RequestContextGetter>());
  const int64_t account = client_->AddAccount(test::MakeWebmailAccount("anna@mail.example", "anna"));
  const auto deliver = [&](const std::string& subject) {
    services.Order(R"({"do":"mail","user":"anna@mail.example","subject":")" + subject + "\"}");
  };
  // These three are listed before the import. The eight delivered after the folder is created are
  // known to the server only, so the import meets them before this client does.
  for (const char* subject : {"taken out", "filed", "thrown away"}) deliver(subject);
  List(account);
  const auto created = client_->Expect<qx::FolderOperationCallback>();
  qx::CreateFolder(account, {}, {.display_name = "Work"}, 2, created);
  const int work = std::stoi(std::get<0>(created.Wait()).mailbox_id);
  for (const char* subject : {"new", "filed, new", "thrown away, new", "worked on, thrown away", "worked on, spam",
                              "worked on, taken out", "restored", "kept, thrown away"}) {
    deliver(subject);
  }

  const auto ask_server = [&] { return services.Order(R"({"do":"mails","user":"anna@mail.example"})"); };
  const shared::Json on_server = shared::JsonRead(ask_server());
  // I, T and Work were known to the server, Mine was not. For mails in the first three the
  // server's present state decides, for those in Mine the old data do.
  WriteOldAccount(old_.path(), 1, "1\t-1\t1\tI\r\n6\t-1\t1\tT\r\n10\t-1\t1\tWork\r\n11\t-1\t0\tMine",
                  "anna@mail.example");
  {
    test::OldFolder in(old_ / "acc/in"), work_there(old_ / "acc/custom_1"), mine(old_ / "acc/custom_2"),
        trash_there(old_ / "acc/deleted");
    // The start of a subject tells where the earlier client had the mail. The return type is
    // written out because the lambda would otherwise return a copy of the folder.
    const auto find_old_folder = [&](const std::string& subject) -> test::OldFolder& {
      if (subject == "restored") return trash_there;
      if (subject.starts_with("kept")) return mine;
      return subject == "taken out" || subject.starts_with("worked on") ? work_there : in;
    };
    for (const shared::Json& mail : on_server.Find("mails")->items()) {
      const std::string subject = mail.Get("subject", std::string()), id = mail.Get("mid", std::string());
      // The old data name the same mail in another form: "e" takes the place of the first two
      // characters of the server's id.
      find_old_folder(subject).Add(
          "Subject: " + subject + "\r\nMessage-ID: " + mail.Get("message_id", std::string()) + "\r\n\r\nT\r\n",
          {.sent = mail.Get("sent", 0), .uid = "e" + id.substr(2)});
      // The rest of the subject tells where the mail lies on the web now. "worked on, spam" is in
      // Work in the old data and in spam on the server, and must end in spam. With 0 it stays in
      // the inbox.
      const int folder = subject.starts_with("filed")      ? work
                         : subject.ends_with("spam")       ? entity::kSpam
                         : subject.contains("thrown away") ? entity::kDeletedItems
                                                           : 0;
      if (folder == 0) continue;
      const auto moved = client_->Expect<std::function<void(const shared::ErrorPtr&)>>();
      rorav::Core::GetInstance()->UpdateMessageInfos(account, {id}, {.folder = folder}, moved);
      EXPECT_FALSE(std::get<0>(moved.Wait()));
    }
    in.Add(Message("gone there"), {.uid = "e9"});
    mine.Add(Message("only here"));
  }
  // Taken after the moves and before the import, so any difference at the end comes from the
  // import.
  const std::string before = ask_server();
  EXPECT_FALSE(Import(old_.path()));
  // Lists each mailbox and then fetches the server's changes for it, one after the other. The
  // result is sorted, so that it can be compared with the sorted expectation.
  const auto synchronise = [&] {
    for (const entity::Mailbox& mailbox : cache::GetMailboxes(account)) {
      const auto listed = client_->Expect<qx::ListMailCallback>();
      qx::ListNewMails(mailbox, {}, qx::kAllMails, 2, listed);
      listed.Wait();
      const auto synced = client_->Expect<qx::DoneCallback>();
      qx::FlowManager::GetInstance()->Get<qx::SyncDownlinkFlowScheduler>()->Start(mailbox, 2, {.done = synced});
      synced.Wait();
    }
    std::vector<std::string> mails = ReadMails(client_.get(), account);
    std::ranges::sort(mails);
    return mails;
  };
  const std::string trash = cache::GetMailboxByType(account, entity::kDeletedItems).DisplayName;
  std::vector<std::string> expected = {
      "In/taken out u",
      "In/new u",
      "In/gone there u",
      "Mine/only here u",
      "Work/filed u",
      "Work/filed, new u",
      trash + "/thrown away u",
      trash + "/thrown away, new u",
      "In/worked on, taken out u",
      "In/restored u",
      trash + "/worked on, thrown away u",
      cache::GetMailboxByType(account, entity::kSpam).DisplayName + "/worked on, spam u",
      "Mine/kept, thrown away u"};  // no server knew that folder: he may have cleared it
  std::ranges::sort(expected);
  // One round need not bring everything, so the rounds are repeated until the lists agree. A
  // failure prints the result of one more round.
  EXPECT_TRUE(test::RunUntil([&] { return synchronise() == expected; })) << testing::PrintToString(synchronise());
  const auto replayed = client_->Expect<std::function<void()>>();
  // Changes that the import had noted for upload would reach the server here. The comparison after
  // it shows that the user's order on the web was left alone.
  qx::StartSyncUplinkLoop(account, 2, replayed);
  replayed.Wait();
  EXPECT_EQ(ask_server(), before);
  shared::PostTaskToMail([] { xqp::SessionManager::GetInstance()->Shutdown(); });
}

// The earlier client saw his folders there, which POP3 does not show.
TEST_F(ImportIntoAccountTest, AnAccountOfPopTakesFoldersThatTheServerHad) {
  const auto make_message = [](const char* name) { return Message(name, "Date: Mon, 5 Jan 2026 10:00:00 +0000\r\n"); };
  for (const char* name : {"same", "sorted"}) server_.Deliver(kUser, "INBOX", make_message(name));
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  List(account);
  // Delivered after the listing, so the import brings this mail first and the server offers it
  // afterwards. It must be recognised then too.
  server_.Deliver(kUser, "INBOX", make_message("later"));
  WriteOldAccount(old_.path(), 3, "1\t-1\t1\tIn\r\n10\t-1\t1\tWork");
  {
    test::OldFolder in(old_ / "acc/in"), work(old_ / "acc/custom_1");
    // All the old mails carry the same uid, so it cannot tell one from another. They have to be
    // matched by what they contain.
    for (const char* name : {"same", "later", "old"}) in.Add(make_message(name), {.uid = "7"});
    for (const char* name : {"sorted", "filed"}) work.Add(make_message(name), {.uid = "7"});
  }
  EXPECT_FALSE(Import(old_.path()));
  List(account);
  // "sorted" lay in the inbox here and follows the old data into Work. "old" and "filed" are
  // added, and the listing does not double "later".
  EXPECT_THAT(ReadMails(client_.get(), account),
              UnorderedElementsAre("In/same u", "In/later u", "In/old u", "Work/sorted u", "Work/filed u"));
}

// His first mails are still coming when he begins the import.
TEST_F(ImportIntoAccountTest, AMailThatIsBeingReceivedMeanwhileIsThereOnce) {
  constexpr int kMails = 300;
  test::Dovecot server("pop3_uidl_format = %u\n");
  server.AddUser(kUser, "secret");
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in");
    for (int i = 1; i <= kMails; ++i) {
      const std::string name = std::to_string(i), date = "Date: Mon, 5 Jan 2026 10:00:00 +0000\r\n";
      // Odd numbers go through Message, which gives an id; even ones have only a subject, a date
      // and a line of text. Both kinds must be matched while they arrive. The mail delivered as
      // number i gets the UID i, which is the uid written below.
      const std::string text =
          i % 2 ? Message(name, date) : "Subject: " + name + "\r\n" + date + "\r\n" + name + "\r\n";
      server.Deliver(kUser, "INBOX", text);
      in.Add(text, {.uid = name});
    }
  }
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server, kUser, "secret");
  const auto listed = client_->Expect<qx::ListMailCallback>();
  qx::ListNewMails(cache::GetMailboxById(account, "1"), {}, qx::kAllMails, 2, listed);
  // Waits for the first stored mail only, so that the import begins while the listing is still
  // under way. Its end is awaited after the import, before the mails are counted.
  EXPECT_TRUE(test::RunUntil([&] { return !client_->ReadStoredMails(account, "1").empty(); }));
  EXPECT_FALSE(Import(old_.path()));
  listed.Wait();
  std::vector<std::string> mails = ReadMails(client_.get(), account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), kMails);
  // Equal mails are neighbours once sorted. The count alone would miss a double that makes up for
  // a lost mail.
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
}

TEST_F(ImportIntoAccountTest, AnImportThatIsKilledDoublesNothing) {
  constexpr int kMails = 600;
  WriteOldAccount(old_.path(), 2, kFolders);
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    // Odd numbers go to the inbox and even ones to Mine, 300 each.
    for (int i = 0; i < kMails; ++i) (i % 2 ? in : mine).Add(Message(std::to_string(i)), {.sent = i});
  }
  // The numbers 0, 30 and so on up to 570 are all even. They lie in the inbox here and in Mine in
  // the old data, so a kill can also fall between two moves.
  for (int i = 0; i < 20; ++i) server_.Deliver(kUser, "INBOX", Message(std::to_string(i * 30)));
  client_ = std::make_unique<test::Client>(profile_.path());
  const int64_t account = client_->AddPOPAccount(server_, kUser, "secret");
  List(account);
  // The processes below open the same profile, so this client has to let go of it first.
  client_.reset();
  // Five processes are killed, after 3, 5, 7, 9 and 11 steps. Each begins with what the one before
  // it left in the profile, and none ends its import properly.
  for (int reports = 3; reports < 12; reports += 2) {
    test::ClientProcess process(profile_.path(), [&](test::Client& client) { test::RunImport(&client, old_.path()); });
    process.WaitForSteps(reports);
    process.Kill();
  }
  client_ = std::make_unique<test::Client>(profile_.path());
  EXPECT_FALSE(Import(old_.path()));
  std::vector<std::string> mails = ReadMails(client_.get(), account);
  std::ranges::sort(mails);
  // A mail left in both folders would read "In/30 u" and "Mine/30 u", which are not equal, so only
  // the count finds it. A double within one folder is found by the line below.
  EXPECT_EQ(mails.size(), kMails);
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
}

}  // namespace
}  // namespace migration
