#include "engine/cloud/cloud_groups.h"

#include "engine/accounts/sender_name.h"
#include "engine/folders/mailbox_util.h"
#include "engine/lock/shortcut_manager.h"
#include "engine/rules/filter_manager.h"
#include "engine/rules/rule_folders.h"
#include "entity/account_traits.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mail_manage_rules_cache.h"
#include "model/lookup/account_config_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"

namespace qx {
namespace {

using cache::AccountCloudCache;
using cache::AppCloudCache;
using cache::CloudSyncState;
using storage::AccountConfigUtil;
using storage::MailboxUtil;
using enum AccountCloudCache::Item;

// Each group has a function that writes it (null: there is nothing to send), and one that takes over what came from the
// cloud (false: that is no such group).

bool ApplyCloudTemplates(int64_t account_id, const shared::Json& settings) {
  std::string write, reply, forward;
  if (!settings.Get("writeId", &write) || !settings.Get("replyId", &reply) || !settings.Get("forwardId", &forward)) {
    return true;
  }
  AccountConfigUtil::UpdateMailTemplates(account_id, write, reply, forward);
  return true;
}

// A name that only this client knows is sent.
bool ApplyCloudAlias(int64_t account_id, const shared::Json& settings) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_id);
  if (!account || settings.IsNull()) return true;
  if (std::string name; settings.Get("alias", &name)) {
    AccountConfigUtil::UpdateAccountName(account_id, name);
  } else if (!account->name.empty()) {
    cache::GetAccountCloudCache(account_id)->MarkChanged(AccountCloudCache::kProfiles);
  }
  return true;
}

bool ApplyCloudSenderName(int64_t account_id, const shared::Json& settings) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_id);
  std::string name;
  if (!account || !settings.Get("senderName", &name)) return true;
  AccountConfigUtil::UpdateCloudSenderName(account_id, name);
  if (account->config.Enterprise) {
    notify::SenderNameNotification::GetList()->Notify(&notify::SenderNameNotification::Observer::OnSenderNameChanged,
                                                      account_id, account->meta.email, name);
  } else if (!entity::TraitsOf(account->meta.type).keeps_sender_names) {
    SaveSenderName(account_id, name, account->meta.email, {});
  }
  return true;
}

bool ApplyCloudSignatureId(int64_t account_id, const shared::Json& settings) {
  std::string id;
  if (settings.Get("signatureId", &id)) AccountConfigUtil::UpdateSignatureInfo(account_id, id);
  return true;
}

shared::Json WriteCloudTemplates(int64_t account_id) {
  shared::Json settings;
  if (const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id)) {
    settings.Set("writeId", config->WriteTemplate);
    settings.Set("replyId", config->ReplyTemplate);
    settings.Set("forwardId", config->ForwardTemplate);
  }
  return settings;
}

shared::Json WriteCloudAlias(int64_t account_id) {
  shared::Json settings;
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_id);
  if (account && !account->name.empty()) settings.Set("alias", account->name);
  return settings;
}

shared::Json WriteCloudSenderName(int64_t account_id) {
  shared::Json settings;
  if (const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id))
    settings.Set("senderName", config->CloudSenderName);
  return settings;
}

shared::Json WriteCloudSignatureId(int64_t account_id) {
  shared::Json settings;
  if (const cache::AccountConfigPtr config = cache::GetAccountConfig(account_id))
    settings.Set("signatureId", config->SignatureInfo);
  return settings;
}

shared::Json WriteManageRules(int64_t account_id) {
  const cache::MailManageRulesCache* rules = cache::GetMailManageRulesCache(account_id);
  return rules ? rules->ToJsonValue() : shared::Json();
}

// Whether a rule names a folder that is gone is for each client to find out.
shared::Json WriteClassifyRules(int64_t account) {
  const FilterManager::Rules rules = FilterManager::GetInstance()->GetRules(account);
  return shared::Json::Object{{"data", shared::JsonRead(shared::filter::RulesToJson(rules, {"invalid"}))}};
}

struct Group {
  AccountCloudCache::Item item;
  shared::Json (*write)(int64_t account);
  bool (*apply)(int64_t account, const shared::Json& settings);  // null: rules, which settle conflicts
  bool (*exists)(const entity::AccountTraits& account) = [](const entity::AccountTraits&) { return true; };
};

constexpr Group kGroups[] = {
    {kProfiles, WriteCloudAlias, ApplyCloudAlias},
    {kNoticeFolders, MailboxUtil::WriteNoticeFolders, MailboxUtil::ApplyNoticeFolders},
    {kImapMapping, MailboxUtil::WriteImapMapping, MailboxUtil::ApplyImapMapping,
     [](const entity::AccountTraits& account) { return account.folder_roles_are_chosen; }},
    {kSenderName, WriteCloudSenderName, ApplyCloudSenderName,
     [](const entity::AccountTraits& account) { return !account.keeps_sender_names; }},
    {kSignature, WriteCloudSignatureId, ApplyCloudSignatureId},
    {kMailTemplate, WriteCloudTemplates, ApplyCloudTemplates},
    {kClassifyRules, WriteClassifyRules, nullptr},
    {kManageRules, WriteManageRules, nullptr},
};

template <class Visit>
void VisitGroups(int64_t account, bool rules, Visit visit) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  AccountCloudCache* const states = cache::GetAccountCloudCache(account);
  if (!meta || !states) return;
  const std::string address = cache::GetAppCloudCache()->FindRelateEmail(meta->email);
  for (const Group& group : kGroups) {
    if (!group.apply == rules)
      visit(group, group.exists(entity::TraitsOf(meta->type)), states->FindState(group.item), address);
  }
}

}  // namespace

void AppCloudGroups::RequestDownloads(CloudSettingsRequester* requester) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  const auto request = [&](int group, const CloudSyncState& state) {
    if (!state.MustUpload()) requester->Download(0, group, "", state.sync_tag);
  };
  request(AppCloudCache::kHotkeys, *cloud->hotkeys_sync());
  request(AppCloudCache::kProfile, *cloud->profile_sync());
  requester->Download(0, AppCloudCache::kCloudInfo, "", cloud->GetSyncTag(AppCloudCache::kCloudInfo));
}

void AppCloudGroups::UploadChanges(CloudSettingsRequester* requester) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (cloud->hotkeys_sync()->MustUpload()) {
    shared::Json hotkeys;
    ShortcutManager::GetInstance()->WriteCloudHotkeys(&hotkeys);
    cloud->hotkeys_sync()->Upload(requester, 0, AppCloudCache::kHotkeys, "", hotkeys);
  }
  if (cloud->profile_sync()->MustUpload()) {
    cloud->profile_sync()->Upload(requester, 0, AppCloudCache::kProfile, "", cloud->WriteProfile());
  }
}

void AppCloudGroups::ApplyHotkeys(const shared::Json& settings, const std::string& tag) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (!cloud->hotkeys_sync()->Accepts(tag)) return;
  if (!settings.IsNull() && !ShortcutManager::GetInstance()->ApplyCloudHotkeys(settings)) {
    LOG(ERROR) << "UpdateHotkey: Invalid hotkey.";
    return;
  }
  cloud->DidDownloadHotkeys(tag);
}

void AccountCloudGroups::RequestDownloads(CloudSettingsRequester* requester) const {
  VisitGroups(account_, false, [&](const Group& group, bool exists, CloudSyncState* state, const std::string& address) {
    if (exists && !state->MustUpload()) requester->Download(account_, group.item, address, state->sync_tag);
  });
}

void AccountCloudGroups::UploadChanges(CloudSettingsRequester* requester) const {
  VisitGroups(account_, false, [&](const Group& group, bool exists, CloudSyncState* state, const std::string& address) {
    if (!state->MustUpload()) return;
    const shared::Json settings = exists ? group.write(account_) : shared::Json();
    state->Upload(requester, account_, group.item, address, settings);
    if (group.item == kProfiles && settings.IsNull()) *state = {};  // so the cloud's name comes back
  });
}

void AccountCloudGroups::RequestRuleDownloads(CloudSettingsRequester* requester) const {
  VisitGroups(account_, true, [&](const Group& group, bool, CloudSyncState* state, const std::string& address) {
    requester->Download(account_, group.item, address, state->sync_tag);
  });
}

void AccountCloudGroups::UploadRules(CloudSettingsRequester* requester) const {
  VisitGroups(account_, true, [&](const Group& group, bool, CloudSyncState* state, const std::string& address) {
    if (state->MustUpload()) state->Upload(requester, account_, group.item, address, group.write(account_));
  });
}

void AccountCloudGroups::Apply(int item, const shared::Json& settings, const std::string& tag) const {
  if (item == kClassifyRules) return ApplyClassifyRules(settings, tag);
  if (item == kManageRules) return ApplyManageRules(settings, tag);
  AccountCloudCache* const states = cache::GetAccountCloudCache(account_);
  CloudSyncState* const state = states ? states->FindState(item) : nullptr;
  if (!state || !state->Accepts(tag)) return;
  // The state first: applying may find that the cloud lacks something, and mark the item as changed.
  const CloudSyncState before = *state;
  state->DidDownload(tag);
  const Group* const group = std::ranges::find(kGroups, item, &Group::item);
  if (settings.IsNull() || group->apply(account_, settings)) return states->Save();
  *state = before;
  LOG(ERROR) << "Invalid " << AccountCloudCache::GetName(item) << " from the cloud. Account=" << account_;
}

void AccountCloudGroups::ApplyClassifyRules(const shared::Json& settings, const std::string& tag) const {
  FilterManager* const manager = FilterManager::GetInstance();
  FilterManager::Rules rules;
  const shared::Json* data = settings.Find("data");
  if (!settings.IsNull() && (!data || !shared::filter::ParseRules(shared::JsonWrite(*data), &rules))) {
    LOG(ERROR) << "UpdateMailClassifyRules: Invalid classify rules. Account=" << account_;
    return;
  }
  if (SettleRules(kClassifyRules, manager->GetRules(account_).size(), rules.size(), tag)) {
    manager->set_rules(account_, rules);
    CheckRulesMailbox(account_);
  }
  cache::GetAccountCloudCache(account_)->Save();
}

void AccountCloudGroups::ApplyManageRules(const shared::Json& settings, const std::string& tag) const {
  cache::MailManageRulesCache* const local = cache::GetMailManageRulesCache(account_);
  if (!local) return;
  cache::MailManageRulesCache server;
  if (!settings.IsNull() && !server.LoadFromJson(settings)) {
    LOG(ERROR) << "UpdateMailManageRules: invalid manage rules, account=" << account_;
    return;
  }
  if (SettleRules(kManageRules, local->Count(), server.Count(), tag)) {
    *local = std::move(server);
    AccountConfigUtil::UpdateMailManageRules(account_);
  }
  cache::GetAccountCloudCache(account_)->Save();
}

// Rules that the cloud has never seen stay, unless it has more.
bool AccountCloudGroups::SettleRules(int item, size_t local_count, size_t server_count, const std::string& tag) const {
  CloudSyncState& state = *cache::GetAccountCloudCache(account_)->FindState(item);
  if (tag == state.sync_tag) {
    if (tag.empty() && local_count > 0) state.sync_status = CloudSyncState::kChanged;
    return false;
  }
  const bool unseen = state.sync_status == CloudSyncState::kChanged || state.sync_tag.empty();
  const bool accept_local = unseen && local_count >= server_count;
  LOG(INFO) << (item == kClassifyRules ? "Apply classify rules: " : "Apply manage rules: ") << "[Local]"
            << state.sync_tag << "~" << local_count << ",[Server]" << tag << "~" << server_count
            << ",modify status=" << state.sync_status << ",accept local=" << accept_local << ",account=" << account_;
  if (accept_local) {
    state.sync_status = CloudSyncState::kChanged;
  } else {
    state.DidDownload(tag);
  }
  return !accept_local;
}

}  // namespace qx
