/*
 * Saves mails with SaveMail, reads them back with LoadFullMail and compares bodies, attachments
 * and the files behind them. The helpers build mails that have no local id yet; saving fills in
 * the id and the paths of the stored files, and the tests go on with those same objects to
 * replace, copy or retry. Much of it turns on who owns a file: a received one moves into the
 * store, one of the user's is copied, and a stored one goes when its mail gives it up.
 */
#include "storage/mail/save_mail.h"

#include <filesystem>

#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/account/vfs.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_text.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

class SaveMailTest : public AccountFixture {
 protected:
  // The content has to be of the type that belongs to the account's kind. The account id goes into
  // the meta because SaveMail is mostly called without a storage here and has only the mail to
  // find the account by.
  std::shared_ptr<entity::Mail> MakeMail(AccountStorage* storage, const std::string& html) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->account_id = storage->account().id;
    mail->meta->Mailbox = "INBOX";
    mail->contents = {entity::CreateMailContentForAccountType(storage->account().kind)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>(html);
    return mail;
  }
  // The id doubles as ContentId, so an attachment named "inline" is the one that 'cid:inline' in a
  // body refers to.
  entity::MailAttachmentPtr MakeAttachment(AccountStorage* storage, const std::string& id) {
    entity::MailAttachmentPtr attachment = entity::CreateMailAttachmentForAccountType(storage->account().kind);
    attachment->ContentId = attachment->Name = id;
    return attachment;
  }
};

TEST_F(SaveMailTest, AMailComesBackWhole) {
  for (const entity::AccountKind kind : kEveryAccountKind) {
    AccountStorage* storage = AddAccount(kind);
    const auto mail = MakeMail(storage, "<p>Hello <img src='cid:inline'></p>");
    mail->attachments = {MakeAttachment(storage, "inline"), MakeAttachment(storage, "listed")};
    // A file under download_path is handed over and must be gone after saving, while one under
    // LocalPath stays where it is and is only copied.
    mail->attachments[0]->download_path = folder_ / "received";
    test::WriteText(folder_ / "received", "picture");
    // A link, so that the user's own file is what counts.
    test::WriteText(folder_ / "document", "mine");
    std::filesystem::create_symlink(folder_ / "document", folder_ / "link");
    mail->attachments[1]->LocalPath = folder_ / "link";
    auto huge = std::make_shared<entity::HugeMailAttachment>();
    huge->HudgeAttachUrl = "https://example.com/file";
    mail->huge_attachments = {huge};
    ASSERT_TRUE(SaveMail(mail));
    EXPECT_FALSE(platform::PathExists(folder_ / "received"));
    // Written after saving: had the store kept a link or the path instead of a copy, the second
    // attachment would read "changed" below and not "mine".
    test::WriteText(folder_ / "document", "changed");

    const auto read = LoadFullMail(storage->account().id, mail->meta->LocalId);
    ASSERT_TRUE(read);
    EXPECT_EQ(*read->meta->Summary, "Hello");
    EXPECT_TRUE(read->meta->HasAttachments && read->meta->HugeAttachmentChecked);
    ASSERT_EQ(read->contents.size(), 1u);
    EXPECT_EQ(*read->contents[0]->OrigBody, *mail->contents[0]->OrigBody);
    ASSERT_EQ(read->attachments.size(), 2u);
    // The body refers to the first attachment by its cid, which gives type 1; the second is not
    // mentioned there and gets type 2.
    EXPECT_EQ(read->attachments[0]->AttachmentType, 1);
    EXPECT_EQ(test::ReadText(read->attachments[0]->LocalPath), "picture");
    EXPECT_EQ(read->attachments[1]->AttachmentType, 2);
    EXPECT_EQ(test::ReadText(read->attachments[1]->LocalPath), "mine");
    EXPECT_TRUE(read->attachments[1]->IsComplete());
    ASSERT_EQ(read->huge_attachments.size(), 1u);
    EXPECT_EQ(dynamic_cast<entity::HugeMailAttachment&>(*read->huge_attachments[0]).HudgeAttachUrl,
              "https://example.com/file");
    EXPECT_TRUE(LoadMailWithoutContent(storage->account().id, mail->meta->LocalId)->contents.empty());
    // The next kind of account uses the same folder, and create_symlink throws if the link is
    // already there.
    std::filesystem::remove(folder_ / "link");
  }
}

TEST_F(SaveMailTest, AStoredMailIsReplaced) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const int64_t account_id = storage->account().id;
  const auto mail = MakeMail(storage, "first");
  mail->attachments = {MakeAttachment(storage, "a"), MakeAttachment(storage, "b")};
  for (const auto& attachment : mail->attachments) {
    attachment->download_path = folder_ / attachment->Name;
    test::WriteText(attachment->download_path, attachment->Name);
  }
  ASSERT_TRUE(SaveMail(mail));
  ASSERT_TRUE(SaveMail(mail));  // the files are in the store by now
  const int64_t id = mail->meta->LocalId;
  const std::string gone = mail->attachments[0]->LocalPath;

  const auto answer = MakeMail(storage, "answer");
  answer->attachments = {MakeAttachment(storage, "a")};
  // The answer points at a file that belongs to the first mail's attachment. It needs a copy of
  // its own, as that file is deleted further down while the answer must still read "a".
  answer->attachments[0]->LocalPath = gone;
  ASSERT_TRUE(SaveMail(answer));

  // It carries the local id of the stored mail but neither contents nor attachments. Their absence
  // must not be taken as an order to delete: the subject changes and both attachments stay.
  auto headers = std::make_shared<entity::Mail>();  // of a later listing
  headers->meta = std::make_shared<entity::MailMeta>(*mail->meta);
  headers->meta->Subject = "subject";
  ASSERT_TRUE(SaveMail(headers));
  ASSERT_EQ(LoadFullMail(account_id, id)->attachments.size(), 2u);

  auto changed = LoadFullMail(account_id, id);
  // Here, unlike with the headers, the list is not empty, so it counts as the new state: "a" is
  // dropped along with its file, and "b" stays.
  changed->attachments.erase(changed->attachments.begin());
  changed->contents = MakeMail(storage, "second")->contents;
  ASSERT_TRUE(shared::ThreadManager::GetInstance()->Start());
  std::optional<bool> saved;
  shared::PostTaskForResult(
      shared::QX_DB, [&] { return SaveMail(changed); }, [&](bool result) { saved = result; });
  // The wait covers both the reply and the removal of the file, without expecting them in a
  // certain order.
  ASSERT_TRUE(test::RunUntil([&] { return saved && !platform::PathExists(gone); }));
  // Stopped before the test's own thread reads from the storage again.
  shared::ThreadManager::GetInstance()->Stop();
  EXPECT_TRUE(*saved);
  const auto read = LoadFullMail(account_id, id);
  EXPECT_EQ(read->meta->Subject, "subject");
  ASSERT_EQ(read->contents.size(), 1u);
  EXPECT_EQ(*read->contents[0]->OrigBody, "second");
  ASSERT_EQ(read->attachments.size(), 1u);
  EXPECT_EQ(test::ReadText(read->attachments[0]->LocalPath), "b");
  EXPECT_EQ(test::ReadText(LoadFullMail(account_id, answer->meta->LocalId)->attachments[0]->LocalPath), "a");
}

TEST_F(SaveMailTest, ACopyLeavesItsOriginalWhole) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const auto mail = MakeMail(storage, "text");
  mail->attachments = {MakeAttachment(storage, "a")};
  mail->attachments[0]->LocalPath = folder_ / "a";
  test::WriteText(folder_ / "a", "a");
  ASSERT_TRUE(SaveMail(mail));
  const auto copy = LoadFullMail(mail->meta->account_id, mail->meta->LocalId);
  const auto meta = std::make_shared<entity::MailMeta>(*copy->meta);
  // With id 0 the meta stands for a new mail, while the contents and attachments are still those
  // loaded from the original. Saving must give the copy its own rows and file rather than take
  // these over.
  meta->LocalId = 0;
  copy->meta = meta;
  ASSERT_TRUE(SaveMail(copy));
  for (const int64_t id : {mail->meta->LocalId, copy->meta->LocalId}) {
    const auto read = LoadFullMail(mail->meta->account_id, id);
    ASSERT_TRUE(read && read->contents.size() == 1 && read->attachments.size() == 1) << id;
    EXPECT_EQ(*read->contents[0]->OrigBody + test::ReadText(read->attachments[0]->LocalPath), "texta");
  }
  EXPECT_NE(copy->attachments[0]->LocalPath, mail->attachments[0]->LocalPath);
}

TEST_F(SaveMailTest, AMissingFileStopsOnlyWhatIsToBeSent) {
  AccountStorage* storage = AddAccount(entity::kImap);
  for (const bool to_be_sent : {false, true}) {
    const auto mail = MakeMail(storage, "text");
    if (to_be_sent) mail->meta->Mailbox = GetOutboxMailboxId(storage->account());
    mail->attachments = {MakeAttachment(storage, "a"), MakeAttachment(storage, "b")};
    mail->attachments[0]->download_path = folder_ / "received";
    mail->attachments[1]->LocalPath = folder_ / "missing";
    test::WriteText(folder_ / "received", "a");
    // An incoming mail is saved although "b" has no file. In the outbox the same gap makes the
    // whole save fail, or the mail would go out incomplete.
    EXPECT_EQ(SaveMail(mail), !to_be_sent);
    if (!to_be_sent) continue;
    // Whoever gets the ids now does not get the file, and with the missing one the mail can be saved.
    ASSERT_TRUE(SaveMail(MakeMail(storage, "other")));
    test::WriteText(folder_ / "missing", "b");
    // The failed attempt came to "a" before it met the gap at "b", yet the received file must
    // still be there for this one. The mail also needs a new id, since "other" was stored in
    // between.
    ASSERT_TRUE(SaveMail(mail));
    EXPECT_EQ(mail->meta->LocalId, storage->mailmeta_provider()->GetLastMailId());
    EXPECT_EQ(test::ReadText(mail->attachments[0]->LocalPath) + test::ReadText(mail->attachments[1]->LocalPath), "ab");
  }
}

TEST_F(SaveMailTest, ABodyThatCameLater) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const auto mail = MakeMail(storage, "");
  mail->contents.clear();
  mail->attachments = {MakeAttachment(storage, "inline")};
  ASSERT_TRUE(SaveMail(mail));
  // Without a body there was nothing to search for huge attachments, so the mark has to wait for
  // the content.
  EXPECT_FALSE(LoadFullMail(mail->meta->account_id, mail->meta->LocalId)->meta->HugeAttachmentChecked);
  mail->contents = MakeMail(storage, "<img src='cid:inline'>")->contents;
  ASSERT_TRUE(SaveAttachmentsOfMail(storage, mail));
  const auto read = LoadFullMail(mail->meta->account_id, mail->meta->LocalId);
  EXPECT_TRUE(read->meta->HugeAttachmentChecked);
  // Only the body shows that the attachment is inline, so its type has to be worked out again once
  // the body is there.
  EXPECT_EQ(read->attachments[0]->AttachmentType, 1);
}

TEST(MailTextTest, TheUsersCharsetCounts) {
  entity::MailContentPtr content = entity::CreateMailContentForAccountType(entity::kImap);
  content->OrigBody = std::make_shared<std::string>("\xC4\xE3 <b>");  // 你 in GBK
  dynamic_cast<entity::IMFMailContent&>(*content).Charset = "gbk";
  std::string text, charset;
  // No charset is passed in, so that of the content is used and handed back: the two bytes C4 E3
  // become one character. The tag stays, as only the encoding is converted.
  EXPECT_TRUE(ConvertContentToText({content}, &text, &charset));
  EXPECT_EQ(text + charset, "你 <b>gbk");
  // A charset passed in goes before the content's own "gbk", and the same two bytes are now read
  // as two characters.
  charset = "iso-8859-1";
  EXPECT_TRUE(ConvertContentToText({content}, &text, &charset));
  EXPECT_EQ(text, "Äã <b>");
  EXPECT_FALSE(ConvertContentToText({}, &text, &charset));
}

}  // namespace
}  // namespace storage
