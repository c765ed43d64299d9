#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/imap/imap_unload_remote_id_getter.h"
#include "entity/mailbox.h"
#include "model/cache/search_mail_cache.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/search_expression.h"
#include "shared/error.h"

namespace qx {

// Whether a search on the server can be offered. account 0 or below: for any of them.
bool CanSearchOnServer(int64_t account);

// Asks the server of one account which mails match, and fetches nothing of them. Base of the flows of each protocol. It
// answers once, in a task of its own; destroying it ends the search. UI thread.
class SearchServerFlow {
 public:
  using Hits = std::map<std::string, std::vector<std::string>>;  // by mailbox: ids on the server, the newest first
  using Callback = std::function<void(const shared::ErrorPtr& error, const Hits& hits)>;  // with an error: the rest

  SearchServerFlow(int64_t account, const cache::SearchMailCondition& condition)
      : account_(account), condition_(condition) {}
  virtual ~SearchServerFlow() = default;
  void Search(Callback callback);

 protected:
  virtual void DoSearchFromServer() = 0;
  void Finish(const shared::ErrorPtr& error, Hits hits);

  const int64_t account_;
  const cache::SearchMailCondition condition_;

 private:
  Callback callback_;
};

class SearchServerFlowRorav final : public SearchServerFlow {
 public:
  using SearchServerFlow::SearchServerFlow;

 private:
  void DoSearchFromServer() override;
};

// One UID SEARCH for each mailbox. Only two run at a time: the user's other work finds a free connection, and a search
// that he has given up leaves no queue behind.
class SearchServerFlowImap final : public SearchServerFlow {
 public:
  SearchServerFlowImap(int64_t account, const cache::SearchMailCondition& condition, int priority)
      : SearchServerFlow(account, condition), proxy_(priority) {}

  // With which the UIDs count that were found last in the mailbox. 0: it was not searched.
  static uint32_t GetSearchedUidValidity(const MailboxKey& mailbox);

 private:
  // The steps, in the order in which they run.
  void DoSearchFromServer() override;
  void Continue();
  void DoSearch(const entity::Mailbox& mailbox);
  void DidSearch(const MailboxKey& mailbox, const shared::ErrorPtr& error, const UnloadedPage& found);

  mail::RunOperationProxy proxy_;
  mail::IMAPSearchExpression key_;
  std::deque<entity::Mailbox> waiting_;
  std::vector<std::unique_ptr<IMAPUnloadRemoteIDGetter>> searches_;
  int running_ = 0;
  Hits hits_;
  shared::ErrorPtr error_;  // the first
};

}  // namespace qx
