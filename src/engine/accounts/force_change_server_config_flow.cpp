#include "engine/accounts/force_change_server_config_flow.h"

#include <algorithm>
#include <charconv>

#include "engine/accounts/oauth_switch_status.h"
#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "platform/base/log.h"
#include "protocol/base/session_manager.h"
#include "shared/service_settings.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "shared/version.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"

namespace qx {
namespace {

using IMAPConfigPtr = ForceChangeServerConfigFlow::IMAPConfigPtr;

// The login stays as it is.
IMAPConfigPtr Override(const entity::IMAPServerConfig& own, const ServerConfig& published) {
  auto changed = std::make_shared<entity::IMAPServerConfig>(own);
  changed->sslType = published.imap_security;
  changed->host = published.imap_server;
  changed->port = static_cast<uint16_t>(published.imap_port);
  return changed;
}

bool IsHostName(std::string_view text) {
  constexpr size_t kLongest = 253;
  const auto may_stand = [](char c) { return c > ' ' && c < 0x7F && !std::string_view("/\\@").contains(c); };
  return !text.empty() && text.size() <= kLongest && std::ranges::all_of(text, may_stand);
}

// Host and port of a server in the clear would not work with the account's own security either, so it is all or
// nothing.
bool ShouldOverride(const entity::IMAPServerConfig& own, const ServerConfig& published) {
  if (!IsHostName(published.imap_server) || published.imap_port <= 0 || published.imap_port > UINT16_MAX) return false;
  const IMAPConfigPtr changed = Override(own, published);
  if (changed->sslType == entity::ConnectionSecurity::Clear && own.sslType != entity::ConnectionSecurity::Clear) {
    LOG(WARNING) << "The published corporate server is not encrypted; the account keeps its own.";
    return false;
  }
  return changed->sslType != own.sslType || changed->host != own.host || changed->port != own.port;
}

bool IsProgramNewerThan(std::vector<uint32_t> version) {
  const std::string text = shared::GetAppVersion();
  std::vector<uint32_t> program;
  for (const std::string_view number : shared::SplitAndTrim(text, '.')) {
    std::from_chars(number.data(), number.data() + number.size(), program.emplace_back());
  }
  const size_t size = std::max(program.size(), version.size());
  program.resize(size);
  version.resize(size);
  return program > version;
}

bool StoreOverride(int64_t account, const ServerConfig& published) {
  storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(account);
  IMAPConfigPtr stored;
  const bool changed = provider && provider->GetIMAPServerConfig(&stored) && stored &&
                       provider->SetIMAPServerConfig(Override(*stored, published));
  if (!changed) LOG(ERROR) << "Failed override corp imap server config.";
  return changed;
}

// Those that have their new server. The version is noted only when all have: else the next start tries again.
std::vector<int64_t> StoreOverrides(std::vector<int64_t> accounts, const ServerConfig& published) {
  if (std::erase_if(accounts, [&](int64_t account) { return !StoreOverride(account, published); }) == 0) {
    WriteForceChangedCorpConfigVersion();
  }
  return accounts;
}

}  // namespace

std::vector<uint32_t> ReadForceChangedCorpConfigVersion() {
  const storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
  return settings ? settings->GetForceChangedCorpConfigVersion() : std::vector<uint32_t>();
}

void WriteForceChangedCorpConfigVersion() {
  storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
  if (settings) settings->SetForceChangedCorpConfigVersion(shared::GetAppVersion());
}

bool ForceChangeServerConfigFlow::IsCorporate(const IMAPConfigPtr& imap_config) {
  return imap_config && !imap_config->host.empty() &&
         imap_config->host == shared::GetServiceText("corporate_mail.host");
}

void ForceChangeServerConfigFlow::Run() {
  if (running_) return;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    if (IsCorporate(account->config.IMAPServerConfig)) accounts_.push_back(account->meta.id);
  }
  Start();
}

void ForceChangeServerConfigFlow::CheckForAccount(int64_t account, IMAPConfigPtr imap_config, Callback callback) {
  if (running_) return;
  adding_account_ = true;
  if (account != 0) accounts_ = {account};
  imap_config_ = std::move(imap_config);
  callback_ = std::move(callback);
  Start();
}

void ForceChangeServerConfigFlow::Start() {
  running_ = true;
  DetachFlow::Start();
  if (accounts_.empty() && !imap_config_) return Finish(false);
  OAuthSwitchStatus::GetInstance()->GetServerConfigs(
      weak_.Bind([this](const ServerConfigs& configs) { DidGetChangedConfigs(configs); }));
}

void ForceChangeServerConfigFlow::DidGetChangedConfigs(const ServerConfigs& configs) {
  if (configs.empty()) return Finish(false);
  const auto found = configs.find(shared::GetServiceText("corporate_mail.host"));
  if (found == configs.end()) {
    LOG(WARNING) << "Server configured an unexcepted config";
    return Finish(false);
  }
  server_config_ = found->second;
  const bool posted =
      shared::PostTaskForResult(shared::QX_DB, ReadForceChangedCorpConfigVersion,
                                weak_.Bind([this](const std::vector<uint32_t>& version) { DidReadVersion(version); }));
  if (!posted) Finish(false);
}

void ForceChangeServerConfigFlow::DidReadVersion(const std::vector<uint32_t>& applied_by) {
  if (!applied_by.empty() && !IsProgramNewerThan(applied_by)) return Finish(false);
  if (adding_account_) return ShouldOverride(*imap_config_, *server_config_) ? UpdateCorpConfig() : Finish(false);
  // While the service was asked the user may have removed an account, or given it another server.
  std::erase_if(accounts_, [this](int64_t account) {
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
    return !config || !IsCorporate(config->IMAPServerConfig) ||
           !ShouldOverride(*config->IMAPServerConfig, *server_config_);
  });
  accounts_.empty() ? Finish(false) : UpdateCorpConfig();
}

void ForceChangeServerConfigFlow::UpdateCorpConfig() {
  if (accounts_.empty()) return DidUpdateCorpConfig({});
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [accounts = accounts_, published = server_config_] { return StoreOverrides(accounts, *published); },
      weak_.Bind([this](const std::vector<int64_t>& changed) {
        changed.empty() ? Finish(false) : DidUpdateCorpConfig(changed);
      }));
  if (!posted) Finish(false);
}

void ForceChangeServerConfigFlow::DidUpdateCorpConfig(const std::vector<int64_t>& changed) {
  if (adding_account_) {
    const std::string key = CreateIMAPSessionInfo(*imap_config_)->GetKey();
    mail::SessionManager::GetInstance()->RemoveSessions(key);
    LOG(INFO) << "Invalidated all sessions for corp session with key : " << key;
    imap_config_ = Override(*imap_config_, *server_config_);
  }
  for (const int64_t account : changed) {
    cache::ChangeAccount(account, [this](entity::AccountInfo* info) {
      if (IMAPConfigPtr& cached = info->config.IMAPServerConfig) cached = Override(*cached, *server_config_);
    });
  }
  Finish(true);
}

void ForceChangeServerConfigFlow::Finish(bool changed) {
  running_ = false;
  if (callback_) {
    shared::PostTaskToMain(
        [callback = std::exchange(callback_, nullptr), changed, config = imap_config_] { callback(changed, config); });
  }
  DetachFlow::Finish();
}

}  // namespace qx
