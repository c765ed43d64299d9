#include "engine/listing/list_mail_flow_scheduler.h"

#include "engine/imap/list_mail_flow_imap.h"
#include "engine/pop/list_mail_flow_pop.h"
#include "model/cache/accounts.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowScheduler";

std::shared_ptr<ListMailFlow> MakeFlow(const entity::Mailbox& mailbox, int priority) {
  switch (mailbox.account_kind) {
    case entity::kImap:
      return std::make_shared<ListMailFlowIMAP>(mailbox, priority);
    case entity::kPop:
      return std::make_shared<ListMailFlowPOP>(mailbox, priority);
    default:
      return nullptr;
  }
}

void PostAnswer(ListMailCallback callback, const shared::ErrorPtr& error, bool has_more) {
  if (!callback) return;
  ListMailResult result;
  result.has_more = has_more;
  shared::PostTaskToMain([callback = std::move(callback), error, result] { callback(error, {}, result); });
}

// True: the request was answered.
bool Refuse(const entity::Mailbox& mailbox, std::string_view warning, const ListMailCallback& callback) {
  shared::ErrorPtr error = RefuseWhileMigrating(mailbox.account_id, warning);
  if (!error && !cache::GetAccountMeta(mailbox.account_id)) error = MakeNoAccountError(kName);
  if (error && callback) callback(error, {}, {});
  return error != nullptr;
}

}  // namespace

void ListMailFlowScheduler::ListNew(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter,
                                    int priority, ListMailCallback callback, ProgressCallback progress) {
  if (Refuse(mailbox, "Migration is running, can't list new mails", callback)) return;
  ListMailFlow* const flow = FindOrMakeFlow(&new_flows_, mailbox, priority);
  if (!flow) {
    return PostAnswer(std::move(callback),
                      shared::MakeLogicError(0, kName, "Mails of this kind of account cannot be listed."), true);
  }
  if (progress) flow->SetProgressCallback(std::move(progress));
  flow->ListNew(options, filter, std::move(callback));
}

void ListMailFlowScheduler::ListOld(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter,
                                    int priority, ListMailCallback callback, ProgressCallback) {
  if (Refuse(mailbox, "Migration is running, can't list old mails", callback)) return;
  if (mailbox.account_kind == entity::kPop || mailbox.account_kind == entity::kActiveSync) {
    return PostAnswer(std::move(callback), nullptr, false);  // all that there is was listed with the new mails
  }
  ListMailFlow* const flow = FindOrMakeFlow(&old_flows_, mailbox, priority);
  if (!flow) {
    return PostAnswer(std::move(callback),
                      shared::MakeLogicError(0, kName, "Mails of this kind of account cannot be listed."), true);
  }
  flow->ListOld(options, filter, std::move(callback));
}

void ListMailFlowScheduler::ListByUids(const entity::Mailbox& mailbox, uint32_t uid_validity,
                                       const shared::IndexSet& uids, int priority, ListMailCallback callback) {
  if (Refuse(mailbox, "Migration is running, can't list old mails", callback)) return;
  const auto flow = std::make_shared<ListMailFlowIMAP>(mailbox, priority);
  flow->SetUids(uid_validity, uids);
  chosen_flows_.Add({mailbox.account_id, std::to_string(++last_chosen_)}, flow);
  flow->ListOld({}, kAllMails, std::move(callback));
}

ListMailFlow* ListMailFlowScheduler::FindOrMakeFlow(Table* flows, const entity::Mailbox& mailbox, int priority) {
  if (ListMailFlow* const running = flows->Find(mailbox)) {
    running->RaisePriority(priority);
    return running;
  }
  std::shared_ptr<ListMailFlow> flow = MakeFlow(mailbox, priority);
  return flow ? flows->Add(mailbox, std::move(flow)) : nullptr;
}

void ListMailFlowScheduler::TellBacklog(int64_t account) const {
  if (backlog_) backlog_(account);
}

void ListMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  new_flows_.AbortAccount(account.id, error);
  old_flows_.AbortAccount(account.id, error);
  chosen_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
