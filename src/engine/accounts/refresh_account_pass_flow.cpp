#include "engine/accounts/refresh_account_pass_flow.h"

#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

void TakeServers(const entity::AccountConfig& verified, entity::AccountConfig* config) {
  config->IMAPServerConfig = verified.IMAPServerConfig;
  if (verified.SMTPServerConfig) {
    config->SMTPServerConfig = verified.SMTPServerConfig;
  } else if (config->SMTPServerConfig) {
    auto sending = std::make_shared<entity::SMTPServerConfig>(*config->SMTPServerConfig);
    sending->verifyMethod = verified.IMAPServerConfig->verifyMethod;
    sending->pass = verified.IMAPServerConfig->pass;
    sending->refreshToken = verified.IMAPServerConfig->refreshToken;
    config->SMTPServerConfig = std::move(sending);
  }
}

}  // namespace

void RefreshAccountPassFlow::Run(int64_t account, const entity::AccountConfig& verified, Callback callback) {
  ChangeServers(
      account, [=](entity::AccountConfig* config) { TakeServers(verified, config); }, std::move(callback));
}

void RefreshAccountPassFlow::ChangeServers(int64_t account, const Change& change, Callback callback) {
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return UpdatePassOnDB(account, change); },
      weak_.Bind([=, this, callback = std::move(callback)](bool stored) {
        const bool updated = stored && DidUpdatePass(account, change);
        if (callback) callback(updated);
      }));
}

bool RefreshAccountPassFlow::UpdatePassOnDB(int64_t account, const Change& change) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  storage::AccountConfigProvider* const provider = storage->config_provider();
  const bool stored = storage->ExecuteInTransaction([&] {
    entity::AccountConfig config;
    if (!provider->LoadAccountConfig(&config) || !entity::GetImapServer(config)) return false;
    change(&config);
    return provider->SetIMAPServerConfig(config.IMAPServerConfig) &&
           (!config.SMTPServerConfig || provider->SetSMTPServerConfig(config.SMTPServerConfig));
  });
  if (!stored) LOG(ERROR) << ": Update pass failed." << shared::ToText(storage->GetLastError());
  return stored;
}

bool RefreshAccountPassFlow::DidUpdatePass(int64_t account, const Change& change) {
  LOG(INFO) << "DidUpdatePass"
            << ": Refresh token to DB success.";
  const bool cached = cache::ChangeAccount(account, [&](entity::AccountInfo* info) { change(&info->config); });
  if (!cached) return false;
  cache::UpdateAccountAuthentication(account, true);
  notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kVerified,
                                                 *cache::GetAccountMeta(account));
  return true;
}

}  // namespace qx
