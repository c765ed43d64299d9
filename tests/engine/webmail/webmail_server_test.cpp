#include "engine/accounts/account_verifier.h"
#include "engine/arrival/bring_home_queue.h"
#include "engine/downlink/downlink_service.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/downlink/sync_downlink_step.h"
#include "engine/fetching/mail_fetch_service.h"
#include "engine/folders/folder_service.h"
#include "engine/frame/flow_manager.h"
#include "engine/frame/mail_server.h"
#include "engine/search/list_server_mails.h"
#include "engine/search/search_server_flow.h"
#include "engine/sending/mail_send_service.h"
#include "engine/sending/read_receipt.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/sync_uplink_import_mail_flow.h"
#include "engine/uplink/uplink_service.h"
#include "entity/migration_context.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/cache/mailbox_cache.h"
#include "model/notify/delegates.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_cache.h"
#include "storage/mail/uid_providers.h"
#include "tests/engine/rules/rules_test_support.h"
#include "tests/engine/webmail/webmail_test.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// It opens a locked client.
TEST_F(WebmailServerTest, APasswordIsVerifiedAsItWasTyped) {
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto server = std::make_shared<entity::RoravServerConfig>(*info->config.RoravServerConfig);
    server->pass = "old";
    info->config.RoravServerConfig = server;
  });
  for (const auto& [typed, result] :
       {std::pair("anna", AccountVerifier::kVerified), std::pair("wrong", AccountVerifier::kWrongPassword)}) {
    AccountVerifier verifier(*cache::GetAccount(account_), typed);
    const auto verified = client_.Expect<AccountVerifier::Callback>();
    verifier.Verify(verified);
    EXPECT_EQ(std::get<1>(verified.Wait()), result) << typed;
  }
}

TEST_F(WebmailServerTest, MailsAreListedOnceAndFollowTheirFolder) {
  Deliver("one");
  Deliver("two");
  EXPECT_EQ(List("1"), "two one ");
  EXPECT_EQ(List("1"), "");
  // Whoever has no mail of it yet has no date to go on from.
  const auto older = client_.Expect<ListMailCallback>();
  ListOldMails(cache::GetMailboxById(account_, "1"), {.date_cursor = INT64_MAX}, kAllMails, 2, older);
  EXPECT_FALSE(std::get<0>(older.Wait()));
  // Another client moves a mail.
  const auto stored = client_.ReadStoredMails(account_, "1");
  ASSERT_EQ(stored.size(), 2);
  bool moved = false;
  rorav::Core::GetInstance()->UpdateMessageInfos(account_, {stored[0]->RemoteId}, {.folder = 5},
                                                 [&](const shared::ErrorPtr& error) { moved = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return moved; }));
  EXPECT_EQ(List("5"), stored[0]->Subject + " ");
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "5")[0]->LocalId, stored[0]->LocalId);
}

TEST_F(WebmailServerTest, AMailThatNobodyHasSeenStaysUnreadWhenAllOthersAreMarked) {
  const auto unread = [this] {
    std::vector<std::string> subjects;
    const shared::Json mails = shared::JsonRead(services_.Order(R"({"do":"mails","user":"anna@mail.example"})"));
    for (const shared::Json& mail : mails.Find("mails")->items()) {
      if (!mail.Get("read", false)) subjects.push_back(mail.Get("subject", std::string()));
    }
    return subjects;
  };
  const auto mark_without_old = [this] {  // which is not fetched yet, say
    const entity::MailMetas mails = client_.ReadStoredMails(account_, "1");
    const auto old = std::ranges::find(mails, "old", &entity::MailMeta::Subject);
    ASSERT_NE(old, mails.end());
    client_.OnDb([&] { return storage::GetAccountStorage(account_)->DeleteMail((*old)->LocalId); });
    SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "1"), 2);
  };
  for (const char* const subject : {"old", "one"}) Deliver(subject);
  List("1");
  Deliver("new");
  mark_without_old();
  EXPECT_TRUE(test::Becomes(unread, testing::UnorderedElementsAre("old", "new")));
  List("1");
  mark_without_old();
  EXPECT_TRUE(test::Becomes(unread, testing::IsEmpty()));
}

// Mails that an earlier product brought along are known by their second ids.
TEST_F(WebmailServerTest, AMailIsNotListedBesideTheOneOfAnEarlierProduct) {
  Deliver("new");
  const std::string answer = services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":"old"})");
  const std::string id = shared::JsonRead(answer).Get("mid", std::string());
  ASSERT_GT(id.size(), 2) << answer;
  client_.OnDb([&] { return storage::GetRoravUidProvider(account_)->Insert({{"7", "e" + id.substr(2)}}); });
  EXPECT_EQ(List("1"), "new ");
}

// The earlier client knew its mails by other ids, and the user had sorted them there into a folder of his own.
TEST_F(WebmailServerTest, AnImportedMailIsBoundAndTheServerFollows) {
  for (const char* const subject : {"a", "b"}) Deliver(subject);
  const auto deliver = [&](const std::string& subject) {
    return shared::JsonRead(services_.Order(R"({"do":"mail","user":"anna@mail.example","subject":")" + subject + "\"}"))
        .Get("mid", std::string());
  };
  const std::string id = deliver("old"), second_id = "e" + id.substr(2);
  const std::string sorted_second_id = "e" + deliver("sorted since").substr(2);
  List("3");  // logs in
  const auto created = client_.Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Mine"}, 2, created);
  const std::string mine = std::get<0>(created.Wait()).mailbox_id;
  const auto import = [&](const std::string& subject, const std::string& remote_id, const std::string& mailbox) {
    const auto mail = Write(subject);
    mail->meta->RemoteId = remote_id;
    mail->meta->Mailbox = mailbox;
    mail->meta->Imported = entity::kNotReconciled;
    mail->meta->Starred = true;
    return storage::SaveMail(mail);
  };
  client_.OnDb([&] {
    return storage::GetRoravUidProvider(account_)->Insert({{"7", second_id}, {"9", sorted_second_id}}) &&
           import("old", second_id, mine) && import("only here", "8", "1") &&
           import("sorted since", sorted_second_id, "1");
  });
  for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, "1")) {
    if (mail->Subject == "sorted since") MarkMoved({mail}, "3");
  }
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) {
    auto context = std::make_shared<entity::AccountMigrationContext>();
    context->currentMigrationType = 8;
    info->config.MigrationContext = context;
  });
  EXPECT_EQ(List("1"), "b a ");
  FlowManager::GetInstance()->Get<SyncUplinkImportMailFlowScheduler>()->Start({account_, entity::kWebmail});
  const auto mails_of_server = [&] { return services_.Order(R"({"do":"mails","user":"anna@mail.example"})"); };
  const auto is_settled = [&] {
    const auto mail = client_.ReadStoredMails(account_, mine), sorted = client_.ReadStoredMails(account_, "3");
    return mail.size() == 1 && mail[0]->RemoteId == id && mail[0]->Imported == entity::kQueuedForUpload &&
           sorted.size() == 1 && sorted[0]->Imported == entity::kQueuedForUpload;
  };
  EXPECT_TRUE(test::RunUntil(is_settled)) << mails_of_server();
  Replay();
  for (const char* const folder : {"1", "3"}) {
    SyncDownlinkMails(cache::GetMailboxById(account_, folder), 2, [](const auto&) {});
  }
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 3);
  List("1");
  List(mine);
  List("3");
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 3);
  EXPECT_EQ(client_.ReadStoredMails(account_, mine).size(), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "3").size(), 1);
}

TEST_F(WebmailServerTest, AnImportedFolderIsTheServersOfItsNameOrNewThere) {
  List("1");  // logs in
  const auto created = client_.Expect<FolderOperationCallback>();
  CreateFolder(account_, {}, {.display_name = "Work"}, 2, created);
  EXPECT_FALSE(std::get<1>(created.Wait()));
  const std::string work = std::get<0>(created.Wait()).mailbox_id;
  client_.OnDb([&] {
    for (const auto& [id, name] :
         {std::pair("-1000", "Work"), std::pair("-1001", "Mine"), std::pair("-1002", "Made")}) {
      storage::GetMailboxProvider(account_)->InsertMailbox({.account_id = account_,
                                                            .account_kind = entity::kWebmail,
                                                            .Id = id,
                                                            .DisplayName = name,
                                                            .Type = entity::kUserFolder,
                                                            .SyncState = entity::kAwaitsServerId});
      const auto mail = Write(name);
      mail->meta->Mailbox = id;
      mail->meta->Imported = entity::kNotReconciled;
      storage::SaveMail(mail);
    }
    storage::GetMailboxProvider(account_)->DeleteMailbox(work);  // it is not listed yet
    return true;
  });
  const auto sync = [&] {
    const auto synced = client_.Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    return std::get<1>(synced.Wait());
  };
  sync();
  EXPECT_EQ(client_.ReadStoredMails(account_, work).size(), 1);
  std::string made;  // the client did not live to hear of it
  rorav::Core::GetInstance()->CreateFolder(account_, "", "Made",
                                           [&](const shared::ErrorPtr&, const std::string& id) { made = id; });
  EXPECT_TRUE(test::RunUntil([&] { return !made.empty(); }));
  const auto uploaded = client_.Expect<SyncLocalFoldersCallback>();
  SyncLocalFolders(account_, 2, uploaded);
  EXPECT_TRUE(std::get<1>(uploaded.Wait()));
  const entity::Mailboxes mailboxes = sync();
  EXPECT_EQ(std::ranges::count(mailboxes, "Made", &entity::Mailbox::DisplayName), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, made).size(), 1);
  const auto mine = std::ranges::find(mailboxes, "Mine", &entity::Mailbox::DisplayName);
  ASSERT_NE(mine, mailboxes.end());
  EXPECT_EQ(mine->SyncState, entity::kOnServer);
  EXPECT_EQ(client_.ReadStoredMails(account_, mine->Id).size(), 1);
}

TEST_F(WebmailServerTest, StarredMailsAreListedFromAllFolders) {
  for (const char* const subject : {"one", "two", "three"}) Deliver(subject);
  std::vector<std::string> ids;
  const auto done = [&](const shared::ErrorPtr&, const std::vector<std::string>& found) { ids = found; };
  auto* const core = rorav::Core::GetInstance();
  core->ListMessages(account_, {.folders = {1}}, done);
  ASSERT_TRUE(test::Becomes([&] { return ids.size(); }, 3));
  int changed = 0;
  const auto count = [&](const shared::ErrorPtr& error) { changed += !error; };
  core->UpdateMessageInfos(account_, {ids[0]}, {.starred = true, .folder = 3}, count);
  core->UpdateMessageInfos(account_, {ids[1]}, {.starred = true}, count);
  ASSERT_TRUE(test::Becomes([&] { return changed; }, 2));
  EXPECT_EQ(List("-5"), "two three ");
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 1);
  EXPECT_EQ(client_.ReadStoredMails(account_, "3").size(), 1);
}

TEST_F(WebmailServerTest, AMailIsReadWithItsPicturesAndFiles) {
  const std::string raw =
      "From: zoe@far.example\\r\\nTo: anna@mail.example\\r\\nSubject: Report\\r\\nMIME-Version: 1.0\\r\\n"
      "Content-Type: multipart/mixed; boundary=b\\r\\n\\r\\n--b\\r\\nContent-Type: text/html\\r\\n\\r\\n"
      "<p>See <img src='cid:p1'></p>\\r\\n--b\\r\\nContent-Type: image/png\\r\\nContent-ID: "
      "<p1>\\r\\n\\r\\npicture\\r\\n"
      "--b\\r\\nContent-Type: text/plain\\r\\nContent-Disposition: attachment; "
      "filename=a.txt\\r\\n\\r\\nfile\\r\\n--b--\\r\\n";
  Deliver("", R"(,"raw":")" + raw + "\"");
  EXPECT_EQ(List("1"), "Report ");
  const int64_t id = client_.ReadStoredMails(account_, "1")[0]->LocalId;
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, id, false, 2, {.fetch_done = fetched});
  const auto& [mail, error] = fetched.Wait();
  EXPECT_FALSE(error) << shared::ToText(error);
  ASSERT_TRUE(mail->FindContent(1));
  EXPECT_THAT(*mail->FindContent(1)->OrigBody, testing::HasSubstr("src='cid:p1'"));
  EXPECT_EQ(*client_.ReadStoredMails(account_, "1")[0]->Summary, "See");
  ASSERT_EQ(mail->GetAttachmentsOfType1().size(), 1);
  EXPECT_TRUE(mail->GetAttachmentsOfType1()[0]->IsComplete());
  ASSERT_EQ(mail->GetAttachmentsOfType2().size(), 1);
  const auto part = client_.Expect<DoneCallback>();
  FetchAttachment(account_, id, mail->GetAttachmentsOfType2()[0]->LocalId, 2, part);
  EXPECT_FALSE(std::get<0>(part.Wait()));
}

// Its server lists mails without them, and "reply to all" would not be offered.
TEST_F(WebmailServerTest, WhoGotACopyIsKnownToListsOnceTheMailIsRead) {
  Deliver("", R"(,"raw":"From: zoe@far.example\r\nTo: anna@mail.example\r\nCc: ben@mail.example\r\n)"
              R"(Subject: Plan\r\n\r\nHere\r\n")");
  List("1");
  const entity::MailMetas listed = client_.ReadStoredMails(account_, "1");
  cache::GetMailListCache(account_)->AddMails(listed);
  notify::MailNotificationDelegate events;
  std::string told;
  events.OnMailMetaChanged = [&](const entity::MailMetaPtr& mail) {
    for (const entity::MailAddress& copied : mail->Ccs) told = copied.mail;
  };
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, listed[0]->LocalId, true, 2, {.fetch_done = fetched});
  EXPECT_FALSE(std::get<1>(fetched.Wait()));
  EXPECT_EQ(told, "ben@mail.example");
}

TEST_F(WebmailServerTest, EverythingComesHomeAndIsFoundOnTheServer) {
  services_.Order(R"({"do":"fill","user":"anna@mail.example","count":250})");
  Deliver("needle");
  cache::SearchMailCondition condition;
  condition.keyword = "needle";
  const auto search = MailServer::Of(entity::kWebmail)->MakeSearchFlow(account_, condition, 2).flow;
  const auto found = client_.Expect<SearchServerFlow::Callback>();
  search->Search(found);
  const SearchServerFlow::Hits hits = std::get<1>(found.Wait());
  ASSERT_EQ(hits.size(), 1);
  ASSERT_EQ(hits.at("1").size(), 1);
  const auto list = MailServer::Of(entity::kWebmail)->MakeListFoundFlow(account_, 2).flow;
  const auto listed = client_.Expect<ListServerMails::Callback>();
  list->List("1", hits.at("1"), listed);
  const entity::MailMetas mails = std::get<1>(listed.Wait());
  ASSERT_EQ(mails.size(), 1);
  EXPECT_EQ(mails[0]->Subject, "needle");

  const auto home = client_.Expect<DoneCallback>();
  const auto queue =
      MailServer::Of(entity::kWebmail)->MakeBringHomeQueue({cache::GetMailboxById(account_, "1")}, home).flow;
  queue->Run();
  EXPECT_FALSE(std::get<0>(home.Wait()));
  const entity::MailMetas stored = client_.ReadStoredMails(account_, "1");
  EXPECT_EQ(stored.size(), 251);
  EXPECT_LE(services_.Count(R"("kind":"open")"), 24) << "a server would take it for an attack";
  EXPECT_TRUE(std::ranges::all_of(stored, [](const auto& mail) { return mail->Summary && !mail->Summary->empty(); }));
}

TEST_F(WebmailServerTest, WhatAnotherClientDoesIsSeenHere) {
  for (const char* const subject : {"read", "deleted", "moved"}) Deliver(subject);
  List("1");
  std::map<std::string, std::string> ids;
  for (const auto& mail : client_.ReadStoredMails(account_, "1")) ids[mail->Subject] = mail->RemoteId;
  int done = 0;
  const auto count = [&](const shared::ErrorPtr& error) { done += !error; };
  auto* const core = rorav::Core::GetInstance();
  core->UpdateMessageInfos(account_, {ids["read"]}, {.read = true, .forwarded = true, .starred = true}, count);
  core->UpdateMessageInfos(account_, {ids["moved"]}, {.folder = 5}, count);
  core->DeleteMails(account_, {ids["deleted"]}, count);
  EXPECT_TRUE(test::Becomes([&] { return done; }, 3));
  const auto synced = client_.Expect<DoneCallback>();
  FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(cache::GetMailboxById(account_, "1"), 2,
                                                                          synced);
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  const auto left = client_.ReadStoredMails(account_, "1");
  ASSERT_EQ(left.size(), 1);
  EXPECT_TRUE(!left[0]->Unread && left[0]->Starred && left[0]->Forwarded);
  EXPECT_EQ(client_.ReadStoredMails(account_, "5").size(), 1);
}

// Though the same server lists them.
TEST_F(WebmailServerTest, AnEmptyAnswerEmptiesNoFolder) {
  for (const char* const subject : {"one", "two"}) Deliver(subject);
  List("1");
  const auto bring_into_step = [&] {
    const auto synced = client_.Expect<DoneCallback>();
    FlowManager::GetInstance()->Get<SyncDownlinkMailFlowScheduler>()->Start(cache::GetMailboxById(account_, "1"), 2,
                                                                            synced);
    EXPECT_FALSE(std::get<0>(synced.Wait()));
    return client_.ReadStoredMails(account_, "1").size();
  };
  services_.Order(R"({"do":"next","service":128,"name":"xqp:getMessageInfos","code":"S_OK","body":[],"times":9})");
  EXPECT_EQ(bring_into_step(), 2);
  services_.Order(R"({"do":"forget_rules"})");
  EXPECT_EQ(bring_into_step(), 2);

  // Nor does a mail go that has many newer ones.
  Deliver("old", R"(,"raw":"Subject: old\r\nDate: Mon, 5 Jan 2015 10:00:00 +0000\r\n\r\nHello")");
  List("1");
  services_.Order(R"({"do":"fill","user":"anna@mail.example","count":250})");
  const auto find_old = [&] {
    entity::MailMetas mails = client_.ReadStoredMails(account_, "1");
    std::erase_if(mails, [](const entity::MailMetaPtr& mail) { return mail->Subject != "old"; });
    return mails;
  };
  ASSERT_EQ(find_old().size(), 1);
  services_.Order(R"({"do":"next","service":128,"name":"xqp:getMessageInfos","code":"S_OK","body":[],"times":9})");
  const auto synced = client_.Expect<DoneCallback>();
  SyncMailsStatus(cache::GetMailboxById(account_, "1"), find_old(), 2, synced);
  EXPECT_FALSE(std::get<0>(synced.Wait()));
  EXPECT_EQ(find_old().size(), 1);
}

TEST_F(WebmailServerTest, WhatTheUserDoesReachesTheServer) {
  Deliver("one");
  List("1");
  const entity::MailMetaPtr mail = client_.ReadStoredMails(account_, "1")[0];
  const entity::SyncInfo read{.account_id = account_,
                              .account_kind = entity::kWebmail,
                              .MailId = mail->LocalId,
                              .RemoteId = mail->RemoteId,
                              .Mailbox = "1",
                              .Type = entity::kReadMail};
  SyncUplinkService().QueueRead(account_, 2, {read});
  const auto is_read = [&] {
    return services_.Order(R"({"do":"mails","user":"anna@mail.example"})").find(R"("read": true)") != std::string::npos;
  };
  EXPECT_TRUE(test::RunUntil(is_read));
  const auto reported = client_.Expect<DoneCallback>();
  MailServer::Of(entity::kWebmail)->ReportSpam({mail}, true, reported);
  EXPECT_FALSE(std::get<0>(reported.Wait()));
  EXPECT_THAT(services_.Order(R"({"do":"mails","user":"anna@mail.example"})"), testing::HasSubstr(R"("spam": true)"));
}

TEST_F(WebmailServerTest, AMailIsSentOnceAndADraftReplacesItsLastVersion) {
  const auto outgoing = client_.Expect<WriteMailCallback>();
  SaveMailToOutbox(Write("Letter"), {}, outgoing);
  const auto reported = client_.Expect<SendReportCallback>();
  SendMail(std::get<0>(outgoing.Wait()), {}, {}, reported);
  const auto results = std::get<0>(reported.Wait());
  ASSERT_EQ(results.size(), 1);
  EXPECT_FALSE(results[0].error) << shared::ToText(results[0].error);
  EXPECT_EQ(CountMails("ben@mail.example", "Letter"), 1);
  EXPECT_EQ(CountMails(kAnna, "Letter"), 1);  // the copy

  int64_t draft = 0;
  for (const char* const subject : {"Draft 1", "Draft 2"}) {
    const auto saved = client_.Expect<WriteMailCallback>();
    SaveDraft(false, Write(subject), {.draft = {account_, draft}}, saved);
    draft = std::get<0>(saved.Wait())->meta->LocalId;
    EXPECT_TRUE(test::Becomes([&] { return CountMails(kAnna, subject); }, 1));
    EXPECT_TRUE(test::RunUntil([&] {
      const auto stored = client_.ReadStoredMails(account_, "2");
      return stored.size() == 1 && storage::IsValidRemoteId(stored[0]->RemoteId);
    }));
  }
  EXPECT_TRUE(test::Becomes([&] { return CountMails(kAnna, "Draft"); }, 1));
}

TEST_F(WebmailServerTest, AReceiptGoesOnceTheCodeIsTyped) {
  Deliver("", R"(,"raw":"From: ben@mail.example\r\nTo: anna@mail.example\r\nSubject: Plan\r\n)"
              R"(Disposition-Notification-To: ben@mail.example\r\n\r\nHere\r\n")");
  List("1");
  const entity::MailMetaPtr mail = client_.ReadStoredMails(account_, "1")[0];
  const auto fetched = client_.Expect<decltype(FetchMailCallbacks::fetch_done)>();
  FetchMail(account_, mail->LocalId, false, 2, {.fetch_done = fetched});  // the header says who asks
  fetched.Wait();
  services_.Order(R"({"do":"need_code","user":"anna@mail.example"})");
  ReadReceipt receipt{.mail = mail->key(), .sender = {"Anna", kAnna}, .html = "Read.", .chinese = false};
  const auto send = [&] {
    SendReadReceiptHelper helper;
    const auto sent = client_.Expect<DoneCallback>();
    helper.SendReadReceipt(receipt, sent);
    return std::get<0>(sent.Wait());
  };
  const shared::ErrorPtr error = send();
  ASSERT_TRUE(error);
  EXPECT_EQ(error->code, rorav::kVerifyCodeNeeded) << shared::ToText(error);
  std::string picture;
  rorav::Core::GetInstance()->GenerateVerifyCode(
      account_, [&](const shared::ErrorPtr&, const std::string& data) { picture = data; });
  EXPECT_TRUE(test::RunUntil([&] { return !picture.empty(); }));
  receipt.verify_code =
      shared::JsonRead(services_.Order(R"({"do":"code","user":"anna@mail.example"})")).Get("code", std::string());
  EXPECT_FALSE(send());
  EXPECT_EQ(CountMails("ben@mail.example", "Read Receipt: Plan"), 1);
}

// A folder that is only here goes to the server with its mails, and the rest of the run follows.
TEST_F(WebmailServerTest, AMailboxIsBroughtUpToDate) {
  entity::Mailbox local{.account_id = account_,
                        .account_kind = entity::kWebmail,
                        .Id = "900",
                        .DisplayName = "Plans",
                        .Type = entity::kUserFolder,
                        .SyncState = entity::kNotOnServer};
  EXPECT_TRUE(client_.OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(local); }));
  Deliver("new");
  const auto synced = client_.Expect<DoneCallback>();
  FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, "1"), 2,
                                                                      {.done = synced});
  const auto error = std::get<0>(synced.Wait());
  EXPECT_FALSE(error) << shared::ToText(error);
  EXPECT_EQ(client_.ReadStoredMails(account_, "1").size(), 1);
  int made = 0;
  rorav::Core::GetInstance()->ListAllFolders(
      account_, [&](const auto&, const std::vector<rorav::FolderEntry>& folders) {
        made = 1 + std::ranges::count(folders, "Plans", &rorav::FolderEntry::name);
      });
  EXPECT_TRUE(test::RunUntil([&] { return made > 0; }));
  EXPECT_EQ(made, 2);
  const entity::Mailboxes folders = cache::SelectMailboxes(account_, {entity::kUserFolder}, true);
  ASSERT_EQ(folders.size(), 1);
  EXPECT_NE(folders[0].Id, "900");
  // The server has no such folder.
  EXPECT_EQ(cache::GetMailboxByType(account_, entity::kSubscriptions).Id, "");
}

// The server has not heard yet that the user has thrown it away.
TEST_F(WebmailServerTest, OlderMailsComeBehindOneThatIsLeaving) {
  services_.Order(R"({"do":"fill","user":"anna@mail.example","count":130})");
  List("1");
  const entity::MailMetaPtr thrown = client_.ReadStoredMails(account_, "1")[0];
  entity::SyncInfo deletion{.account_id = account_,
                            .account_kind = entity::kWebmail,
                            .MailId = thrown->LocalId,
                            .RemoteId = thrown->RemoteId,
                            .Mailbox = "1",
                            .Type = entity::kDeleteMail};
  EXPECT_TRUE(client_.OnDb([&] {
    return storage::GetSyncProvider(account_)->Insert(&deletion) &&
           storage::GetMailMetaProvider(account_)->DeleteMails({thrown->LocalId});
  }));
  const auto listed = client_.Expect<ListMailCallback>();
  ListOldMails(cache::GetMailboxById(account_, "1"), {}, kAllMails, 2, listed);
  EXPECT_GE(std::get<1>(listed.Wait()).size(), 29);  // by one less when it hears of it between two pages
}

TEST_F(WebmailServerTest, AServerThatGivesTheSamePageAgainIsNotAskedWithoutEnd) {
  services_.Order(R"({"do":"fill","user":"anna@mail.example","count":100})");
  List("1");
  shared::Json page = shared::Json::MakeArray();
  for (const entity::MailMetaPtr& mail : client_.ReadStoredMails(account_, "1")) page.Add(mail->RemoteId);
  services_.Order(R"({"do":"next","service":128,"name":"xqp:listMessages","code":"S_OK","times":100,"body":)" +
                  shared::JsonWrite(page) + "}");
  const auto count = [this] { return services_.Count(R"("kind":"request","name":"xqp:listMessages")"); };
  const int asked = count();
  const auto listed = client_.Expect<ListMailCallback>();
  ListOldMails(cache::GetMailboxById(account_, "1"), {}, kAllMails, 2, listed);
  EXPECT_FALSE(std::get<2>(listed.Wait()).has_more);
  EXPECT_EQ(count(), asked + 2);
}

TEST_F(WebmailServerTest, FoldersAreThoseOfTheServer) {
  const auto sync = [&] {
    const auto synced = client_.Expect<SyncFoldersCallback>();
    SyncFolders(account_, 2, synced);
    return std::ranges::count(std::get<1>(synced.Wait()), "Work", &entity::Mailbox::DisplayName);
  };
  EXPECT_EQ(sync(), 0);
  std::string id;
  auto* const core = rorav::Core::GetInstance();
  core->CreateFolder(account_, "", "Work", [&](const shared::ErrorPtr&, const std::string& folder) { id = folder; });
  EXPECT_TRUE(test::RunUntil([&] { return !id.empty(); }));
  EXPECT_EQ(sync(), 1);
  bool deleted = false;
  core->DeleteFolder(account_, id, [&](const shared::ErrorPtr& error) { deleted = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return deleted; }));
  EXPECT_EQ(sync(), 0);
}

TEST_F(WebmailServerTest, AFolderIsDeletedWithItsMailsButNotWithThoseThatHaveLeftIt) {
  const auto change = [&](auto operation, const FolderOperationInfo& folder) {
    const auto changed = client_.Expect<FolderOperationCallback>();
    operation(account_, folder, 2, changed);
    const auto& [result, error] = changed.Wait();
    EXPECT_FALSE(error) << shared::ToText(error);
    return result.mailbox_id;
  };
  const std::string folder =
      change([](int64_t account, const FolderOperationInfo& info, int priority,
                const FolderOperationCallback& done) { CreateFolder(account, {}, info, priority, done); },
             {.display_name = "Work"});
  for (const char* const subject : {"stays", "goes"}) Deliver(subject, R"(,"folder":)" + folder);
  List(folder);
  entity::MailMetas leaving = client_.ReadStoredMails(account_, folder);
  std::erase_if(leaving, [](const entity::MailMetaPtr& mail) { return mail->Subject == "goes"; });
  MarkMoved(leaving, "1");
  change(DeleteFolder, {.mailbox_id = folder});
  EXPECT_TRUE(cache::GetMailboxById(account_, folder).Id.empty());
  EXPECT_EQ(CountMails(kAnna, "stays"), 1);
  EXPECT_EQ(CountMails(kAnna, "goes"), 0);

  // One that is only here comes to the server when the user wants it.
  const entity::Mailbox local = StoreLocalFolder("Mine");
  const std::string id = change(RunFolderOperation, {.mailbox_id = local.Id, .display_name = local.DisplayName});
  EXPECT_EQ(cache::GetMailboxById(account_, id).SyncState, entity::kOnServer);

  // And another client's name for it comes here, to the windows, too.
  test::SetMovingRules(account_, {"Mine"});
  bool renamed = false, told = false;
  notify::FolderNotificationDelegate observer;
  observer.OnMailboxesChanged = [&](int64_t, const auto&, const auto&) { told = true; };
  rorav::Core::GetInstance()->UpdateFolder(account_, {.id = id, .name = "Ours"},
                                           [&](const shared::ErrorPtr& error) { renamed = !error; });
  EXPECT_TRUE(test::RunUntil([&] { return renamed; }));
  const auto synced = client_.Expect<SyncFoldersCallback>();
  SyncFolders(account_, 2, synced);
  synced.Wait();
  EXPECT_TRUE(told);
  EXPECT_EQ(cache::GetMailboxById(account_, id).DisplayName, "Ours");
  EXPECT_EQ(test::DescribeTargets(account_), "Ours");
}

TEST_F(WebmailServerTest, AFolderIsWhatTheUserHasMadeOfItThoughTheAnswerIsLost) {
  List("1");  // logs in
  const auto run = [&](const std::string& request, const auto& change, const FolderOperationInfo& folder) {
    services_.Order(R"({"do":"next","service":128,"name":")" + request + R"(","cut":1})");
    const auto changed = client_.Expect<FolderOperationCallback>();
    change(folder, changed);
    const auto& [result, error] = changed.Wait();
    EXPECT_FALSE(error) << request << ": " << shared::ToText(error);
    return cache::GetMailboxById(account_, result.mailbox_id);
  };
  const entity::Mailbox made =
      run("mbox:createUserFolders", [&](auto folder, auto done) { CreateFolder(account_, {}, folder, 2, done); },
          {.display_name = "Old"});
  EXPECT_EQ(made.DisplayName, "Old");
  const auto rename = [&](auto folder, auto done) { RenameFolder(account_, folder, 2, done); };
  EXPECT_EQ(run("mbox:updateFolders", rename, {.mailbox_id = made.Id, .display_name = "New"}).DisplayName, "New");
  const auto remove = [&](auto folder, auto done) { DeleteFolder(account_, folder, 2, done); };
  EXPECT_EQ(run("mbox:deleteFolders", remove, {.mailbox_id = made.Id}).Id, "");
}

TEST_F(WebmailServerTest, AFolderThatTheServerDoesNotDeleteKeepsItsMails) {
  const auto create = [&](const std::string& parent, const std::string& name) {
    std::string id;
    rorav::Core::GetInstance()->CreateFolder(account_, parent, name,
                                             [&](const shared::ErrorPtr&, const std::string& made) { id = made; });
    EXPECT_TRUE(test::RunUntil([&] { return !id.empty(); }));
    return id;
  };
  const std::string above = create("", "Above");
  create(above, "Below");
  Deliver("kept", R"(,"folder":)" + above);
  const auto deleted = client_.Expect<FolderOperationCallback>();
  DeleteFolder(account_, {.mailbox_id = above}, 2, deleted);
  EXPECT_TRUE(std::get<1>(deleted.Wait()));
  EXPECT_EQ(CountMails(kAnna, "kept"), 1);
}

}  // namespace
}  // namespace qx
