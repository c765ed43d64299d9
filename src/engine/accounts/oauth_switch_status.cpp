#include "engine/accounts/oauth_switch_status.h"

#include "model/settings/config_service_manager.h"

namespace qx {
namespace {

constexpr char kGmailKey[] = "OAuthSwitchStatus", kHotmailKey[] = "HotmailOAuthSwitchStatus", kQQLoginKey[] = "QQLogin";

// Of equal weights the later one wins.
int GetVariant(const QQLoginConfig* config) {
  if (!config || config->qqLoginC >= std::max(config->qqLoginA, config->qqLoginB)) return 3;
  return config->qqLoginB >= config->qqLoginA ? 2 : 1;
}

}  // namespace

void OAuthSwitchStatus::GetOAuthSwitch(Provider provider, std::function<void(bool on)> callback) {
  const std::string stored = config::GetAppString(provider == kGmail ? kGmailKey : kHotmailKey);
  if (!app_config_ && !stored.empty()) {
    callback(stored == "1");
    return QueryAppConfig();
  }
  GetAppConfig([provider, callback = std::move(callback)](const AppTrackConfig& config) {
    callback(provider == kGmail ? config.gmail_use_oauth : config.hotmail_use_oauth);
  });
}

void OAuthSwitchStatus::GetFestivalSettings(std::function<void(const FestivalSettings& settings)> callback) {
  GetAppConfig([callback = std::move(callback)](const AppTrackConfig& config) {
    callback({config.festival_tag, config.festival_url, config.festival_md5});
  });
}

void OAuthSwitchStatus::GetServerConfigs(std::function<void(const ServerConfigs& configs)> callback) {
  GetAppConfig([callback = std::move(callback)](const AppTrackConfig& config) { callback(config.server_configs); });
}

void OAuthSwitchStatus::GetQQLoginVariant(VariantCallback callback) {
  if (const std::string stored = config::GetAppString(kQQLoginKey); !qq_login_ && !stored.empty()) {
    qq_login_ = std::make_unique<QQLoginConfig>();
    qq_login_->FromJson(shared::JsonRead(stored));
  }
  if (!qq_login_) return RefreshQQLogin(std::move(callback));
  callback(GetQQLoginVariantNow());
  QueryQQLogin();
}

int OAuthSwitchStatus::GetQQLoginVariantNow() const {
  return GetVariant(qq_login_.get());
}

void OAuthSwitchStatus::RefreshQQLogin(VariantCallback callback) {
  waiting_for_variant_.push_back(std::move(callback));
  QueryQQLogin();
}

void OAuthSwitchStatus::Refresh() {
  QueryAppConfig();
  QueryQQLogin();
}

void OAuthSwitchStatus::GetAppConfig(ConfigCallback callback) {
  if (app_config_) {
    callback(AppTrackConfig(*app_config_));  // a copy: the caller may run a loop in which the next answer comes
  } else {
    waiting_for_config_.push_back(std::move(callback));
  }
  QueryAppConfig();
}

void OAuthSwitchStatus::QueryAppConfig() {
  if (!app_query_.IsRunning()) app_query_.Start(std::bind_front(&OAuthSwitchStatus::DidQueryAppConfig, this));
}

void OAuthSwitchStatus::DidQueryAppConfig(std::unique_ptr<AppTrackConfig> config) {
  const AppTrackConfig answer = config ? *config : AppTrackConfig();
  if (config) {
    config::StoreAppText(kGmailKey, config->gmail_use_oauth ? "1" : "0");
    config::StoreAppText(kHotmailKey, config->hotmail_use_oauth ? "1" : "0");
    app_config_ = std::move(config);
  }
  for (const ConfigCallback& callback : std::exchange(waiting_for_config_, {})) callback(answer);
}

void OAuthSwitchStatus::QueryQQLogin() {
  qq_query_.Start(std::bind_front(&OAuthSwitchStatus::DidQueryQQLogin, this));
}

void OAuthSwitchStatus::DidQueryQQLogin(std::unique_ptr<QQLoginConfig> config) {
  const int variant = GetVariant(config.get());
  if (config) {
    if (config->from_network) config::StoreAppText(kQQLoginKey, shared::JsonWrite(*config));
    qq_login_ = std::move(config);
  }
  for (const VariantCallback& callback : std::exchange(waiting_for_variant_, {})) callback(variant);
}

}  // namespace qx
