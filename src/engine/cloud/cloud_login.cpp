#include "engine/cloud/cloud_login.h"

#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "protocol/cloud/token_registry.h"
#include "shared/service_settings.h"
#include "shared/version.h"

namespace qx {
namespace {

using protocol::CloudCommandService;
using protocol::TokenRegistry;

// Those that are asked with the user's token.
std::array<CloudCommandService*, 3> GetUserServices() {
  TokenRegistry* const registry = TokenRegistry::GetInstance();
  return {registry->GetTavikService(), registry->GetQunService(), registry->GetProvider(TokenRegistry::kOwnData)};
}

void DidExpire(const std::string& token) {
  if (token.empty() || token != cache::GetAppCloudCache()->GetCloudToken()) return;  // there is a newer login
  LOG(INFO) << "Cloud token has expired.";
  SetCloudToken("");
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudTokenExpired);
}

class ResultStorage final : public cloud::CloudResultStorage {
 public:
  ResultStorage(CloudCommandService* service, bool is_common) : service_(service), is_common_(is_common) {}

 private:
  void OnResult(const cloud::CloudContext& sent, const cloud::CloudCommandResult& result,
                int64_t server_time) override {
    cloud::CloudContext* const context = service_->GetContext();
    if (server_time >= 0) context->time_offset = server_time - platform::NowSeconds();
    if (is_common_) return;
    if (cloud::IsCloudError(result.error, cloud::kTokenExpired)) {
      if (context->token == sent.token) context->token.clear();  // also that of a login that was not completed
      return DidExpire(sent.token);
    }
    if (result.error && !cloud::IsCloudError(result.error, cloud::kWrongClock)) return;  // it has refused us
    if (!result.cookies.empty()) context->cookies = result.cookies;
    if (result.token.empty()) return;
    if (HasCloudLogin()) return SetCloudToken(result.token);
    // Whoever has proved a login is known only once that is bound. Until then no other service gets the token: it would
    // hear that it has expired, and the login would be lost.
    context->token = result.token;
  }

  CloudCommandService* const service_;
  const bool is_common_;
};

void Prepare(CloudCommandService* service, const std::string& token, bool is_common) {
  service->SetContext(std::make_shared<cloud::CloudContext>(cloud::CloudContext{
      .token = token,
      .device_id = shared::ClientId::GetInstance()->Get(),
      .version_number = std::to_string(shared::GetAppVersionNumber()),
      .app_id = shared::GetPlatformCode(),
  }));
  service->SetResultStorage(std::make_shared<ResultStorage>(service, is_common));
}

}  // namespace

void PrepareCloudServices() {
  for (CloudCommandService* const service : GetUserServices()) {
    Prepare(service, cache::GetAppCloudCache()->GetCloudToken(), false);
  }
  Prepare(TokenRegistry::GetInstance()->GetProvider(TokenRegistry::kCommonData),
          shared::GetServiceText("common_cloud_token"), true);
}

bool HasCloudLogin() {
  const cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  return cloud->HasAnyBinding() && !cloud->GetCloudToken().empty();
}

void SetCloudToken(const std::string& token) {
  cache::GetAppCloudCache()->SetCloudToken(token);
  for (const CloudCommandService* const service : GetUserServices()) {
    if (cloud::CloudContext* const context = service->GetContext()) context->token = token;
  }
}

void ForgetCloudToken() {
  SetCloudToken("");
  for (CloudCommandService* const service : GetUserServices()) {
    if (cloud::CloudContext* const context = service->GetContext()) context->cookies.clear();
    service->CancelCommands();
  }
}

}  // namespace qx
