/*
 * Imports mails from old folders that are written for each case, and compares the mails, the
 * losses and the known server ids that result. Some tests damage the index, the database or the
 * disk first, and some run the import several times on one profile. A null error means that the
 * import ran through, even where mails were lost; after an error a further run has to bring the
 * rest without doubles. An index entry takes 512 bytes here, so cutting 512 bytes off the end of
 * an index makes it forget its last mail.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>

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
#include "tests/engine/import/import_mails.h"
#include "tests/engine/import/old_folder.h"

namespace migration {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Folder ids 10 and 11 go with the files custom_1 and custom_2, whose names may differ in case.
// The second of two folders named A becomes A1, and what lay in Out arrives in Drafts.
TEST_F(ImportMailsTest, EachMailComesOnceWithItsFlagsDatesAndFolder) {
  WriteFolders("1\t-1\t0\tIn\r\n2\t-1\t0\tOut\r\n3\t-1\t0\tDrafts\r\n10\t-1\t0\tA\r\n11\t-1\t0\tA");
  {
    // The block closes the folders before the import reads them.
    test::OldFolder in(old_ / "acc/in"), out(old_ / "acc/out"), first(old_ / "acc/Custom_1"),
        second(old_ / "acc/custom_2");
    in.Add(Message("a", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"), {.flags = 1, .uid = "ua"});
    // Flag 1 marks a read mail, so b, which lacks it, stays unread; 2 and 64 together make it
    // answered and forwarded. Both times are in seconds and are stored as 7000 and 8000
    // milliseconds.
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
  // The checks below go by position, so they must not depend on the order in which the store
  // returns the mails.
  std::ranges::sort(inbox, {}, [](const auto& mail) { return mail->Subject; });
  // The entry of a has no sent time, so its Date line counts: 946684800 seconds up to the start of
  // 2000, times 1000.
  EXPECT_EQ(inbox[0]->OrigDate, 946684800000);
  EXPECT_EQ(inbox[1]->OrigDate, 7000);
  EXPECT_EQ(inbox[1]->ReceivedDate, 8000);
  // The server is not to send what came, but what could not be read.
  EXPECT_THAT(ReadKnownUids(&client, account), UnorderedElementsAre("old", "ua", "ub"));
}

// Each round opens a new client on the same profile, lets the import store some more mails and
// quits it, until the store has them all.
TEST_F(ImportMailsTest, AnImportThatIsBrokenOffAnywhereGoesOnBehindWhatIsStored) {
  constexpr int kMails = 450;
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine");
  {
    test::OldFolder in(old_ / "acc/in"), mine(old_ / "acc/custom_1");
    // Every third mail goes to Mine, which makes 150 there and 300 in the inbox. Seven neighbours
    // share a sent time, as 0 to 6 all have 0, so a date alone cannot tell where to go on.
    for (int i = 0; i < kMails; ++i) (i % 3 ? in : mine).Add(Message(std::to_string(i)), {.sent = i / 7});
  }
  int64_t account = 0;
  std::vector<size_t> counts;
  for (int run = 0; counts.empty() || counts.back() < kMails; ++run) {
    // Ends the loop if the rounds no longer get any further.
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
    // An import that stops by itself ends the wait as well; otherwise a round with nothing left to
    // store would hang here.
    EXPECT_TRUE(test::RunUntil(
        [&] { return (told >= 0 && count() > before) || !MigrationManager::GetInstance()->IsRunning(); }));
    MigrationManager::GetInstance()->Quit();
    // The first progress told has to include what earlier rounds stored: with 90 of 450 it is 0.2,
    // which gives 90 again. If no progress was told, -1 gives -450 and the check fails.
    EXPECT_EQ(std::lround(told * kMails), before);
    // Counted after Quit, since more mails may have been stored between the wait and the end of
    // the import.
    counts.push_back(count());
  }
  // A single round would mean that nothing was interrupted, and the test would show nothing.
  EXPECT_GT(counts.size(), 1u);
  test::Client client(profile_.path());
  EXPECT_FALSE(Import());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), kMails);
  // After sorting, equal lines lie side by side, so this finds a mail that came twice.
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
}

TEST_F(ImportMailsTest, AFullDiskLosesNothingAndABrokenMailOnlyItself) {
  constexpr int kMails = 300;
  WriteFolders("1\t-1\t0\tIn");
  {
    test::OldFolder in(old_ / "acc/in");
    for (int i = 0; i < kMails; ++i) {
      // 1500 random bytes become 2000 characters of Base64, and random data hardly compress. 300
      // such mails hold 600,000 characters, more than the 400,000 bytes that a file may reach
      // below.
      std::string noise = platform::crypto::RandomBytes(1500);
      in.Add(Message(std::to_string(i)) + platform::crypto::Base64Encode(noise), {.sent = i});
    }
  }
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  storage::Connection2 disk;
  // The trigger refuses one mail at every try, however much room there is. The connection is
  // closed before the import writes to the same database.
  ASSERT_TRUE(disk.Open(cache::GetAccountMeta(account)->data_path + "/mail.db") &&
              disk.Execute("CREATE TRIGGER Broken BEFORE INSERT ON MailMeta WHEN NEW.Subject='250' "
                           "BEGIN SELECT RAISE(ABORT,'broken'); END"));
  disk.Close();
  // At the limit this signal would end the process. Once it is ignored, the write fails with an
  // error instead, as it does on a full disk.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
  // Only the soft limit goes down. A process without privileges could not raise the hard one
  // again.
  const rlimit full{400'000, limit.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
  const shared::ErrorPtr error = Import();
  // Set back before the checks, because the limit holds for whatever the process writes, the
  // output of the tests included.
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_TRUE(error);
  EXPECT_LT(ReadMails(&client, account).size(), kMails - 1);
  EXPECT_FALSE(Import());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  EXPECT_EQ(mails.size(), kMails - 1);
  EXPECT_EQ(std::ranges::adjacent_find(mails), mails.end());
  // losses_ spans both runs, so the refused mail must be told once in total. Mails that only
  // lacked room are not losses: they come with the second run.
  EXPECT_THAT(losses_, ElementsAre("In:250"));
}

// The disk has room for the rows of a mail, but no longer for a folder.
TEST_F(ImportMailsTest, AMailWaitsForThePlaceOfItsAttachments) {
  for (const std::string name : {"in", "draft"}) {
    const test::TemporaryFolder profile, data;
    ASSERT_TRUE(platform::CreateFolder(data / "acc"));
    test::WriteCfg(data / "global.cfg", {});
    test::WriteCfg(data / "acc/Account.cfg", {{"mboxs", "1\t-1\t0\tIn\r\n3\t-1\t0\tDrafts"}});
    // With this type the body is an attachment, which is kept as a file of its own.
    test::OldFolder(data / "acc/" + name).Add(Message("a", "Content-Type: application/x-plan\r\n"));
    test::Client client(profile.path());
    const int64_t account = AddAccount(&client, entity::kPop);
    Prepare(&client, account, entity::kPop, 2, data.path());
    const std::string path = client.OnDb([&] { return storage::GetAccountStorage(account)->vfs()->PathOf(1); });
    // A plain file now lies where the folder of the first attachment belongs, so that folder
    // cannot be created.
    test::WriteText(platform::FolderOf(path), "in its place");
    losses_.clear();
    EXPECT_TRUE(Import());
    // Neither a mail without its attachment nor a loss may be left behind; the error alone tells
    // that the mail is still to come.
    EXPECT_THAT(ReadMails(&client, account), IsEmpty());
    EXPECT_THAT(losses_, IsEmpty());
    platform::DeletePath(platform::FolderOf(path), false);
    EXPECT_FALSE(Import());
    // The path was asked for id 1 before the first try, so the failed try must not have used that
    // id up.
    EXPECT_EQ(test::ReadText(path), "Text of a\r\n");
  }
}

TEST_F(ImportMailsTest, WhatCouldNotBeTakenOverIsAskedOfTheServer) {
  // The second case adds 300 bytes behind five whole entries, too few for another one. Counted
  // from 0 this remnant is number 5, hence "#5". It may have been the entry of "old", which no
  // other entry accounts for, so that id is no longer held as known and the server is asked for
  // it.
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
    // The last line names "refused" in a fourth field, and "other" is missing from the known ids
    // in both cases. "old" has no such field and stays in the first.
    test::WriteText(data / "acc/uidl", uidl + "old&&1&&D1\r\nother&&1&&D2&&refused\r\n");
    {
      test::OldFolder in(data / "acc/in");
      in.Add(Message("here"), {.uid = "here"});
      in.Add(Message("deleted"), {.deleted = 1, .uid = "deleted"});
      // Besides its odd id, this mail has no From line. The mails with such ids in
      // ADamagedEntryStillLeadsToItsMail have one, and are found.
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
    // The folder Empty has no file at all, which is not told as a loss.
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
    // Its entry survives the cut below, so the mail must stay deleted when the text behind the
    // index is searched.
    in.Add(Message("deleted", from), {.deleted = 1});
    // b quotes the head of another mail, and c carries a whole mail as a part. Neither may be
    // split off: the expected mails have no "quoted" and no "inner".
    in.Add(Message("b", from) + "From: c@x\r\nSubject: quoted\r\n\r\nmore\r\n");
    in.Add(Message("c", from + with_mail) + "--b\r\nContent-Type: message/rfc822\r\n\r\n" + Message("inner", from) +
           "--b--\r\n");
    in.Add(Message("d", from));
    mine.Add("\x01 no message");
    old.Add(Message("e", from));
    // 1400 bytes are the entries of d and c, 1024 together, and 376 bytes of the one of b. These
    // three mails have to be found by their text.
    in.index().resize(in.index().size() - 1400);
    // This leaves a part of the second entry, and the text it belongs to is no mail. So it is told
    // by its number, "#1".
    mine.index().resize(mine.index().size() - 100);
    old.index().resize(old.index().size() - 512);  // a copy that was made before
  }
  test::OldFolder(old_ / "acc/custom_3").Add(Message("f", from));
  platform::DeletePath(old_ / "acc/custom_3.indx", false);
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  // Mails without an entry come as read: b, c, d, e and f have no "u", while a still has its entry
  // and is unread.
  EXPECT_THAT(ReadMails(&client, account),
              UnorderedElementsAre("In/a u", "In/b ", "In/c ", "In/d ", "Mine/a u", "Old/a u", "Old/e ", "Bare/f "));
  EXPECT_THAT(losses_, ElementsAre("Mine:#1"));
}

// The index ends behind the first mail, and tells nothing of them.
TEST_F(ImportMailsTest, WhatIsLeftOfADamagedMailIsNamedWhereNoIndexKnowsIt) {
  const std::string from = "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\nFrom: a@x\r\n";
  const std::string b = Message("b", from), c = Message("c", from), hole(2000, '\0');
  // The last seven characters are the closing boundary line, "--b--" with its line end. Half cuts
  // off just these.
  const std::string mixed =
      Message("c", from + "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n") + "--b--\r\n";
  // In Hole a scrap lies between b and c; with a as 0 and b as 1 it is "#2". In Begin it follows a
  // directly and is "#1". Cut ends within the head of a third mail, whose subject can still be
  // read and names the loss. Sound has zeros and an empty line around whole mails, which is no
  // loss.
  const std::pair<std::string, std::string> behind[] = {{"Hole", b + hole + "of another\r\n" + c},
                                                        {"Begin", "of another\r\n" + b + c},
                                                        {"Cut", b + c + from + "Subject: d\r\nDa"},
                                                        {"End", b + c.substr(0, c.size() - 4)},
                                                        {"Half", b + mixed.substr(0, mixed.size() - 7) + hole},
                                                        {"Sound", b + std::string(700, '\0') + c + "\r\n" + hole}};
  std::string folders = "1\t-1\t0\tIn";
  for (int i = 0; i < std::ssize(behind); ++i) {
    // Id 10 goes with custom_1, 11 with custom_2, and so on up to 15 with custom_6.
    folders += "\r\n" + std::to_string(10 + i) + "\t-1\t0\t" + behind[i].first;
    test::OldFolder folder(old_ / "acc/custom_" + std::to_string(1 + i));
    folder.Add(Message("a"));
    folder.Add(behind[i].second);
    folder.index().resize(folder.index().size() - 512);
  }
  WriteFolders(folders);
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  std::vector<std::string> mails;
  for (const auto& [name, text] : behind) {
    for (const char* mail : {"/a u", "/b ", "/c "}) mails.push_back(name + mail);
  }
  EXPECT_THAT(ReadMails(&client, account), testing::UnorderedElementsAreArray(mails));
  // In End and Half, c is told as a loss although it is among the mails above: what is left of it
  // comes, but its end is missing.
  EXPECT_THAT(losses_, UnorderedElementsAre("Hole:#2", "Begin:#1", "Cut:d", "End:c", "Half:c"));
}

// Whoever has deleted others there long ago gets those back, too.
TEST_F(ImportMailsTest, MailsThatADamagedIndexHasLostCome) {
  const std::string from = "Received: by x; Mon, 5 Jan 2026 10:00:00 +0000\r\nFrom: a@x\r\n";
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tSound");
  for (const char* file : {"acc/in", "acc/custom_1"}) {
    test::OldFolder folder(old_ / file);
    folder.Add(Message("first", from));
    folder.Add(Message("deleted", from));
    // Takes away the entry of "deleted", while its text stays in the folder, between "first" and
    // "between".
    folder.index().resize(folder.index().size() - 512);
    folder.Add(Message("between", from));
    // The entry just written for "between" becomes zeros in the inbox, and "last" gets a sound one
    // behind it.
    if (std::string(file) == "acc/in") std::fill(folder.index().end() - 512, folder.index().end(), '\0');
    folder.Add(Message("last", from));
  }
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  // As long as the index is sound, text without an entry counts as deleted, so Sound has three
  // mails. The zeroed entry ends this for the inbox: "between" comes, and "deleted" with it, as
  // the two cannot be told apart. Both count as read, since no flags are left.
  EXPECT_THAT(ReadMails(&client, account), UnorderedElementsAre("In/first u", "In/deleted ", "In/between ", "In/last u",
                                                                "Sound/first u", "Sound/between u", "Sound/last u"));
  EXPECT_THAT(losses_, IsEmpty());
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
  // The rest of a damaged entry still counts: b keeps its star and its read mark.
  EXPECT_THAT(ReadMails(&client, account), UnorderedElementsAre("In/a u", "In/b s", "In/c u"));
  EXPECT_THAT(losses_, IsEmpty());
  // Every mail was found, so "deleted", which belongs to none of them, stays known. Compare "old"
  // behind the remnant in WhatCouldNotBeTakenOverIsAskedOfTheServer.
  EXPECT_THAT(ReadKnownUids(&client, account), UnorderedElementsAre("deleted", "ua", "ub"));
}

TEST_F(ImportMailsTest, AnAccountWithoutItsFolderIsNamed) {
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  // The data folder itself is still there with its global.cfg, so the account counts as gone: a
  // loss, not an error to wait for. It has no mail folder, hence nothing before the colon.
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
  // This account needs its server, which does not answer, so the first Import ends with an error.
  // The POP account reads the same old folder and gets its mails without one.
  const int64_t account = AddAccount(&client, entity::kImap);
  Prepare(&client, account, entity::kImap, 1);
  const int64_t without_server = AddAccount(&client, entity::kPop);
  Prepare(&client, without_server, entity::kPop, 2);
  EXPECT_TRUE(Import());
  EXPECT_EQ(ReadMails(&client, without_server).size(), 3u);  // it had its turn before
  // This is how skipping the server looks in the store. From this stage the next Import takes the
  // folders and mails without a login.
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
    // Two neighbours share a sent time, as 20 and 21 both have 1010, so the date alone does not
    // show whether a mail has come already.
    for (int i = begin; i < end; ++i) file.Add(Message(std::to_string(i)), {.sent = 1000 + i / 2});
  };
  write("in", 0, 450);
  write("custom_1", 900, 903);
  test::Client client(profile_.path());
  const int64_t account = AddAccount(&client, entity::kPop);
  Prepare(&client, account, entity::kPop, 2);
  const test::TemporaryFolder other;
  // Runs in the midst of the import, after the first mails are stored. A second call would throw,
  // because nothing is left at the old path.
  on_first_mails_ = [&] { std::filesystem::rename(old_.path(), other / "old"); };
  const shared::ErrorPtr error = Import();
  // Moved back before the assertion, which could leave the test with the folder still in the wrong
  // place.
  std::filesystem::rename(other / "old", old_.path());
  ASSERT_TRUE(error);
  EXPECT_EQ(error->code, MigrationContext::kDataGone);
  // 430 of these mails were there before, and 450 to 459 are new. The first 20 are not written
  // again.
  write("in", 20, 460);
  EXPECT_FALSE(Import());
  EXPECT_THAT(losses_, IsEmpty());
  std::vector<std::string> mails = ReadMails(&client, account);
  std::ranges::sort(mails);
  // 0 to 459 make 460 in the inbox, and 900 to 902 make three in Mine.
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
  // Has to follow Prepare, which named old_ in the context. Now the record of the account leads
  // outside the folder that the context names, so its absence is an error and not a loss as in
  // AnAccountWithoutItsFolderIsNamed.
  ASSERT_TRUE(client.OnDb([&] {
    return storage::GetAppConfigProvider()->SetMigrationContext(R"({"appPath":")" + other.path() +
                                                                R"(","currentMigrationType":3})");
  }));
  std::filesystem::rename(old_ / "acc", old_ / "away");
  // The second start shows that the first did not give the account up: it fails in the same way
  // and names the same path.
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
  for (const char* name : {"before", "after", "thrown away"}) {
    server.Deliver("anna@example.org", "INBOX", Message(name));
  }
  WriteFolders("1\t-1\t0\tIn\r\n10\t-1\t0\tMine");
  test::Client client(profile_.path());
  const int64_t account = client.AddPOPAccount(server, "anna@example.org", "secret");
  // Waits for the answer, so that the listed mails are stored before the next step looks for them.
  const auto list = [&] {
    const auto listed = client.Expect<qx::ListMailCallback>();
    qx::ListNewMails(cache::GetMailboxById(account, "1"), {}, qx::kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
  };
  list();
  const entity::Mailbox deleted = cache::GetMailboxByType(account, entity::kDeletedItems);
  for (const entity::MailMetaPtr& mail : client.ReadStoredMails(account, "1")) {
    if (mail->Subject != "thrown away") continue;
    // Moved in the new client, while the old folder below still has the mail in its inbox. The
    // place it has here must win.
    client.OnDb([&] { return storage::GetMailMetaProvider(account)->MoveMails({mail->LocalId}, deleted); });
  }
  {
    test::OldFolder mine(old_ / "acc/custom_1"), in(old_ / "acc/in");
    // No uid is given, so the import has to recognise the mail by its content. The copy from the
    // server lies in the inbox; afterwards there must be one, in Mine, and read because of flag 1.
    mine.Add(Message("before"), {.flags = 1});
    in.Add(Message("thrown away"));
    in.Add(Message("later", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"));
  }
  Prepare(&client, account, entity::kPop, 2);
  EXPECT_FALSE(Import());
  // Now the server has the mail that the import brought. Listing must take it for the same one and
  // add no second "later".
  server.Deliver("anna@example.org", "INBOX", Message("later", "Date: Sat, 1 Jan 2000 00:00:00 +0000\r\n"));
  list();
  EXPECT_THAT(ReadMails(&client, account),
              UnorderedElementsAre("Mine/before ", "In/after u", "In/later u", deleted.DisplayName + "/thrown away u"));
}

}  // namespace
}  // namespace migration
