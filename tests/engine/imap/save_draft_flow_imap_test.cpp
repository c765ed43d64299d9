/*
 * Saves drafts through a client whose IMAP server can be stopped, restarted or left behind by a
 * killed process, and checks that each draft ends up once, in its last version, on both sides. A
 * draft is written by Write, stored by Save and uploaded in the background, and ExpectDrafts first
 * replays what is queued and lists the folder before it compares the local store with the server.
 * The profile folder and the server belong to the fixture, so clients that follow one another in a
 * test work on the same data.
 */
#include "engine/imap/save_draft_flow_imap.h"

#include <map>

#include "engine/folders/folder_service.h"
#include "engine/listing/mail_list_service.h"
#include "engine/sending/mail_send_service.h"
#include "engine/uplink/revocable_move.h"
#include "engine/uplink/uplink_service.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/ids.h"
#include "platform/files/files.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "tests/engine_harness/client.h"

namespace qx {
namespace {

constexpr const char* kUser = "anna@example.org";
constexpr const char* kDrafts = "&g0l6P3ux-";  // as the client makes it

// The server has no folder for drafts at first.
class SaveDraftFlowTest : public testing::Test {
 protected:
  SaveDraftFlowTest() { server_.AddUser(kUser, "secret"); }

  // Builds a mail with no LocalId. A test that wants a new version of a stored draft, and not a
  // second draft, has to copy the LocalId of the earlier one into it.
  static std::shared_ptr<entity::Mail> Write(int64_t account, const std::string& subject) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account;
    mail->meta->account_kind = entity::kImap;
    mail->meta->Subject = subject;
    mail->meta->Froms.mail = kUser;
    mail->contents = {entity::CreateMailContentForAccountType(entity::kImap)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("<p>" + subject + "</p>");
    return mail;
  }
  static std::map<std::string, int> CountSubjects(const std::vector<std::string>& mails) {
    std::map<std::string, int> subjects;
    for (const std::string& mail : mails) {
      // The 9 is the length of "Subject: ", and the value ends at the line break: "Subject:
      // 12\r\n" counts one for "12".
      const size_t begin = mail.find("Subject: ") + 9;
      ++subjects[mail.substr(begin, mail.find_first_of("\r\n", begin) - begin)];
    }
    return subjects;
  }
  // What is here and what is there, once all is replayed and listed.
  void ExpectDrafts(test::Client* client, int64_t account, const std::map<std::string, int>& expected) {
    // The replay has to end before the folder is listed, or the listing would show a state in
    // which uploads are still to come.
    const auto replayed = client->Expect<std::function<void()>>();
    StartSyncUplinkLoop(account, 2, replayed);
    replayed.Wait();
    const entity::Mailbox drafts = cache::GetMailboxByType(account, 2);
    ASSERT_EQ(drafts.Id, kDrafts);
    const auto listed = client->Expect<ListMailCallback>();
    ListNewMails(drafts, {}, kAllMails, 2, listed);
    EXPECT_FALSE(std::get<0>(listed.Wait()));
    std::map<std::string, int> here;
    for (const entity::MailMetaPtr& mail : client->ReadStoredMails(account, drafts.Id)) {
      ++here[mail->Subject];
      // A draft that still has a placeholder for its id has not been matched with its copy on the
      // server.
      EXPECT_TRUE(storage::IsValidRemoteId(mail->RemoteId)) << mail->Subject;
    }
    // Comparing counts and not just names finds duplicates too: {"12", 1} fails if "12" is there
    // twice or if "11" was left behind.
    EXPECT_EQ(here, expected);
    EXPECT_EQ(CountSubjects(server_.ReadMails(kUser, kDrafts)), expected);
  }
  static bool SyncAllFolders(test::Client* client, int64_t account) {
    const auto synced = client->Expect<SyncFoldersCallback>();
    SyncFolders(account, 2, synced);
    return !std::get<2>(synced.Wait());
  }
  // The key names the stored draft that this one replaces; an empty key saves a new one. The mail
  // that comes back carries the LocalId and key that the next version needs.
  static entity::MailPtr Save(test::Client* client, const entity::MailPtr& mail, const entity::MailKey& draft) {
    const auto saved = client->Expect<WriteMailCallback>();
    SaveDraft(false, mail, {.draft = draft}, saved);
    return std::get<0>(saved.Wait());
  }

  const test::TemporaryFolder profile_;
  test::Dovecot server_;
};

TEST_F(SaveDraftFlowTest, TheServerHasTheLastVersionOnly) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret");
  entity::MailPtr draft = Save(&client, Write(account, "1"), {});
  ASSERT_TRUE(draft);
  // The folder for drafts is made in the background after the first save, and ExpectDrafts needs
  // its id.
  EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailboxByType(account, 2).Id.empty(); }));
  ExpectDrafts(&client, account, {{"1", 1}});
  // Each is saved at another moment of the upload before it.
  for (int version = 2; version <= 12; ++version) {
    const auto changed = Write(account, std::to_string(version));
    changed->meta->LocalId = draft->meta->LocalId;
    draft = Save(&client, changed, draft->meta->key());
    ASSERT_TRUE(draft);
    // The condition is never met, so this just lets the client work for a random time of 0 to 19
    // before the next save.
    test::RunUntil([] { return false; }, static_cast<int>(platform::Random64() % 20));
  }
  ExpectDrafts(&client, account, {{"12", 1}});
  const auto cleaned = client.Expect<std::function<void()>>();
  // Removing the draft by its LocalId has to take away the server's copy as well, which the empty
  // expectation below checks.
  CleanWriteMail(account, draft->meta->LocalId, cleaned);
  cleaned.Wait();
  ExpectDrafts(&client, account, {});
}

TEST_F(SaveDraftFlowTest, OneThatWasSavedOfflineComesWithItsFolder) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret");
  server_.Kill();
  ASSERT_TRUE(Save(&client, Write(account, "offline"), {}));
  // The folder for drafts cannot be made while the server is down. The draft has to wait for the
  // folder too, and both come with the sync after the restart.
  EXPECT_FALSE(SyncAllFolders(&client, account));
  server_.Start();
  EXPECT_TRUE(SyncAllFolders(&client, account));
  ExpectDrafts(&client, account, {{"offline", 1}});
}

// Nobody but this client has it: no listing may take it for one that the server has lost.
TEST_F(SaveDraftFlowTest, OneThatWaitsForItsUploadOutlivesBeingMovedAndTakenBack) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret");
  ASSERT_TRUE(Save(&client, Write(account, "first"), {}));
  EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailboxByType(account, 2).Id.empty(); }));
  ExpectDrafts(&client, account, {{"first", 1}});
  server_.Kill();
  const entity::MailPtr draft = Save(&client, Write(account, "offline"), {});
  ASSERT_TRUE(draft);
  const auto tried = client.Expect<std::function<void()>>();
  StartSyncUplinkLoop(account, 2, tried);
  tried.Wait();
  // Reads the store anew at each call and takes the first mail, so the checks below see the
  // present state and not a copy. The assertion makes sure that the first one is the offline
  // draft.
  const auto stored = [&] { return client.ReadStoredMails(account, kDrafts).front(); };
  ASSERT_EQ(stored()->Subject, "offline");
  // The failed pass must have left the mark of an upload under way; without it the move below
  // would start from an ordinary mail.
  EXPECT_EQ(stored()->RemoteId, entity::kIdOnItsWay) << "then this case shows nothing";
  const auto move = RevocableMove::Begin({stored()}, "INBOX");
  move->TakeBack();
  EXPECT_EQ(stored()->Subject, "offline");

  // The folder is listed before the upload has its turn.
  auto held = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account)->Hold({draft->meta->LocalId});
  // While the LocalId is held, the server is back but the draft is not there yet. A listing that
  // trusted the server alone would drop the draft at this point.
  server_.Start();
  const auto listed = client.Expect<ListMailCallback>();
  ListNewMails(cache::GetMailboxByType(account, 2), {}, kAllMails, 2, listed);
  EXPECT_FALSE(std::get<0>(listed.Wait()));
  EXPECT_EQ(stored()->Subject, "offline");
  // The hold has to go before ExpectDrafts, whose replay is to upload this draft.
  held.reset();
  ExpectDrafts(&client, account, {{"first", 1}, {"offline", 1}});
}

TEST_F(SaveDraftFlowTest, ADraftWhoseFileIsGoneGoesWithoutItAndTheUserHearsOfThatOnce) {
  test::Client client(profile_.path());
  const int64_t account = client.AddIMAPAccount(server_, kUser, "secret");
  std::vector<std::string> told;
  // The hook is global and the function refers to the local list of names, so it is emptied at the
  // end of the test.
  GetLostFilesHook() = [&](const entity::MailKey&, const std::vector<entity::MailAttachmentPtr>& lost) {
    for (const entity::MailAttachmentPtr& file : lost) told.push_back(file->Name);
  };
  server_.Kill();
  const auto mail = Write(account, "with files");
  for (const std::string name : {"lost", "here"}) {
    const std::string path = profile_ / name;
    test::WriteText(path, "file " + name);
    mail->attachments.push_back(entity::CreateMailAttachmentForAccountType(entity::kImap));
    mail->attachments.back()->Name = name;
    mail->attachments.back()->LocalPath = path;
  }
  const entity::MailPtr draft = Save(&client, mail, {});
  // The path is taken from the saved draft and not from the mail that was written, as it is the
  // file of the stored draft that has to be missing. Attachment 0 is "lost".
  ASSERT_TRUE(draft && platform::DeletePath(draft->attachments[0]->LocalPath, false));
  EXPECT_FALSE(SyncAllFolders(&client, account));  // which has begun with the saving
  server_.Start();
  EXPECT_TRUE(SyncAllFolders(&client, account));
  // The second pass would tell of the lost file again if the draft were still waiting or the loss
  // had not been settled.
  for (int pass = 0; pass < 2; ++pass) ExpectDrafts(&client, account, {{"with files", 1}});
  EXPECT_EQ(told, std::vector<std::string>{"lost"});
  const std::string there = server_.ReadMails(kUser, kDrafts).at(0);
  EXPECT_TRUE(there.contains("ZmlsZSBoZXJl")) << there;  // "file here"
  GetLostFilesHook() = {};
}

TEST_F(SaveDraftFlowTest, AClientThatIsKilledKeepsEachDraftOnce) {
  // The first client has to be gone before other processes open the same profile, so it lives in a
  // block of its own and just the account number outlives it.
  int64_t account = 0;
  {
    test::Client client(profile_.path());
    account = client.AddIMAPAccount(server_, kUser, "secret");
    Save(&client, Write(account, "first"), {});
    EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailboxByType(account, 2).Id.empty(); }));
  }
  std::map<std::string, int> written = {{"first", 1}};
  for (int round = 0; round < 10; ++round) {
    const std::string subject = std::to_string(round);
    test::ClientProcess process(profile_.path(), [&](test::Client& client) {
      const entity::MailPtr draft = Save(&client, Write(account, "old"), {});
      // The second save comes after 0, 8, 16 and up to 72, so from round to round it meets the
      // upload of "old" at a later point.
      test::RunUntil([] { return false; }, 8 * round);
      const auto changed = Write(account, subject);
      changed->meta->LocalId = draft->meta->LocalId;
      Save(&client, changed, draft->meta->key());
      // The step is told once the second save has been answered. From then on the draft must
      // survive the kill, which is why the subject is counted as written.
      client.TellStep();
      test::RunUntil([] { return false; }, 60000);
    });
    EXPECT_TRUE(process.WaitForSteps(1));
    // Less than 60 ms, at random, so that the kill can hit different points of the upload.
    usleep(platform::Random64() % 60000);
    process.Kill();
    // "old" is never entered here, so an earlier version that outlives its replacement makes the
    // comparison fail. In the end 11 drafts are expected: "first" and one for each of the ten
    // rounds.
    written[subject] = 1;
  }
  test::Client client(profile_.path());
  ExpectDrafts(&client, account, written);
}

}  // namespace
}  // namespace qx
