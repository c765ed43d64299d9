#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "engine/imap/imap_unload_remote_id_getter.h"
#include "engine/search/search_server_flow.h"
#include "entity/mailbox.h"
#include "protocol/base/run_operation_proxy.h"
#include "protocol/imap/search_expression.h"

namespace qx {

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
