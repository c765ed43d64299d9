#include "engine/accounts/account_servers.h"

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/session_info.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "protocol/base/session_manager.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

template <class Config>
DetectInfo MakeCandidate(const Config& server, int type, const std::string& password) {
  DetectInfo candidate;
  candidate.user = server.user;
  candidate.pass = password.empty() ? server.pass : password;
  candidate.host = server.host;
  candidate.port = server.port;
  candidate.security = server.sslType;
  candidate.type = type;
  return candidate;
}

void EndSessions(const entity::AccountConfig& config) {
  mail::SessionManager* const manager = mail::SessionManager::GetInstance();
  if (config.IMAPServerConfig) manager->RemoveSessions(CreateIMAPSessionInfo(*config.IMAPServerConfig)->GetKey());
  if (config.POPServerConfig) manager->RemoveSessions(CreatePOPSessionInfo(*config.POPServerConfig)->GetKey());
  if (config.SMTPServerConfig) manager->RemoveSessions(CreateSMTPSessionInfo(*config.SMTPServerConfig)->GetKey());
}

// `server` may have been read long ago: what the account has heard of its folders, it knows best itself.
as::ServerPtr KeepFolderKey(const as::ServerPtr& known, const as::ServerPtr& server) {
  const bool is_same =
      known && known->url == server->url && known->user == server->user && known->device_id == server->device_id;
  const auto changed = std::make_shared<entity::ActiveSyncServerConfig>(*server);
  changed->sync_key = is_same ? known->sync_key : "";
  return changed;
}

bool WriteExchangeServer(storage::AccountConfigProvider* provider, const as::ServerPtr& server) {
  as::ServerPtr known;
  provider->GetActiveSyncServerConfig(&known);
  return provider->SetActiveSyncServerConfig(KeepFolderKey(known, server));
}

shared::ErrorPtr DidStore(int64_t account, const entity::AccountConfig& config, bool verified) {
  const cache::AccountConfigPtr old = cache::GetAccountConfig(account);
  if (!old) return shared::MakeLogicError(0, "", "account is not exist.");
  cache::ChangeAccount(account, [&](entity::AccountInfo* info) {
    if (config.IMAPServerConfig) info->config.IMAPServerConfig = config.IMAPServerConfig;
    if (config.POPServerConfig) info->config.POPServerConfig = config.POPServerConfig;
    if (config.SMTPServerConfig) info->config.SMTPServerConfig = config.SMTPServerConfig;
    if (config.RoravServerConfig) info->config.RoravServerConfig = config.RoravServerConfig;
    as::ServerPtr& exchange = info->config.ActiveSyncServerConfig;
    if (config.ActiveSyncServerConfig) exchange = KeepFolderKey(exchange, config.ActiveSyncServerConfig);
    info->config.MailBackupType = config.MailBackupType;
  });
  EndSessions(*old);
  cache::UpdateAccountAuthentication(account, verified);
  notify::AccountNotification::GetList()->Invoke(
      verified ? notify::AccountNotification::kVerified : notify::AccountNotification::kLoginFailed,
      *cache::GetAccountMeta(account));
  return nullptr;
}

}  // namespace

std::vector<DetectInfo> GetAccountServers(const entity::AccountConfig& config, const std::string& password) {
  std::vector<DetectInfo> servers;
  if (const auto* const imap = entity::GetImapServer(config)) {
    servers.push_back(MakeCandidate(*imap, DetectInfo::kIMAP, password));
  } else if (const auto* const pop = entity::GetPopServer(config)) {
    servers.push_back(MakeCandidate(*pop, DetectInfo::kPOP3, password));
    servers.back().retentionTime = pop->retentionTime;
  }
  if (const auto* const exchange = entity::GetActiveSyncServer(config)) {
    DetectInfo& server = servers.emplace_back();
    server.type = DetectInfo::kActiveSync;
    server.url = exchange->url;
    server.user = exchange->user;
    server.domain = exchange->verify_domain;
    server.pass = password.empty() ? exchange->pass : password;
    server.stored = config.ActiveSyncServerConfig;
  }
  for (DetectInfo& server : servers) server.backupType = config.MailBackupType;
  if (!config.SMTPServerConfig) return servers;
  // A server of its own login for sending gets no other server's password. Where both are forgotten, the names tell.
  const entity::SMTPServerConfig& sending = *config.SMTPServerConfig;
  const auto name = [](const std::string& user) { return user.substr(0, user.find('@')); };
  const bool same_login = sending.pass == config.GetPassword() &&
                          (!sending.pass.empty() || name(sending.user) == name(config.GetUserName()));
  const bool is_forgotten = !same_login && sending.pass.empty() && !sending.user.empty();
  if (password.empty() || !is_forgotten)
    servers.push_back(MakeCandidate(sending, DetectInfo::kSMTP, same_login ? password : ""));
  return servers;
}

bool WriteAccountServers(int64_t account, const entity::AccountConfig& config) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  storage::AccountConfigProvider* const provider = storage->config_provider();
  const bool stored = storage->ExecuteInTransaction([&] {
    return (!config.IMAPServerConfig || provider->SetIMAPServerConfig(config.IMAPServerConfig)) &&
           (!config.POPServerConfig || provider->SetPOPServerConfig(config.POPServerConfig)) &&
           (!config.SMTPServerConfig || provider->SetSMTPServerConfig(config.SMTPServerConfig)) &&
           (!config.RoravServerConfig || provider->SetRoravServerConfig(config.RoravServerConfig)) &&
           (!config.ActiveSyncServerConfig || WriteExchangeServer(provider, config.ActiveSyncServerConfig)) &&
           provider->SetMailBackupType(config.MailBackupType);
  });
  if (!stored) LOG(ERROR) << "The servers of an account cannot be stored. " << shared::ToText(storage->GetLastError());
  return stored;
}

void StoreAccountServers(int64_t account, const entity::AccountConfig& config, bool verified,
                         std::function<void(const shared::ErrorPtr& error)> callback) {
  const auto did_store = [=, callback = std::move(callback)](bool stored) {
    const shared::ErrorPtr error =
        stored ? DidStore(account, config, verified) : shared::MakeDatabaseError(0, "", "save config on DB error.");
    if (callback) callback(error);
  };
  if (!shared::PostTaskForResult(
          shared::QX_DB, [=] { return WriteAccountServers(account, config); }, did_store)) {
    did_store(false);
  }
}

}  // namespace qx
