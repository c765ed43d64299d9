#pragma once

#include <cstdint>
#include <functional>

#include "entity/search_hit.h"
#include "model/cache/search_mail_cache.h"
#include "platform/base/weak.h"

namespace qx {

// Searches for people by the whole search text: in the address book, or among those whom an account's mails are from
// and to. Finds the newest 50, with the matches marked. UI thread; answers once, unless it is destroyed before.
class SearchContactFlow {
 public:
  using Callback = std::function<void(const cache::SearchResults& people)>;
  explicit SearchContactFlow(int64_t account) : account_(account) {}  // 0 for the address book
  void Start(bool contacts, const cache::SearchMailCondition& condition, Callback callback);

 private:
  void DoSearchContact();
  void DidSearchContact(const std::vector<MatchContactResult>& contacts);
  void DoSearchMail();
  void DidSearchMail(const std::vector<SearchMailHit>& hits);
  void Finish(const cache::SearchResults& people);

  const int64_t account_;
  cache::SearchMailCondition condition_;
  Callback callback_;
  platform::WeakBinder weak_;
};

// One account's part of the suggestions below the search box: mails from or to somebody whose name or address has a
// word that begins with the whole search text.
class SearchMultipleFiledFlow {
 public:
  explicit SearchMultipleFiledFlow(int64_t account) : mails_(account) {}
  void Search(const cache::SearchMailCondition& condition, SearchContactFlow::Callback callback);

 private:
  SearchContactFlow mails_;
};

}  // namespace qx
