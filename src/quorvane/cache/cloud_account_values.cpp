/*
 * Translates single values of an account's record to and from the JSON that the cloud exchanges,
 * with the same keys in both directions. AccountCloudCache calls these functions for its plain
 * groups and keeps the tags. ApplyCloudAlias also calls back into it to flag a name that the cloud
 * lacks. The manage rules are only written here; AccountCloudCache takes them over itself.
 */
#include "quorvane/cache/cloud_account_values.h"

#include "quorvane/cache/account_cloud_cache.h"
#include "quorvane/cache/accounts.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/mail_manage_rules_cache.h"
#include "quorvane/mail/sender_name.h"
#include "quorvane/notify/notification_center.h"
#include "qx/storage/account_config_util.h"

namespace cache {
namespace {

using storage::AccountConfigUtil;

constexpr int kWebmail = 1;

}  // namespace

void ApplyCloudTemplates(int64_t account_id, const shared::Json& settings) {
  std::string write, reply, forward;
  // All three are read before any is stored, so an incomplete set changes nothing.
  if (!settings.Get("writeId", &write) || !settings.Get("replyId", &reply) || !settings.Get("forwardId", &forward)) {
    return;
  }
  AccountConfigUtil::UpdateMailTemplates(account_id, write, reply, forward);
}

// A name that only this client knows is sent.
void ApplyCloudAlias(int64_t account_id, const shared::Json& settings) {
  const AccountMetaPtr account = GetAccountMeta(account_id);
  // Null settings must not reach the branch below, which would flag the local name for upload.
  if (!account || settings.IsNull()) return;
  if (std::string name; settings.Get("alias", &name)) {
    AccountConfigUtil::UpdateAccountName(account_id, name);
  } else if (!account->name.empty()) {
    // AccountCloudCache::Apply notes the download before it calls this function; done afterwards,
    // that would wipe out the mark set here.
    GetAccountCloudCache(account_id)->MarkChanged(AccountCloudCache::kProfiles);
  }
}

void ApplyCloudSenderName(int64_t account_id, const shared::Json& settings) {
  const AccountInfoPtr account = GetAccount(account_id);
  std::string name;
  if (!account || !settings.Get("senderName", &name)) return;
  // The record takes the name for each type of account. After that, enterprise accounts have it
  // announced to the observers, others that are not webmail have it saved as their sender name,
  // and plain webmail accounts need no more.
  AccountConfigUtil::UpdateCloudSenderName(account_id, name);
  if (account->config.Enterprise) {
    notify::SenderNameNotification::GetList()->Notify(&notify::SenderNameNotification::Observer::OnSenderNameChanged,
                                                      account_id, account->meta.email, name);
  } else if (account->meta.type != kWebmail) {
    qx::SaveSenderName(account_id, name, account->meta.email, {});
  }
}

void ApplyCloudSignatureId(int64_t account_id, const shared::Json& settings) {
  std::string id;
  if (settings.Get("signatureId", &id)) AccountConfigUtil::UpdateSignatureInfo(account_id, id);
}

shared::Json WriteCloudTemplates(int64_t account_id) {
  shared::Json settings;
  // Without a configuration the result stays null; with one, all three keys are set, even for
  // empty ids.
  if (const AccountConfigPtr config = GetAccountConfig(account_id)) {
    settings.Set("writeId", config->WriteTemplate);
    settings.Set("replyId", config->ReplyTemplate);
    settings.Set("forwardId", config->ForwardTemplate);
  }
  return settings;
}

shared::Json WriteCloudAlias(int64_t account_id) {
  shared::Json settings;
  const AccountMetaPtr account = GetAccountMeta(account_id);
  // An empty name is left out instead of sent. The null result makes UploadChanges reset the state
  // of the profile.
  if (account && !account->name.empty()) settings.Set("alias", account->name);
  return settings;
}

shared::Json WriteCloudSenderName(int64_t account_id) {
  shared::Json settings;
  if (const AccountConfigPtr config = GetAccountConfig(account_id)) settings.Set("senderName", config->CloudSenderName);
  return settings;
}

shared::Json WriteCloudSignatureId(int64_t account_id) {
  shared::Json settings;
  if (const AccountConfigPtr config = GetAccountConfig(account_id)) settings.Set("signatureId", config->SignatureInfo);
  return settings;
}

shared::Json WriteManageRules(int64_t account_id) {
  const MailManageRulesCache* rules = GetMailManageRulesCache(account_id);
  return rules ? rules->ToJsonValue() : shared::Json();
}

}  // namespace cache
