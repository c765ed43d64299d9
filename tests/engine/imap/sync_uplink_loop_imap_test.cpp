/*
 * Changes mails in a client and checks that its queue of changes brings the IMAP server to the
 * same state, through lost connections, restarts, refusals and other clients that interfere. A
 * change shows in the local store first and is queued; a replay then sends it, and a refusal has
 * to undo it locally. The tests compare short descriptions of a folder from both sides, OnServer
 * and Stored, and call List or the downlink sync first where the store has to learn of the
 * server's state. In some tests an IMAP relay stands between client and server to strike at a
 * chosen command.
 */
#include "engine/imap/sync_uplink_loop_imap.h"
#include "engine/downlink/sync_downlink_flow.h"
#include "engine/frame/flow_manager.h"
#include "engine/uplink/revocable_move.h"
#include "engine/uplink/sync_mail.h"
#include "engine/uplink/uplink_service.h"

#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/notify/delegates.h"
#include "platform/files/files.h"
#include "protocol/mime/message_parser.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/peers/imap_relay.h"
#include "tests/support/becomes.h"

namespace qx {
namespace {

// Adds to the fixture mails that are in the local store alone, with a lost server id, and folders
// that have a local row whatever the server has.
class SyncUplinkLoopImapTest : public UplinkFixture {
 protected:
  using UplinkFixture::UplinkFixture;
  // One of the earlier client.
  static std::string MakeOldMessage(const std::string& subject, bool has_id = true) {
    // The body is two bytes of GBK text that are not valid UTF-8, so an upload that converts or
    // damages them can be noticed. Without an id the message has no Message-ID by which it could
    // be found on the server.
    return "Received: by x; Mon, 5 Jan 2015 10:00:00 +0000\r\nDate: Mon, 5 Jan 2015 10:00:00 +0000\r\nSubject: " +
           subject + (has_id ? "\r\nMessage-ID: <" + subject + "@old>" : "") +
           "\r\nContent-Type: text/plain; charset=gbk\r\n\r\n\xb6\xd4\r\n";
  }
  void StoreOldMail(const std::string& subject, const std::string& mailbox, bool has_id = true) {
    StoreOldMessage(MakeOldMessage(subject, has_id), mailbox);
  }
  void StoreOldMessage(const std::string& message, const std::string& mailbox) {
    const entity::AccountKey account{account_, entity::kImap};
    const auto mail =
        mime::MessageParser::Create(std::make_shared<std::string>(message), account, profile_.path())->ParseNow();
    mail->meta->Mailbox = mailbox;
    // Together these say that the mail has no known place on the server and that no upload is
    // waiting for it. Storing one must not send anything by itself; a later change has to do that.
    mail->meta->RemoteId = entity::kIdLost;
    mail->meta->Imported = entity::kNothingToUpload;
    // Gives each old mail a "*" in the descriptions, which tells it from a copy that was delivered
    // to the server without a flag.
    mail->meta->Starred = true;
    ASSERT_TRUE(client_->OnDb([&] { return storage::SaveMail(storage::GetAccountStorage(account_), mail); }));
  }
  // Compares each folder with the server and then lists it, one folder after the other, so that a
  // mail moved by another client is gone from INBOX and known in Work when this returns.
  void SyncBothFolders() {
    for (const char* const folder : {"INBOX", "Work"}) {
      const auto done = client_->Expect<DoneCallback>();
      FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, folder), 2,
                                                                          {.done = done});
      done.Wait();
      List(folder);
    }
  }
  // Writes just the local row. The state is what the client believes, and a test can make it
  // differ from what the server really has.
  void MakeFolder(const std::string& id, entity::MailboxState state) {
    entity::Mailbox folder{
        .account_id = account_, .account_kind = entity::kImap, .Id = id, .Type = entity::kUserFolder};
    folder.SyncState = state;
    ASSERT_TRUE(client_->OnDb([&] { return storage::GetMailboxProvider(account_)->InsertMailbox(folder); }));
  }
};

TEST_F(SyncUplinkLoopImapTest, WhatIsDoneHereIsDoneThere) {
  Start("abc");
  Change("INBOX", "a", "star");
  Change("INBOX", "b", "read");
  Change("INBOX", "c", "Work");
  EXPECT_TRUE(IsReplayed());  // without being asked
  // A description names the mails by subject, with "*" for a star and "." for read. Work has the
  // read mail "w" from the start.
  EXPECT_EQ(OnServer("INBOX"), "a* b.");
  EXPECT_EQ(OnServer("Work"), "c w.");

  // The moved mail has its new id at once.
  Change("Work", "c", "star");
  // No listing came in between, so the star and the move back can only reach "c" if the first move
  // has stored its new id.
  Change("Work", "c", "INBOX");
  Change("INBOX", "a", "delete");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "b. c*");
  EXPECT_EQ(OnServer("Work"), "w.");
  List("INBOX");
  EXPECT_EQ(Stored("INBOX"), "b. c*");
}

TEST_F(SyncUplinkLoopImapTest, WhatIsDoneOfflineIsReplayedInOrderAfterARestart) {
  Start("abcd");
  server_.Kill();
  Change("INBOX", "a", "Work");
  Change("Work", "a", "star");
  Change("Work", "a", "INBOX");
  Change("INBOX", "a", "read");
  Change("INBOX", "b", "Work");
  Change("Work", "b", "delete");
  Change("INBOX", "c", "star");
  Replay();
  // The replay found no server, and none of the seven changes may be dropped or counted as done.
  EXPECT_EQ(CountQueued(), 7u);
  Restart();
  server_.Start();
  client_->StartBackgroundWorks();
  EXPECT_TRUE(IsReplayed());
  // "a" went to Work, got its star, came back and was read, hence "a*."; "b" was deleted in Work
  // and is in neither folder. Out of order, the changes to "a" in Work would find no mail there.
  EXPECT_EQ(OnServer("INBOX"), "a*. c* d");
  EXPECT_EQ(OnServer("Work"), "w.");
  List("INBOX");
  List("Work");
  EXPECT_EQ(Stored("INBOX"), "a*. c* d");
  EXPECT_EQ(Stored("Work"), "w.");
}

TEST_F(SyncUplinkLoopImapTest, AChangeFindsItsMailAfterTheFolderWasRebuilt) {
  Start("abc");
  server_.Stop();
  Change("INBOX", "b", "star");
  Change("INBOX", "c", "delete");
  Replay();
  // The changes were queued for mails of the old folder, so their UIDs cannot be relied on from
  // here. "b" has to get the star and "c" has to go, and "a" must stay as it was.
  server_.RebuildFolder(kUser, "INBOX");
  server_.Start();
  Replay();
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a b*");
}

TEST_F(SyncUplinkLoopImapTest, AMarkFollowsTheMailThatAnotherClientMovesJustThen) {
  Start("abc");
  // Stands in for an open list: mails that are updated are put into the cache, which the end of
  // the test reads.
  notify::MailNotificationDelegate lists;  // that are open
  lists.OnMailsUpdated = [this](int64_t, const entity::MailMetas& mails, const auto*) {
    cache::GetMailListCache(account_)->AddMails(mails);
  };
  RunElsewhere({"SELECT INBOX", "UID MOVE 1:2 Work"});
  // The client has not heard of the move yet and still has "a" and "b" in INBOX. The marks are
  // therefore made on UIDs that this folder no longer has.
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "INBOX");
  const auto b = std::ranges::find(mails, "b", &entity::MailMeta::Subject);
  Change("INBOX", "a", "star");
  SyncMail::MarkRead({*b});
  EXPECT_TRUE(IsReplayed());
  SyncMail::MarkUnread(client_->ReadStoredMails(account_, "INBOX"));  // he has thought better of it
  EXPECT_TRUE(IsReplayed());
  SyncBothFolders();
  EXPECT_EQ(Stored("INBOX"), "c");
  // The marks can follow once the sync has found the mails in Work, which may be after it has
  // returned, so the server is asked until it agrees.
  EXPECT_TRUE(test::Becomes([this] { return OnServer("Work"); }, testing::Eq("a* b w.")));
  EXPECT_EQ(Stored("Work"), "a* b w.");
  entity::MailMetas shown;
  for (const auto& [id, mail] : cache::GetMailListCache(account_)->GetMailsOfMailbox("Work")) shown.push_back(mail);
  // "w" is missing because it was never put into the cache; "a" and "b" came there by the updates.
  EXPECT_EQ(Describe(shown), "a* b");
}

TEST_F(SyncUplinkLoopImapTest, AMarkThatAnotherClientTakesBackDoesNotComeAgain) {
  Start("ab");
  RunElsewhere({"SELECT INBOX", "UID STORE 2 +FLAGS (\\Seen)"});
  Change("INBOX", "a", "star");
  Change("INBOX", "b", "read");  // which it was already
  EXPECT_TRUE(IsReplayed());
  // Takes back both marks and moves the mails, so that a client which kept its marks for mails it
  // lost sight of would set them again in Work.
  RunElsewhere({"SELECT INBOX", "UID STORE 1:2 -FLAGS (\\Flagged \\Seen)", "UID MOVE 1:2 Work"});
  SyncBothFolders();
  // A mark that came again would come late; the wait gives it time to show before the server is
  // checked.
  test::RunUntil([] { return false; }, 500);
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "a b w.");
  EXPECT_EQ(Stored("Work"), "a b w.");
}

TEST_F(SyncUplinkLoopImapTest, ARefusedMoveGivesTheMailBack) {
  Start("ab");
  // The client believes in a folder that the server has only as the parent of another, so the move
  // is accepted here and refused there.
  MakeFolder("Gone", entity::kOnServer);
  RunElsewhere({"CREATE Gone/Below"});  // it takes no mails
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  notify::MailNotificationDelegate lists;  // that are open
  std::string shown;
  lists.OnMailsUpdated = [&](int64_t, const entity::MailMetas& mails, const auto*) { shown += Describe(mails); };
  Change("INBOX", "a", "Gone");
  Change("INBOX", "b", "star");
  EXPECT_TRUE(IsReplayed());
  // The open list hears of "a" once, when it is given back. The star of "b", queued behind the
  // refused move, still gets through.
  EXPECT_EQ(shown, "a");
  EXPECT_EQ(Stored("INBOX"), "a b*");
  EXPECT_EQ(cache::GetMailListCache(account_)->GetMailsOfMailbox("INBOX").size(), 2u);
  Change("INBOX", "a", "read");  // by its old id
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a. b*");
}

// Its folder was there alone, or the server has lost it.
TEST_F(SyncUplinkLoopImapTest, AnOldMailThatIsOnlyHereFollowsItsUserToTheServer) {
  // Follows old mails by what is done to them: a move to a folder of the server uploads them, a
  // mark alone does not, and a deletion must not bring them there first. "b", "c" and "d" lie in a
  // folder that is only here, the others in INBOX, where the server might have them.
  Start("a");
  MakeFolder("Mine", entity::kNotOnServer);
  for (const char* subject : {"b", "c", "d"}) StoreOldMail(subject, "Mine");
  for (const char* subject : {"e", "f", "g", "h"}) StoreOldMail(subject, "INBOX");
  // The server may have them.
  Change("INBOX", "f", "Work");
  Change("INBOX", "g", "read");
  Change("INBOX", "h", "delete");
  const auto compared = client_->Expect<DoneCallback>();
  // After this comparison the client can know that the server lacks these mails. The changes to
  // "f", "g" and "h" were made before it, those to "e" come after.
  FlowManager::GetInstance()->Get<SyncDownlinkFlowScheduler>()->Start(cache::GetMailboxById(account_, "INBOX"), 2,
                                                                      {.done = compared});
  EXPECT_FALSE(std::get<0>(compared.Wait()));

  const entity::MailMetas mails = client_->ReadStoredMails(account_, "Mine");
  const auto move = RevocableMove::Begin({*std::ranges::find(mails, "d", &entity::MailMeta::Subject)}, "Work");
  // A move that was taken back must leave no upload behind: "d" is still in Mine at the end.
  move->TakeBack();
  Change("Mine", "b", "Work");
  Change("INBOX", "e", "read");
  EXPECT_TRUE(IsReplayed());
  Change("INBOX", "e", "Work");
  EXPECT_TRUE(IsReplayed());
  // "b" came from Mine, "e" was read before its move, and "f" was moved before the comparison. "h"
  // was deleted and is in neither folder.
  EXPECT_EQ(OnServer("Work"), "b* e*. f* w.");
  Change("Work", "b", "INBOX");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), "a b*");
  // "g" was only marked as read, so it is here and not on the server. Deleting it below makes both
  // sides equal.
  EXPECT_EQ(Stored("INBOX"), "a b* g*.");
  Change("INBOX", "g", "delete");
  EXPECT_TRUE(IsReplayed());
  for (const char* mailbox : {"INBOX", "Work"}) {
    List(mailbox);
    EXPECT_EQ(Stored(mailbox), OnServer(mailbox));
  }
  EXPECT_EQ(Stored("Mine"), "c* d*");
  const std::vector<std::string> there = server_.ReadMails(kUser, "INBOX");
  // The text is the Base64 of the bytes b6 d4 0d 0a, that is, of the GBK body and its line break.
  // So "b" was uploaded in its own charset, byte for byte.
  EXPECT_TRUE(std::ranges::any_of(there, [](const std::string& mail) { return mail.contains("\r\nttQNCg=="); }));
}

TEST_F(SyncUplinkLoopImapTest, AnOldMailThatTheServerRefusesIsBackWhereItWas) {
  test::IMAPRelay relay(server_.imap_port());
  Start("a", relay.port());
  MakeFolder("Mine", entity::kNotOnServer);
  MakeFolder("Gone", entity::kOnServer);
  RunElsewhere({"CREATE Gone/Below"});  // it takes no mails
  for (const char* subject : {"b", "c"}) StoreOldMail(subject, "Mine");
  cache::MailListCache* const listed = cache::GetMailListCache(account_);
  listed->AddMails(client_->ReadStoredMails(account_, "Mine"));
  Change("Mine", "b", "Gone");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(Stored("Gone"), "");
  // The refusal returns "b" to the folder it came from, star included, and the list cache has to
  // have it there again as well.
  EXPECT_EQ(Stored("Mine"), "b* c*");
  EXPECT_EQ(listed->GetMailsOfMailbox("Mine").size(), 2u);

  // Unless its user has moved it on meanwhile.
  relay.Arm({.command = "APPEND", .late = true});
  Change("Mine", "c", "Gone");
  EXPECT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  // By now the upload of "c" to Gone is under way. Its refusal comes after this move and must not
  // carry the mail back to Mine, as its place is Work now.
  Change("Gone", "c", "Work");
  relay.Repair();
  Change("Mine", "b", "Work");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "b* c* w.");
  EXPECT_EQ(Stored("Mine"), "");
  // The client belongs to the fixture and would outlive the relay, a local of this test, so it has
  // to go first.
  client_.reset();
}

TEST_F(SyncUplinkLoopImapTest, WhatTheUserDoesMeanwhileToAnOldMailThatIsRefusedHolds) {
  test::IMAPRelay relay(server_.imap_port());
  Start("a", relay.port());
  MakeFolder("Mine", entity::kNotOnServer);
  MakeFolder("Gone", entity::kOnServer);
  RunElsewhere({"CREATE Gone/Below"});  // it takes no mails
  StoreOldMail("b", "Mine");
  // The order matters: after "Mine" the mail is back in its folder and can be moved once more for
  // "delete". The second round must not bring it back, though the refusal is about a mail that was
  // in Mine.
  for (const char* what : {"Mine", "delete"}) {
    relay.Arm({.command = "APPEND", .late = true});
    Change("Mine", "b", "Gone");
    EXPECT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
    Change("Gone", "b", what);
    relay.Repair();
    EXPECT_TRUE(IsReplayed());
    EXPECT_EQ(Stored("Gone"), "");
    // The conversion to std::string makes this compare the text and not two pointers.
    EXPECT_EQ(Stored("Mine"), what == std::string("Mine") ? "b*" : "");
  }
  client_.reset();
}

TEST_F(SyncUplinkLoopImapTest, AnOldMailGoesToAServerThatIsInTroubleOnceThatIsOver) {
  test::IMAPRelay relay(server_.imap_port());
  Start("a", relay.port());
  MakeFolder("Mine", entity::kNotOnServer);
  StoreOldMail("b", "Mine");
  // Here the refusal is an internal error of the server, which may pass, and not a folder that
  // takes no mails. The upload has to be kept and tried again.
  const auto refuse = [&] {
    relay.Arm({.command = "APPEND \"Work", .runs_as = "APPEND \"None", .answer = "NO [SERVERBUG] Internal error"});
  };
  refuse();
  Change("Mine", "b", "Work");
  for (int i = 0; i < 5; ++i) {
    EXPECT_TRUE(test::RunUntil([&] {  // a pass that already runs is joined, and may have been refused before
      Pass();
      return relay.has_struck();
    }));
    // Armed again for the next round, so that its wait is for a new attempt and not for the one
    // just seen.
    refuse();
    // However often the server fails, the mail stays where its user put it and does not go back to
    // Mine.
    EXPECT_EQ(Stored("Work"), "b* w.");
  }
  relay.Repair();
  Replay();
  EXPECT_EQ(OnServer("Work"), "b* w.");
  client_.reset();
}

// The server's quota allows three messages over all folders, so the mails of the start count too.
class FullServerTest : public SyncUplinkLoopImapTest {
 protected:
  FullServerTest()
      : SyncUplinkLoopImapTest(
            "mail_plugins = quota\nplugin {\n  quota = count:all\n  quota_vsizes = yes\n"
            "  quota_rule = *:messages=3\n  quota_exceeded_message = No more mails fit in\n}\n") {}
};

TEST_F(FullServerTest, OldMailsForWhichThereIsNoRoomKeepNothingElseWaiting) {
  Start("a");
  MakeFolder("Mine", entity::kNotOnServer);
  for (const char* subject : {"b", "c", "d"}) StoreOldMail(subject, "Mine");
  for (const char* subject : {"b", "c", "d"}) Change("Mine", subject, "Work");
  Change("INBOX", "a", "delete");
  for (int i = 0; i < 2; ++i) Replay();
  EXPECT_TRUE(IsReplayed());
  // "a" and "w" take two of the three places and "b" gets the last. "c" and "d" are refused and go
  // back to Mine, and the deletion of "a", queued behind them, is still carried out.
  EXPECT_EQ(Stored("Mine"), "c* d*");
  EXPECT_EQ(OnServer("Work"), "b* w.");
  EXPECT_EQ(OnServer("INBOX"), "");
}

TEST_F(SyncUplinkLoopImapTest, AnOldMailIsUploadedWithTheFilesThatAreStillHere) {
  Start("a");
  MakeFolder("Mine", entity::kNotOnServer);
  std::string message = "Subject: b\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n--x\r\n\r\nText\r\n";
  for (const std::string name : {"lost", "here"}) {
    message += "--x\r\nContent-Type: application/x-plan; name=" + name + "\r\n\r\n" + name + "\r\n";
  }
  StoreOldMessage(message + "--x--\r\n", "Mine");
  // The attachments have the ids 1 and 2 in the order of the message, so "lost" is deleted. That
  // "here" exists is checked as well, or the test could pass with no file at all.
  ASSERT_TRUE(client_->OnDb([&] {
    const auto path = [&](int64_t id) { return storage::GetMailAttachments(account_, id)->LocalPath; };
    return platform::DeletePath(path(1), false) && platform::PathExists(path(2));
  }));
  Change("Mine", "b", "Work");
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("Work"), "b* w.");
  const std::vector<std::string> there = server_.ReadMails(kUser, "Work");
  const auto has = [&](const char* text) {
    return std::ranges::any_of(there, [&](const std::string& mail) { return mail.contains(text); });
  };
  // The Base64 of "here". The other file must leave no trace, not even a part with its name in the
  // headers.
  EXPECT_TRUE(has("aGVyZQ=="));
  EXPECT_FALSE(has("lost"));
}

TEST_F(SyncUplinkLoopImapTest, AnOldMailIsOnTheServerOnce) {
  test::IMAPRelay relay(server_.imap_port(), {"UIDPLUS"});
  // This copy has the same Message-ID as the local "d" and no star, so the two can be told apart
  // below.
  server_.Deliver(kUser, "Work", MakeOldMessage("d"));  // by another device
  Start("a", relay.port());
  MakeFolder("Mine", entity::kNotOnServer);
  // Without a Message-ID "b" is the hard case: when its upload is struck and tried again, there is
  // no such id to search for, and yet it must not be there twice.
  StoreOldMail("b", "Mine", false);
  for (const char* subject : {"c", "d"}) StoreOldMail(subject, "Mine");
  relay.Arm({.command = "APPEND", .passes = true});
  Change("Mine", "b", "Work");
  EXPECT_TRUE(test::RunUntil([&] { return relay.has_struck(); }));
  Replay();
  Change("Mine", "c", "Work");
  Change("Mine", "d", "Work");
  EXPECT_TRUE(IsReplayed());
  List("Work");
  // "d" has no star here, so it is the delivered copy and the local one was not uploaded beside
  // it. The store lists both, "d" and "d*".
  EXPECT_EQ(OnServer("Work"), "b* c* d w.");
  EXPECT_EQ(Stored("Work"), "b* c* d d* w.");
  client_.reset();
}

TEST_F(SyncUplinkLoopImapTest, AllMailsOfAFolderAreRead) {
  std::string subjects;
  for (char subject = 'a'; subject <= 'z'; ++subject) subjects += subject;
  Start(subjects);
  cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, "INBOX"));
  SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "INBOX"), 2);
  // The marking runs in the background. Without this wait the queue could be found empty before
  // the changes were in it, and IsReplayed would prove nothing.
  EXPECT_TRUE(test::RunUntil([&] { return !cache::GetMailListCache(account_)->GetAllMails()[0]->Unread; }));
  EXPECT_TRUE(IsReplayed());
  EXPECT_EQ(OnServer("INBOX"), Stored("INBOX"));
  EXPECT_EQ(Stored("INBOX").substr(0, 5), "a. b.");
}

TEST_F(SyncUplinkLoopImapTest, AMailThatNobodyHasSeenStaysUnreadWhenAllOthersAreMarked) {
  Start("ab");
  // Leaves a gap: the client knows "b" but not the older "a", and nothing of "c", which arrives
  // next.
  client_->OnDb([this] { return storage::GetAccountStorage(account_)->DeleteMail(1); });  // it is not fetched yet, say
  server_.Deliver(kUser, "INBOX", MakeMessage("c"));
  SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "INBOX"), 2);
  // "a" is read although the store lacks it, since it is older than the newest known mail, "b".
  // "c" came after that and stays unread.
  EXPECT_TRUE(test::Becomes([this] { return OnServer("INBOX"); }, "a. b. c"));
}

TEST_F(SyncUplinkLoopImapTest, AllMailsOfAPOP3FolderStayRead) {
  Start("ab");
  // The helpers of the fixture go by account_, so from here on List and Stored work on the POP3
  // account.
  account_ = client_->AddPOPAccount(server_, kUser, "secret");
  List("1");
  SyncUplinkService().MarkAllRead(cache::GetMailboxById(account_, "1"), 2);
  // POP3 has no flag for read mails, so only the local store can be checked.
  EXPECT_TRUE(test::Becomes([&] { return Stored("1"); }, "a. b."));
}

}  // namespace
}  // namespace qx
