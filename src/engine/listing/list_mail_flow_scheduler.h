#pragma once

#include "engine/frame/flow_scheduler.h"
#include "engine/frame/flow_table.h"
#include "engine/listing/list_mail_flow.h"
#include "entity/mailbox.h"
#include "model/lookup/flow_types.h"

namespace qx {

// Lists mails of the server, one flow at a time for each mailbox and direction. filter: a MailFilter; only webmail
// servers apply it. Callbacks run in a task of their own, but for refusals, which are answered at once.
class ListMailFlowScheduler final : public FlowScheduler {
 public:
  void ListNew(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
               ListMailCallback callback, ProgressCallback progress = {});
  void ListOld(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter, int priority,
               ListMailCallback callback, ProgressCallback progress = {});
  // With a flow that its protocol has set up for certain mails, wherever they lie in the mailbox.
  void ListChosen(const entity::Mailbox& mailbox, std::shared_ptr<ListMailFlow> flow, ListMailCallback callback);
  bool IsListingNew(const entity::Mailbox& mailbox) const { return new_flows_.Find(mailbox); }
  void OnAccountEvent(const entity::AccountMeta& account) override;

  // A listing brings one page. The callback hears when more new mails may lie below it.
  void SetBacklogCallback(std::function<void(int64_t account)> callback) { backlog_ = std::move(callback); }
  void TellBacklog(int64_t account) const;

 private:
  FlowTable<MailboxKey, ListMailFlow> new_flows_, old_flows_;
  FlowTable<MailboxKey, ListMailFlow> chosen_flows_;  // by account and a running number
  int64_t last_chosen_ = 0;
  std::function<void(int64_t account)> backlog_;
};

}  // namespace qx
