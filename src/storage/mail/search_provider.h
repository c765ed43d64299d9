#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/mail.h"
#include "entity/mail_address.h"
#include "entity/mail_meta.h"
#include "entity/search_hit.h"
#include "platform/base/weak.h"
#include "storage/search/match_expression.h"
#include "storage/search/search_storage.h"

namespace storage {

class AccountStorage;
class Connection2;
class SearchSyncTable;

// The account's side of the index: the queue of what it has yet to learn, and the questions. QX_DB; callbacks run
// there, too, exactly once.
class SearchProvider {
 public:
  SearchProvider(AccountStorage* storage, Connection2* connection);  // the storage owns this
  ~SearchProvider();
  bool Initialize();

  // Queue mails for indexing or removal, inside the running transaction. `indexed` runs when the index is written, or
  // will not be in this run of the program. Those of IndexMails are complete: many of them are learned at once.
  bool IndexMails(const std::vector<entity::MailPtr>& mails, std::function<void()> indexed = {});
  bool IndexMailMetas(const entity::MailMetas& metas, std::function<void()> indexed = {});
  bool AddMail(const entity::MailPtr& mail);
  bool DeleteMail(int64_t mail_id);
  bool DeleteMails(const std::vector<int64_t>& mail_ids);
  bool DeleteByTable(const std::string& table, const std::string& column);  // ids in that column

  // The index is open, and learns from now on what is queued. is_new: it is empty, so every mail is queued. `apply`
  // runs on QX_SEARCH; false leaves the queue for later. An empty list: nothing waits, time to tidy up.
  using ApplyItems = std::function<bool(const std::vector<SearchStorage::Item>& items)>;
  bool StartIndexing(ApplyItems apply, bool is_new);
  // There are mails that it has to learn, which are not found until then; or there were when it was last asked for ids.
  bool IsBehind() const;

  using IdsCallback = std::function<void(std::vector<std::pair<int64_t, int64_t>> ids_and_ranks)>;
  using HitsCallback = std::function<void(std::vector<qx::SearchMailHit> hits)>;
  // All mails that match, newest first, without limit.
  void SearchMailIds(const MatchExpression& expression, IdsCallback callback);
  // A page with what matched in it.
  void Search(const MatchExpression& expression, int limit, int offset, HitsCallback callback);
  void SearchInScope(const MatchExpression& expression, std::set<int64_t> mail_ids, HitsCallback callback);

 private:
  // Who waits until these mails are in the index.
  struct Waiting {
    std::set<int64_t> mail_ids;
    std::function<void()> indexed;
  };
  bool QueueType(int64_t mail_id, int type);
  bool BelongsIntoIndex(const entity::MailMeta& meta);
  void Wait(std::set<int64_t> mail_ids, std::function<void()> indexed);
  // The steps of the indexing, again and again until the queue is empty.
  int64_t GetPause() const;  // before the next batch
  void ScheduleBatch(int64_t delay_ms);
  void DoIndexBatch();
  // On QX_SEARCH, one batch at a time, behind whatever waits there: a question does not wait for all of them.
  using Lessons = std::deque<std::function<void()>>;
  static void Learn(const std::shared_ptr<Lessons>& lessons);
  void DidIndexBatch(bool applied, bool idle);
  void TryAgainLater();
  void TryAgain();
  void EndWaiting();

  AccountStorage* const storage_;
  Connection2* const connection_;
  const std::unique_ptr<SearchSyncTable> table_;
  ApplyItems apply_;    // null: the index is not open, or could not be written
  ApplyItems resting_;  // it, until it is tried again
  static constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
  int64_t next_batch_ = kNever;  // when it is due
  platform::WeakBinder schedule_;
  bool asked_early_ = false;
  bool left_some_ = false;  // the last batch had enough with fewer mails
  size_t learned_ = 0;      // bytes of text since unused memory was given back
  // Being indexed, the oldest first: one is read while another is written. What was queued again has left them.
  std::deque<std::set<int64_t>> batches_;
  const std::shared_ptr<Lessons> lessons_ = std::make_shared<Lessons>();  // QX_SEARCH
  std::vector<Waiting> waiting_;
  platform::WeakBinder weak_;
};
SearchProvider* GetSearchProvider(int64_t account_id);

}  // namespace storage
