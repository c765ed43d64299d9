/*
 * Changes settings of an account in the cached record and in the store, then does the follow-ups
 * asked for: marking a group for the cloud sync and telling observers. Text settings go through
 * UpdateTexts, the account name to the database on QX_DB. The cache changes first, so readers see
 * a new value before it is stored; an account name that could not be stored is taken back.
 */
#include "model/lookup/account_config_util.h"

#include "entity/account_traits.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "model/settings/services.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/main_storage.h"

namespace storage {
namespace {

using entity::AccountConfig;
using CloudCache = cache::AccountCloudCache;
using CloudObserver = notify::CloudNotification::Observer;

// `value` is a reference, so a Text may live only as long as the call that builds it.
struct Text {
  const char* key;  // of the account's settings
  std::string AccountConfig::*member;
  const std::string& value;
};

// The result tells only whether the account was found in the cache, not whether the texts were
// written. All texts share one change of the record and one Serialize.
bool UpdateTexts(int64_t account, std::initializer_list<Text> texts) {
  const bool found = cache::ChangeAccount(account, [&](entity::AccountInfo* info) {
    for (const Text& text : texts) info->config.*text.member = text.value;
  });
  if (config::ConfigService* service = config::GetAccountConfigService(account)) {
    for (const Text& text : texts) service->SetString(text.key, text.value);
    service->Serialize();
  }
  return found;
}

void MarkCloud(int64_t account, int item, const FollowUps& then) {
  if (!then.mark_cloud) return;
  // Marked before the sync is asked for, so that it finds the group changed.
  cache::GetAccountCloudCache(account)->MarkChanged(item);
  qx::GetServices().cloud->SyncSettings();
}

void NotifyCloud(int64_t account, std::function<void(int64_t account)> CloudObserver::*event, const FollowUps& then) {
  if (then.notify) notify::CloudNotification::GetList()->Notify(event, account);
}

}  // namespace

void AccountConfigUtil::UpdateAccountName(int64_t account, const std::string& name, FollowUps then,
                                          std::function<void(bool stored)> stored) {
  const cache::AccountMetaPtr before = cache::GetAccountMeta(account);
  if (!before) return stored ? stored(false) : void();
  cache::SetAccountName(account, name);
  const auto store = [account, name] {
    AccountMetaProvider* const accounts = MainStorage::GetInstance()->account_meta_provider();
    return accounts && accounts->UpdateName(account, name);
  };
  const auto reply = [=, old_name = before->name, stored = std::move(stored)](bool done) {
    const cache::AccountMetaPtr now = cache::GetAccountMeta(account);
    // Taken back only while the name is still the one that failed: renamed from A to B and soon
    // after to C, the account keeps C when the writing of B fails.
    if (!done && now && now->name == name) {
      cache::SetAccountName(account, old_name);
      NotifyCloud(account, &CloudObserver::OnAccountNameChanged, then);
    }
    if (stored) stored(done);
  };
  // A task that cannot be posted counts as a failed write; reply then runs here, before the
  // follow-ups below.
  if (!shared::PostTaskForResult(shared::QX_DB, store, reply)) reply(false);
  MarkCloud(account, CloudCache::kProfiles, then);
  NotifyCloud(account, &CloudObserver::OnAccountNameChanged, then);
}

// Has no follow-ups: the cloud state is not marked and no observer is told here.
void AccountConfigUtil::UpdateCloudRules(int64_t account, const std::string& json) {
  UpdateTexts(account, {{"CloudRules", &AccountConfig::CloudRules, json}});
}

void AccountConfigUtil::UpdateCloudSenderName(int64_t account, const std::string& name, FollowUps then,
                                              std::function<void(bool stored)> stored) {
  constexpr char kKey[] = "CloudSenderName";
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  // For accounts that keep sender names GetAccountSenderName looks into the webmail settings and
  // never reads CloudSenderName.
  if (!meta || entity::TraitsOf(meta->type).keeps_sender_names) return stored ? stored(false) : void();
  UpdateTexts(account, {{kKey, &AccountConfig::CloudSenderName, name}});
  const auto store = [=] {  // the settings tell nobody whether they were written
    AccountConfigProvider* const settings = GetAccountConfigProvider(account);
    return settings && settings->Set(kKey, name);
  };
  // The second write is made only for a caller who wants to know the outcome. Unlike an account
  // name, the cached sender name stays when it fails.
  if (stored && !shared::PostTaskForResult(shared::QX_DB, store, stored)) stored(false);
  MarkCloud(account, CloudCache::kSenderName, then);
  if (!then.notify) return;
  notify::SenderNameNotification::GetList()->Notify(&notify::SenderNameNotification::Observer::OnSenderNameChanged,
                                                    account, meta->email, name);
}

void AccountConfigUtil::UpdateSignatureInfo(int64_t account, const std::string& signature_id, FollowUps then) {
  // For an account that is gone it ends here: nothing is marked and nobody is told.
  if (!UpdateTexts(account, {{"SignatureInfo", &AccountConfig::SignatureInfo, signature_id}})) return;
  MarkCloud(account, CloudCache::kSignature, then);
  NotifyCloud(account, &CloudObserver::OnAccountSignatureChanged, then);
}

void AccountConfigUtil::UpdateMailTemplates(int64_t account, const std::string& write, const std::string& reply,
                                            const std::string& forward, FollowUps then) {
  // The three templates are one group: one change of the record, one mark and one notice.
  if (!UpdateTexts(account, {{"WriteTemplate", &AccountConfig::WriteTemplate, write},
                             {"ReplyTemplate", &AccountConfig::ReplyTemplate, reply},
                             {"ForwardTemplate", &AccountConfig::ForwardTemplate, forward}})) {
    return;
  }
  MarkCloud(account, CloudCache::kMailTemplate, then);
  NotifyCloud(account, &CloudObserver::OnAccountTemplatesChanged, then);
}

}  // namespace storage
