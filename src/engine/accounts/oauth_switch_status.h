#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "protocol/config/app_track_config_query.h"
#include "protocol/config/qq_login_config_query.h"

namespace qx {

struct FestivalSettings {
  std::string tag, url, md5;
};

// Holds what the maker's services have decided for the client. It answers at once when it knows the answer, from this
// run or, for the switches, from an earlier one; else when the query ends. Every question also asks the service again.
// A query that fails changes nothing. UI thread.
class OAuthSwitchStatus {
 public:
  enum Provider { kGmail = 0, kHotmail = 1 };
  using VariantCallback = std::function<void(int variant)>;

  static OAuthSwitchStatus* GetInstance() { return platform::Lazy<OAuthSwitchStatus>::Get(); }

  // Off, or empty, when nothing is known and the query fails.
  void GetOAuthSwitch(Provider provider, std::function<void(bool on)> callback);
  void GetFestivalSettings(std::function<void(const FestivalSettings& settings)> callback);
  void GetServerConfigs(std::function<void(const ServerConfigs& configs)> callback);

  // Which of the ways to log in to QQ mail has the most weight: 1, 2 or 3; 3 when nothing is known.
  void GetQQLoginVariant(VariantCallback callback);
  int GetQQLoginVariantNow() const;
  void RefreshQQLogin(VariantCallback callback);  // waits for a new query

  void Refresh();

 private:
  using ConfigCallback = std::function<void(const AppTrackConfig& config)>;

  void GetAppConfig(ConfigCallback callback);
  void QueryAppConfig();
  void DidQueryAppConfig(std::unique_ptr<AppTrackConfig> config);
  void QueryQQLogin();
  void DidQueryQQLogin(std::unique_ptr<QQLoginConfig> config);

  AppTrackConfigQuery app_query_;
  std::unique_ptr<AppTrackConfig> app_config_;
  std::vector<ConfigCallback> waiting_for_config_;

  QQLoginConfigQuery qq_query_;
  std::unique_ptr<QQLoginConfig> qq_login_;
  std::vector<VariantCallback> waiting_for_variant_;
};

}  // namespace qx
