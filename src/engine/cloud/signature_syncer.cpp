#include "engine/cloud/signature_syncer.h"

#include "engine/cloud/cloud_data_services.h"
#include "entity/account_traits.h"
#include "entity/signature.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"

namespace qx {
namespace {

// Named by its address, so that another computer of the user makes the same one.
void TakeOver(const cache::AccountInfoPtr& account) {
  const std::string& content = account->config.WebMailSettings->localSignature;
  if (content.empty() || content == entity::kClientSignature) return;
  const auto signature = entity::MakeHtmlSignature(content);
  signature->id = entity::SignatureData::kFromWebmail + account->meta.email;
  if (!cache::GetSignatureCache()->GetItem(signature->id)) {
    cache::GetSignatureCache()->UpdateItems({signature});
    SignatureService::TakeOverSignatures({signature});
    notify::NotificationCenter::GetInstance()->signatures()->Notify(&notify::CloudDataNotificationObserver::OnCreated,
                                                                    std::vector<std::string>{signature->id}, 1);
  }
  if (!account->config.SignatureInfo.empty()) return;
  // Nor has he chosen it: what he has chosen on another computer comes from the cloud account.
  storage::AccountConfigUtil::UpdateSignatureInfo(account->meta.id, signature->id, {.notify = true});
}

}  // namespace

void SignatureSyncer::SyncOnce() {
  if (!cache::GetSignatureCache()->IsReady()) return;
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    config::ConfigService* const settings = config::GetAccountConfigService(account->meta.id);
    if (!settings || settings->GetBool("UseCloudSignature")) continue;
    const auto& webmail = account->config.WebMailSettings;
    const bool has_server_signature = entity::TraitsOf(account->meta.type).keeps_sender_names;
    if (has_server_signature && (!webmail || webmail->firstTimeSync)) continue;  // not read yet
    if (has_server_signature) TakeOver(account);
    settings->SetBool("UseCloudSignature", true);
    settings->Serialize();
  }
}

}  // namespace qx
