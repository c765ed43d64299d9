#include "engine/cloud/cloud_syncer.h"

#include <algorithm>
#include <set>

#include "engine/cloud/cloud_data_services.h"
#include "engine/cloud/cloud_groups.h"
#include "engine/cloud/cloud_lifespan.h"
#include "engine/cloud/cloud_login.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact_flow.h"
#include "engine/lock/shortcut_manager.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/base/timer.h"
#include "platform/base/weak.h"
#include "protocol/cloud/cloud_replies.h"
#include "protocol/cloud/token_registry.h"

namespace qx {
namespace {

using cache::AppCloudCache;
using shared::Json;

// Members of the tree of groups that go over the line. Addresses are literal keys: dots do not nest.
constexpr const char* kGlobalNames[] = {"cloudInfo", "hotKeys_pc", "profile"};

struct GroupKey {
  int64_t account = 0;  // 0: of the whole client
  int kind = 0;
  std::string address;
};

// The groups that a command names.
class Groups final : public CloudSettingsRequester {
 public:
  using Visit = std::function<void(const GroupKey& key, const Json& group)>;

  const Json& tree() const { return tree_; }
  bool IsEmpty() const { return keys_.empty(); }

  // With what the answer says of each; null: nothing.
  void ReadAnswer(const Json& answer, const Visit& visit) const {
    static const Json none;
    for (const GroupKey& key : keys_) {
      const Json* const place = FindPlace(answer, key);
      const Json* const group = place ? place->Find(GetName(key)) : nullptr;
      visit(key, group ? *group : none);
    }
  }

 private:
  void Download(int64_t account, int kind, const std::string& address, const std::string& tag) override {
    Add({account, kind, address}, Json::Object{{"syncTag", tag}});
  }
  void Upload(int64_t account, int kind, const std::string& address, const std::string& payload,
              const std::string& tag) override {
    Add({account, kind, address}, Json::Object{{"syncTag", tag}, {"settings", shared::JsonRead(payload)}});
  }

  static std::string GetName(const GroupKey& key) {
    return key.account ? cache::AccountCloudCache::GetName(key.kind) : kGlobalNames[key.kind];
  }
  static const Json* FindPlace(const Json& tree, const GroupKey& key) {
    if (!key.account) return tree.Find("global");
    const Json* const accounts = tree.Find("account");
    return accounts ? accounts->Find(key.address) : nullptr;
  }
  void Add(GroupKey key, Json group) {
    if (!key.account) {
      tree_.SetPath(std::string("global.") + GetName(key), std::move(group));
    } else {
      if (!tree_.Find("account")) tree_.Set("account", Json::MakeObject());
      Json* const accounts = tree_.Find("account");
      if (!accounts->Find(key.address)) accounts->Set(key.address, Json::MakeObject());
      accounts->Find(key.address)->Set(GetName(key), std::move(group));
    }
    keys_.push_back(std::move(key));
  }

  Json tree_ = Json::MakeObject();
  std::vector<GroupKey> keys_;
};

void TellDataChanged() {
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudDataChanged);
}

// Another computer has taken them from the cloud account. The push that says so reaches only who is online, and the
// client may have ended before the user has answered.
void TellRemovedAddresses(std::vector<std::string> addresses) {
  std::ranges::copy(cache::GetAppCloudCache()->GetAskedEmails(), std::back_inserter(addresses));
  std::erase_if(addresses, [](const std::string& email) {
    return cache::GetAppCloudCache()->IsRelated(email) || !cache::FindAccountByEmail(email);
  });
  if (addresses.empty()) return;
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnRelatedEmailsRemoved, addresses);
}

// Answers whether a window has to show something else. A list that the answer lacks stays as it is.
bool ApplyCloudInfo(const Json& group) {
  AppCloudCache* const cloud = cache::GetAppCloudCache();
  xqp::cloud::CloudSettings settings = {.relate_emails = cloud->GetRelateEmails()};
  for (int kind = cache::CloudBinding::kMobile; kind <= cache::CloudBinding::kWeibo; ++kind) {
    const cache::CloudBinding login = cloud->GetBinding(kind);
    settings.logins[kind] = {login.openid, login.nickname};
  }
  if (!group.Find("settings") || !ParseCloudSettingsResult(group, &settings)) return false;
  if (settings.sync_tag.empty() || settings.sync_tag == cloud->GetSyncTag(AppCloudCache::kCloudInfo)) return false;
  cache::CloudInfo info = {.sync_tag = settings.sync_tag, .relate_emails = settings.relate_emails};
  for (const auto& [kind, login] : settings.logins) info.bindings[kind] = {login.openid, login.nickname, ""};
  cloud->ApplyCloudInfo(info);
  return true;
}

constexpr int64_t kSoonMs = 10'000, kHourMs = 3'600'000;

struct Occasion {
  static Occasion* GetInstance() { return platform::Lazy<Occasion>::Get(); }

  void Schedule() {
    later.Start(failed.empty() ? kHourMs : pause, [this] {
      pause = std::min(2 * pause, kHourMs);
      CloudSyncOccasion::SyncCloudContacts(true);
    });
  }

  platform::Timer soon, later;
  std::set<std::string> failed;  // parts, the last time
  int64_t pause = kSoonMs;       // before the next attempt
};

// One after the other: the second run begins with what the first has left.
class Run {
 public:
  static Run* GetInstance() { return platform::Lazy<Run>::Get(); }

  void Start() {
    if (!HasCloudLogin()) return;
    if (std::exchange(running_, true)) {
      again_ = true;
      return;
    }
    DoDownloadInfo();
  }

  void Stop() {
    weak_.Invalidate();
    running_ = again_ = false;
  }

 private:
  using Answer = std::function<void(const Json& data)>;

  // Which addresses belong to the cloud account decides for which the rest is asked.
  void DoDownloadInfo() {
    Groups groups;
    AppCloudGroups::RequestDownloads(&groups);
    AppCloudGroups::RequestChanged(&groups);
    Send(cloud::kGetSettings, groups, [this, groups](const Json& data) { DidDownloadInfo(groups, data); });
  }

  void DidDownloadInfo(const Groups& groups, const Json& data) {
    bool changed = false;
    const std::string known = cache::GetAppCloudCache()->GetSyncTag(AppCloudCache::kCloudInfo);
    const std::vector<std::string> addresses = cache::GetAppCloudCache()->GetRelateEmails();
    groups.ReadAnswer(data, [&](const GroupKey& key, const Json& group) { changed |= ApplyGlobal(key.kind, group); });
    const bool is_new = cache::GetAppCloudCache()->GetSyncTag(AppCloudCache::kCloudInfo) != known;
    if (cache::GetAppCloudCache()->SettleDoubtfulEmails(is_new)) CloudLifespan::GetInstance()->TellAddresses();
    TellRemovedAddresses(addresses);
    // On another computer the user has taken the last login away.
    if (!cache::GetAppCloudCache()->HasAnyBinding()) return CloudLifespan::GetInstance()->AfterLogout();
    if (changed) TellDataChanged();
    DoDownload();
  }

  void DoDownload() {
    Groups groups;
    VisitAccounts([&](const AccountCloudGroups& account) {
      account.RequestDownloads(&groups);
      account.RequestChanged(&groups);
      account.RequestRuleDownloads(&groups);
    });
    if (groups.IsEmpty()) return DoUpload();
    Send(cloud::kGetSettings, groups, [this, groups](const Json& data) {
      groups.ReadAnswer(data, [](const GroupKey& key, const Json& group) {
        const Json* const settings = group.Find("settings");
        AccountCloudGroups(key.account)
            .Apply(key.kind, settings ? *settings : Json(), group.Get("syncTag", std::string()));
      });
      DoUpload();
    });
  }

  void DoUpload() {
    Groups groups;
    AppCloudGroups::UploadChanges(&groups);
    VisitAccounts([&](const AccountCloudGroups& account) {
      account.UploadChanges(&groups);
      account.UploadRules(&groups);
    });
    if (groups.IsEmpty()) return Finish(true);
    Send(cloud::kSetSettings, groups, [this, groups](const Json& data) {
      groups.ReadAnswer(data, [](const GroupKey& key, const Json& group) {
        // What the cloud does not acknowledge goes again next time.
        if (std::string tag; group.Get("syncTag", &tag) && !tag.empty()) SetTag(key, tag);
      });
      Finish(true);
    });
  }

  void Finish(bool complete) {
    running_ = false;
    CloudSyncOccasion::DidRun("settings", complete);
    if (std::exchange(again_, false)) Start();
  }

  // `answer` is called for a good one only. After a failure it is not known what the cloud has, so nothing is sent.
  void Send(cloud::CommandKind kind, const Groups& groups, Answer answer) {
    protocol::TokenRegistry::GetInstance()->GetTavikService()->CreateCommand(kind).Execute(
        shared::JsonWrite(groups.tree()),
        weak_.Bind([this, answer = std::move(answer)](const cloud::CloudCommandResult& result) {
          const Json* const data = result.body.Find("data");
          if (!result.error && data) return answer(*data);
          LOG(WARNING) << "Settings of the cloud account were not synchronised: " << shared::ToText(result.error);
          Finish(false);
        }));
  }

  static void VisitAccounts(const std::function<void(const AccountCloudGroups& account)>& visit) {
    for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
      if (cache::GetAppCloudCache()->IsRelated(account->meta.email)) visit(AccountCloudGroups(account->meta.id));
    }
  }

  static bool ApplyGlobal(int kind, const Json& group) {
    if (kind == AppCloudCache::kCloudInfo) return ApplyCloudInfo(group);
    AppCloudCache* const cloud = cache::GetAppCloudCache();
    const std::string before = cloud->GetSyncTag(kind);
    const Json* const settings = group.Find("settings");
    if (!settings) return false;
    const std::string tag = group.Get("syncTag", std::string());
    if (kind == AppCloudCache::kProfile) {
      cloud->ApplyProfile(*settings, tag);
      return cloud->GetSyncTag(kind) != before;
    }
    AppCloudGroups::ApplyHotkeys(*settings, tag);
    if (cloud->GetSyncTag(kind) != before) ShortcutManager::GetInstance()->NotifyCloudHotkeys();
    return false;
  }

  static void SetTag(const GroupKey& key, const std::string& tag) {
    if (key.account) {
      if (auto* const account = cache::GetAccountCloudCache(key.account)) account->SetTag(key.kind, tag);
    } else if (key.kind == AppCloudCache::kProfile) {
      cache::GetAppCloudCache()->SetProfileTag(tag);
    } else {
      cache::GetAppCloudCache()->SetHotkeysTag(tag);
    }
  }

  bool running_ = false, again_ = false;
  platform::WeakBinder weak_;
};

}  // namespace

void CloudSyncer::Run() {
  qx::Run::GetInstance()->Start();
}

void CloudSyncer::Stop() {
  qx::Run::GetInstance()->Stop();
}

void CloudSyncOccasion::SyncCloudContacts(bool now) {
  if (!HasCloudLogin()) return;
  Occasion* const occasion = Occasion::GetInstance();
  if (!now) {
    if (!occasion->soon.IsRunning()) occasion->soon.Start(kSoonMs, [] { SyncCloudContacts(true); });
    return;
  }
  occasion->soon.Stop();
  occasion->Schedule();
  CloudLifespan::GetInstance()->TellAddresses();
  CloudSyncer::Run();
  SyncCloudData();
  SyncContactService::SyncAccount(kLocalBook, [](const shared::ErrorPtr& error) { DidRun("contacts", !error); });
}

void CloudSyncOccasion::DidRun(const std::string& part, bool complete) {
  if (!HasCloudLogin()) return;
  Occasion* const occasion = Occasion::GetInstance();
  const bool is_news = complete ? occasion->failed.erase(part) > 0 : occasion->failed.insert(part).second;
  if (!is_news || (complete && !occasion->failed.empty())) return;
  occasion->pause = kSoonMs;
  occasion->Schedule();
}

void CloudSyncOccasion::Stop() {
  Occasion* const occasion = Occasion::GetInstance();
  occasion->soon.Stop();
  occasion->later.Stop();
  occasion->failed.clear();
  occasion->pause = kSoonMs;
}

}  // namespace qx
