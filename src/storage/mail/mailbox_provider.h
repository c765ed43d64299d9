#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "entity/folder_status.h"
#include "entity/mail_address.h"
#include "entity/mailbox.h"
#include "storage/base/table.h"

namespace storage {

class AgreedStatusTable;
class BegunFolderChangeTable;
class Connection2;
class MailboxTable;
class UnwantedFolderTable;

// The folder was found to agree with its server when that answered so.
struct AgreedStatus {
  entity::FolderStatus status;
  bool complete = false;  // all its messages are stored here, too
};

// The user has renamed a folder, or deleted it.
struct BegunFolderChange {
  std::string mailbox, target;  // target "": deleted
  std::string delimiter;
};

// The rows of Mailbox of one account. QX_DB.
class MailboxProvider {
 public:
  MailboxProvider(entity::AccountKey account, Connection2* connection);
  ~MailboxProvider();
  bool Initialize();
  bool Upgrade();  // adds the local recycle bin, which early versions did not have

  bool ReadMailboxes(entity::Mailboxes* mailboxes);  // false also when there are none
  bool GetMailbox(const std::string& id, entity::Mailbox* mailbox);
  bool HasMailbox(const std::string& id);
  bool InsertMailbox(const entity::Mailbox& mailbox);  // replaces the row with this id
  bool DeleteMailbox(const std::string& id);           // its mails stay where they are

  bool UpdateDisplayName(const std::string& id, const std::string& name);
  bool UpdateMailboxPath(const std::string& old_id, const std::string& new_id, const std::string& new_parent,
                         const std::string& display_name);  // "": the name stays
  bool UpdateSyncState(const std::string& id, uint8_t state);
  bool SetRemind(const std::string& id, bool on);
  // The user has deleted it. A client that ends before that is done goes on with it
  // (engine/arrival/unwanted_folders.h), unless somebody has renamed it or made it anew.
  bool SetUnwanted(const std::string& id, bool unwanted);
  bool GetUnwanted(std::vector<std::string>* ids);

  // IMAP
  bool UpdateImapState(const std::string& id, int32_t type, bool selectable);
  bool GetUidValidity(const std::string& id, uint32_t* value);
  bool SetUidValidity(const std::string& id, uint32_t value);
  bool GetAgreedStatus(const std::string& id, AgreedStatus* agreed);  // true also when there is none
  bool SetAgreedStatus(const std::string& id, const AgreedStatus& agreed);
  // Written down before the server hears of it: whoever gets no answer finishes it with the next list of its folders.
  bool BeginFolderChange(const BegunFolderChange& change);
  bool EndFolderChange(const std::string& id);
  bool GetBegunFolderChanges(std::vector<BegunFolderChange>* changes);
  // ActiveSync
  bool GetActiveSyncKey(const std::string& id, std::string* key);
  bool UpdateActiveSyncKey(const std::string& id, const std::string& key);

 private:
  template <class... T>
  bool Update(const Columns& columns, const std::string& id, const T&... values);
  void ReadMailboxRow(const Statement& statement, entity::Mailbox* mailbox) const;

  const entity::AccountKey account_;
  const std::unique_ptr<MailboxTable> table_;
  const std::unique_ptr<AgreedStatusTable> agreed_;
  const std::unique_ptr<BegunFolderChangeTable> begun_changes_;
  const std::unique_ptr<UnwantedFolderTable> unwanted_;
  KeptStatement by_id_, sync_key_, uid_validity_, imap_state_;
};

MailboxProvider* GetMailboxProvider(int64_t account_id);  // null when the account is not loaded

}  // namespace storage
