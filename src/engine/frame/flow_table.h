#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "entity/mailbox.h"
#include "platform/base/weak.h"
#include "shared/error.h"
#include "shared/thread_check.h"
#include "shared/thread_manager.h"

namespace qx {

// Names one mailbox in the whole program.
struct MailboxKey {
  MailboxKey(const entity::Mailbox& mailbox) : account_id(mailbox.account_id), mailbox_id(mailbox.Id) {}
  MailboxKey(int64_t account_id, std::string mailbox_id) : account_id(account_id), mailbox_id(std::move(mailbox_id)) {}
  friend auto operator<=>(const MailboxKey&, const MailboxKey&) = default;

  int64_t account_id;
  std::string mailbox_id;
};

// The running flows of a scheduler, one for each key: an account's id, or a record with account_id. Flow derives from
// MissionComplete and has
//   void Abort(const shared::ErrorPtr& error);   // answers all who wait with the error, and completes
// UI thread.
template <class Key, class Flow>
class FlowTable {
 public:
  Flow* Find(const Key& key) const {  // null: none runs
    shared::CheckThread(shared::QX_MAIN);
    const auto found = flows_.find(key);
    return found == flows_.end() ? nullptr : found->second.get();
  }

  // Keeps the flow until it completes; add it before it starts, and none while another one runs for the key. A
  // completed flow is deleted in a task of its own, so it may complete anywhere within its functions, and so may
  // whoever called them.
  Flow* Add(const Key& key, std::shared_ptr<Flow> flow) {
    if (platform::kChecked && Find(key)) platform::EndBroken("who waits for the flow that runs would never hear");
    Flow* const added = flow.get();
    added->SetCompletion(weak_.Bind([this, key] {
      if (auto node = flows_.extract(key)) shared::PostTaskToMain([done = std::move(node.mapped())] {});
    }));
    flows_.insert_or_assign(key, std::move(flow));
    return added;
  }

  // Everybody who waits for the account gets the error.
  void AbortAccount(int64_t account, const shared::ErrorPtr& error) {
    std::vector<std::shared_ptr<Flow>> aborted;
    for (const auto& [key, flow] : flows_) {
      if (AccountOf(key) == account) aborted.push_back(flow);
    }
    for (const auto& flow : aborted) flow->Abort(error);
  }

  bool empty() const { return flows_.empty(); }

 private:
  static int64_t AccountOf(int64_t account) { return account; }
  template <class Record>
  static int64_t AccountOf(const Record& record) {
    return record.account_id;
  }

  std::map<Key, std::shared_ptr<Flow>> flows_;
  platform::WeakBinder weak_;
};

}  // namespace qx
