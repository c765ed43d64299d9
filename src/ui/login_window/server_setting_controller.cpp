#include "ui/login_window/server_setting_controller.h"

#include "engine/accounts/account_servers.h"
#include "platform/base/log.h"

namespace ui {

void ServerSettingController::SaveConfig(const std::vector<qx::DetectInfo>& servers, bool save_only,
                                         Callback callback) {
  servers_ = servers;
  save_only_ = save_only;
  detect_flow_ = std::make_unique<qx::AccountConfigDetectFlow>();
  for (const qx::DetectInfo& server : servers) detect_flow_->AddServerConfig(server);
  const auto did_detect = [this, callback = std::move(callback)](const shared::ErrorPtr& error,
                                                                 std::unique_ptr<entity::AccountInfo> account) {
    DidDetect(error, account->config, callback);
  };
  detect_flow_->Start(true, weak_.Bind(did_detect));
}

void ServerSettingController::DidDetect(const shared::ErrorPtr& error, const entity::AccountConfig& found,
                                        Callback callback) {
  if (error && !save_only_) return callback(error);
  if (error) LOG(INFO) << "Servers are stored that do not work now. " << shared::ToText(error);
  entity::AccountConfig config = found;
  for (const qx::DetectInfo& server : servers_) {
    if (error) qx::SetServerConfig(server, &config);
  }
  qx::StoreAccountServers(account_, config, !error, weak_.Bind(std::move(callback)));
}

}  // namespace ui
