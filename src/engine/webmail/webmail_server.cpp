#include "engine/webmail/webmail_server.h"

#include "engine/webmail/fetch_data_flows.h"
#include "engine/webmail/fetch_mail_flow_rorav.h"
#include "engine/webmail/list_mail_flow_rorav.h"
#include "engine/webmail/sync_folders_flow_rorav.h"
#include "protocol/rorav/core.h"

namespace qx {

void WebmailServer::CheckLogin(const entity::AccountConfig& config, int priority, DoneCallback done) {
  if (!config.RoravServerConfig) return MailServer::CheckLogin(config, priority, std::move(done));
  rorav::Core::GetInstance()->Verify(
      config.RoravServerConfig->user, config.RoravServerConfig->pass, true,
      [done = std::move(done)](const auto&, const shared::ErrorPtr& error, const auto&) { done(error); });
}

FlowOrRefusal<ListMailFlow> WebmailServer::MakeListNewFlow(const entity::Mailbox& mailbox, int) {
  return {std::make_shared<ListMailFlowRorav>(mailbox)};
}

FlowOrRefusal<ListMailFlow> WebmailServer::MakeListOldFlow(const entity::Mailbox& mailbox, int) {
  return {std::make_shared<ListMailFlowRorav>(mailbox)};
}

FlowOrRefusal<FetchMailFlowCommon> WebmailServer::MakeFetchMailFlow(int64_t account, int priority) {
  return {std::make_shared<FetchMailFlowRorav>(account, priority)};
}

FlowOrRefusal<FetchPartFlow> WebmailServer::MakeFetchPartFlow(const AttachmentKey& attachment, int) {
  return {std::make_shared<FetchPartFlowRorav>(attachment)};
}

FlowOrRefusal<FetchMessageFlow> WebmailServer::MakeFetchMessageFlow(const entity::MailKey& mail, int) {
  return {std::make_shared<FetchMessageFlowRorav>(mail)};
}

FlowOrRefusal<SyncFoldersFlow> WebmailServer::MakeSyncFoldersFlow(int64_t account, int) {
  return {std::make_shared<SyncFoldersFlowRorav>(account)};
}

}  // namespace qx
