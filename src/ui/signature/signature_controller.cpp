#include "ui/signature/signature_controller.h"

#include <vector>

#include "engine/cloud/cloud_data_services.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/cloud_data_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/lookup/account_util.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"

namespace ui {
namespace {

using Observer = notify::CloudDataNotificationObserver;
using Event = decltype(&Observer::OnCreated);

void Tell(Event event, const std::string& id) {
  notify::NotificationCenter::GetInstance()->signatures()->Notify(event, std::vector{id}, 1);
}

void Create(const SignaturePtr& signature) {
  qx::SignatureService::CreateSignatures({signature});
  cache::GetSignatureCache()->UpdateItems({signature});
  Tell(&Observer::OnCreated, signature->id);
}

void Update(const SignaturePtr& signature) {
  qx::SignatureService::UpdateSignatures({signature});
  cache::GetSignatureCache()->UpdateItems({signature});
  Tell(&Observer::OnUpdated, signature->id);
}

// Made by the client or by a webmail service: there it would come back as it was.
bool IsTakenOver(const std::string& id) {
  return id.starts_with("default_avatar_") || id.starts_with("webmail_");
}

void SetSignature(int64_t account, const std::string& id) {
  storage::AccountConfigUtil::UpdateSignatureInfo(account, id, {.mark_cloud = true, .notify = true});
}

}  // namespace

std::string SignatureController::SaveSignature(const std::string& id, const std::string& html) {
  const SignaturePtr old = cache::GetSignatureCache()->GetItem(id);
  const std::shared_ptr<cloud::Signature> signature = entity::MakeHtmlSignature(html);
  if (!old || IsTakenOver(id)) {
    Create(signature);
    if (!old) return signature->id;
    for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
      if (qx::GetAccountSignatureId(*account) == id) SetSignature(account->meta.id, signature->id);
    }
    DeleteSignature(id);
    return signature->id;
  }
  signature->id = id;
  signature->version = old->version;
  signature->created = old->created;
  Update(signature);
  return id;
}

void SignatureController::DeleteSignature(const std::string& id) {
  qx::SignatureService::DeleteSignatures({id});
  cache::GetSignatureCache()->RemoveItems({id});
  Tell(&Observer::OnDeleted, id);
}

bool SignatureController::IsFull() {
  return static_cast<int>(cache::GetSignatureCache()->GetAllItems().size()) >= config::GetAppInt("SignatureMaxNum");
}

std::string SignatureController::GetAccountSignature(int64_t account) {
  const cache::AccountInfoPtr owner = cache::ResolveWebmailAccount(account);
  return owner ? qx::GetAccountSignatureId(*owner) : "";
}

void SignatureController::SetAccountSignature(int64_t account, const std::string& id) {
  if (const cache::AccountInfoPtr owner = cache::ResolveWebmailAccount(account)) SetSignature(owner->meta.id, id);
}

}  // namespace ui
