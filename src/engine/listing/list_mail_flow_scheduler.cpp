/*
 * Keeps the running flows in three tables and decides whether a request joins one, starts one or
 * is refused. ListNew and ListOld first ask Refuse, then look for a flow of the same mailbox, and
 * only without one have the server of the account kind make it. A new flow enters its table before
 * it is started, so that later requests find it. ListChosen gets its flow ready made and never
 * joins another.
 */
#include "engine/listing/list_mail_flow_scheduler.h"

#include "engine/frame/mail_server.h"
#include "model/cache/accounts.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

constexpr const char* kName = "qx::ListMailFlowScheduler";

// For requests that got no flow. Posting it means that the caller hears after its own call has
// returned, as with the answer of a flow.
void PostAnswer(ListMailCallback callback, const shared::ErrorPtr& error, bool has_more) {
  if (!callback) return;
  ListMailResult result;
  result.has_more = has_more;
  shared::PostTaskToMain([callback = std::move(callback), error, result] { callback(error, {}, result); });
}

// True: the request was answered.
bool Refuse(const entity::Mailbox& mailbox, std::string_view warning, const ListMailCallback& callback) {
  // Migration is checked before the account, so its error wins if both apply. The callback runs
  // within this call, and the caller must then return without starting a flow.
  shared::ErrorPtr error = RefuseWhileMigrating(mailbox.account_id, warning);
  if (!error && !cache::GetAccountMeta(mailbox.account_id)) error = MakeNoAccountError(kName);
  if (error && callback) callback(error, {}, {});
  return error != nullptr;
}

}  // namespace

void ListMailFlowScheduler::ListNew(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter,
                                    int priority, ListMailCallback callback, ProgressCallback progress) {
  if (Refuse(mailbox, "Migration is running, can't list new mails", callback)) return;
  ListMailFlow* flow = new_flows_.Find(mailbox);
  if (flow) {
    // The request joins the running flow, which may gain urgency from it, but keeps the options
    // and filter it was started with.
    flow->RaisePriority(priority);
  } else {
    auto made = MailServer::Of(mailbox.account_kind)->MakeListNewFlow(mailbox, priority);
    // Without a flow there are two outcomes: a refusal is answered as an error with has_more true,
    // and no refusal as a success with no mails and has_more false.
    if (!made.flow) return PostAnswer(std::move(callback), made.refusal, made.refusal != nullptr);
    flow = new_flows_.Add(mailbox, std::move(made.flow));
  }
  // Set before ListNew, which may start the work at once. A joining request passes its progress
  // callback on too.
  if (progress) flow->SetProgressCallback(std::move(progress));
  flow->ListNew(options, filter, std::move(callback));
}

void ListMailFlowScheduler::ListOld(const entity::Mailbox& mailbox, const ListMailOptions& options, int filter,
                                    int priority, ListMailCallback callback, ProgressCallback) {
  if (Refuse(mailbox, "Migration is running, can't list old mails", callback)) return;
  ListMailFlow* flow = old_flows_.Find(mailbox);
  if (flow) {
    flow->RaisePriority(priority);
  } else {
    auto made = MailServer::Of(mailbox.account_kind)->MakeListOldFlow(mailbox, priority);
    if (!made.flow) return PostAnswer(std::move(callback), made.refusal, made.refusal != nullptr);
    flow = old_flows_.Add(mailbox, std::move(made.flow));
  }
  flow->ListOld(options, filter, std::move(callback));
}

void ListMailFlowScheduler::ListChosen(const entity::Mailbox& mailbox, std::shared_ptr<ListMailFlow> flow,
                                       ListMailCallback callback) {
  if (Refuse(mailbox, "Migration is running, can't list old mails", callback)) return;
  // The number goes up with each call, for all accounts together: keys end in "1", "2", "3". So
  // two selections in one mailbox run side by side, while the account id in the key still lets
  // AbortAccount find them.
  chosen_flows_.Add({mailbox.account_id, std::to_string(++last_chosen_)}, std::move(flow))
      ->ListOld({}, kAllMails, std::move(callback));
}

void ListMailFlowScheduler::TellBacklog(int64_t account) const {
  if (backlog_) backlog_(account);
}

// The kind of event is not looked at: whichever arrives here ends the account's listings in all
// three tables with the same error.
void ListMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  const shared::ErrorPtr error = MakeNoAccountError(kName);
  new_flows_.AbortAccount(account.id, error);
  old_flows_.AbortAccount(account.id, error);
  chosen_flows_.AbortAccount(account.id, error);
}

}  // namespace qx
