/*
 * Checks what becomes of mails stored for an account that is removed when another account takes
 * them over. The tests put mails straight into the old account's storage, remove that account,
 * hand its mails to a second one and read the folder 收件箱（保留） there. A mail that the new server has
 * as well must not turn up in that folder; the others must arrive with their text and file. A
 * takeover has ended when removed_accounts() in the cache is empty, so the tests wait for that.
 */
#include "engine/care/kept_mails.h"

#include "engine/accounts/account_life_span.h"
#include "engine/folders/folder_service.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/files/files.h"
#include "protocol/exchange/exchange_utils.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/exchange/strict_exchange.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

class KeptMailsTest : public UplinkFixture {
 protected:
  void Keep(int64_t account, const std::string& subject) {
    const entity::AccountKind kind = cache::GetAccountMeta(account)->type;
    const std::string file = profile_.path() + "/" + subject + ".txt";
    test::WriteText(file, "the file of " + subject);
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account;
    mail->meta->account_kind = kind;
    mail->meta->Mailbox = cache::GetMailboxByType(account, entity::kInbox).Id;
    mail->meta->Subject = subject;
    mail->meta->MessageId = subject + "@example.org";
    mail->meta->RemoteId = subject;
    mail->contents = {entity::CreateMailContentForAccountType(kind)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("the text of " + subject);
    mail->attachments = {entity::CreateMailAttachmentForAccountType(kind)};
    mail->attachments[0]->Name = "a.txt";
    mail->attachments[0]->Size = 10;
    mail->attachments[0]->download_path = file;
    EXPECT_TRUE(client_->OnDb([&] { return storage::SaveMail(mail); }));
  }
  // Returns once the folders are synced, because the test then looks up the new account's inbox by
  // its type.
  int64_t AddExchangeAccount(uint16_t port) {
    entity::AccountInfo account;
    account.meta.type = account.config.Type = entity::kActiveSync;
    account.meta.email = account.config.Email = kUser;
    const auto login = std::make_shared<entity::ActiveSyncServerConfig>();
    login->url = "http://127.0.0.1:" + std::to_string(port) + "/as";
    std::tie(login->user, login->pass, login->supported_version) = std::tuple(kUser, "secret", as::kVersion14_1);
    login->supported_command = -1;
    account.config.ActiveSyncServerConfig = login;
    const int64_t id = client_->AddAccount(std::move(account));
    const auto synced = client_->Expect<SyncFoldersCallback>();
    SyncFolders(id, 2, synced);
    synced.Wait();
    return id;
  }
  // The removal goes on after the call, so this waits until the cache has lost the account. A
  // failed ASSERT leaves just this helper, not the test that called it.
  void Remove(int64_t account) {
    AccountLifeSpan::DoRemove(account, false, [](bool) {});
    ASSERT_TRUE(test::RunUntil([&] { return !cache::GetAccount(account); }));
  }
  // Gives an empty Mailbox if no folder has that name or if several have it, so a duplicate folder
  // makes the tests fail instead of going unnoticed.
  entity::Mailbox GetFolder(int64_t account) {
    entity::Mailboxes folders = cache::GetMailboxes(account);
    std::erase_if(folders, [](const entity::Mailbox& folder) { return folder.DisplayName != "收件箱（保留）"; });
    return folders.size() == 1 ? folders[0] : entity::Mailbox();
  }
  // "subject: text, file" of each.
  std::string ReadKept(int64_t account) {
    std::string all;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account, GetFolder(account).Id)) {
      all += client_->OnDb([&] {
        const storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        std::vector<entity::MailContentPtr> texts;
        std::vector<entity::MailAttachmentPtr> files, links;
        storage->content_provider()->QueryByMailId(mail->LocalId, false, &texts);
        storage->attachment_provider()->GetAttachmentsByMailId(mail->LocalId, &files, &links);
        return mail->Subject + ": " + (texts.empty() ? "" : *texts[0]->OrigBody) + ", " +
               (files.empty() ? "" : test::ReadText(files[0]->LocalPath)) + "\n";
      });
    }
    return all;
  }
};

TEST_F(KeptMailsTest, WhatTheNewServerLacksComesAlongAndThenTheOldDataGo) {
  Start("ab");
  const int64_t old = client_->AddPOPAccount(server_, kUser, "secret");
  for (const char* subject : {"a", "gone", "lost"}) Keep(old, subject);
  Remove(old);
  TakeOverKeptMails(old, account_);
  // Does nothing itself; the round through the database gives a takeover that goes ahead too early
  // the chance to show in the next check.
  client_->OnDb([] { return true; });
  EXPECT_EQ(ReadKept(account_), "") << "who knows what the server has?";

  const std::string sent = cache::GetMailboxByType(account_, entity::kSent).Id;
  // Once both folders are marked complete, the client can tell which mails the server lacks. Until
  // then the takeover has to hold back.
  ASSERT_TRUE(client_->OnDb([&] {
    storage::MailboxProvider* const mailboxes = storage::GetMailboxProvider(account_);
    return mailboxes->SetAgreedStatus("INBOX", {.complete = true}) &&
           mailboxes->SetAgreedStatus(sent, {.complete = true});
  }));
  Restart();
  // The pending takeover has to survive the restart, or GoOnWithKeptMails would have nothing to
  // resume.
  EXPECT_EQ(cache::GetCacheManager()->removed_accounts().size(), 1u);
  GoOnWithKeptMails(account_);
  EXPECT_TRUE(test::RunUntil([&] { return cache::GetCacheManager()->removed_accounts().empty(); }));
  const std::string kept = ReadKept(account_);
  EXPECT_TRUE(kept.contains("gone: the text of gone, the file of gone\n")) << kept;
  EXPECT_TRUE(kept.contains("lost: the text of lost, the file of lost\n")) << kept;
  EXPECT_FALSE(kept.contains("a: ")) << kept;
  EXPECT_EQ(GetFolder(account_).SyncState, entity::kNotOnServer);
}

// Each of them has a and b.
TEST_F(KeptMailsTest, OtherServersAreAskedForAllTheirMailsBefore) {
  Start("ab");
  test::StrictExchange exchange;
  for (const char* const subject : {"a", "b"}) exchange.Deliver("in", MakeMessage(subject));
  // The first round takes over into a POP3 account, the second into an Exchange account, both from
  // a newly added IMAP account.
  for (const bool by_exchange : {false, true}) {
    const int64_t old = client_->AddIMAPAccount(server_, kUser, "secret");
    for (const char* subject : {"a", "gone", "lost"}) Keep(old, subject);
    Remove(old);
    const int64_t added =
        by_exchange ? AddExchangeAccount(exchange.port()) : client_->AddPOPAccount(server_, kUser, "secret");
    TakeOverKeptMails(old, added);
    EXPECT_TRUE(test::RunUntil([&] { return cache::GetCacheManager()->removed_accounts().empty(); }));
    // No step of this test lists the inbox, so finding a and b stored shows that the takeover
    // fetched them itself.
    EXPECT_EQ(Describe(client_->ReadStoredMails(added, cache::GetMailboxByType(added, entity::kInbox).Id)), "a b");
    const std::string kept = ReadKept(added);
    EXPECT_TRUE(kept.contains("gone: the text of gone, the file of gone\n")) << kept;
    EXPECT_TRUE(kept.contains("lost: the text of lost, the file of lost\n")) << kept;
    EXPECT_FALSE(kept.contains("a: ") || kept.contains("b: ")) << kept;
  }
}

}  // namespace
}  // namespace qx
