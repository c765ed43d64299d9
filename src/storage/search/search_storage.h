#pragma once

// Each account has a full-text index, search.db, which lives on QX_SEARCH and can be thrown away: it is made anew from
// the mails. Whoever writes a mail queues it in the same transaction with SearchProvider::IndexMails or DeleteMail; a
// little later the queue is worked off. A change of tokenizer.cpp, or of what is indexed, goes with a higher version in
// search_storage.cpp.

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/mail.h"
#include "entity/mail_address.h"
#include "entity/search_hit.h"
#include "platform/base/exit_manager.h"
#include "storage/base/statement_values.h"
#include "storage/search/search_hits.h"

namespace storage {

class Connection2;
class MatchExpression;
class SearchRankTable;

// One search.db: the full-text index of an account's mails. It can be thrown away and made anew. It learns on
// QX_SEARCH, where a long text takes seconds; questions have a connection of their own, so they can be asked meanwhile
// and on any thread.
class SearchStorage {
 public:
  // What a reader sees of a mail. Whoever asks first makes it; any thread. It stays no longer than it is needed: a long
  // mail has many megabytes.
  struct Text {
    std::string text, places;  // see NotePlaces
  };
  class LazyText {
   public:
    size_t Prepare(const entity::Mail& mail);  // its size; 0: it was taken already
    Text Take(const entity::Mail& mail);

   private:
    std::mutex mutex_;
    std::optional<Text> text_;
    bool taken_ = false;
  };
  struct Item {
    int64_t mail_id = 0;
    entity::MailPtr mail;  // its bodies may be compressed; null: take it out of the index
    std::shared_ptr<LazyText> text = std::make_shared<LazyText>();
  };
  // So that Apply finds the texts ready; any thread, also meanwhile.
  static void PrepareTexts(const std::vector<Item>& items);
  explicit SearchStorage(std::string path);
  ~SearchStorage();

  bool Initialize(bool* is_new);  // is_new: empty, so every mail has to be queued
  bool SetComplete();             // they are queued. Whoever ends before starts anew the next time
  bool is_damaged() const { return is_damaged_; }
  const std::string& path() const { return path_; }
  bool Delete();  // closes it

  bool Apply(const std::vector<Item>& items);  // one transaction; may be repeated. No items: tidies up
  using IdsAndRanks = std::vector<std::pair<int64_t, int64_t>>;
  // The newest first. An expression without a word, or with too many, finds nothing.
  bool QueryIds(const MatchExpression& expression, IdsAndRanks* ids_and_ranks);
  bool QueryHits(const MatchExpression& expression, int limit, int offset, std::vector<qx::SearchMailHit>* hits);
  bool QueryHits(const MatchExpression& expression, const std::set<int64_t>& mail_ids,
                 std::vector<qx::SearchMailHit>* hits);

 private:
  // What SQL gets of an expression. Without text nothing can be found.
  struct Question {
    std::string match;
    std::vector<size_t> typed_sizes;  // see FindHits
  };
  static Question MakeQuestion(const MatchExpression& expression);
  bool Open();
  bool OpenForQuestions();
  bool InstallFunctions(Connection2* connection);
  bool CreateTables();
  bool Note(const Connection2& connection, bool done);  // gives `done` back
  bool Remove(int64_t mail_id);
  bool Insert(const Item& item);
  ContentPart ReadContent(int64_t mail_id, int first_word, int last_word);
  bool ReadIds(const Question& question, int limit, int offset, IdsAndRanks* ids_and_ranks);
  bool ReadHits(const Question& question, const std::set<int64_t>& mail_ids, std::vector<qx::SearchMailHit>* hits);

  const std::string path_;
  std::unique_ptr<Connection2> connection_;  // null: not open
  std::unique_ptr<SearchRankTable> rank_table_;
  KeptStatement insert_, remove_, add_places_, remove_places_;
  std::atomic<bool> is_damaged_ = false;

  std::mutex asking_;  // held by the question that runs
  std::unique_ptr<Connection2> questions_;
  KeptStatement read_places_;
  // QXHits, called for a row, puts what matched there into `found_`.
  const Question* question_ = nullptr;
  qx::SearchMailHit found_;
};

// Every open search.db by account. Lazy singleton on QX_SEARCH, but for the questions.
class SearchStorageManager {
 public:
  static SearchStorageManager* GetInstance();

  void MarkInitialized() { initialized_ = true; }
  // From now on the index learns what the account's SearchProvider has queued. Null: failed, as on a full disk; it is
  // tried again with every question, and once a minute.
  std::shared_ptr<SearchStorage> Add(int64_t account_id, const std::string& path);
  void AsyncAdd(const entity::AccountKey& account, const std::string& data_path);  // any thread; the account's folder
  std::shared_ptr<SearchStorage> Find(int64_t account_id) const;                   // null: not open
  bool RemoveSearchStorage(int64_t account_id);  // closes it; the file goes with the folder
  void Close();
  const std::map<int64_t, std::string>& failed() const { return failed_; }  // paths of indexes that could not be opened

  // False: it failed, or is not open; then `question` did not run. It is mended in the background. Any thread.
  bool Ask(int64_t account_id, const std::function<bool(SearchStorage*)>& question);

 private:
  friend class platform::Lazy<SearchStorageManager>;
  SearchStorageManager() = default;
  bool Learn(int64_t account_id, const std::vector<SearchStorage::Item>& items);
  void StartIndexing(int64_t account_id, bool is_new);
  void Renew(int64_t account_id);
  void RetryLater(int64_t account_id);
  std::shared_ptr<SearchStorage> Retry(int64_t account_id);

  bool initialized_ = false;
  std::mutex lock_;  // of storages_ against questions, which only read them
  std::map<int64_t, std::shared_ptr<SearchStorage>> storages_;
  std::map<int64_t, std::string> failed_;
};

}  // namespace storage
