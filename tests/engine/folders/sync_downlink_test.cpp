/*
 * Compares the local store with a live IMAP server after something has happened on the server
 * alone: flags set or removed, mails marked as deleted, mail files edited, a mailbox rebuilt. A
 * test calls Start, makes its change there, waits for SyncDownlinkMails or BringIntoStep, mostly
 * through Run, and then compares the texts that Stored, Shown and OnServer make of the mails. In
 * some tests the user changes mails here as well, and those changes have to survive the
 * comparison.
 */
#include <filesystem>
#include <fstream>

#include "engine/downlink/downlink_service.h"
#include "engine/uplink/revocable_move.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_list_cache.h"
#include "model/notify/delegates.h"
#include "storage/mail/mail_meta_provider.h"
#include "tests/engine/folders/uplink_fixture.h"

namespace qx {
namespace {

// Another client works in the same mailboxes.
class SyncDownlinkTest : public UplinkFixture {
 protected:
  // Fills the list cache from the store, so that Shown can tell whether a synchronisation brings
  // the mails in memory up to date as well.
  void Show(const std::string& mailbox) {
    cache::GetMailListCache(account_)->AddMails(client_->ReadStoredMails(account_, mailbox));
  }
  std::string Shown(const std::string& mailbox) const {
    entity::MailMetas mails;
    for (const auto& [id, mail] : cache::GetMailListCache(account_)->GetMailsOfMailbox(mailbox)) mails.push_back(mail);
    return Describe(mails);
  }
  int64_t Find(const std::string& subject) {
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, "INBOX")) {
      if (mail->Subject == subject) return mail->LocalId;
    }
    return 0;
  }
  // Goes straight to the server, past the uplink queue, so that the store knows nothing of it
  // until the next comparison. The uid follows the order of delivery: after Start("abcd"), 1 is a
  // and 4 is d.
  void ChangeElsewhere(uint32_t uid, uint32_t flags, mail::StoreKind kind = mail::StoreKind::Add) {
    auto operation = std::make_shared<mail::IMAPStoreFlagsOperation>(CreateReceivingSessionInfo(account_), 3);
    operation->SetIndexes(shared::IndexSet::CreateWithIndex(uid));
    operation->SetFlags(flags);
    operation->SetStoreKind(kind);
    const auto done = client_->Expect<mail::IMAPStoreFlagsOperation::Callback>();
    operation->SetCallback(done);
    mail::GetIMAPOperationManager()->Add(operation);
    EXPECT_FALSE(std::get<0>(done.Wait()));
  }
  using Sync = void (*)(const entity::Mailbox& mailbox, int priority, DoneCallback done);
  void Run(Sync sync, const std::string& mailbox = "INBOX") {
    const auto done = client_->Expect<DoneCallback>();
    sync(cache::GetMailboxById(account_, mailbox), 2, done);
    EXPECT_FALSE(std::get<0>(done.Wait())) << shared::ToText(std::get<0>(done.Wait()));
  }
};

TEST_F(SyncDownlinkTest, WhatOthersDidToMailsIsSeenHere) {
  Start("abcd");
  const int64_t read = Find("b");
  client_->OnDb([&] {
    auto* const provider = storage::GetMailMetaProvider(account_);
    return provider->SetForwarded(read, true) && provider->SetReadReceiptStatus(read, 3);
  });
  Show("INBOX");
  ChangeElsewhere(1, mail::kFlagged);
  ChangeElsewhere(2, mail::kSeen);
  ChangeElsewhere(3, mail::kDeleted);
  notify::MailNotificationDelegate observer;
  std::string told;
  // Both observers write to one string, so it also holds the order: the changed mails come first
  // and the count of deleted ones last, as in "a* b. 1".
  observer.OnMailMetasChanged = [&](const entity::MailMetas& mails) { told += Describe(mails); };
  observer.OnMailsDeleted = [&](const std::vector<entity::MailKey>& mails) {
    told += " " + std::to_string(mails.size());
  };
  Run(SyncDownlinkMails);
  EXPECT_TRUE(told.contains("a* b.") && told.ends_with(" 1")) << told;
  EXPECT_EQ(Stored("INBOX"), "a* b. d");
  EXPECT_EQ(Shown("INBOX"), "a* b. d");
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "INBOX");
  const auto mail = std::ranges::find(mails, read, &entity::MailMeta::LocalId);
  // The comparison has changed the flags of b, but what was set here alone must stay.
  EXPECT_TRUE((*mail)->Forwarded);
  EXPECT_EQ((*mail)->DispositionNotifycationSent, 3);  // nobody is asked again
  ChangeElsewhere(2, mail::kSeen, mail::StoreKind::Remove);
  Run(SyncDownlinkMails);
  EXPECT_EQ(Stored("INBOX"), "a* b d");
}

TEST_F(SyncDownlinkTest, WhatTheUserDoesMeanwhileWins) {
  for (int round = 0; round < 3; ++round) {  // each is overtaken by another step of the comparison
    if (round == 0) Start("abcd");
    Show("INBOX");
    const auto synced = client_->Expect<DoneCallback>(), compared = client_->Expect<DoneCallback>();
    SyncDownlinkMails(cache::GetMailboxById(account_, "INBOX"), 2, synced);
    SyncDownlinkMails(cache::GetMailboxById(account_, "INBOX"), 2, compared);
    // An empty task for the database is awaited round times, so the user's change comes at a
    // different point: at once for a, after one task for b, after two for c.
    for (int step = 0; step < round; ++step) client_->OnDb([] { return true; });
    Change("INBOX", std::string(1, "abc"[round]), round == 1 ? "star" : "Work");
    EXPECT_TRUE(IsReplayed());
    EXPECT_FALSE(std::get<0>(synced.Wait()));
    EXPECT_FALSE(std::get<0>(compared.Wait()));
  }
  EXPECT_EQ(Stored("INBOX"), "b* d");
  EXPECT_EQ(Stored("Work"), "a c w.");
  EXPECT_EQ(OnServer("INBOX"), "b* d");
  EXPECT_EQ(OnServer("Work"), "a c w.");
}

TEST_F(SyncDownlinkTest, AMailThatTheUserBringsBackHasWhatOthersDidToItMeanwhile) {
  Start("ab");
  Run(BringIntoStep);
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "INBOX");
  const auto mail = std::ranges::find(mails, "a", &entity::MailMeta::Subject);
  const auto move = RevocableMove::Begin({*mail}, "Work");
  // Waits for a turn on the database, so that the move has reached the store before it is read.
  client_->OnDb([] { return true; });
  EXPECT_EQ(Stored("INBOX"), "b");
  ChangeElsewhere(1, mail::kFlagged | mail::kSeen);
  Run(BringIntoStep);
  move->TakeBack();
  client_->OnDb([] { return true; });
  Run(BringIntoStep);
  EXPECT_EQ(Stored("INBOX"), "a*. b");
}

// Neither the number of its messages tells that, nor their sizes.
TEST_F(SyncDownlinkTest, AnotherMailUnderTheIdOfAnOldOneIsNew) {
  Start("ab");
  ChangeElsewhere(1, mail::kFlagged);
  ChangeElsewhere(2, mail::kSeen);
  Run(BringIntoStep);
  EXPECT_EQ(Stored("INBOX"), "a* b.");
  // The files are edited while no server uses them. Without its index files it has to read the
  // mails anew when it starts.
  server_.Stop();
  for (const auto& file : std::filesystem::recursive_directory_iterator(server_.mail_folder(kUser))) {
    const std::string path = file.path();
    if (path.contains("dovecot.index")) std::filesystem::remove(path);
    if (!file.is_regular_file() || !(path.contains("/cur/") || path.contains("/new/"))) continue;
    if (std::string text = test::ReadText(path); text.contains("Subject: b")) {
      // One letter gives way to one letter in both the subject and the Message-ID, so the file
      // keeps its size. Nine is the length of "Subject: " up to the b.
      text.replace(text.find("Subject: b") + 9, 1, "n");
      text.replace(text.find("<b@") + 1, 1, "n");
      std::ofstream(path) << text;
    }
  }
  server_.Start();
  Run(BringIntoStep);
  // The mail n stands where b stood and is read as b was, since the server still has that flag for
  // it. The store is polled, as n may get there only after the callback.
  EXPECT_TRUE(test::RunUntil([this] { return Stored("INBOX") == "a* n."; })) << Stored("INBOX");
}

TEST_F(SyncDownlinkTest, MailsThatTheServerLostGoOrStayAsBackup) {
  Start("abc");
  ChangeElsewhere(1, mail::kDeleted);
  Run(SyncDownlinkMails);
  EXPECT_EQ(Stored("INBOX"), "b c");
  cache::ChangeAccount(account_, [](entity::AccountInfo* info) { info->config.MailBackupType = 1; });
  ChangeElsewhere(2, mail::kDeleted);
  Run(SyncDownlinkMails);
  // The second run meets a mail that is already kept as a backup, and must leave it alone.
  Run(SyncDownlinkMails);
  EXPECT_EQ(Stored("INBOX"), "b c");
  const int64_t kept = Find("b");
  const entity::MailMetas mails = client_->ReadStoredMails(account_, "INBOX");
  EXPECT_EQ((*std::ranges::find(mails, kept, &entity::MailMeta::LocalId))->RemoteId, "-4");
}

TEST_F(SyncDownlinkTest, ARebuiltMailboxLosesNothing) {
  Start("abc");
  ChangeElsewhere(1, mail::kDeleted);
  Run(SyncDownlinkMails);
  for (const Sync sync : {Sync(SyncDownlinkMails), Sync(BringIntoStep)}) {
    Show("INBOX");
    server_.Stop();
    server_.RebuildFolder(kUser, "INBOX");
    server_.Start();
    Run(sync);
    EXPECT_EQ(Stored("INBOX"), "b c");
  }
  ChangeElsewhere(1, mail::kFlagged);
  Run(SyncDownlinkMails);
  // The server's own text is the measure here, because uid 1 may belong to another mail after the
  // rebuilds.
  EXPECT_EQ(Stored("INBOX"), OnServer("INBOX"));
}

}  // namespace
}  // namespace qx
