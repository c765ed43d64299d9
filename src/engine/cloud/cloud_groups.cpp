/*
 * Carries settings between the cloud and the caches and managers that hold them here, in groups
 * that each have a CloudSyncState with a tag, a status and the base that was last agreed on. The
 * groups of an account stand in a table with a function to write and one to apply each; hotkeys
 * and profile, which belong to no account, are handled one by one. Requests and uploads are chosen
 * by whether a group has changes to send. An answer is joined with our settings and then applied,
 * and if it is refused, the state from before is put back.
 */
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
#include "model/cache/merge_settings.h"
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

constexpr storage::FollowUps kNotify = {.notify = true};

// Each group has a function that writes it (null: there is nothing to send), and one that takes over what came from the
// cloud (false: that is no such group).

bool ApplyCloudTemplates(int64_t account_id, const shared::Json& settings) {
  // The three ids are taken over together or not at all. An answer that lacks one is still no
  // error: false would make Apply put the old state back.
  std::string write, reply, forward;
  if (!settings.Get("writeId", &write) || !settings.Get("replyId", &reply) || !settings.Get("forwardId", &forward)) {
    return true;
  }
  AccountConfigUtil::UpdateMailTemplates(account_id, write, reply, forward, kNotify);
  return true;
}

// A name that only this client knows is sent.
bool ApplyCloudAlias(int64_t account_id, const shared::Json& settings) {
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_id);
  if (!account || settings.IsNull()) return true;
  if (std::string name; settings.Get("alias", &name)) {
    AccountConfigUtil::UpdateAccountName(account_id, name, kNotify);
  } else if (!account->name.empty()) {
    // The cloud has a group without a name, while we have one. Marking it makes a later
    // UploadChanges send the name through WriteCloudAlias. Apply has already updated the state by
    // then, so the mark is not lost, and is saved with it.
    cache::GetAccountCloudCache(account_id)->MarkChanged(AccountCloudCache::kProfiles);
  }
  return true;
}

bool ApplyCloudSenderName(int64_t account_id, const shared::Json& settings) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_id);
  std::string name;
  if (!account || !settings.Get("senderName", &name)) return true;
  AccountConfigUtil::UpdateCloudSenderName(account_id, name, kNotify);
  // For an enterprise account only the observers are told; for others the name is saved with the
  // address. The traits are asked here again, because Apply does not look at Group::exists.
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
  if (settings.Get("signatureId", &id)) AccountConfigUtil::UpdateSignatureInfo(account_id, id, kNotify);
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
  // An empty name is not sent as an empty text: the result stays null, and UploadChanges then
  // forgets the state of the group.
  if (account && !account->name.empty()) settings.Set("alias", account->name);
  return settings;
}

shared::Json WriteCloudSenderName(int64_t account_id) {
  shared::Json settings;
  // Unlike the alias, an empty name is sent, too, so that clearing it reaches the cloud. Null only
  // means that the account has no config.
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

// As this client writes them. What cannot be read stays, and is refused later.
shared::Json ReadClassifyRules(const shared::Json& settings) {
  FilterManager::Rules rules;
  const shared::Json* const data = settings.Find("data");
  // Reading and writing again brings rules from other clients into the form of WriteClassifyRules,
  // so that Apply compares like with like and a mere difference in writing is no change.
  if (!data || !shared::filter::ParseRules(shared::JsonWrite(*data), &rules)) return settings;
  return shared::Json::Object{{"data", shared::JsonRead(shared::filter::RulesToJson(rules, {"invalid"}))}};
}

// What comes from outside goes through the same reader as a stored file.
bool ApplyClassifyRules(int64_t account, const shared::Json& settings) {
  FilterManager::Rules rules;
  const shared::Json* const data = settings.Find("data");
  if (!data || !shared::filter::ParseRules(shared::JsonWrite(*data), &rules)) return false;
  // Nothing is replaced until all has been parsed, so a bad answer leaves the present rules alone.
  // CheckRulesMailbox gets only the account, so the new rules must be in place before it.
  FilterManager::GetInstance()->set_rules(account, rules);
  CheckRulesMailbox(account);
  return true;
}

bool ApplyManageRules(int64_t account, const shared::Json& settings) {
  cache::MailManageRulesCache* const rules = cache::GetMailManageRulesCache(account);
  if (!rules || !rules->LoadFromJson(settings)) return false;
  AccountConfigUtil::UpdateMailManageRules(account);
  notify::MailNotification::GetList()->Notify(&notify::MailNotification::Observer::OnMailManageRulesChanged, account);
  return true;
}

struct Group {
  AccountCloudCache::Item item;
  shared::Json (*write)(int64_t account);
  bool (*apply)(int64_t account, const shared::Json& settings);
  // Asked for downloads and uploads of settings, but neither for rules nor in Apply. A group that
  // does not exist for an account is not requested, and null is handed to its upload.
  bool (*exists)(const entity::AccountTraits& account) = [](const entity::AccountTraits&) { return true; };
  // Rules go through RequestRuleDownloads and UploadRules, the other groups through the methods
  // for settings.
  bool is_rules = false;
};

// Apply finds its row by the item and VisitGroups asks for a state for each row, so an item needs
// both: a row here and a state in AccountCloudCache.
constexpr Group kGroups[] = {
    {kProfiles, WriteCloudAlias, ApplyCloudAlias},
    {kNoticeFolders, MailboxUtil::WriteNoticeFolders, MailboxUtil::ApplyNoticeFolders},
    {kImapMapping, MailboxUtil::WriteImapMapping, MailboxUtil::ApplyImapMapping,
     [](const entity::AccountTraits& account) { return account.folder_roles_are_chosen; }},
    {kSenderName, WriteCloudSenderName, ApplyCloudSenderName,
     [](const entity::AccountTraits& account) { return !account.keeps_sender_names; }},
    {kSignature, WriteCloudSignatureId, ApplyCloudSignatureId},
    {kMailTemplate, WriteCloudTemplates, ApplyCloudTemplates},
    {.item = kClassifyRules, .write = WriteClassifyRules, .apply = ApplyClassifyRules, .is_rules = true},
    {.item = kManageRules, .write = WriteManageRules, .apply = ApplyManageRules, .is_rules = true},
};

template <class Visit>
void VisitGroups(int64_t account, bool rules, Visit visit) {
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(account);
  AccountCloudCache* const states = cache::GetAccountCloudCache(account);
  if (!meta || !states) return;
  // The requests name the account by the address that FindRelateEmail gives for its own. It is the
  // same for all groups, and so is looked up once.
  const std::string address = cache::GetAppCloudCache()->FindRelateEmail(meta->email);
  for (const Group& group : kGroups) {
    if (group.is_rules == rules)
      visit(group, group.exists(entity::TraitsOf(meta->type)), states->FindState(group.item), address);
  }
}

}  // namespace

void AppCloudGroups::RequestDownloads(CloudSettingsRequester* requester) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  const auto request = [&](int group, const CloudSyncState& state) {
    // A group with changes of ours is left to RequestChanged, which asks for just those. Between
    // them both cover hotkeys and profile without asking twice.
    if (!state.MustUpload()) requester->Download(0, group, "", state.sync_tag);
  };
  request(AppCloudCache::kHotkeys, *cloud->hotkeys_sync());
  request(AppCloudCache::kProfile, *cloud->profile_sync());
  // Nothing here uploads this group, so it is requested without a look at changes.
  requester->Download(0, AppCloudCache::kCloudInfo, "", cloud->GetSyncTag(AppCloudCache::kCloudInfo));
}

void AppCloudGroups::UploadChanges(CloudSettingsRequester* requester) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (cloud->hotkeys_sync()->MustUpload()) {
    shared::Json hotkeys;
    ShortcutManager::GetInstance()->WriteCloudHotkeys(&hotkeys);
    cloud->hotkeys_sync()->Upload(requester, 0, AppCloudCache::kHotkeys, "", hotkeys);
    // Saved after Upload, so that what this leaves in the state is written down as well.
    cloud->SaveHotkeys();
  }
  if (cloud->profile_sync()->MustUpload()) {
    cloud->profile_sync()->Upload(requester, 0, AppCloudCache::kProfile, "", cloud->WriteProfile());
    cloud->SaveProfile();
  }
}

void AppCloudGroups::RequestChanged(CloudSettingsRequester* requester) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  const auto request = [&](int group, const CloudSyncState& state) {
    if (state.MustUpload()) requester->Download(0, group, "", state.sync_tag);
  };
  request(AppCloudCache::kHotkeys, *cloud->hotkeys_sync());
  request(AppCloudCache::kProfile, *cloud->profile_sync());
}

void AppCloudGroups::ApplyHotkeys(const shared::Json& settings, const std::string& tag) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (!cloud->hotkeys_sync()->IsNew(tag)) return;
  // DidDownload changes the state before it is known whether the hotkeys can be applied. With the
  // copy put back, the tag is the old one again, and the same answer still counts as new when it
  // comes next time.
  const CloudSyncState before = *cloud->hotkeys_sync();
  shared::Json ours;
  ShortcutManager::GetInstance()->WriteCloudHotkeys(&ours);
  const shared::Json joined = cloud->hotkeys_sync()->DidDownload(tag, ours, settings);
  if (!joined.IsNull() && !ShortcutManager::GetInstance()->ApplyCloudHotkeys(joined)) {
    LOG(ERROR) << "UpdateHotkey: Invalid hotkey.";
    *cloud->hotkeys_sync() = before;
    return;
  }
  cloud->SaveHotkeys();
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
    // This stands between Upload and Save: the upload still needs the old state, and the empty
    // one, without a tag, is what must be stored.
    if (group.item == kProfiles && settings.IsNull()) *state = {};  // so the cloud's name comes back
    cache::GetAccountCloudCache(account_)->Save();
  });
}

void AccountCloudGroups::RequestRuleDownloads(CloudSettingsRequester* requester) const {
  VisitGroups(account_, true, [&](const Group& group, bool, CloudSyncState* state, const std::string& address) {
    // Rules are requested even with changes of ours that wait, unlike settings: Apply joins both
    // sides.
    requester->Download(account_, group.item, address, state->sync_tag);
  });
}

void AccountCloudGroups::UploadRules(CloudSettingsRequester* requester) const {
  VisitGroups(account_, true, [&](const Group& group, bool, CloudSyncState* state, const std::string& address) {
    if (!state->MustUpload()) return;
    // The rules are written at this moment, so what Apply has joined before goes along.
    state->Upload(requester, account_, group.item, address, group.write(account_));
    cache::GetAccountCloudCache(account_)->Save();
  });
}

void AccountCloudGroups::RequestChanged(CloudSettingsRequester* requester) const {
  VisitGroups(account_, false, [&](const Group& group, bool exists, CloudSyncState* state, const std::string& address) {
    if (exists && state->MustUpload()) requester->Download(account_, group.item, address, state->sync_tag);
  });
}

std::function<void(int64_t account)>& GetReturnedRulesHook() {
  // There is one hook for the whole program, empty until somebody assigns to the returned
  // reference; a second assignment replaces the first. Apply looks whether it is set before
  // calling it.
  static std::function<void(int64_t account)> hook;
  return hook;
}

void AccountCloudGroups::Apply(int item, const shared::Json& settings, const std::string& tag) const {
  AccountCloudCache* const states = cache::GetAccountCloudCache(account_);
  CloudSyncState* const state = states ? states->FindState(item) : nullptr;
  if (!state || !cache::GetAccountMeta(account_)) return;
  const Group* const group = std::ranges::find(kGroups, item, &Group::item);
  // Our settings are read before anything is applied, since the join needs them as they were.
  const shared::Json ours = group->write(account_),
                     no_rules = shared::Json::Object{{"data", shared::Json::MakeArray()}};
  const CloudSyncState before = *state;
  if (item == kClassifyRules) state->base = ReadClassifyRules(state->base);
  // Rules that the cloud has never seen are joined to those that it has.
  if (group->is_rules && state->sync_tag.empty() && !state->MustUpload() && !ours.IsNull() && ours != no_rules) {
    // With r1 here, r2 in the cloud and no tag yet, an empty base makes both look added, so the
    // join can keep both. Without it r1 could pass for a rule that was deleted there. The new
    // status also makes the result go up.
    state->sync_status = CloudSyncState::kChanged;
    if (state->base.IsNull()) state->base = no_rules;
  }
  // An answer that lacks the rules deletes none.
  if (!state->IsNew(tag) || (group->is_rules && settings.IsNull())) return states->Save();
  // The state first: applying may find that the cloud lacks something, and mark the item as changed.
  const shared::Json theirs = item == kClassifyRules ? ReadClassifyRules(settings) : settings;
  // Null means that there is nothing to apply here; the state has moved on all the same and is
  // saved below.
  shared::Json joined = state->DidDownload(tag, ours, theirs);
  // The base must come from `before`, as DidDownload has already replaced the one in `state`. The
  // call may change `joined`, so it has to come before the rules are applied.
  const bool has_returned =
      item == kClassifyRules && cache::SwitchOffReturned(before.GetCommon(theirs), ours, theirs, &joined);
  // What is applied now differs from what the cloud sent, so it has to be uploaded.
  if (has_returned) state->sync_status = CloudSyncState::kChanged;
  if (joined.IsNull() || group->apply(account_, joined)) {
    // Called only after the rules were applied, so that the hook finds them in place.
    if (has_returned && GetReturnedRulesHook()) GetReturnedRulesHook()(account_);
    return states->Save();
  }
  *state = before;
  LOG(ERROR) << "Invalid " << AccountCloudCache::GetName(item) << " from the cloud. Account=" << account_;
}

void AccountCloudGroups::ApplyToNewFolders(const std::vector<std::string>& ids) const {
  AccountCloudCache* const states = cache::GetAccountCloudCache(account_);
  const CloudSyncState* const state = states ? states->FindState(kNoticeFolders) : nullptr;
  // The base is what both sides last agreed on. While changes of ours wait to be sent it may be
  // out of date, and is not used.
  const shared::Json* const agreed = state && !state->MustUpload() ? state->base.Find("folders") : nullptr;
  std::map<std::string, bool> known;
  for (const std::string& id : ids) {
    // With a base that has 12 as true, the new folders 12 and 15 give only 12: a folder of which
    // the cloud says nothing keeps its setting. If none is known, SetRemind is not called at all.
    if (bool on = false; agreed && agreed->Get(id, &on)) known[id] = on;
  }
  if (!known.empty()) MailboxUtil::SetRemind(account_, std::nullopt, known);
}

}  // namespace qx
