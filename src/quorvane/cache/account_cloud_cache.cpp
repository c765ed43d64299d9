/*
 * Tracks for each settings group the tag and status of its last exchange with the cloud, and moves
 * the values between the account's records and the requester. MarkChanged flags a local edit, the
 * upload methods send what is flagged, and SetTag notes the tag under which it arrived. Downloads
 * are asked for with the tag known here and come back through Apply, where SettleRules decides
 * conflicts for the two groups of rules. The account must be set before anything is applied or
 * saved, as both use its id.
 */
#include "quorvane/cache/account_cloud_cache.h"

#include "platform/base/log.h"
#include "quorvane/cache/app_cloud_cache.h"
#include "quorvane/cache/cache_manager.h"
#include "quorvane/cache/cloud_account_values.h"
#include "quorvane/cache/mail_manage_rules_cache.h"
#include "quorvane/filters/filter_manager.h"
#include "quorvane/flow/rule_folders.h"
#include "qx/storage/account_config_util.h"
#include "qx/storage/mailbox_util.h"

namespace cache {
namespace {

using enum AccountCloudCache::Item;
using storage::MailboxUtil;

constexpr int kWebmail = 1, kIMAP = 2;
// Keys of the stored record, indexed by Item, so their order must follow the enum. A changed name
// would lose the state stored under the old one.
constexpr const char* kNames[kItemCount] = {"Profiles",   "NoticeFolders", "ImapMapping",     "MailClassifyRules",
                                            "SenderName", "Signature",     "MailManageRules", "MailTemplate"};
// Leaves out the two groups of rules, which have their own request and upload methods.
constexpr int kPlainItems[] = {kProfiles, kNoticeFolders, kImapMapping, kSenderName, kSignature, kMailTemplate};

bool IsItem(int item) {
  return item >= 0 && item < kItemCount;
}

// The mapping exists for IMAP accounts only, the sender name for all but webmail; a webmail
// account thus has neither.
bool HasItem(const entity::AccountMeta& account, int item) {
  if (item == kImapMapping) return account.type == kIMAP;
  return item != kSenderName || account.type != kWebmail;
}

// Whether a rule names a folder that is gone is for each client to find out.
shared::Json WriteClassifyRules(int64_t account) {
  const qx::FilterManager::Rules rules = qx::FilterManager::GetInstance()->GetRules(account);
  // The rules come as JSON text and are parsed again, so that "data" holds a value and not a
  // string. ApplyClassifyRules turns it back into text.
  return shared::Json::Object{{"data", shared::JsonRead(shared::filter::RulesToJson(rules, {"invalid"}))}};
}

shared::Json WriteItem(int64_t account, int item) {
  switch (item) {
    case kProfiles:
      return WriteCloudAlias(account);
    case kNoticeFolders:
      return MailboxUtil::WriteNoticeFolders(account);
    case kImapMapping:
      return MailboxUtil::WriteImapMapping(account);
    case kClassifyRules:
      return WriteClassifyRules(account);
    case kSenderName:
      return WriteCloudSenderName(account);
    case kSignature:
      return WriteCloudSignatureId(account);
    case kManageRules:
      return WriteManageRules(account);
    // Stands for kMailTemplate; callers pass only valid items.
    default:
      return WriteCloudTemplates(account);
  }
}

// False: they are not what this item holds.
bool ApplyPlainItem(int64_t account, int item, const shared::Json& settings) {
  // Only the two folder groups can reject their settings. The others count as applied even when
  // keys are missing, so their new tag stays.
  if (item == kNoticeFolders) return MailboxUtil::ApplyNoticeFolders(account, settings);
  if (item == kImapMapping) return MailboxUtil::ApplyImapMapping(account, settings);
  if (item == kProfiles) ApplyCloudAlias(account, settings);
  if (item == kSenderName) ApplyCloudSenderName(account, settings);
  if (item == kSignature) ApplyCloudSignatureId(account, settings);
  if (item == kMailTemplate) ApplyCloudTemplates(account, settings);
  return true;
}

std::string GetAddress(const entity::AccountMeta& account) {
  return GetAppCloudCache()->FindRelateEmail(account.email);
}

}  // namespace

void AccountCloudCache::RequestDownloads(const entity::AccountMeta& account,
                                         qx::CloudSettingsRequester* requester) const {
  for (const int item : kPlainItems) {
    // A group that waits for its upload is not asked for, so that the answer cannot replace the
    // unsent change.
    if (!HasItem(account, item) || items_[item].MustUpload()) continue;
    requester->Download(account.id, item, GetAddress(account), items_[item].sync_tag);
  }
}

void AccountCloudCache::UploadChanges(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester) {
  for (const int item : kPlainItems) {
    if (!items_[item].MustUpload()) continue;
    // A flagged group that this type of account does not have goes out as null.
    const shared::Json settings = HasItem(account, item) ? WriteItem(account.id, item) : shared::Json();
    items_[item].Upload(requester, account.id, item, GetAddress(account), settings);
    // The profile is null when the account is unknown or has no name.
    if (item == kProfiles && settings.IsNull()) items_[item] = {};  // so the cloud's name comes back
  }
}

void AccountCloudCache::RequestRuleDownloads(const entity::AccountMeta& account,
                                             qx::CloudSettingsRequester* requester) const {
  // Asked for even when a local change waits, since SettleRules needs the server's rules to weigh
  // them against those here.
  for (const int item : {kClassifyRules, kManageRules}) {
    requester->Download(account.id, item, GetAddress(account), items_[item].sync_tag);
  }
}

void AccountCloudCache::UploadRules(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester) {
  for (const int item : {kClassifyRules, kManageRules}) {
    if (!items_[item].MustUpload()) continue;
    items_[item].Upload(requester, account.id, item, GetAddress(account), WriteItem(account.id, item));
  }
}

void AccountCloudCache::MarkChanged(int item) {
  if (!IsItem(item)) return;
  // Nothing is sent here: the flag is saved and waits for the next upload call.
  items_[item].sync_status = CloudSyncState::kChanged;
  Save();
}

std::string AccountCloudCache::GetSyncTag(int item) const {
  return IsItem(item) ? items_[item].sync_tag : "";
}

void AccountCloudCache::Apply(int item, const shared::Json& settings, const std::string& tag) {
  // The rules skip the Accepts check below, because SettleRules compares the tags itself.
  if (item == kClassifyRules) return ApplyClassifyRules(settings, tag);
  if (item == kManageRules) return ApplyManageRules(settings, tag);
  if (!IsItem(item) || !items_[item].Accepts(tag)) return;
  // The state first: applying may find that the cloud lacks something, and mark the item as changed.
  const CloudSyncState before = items_[item];
  items_[item].DidDownload(tag);
  // Null settings only move the tag on; the local values stay.
  if (settings.IsNull() || ApplyPlainItem(account_.id, item, settings)) return Save();
  // Back to the old tag, so that the next request does not claim to have the rejected settings.
  items_[item] = before;
  LOG(ERROR) << "Invalid " << kNames[item] << " from the cloud. Account=" << account_.id;
}

void AccountCloudCache::ApplyClassifyRules(const shared::Json& settings, const std::string& tag) {
  qx::FilterManager* const manager = qx::FilterManager::GetInstance();
  qx::FilterManager::Rules rules;
  const shared::Json* data = settings.Find("data");
  // Null settings count as an empty list of rules. Anything else without readable "data" leaves
  // rules, tag and status untouched.
  if (!settings.IsNull() && (!data || !shared::filter::ParseRules(shared::JsonWrite(*data), &rules))) {
    LOG(ERROR) << "UpdateMailClassifyRules: Invalid classify rules. Account=" << account_.id;
    return;
  }
  if (SettleRules(kClassifyRules, manager->GetRules(account_.id).size(), rules.size(), tag)) {
    manager->set_rules(account_.id, rules);
    qx::CheckRulesMailbox(account_.id);
  }
  // Needed also when the local rules stay, because SettleRules may have marked them as changed.
  Save();
}

void AccountCloudCache::ApplyManageRules(const shared::Json& settings, const std::string& tag) {
  MailManageRulesCache* local = GetMailManageRulesCache(account_.id);
  if (!local) return;
  // The settings are read into a cache of their own, so that invalid ones cannot damage the local
  // rules.
  MailManageRulesCache server;
  if (!settings.IsNull() && !server.LoadFromJson(settings)) {
    LOG(ERROR) << "UpdateMailManageRules: invalid manage rules, account=" << account_.id;
    return;
  }
  if (SettleRules(kManageRules, local->Count(), server.Count(), tag)) {
    *local = std::move(server);
    storage::AccountConfigUtil::UpdateMailManageRules(account_.id);
  }
  Save();
}

// Rules that the cloud has never seen stay, unless it has more.
bool AccountCloudCache::SettleRules(int item, size_t local_count, size_t server_count, const std::string& tag) {
  CloudSyncState& state = items_[item];
  if (tag == state.sync_tag) {
    // Both tags are empty: the cloud has no rules yet, so those here are marked for upload.
    if (tag.empty() && local_count > 0) state.sync_status = CloudSyncState::kChanged;
    return false;
  }
  // With no tag stored and 3 rules here, 2 on the server leave the local ones in place and marked
  // as changed, while 4 replace them. Equal counts favour the local rules. Once a tag is stored
  // and nothing was changed here, a new tag wins whatever the counts, even with no rules at all.
  const bool unseen = state.sync_status == CloudSyncState::kChanged || state.sync_tag.empty();
  const bool accept_local = unseen && local_count >= server_count;
  LOG(INFO) << (item == kClassifyRules ? "Apply classify rules: " : "Apply manage rules: ") << "[Local]"
            << state.sync_tag << "~" << local_count << ",[Server]" << tag << "~" << server_count
            << ",modify status=" << state.sync_status << ",accept local=" << accept_local << ",account=" << account_.id;
  if (accept_local) {
    // The stored tag stays as it was, since the server's version was not taken over.
    state.sync_status = CloudSyncState::kChanged;
  } else {
    state.DidDownload(tag);
  }
  return !accept_local;
}

void AccountCloudCache::SetTag(int item, const std::string& tag) {
  if (!IsItem(item)) return;
  items_[item].DidUpload(tag);
  Save();
}

void AccountCloudCache::Reset() {
  // Stops before kMailTemplate, which must remain the last item; a group added after it would not
  // be reset either.
  for (int item = 0; item < kMailTemplate; ++item) items_[item] = {};
  Save();
}

void AccountCloudCache::Deserialize(std::string_view json) {
  const shared::Json stored = ReadStoredObject(json, "Deserialize");
  for (int item = 0; item < kItemCount; ++item) {
    // A group without a stored entry keeps the state it has.
    if (const shared::Json* state = stored.Find(kNames[item])) items_[item].Read(*state);
  }
}

void AccountCloudCache::Save() const {
  shared::Json stored;
  // Writes all groups each time, as the record is replaced as one text.
  for (int item = 0; item < kItemCount; ++item) stored.Set(kNames[item], items_[item].ToJson());
  storage::AccountConfigUtil::UpdateCloudSyncData(account_.id, shared::JsonWrite(stored));
}

}  // namespace cache
