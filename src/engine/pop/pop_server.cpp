/*
 * Chooses the POP3 class for each kind of work that the engine asks for and passes on account,
 * mail and priority. The flows are made anew for each call and returned as shared pointers, while
 * the push service is one shared instance. The login check alone talks to the server from here, by
 * an operation that it puts straight into the POP manager.
 */
#include "engine/pop/pop_server.h"

#include "engine/pop/automator_forward_pop.h"
#include "engine/pop/fetch_mail_flow_pop.h"
#include "engine/pop/fetch_message_flow_pop.h"
#include "engine/pop/fetch_part_flow_pop.h"
#include "engine/pop/folder_operation_flow_pop.h"
#include "engine/pop/list_mail_flow_pop.h"
#include "engine/pop/mail_free_delete_pop.h"
#include "engine/pop/mail_free_flow_pop.h"
#include "engine/pop/push_service_pop.h"
#include "engine/sending/send_mail_flow.h"
#include "entity/account_traits.h"
#include "model/lookup/session_info.h"
#include "protocol/base/operation_manager.h"

namespace qx {

// A config without a POP3 server is left to the base class. The session info is built from the
// config before the operation is queued, so the callback needs nothing but done.
void PopServer::CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) {
  const entity::POPServerConfig* const server = entity::GetPopServer(config);
  if (!server) return MailServer::CheckLogin(config, priority, std::move(done));
  auto operation = std::make_shared<mail::POPCheckAccountOperation>(CreatePOPSessionInfo(*server), priority);
  operation->SetCallback([done = std::move(done)](const shared::ErrorPtr& error, mail::Nothing) { done(error); });
  mail::GetPOPOperationManager()->Add(std::move(operation));
}

void PopServer::TryNewAccount(const entity::AccountConfig& config, int priority, DoneCallback done) {
  // The same test as in CheckLogin, so that both treat a config without a POP3 server alike.
  if (!entity::GetPopServer(config)) return MailServer::TryNewAccount(config, priority, std::move(done));
  done(nullptr);  // its login was checked when the server was found
}

FlowOrRefusal<ListMailFlow> PopServer::MakeListNewFlow(const entity::Mailbox& mailbox, int priority) {
  return {std::make_shared<ListMailFlowPOP>(mailbox, priority)};
}

PushService* PopServer::GetPushService() {
  return PushServicePOP::GetInstance();
}

FlowOrRefusal<FetchMailFlowCommon> PopServer::MakeFetchMailFlow(int64_t account, int priority) {
  return {std::make_shared<FetchMailFlowPOP>(account, priority)};
}

// The priority is not passed on: this flow takes the attachment alone.
FlowOrRefusal<FetchPartFlow> PopServer::MakeFetchPartFlow(const AttachmentKey& attachment, int) {
  return {std::make_shared<FetchPartFlowPOP>(attachment)};
}

FlowOrRefusal<FetchMessageFlow> PopServer::MakeFetchMessageFlow(const entity::MailKey& mail, int priority) {
  return {std::make_shared<FetchMessageFlowPop>(mail, priority)};
}

// POP3 can only receive, so mails go out by SMTP.
FlowOrRefusal<SendMailFlow> PopServer::MakeSendMailFlow(const entity::MailPtr& mail) {
  return {std::make_shared<SendMailFlowSMTP>(mail)};
}

FlowOrRefusal<AutomatorRunner> PopServer::MakeForwardRunner(const entity::AccountKey& account,
                                                            const entity::Automator& job) {
  return {std::make_shared<AutomatorForwardPOP3>(account, job)};
}

// The flow works on the account's stored folders; no priority is needed, as it asks no server.
FlowOrRefusal<FolderOperationFlow> PopServer::MakeFolderOperationFlow(const entity::AccountMeta& account, int) {
  return {std::make_shared<FolderOperationFlowPop>(account)};
}

FlowOrRefusal<MailFreeFlow> PopServer::MakeFreeFlow(const entity::AccountKey& account) {
  return {std::make_shared<MailFreeFlowPop>(account)};
}

FlowOrRefusal<MailFreeDelete> PopServer::MakeFreeDelete(MailSpaceContext* context) {
  return {std::make_shared<POP3MailFreeDelete>(context)};
}

}  // namespace qx
