#include "engine/care/kept_mails.h"

#include "engine/accounts/account_life_span.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "platform/files/files.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/save_mail.h"
#include "tests/engine/folders/uplink_fixture.h"
#include "tests/support/becomes.h"
#include "tests/support/test_support.h"

namespace qx {
namespace {

constexpr char kFolder[] = "&ZTZO9nux,whP3XVZ,wk-";  // "收件箱（保留）"

class KeptMailsTest : public UplinkFixture {
 protected:
  // Of an account that fetches mails by POP3.
  void Keep(int64_t account, const std::string& subject) {
    const std::string file = profile_.path() + "/" + subject + ".txt";
    test::WriteText(file, "the file of " + subject);
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = account;
    mail->meta->account_kind = entity::kPop;
    mail->meta->Mailbox = cache::GetMailboxByType(account, entity::kInbox).Id;
    mail->meta->Subject = subject;
    mail->meta->MessageId = subject + "@example.org";
    mail->meta->RemoteId = subject;
    mail->contents = {entity::CreateMailContentForAccountType(entity::kPop)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("the text of " + subject);
    mail->attachments = {entity::CreateMailAttachmentForAccountType(entity::kPop)};
    mail->attachments[0]->Name = "a.txt";
    mail->attachments[0]->Size = 10;
    mail->attachments[0]->download_path = file;
    EXPECT_TRUE(client_->OnDb([&] { return storage::SaveMail(mail); }));
  }
  // "subject: text, file" of each.
  std::string ReadKept() {
    std::string all;
    for (const entity::MailMetaPtr& mail : client_->ReadStoredMails(account_, kFolder)) {
      all += client_->OnDb([&] {
        const storage::AccountStorage* const storage = storage::GetAccountStorage(account_);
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
  AccountLifeSpan::DoRemove(old, false, [](bool) {});
  ASSERT_TRUE(test::RunUntil([&] { return !cache::GetAccount(old); }));
  TakeOverKeptMails(old, account_);
  client_->OnDb([] { return true; });
  EXPECT_EQ(ReadKept(), "") << "who knows what the server has?";

  const std::string sent = cache::GetMailboxByType(account_, entity::kSent).Id;
  ASSERT_TRUE(client_->OnDb([&] {
    storage::MailboxProvider* const mailboxes = storage::GetMailboxProvider(account_);
    return mailboxes->SetAgreedStatus("INBOX", {.complete = true}) &&
           mailboxes->SetAgreedStatus(sent, {.complete = true});
  }));
  Restart();
  EXPECT_EQ(cache::GetCacheManager()->removed_accounts().size(), 1u);
  GoOnWithKeptMails(account_);
  EXPECT_TRUE(test::RunUntil([&] { return cache::GetCacheManager()->removed_accounts().empty(); }));
  const std::string kept = ReadKept();
  EXPECT_TRUE(kept.contains("gone: the text of gone, the file of gone\n")) << kept;
  EXPECT_TRUE(kept.contains("lost: the text of lost, the file of lost\n")) << kept;
  EXPECT_FALSE(kept.contains("a: ")) << kept;
  EXPECT_EQ(cache::GetMailboxById(account_, kFolder).SyncState, entity::kNotOnServer);
}

}  // namespace
}  // namespace qx
