/*
 * Tracks, for each group of an account's settings, how it stands to the copy in the cloud. The
 * states live in items_, and the methods that change them end in Save, which writes all of them as
 * one JSON text to the account's record and to the configuration. Only Deserialize reads without
 * saving. With the states goes a hash of the cloud account's id, by which Reset later decides
 * whether they still hold.
 */
#include "model/cache/account_cloud_cache.h"

#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/settings/config_service_manager.h"
#include "platform/crypto/crypto.h"

namespace cache {
namespace {

// In the order of Item, which is the index here. The names are also the keys in the stored text,
// so a renamed one would no longer find its state.
constexpr const char* kNames[AccountCloudCache::kItemCount] = {"Profiles",          "NoticeFolders", "ImapMapping",
                                                               "MailClassifyRules", "SenderName",    "Signature",
                                                               "MailManageRules",   "MailTemplate"};

bool IsItem(int item) {
  return item >= 0 && item < AccountCloudCache::kItemCount;
}

// Tells whose tags are stored with an account: it may come back when the user has another cloud account.
std::string GetOwner() {
  const std::string& id = GetAppCloudCache()->GetCloudId();
  // Without a cloud account the owner is empty, and Reset does not accept an empty owner as a
  // match.
  return id.empty() ? "" : platform::crypto::HashHex(platform::crypto::HashKind::kSha256, id);
}

}  // namespace

const char* AccountCloudCache::GetName(int item) {
  return IsItem(item) ? kNames[item] : "";
}

CloudSyncState* AccountCloudCache::FindState(int item) {
  return IsItem(item) ? &items_[item] : nullptr;
}

void AccountCloudCache::Save() const {
  shared::Json stored = shared::Json::Object{{"Owner", GetOwner()}};
  for (int item = 0; item < kItemCount; ++item) stored.Set(kNames[item], items_[item].ToJson());
  const std::string text = shared::JsonWrite(stored);
  // The record gets the same text as the store, because Reset reads the owner from the record.
  ChangeAccount(account_.id, [&](entity::AccountInfo* info) { info->config.CloudSyncData = text; });
  config::StoreAccountText(account_.id, "CloudSyncData", text);
}

void AccountCloudCache::MarkChanged(int item) {
  if (!IsItem(item)) return;
  items_[item].sync_status = CloudSyncState::kChanged;
  Save();
}

std::string AccountCloudCache::GetSyncTag(int item) const {
  return IsItem(item) ? items_[item].sync_tag : "";
}

void AccountCloudCache::SetTag(int item, const std::string& tag) {
  if (!IsItem(item)) return;
  items_[item].DidUpload(tag);
  Save();
}

// Keeps the states only if the address is still related and the stored owner is the present cloud
// account. Stored under one account and back under another, the hashes differ and the states are
// cleared.
void AccountCloudCache::Reset() {
  const AccountInfoPtr account = GetAccount(account_.id);
  // Read before Save, which would put the present owner in its place.
  const std::string owner =
      account ? ReadStoredObject(account->config.CloudSyncData, "Reset").Get("Owner", std::string()) : "";
  const bool is_related = account && GetAppCloudCache()->IsRelated(account->meta.email);
  if (is_related && !owner.empty() && owner == GetOwner()) return;
  // The templates are the last item, so the loop stops short of them. An item added after them
  // would be kept as well.
  for (int item = 0; item < kMailTemplate; ++item) items_[item] = {};
  Save();
}

void AccountCloudCache::ForgetCopies() {
  for (CloudSyncState& state : items_) state.ForgetCopy();
  Save();
}

void AccountCloudCache::LoseCopies() {
  for (CloudSyncState& state : items_) {
    state.ForgetCopy();
    state.was_lost = true;
  }
  Save();
}

void AccountCloudCache::ForgetRules() {
  // The new state is built before it is assigned, so the status survives while the tag and the
  // rest fall back to their defaults.
  for (const Item item : {kClassifyRules, kManageRules}) items_[item] = {.sync_status = items_[item].sync_status};
  Save();
}

void AccountCloudCache::Deserialize(std::string_view json) {
  const shared::Json stored = ReadStoredObject(json, "Deserialize");
  for (int item = 0; item < kItemCount; ++item) {
    // An item that is absent from the text keeps the state it has.
    if (const shared::Json* state = stored.Find(kNames[item])) items_[item].Read(*state);
  }
}

}  // namespace cache
