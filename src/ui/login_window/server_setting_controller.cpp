/*
 * Takes one save through its steps: the mail servers are tried, then the typed calendar and
 * contact servers if there are some, then the account is stored and after it the typed servers.
 * Each step starts the next from its callback, and what they share is kept in members. An error
 * ends the chain at callback_, but with save_only a refusal by the mail servers does not.
 */
#include "ui/login_window/server_setting_controller.h"

#include "engine/accounts/account_servers.h"
#include "platform/base/log.h"

namespace ui {

void ServerSettingController::SaveConfig(const std::vector<qx::DetectInfo>& servers,
                                         std::unique_ptr<qx::TypedServers> typed, bool save_only, Callback callback) {
  servers_ = servers;
  typed_ = std::move(typed);
  // Otherwise GetFailedTyped would still name the fault of the save before.
  failed_typed_ = {};
  save_only_ = save_only;
  callback_ = std::move(callback);
  detect_flow_ = std::make_unique<qx::AccountConfigDetectFlow>();
  for (const qx::DetectInfo& server : servers) detect_flow_->AddServerConfig(server);
  const auto did_detect = [this](const shared::ErrorPtr& error, std::unique_ptr<entity::AccountInfo> account) {
    DidDetect(error, account->config);
  };
  detect_flow_->Start(true, weak_.Bind(did_detect));
}

void ServerSettingController::DidDetect(const shared::ErrorPtr& error, const entity::AccountConfig& found) {
  if (error && !save_only_) return callback_(error);
  if (error) LOG(INFO) << "Servers are stored that do not work now. " << shared::ToText(error);
  verified_ = !error;
  config_ = found;
  // After a refusal the typed servers are written into the config; after a success it is stored as
  // found.
  for (const qx::DetectInfo& server : servers_) {
    if (error) qx::SetServerConfig(server, &config_);
  }
  if (!typed_) return DoStore();
  // Needs at least one server; the first one's login is also used for the typed servers.
  const qx::DetectInfo& login = servers_.front();
  typed_->Try(login.user, login.pass, [this](const qx::TypedServers::Result& result) { DidTryTyped(result); });
}

void ServerSettingController::DidTryTyped(const qx::TypedServers::Result& result) {
  if (result.fault == qx::TypedServers::kNone) return DoStore();
  failed_typed_ = result;
  callback_(shared::MakeNetError(0, "", "A typed server does not open."));
}

void ServerSettingController::DoStore() {
  qx::StoreAccountServers(account_, config_, verified_,
                          weak_.Bind([this](const shared::ErrorPtr& error) { DidStore(error); }));
}

void ServerSettingController::DidStore(const shared::ErrorPtr& error) {
  if (error || !typed_) return callback_(error);
  typed_->Store(account_, weak_.Bind([this](bool stored) {
    callback_(stored ? nullptr : shared::MakeDatabaseError(0, "", "The typed servers cannot be stored."));
  }));
}

}  // namespace ui
