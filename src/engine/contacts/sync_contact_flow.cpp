#include "engine/contacts/sync_contact_flow.h"

#include "engine/contacts/find_contact_server.h"
#include "engine/frame/flow_manager.h"
#include "engine/usage/perf_stat.h"
#include "model/cache/accounts.h"
#include "model/lookup/access_token.h"
#include "platform/base/log.h"

namespace qx {
void SyncContactFlow::Start(SyncContactDelegate delegate) {
  delegates_.push_back(std::move(delegate));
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
  const auto context = MakeContext(enterprise);
  const auto progress = [this, enterprise](int64_t fetched, int64_t to_fetch) {
    for (const SyncContactDelegate& delegate : std::vector(delegates_)) {
      if (delegate.on_progress) delegate.on_progress(account_id_, enterprise, fetched, to_fetch);
    }
  };
  downlink_ = std::make_unique<SyncDownlinkContactFlow>(
      context, progress, [this, enterprise](const shared::ErrorPtr& error) { DidDownlink(enterprise, error); });
  downlink_->Start();
}

void SyncContactFlow::DidDownlink(bool enterprise, const shared::ErrorPtr& error) {
  for (const SyncContactDelegate& delegate : std::vector(delegates_)) {
    if (delegate.on_downlinked) delegate.on_downlinked(account_id_, enterprise);
  }
  if (completed()) return;  // one of them removed the account
  if (!first_error_) first_error_ = error;
  enterprise ? Finish(first_error_) : DoDownlink(true);
}

void SyncContactFlow::Finish(const shared::ErrorPtr& error) {
  if (completed()) return;
  uplink_.reset();
  downlink_.reset();
  for (const SyncContactDelegate& delegate : std::exchange(delegates_, {})) {
    if (delegate.on_complete) delegate.on_complete(account_id_, error);
  }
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

void SyncContactFlowScheduler::Sync(int64_t account, SyncContactDelegate delegate) {
  SyncContactFlow* flow = flows_.Find(account);
  if (!flow) flow = flows_.Add(account, std::make_shared<SyncContactFlow>(account));
  flow->Start(std::move(delegate));
}

void SyncContactService::SyncAccount(int64_t account, DoneCallback done) {
  const auto complete = [done = std::move(done)](int64_t account, const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "Sync contacts account " << account << " error " << shared::ToText(error);
    if (done) done(error);
  };
  FlowManager::GetInstance()->Get<SyncContactFlowScheduler>()->Sync(account, {.on_complete = complete});
}

void SyncContactService::FindServerAndSync(int64_t account, DoneCallback done) {
  FindContactServer(account, [account, done = std::move(done)] { SyncAccount(account, done); });
}

}  // namespace qx
