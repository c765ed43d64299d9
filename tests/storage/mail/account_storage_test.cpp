/*
 * Checks the storage of a single mail account: which tables each kind gets, how old or damaged
 * databases are opened, and where mails end up when their mailbox is replaced or removed or they
 * are deleted. The fixture keeps the main storage open, and AddAccount makes an account with its
 * own mail.db and content.db. Tests that alter these files first close the account, work through a
 * plain connection or on the bytes, and then call Reopen. That call makes earlier storage pointers
 * invalid, so the tests carry the account id across it.
 */
#include "storage/mail/account_storage.h"

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "storage/account/vfs.h"
#include "storage/base/connection.h"
#include "storage/mail/attachment_provider.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mail_content_provider.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_tables.h"
#include "storage/mail/save_mail.h"
#include "tests/storage/mail/account_fixture.h"

namespace storage {
namespace {

class AccountStorageTest : public AccountFixture {
 protected:
  // The provider writes the new LocalId into the shared object, so it can be read after the
  // insert.
  static int64_t AddMail(AccountStorage* storage, const std::string& mailbox,
                         entity::ImportState imported = entity::kNotImported) {
    auto meta = std::make_shared<entity::MailMeta>();
    meta->Mailbox = mailbox;
    meta->Imported = imported;
    EXPECT_TRUE(storage->mailmeta_provider()->InsertMailMetas({meta}));
    return meta->LocalId;
  }
  // A missing mail gives "none" instead of an error, so that a comparison with a mailbox fails and
  // shows why. kAll is passed so that the default scope cannot hide a row.
  static std::string MailboxOf(AccountStorage* storage, int64_t mail_id) {
    entity::MailMetaPtr meta;
    return storage->mailmeta_provider()->GetMailMeta(mail_id, &meta, RowScope::kAll) ? meta->Mailbox : "none";
  }
};

// Collects the first column of the result, whatever the query selects. The order is that of the
// query, which matters where two lists are compared.
std::vector<std::string> ReadNames(Connection2* connection, const std::string& sql) {
  std::vector<std::string> names;
  ReadRows(connection->Prepare(sql).get(), [&](const Statement& row) { names.emplace_back(row.GetText(0)); });
  return names;
}

// The numbers are values of AccountKind. A kind outside of the known ones gets no storage, as 5
// shows at the end.
TEST_F(AccountStorageTest, EachKindHasItsTables) {
  for (const entity::AccountKind kind : kEveryAccountKind) {
    AccountStorage* storage = AddAccount(kind);
    ASSERT_TRUE(storage);
    EXPECT_EQ(storage->pop_uid_provider() != nullptr, kind == 3);
    EXPECT_EQ(storage->rorav_uid_provider() != nullptr, kind == 1);
    EXPECT_EQ(storage->schedule_mail_provider() != nullptr, kind != 1);
    for (const char* name : {"mail.db", "content.db"}) {
      // The mask takes off the bits for the file type; what remains must let the owner read and
      // write and nobody else.
      EXPECT_EQ(platform::GetFileInfo(storage->folder() + "/" + name)->mode & 0777, 0600u);
    }
  }
  EXPECT_FALSE(AddAccount(entity::AccountKind{5}));
}

// A database of version 2 as early clients made it becomes the same as a new one.
TEST_F(AccountStorageTest, AnOldDatabaseIsBroughtUpToDate) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const int64_t id = storage->account().id;
  const std::string path = storage->folder() + "/mail.db", content_path = storage->folder() + "/content.db";
  const std::string layout = "SELECT sql FROM sqlite_master WHERE name LIKE 'Mail%' ORDER BY name";
  const std::string columns = "SELECT name FROM pragma_table_info('MailMeta')";
  // From here a plain connection changes the file, so the storage must have let go of it.
  MainStorage::GetInstance()->CloseAccountStorage(id);
  Connection2 connection;
  ASSERT_TRUE(connection.Open(path));
  // Names and indexes are read from the new database before it is cut down; the upgraded one has
  // to match them, down to the order of the columns.
  const std::vector<std::string> new_columns = ReadNames(&connection, columns);
  const std::vector<std::string> new_indexes =
      ReadNames(&connection, "SELECT sql FROM sqlite_master WHERE type='index' AND tbl_name='MailMeta' ORDER BY name");
  ASSERT_EQ(new_columns.size(), 36u);
  // SQLite refuses to drop a column that an index uses, so the indexes go first. The one on
  // Topicid returns over that column alone, which the upgrade has to put right. The mail is
  // inserted before the columns are dropped and gets id 1.
  std::string script =
      "DROP INDEX MailMetaIndexOfImported;DROP INDEX MailMetaIndexOfTopicid;"
      "CREATE INDEX MailMetaIndexOfTopicid ON MailMeta(Topicid);PRAGMA user_version=2;"
      "INSERT INTO MailMeta(Mailbox,Subject) VALUES('INBOX','old');"
      "ALTER TABLE Mailbox DROP COLUMN ServerFlags;"
      "ALTER TABLE MailAttachment DROP COLUMN HudgeAttachUrl;"
      "ALTER TABLE MailAttachment DROP COLUMN HudgeAttachExpiredDate;";
  // Of the 36 columns those from index 29 on are dropped, seven in number, which leaves 29.
  for (size_t i = 29; i < new_columns.size(); ++i) script += "ALTER TABLE MailMeta DROP COLUMN " + new_columns[i] + ";";
  ASSERT_TRUE(connection.Execute(script));
  connection.Close();
  ASSERT_TRUE(connection.Open(content_path) && connection.Execute("ALTER TABLE MailContent DROP COLUMN CompressType"));
  connection.Close();

  storage = Reopen(id);
  ASSERT_TRUE(storage);
  entity::MailMetaPtr meta;
  ASSERT_TRUE(storage->mailmeta_provider()->GetMailMeta(1, &meta));
  EXPECT_EQ(meta->Subject, "old");
  // The script sets no received date, so the upgrade must have filled it in for the old mail.
  EXPECT_NE(meta->LocalReceivedDate, 0);
  auto content = entity::CreateMailContentForAccountType(entity::kImap);
  content->OrigBody = std::make_shared<std::string>(1000, 'x');
  // CompressType was dropped from this table above. A body of 1000 bytes can be stored, so
  // content.db was upgraded along with mail.db.
  EXPECT_TRUE(storage->content_provider()->Insert({content}));
  MainStorage::GetInstance()->CloseAccountStorage(id);
  ASSERT_TRUE(connection.Open(path));
  EXPECT_EQ(ReadNames(&connection, columns), new_columns);
  EXPECT_EQ(
      ReadNames(&connection, "SELECT sql FROM sqlite_master WHERE type='index' AND tbl_name='MailMeta' ORDER BY name"),
      new_indexes);
}

// The first step adds a mailbox to a table that has not got all of today's columns, or makes the table.
TEST_F(AccountStorageTest, ADatabaseOfTheFirstVersionGetsItsRecycleBin) {
  // The first script leaves a mailbox table without rows and without ServerFlags, the second no
  // table at all. Both run on the same account, the second on what the first round repaired.
  const std::string early[] = {"DELETE FROM Mailbox;ALTER TABLE Mailbox DROP COLUMN ServerFlags;",
                               "DROP TABLE Mailbox;"};
  int64_t id = AddAccount(entity::kImap)->account().id;
  for (const std::string& script : early) {
    // The storage is asked for again in each round, because Reopen has closed the one used before.
    const std::string path = GetAccountStorage(id)->folder() + "/mail.db";
    MainStorage::GetInstance()->CloseAccountStorage(id);
    Connection2 connection;
    ASSERT_TRUE(connection.Open(path) &&
                connection.Execute(script + "DROP TABLE MailMeta;DROP TABLE MailAttachment;PRAGMA user_version=1"));
    connection.Close();
    ASSERT_TRUE(connection.Open(platform::FolderOf(path) + "/content.db") &&
                connection.Execute("DROP TABLE MailContent"));
    connection.Close();

    AccountStorage* storage = Reopen(id);
    ASSERT_TRUE(storage) << script;
    entity::Mailbox bin;
    EXPECT_TRUE(storage->mailbox_provider()->GetMailbox(GetLocalRecycleMailboxId(storage->account()), &bin));
    EXPECT_EQ(bin.Type, -22);
    // Succeeds if ServerFlags is there again. The id "a" can be used in both rounds, since the
    // second script drops the table with its rows.
    EXPECT_TRUE(storage->mailbox_provider()->InsertMailbox({.Id = "a", .ServerFlags = 1}));
  }
}

TEST_F(AccountStorageTest, ADamagedDatabaseStaysForItsRescue) {
  AccountStorage* storage = AddAccount(entity::kImap);
  const int64_t id = storage->account().id;
  const std::string folder = storage->folder();
  MainStorage::GetInstance()->CloseAccountStorage(id);
  for (const char* name : {"/content.db", "/mail.db"}) {
    // 8192 bytes of x lack the header of an SQLite file, so this cannot be taken for a database
    // with a few bad pages.
    const std::string good = test::ReadText(folder + name), bad(8192, 'x');
    test::WriteText(folder + name, bad);
    EXPECT_FALSE(Reopen(id)) << name;
    // Opening must fail without touching the file: replacing it by an empty database would destroy
    // what a rescue could still read. Once the good bytes are back, the account opens as before.
    EXPECT_EQ(test::ReadText(folder + name), bad);
    test::WriteText(folder + name, good);
    EXPECT_TRUE(Reopen(id)) << name;
  }
  entity::AccountConfig config;
  EXPECT_TRUE(ReadAccount(folder, &config));
  EXPECT_EQ(config.Email, "li2@example.com");
  // The parent folder holds no mail.db. Reading an account there fails and must not create the
  // file, as opening a database for writing would.
  EXPECT_FALSE(ReadAccount(folder_.path(), &config));
  EXPECT_FALSE(platform::PathExists(folder_ / "mail.db"));
}

// The quote in "it's" breaks any statement that pastes the id into its text unescaped. The
// ordinary mail moves to the recycle bin, the one that is not reconciled stays, and so the mailbox
// stays too, marked as not on the server.
TEST_F(AccountStorageTest, AMailboxThatTheServerRemoved) {
  for (const entity::AccountKind kind : kEveryAccountKind) {
    AccountStorage* storage = AddAccount(kind);
    const std::string bin = GetLocalRecycleMailboxId(storage->account());
    const entity::Mailbox mailbox{.account_kind = kind, .Id = "it's", .SyncState = entity::kOnServer};
    entity::Mailbox found;
    ASSERT_TRUE(storage->mailbox_provider()->InsertMailbox(mailbox));
    const int64_t imported = AddMail(storage, "it's", entity::kNotReconciled), ordinary = AddMail(storage, "it's");
    EXPECT_TRUE(storage->RemoveMailbox(mailbox));
    EXPECT_EQ(MailboxOf(storage, ordinary), bin);
    EXPECT_EQ(MailboxOf(storage, imported), "it's");
    EXPECT_TRUE(storage->mailbox_provider()->GetMailbox("it's", &found));
    EXPECT_EQ(found.SyncState, entity::kNotOnServer);
  }
}

TEST_F(AccountStorageTest, MailsOfReplacedAndDeletedMailboxes) {
  AccountStorage* storage = AddAccount(entity::kImap);
  MailboxProvider* mailboxes = storage->mailbox_provider();
  ASSERT_TRUE(mailboxes->InsertMailbox({.Id = "a"}));
  const int64_t mail = AddMail(storage, "a");
  // The ids differ in case alone, so the lookup of "a" fails afterwards only if ids are compared
  // exactly. The mail follows to the new id.
  EXPECT_TRUE(storage->ReplaceMailbox("a", {.Id = "A"}));
  EXPECT_FALSE(mailboxes->HasMailbox("a"));
  EXPECT_EQ(MailboxOf(storage, mail), "A");
  std::vector<int64_t> mails;
  EXPECT_TRUE(storage->mailmeta_provider()->GetMailIdsByImported(2, "A", &mails));
  EXPECT_EQ(mails, std::vector{mail});
  EXPECT_TRUE(storage->MarkMailboxesRetained({"A"}, true));
  // An empty mailbox name sets no limit, so the mail in A is found. Before the marking it was
  // listed under 2, now under 3.
  EXPECT_TRUE(storage->mailmeta_provider()->GetMailIdsByImported(3, "", &mails));
  EXPECT_EQ(mails, std::vector{mail});
  // Deleting the mailbox does not delete its mail, which goes to the recycle bin.
  EXPECT_TRUE(storage->DeleteLocalMailbox("A"));
  EXPECT_EQ(MailboxOf(storage, mail), GetLocalRecycleMailboxId(storage->account()));
  EXPECT_FALSE(mailboxes->HasMailbox("A"));
}

TEST_F(AccountStorageTest, DeletedForGood) {
  AccountStorage* storage = AddAccount(entity::kPop);
  const std::string bin = GetLocalRecycleMailboxId(storage->account());
  // Stores a mail with a row in each table that cleaning has to reach: content, attachment and
  // send state. The file is written anew for each mail before SaveMail, because the attachment
  // names it as its download_path.
  const auto save = [&](const std::string& mailbox) {
    auto mail = std::make_shared<entity::Mail>();
    mail->meta = std::make_shared<entity::MailMeta>();
    mail->meta->Mailbox = mailbox;
    mail->contents = {entity::CreateMailContentForAccountType(entity::kPop)};
    mail->contents[0]->OrigBody = std::make_shared<std::string>("text");
    mail->attachments = {entity::CreateMailAttachmentForAccountType(entity::kPop)};
    mail->attachments[0]->download_path = folder_ / "received";
    test::WriteText(folder_ / "received", "file");
    EXPECT_TRUE(SaveMail(storage, mail));
    EXPECT_TRUE(storage->property_provider()->SetSendState(mail->meta->LocalId, 1));
    return mail->meta->LocalId;
  };
  const int64_t kept = save("1"), deleted = save("1"), recycled = save("1");
  ASSERT_TRUE(storage->DeleteMail(deleted) && storage->RecycleMails({recycled}));
  std::vector<std::string> files;
  int count = 0;
  // Without a mailbox the step refuses, rather than cleaning more than was meant.
  EXPECT_FALSE(storage->CleanTrashStep1("", &count, &files));
  ASSERT_TRUE(storage->CleanTrashStep1(bin, &count, &files));
  EXPECT_EQ(count, 1);
  ASSERT_EQ(files.size(), 1u);
  // The first step lists the file and leaves it on disk, so it can still be read here.
  EXPECT_EQ(test::ReadText(files[0]), "file");
  ASSERT_TRUE(storage->CleanTrashStep2());
  // After the second step nothing is left to clean. The same variables are passed again, so the
  // call has to reset the count and empty the list instead of adding to them.
  ASSERT_TRUE(storage->CleanTrashStep1(bin, &count, &files));
  EXPECT_TRUE(count == 0 && files.empty());

  for (const int64_t id : {kept, deleted, recycled}) {
    std::vector<entity::MailContentPtr> contents;
    std::vector<entity::MailAttachmentPtr> attachments, huge;
    int64_t state = 0;
    storage->content_provider()->QueryByMailId(id, false, &contents);
    storage->attachment_provider()->GetAttachmentsByMailId(id, &attachments, &huge);
    // The comparison yields 1 for the kept mail and 0 for the others, which is the number of rows
    // expected. Both ways of deleting must leave nothing behind, and the kept mail must lose
    // nothing.
    EXPECT_EQ(contents.size(), id == kept);
    EXPECT_EQ(attachments.size(), id == kept);
    EXPECT_EQ(storage->property_provider()->GetSendState(id, &state), id == kept);
  }
  MainStorage::GetInstance()->CloseAccountStorage(storage->account().id);
}

}  // namespace
}  // namespace storage
