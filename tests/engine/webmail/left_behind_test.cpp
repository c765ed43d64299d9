/*
 * Puts client and server out of step and checks that no mail is lost when they come together
 * again. The tests change the server through rorav::Core, as another client would, or spoil its
 * coming answers with a "next" order; BringIntoStep, SyncFolders, Replay or FetchMail then has to
 * set things right. FindOnServer and FindHere name the mail's folder on either side. Where this
 * takes more than one round, the work itself is part of the polled condition and is repeated until
 * the state is reached.
 */
#include "engine/arrival/poll_notification.h"
#include "engine/downlink/downlink_service.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/sending/mail_send_service.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/sync_uplink_import_mail_flow.h"
#include "engine/uplink/uplink_service.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "entity/part_kinds.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine/webmail/webmail_test.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Mails that no page, no answer and no folder may leave behind.
class LeftBehindTest : public WebmailServerTest {
 protected:
  shared::ErrorPtr BringInboxIntoStep() {
    const auto done = client_.Expect<DoneCallback>();
    BringIntoStep(cache::GetMailboxById(account_, "1"), 2, done);
    return std::get<0>(done.Wait());
  }
  // Name of the folder in which the server has the mail.
  std::string FindOnServer(const std::string& subject) {
    const shared::Json answer = shared::JsonRead(services_.Order(R"({"do":"mails","user":"anna@mail.example"})"));
    for (const shared::Json& mail : answer.Find("mails")->items()) {
      if (mail.Get("subject", std::string()) != subject) continue;
      // The server gives only a number; its name comes from the client's cache, so the name is
      // right only for folders the client already knows.
      return cache::GetMailboxById(account_, std::to_string(mail.Get("folder", 0))).DisplayName;
    }
    return "nowhere";
  }
  // Name of the folder in which the mail is here.
  std::string FindHere(int64_t mail) {
    const auto read = [&] {
      entity::MailMetaPtr stored;
      storage::GetMailMetaProvider(account_)->GetMailMeta(mail, &stored);
      return stored ? stored->Mailbox : "";
    };
    return cache::GetMailboxById(account_, client_.OnDb(read)).DisplayName;
  }
  entity::MailMetaPtr Bring(const std::string& subject) {
    Deliver(subject);
    List("1");
    for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, "1")) {
      if (mail->Subject == subject) return mail;
    }
    ADD_FAILURE() << subject;
    return std::make_shared<entity::MailMeta>();
  }
};

// As after a weekend, on a bad line. And one that was written long ago lies below all of them.
TEST_F(LeftBehindTest, AllNewMailsComeThoughTheyAreMoreThanAPage) {
  Deliver("known");
  List("1");
  PollNotification::GetInstance();
  // 300 mails on top of the one known make the 301 expected below.
  services_.Order(R"({"do":"fill","user":"anna@mail.example","count":300})");
  // The answer to the next such request is cut off, so the first round fails and the second has to
  // fetch what is missing, not take the gap for done.
  services_.Order(R"({"do":"next","service":128,"name":"xqp:getMessageInfos","cut":1})");
  EXPECT_TRUE(BringInboxIntoStep());
  EXPECT_FALSE(BringInboxIntoStep());
  const auto count = [&] { return client_.ReadStoredMails(account_, "1").size(); };
  EXPECT_TRUE(test::Becomes(count, 301, 30000));
  Deliver("late", R"(,"raw":"Subject: late\r\nDate: Mon, 5 Jan 2015 10:00:00 +0000\r\n\r\nHello")");
  EXPECT_FALSE(BringInboxIntoStep());
  EXPECT_TRUE(test::Becomes(count, 302, 30000));
}

// The user has deleted it in the earlier client, and the server lists it still.
TEST_F(LeftBehindTest, AMailThatIsNotToComeHasNobodyAskForAllFoldersAgainAndAgain) {
  const std::string answer = services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":"deleted"})");
  const std::string id = shared::JsonRead(answer).Get("mid", std::string());
  ASSERT_GT(id.size(), 2) << answer;
  // The uid stored for the earlier client is an "e" and the server's id without its first two
  // characters, hence the check of the length above.
  client_.OnDb([&] { return storage::GetRoravUidProvider(account_)->Insert({{"7", "e" + id.substr(2)}}); });
  PollNotification::GetInstance();
  const auto count = [&] { return services_.Count(R"("kind":"request","name":"xqp:listMessages")"); };
  const auto look = [&] {
    const int asked = count();
    EXPECT_FALSE(BringInboxIntoStep());
    // The condition is never true, so this lets the client run for the whole time, and requests
    // that it makes late are counted as well.
    test::RunUntil([] { return false; }, 1000);
    return count() - asked;
  };
  // The first round is not counted, as it may have more to ask; the second must need exactly two
  // listings.
  look();
  EXPECT_EQ(look(), 2);
  Deliver("new");
  look();
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 1);
}

TEST_F(LeftBehindTest, AMoveWaitsForItsFolder) {
  const entity::MailMetaPtr mail = Bring("moved");
  const entity::Mailbox folder = StoreLocalFolder("Mine");
  // The first try to create the folder fails, so a replay that moved the mail at once would have
  // no folder to move it to.
  services_.Order(R"({"do":"next","service":128,"name":"mbox:createUserFolders","code":"FS_UNKNOWN"})");
  MarkMoved({mail}, folder.Id);
  const auto replay = [&] {
    Replay();
    return FindOnServer("moved");
  };
  EXPECT_TRUE(test::Becomes(replay, std::string("Mine"), 20000));
  EXPECT_EQ(FindHere(mail->LocalId), "Mine");
  // A round that reads the inbox again must not bring the mail back there.
  EXPECT_FALSE(BringInboxIntoStep());
  EXPECT_EQ(FindHere(mail->LocalId), "Mine");
}

// The client hears of it from the list of folders, or from the refused move.
TEST_F(LeftBehindTest, AFolderThatAnotherClientDeletesComesBackWithTheMailsOnTheirWay) {
  for (const bool is_listed : {true, false}) {
    const std::string name = is_listed ? "Listed" : "Refused";
    const entity::MailMetaPtr mail = Bring(name);
    const auto created = client_.Expect<FolderOperationCallback>();
    CreateFolder(account_, {}, {.display_name = name}, 2, created);
    const std::string folder = std::get<0>(created.Wait()).mailbox_id;
    // The hold keeps the move from going to the server until reset, so the folder is deleted while
    // the move is still waiting.
    auto hold = storage::SyncCacheManager::GetInstance()->GetOrCreateCache(account_)->Hold({mail->LocalId});
    MarkMoved({mail}, folder);
    bool deleted = false;
    // Goes straight to the server interface, so the client's own folders do not hear of it.
    rorav::Core::GetInstance()->DeleteFolder(account_, folder,
                                             [&](const shared::ErrorPtr& error) { deleted = !error; });
    EXPECT_TRUE(test::RunUntil([&] { return deleted; }));
    // Without this the client still believes in the folder and learns of its end only when the
    // move is refused.
    if (is_listed) {
      const auto synced = client_.Expect<SyncFoldersCallback>();
      SyncFolders(account_, 2, synced);
      synced.Wait();
    }
    hold.reset();
    const auto replay = [&] {
      Replay();
      return FindOnServer(name);
    };
    EXPECT_TRUE(test::Becomes(replay, name, 20000));
    EXPECT_EQ(FindHere(mail->LocalId), name);
  }
}

// They came over while it was only here. Another client has thrown one of them away, with the folder of that name.
TEST_F(LeftBehindTest, AFolderThatComesToTheServerTakesItsImportedMailsAlong) {
  const entity::Mailbox folder = StoreLocalFolder("Mine");
  const std::vector<entity::MailMetaPtr> mails = {Bring("in the inbox"), Bring("thrown away"), Bring("only here")};
  // Changes only the client's database: on the server all three mails are still in the inbox.
  client_.OnDb([&] {
    const std::vector<int64_t> ids = {mails[0]->LocalId, mails[1]->LocalId, mails[2]->LocalId};
    storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account_);
    return provider->MoveMails(ids, folder) && provider->SetImported(ids, entity::kNothingToUpload);
  });
  int done = 0;
  const auto count = [&](const shared::ErrorPtr& error) { done += !error; };
  rorav::Core::GetInstance()->UpdateMessageInfos(account_, {mails[1]->RemoteId}, {.folder = 4}, count);
  rorav::Core::GetInstance()->DeleteMails(account_, {mails[2]->RemoteId}, count);
  EXPECT_TRUE(test::Becomes([&] { return done; }, 2));
  // Sets up the account as one whose migration is finished and that had Mine among the folders on
  // its server.
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto context = std::make_shared<entity::AccountMigrationContext>();
    context->currentMigrationType = migration::kAccountDone;
    context->serverFolders = {"Mine"};
    info->config.MigrationContext = context;
  });

  const auto made = client_.Expect<FolderOperationCallback>();
  RunFolderOperation(account_, {.mailbox_id = folder.Id, .display_name = "Mine"}, 2, made);
  EXPECT_FALSE(std::get<1>(made.Wait()));
  const std::string id = std::get<0>(made.Wait()).mailbox_id;
  const auto replay = [&] {
    FlowManager::GetInstance()->Get<SyncUplinkImportMailFlowScheduler>()->Start({account_, entity::kWebmail});
    Replay();
    return std::pair(FindOnServer("in the inbox"), FindOnServer("thrown away"));
  };
  EXPECT_TRUE(test::Becomes(replay, std::pair<std::string, std::string>("Mine", "Mine"), 20000));
  // After a round for each folder, all three mails are in the new one and none in the two others:
  // the mail deleted on the server is still kept, and none is there twice.
  for (const std::string& each : {std::string("1"), std::string("4"), id}) {
    const auto synced = client_.Expect<DoneCallback>();
    BringIntoStep(cache::GetMailboxById(account_, each), 2, synced);
    EXPECT_FALSE(std::get<0>(synced.Wait()));
    EXPECT_EQ(client_.ReadStoredMails(account_, each).size(), each == id ? 3u : 0u) << each;
  }
}

// Of the earlier client, and the server has it, too.
TEST_F(LeftBehindTest, AnImportedMailIsReadWhenAnotherClientHasReadIt) {
  const entity::MailMetaPtr mail = Bring("imported");
  client_.OnDb(
      [&] { return storage::GetMailMetaProvider(account_)->SetImported({mail->LocalId}, entity::kQueuedForUpload); });
  bool read = false;
  // The mail is queued for upload here, yet the server has it already; the read mark set there
  // must still reach it.
  rorav::Core::GetInstance()->UpdateMessageInfos(account_, {mail->RemoteId}, {.read = true},
                                                 [&](const shared::ErrorPtr& error) { read = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return read; }));
  EXPECT_FALSE(BringInboxIntoStep());
  EXPECT_FALSE(client_.ReadStoredMails(account_, "1")[0]->Unread);
}

// A version before this one has stored the folder.
TEST_F(LeftBehindTest, AFolderWhoseMailsAreNotKeptHereIsNotThere) {
  const entity::Mailbox folder{.account_id = account_,
                               .account_kind = entity::kWebmail,
                               .Id = "6",
                               .DisplayName = "Virus",
                               .Type = entity::kVirus,
                               .SyncState = entity::kOnServer};
  client_.OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(folder); });
  // Both the database and the cache get the folder, since the lookups at the end ask the cache.
  cache::GetMailboxCache(account_)->AddMailboxes({folder});
  // The answer still lists 6, along with 15, which was not stored here; both have to be left out
  // all the same. A lookup that finds nothing gives a mailbox with an empty Id.
  services_.Order(R"({"do":"next","service":128,"name":"mbox:getAllFolders","code":"S_OK",)"
                  R"("body":[{"id":1,"name":"inbox"},{"id":6,"name":"virus"},{"id":15,"name":"pop"}]})");
  const auto synced = client_.Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, synced);
  EXPECT_FALSE(std::get<2>(synced.Wait()));
  for (const char* const id : {"6", "15"}) EXPECT_EQ(cache::GetMailboxById(account_, id).Id, "") << id;
}

TEST_F(LeftBehindTest, ATextThatIsNotHereComes) {
  // The doubled backslashes leave \r\n as four characters in the order, where JSON turns them into
  // line ends.
  const std::string invitation =
      "Subject: blank\\r\\nMIME-Version: 1.0\\r\\nContent-Type: multipart/alternative; boundary=b\\r\\n\\r\\n"
      "--b\\r\\nContent-Type: text/plain\\r\\n\\r\\nLunch\\r\\n--b\\r\\nContent-Type: text/calendar\\r\\n\\r\\n"
      "BEGIN:VCALENDAR\\r\\nEND:VCALENDAR\\r\\n--b--\\r\\n";
  Deliver("", R"(,"raw":")" + invitation + "\"");
  List("1");
  const int64_t mail = client_.ReadStoredMails(account_, "1")[0]->LocalId;
  // Gives the plain text, or nothing if the mail has no such part or its body is not loaded; an
  // error of the fetch fails the test by itself.
  const auto read = [&] {
    const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
    FetchMail(account_, mail, false, 2, {.fetch_done = fetched});
    const auto& [fetched_mail, error] = fetched.Wait();
    EXPECT_FALSE(error) << shared::ToText(error);
    const entity::MailContentPtr text = fetched_mail->FindContent(entity::kPlainBody);
    return text && text->OrigBody ? *text->OrigBody : "";
  };
  // The server does not give its calendar.
  services_.Order(R"({"do":"next","service":128,"name":"xqpm:getMessageData","code":"FA_PART_NOT_FOUND"})");
  EXPECT_THAT(read(), testing::HasSubstr("Lunch"));
  // A damaged database was made anew of what could be read.
  client_.OnDb([&] { return storage::GetAccountStorage(account_)->content_provider()->DeleteByMailId(mail); });
  // Only the content was deleted; the stored meta still leads to the server's copy, from which the
  // text has to come again.
  EXPECT_THAT(read(), testing::HasSubstr("Lunch"));
}

// Another client has put its draft elsewhere.
TEST_F(LeftBehindTest, AMailThatWaitsInTheOutboxStaysThere) {
  List("1");  // logs in
  const auto saved = client_.Expect<WriteMailCallback>();
  SaveDraft(false, Write("Letter"), {}, saved);
  const int64_t draft = std::get<0>(saved.Wait())->meta->LocalId;
  std::string id;
  EXPECT_TRUE(test::RunUntil([&] {
    const entity::MailMetas drafts = client_.ReadStoredMails(account_, "2");
    id = drafts.size() == 1 ? drafts[0]->RemoteId : "";
    return storage::IsValidRemoteId(id);
  }));
  const auto letter = Write("Letter");
  // With the draft's id, the letter in the outbox is the mail that the server later reports in
  // another folder.
  letter->meta->RemoteId = id;
  const auto outgoing = client_.Expect<WriteMailCallback>();
  // SendMail is not called, so the letter stays in the outbox while its draft is moved on the
  // server.
  SaveMailToOutbox(letter, {.draft = {account_, draft}}, outgoing);
  outgoing.Wait();
  bool moved = false;
  rorav::Core::GetInstance()->UpdateMessageInfos(account_, {id}, {.folder = 5},
                                                 [&](const shared::ErrorPtr& error) { moved = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return moved; }));
  // The listing meets an id that the client has in the outbox, and must not pull the mail into
  // this folder.
  List("5");
  EXPECT_EQ(client_.ReadStoredMails(account_, "-10").size(), 1);
}

}  // namespace
}  // namespace qx
