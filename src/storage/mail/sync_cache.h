#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "entity/mailbox.h"
#include "platform/base/exit_manager.h"
#include "platform/base/weak.h"
#include "storage/mail/replay_order.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace storage {

// What the UI thread knows of an account's queue of changes: whether one is still pending, and which come next. UI
// thread. The queue itself is the SyncProvider's, which tells here what each transaction has made of it; this asks for
// changes of it, and keeps in mind what it has asked for. A change goes through three lists: writing, which has no row
// yet, written, and in progress.
class SyncCache {
 public:
  using Changes = std::vector<entity::SyncInfo>;
  explicit SyncCache(int64_t account_id) : account_id_(account_id) {}

  void Apply(const SyncRows& stored);  // by the manager only

  void AddAll(const Changes& changes);

  // The user can still take back what he did to these mails: what is queued of them stays while the answer lives.
  std::shared_ptr<const void> Hold(std::set<int64_t> mail_ids);
  void Withdraw(const Changes& moves);  // he does so; their rows go by themselves

  // The next changes of one kind, mailbox and target, `most` at most; a draft goes alone. They are in progress until
  // Remove. What waits for its mail's id, or is held, is passed over.
  void GetBatch(Changes* batch, size_t most);
  // done: the server took them or refused them for good, but for the retained ones (by LocalId), which have to be tried
  // again. Else the batch comes first again.
  void Remove(bool done, const std::map<int64_t, entity::SyncInfo>& retained = {});
  // Instead of Remove: the batch, and what else is queued for its mails, comes last.
  void Postpone();

  void GetAll(Changes* changes);  // in the order of replay
  bool Contains(uint8_t type, int64_t mail_id);
  std::vector<std::string> GetLeavingRemoteIds(const std::string& mailbox);  // deleted or moved away
  // Of these ids those whose mails are about to leave the mailbox.
  std::set<std::string> FindLeaving(const std::string& mailbox, const std::set<std::string>& remote_ids);

  // After a whole listing of a mailbox: changes that wait for an id there, while no earlier move will bring one, wait
  // for a mail that the server does not have.
  Changes FindLost(const std::string& mailbox);
  void DropLost(const std::string& mailbox);
  void DropMails(const std::vector<int64_t>& mail_ids);  // which the server has no more: what waits of their changes

  // Gets the moves and deletions that leave the queue from now on, for as long as the caller keeps it: what a server
  // has answered before them is out of date.
  std::shared_ptr<const Changes> WatchDepartures();
  std::shared_ptr<const Changes> WatchAll();  // the same with changes of every kind

  void SetChangeCallback(std::function<void()> callback) { change_callback_ = std::move(callback); }
  // Gets each batch when it has ended, done or not, in a task of its own.
  using RemovedCallback = std::function<void(bool done, const Changes& batch)>;
  void SetRemovedCallback(RemovedCallback callback) { removed_callback_ = std::move(callback); }
  void ClearRemovedCallback() { removed_callback_ = nullptr; }

 private:
  void Load(const Changes& rows);
  void ForgetIds(const std::string& mailbox);
  void CancelOpposite(ReplayOrder* queue, const entity::SyncInfo& change);
  void Write(std::map<ReplayOrder::Place, entity::SyncInfo> changes);
  void DidWrite(const std::map<ReplayOrder::Place, entity::SyncInfo>& changes,
                const std::map<ReplayOrder::Place, entity::SyncInfo>& written);
  Changes TakeInProgress();
  using Watches = std::vector<std::weak_ptr<Changes>>;
  static std::shared_ptr<const Changes> Watch(Watches* watches);
  void NoteDepartures(const Changes& batch);
  void NotifyRemoved(bool done, const Changes& batch);
  void DeleteRows(std::vector<int64_t> local_ids);
  void NotifyChange();
  bool IsHeld(int64_t mail_id) const;
  template <class Visit>
  void ForEach(Visit visit);

  const int64_t account_id_;
  ReplayOrder writing_, written_, in_progress_;
  std::set<int64_t> withdrawn_;   // rows that went while they were in progress
  std::set<int64_t> ended_;       // rows that have yet to go
  int64_t last_unstored_id_ = 0;  // see Add
  std::vector<std::weak_ptr<const std::set<int64_t>>> holds_;
  Watches departures_, endings_;
  std::function<void()> change_callback_;
  RemovedCallback removed_callback_;
  platform::WeakBinder weak_;
};

class SyncCacheManager {
 public:
  static SyncCacheManager* GetInstance() { return platform::Lazy<SyncCacheManager>::Get(); }
  std::shared_ptr<SyncCache> GetOrCreateCache(int64_t account_id);     // UI thread
  void RemoveCache(int64_t account_id) { caches_.erase(account_id); }  // its number may come back with another account
  // On QX_DB.
  static void LoadAll();
  static void Publish(int64_t account_id, SyncRows rows);  // the SyncProvider's, after each commit

 private:
  std::map<int64_t, std::shared_ptr<SyncCache>> caches_;
};

}  // namespace storage
