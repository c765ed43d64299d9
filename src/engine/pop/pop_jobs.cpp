/*
 * Each Run builds its operation for the account, fills in what it needs and then hands it to the
 * shared POP operation manager. If no operation can be made, Run returns without starting one.
 */
#include "engine/pop/pop_jobs.h"

namespace qx {

void POPFetchMessagesJob::Run(int64_t account, const mail::POPFetchMessagesOperation::Callback& callback) {
  const auto operation = MakeOperation<mail::POPFetchMessagesOperation>(account, callback);
  if (operation) operations_.RunOperation(mail::GetPOPOperationManager(), operation);
}

void POPFetchMessageJob::Run(int64_t account, const std::string& uidl,
                             const mail::POPFetchMessageOperation::Callback& callback) {
  const auto operation = MakeOperation<mail::POPFetchMessageOperation>(account, callback);
  if (!operation) return;
  operation->SetMessage({.uidl = uidl});
  operations_.RunOperation(mail::GetPOPOperationManager(), operation);
}

void POPDeleteMailJob::Run(int64_t account, const mail::POPMessageEntry& message, bool quit,
                           const std::function<void(const shared::ErrorPtr& error)>& callback) {
  // The operation's callback has a second argument, which says nothing to those who delete, so it
  // is dropped here.
  const auto operation = MakeOperation<mail::POPDeleteMessageOperation>(
      account, [callback](const shared::ErrorPtr& error, const auto&) { callback(error); });
  if (!operation) return;
  // Message and quit are set before the operation is handed over, since it may start at once.
  operation->SetMessage(message);
  operation->SetQuit(quit);
  operations_.RunOperation(mail::GetPOPOperationManager(), operation);
}

}  // namespace qx
