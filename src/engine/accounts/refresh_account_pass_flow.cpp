#include "engine/accounts/refresh_account_pass_flow.h"

#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_storage.h"
#include "storage/app/main_storage.h"

namespace qx {
namespace {

template <class Config>
void ReplaceSecret(const std::string& value, bool is_token, std::shared_ptr<const Config>* config) {
  if (!*config) return;
  auto changed = std::make_shared<Config>(**config);
  (is_token ? changed->refreshToken : changed->pass) = value;
  *config = std::move(changed);
}

void ReplaceSecrets(const std::string& value, bool is_token, entity::AccountConfig* config) {
  ReplaceSecret(value, is_token, &config->IMAPServerConfig);
  ReplaceSecret(value, is_token, &config->SMTPServerConfig);
}

}  // namespace

void RefreshAccountPassFlow::Run(int64_t account, const std::string& value, bool is_token,
                                 std::function<void(bool stored)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return UpdatePassOnDB(account, value, is_token); },
      weak_.Bind([=, this, callback = std::move(callback)](bool stored) {
        const bool updated = stored && DidUpdatePass(account, value, is_token);
        if (callback) callback(updated);
      }));
}

bool RefreshAccountPassFlow::UpdatePassOnDB(int64_t account, const std::string& value, bool is_token) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage || storage->account().kind != entity::kImap) return false;
  storage::AccountConfigProvider* const provider = storage->config_provider();
  const bool stored = storage->ExecuteInTransaction([&] {
    entity::AccountConfig config;
    if (!provider->LoadAccountConfig(&config) || !config.IMAPServerConfig) return false;
    ReplaceSecrets(value, is_token, &config);
    return provider->SetIMAPServerConfig(config.IMAPServerConfig) &&
           (!config.SMTPServerConfig || provider->SetSMTPServerConfig(config.SMTPServerConfig));
  });
  if (!stored) LOG(ERROR) << ": Update pass failed." << shared::ToText(storage->GetLastError());
  return stored;
}

bool RefreshAccountPassFlow::DidUpdatePass(int64_t account, const std::string& value, bool is_token) {
  LOG(INFO) << "DidUpdatePass"
            << ": Refresh token to DB success.";
  const bool cached =
      cache::ChangeAccount(account, [&](entity::AccountInfo* info) { ReplaceSecrets(value, is_token, &info->config); });
  if (!cached) return false;
  cache::UpdateAccountAuthentication(account, true);
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(account));
  return true;
}

}  // namespace qx
