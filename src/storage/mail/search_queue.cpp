// The queue of the full-text index, and how it is worked off.
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/base/worker_pool.h"
#include "platform/system/system_info.h"
#include "shared/thread_manager.h"
#include "storage/base/for_each.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/load_mail.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/queue_tables.h"
#include "storage/mail/search_provider.h"

namespace storage {
namespace {

// Each batch waits twice for the disk, and while it is read a question waits for it.
constexpr int kBatchMails = 300;
constexpr size_t kBatchBytes = 8 << 20, kUnpacked = 5;  // a packed text has some five times its size
constexpr size_t kMuchText = 16 << 20;                  // leaves much memory behind that nobody uses
constexpr size_t kMostBatches = 3;
constexpr int64_t kDelayMs = 1000;  // lets what a user waits for go first
constexpr size_t kManyMails = 50;   // take long to learn: the sooner it begins, the sooner they are found
constexpr int64_t kRetryMs = 60'000;
constexpr int32_t kDeletedItems = 4;

// A packed body counts five times its stored size, so 1 MB packed is taken as 5 MB. Contents
// without a body add nothing.
size_t CountBytes(const entity::Mail& mail) {
  size_t bytes = 0;
  for (const entity::MailContentPtr& content : mail.contents) {
    if (content->OrigBody) bytes += content->OrigBody->size() * (content->CompressType == 0 ? 1 : kUnpacked);
  }
  return bytes;
}

}  // namespace

SearchProvider::SearchProvider(AccountStorage* storage, Connection2* connection)
    : storage_(storage), connection_(connection), table_(std::make_unique<SearchSyncTable>(connection)) {}

SearchProvider::~SearchProvider() {
  EndWaiting();
}

bool SearchProvider::Initialize() {
  return table_->CreateTable();
}

SearchProvider* GetSearchProvider(int64_t account_id) {
  const AccountStorage* storage = GetAccountStorage(account_id);
  return storage ? storage->search_provider() : nullptr;
}

bool SearchProvider::IndexMails(const std::vector<entity::MailPtr>& mails, std::function<void()> indexed) {
  entity::MailMetas metas;
  for (const entity::MailPtr& mail : mails) metas.push_back(mail->meta);
  // Queueing asks for a delay of a second. With this earlier due time that request is dropped, so
  // many mails are not kept waiting.
  if (mails.size() >= kManyMails) ScheduleBatch(0);
  return IndexMailMetas(metas, std::move(indexed));
}

// Mails that are not to be searched are queued for removal, so the same call takes out what has
// moved to a recycle mailbox. One failure stops the loop, and the savepoint undoes the rest.
bool SearchProvider::IndexMailMetas(const entity::MailMetas& metas, std::function<void()> indexed) {
  std::set<int64_t> mail_ids;
  const bool queued = connection_->RunInSavepoint([&] {
    return std::ranges::all_of(metas, [&](const entity::MailMetaPtr& meta) {
      mail_ids.insert(meta->LocalId);
      return QueueType(meta->LocalId, BelongsIntoIndex(*meta) ? SearchSyncTable::kIndex : SearchSyncTable::kRemove);
    });
  });
  // After a failure there are no queued ids to wait for. The empty set makes Wait post the
  // callback instead of keeping it for ids that were undone.
  Wait(queued ? std::move(mail_ids) : std::set<int64_t>(), std::move(indexed));
  return queued;
}

bool SearchProvider::AddMail(const entity::MailPtr& mail) {
  return IndexMails({mail});
}

bool SearchProvider::DeleteMail(int64_t mail_id) {
  return QueueType(mail_id, SearchSyncTable::kRemove);
}

bool SearchProvider::DeleteMails(const std::vector<int64_t>& mail_ids) {
  return connection_->RunInSavepoint(
      [&] { return std::ranges::all_of(mail_ids, [&](int64_t id) { return DeleteMail(id); }); });
}

bool SearchProvider::DeleteByTable(const std::string& table, const std::string& column) {
  // The ids are not known here, so all open batches forget their mails. Those rows stay in the
  // queue and are read again, which costs work but loses no removal.
  for (std::set<int64_t>& batch : batches_) batch.clear();
  if (batches_.empty()) ScheduleBatch(kDelayMs);
  return table_->QueueFromQuery(table, column, SearchSyncTable::kRemove);
}

bool SearchProvider::QueueType(int64_t mail_id, int type) {
  // DidIndexBatch deletes the rows that its batch still names. If mail 7 changes while it is being
  // learned, it must leave the batch, or its new row would be deleted with the batch.
  for (std::set<int64_t>& batch : batches_) batch.erase(mail_id);
  if (batches_.empty()) ScheduleBatch(kDelayMs);
  return table_->Queue(mail_id, type);
}

bool SearchProvider::BelongsIntoIndex(const entity::MailMeta& meta) {
  entity::Mailbox mailbox;
  // A mailbox that cannot be looked up does not keep a mail out.
  return !meta.Deleted && !IsLocalRecycleMailbox(storage_->account(), meta.Mailbox) &&
         !IsLocalTempMailbox(storage_->account(), meta.Mailbox) &&
         !(storage_->mailbox_provider()->GetMailbox(meta.Mailbox, &mailbox) && mailbox.Type == kDeletedItems);
}

void SearchProvider::Wait(std::set<int64_t> mail_ids, std::function<void()> indexed) {
  if (!indexed) return;
  if (mail_ids.empty()) {
    shared::PostTaskToCurrentThread(std::move(indexed));
  } else {
    waiting_.push_back({std::move(mail_ids), std::move(indexed)});
  }
}

void SearchProvider::EndWaiting() {
  for (Waiting& waiting : waiting_) shared::PostTaskToCurrentThread(std::move(waiting.indexed));
  waiting_.clear();
}

bool SearchProvider::StartIndexing(ApplyItems apply, bool is_new) {
  if (is_new && !table_->QueueFromQuery("MailMeta", "LocalId", SearchSyncTable::kIndex)) return false;
  apply_ = std::move(apply);
  ScheduleBatch(0);
  return true;
}

bool SearchProvider::IsBehind() const {
  return asked_early_ || table_->Count() > 0;
}

// While mails come in one after the other, few large batches cost less than many small ones.
int64_t SearchProvider::GetPause() const {
  size_t taken = 0;
  for (const std::set<int64_t>& batch : batches_) taken += batch.size();
  const bool is_wanted = asked_early_ || !waiting_.empty() || left_some_;
  // Rows of open batches are still in the table and must not count as new work: with 300 taken, it
  // takes 600 rows to go on without a pause.
  return is_wanted || table_->Count() >= static_cast<int64_t>(taken) + kBatchMails ? 0 : kDelayMs;
}

void SearchProvider::ScheduleBatch(int64_t delay_ms) {
  const int64_t due = platform::TicksMs() + delay_ms;
  // One task at most is pending: a request for a later or equal time is dropped, an earlier one
  // replaces the task. With three batches open nothing is scheduled either, and DidIndexBatch asks
  // again when one is written.
  if (due >= next_batch_ || !apply_ || batches_.size() == kMostBatches) return;
  schedule_.Invalidate();
  if (shared::PostDelayedTask(shared::QX_DB, schedule_.Bind([this] { DoIndexBatch(); }), delay_ms)) next_batch_ = due;
}

void SearchProvider::DoIndexBatch() {
  next_batch_ = kNever;
  if (!apply_) return;  // the batch before could not be written
  const auto is_taken = [this](const SearchSyncTable::Entry& entry) {
    return std::ranges::any_of(batches_, [&](const auto& batch) { return batch.contains(entry.LocalId); });
  };
  size_t taken = 0;
  for (const std::set<int64_t>& batch : batches_) taken += batch.size();
  std::vector<SearchSyncTable::Entry> entries;
  // Rows already taken are still in the table, so with 200 taken 500 are asked for, to leave room
  // for 300 others.
  table_->ReadBatch(kBatchMails + static_cast<int>(taken), &entries);
  std::erase_if(entries, is_taken);
  // An empty batch is sent on only when it is alone: it marks the idle moment for trimming memory
  // and, through DidIndexBatch, ends the waiting.
  if (entries.empty() && !batches_.empty()) return;
  std::vector<SearchStorage::Item> items;
  size_t bytes = 0;
  std::set<int64_t>& batch = batches_.emplace_back();
  // Otherwise the files would be locked anew for each statement.
  connection_->RunInSavepoint([&] {
    for (const SearchSyncTable::Entry& entry : entries) {
      // Checked before each mail, so a batch goes over the limit by one mail at most, and a single
      // huge mail still gets through.
      if (bytes > kBatchBytes) break;
      SearchStorage::Item& item = items.emplace_back();
      item.mail_id = entry.LocalId;
      // It may have gone to where it is not searched since it was queued.
      if (entry.Type == SearchSyncTable::kIndex) item.mail = LoadCompressedMail(storage_, entry.LocalId);
      if (item.mail && !BelongsIntoIndex(*item.mail->meta)) item.mail = nullptr;
      if (item.mail) bytes += CountBytes(*item.mail);
      batch.insert(entry.LocalId);
    }
    return true;
  });
  const bool idle = items.empty();
  left_some_ = bytes > kBatchBytes;
  learned_ += bytes;
  if (idle && learned_ > kMuchText) {
    learned_ = 0;
    platform::WorkerPool::Post(platform::TrimMemory);
  }
  const auto shared_items = std::make_shared<const std::vector<SearchStorage::Item>>(std::move(items));
  if (!idle) platform::WorkerPool::Post([shared_items] { SearchStorage::PrepareTexts(*shared_items); });
  // apply_ is copied because TryAgainLater may empty it while this batch waits. Bound through
  // weak_, the result is dropped once the batches are given up.
  auto learn = [apply = apply_, shared_items,
                done = weak_.Bind([this, idle](bool applied) { DidIndexBatch(applied, idle); })]() mutable {
    const bool applied = apply(*shared_items);
    shared::PostTaskToDb([done, applied]() mutable { done(applied); });
  };
  const bool posted = shared::PostTaskToSearch([lessons = lessons_, learn = std::move(learn)] {
    // Only the first lesson starts Learn. Those that follow just join the list, as a lesson stays
    // in it until it has run.
    lessons->push_back(learn);
    if (lessons->size() == 1) shared::PostTaskToSearch([lessons] { Learn(lessons); });
  });
  if (!posted) {         // the program ends
    weak_.Invalidate();  // a batch may still report that it is written
    apply_ = nullptr;
    batches_.clear();
    return EndWaiting();
  }
  if (!idle) ScheduleBatch(GetPause());
}

void SearchProvider::Learn(const std::shared_ptr<Lessons>& lessons) {
  lessons->front()();
  lessons->pop_front();
  // Each lesson is a task of its own, so that a question can run between two of them.
  if (!lessons->empty()) shared::PostTaskToSearch([lessons] { Learn(lessons); });
}

void SearchProvider::DidIndexBatch(bool applied, bool idle) {
  // Results come back in the order of the batches, so the first one is meant. Ids queued again
  // meanwhile are missing from it, and their rows stay.
  const std::set<int64_t> indexed = std::move(batches_.front());
  batches_.pop_front();
  const StatementPtr statement = table_->PrepareDeleteByKey();
  if (!applied || !ForEachInSavepoint(connection_, statement.get(), indexed,
                                      [&](int64_t id) { return RunWith(statement.get(), id); })) {
    LOG(ERROR) << "Indexing failed, account " << storage_->account().id;
    TryAgainLater();
    return;
  }
  for (Waiting& waiting : waiting_) {
    for (const int64_t id : indexed) waiting.mail_ids.erase(id);
  }
  // With an empty queue the others wait for what was rolled back.
  const bool all_done = table_->Count() == 0;
  const auto ended =
      std::ranges::partition(waiting_, [&](const Waiting& waiting) { return !all_done && !waiting.mail_ids.empty(); });
  // Moved out first, because a callback may queue mails and thereby change waiting_.
  const std::vector<Waiting> done(std::move_iterator(ended.begin()), std::move_iterator(ended.end()));
  waiting_.erase(ended.begin(), ended.end());
  // An emptied queue gets one more batch after a second, which is idle unless mails came in. An
  // idle one with nothing left ends the chain.
  if (!idle || !all_done) ScheduleBatch(all_done ? kDelayMs : GetPause());
  for (const Waiting& waiting : done) waiting.indexed();
}

// The disk may have room again then, or with the next question.
void SearchProvider::TryAgainLater() {
  if (apply_) {  // else neither of two batches could be written
    // Without apply_ ScheduleBatch does nothing, so the queue rests with its rows kept until the
    // minute is over or StartIndexing is called.
    resting_ = std::exchange(apply_, nullptr);
    shared::PostDelayedTask(shared::QX_DB, weak_.Bind([this] { TryAgain(); }), kRetryMs);
  }
  EndWaiting();
}

void SearchProvider::TryAgain() {
  // Does nothing if StartIndexing has set a new apply_ meanwhile. The rows are still queued, hence
  // false for is_new.
  if (!apply_ && resting_) StartIndexing(std::exchange(resting_, nullptr), false);
}

}  // namespace storage
