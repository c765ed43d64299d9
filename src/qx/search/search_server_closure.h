#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "qx/search/search_closure.h"

namespace qx {

// By account and mailbox: ids on the server, the newest first. No entry is empty.
using ServerHits = std::map<int64_t, std::map<std::string, std::vector<std::string>>>;

// Which mails match on the servers, stored here or not. A server or mailbox that fails adds nothing.
class SearchServerClosure : public SearchClosure<ServerHits> {
 public:
  void SearchServer(const cache::SearchMailCondition& condition, Callback callback, int priority);
};

// The mails for a page of those ids, in no order; what is not stored yet is fetched and stored. When that fails the
// answer holds the others.
class ListServerClosure : public SearchClosure<entity::MailMetas> {
 public:
  void List(int64_t account, const std::string& mailbox, const std::vector<std::string>& remote_ids, Callback callback);
};

}  // namespace qx
