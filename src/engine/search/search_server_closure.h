#pragma once

// Searching on the server gives ids only; ListServerClosure turns a page of them into stored mails, by a listing like
// any other (ListByUids). It takes only ids of a search since the folder's last rebuild. Both answer with the first
// error beside what they could get, so an empty answer means "nothing found" only without one. Offer it where
// CanSearchOnServer.

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "engine/search/search_closure.h"
#include "shared/error.h"

namespace qx {

// By account and mailbox: ids on the server, the newest first. No entry is empty.
using ServerHits = std::map<int64_t, std::map<std::string, std::vector<std::string>>>;

// A server, or one mailbox of it, may fail while the others answer. `error` is the first failure, and `found` what came
// all the same: only without an error does an empty answer mean that there is nothing.
template <class Found>
struct ServerAnswer {
  shared::ErrorPtr error;
  Found found;
};

// Which mails match on the servers, stored here or not. Accounts whose protocol has no search are passed over.
class SearchServerClosure : public SearchClosure<ServerAnswer<ServerHits>> {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, const ServerHits& hits)>;
  void SearchServer(const cache::SearchMailCondition& condition, Callback callback, int priority);
};

// The mails for a page of those ids, in no order; what is not stored yet is fetched and stored.
class ListServerClosure : public SearchClosure<ServerAnswer<entity::MailMetas>> {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, const entity::MailMetas& mails)>;
  void List(int64_t account, const std::string& mailbox, const std::vector<std::string>& remote_ids, Callback callback);
};

}  // namespace qx
