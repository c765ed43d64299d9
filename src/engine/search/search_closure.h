#pragma once

#include <array>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "model/cache/search_mail_cache.h"
#include "model/lookup/flow_types.h"
#include "platform/base/task.h"
#include "platform/base/weak.h"
#include "shared/thread_manager.h"

namespace qx {

// A search in several accounts at once. It answers when the last of them has, never before the call returns. A new
// search takes the place of the one before, which then never answers. UI thread.
template <class Result>
class SearchClosure {
 public:
  using Callback = std::function<void(Result result)>;
  void Reset() {
    weak_.Invalidate();
    callback_ = nullptr;
    result_ = {};
    kept_.clear();
  }

 protected:
  // Everybody who has yet to answer holds a copy, on any thread. When the last is gone, the search is done.
  using Token = std::shared_ptr<void>;
  Token Begin(Callback callback) {
    Reset();
    callback_ = std::move(callback);
    return platform::AtLastRelease([done = weak_.Bind([this] { DidSearchDone(); })] { shared::PostTaskToMain(done); });
  }
  // The flow ends with the search.
  void Keep(std::shared_ptr<void> flow) { kept_.push_back(std::move(flow)); }
  // merge(&result, answer of one account)
  template <class Merge>
  auto Collect(const Token& token, Merge merge) {
    return weak_.Bind([this, token, merge](auto&& answer) { merge(&result_, std::forward<decltype(answer)>(answer)); });
  }

 private:
  void DidSearchDone() {
    const Callback callback = std::move(callback_);
    Result result = std::move(result_);
    Reset();
    if (callback) callback(std::move(result));
  }

  Callback callback_;
  Result result_;
  std::vector<std::shared_ptr<void>> kept_;
  platform::WeakBinder weak_;
};

// Which mails match, each account's newest first.
class SearchMailIdsClosure : public SearchClosure<std::vector<SearchMailId>> {
 public:
  void Search(const cache::SearchMailCondition& condition, Callback callback);
};

// The mails of a page as the list shows them, in no order.
class SearchMailsClosure : public SearchClosure<cache::SearchResults> {
 public:
  void Search(const cache::SearchMailCondition& condition, const std::vector<SearchMailId>& page, Callback callback);
};

// People of that name, in four lists: [0] of the address book, [1] of the mails of all accounts. The others stay empty.
class SearchMultipleFieldClosure : public SearchClosure<std::array<cache::SearchResults, 4>> {
 public:
  void Search(const cache::SearchMailCondition& condition, Callback callback);
};

}  // namespace qx
