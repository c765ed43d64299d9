#include "engine/cloud/vip_service.h"

#include <algorithm>
#include <memory>

#include "engine/cloud/cloud_login.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/exit_manager.h"
#include "platform/base/time.h"
#include "protocol/services/vip_request.h"

namespace qx {
namespace {

struct Requests {
  static Requests* GetInstance() { return platform::Lazy<Requests>::Get(); }
  std::unique_ptr<vip::VipRequest> cards, privileges;
};

void StorePrivileges(const vip::VipPrivileges& privileges) {
  config::ConfigService* const settings = config::GetAppConfigService();
  settings->SetInt("Templates", privileges.templates);
  settings->SetInt("ClassifyRules", privileges.classify_rules);
  settings->SetInt("Aggregations", privileges.aggregations);
  settings->Serialize();
}

void StoreCards(const std::vector<vip::VipCard>& cards) {
  int64_t expiry = 0;
  for (const vip::VipCard& card : cards) {
    if (card.has_qualification && card.expiry > platform::NowSeconds()) expiry = std::max(expiry, card.expiry);
  }
  config::ConfigService* const settings = config::GetAppConfigService();
  settings->SetBool("IsVip", expiry > 0);
  settings->SetString("VipExpirationTime", expiry > 0 ? std::to_string(expiry) : "");
  settings->Serialize();
}

void TellDataChanged() {
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudDataChanged);
}

template <class Record>
std::unique_ptr<vip::VipRequest> Ask(vip::VipRequest::Kind kind, Record (*read)(const shared::Json& data),
                                     void (*store)(const Record& record)) {
  auto request =
      std::make_unique<vip::VipRequest>(kind, cache::GetAppCloudCache()->GetCloudToken(),
                                        [read, store](const shared::ErrorPtr& error, const shared::Json& data) {
                                          if (error) return;  // what was known counts
                                          store(read(data));
                                          TellDataChanged();
                                        });
  request->Start();
  return request;
}

}  // namespace

void VipService::Refresh() {
  if (!HasCloudLogin() || !vip::HasService()) return;
  Requests* const requests = Requests::GetInstance();
  requests->cards = Ask<std::vector<vip::VipCard>>(vip::VipRequest::kCards, vip::ReadCards, StoreCards);
  requests->privileges = Ask<vip::VipPrivileges>(vip::VipRequest::kPrivileges, vip::ReadPrivileges, StorePrivileges);
}

void VipService::Reset() {
  Requests* const requests = Requests::GetInstance();
  requests->cards.reset();
  requests->privileges.reset();
  StoreCards({});
  StorePrivileges({});
}

}  // namespace qx
