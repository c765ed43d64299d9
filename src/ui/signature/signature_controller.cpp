/*
 * Saves, deletes and assigns signatures, and keeps service, cache, accounts and observers in step.
 * Both kinds of signature end in Save, which creates or updates at the service and touches the
 * cache only once that has succeeded. Observers are told after the cache has changed, as they read
 * from it. When a new signature takes the place of an old one, the accounts are moved over before
 * the old one is deleted.
 */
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
#include "platform/base/ids.h"
#include "platform/base/time.h"

namespace ui {
namespace {

using Observer = notify::CloudDataNotificationObserver;
using Event = decltype(&Observer::OnCreated);

// The event is a pointer to an observer's method, so one function serves for created, updated and
// deleted.
void Tell(Event event, const std::string& id) {
  notify::NotificationCenter::GetInstance()->signatures()->Notify(event, std::vector{id}, 1);
}

// Made by the client or by a webmail service: there it would come back as it was.
bool IsTakenOver(const std::string& id) {
  return id.starts_with("default_avatar_") || id.starts_with(entity::SignatureData::kFromWebmail);
}

void SetSignature(int64_t account, const std::string& id) {
  // Replace and SetAccountSignature both assign through here, so each change is marked for the
  // cloud and announced.
  storage::AccountConfigUtil::UpdateSignatureInfo(account, id, {.mark_cloud = true, .notify = true});
}

void Replace(const std::string& old_id, const std::string& id) {
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    // Accounts are moved before the deletion below, so that none is left with the id of a
    // signature that has gone.
    if (qx::GetAccountSignatureId(*account) == old_id) SetSignature(account->meta.id, id);
  }
  SignatureController::DeleteSignature(old_id);
}

void Save(const std::string& id, const std::shared_ptr<cloud::Signature>& signature, SignatureController::Saved done) {
  const SignaturePtr old = cache::GetSignatureCache()->GetItem(id);
  // An id that is not in the cache creates a signature. One of the user's own is updated under its
  // old id, version and creation time. One that is taken over, such as "default_avatar_1", is
  // created under a new id, and the old one is then replaced.
  const bool is_new = !old || IsTakenOver(id);
  if (!is_new) {
    signature->id = id;
    signature->version = old->version;
    signature->created = old->created;
  }
  const auto stored = [=, replaced = old && is_new ? id : "", done = std::move(done)](bool stored) {
    // An empty id tells the caller of the failure; cache and accounts are still unchanged.
    if (!stored) return done("");
    // The order matters: observers look the signature up in the cache, and accounts may point to
    // the new id only when it can be found there.
    cache::GetSignatureCache()->UpdateItems({signature});
    Tell(is_new ? &Observer::OnCreated : &Observer::OnUpdated, signature->id);
    if (!replaced.empty()) Replace(replaced, signature->id);
    done(signature->id);
  };
  is_new ? qx::SignatureService::CreateSignatures({signature}, stored)
         : qx::SignatureService::UpdateSignatures({signature}, stored);
}

}  // namespace

void SignatureController::SaveSignature(const std::string& id, const std::string& html, Saved done) {
  Save(id, entity::MakeHtmlSignature(html), std::move(done));
}

void SignatureController::SaveCard(const std::string& id, const entity::SignatureAvatar& card, Saved done) {
  const auto signature = std::make_shared<entity::SignatureAvatar>(card);
  // The new id and time last only if Save creates the signature; for an update it puts the old
  // ones back.
  signature->id = platform::NewGuid();
  signature->created = platform::NowSeconds();
  signature->saved = true;
  Save(id, signature, std::move(done));
}

void SignatureController::DeleteSignature(const std::string& id) {
  qx::SignatureService::DeleteSignatures({id});
  // Does not wait for the service. The cache entry goes before observers are told, so they no
  // longer find it.
  cache::GetSignatureCache()->RemoveItems({id});
  Tell(&Observer::OnDeleted, id);
}

bool SignatureController::IsFull() {
  // Reaching the limit is enough: with a limit of 20, 19 signatures leave room for one more and 20
  // do not.
  return static_cast<int>(cache::GetSignatureCache()->GetAllItems().size()) >= config::GetAppInt("SignatureMaxNum");
}

std::string SignatureController::GetAccountSignature(int64_t account) {
  // The signature is read from the account that this one resolves to. If there is none, the answer
  // is "".
  const cache::AccountInfoPtr owner = cache::ResolveWebmailAccount(account);
  return owner ? qx::GetAccountSignatureId(*owner) : "";
}

void SignatureController::SetAccountSignature(int64_t account, const std::string& id) {
  // Resolved in the same way as for reading, so both use the same account; without one, nothing is
  // set.
  if (const cache::AccountInfoPtr owner = cache::ResolveWebmailAccount(account)) SetSignature(owner->meta.id, id);
}

}  // namespace ui
