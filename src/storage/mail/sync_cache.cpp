/*
 * Keeps for the UI thread an ordered picture of an account's queued changes and moves each change
 * through it. AddAll puts a change into writing_ and posts it to the database thread; its row
 * comes back through SyncCacheManager::Publish and Apply into written_; GetBatch takes it into
 * in_progress_, and Remove or Postpone ends the batch. The database answers late, so ended_ holds
 * ids whose rows are still to be deleted and withdrawn_ those whose rows went while the server was
 * working on them. GetBatch gives no new batch before the last one was ended.
 */
#include "storage/mail/sync_cache.h"

#include "entity/mail_meta.h"
#include "shared/thread_manager.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/server_changes.h"
#include "storage/mail/sync_provider.h"

namespace storage {
namespace {

// The target counts for moves only: in another kind of change MailboxDest may hold something else,
// such as the mailbox that an upload falls back to.
bool IsSameBatch(const entity::SyncInfo& a, const entity::SyncInfo& b) {
  return a.Type == b.Type && a.Mailbox == b.Mailbox && (a.Type != entity::kMoveMail || a.MailboxDest == b.MailboxDest);
}

// A draft is uploaded whatever its last copy on the server is.
bool IsWaiting(const entity::SyncInfo& change) {
  return change.RemoteId == entity::kIdOnItsWay && change.Type != entity::kSaveDraft;
}

using Written = std::map<ReplayOrder::Place, entity::SyncInfo>;

// On QX_DB. What is left out has nothing to do on the server, which does not know the mailbox, say; what could not be
// stored stays queued in memory.
Written WriteChanges(int64_t account_id, Written changes) {
  // Without a storage the changes go back as they came, still with negative ids, and DidWrite
  // keeps them in memory.
  const AccountStorage* const storage = GetAccountStorage(account_id);
  if (!storage) return changes;
  SyncProvider* const sync_provider = storage->sync_provider();
  const ServerChanges server(storage);
  SyncCache::Changes local, list;
  // These are applied to the stored mails but get no row. Being absent from the result tells
  // DidWrite that nothing is left to do.
  std::erase_if(changes, [&](const auto& entry) {
    const bool is_local = !server.Contains(entry.second);
    if (is_local) local.push_back(entry.second);
    return is_local;
  });
  if (!local.empty()) sync_provider->ApplyAll(local);
  for (const auto& [place, change] : changes) list.push_back(change);
  // The list was filled in the order of the map, so walking both in step gives each place its own
  // change back, now with its LocalId. On failure the list is not used and the negative ids
  // remain.
  if (sync_provider->ApplyAndQueueAll(&list)) {
    auto next = list.begin();
    for (auto& [place, change] : changes) change = std::move(*next++);
  }
  // ApplyAndQueueAll empties the RemoteId of a change that needs no replay. It was applied without
  // a row and must not look like one that failed to be stored.
  std::erase_if(changes, [](const auto& entry) { return !IsReplayable(entry.second); });
  return changes;
}

}  // namespace

void SyncCache::NotifyChange() {
  if (change_callback_) change_callback_();
}

// Visits in the order of replay: what is with the server, then what has a row, then what is still
// being written. FindLost depends on this order.
template <class Visit>
void SyncCache::ForEach(Visit visit) {
  for (ReplayOrder* queue : {&in_progress_, &written_, &writing_}) {
    for (auto& [place, change] : *queue) visit(change);
  }
}

// Takes over what a transaction has made of the rows. A row that is known is replaced where it
// stands, so it keeps its place in the order; an unknown one goes to the end.
void SyncCache::Apply(const SyncRows& stored) {
  if (stored.all) return Load(stored.rows);
  bool has_more_to_do = false;
  for (const entity::SyncInfo& row : stored.rows) {
    // The deletion of this row has been asked for but may not have run yet. Taking the row in
    // again would replay a change that has ended.
    if (ended_.contains(row.LocalId)) continue;
    if (const auto taken = in_progress_.FindRow(row.LocalId); taken != in_progress_.end()) {
      taken->second = row;
    } else if (const auto known = written_.FindRow(row.LocalId); known != written_.end()) {
      // A known row gives new work only when its id has arrived, say when RemoteId goes from
      // kIdOnItsWay to "812": GetBatch passed over it before.
      has_more_to_do |= IsWaiting(known->second) && !IsWaiting(row);
      known->second = row;
    } else {
      has_more_to_do = true;
      written_.PushBack(row);
    }
  }
  for (const int64_t id : stored.gone) {
    ended_.erase(id);
    if (const auto known = written_.FindRow(id); known != written_.end()) written_.Take(known->first);
    // The batch is already out and can't be shortened. Noting the id keeps Remove and Postpone
    // from queueing again a change that has no row.
    if (in_progress_.FindRow(id) != in_progress_.end()) withdrawn_.insert(id);
  }
  for (const std::string& mailbox : stored.rebuilt_mailboxes) ForgetIds(mailbox);
  if (has_more_to_do) NotifyChange();
}

// Of an account that was closed and opened again some may be known. What has no row comes last.
void SyncCache::Load(const Changes& rows) {
  std::set<int64_t> stored;
  for (const entity::SyncInfo& row : rows) stored.insert(row.LocalId);
  std::erase_if(ended_, [&](int64_t id) { return !stored.contains(id); });  // the ids may be used again
  // Only positive ids are compared, since a change without a row can't be missing from the table.
  for (const auto& [place, change] : in_progress_) {
    if (change.LocalId > 0 && !stored.contains(change.LocalId)) withdrawn_.insert(change.LocalId);
  }
  // Drops what had a row and keeps the unstored. The iterator moves on before Take, which removes
  // the entry it stood on.
  for (auto next = written_.begin(); next != written_.end();) {
    const auto [place, change] = *next++;
    if (change.LocalId > 0) written_.Take(place);
  }
  // Going backwards with PushFront keeps the order and puts the rows before the unstored: with
  // rows 5, 6, 7 and an unstored -1 the list becomes 5, 6, 7, -1.
  for (auto row = rows.rbegin(); row != rows.rend(); ++row) {
    const bool is_known = ended_.contains(row->LocalId) || in_progress_.FindRow(row->LocalId) != in_progress_.end();
    if (!is_known) written_.PushFront(*row);
  }
}

// Of changes for which there was no room in the database.
void SyncCache::ForgetIds(const std::string& mailbox) {
  // Stored changes need nothing here, for their rows arrive with the new RemoteId. An unstored one
  // would otherwise go out with a void id; now it waits.
  for (auto& [place, change] : written_) {
    if (change.LocalId < 0 && change.Mailbox == mailbox && IsValidRemoteId(change.RemoteId)) {
      change.RemoteId = entity::kIdOnItsWay;
    }
  }
}

// A change drops its opposite from the lists that have not been sent, but is itself still queued:
// the server may have had an earlier state. What is in progress is left alone, as it may have been
// carried out already.
void SyncCache::AddAll(const Changes& changes) {
  std::map<ReplayOrder::Place, entity::SyncInfo> added;
  for (entity::SyncInfo change : changes) {
    CancelOpposite(&written_, change);
    CancelOpposite(&writing_, change);
    // Until it has a row, and for ever when the database fails, an id of its own names it: Remove goes by ids.
    change.LocalId = --last_unstored_id_;
    added.emplace(writing_.PushBack(change), change);
  }
  if (!added.empty()) Write(std::move(added));
}

// The stored row goes when the new one is written.
void SyncCache::CancelOpposite(ReplayOrder* queue, const entity::SyncInfo& change) {
  const uint8_t opposite = OppositeOf(change.Type);
  if (opposite == 0) return;
  // The mailbox has to match as well, so a change that was made before a move is not cancelled by
  // one made after it.
  const auto found = queue->Find(opposite, change.MailId, &change.Mailbox);
  if (found == queue->end()) return;
  if (found->second.LocalId > 0) ended_.insert(found->second.LocalId);
  queue->Take(found->first);
}

// The places travel with the changes to the database thread and back, and by them DidWrite finds
// the entries again. If the task can't be posted, the changes pass as their own result and stay in
// memory with their negative ids.
void SyncCache::Write(std::map<ReplayOrder::Place, entity::SyncInfo> changes) {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_id_, changes] { return WriteChanges(id, changes); },
      weak_.Bind([this, changes](const Written& written) { DidWrite(changes, written); }));
  if (!posted) DidWrite(changes, changes);
}

// Ends the stay in writing_. A place missing from `written` has nothing to do on the server, a
// negative id means that storing failed, and a positive one that Publish has posted the row before
// this answer.
void SyncCache::DidWrite(const std::map<ReplayOrder::Place, entity::SyncInfo>& changes,
                         const std::map<ReplayOrder::Place, entity::SyncInfo>& written) {
  for (const auto& [place, change] : changes) {
    const std::optional<entity::SyncInfo> current = writing_.Take(place);  // none: cancelled meanwhile
    const auto stored = written.find(place);
    if (!current || stored == written.end()) continue;
    if (stored->second.LocalId < 0) written_.PushBack(stored->second);  // else its row is known by now
  }
  NotifyChange();
}

// The cache keeps only a weak reference, so the hold ends with the caller's last pointer. That may
// happen on another thread, hence the posted task; by the time it runs the hold has expired and
// GetBatch can take the mails.
std::shared_ptr<const void> SyncCache::Hold(std::set<int64_t> mail_ids) {
  std::erase_if(holds_, [](const auto& hold) { return hold.expired(); });
  const std::function<void()> release = weak_.Bind([this] { NotifyChange(); });
  const std::shared_ptr<const std::set<int64_t>> held(new std::set(std::move(mail_ids)),
                                                      [release](const std::set<int64_t>* ids) {
                                                        delete ids;
                                                        shared::PostTaskToMain(release);
                                                      });
  holds_.push_back(held);
  return held;
}

bool SyncCache::IsHeld(int64_t mail_id) const {
  return std::ranges::any_of(holds_, [mail_id](const auto& hold) {
    const auto held = hold.lock();
    return held && held->contains(mail_id);
  });
}

// Of several moves of a mail to the same target only the last is taken back. writing_ is searched
// first because its changes are the later ones; written_ is tried only when nothing was found
// there.
void SyncCache::Withdraw(const Changes& moves) {
  const auto take_last = [](ReplayOrder* queue, const entity::SyncInfo& move) {
    ReplayOrder::Iterator last = queue->end();
    queue->ForMail(move.MailId, [&](ReplayOrder::Iterator entry) {
      if (entry->second.Type == entity::kMoveMail && entry->second.MailboxDest == move.MailboxDest) last = entry;
    });
    return last != queue->end() && queue->Take(last->first);
  };
  for (const entity::SyncInfo& move : moves) take_last(&writing_, move) || take_last(&written_, move);
}

void SyncCache::GetBatch(Changes* batch, size_t most) {
  // While a batch is out, the same one is given again, with rows that Apply has updated meanwhile.
  // Only an empty in_progress_ lets a new one be gathered.
  if (in_progress_.empty()) {
    std::optional<entity::SyncInfo> first;
    for (auto next = written_.begin(); next != written_.end() && in_progress_.size() < most;) {
      const auto entry = next++;  // no copy of those that are passed over: they may be very many
      if (IsWaiting(entry->second) || IsHeld(entry->second.MailId)) continue;
      // Stops at the first change of another kind instead of looking further, which keeps the
      // order. With reads of mails 1 and 2, a star of 3 and a read of 4, all in one mailbox, the
      // batch is the reads of 1 and 2.
      if (first && !IsSameBatch(*first, entry->second)) break;
      first = written_.Take(entry->first);
      in_progress_.PushBack(*first);
      if (first->Type == entity::kSaveDraft) break;
    }
  }
  batch->clear();
  for (const auto& [place, change] : in_progress_) batch->push_back(change);
}

SyncCache::Changes SyncCache::TakeInProgress() {
  Changes batch;
  while (!in_progress_.empty()) batch.push_back(in_progress_.TakeFront());
  return batch;
}

// Ends the batch. When done, the rows go except those retained, which return at the end in the
// version the caller passes. withdrawn_ is emptied in either case, since its ids concern this
// batch only.
void SyncCache::Remove(bool done, const std::map<int64_t, entity::SyncInfo>& retained) {
  const Changes batch = TakeInProgress();
  const std::set<int64_t> withdrawn = std::exchange(withdrawn_, {});
  if (done) {
    std::vector<int64_t> ended;
    for (const entity::SyncInfo& change : batch) {
      if (!retained.contains(change.LocalId) && !withdrawn.contains(change.LocalId)) ended.push_back(change.LocalId);
    }
    DeleteRows(std::move(ended));
    NoteDepartures(batch);
    for (const auto& [id, change] : retained) {
      if (!withdrawn.contains(id)) written_.PushBack(change);
    }
  } else {
    // Backwards, so that PushFront restores the order: 6, 5, 4 put in front one by one stand as 4,
    // 5, 6.
    for (auto change = batch.rbegin(); change != batch.rend(); ++change) {
      if (!withdrawn.contains(change->LocalId)) written_.PushFront(*change);
    }
  }
  NotifyRemoved(done, batch);
}

// The list keeps weak references, so a watcher unsubscribes by dropping its pointer; expired ones
// are cleared at the next subscription.
std::shared_ptr<const SyncCache::Changes> SyncCache::Watch(Watches* watches) {
  std::erase_if(*watches, [](const std::weak_ptr<Changes>& watched) { return watched.expired(); });
  const auto changes = std::make_shared<Changes>();
  watches->push_back(changes);
  return changes;
}

std::shared_ptr<const SyncCache::Changes> SyncCache::WatchDepartures() {
  return Watch(&departures_);
}

std::shared_ptr<const SyncCache::Changes> SyncCache::WatchAll() {
  return Watch(&endings_);
}

void SyncCache::NoteDepartures(const Changes& batch) {
  for (const std::weak_ptr<Changes>& watched : departures_) {
    if (const auto changes = watched.lock())
      std::ranges::copy_if(batch, std::back_inserter(*changes), entity::IsLeaving);
  }
  for (const std::weak_ptr<Changes>& watched : endings_) {
    if (const auto changes = watched.lock()) changes->insert(changes->end(), batch.begin(), batch.end());
  }
}

void SyncCache::Postpone() {
  Changes batch = TakeInProgress();
  std::erase_if(batch, [this](const entity::SyncInfo& change) { return withdrawn_.contains(change.LocalId); });
  withdrawn_.clear();
  // Gathered before the batch is put back, or ForMail would find the batch's own changes too. With
  // a star of mail 7 in the batch, and a read of 8 and a move of 7 written, the result is read 8,
  // star 7, move 7.
  std::set<ReplayOrder::Place> later;
  for (const entity::SyncInfo& change : batch) {
    written_.ForMail(change.MailId, [&](ReplayOrder::Iterator entry) { later.insert(entry->first); });
  }
  for (const entity::SyncInfo& change : batch) written_.PushBack(change);
  for (const ReplayOrder::Place place : later) written_.PushBack(*written_.Take(place));
  NotifyRemoved(false, batch);
}

// The callback is looked up again when the task runs, as it may have been cleared by then. It is
// called through a copy, so it may replace or clear itself.
void SyncCache::NotifyRemoved(bool done, const Changes& batch) {
  if (batch.empty() || !removed_callback_) return;
  shared::PostTaskToMain(weak_.Bind([this, done, batch] {
    if (const RemovedCallback callback = removed_callback_) callback(done, batch);
  }));
}

// Ids of 0 or below have no row. The others enter ended_ before the task is posted, so that a row
// published in between is not taken for a new change.
void SyncCache::DeleteRows(std::vector<int64_t> local_ids) {
  std::erase_if(local_ids, [](int64_t id) { return id <= 0; });
  if (local_ids.empty()) return;
  ended_.insert(local_ids.begin(), local_ids.end());
  shared::PostTaskToDb([id = account_id_, local_ids = std::move(local_ids)] {
    if (SyncProvider* provider = GetSyncProvider(id)) provider->RemoveSyncInfos(local_ids);
  });
}

void SyncCache::GetAll(Changes* changes) {
  changes->clear();
  ForEach([&](const entity::SyncInfo& change) { changes->push_back(change); });
}

bool SyncCache::Contains(uint8_t type, int64_t mail_id) {
  return std::ranges::any_of(std::array{&in_progress_, &written_, &writing_},
                             [&](ReplayOrder* queue) { return queue->Find(type, mail_id) != queue->end(); });
}

std::vector<std::string> SyncCache::GetLeavingRemoteIds(const std::string& mailbox) {
  std::vector<std::string> leaving;
  ForEach([&](const entity::SyncInfo& change) {
    if (entity::IsLeaving(change) && change.Mailbox == mailbox) leaving.push_back(change.RemoteId);
  });
  return leaving;
}

std::set<std::string> SyncCache::FindLeaving(const std::string& mailbox, const std::set<std::string>& remote_ids) {
  std::set<std::string> leaving;
  ForEach([&](const entity::SyncInfo& change) {
    if (entity::IsLeaving(change) && change.Mailbox == mailbox && remote_ids.contains(change.RemoteId)) {
      leaving.insert(change.RemoteId);
    }
  });
  return leaving;
}

// One pass is enough because ForEach goes in the order of replay. If a mail is moved from A to B
// and then from B to C, the first move marks it as arriving in B, so the second is not lost there;
// without the first it would be.
SyncCache::Changes SyncCache::FindLost(const std::string& mailbox) {
  std::set<int64_t> arriving;  // mails
  Changes lost;
  ForEach([&](const entity::SyncInfo& change) {
    if (change.Type == entity::kMoveMail && change.MailboxDest == mailbox) arriving.insert(change.MailId);
    if (!IsWaiting(change) || change.Mailbox != mailbox || arriving.contains(change.MailId)) return;
    if (!Contains(entity::kSaveDraft, change.MailId)) lost.push_back(change);  // else the upload brings the id
  });
  return lost;
}

// FindLost looks at all three lists, but only written_ is cleared here: what is in progress or
// being written stays.
void SyncCache::DropLost(const std::string& mailbox) {
  std::set<int64_t> lost;
  for (const entity::SyncInfo& change : FindLost(mailbox)) lost.insert(change.LocalId);
  std::vector<int64_t> dropped;
  for (auto next = written_.begin(); next != written_.end() && !lost.empty();) {
    const auto [place, change] = *next++;
    if (!lost.contains(change.LocalId)) continue;
    written_.Take(place);
    dropped.push_back(change.LocalId);
  }
  DeleteRows(std::move(dropped));
}

// The visitor takes out the very entry it is given, so ForMail has to allow that.
void SyncCache::DropMails(const std::vector<int64_t>& mail_ids) {
  std::vector<int64_t> dropped;
  for (const int64_t mail_id : mail_ids) {
    written_.ForMail(mail_id,
                     [&](ReplayOrder::Iterator entry) { dropped.push_back(written_.Take(entry->first)->LocalId); });
  }
  DeleteRows(std::move(dropped));
}

// The map entry is made empty and filled at first use. Callers share ownership, so a cache may
// outlive its removal from the map.
std::shared_ptr<SyncCache> SyncCacheManager::GetOrCreateCache(int64_t account_id) {
  std::shared_ptr<SyncCache>& cache = caches_[account_id];
  if (!cache) cache = std::make_shared<SyncCache>(account_id);
  return cache;
}

void SyncCacheManager::LoadAll() {
  for (const auto& [id, storage] : GetLoadedAccounts()) {
    storage->sync_provider()->PublishAll();
  }
}

// An account that is gone has no cache any more, and what it still did does not count for the next one of its number.
void SyncCacheManager::Publish(int64_t account_id, SyncRows rows) {
  // caches_ belongs to the UI thread, so even the lookup waits for the task. Only a full set of
  // rows creates a cache; a partial one for an account without a cache is dropped.
  shared::PostTaskToMain([account_id, rows = std::move(rows)] {
    SyncCacheManager* const manager = GetInstance();
    if (rows.all) manager->GetOrCreateCache(account_id);
    const auto cache = manager->caches_.find(account_id);
    if (cache != manager->caches_.end()) cache->second->Apply(rows);
  });
}

}  // namespace storage
