#include "engine/contacts/sync_contact_flow.h"

#include "engine/contacts/find_contact_server.h"
#include "engine/frame/flow_manager.h"
#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "model/lookup/access_token.h"
#include "platform/base/log.h"

namespace qx {
void SyncContactFlow::Start(DoneCallback done) {
  callbacks_.push_back(std::move(done));
  if (std::exchange(started_, true)) return;
  LOG(INFO) << "Contact sync account_id " << account_id_ << " start.";
  DoGetToken();
}

void SyncContactFlow::DoGetToken() {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  if (!config) return Finish(MakeNoAccountError("qx::SyncContactFlow"));
  if (!UsesAccessToken(*config) || !cache::HasContactServer(account_id_)) return DoUplink();
  GetAccessToken(*config, weak_.Bind([this](const std::string& token) {
    if (!token.empty()) {
      access_token_ = token;
      return DoUplink();
    }
    LOG(WARNING) << "Contact sync account " << account_id_ << " access token empty.";
    Finish(shared::MakeLogicError(0, "qx::SyncContactFlow", "No access token."));
  }));
}

void SyncContactFlow::DoUplink() {
  const auto context = MakeContext(false);
  uplink_ = std::make_unique<SyncUplinkContactFlow>(context, [this](const shared::ErrorPtr&) { DoDownlink(false); });
  uplink_->Start();
}

void SyncContactFlow::DoDownlink(bool enterprise) {
  downlink_ = std::make_unique<SyncDownlinkContactFlow>(
      MakeContext(enterprise), [this, enterprise](const shared::ErrorPtr& error) { DidDownlink(enterprise, error); });
  downlink_->Start();
}

void SyncContactFlow::DidDownlink(bool enterprise, const shared::ErrorPtr& error) {
  if (!first_error_) first_error_ = error;
  enterprise ? Finish(first_error_) : DoDownlink(true);
}

void SyncContactFlow::Finish(const shared::ErrorPtr& error) {
  if (completed()) return;
  uplink_.reset();
  downlink_.reset();
  for (const DoneCallback& done : std::exchange(callbacks_, {})) done(error);
  if (const auto account = cache::GetAccount(account_id_)) {
    PerfStat::GetInstance()->RecordContactSync(account->meta.email, error != nullptr);
  }
  Complete();
}

// Without a server the host is empty, and every step ends at once.
std::shared_ptr<const ContactSyncContext> SyncContactFlow::MakeContext(bool enterprise) const {
  ContactSyncParam param = {.account_id = account_id_, .enterprise = enterprise, .access_token = access_token_};
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id_);
  if (const auto server = !config ? nullptr : enterprise ? config->EPContactConfig : config->ContactConfig) {
    param.user = config->GetUserName();
    param.password = config->GetPassword();
    param.https = server->ssl;
    param.host = server->host;
    while (param.host.ends_with('/')) param.host.pop_back();
    param.path = server->path;
    param.ctag = server->ctag;
  }
  return std::make_shared<ContactSyncContext>(param);
}

void SyncContactFlowScheduler::Sync(int64_t account, DoneCallback done) {
  SyncContactFlow* flow = flows_.Find(account);
  if (!flow) flow = flows_.Add(account, std::make_shared<SyncContactFlow>(account));
  flow->Start(std::move(done));
}

void SyncContactService::SyncAccount(int64_t account, DoneCallback done) {
  const auto complete = [account, done = std::move(done)](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "Sync contacts account " << account << " error " << shared::ToText(error);
    if (done) done(error);
  };
  FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->Sync(account, complete);
}

void SyncContactService::FindServerAndSync(int64_t account, DoneCallback done) {
  FindContactServer(account, [account, done = std::move(done)] { SyncAccount(account, done); });
}

}  // namespace qx
