#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "entity/account.h"
#include "entity/mailbox.h"
#include "platform/files/file_lock.h"
#include "storage/base/single_thread_storage.h"

namespace storage {

class AccountConfigProvider;
class AttachmentProvider;
class AutomatorProvider;
class CalendarReplyProvider;
class MailboxProvider;
class MailContentProvider;
class MailMetaProvider;
class MailPropertyProvider;
class PopUidProvider;
class RoravUidProvider;
class ScheduleMailProvider;
class SearchProvider;
class SyncProvider;
class Vfs;

// Everything that is kept of one account: mail.db, content.db with the bodies (attached to it, so that one transaction
// covers both), and the files of attachments. QX_DB.
class AccountStorage final : public SingleThreadStorage {
 public:
  AccountStorage(entity::AccountKey account, std::string folder);
  ~AccountStorage();
  bool Initialize();  // false: the account cannot be used; its files are as they were

  const entity::AccountKey& account() const { return account_; }
  const std::string& folder() const { return folder_; }

  AccountConfigProvider* config_provider() const { return config_provider_.get(); }
  MailboxProvider* mailbox_provider() const { return mailbox_provider_.get(); }
  MailMetaProvider* mailmeta_provider() const { return mailmeta_provider_.get(); }
  MailContentProvider* content_provider() const { return content_provider_.get(); }
  AttachmentProvider* attachment_provider() const { return attachment_provider_.get(); }
  CalendarReplyProvider* calendar_reply_provider() const { return calendar_reply_provider_.get(); }
  SyncProvider* sync_provider() const { return sync_provider_.get(); }
  SearchProvider* search_provider() const { return search_provider_.get(); }
  MailPropertyProvider* property_provider() const { return property_provider_.get(); }
  AutomatorProvider* automator_provider() const { return automator_provider_.get(); }
  // Null for the other kinds of account.
  PopUidProvider* pop_uid_provider() const { return pop_uid_provider_.get(); }                    // POP3
  RoravUidProvider* rorav_uid_provider() const { return rorav_uid_provider_.get(); }              // webmail
  ScheduleMailProvider* schedule_mail_provider() const { return schedule_mail_provider_.get(); }  // all but webmail
  Vfs* vfs() const { return vfs_.get(); }

  // Each in one transaction.
  // The server has it no more. Imported mail that it holds stays, and then the mailbox does.
  bool RemoveMailbox(const entity::Mailbox& mailbox);
  // All mails move into the new one, as imported ones that have yet to be reconciled with the server.
  bool ReplaceMailbox(const std::string& old_mailbox, const entity::Mailbox& new_mailbox);
  // IMAP: a mailbox has another path, and so has each below it. Mails and queued changes go with them. `renamed` gets
  // the old id and the new record of each; none when the mailbox is not there any more.
  using RenamedMailboxes = std::vector<std::pair<std::string, entity::Mailbox>>;
  bool RenameMailbox(const std::string& old_id, const entity::Mailbox& new_mailbox, char delimiter,
                     RenamedMailboxes* renamed);
  bool DeleteLocalMailbox(const std::string& mailbox);  // its mails go into the local recycle bin
  bool RecycleMailboxMails(const std::string& mailbox);
  bool RecycleMails(const std::vector<int64_t>& mail_ids);
  // They are on the server now. mails_too: and their mails have nothing to upload.
  bool MarkMailboxesRetained(const std::vector<std::string>& mailboxes, bool mails_too);
  bool DeleteMail(int64_t mail_id);  // for good, with its files

  // Deletes mails of the recycle bin for good, in steps, because deleting many files takes long: the first notes some
  // mails and tells their number and files, the caller deletes those, the second deletes the rows. So no file stays
  // behind. Repeat it until there are none. A mail of which the server has yet to learn something stays: when it is
  // listed once more, it is recognised by its row.
  bool CleanTrashStep1(const std::string& mailbox, int* count, std::vector<std::string>* files);
  bool CleanTrashStep2();

 private:
  bool OpenDatabases();
  bool InitializeProviders();
  void CleanupTmp();
  void Close();
  bool RemoveWebmailUids();
  std::string TrashTable() const;

  void GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) override;
  bool Upgrade20To21();
  bool Upgrade21To23();
  bool Upgrade23To24();
  bool Upgrade24To35();
  bool Upgrade35To36();
  bool Upgrade36To37();
  bool Upgrade37To42();
  bool Upgrade42To43();
  bool Upgrade43To46();

  const entity::AccountKey account_;
  const std::string folder_;
  platform::FileLock folder_lock_;  // other clients may know the folder, too: it may lie in the data of one of them
  std::unique_ptr<AccountConfigProvider> config_provider_;
  std::unique_ptr<MailboxProvider> mailbox_provider_;
  std::unique_ptr<MailMetaProvider> mailmeta_provider_;
  std::unique_ptr<PopUidProvider> pop_uid_provider_;
  std::unique_ptr<AttachmentProvider> attachment_provider_;
  std::unique_ptr<MailContentProvider> content_provider_;
  std::unique_ptr<CalendarReplyProvider> calendar_reply_provider_;
  std::unique_ptr<SyncProvider> sync_provider_;
  std::unique_ptr<SearchProvider> search_provider_;
  std::unique_ptr<MailPropertyProvider> property_provider_;
  std::unique_ptr<AutomatorProvider> automator_provider_;
  std::unique_ptr<RoravUidProvider> rorav_uid_provider_;
  std::unique_ptr<ScheduleMailProvider> schedule_mail_provider_;
  std::unique_ptr<Vfs> vfs_;
};

// The accounts that are loaded, by id. MainStorage alone changes them. QX_DB.
using LoadedAccounts = std::map<int64_t, std::unique_ptr<AccountStorage>>;
LoadedAccounts& GetLoadedAccounts();
AccountStorage* GetAccountStorage(int64_t account_id);  // null: not loaded

// The settings that lie in a folder, without loading the account. False: there are none.
bool ReadAccount(const std::string& folder, entity::AccountConfig* config);

}  // namespace storage
