#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mail_address.h"
#include "entity/mailbox.h"
#include "entity/mailbox_renames.h"
#include "storage/base/table.h"

namespace storage {

class AccountStorage;
class BegunMoveTable;
class Connection2;
class LongChanges;
class SyncTable;
struct ServerPlace;

// The rows of the queue that a transaction has touched, as they are after it.
struct SyncRows {
  std::vector<entity::SyncInfo> rows;  // in queue order
  std::vector<int64_t> gone;
  std::vector<std::string> rebuilt_mailboxes;  // whose ids are void
  bool all = false;                            // there are no others: the account was opened
};

// The queue of local changes that the server has yet to learn. QX_DB owns it. Whatever a transaction does to it here is
// told to the UI thread by itself, before the transaction's own answer: see SyncCache.
class SyncProvider {
 public:
  SyncProvider(AccountStorage* storage, Connection2* connection);  // the storage owns this
  ~SyncProvider();
  bool Initialize();

  void PublishAll();  // when the account is opened, and when somebody gives up what he has inserted untold

  bool ReadAll(std::vector<entity::SyncInfo>* changes);  // in queue order
  bool ReadByMail(int64_t mail_id, std::vector<entity::SyncInfo>* changes);
  // Each sets LocalId. A change that waits for its mail's id ("-1") gets it when it is known by now.
  bool Insert(entity::SyncInfo* change);
  bool AddSyncInfo(entity::SyncInfo* change);  // takes out the mail's queued change to the contrary
  // One that the caller carries out himself and removes then. Listings know it; the queue takes it over with the next
  // PublishAll.
  bool InsertUntold(entity::SyncInfo* change);
  bool RemoveSyncInfos(const std::vector<int64_t>& local_ids);
  // Before the server hears of a move: keeps the target's UIDVALIDITY and next UID until the move leaves the queue.
  // When it was begun before, the values of then come back.
  bool BeginMove(const entity::SyncInfo& move, uint32_t* uid_validity, uint32_t* uid_next, bool* begun_before);

  // Change the mail and queue the change, both or nothing: no listing comes between.
  bool ApplyAndQueue(const entity::Mailboxes& mailboxes, entity::SyncInfo* change);
  bool ApplyAndQueueAll(std::vector<entity::SyncInfo>* changes);
  // For mails of which the server learns nothing.
  bool ApplyAll(const std::vector<entity::SyncInfo>& changes);
  // What the user did in the mailbox, before it was listed whole, to mails that turn out to be only here: the server
  // gets those that he moved. mail_ids: whose changes wait in vain for an id.
  bool UploadStrandedMails(const std::string& mailbox, const std::vector<int64_t>& mail_ids);

  LongChanges* long_changes() const { return long_changes_.get(); }  // what is not queued yet

  bool RenameMailbox(const std::string& old_id, const std::string& new_id);
  std::string GetPresentMailbox(const std::string& id) const;  // of one that may have been renamed since

  // See server_ids.h.
  bool UpdatePlace(const entity::SyncInfo& change);  // mailboxes and id, in its row
  bool SetRemoteId(const ServerPlace& place);
  bool ForgetRemoteIds(const std::string& mailbox);

 private:
  bool MakeId(int64_t* id);
  void Touch(int64_t local_id);
  bool TouchWhere(const std::string& where, const std::string& value);
  bool TouchByMail(int64_t mail_id, entity::SyncType type);
  void ScheduleToPublish();
  void Publish(bool committed);
  bool ReadChanges(Statement* statement, std::vector<entity::SyncInfo>* changes);
  bool Read(const std::string& where, int64_t value, std::vector<entity::SyncInfo>* changes);
  bool PrepareWebmail(const entity::Mailboxes& mailboxes, const entity::SyncInfo& change);
  bool ReadStoredId(const entity::SyncInfo& change, std::string* remote_id);
  void TakePresentMailboxes(entity::SyncInfo* change) const;
  void UpdateToRow(entity::SyncInfo* change);
  bool NoteSorting(int64_t mail_id);
  bool ApplyToMail(const entity::Mailboxes& mailboxes, const entity::SyncInfo& change);
  bool IsOnlyHere(const entity::Mailboxes& mailboxes, int64_t mail_id);
  bool IsListedWhole(const entity::Mailboxes& mailboxes, const std::string& id);
  bool MoveMailOnlyHere(const entity::Mailboxes& mailboxes, const entity::SyncInfo& move);
  bool ApplyAndInsert(const entity::Mailboxes& mailboxes, entity::SyncInfo* change);

  AccountStorage* const storage_;
  Connection2* const connection_;
  const std::unique_ptr<SyncTable> table_;
  const std::unique_ptr<BegunMoveTable> begun_moves_;
  const std::unique_ptr<LongChanges> long_changes_;
  KeptStatement insert_;
  entity::MailboxRenames renames_;
  int64_t last_id_ = 0;  // an id is never used again: the UI thread may still speak of its old change
  std::set<int64_t> touched_;
  std::vector<std::string> rebuilt_mailboxes_;
  bool publishes_ = false;
};

SyncProvider* GetSyncProvider(int64_t account_id);  // null when the account is not loaded

entity::SyncType OppositeOf(entity::SyncType type);  // star and unstar, read and unread; 0: none
// False: the server has nothing of the mail that could change.
bool IsReplayable(const entity::SyncInfo& change);

// A move that the server refused, seen by the later changes of that mail: they must speak of where the mail still is.
class RefusedMove {
 public:
  explicit RefusedMove(const entity::SyncInfo& move) : move_(move), believed_(move.MailboxDest) {}
  // In queue order.
  enum Result { kKept, kCorrected, kNeedless };  // needless: moves the mail back to where it never left
  Result Correct(entity::SyncInfo* change);
  // Where the client believes the mail to be. "": a later change takes it elsewhere.
  const std::string& believed_mailbox() const { return believed_; }

 private:
  const entity::SyncInfo& move_;
  std::string believed_;
};

// Changes that are about to be queued.
entity::SyncInfo MakeMoveSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, const std::string& target);
entity::SyncInfo MakeReadSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, bool read);
entity::SyncInfo MakeStarSyncInfo(const entity::AccountKey& account, int64_t mail_id, const std::string& remote_id,
                                  const std::string& mailbox, bool starred);

}  // namespace storage
