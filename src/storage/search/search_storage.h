#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "entity/mail.h"
#include "entity/mail_address.h"
#include "entity/search_hit.h"

namespace storage {

// One search.db. QX_SEARCH.
class SearchStorage {
 public:
  struct Item {
    int64_t mail_id = 0;
    entity::MailPtr mail;  // null: take it out of the index
  };
  explicit SearchStorage(std::string path);
  bool Initialize(bool* is_new);               // is_new: empty, so every mail has to be queued
  bool Apply(const std::vector<Item>& items);  // one transaction; may be repeated
  bool QueryIds(const std::string& match, std::vector<std::pair<int64_t, int64_t>>* ids_and_ranks);
  bool QueryHits(const std::string& match, const std::set<int64_t>* scope, int limit, int offset,
                 std::vector<qx::SearchMailHit>* hits);
};

// Every open search.db by account. Lazy singleton on QX_SEARCH.
class SearchStorageManager {
 public:
  static SearchStorageManager* GetInstance();
  void MarkInitialized();
  std::shared_ptr<SearchStorage> Add(int64_t account_id, const std::string& path);  // null: failed
  void AsyncAdd(const entity::AccountKey& account, const std::string& data_path);   // any thread
  bool RemoveSearchStorage(int64_t account_id);  // closes it; the file goes with the folder
  void Close();
};

}  // namespace storage
