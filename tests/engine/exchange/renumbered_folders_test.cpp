/*
 * Checks what TakeNewFolderIds does to stored folders and mails when the server gives the same
 * folders other ids. Folders and one mail in each are stored, a new folder list is handed over,
 * and each mail is then looked up by its LocalId, which does not change.
 */
#include "engine/exchange/renumbered_folders.h"

#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "tests/storage/mail/account_fixture.h"

namespace qx {
namespace {

class RenumberedFoldersTest : public storage::AccountFixture {
 protected:
  void SetUp() override {
    AccountFixture::SetUp();
    storage_ = AddAccount(entity::kActiveSync);
  }
  static entity::Mailbox Folder(const std::string& id, const std::string& name, const std::string& parent = "",
                                entity::MailboxType type = entity::kUserFolder) {
    // The key "7" stands for a folder that has been synced, so that a reset to "0" can be seen.
    return {.account_kind = entity::kActiveSync,
            .Id = id,
            .Parent = parent,
            .DisplayName = name,
            .Type = type,
            .SyncState = entity::kOnServer,
            .ActiveSyncKey = "7"};
  }
  using Place = std::pair<std::string, std::string>;  // the folder, and the id there
  // An empty pair means that the mail is no longer stored.
  Place PlaceOf(int64_t mail) {
    entity::MailMetaPtr stored;
    EXPECT_TRUE(storage_->mailmeta_provider()->GetMailMeta(mail, &stored));
    return stored ? Place(stored->Mailbox, stored->RemoteId) : Place();
  }
  int64_t AddMail(const std::string& mailbox, const std::string& remote_id) {
    const auto mail = std::make_shared<entity::MailMeta>();
    mail->Mailbox = mailbox;
    mail->RemoteId = remote_id;
    EXPECT_TRUE(storage_->mailmeta_provider()->InsertMailMetas({mail}));
    // The insert has filled in the LocalId.
    return mail->LocalId;
  }

  storage::AccountStorage* storage_ = nullptr;
};

TEST_F(RenumberedFoldersTest, MailsGoWithTheirFolders) {
  const entity::Mailboxes before = {Folder("1", "Inbox", "", entity::kInbox),
                                    Folder("2", "Drafts", "", entity::kDrafts), Folder("3", "Work"),
                                    Folder("4", "Old", "3"), Folder("5", "Gone")};
  std::vector<int64_t> mails;
  for (const entity::Mailbox& mailbox : before) {
    ASSERT_TRUE(storage_->mailbox_provider()->InsertMailbox(mailbox));
    mails.push_back(AddMail(mailbox.Id, mailbox.Type == entity::kDrafts ? entity::kToBeUploaded : "1"));
  }
  storage::AccountStorage::RenamedMailboxes renamed;
  // The same ids again, with two folders left out: nothing counts as renamed.
  EXPECT_TRUE(TakeNewFolderIds(storage_, {before[0], before[1], before[2]}, &renamed));
  EXPECT_TRUE(renamed.empty());

  // The other way round, and one has the id of the one that is gone.
  const entity::Mailboxes after = {Folder("2", "收件箱", "", entity::kInbox),
                                   Folder("1", "草稿箱", "", entity::kDrafts), Folder("5", "Work"),
                                   Folder("3", "Old", "5")};
  EXPECT_TRUE(TakeNewFolderIds(storage_, after, &renamed));
  // Ids of mails were valid only under the old folder id, so they are marked as lost. The draft
  // that waits for its upload had none and keeps its mark.
  EXPECT_EQ(PlaceOf(mails[0]), Place("2", entity::kIdLost));
  EXPECT_EQ(PlaceOf(mails[1]), Place("1", entity::kToBeUploaded));
  EXPECT_EQ(PlaceOf(mails[2]), Place("5", entity::kIdLost));
  EXPECT_EQ(PlaceOf(mails[3]), Place("3", entity::kIdLost));
  std::string key;
  EXPECT_TRUE(storage_->mailbox_provider()->GetActiveSyncKey("5", &key));
  // "0" makes the next sync of the folder start from the beginning.
  EXPECT_EQ(key, "0");
  entity::Mailbox gone;
  // "Gone" had to give up the id 5; its new one is found through its mail.
  EXPECT_TRUE(storage_->mailbox_provider()->GetMailbox(PlaceOf(mails[4]).first, &gone));
  EXPECT_EQ(gone.DisplayName, "Gone");
}

}  // namespace
}  // namespace qx
