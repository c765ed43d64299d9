#include "engine/cloud/cloud_lifespan.h"

#include "engine/cloud/cloud_data_services.h"
#include "engine/cloud/cloud_groups.h"
#include "engine/cloud/cloud_login.h"
#include "engine/cloud/cloud_service.h"
#include "engine/cloud/cloud_syncer.h"
#include "engine/cloud/qun_flows.h"
#include "engine/cloud/vip_service.h"
#include "engine/contacts/address_books.h"
#include "engine/contacts/sync_contact_flow.h"
#include "model/cache/account_cloud_cache.h"
#include "model/cache/accounts.h"
#include "model/cache/app_cloud_cache.h"
#include "model/cache/cache_manager.h"
#include "model/cache/photo_cache.h"
#include "model/lookup/contact_order.h"
#include "model/notify/notification_center.h"
#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/token_registry.h"
#include "protocol/push/push_service.h"
#include "shared/thread_manager.h"
#include "storage/contacts/contacts_storage.h"
#include "storage/contacts/vcard_sync_provider.h"

namespace qx {
namespace {

constexpr int64_t kCloudSubscriber = -1;

void TellLoginChanged(bool logged_in) {
  notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudLoginChanged, logged_in);
}

// Else the first synchronisation with another cloud account would find them missing there, and delete them here. With
// the same one they stay in step: what other computers have deleted meanwhile goes here, too. But what was deleted here
// comes back. QX_DB.
bool ForgetContactCopies(bool is_same_account) {
  storage::ContactsStorage* const storage = storage::ContactsStorage::GetInstance();
  storage::VCardSyncProvider* const provider = storage->vcard_provider();
  std::vector<entity::VCard> cards;
  if (!provider) return true;
  if (!provider->GetVCardsOfAccount(kLocalBook, false, std::nullopt, true, &cards)) return false;
  std::vector<int64_t> kept, deleted;
  std::map<int64_t, std::string> texts;
  for (const entity::VCard& card : cards) {
    const bool is_deleted = card.Status == entity::kCardToBeDeleted;
    const bool is_unknown = card.Etag.empty() && card.Status == entity::kCardToBeUploaded;
    if (is_unknown || (is_same_account && !is_deleted)) continue;
    (is_deleted ? deleted : kept).push_back(card.CID);
    texts[card.CID] = card.Status == entity::kCardInStep ? card.Raw : provider->GetBase(card.CID);
  }
  return storage->DeleteContacts(deleted, true) && storage->ExecuteInTransaction([&] {
    return storage->ClearEtags(kept) && std::ranges::all_of(kept, [&](int64_t cid) {
             return provider->SetStatus(cid, entity::kCardToBeUploaded) && provider->SetBase(cid, texts[cid]);
           });
  });
}

void ForgetCopies(bool is_same_account, std::function<void(bool forgotten)> done) {
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    cache::GetAccountCloudCache(account->meta.id)->ForgetCopies();
  }
  const auto forget = [forget_data = ForgetCloudCopies(is_same_account), is_same_account] {
    return forget_data() && ForgetContactCopies(is_same_account);
  };
  shared::PostTaskForResult(shared::QX_DB, forget, [done = std::move(done)](bool forgotten) {
    if (!forgotten) LOG(ERROR) << "The user's data still name their copies in the former cloud account";
    done(forgotten);
  });
}

// Another client has taken this address from the cloud account, and all settings of it went along. Whoever adds it
// again begins there with his own: that is joined to what is here, and replaces none of it. But what is deleted here
// stays so.
void LoseCopies(const std::string& email) {
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(email);
  if (account) cache::GetAccountCloudCache(account->meta.id)->LoseCopies();
}

struct ServiceCloudAccount final : CloudAccount {
  void SetPushHandlers(CloudPushHandlers handlers) override {
    CloudLifespan::GetInstance()->SetPushHandlers(std::move(handlers));
  }
  void AfterLogin() override {
    if (xqp::HasChannelServices()) CloudLifespan::GetInstance()->AfterLogin(false);
  }
  void SyncSettings() override { CloudSyncOccasion::SyncCloudContacts(false); }
  void AfterAddAccount(const entity::AccountMeta& account) override {
    CloudLifespan::GetInstance()->AfterAddAccount(account);
  }
  void HandleRelateEmails(const std::vector<std::string>& add, const std::vector<std::string>& remove,
                          std::function<void(const shared::ErrorPtr& error)> done) override {
    CloudService::HandleRelateEmails(add, remove, std::move(done));
  }
};

}  // namespace

CloudLifespan* CloudLifespan::GetInstance() {
  return platform::Lazy<CloudLifespan>::Get();
}

void CloudLifespan::SetPushHandlers(CloudPushHandlers handlers) {
  handlers_ = std::move(handlers);
}

void CloudLifespan::AfterLogin(bool by_user) {
  LOG(INFO) << ": Login by user " << by_user;
  auto* const push = xqp::PushServiceHolder::GetInstance();
  if (!std::exchange(listens_, true)) {
    push->RegisterClassifier(std::make_unique<xqp::PushMessageClassifierForQXCloud>(
        xqp::PushMessageClassifierForQXCloud::Callbacks{.deleted_emails = handlers_.deleted_emails,
                                                        .global_settings = handlers_.global_settings,
                                                        .account_settings = handlers_.account_settings}));
    folder_events_.OnMailboxesChanged = [](int64_t account, const std::vector<std::string>& added, const auto&) {
      AccountCloudGroups(account).ApplyToNewFolders(added);
    };
    // It may be back there before the user is asked.
    cloud_events_.OnRelatedEmailsRemoved = [](const std::vector<std::string>& emails) {
      std::ranges::for_each(emails, LoseCopies);
    };
  }
  push->Subscribe(xqp::SubscribeType::kCloud, kCloudSubscriber);
  if (!HasCloudLogin()) {  // it has expired in an earlier run
    notify::CloudNotification::GetList()->Notify(&notify::CloudNotification::Observer::OnCloudTokenExpired);
    return;
  }
  MoveContactsToCloud();  // first, so that they go with the rest
  CloudSyncOccasion::SyncCloudContacts(true);
  VipService::Refresh();
  TellLoginChanged(true);
}

void CloudLifespan::AfterLogout() {
  const cloud::CloudContext context = *protocol::TokenRegistry::GetInstance()->GetTavikService()->GetContext();
  EndLogin();
  ForgetCopies(true, [](bool) {});  // the next login does it again
  // The last that the services hear with the token of this login.
  if (!context.token.empty()) cloud::kTavikCore.Send(cloud::kLogout, "", context, {});
  TellLoginChanged(false);
}

void CloudLifespan::LeaveAccount(const std::string& next_account, std::function<void(bool left)> left) {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  if (cloud->HasAnyBinding()) EndLogin();
  if (cloud->IsOtherAccount(next_account)) {
    for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
      cache::GetAccountCloudCache(account->meta.id)->ForgetRules();
    }
  }
  if (!cloud->IsFormerAccount(next_account)) cloud->SetContactSettings(nullptr);
  ForgetCopies(cloud->IsFormerAccount(next_account), std::move(left));
}

void CloudLifespan::EndLogin() {
  CloudSyncer::Stop();
  SyncContactService::Stop(kLocalBook);
  xqp::PushServiceHolder::GetInstance()->Unsubscribe(xqp::SubscribeType::kCloud, kCloudSubscriber);

  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  cache::GetPhotoCache()->RemovePhotoFiles(cache::PhotoCache::kCloudFiles, cloud->GetAvatarUrl());
  cloud->Clear();
  ForgetCloudToken();
  VipService::Reset();
  ClearMailQuns();
  CloudSyncOccasion::Stop();  // last: what has just been stopped counts as failed
}

void CloudLifespan::AfterAddAccount(const entity::AccountMeta& account) {
  if (!HasCloudLogin() || account.email.empty()) return;
  cache::GetAppCloudCache()->AddUntoldEmails({account.email}, true);
  TellAddresses();
}

void CloudLifespan::TellAddresses() {
  cache::AppCloudCache* const cloud = cache::GetAppCloudCache();
  std::vector<std::string> added, removed, outdated;
  for (const auto& [email, comes] : cloud->GetUntoldEmails()) {
    if (comes.IsString()) continue;  // in doubt, or the user is asked
    const bool is_here = cache::FindAccountByEmail(email) != nullptr;
    (comes != shared::Json(is_here) ? outdated : is_here ? added : removed).push_back(email);
  }
  cloud->RemoveUntoldEmails(outdated);
  if (added.empty() && removed.empty()) return;
  CloudService::HandleRelateEmails(added, removed, [](const shared::ErrorPtr& error) {
    if (!error) CloudSyncOccasion::SyncCloudContacts(false);
  });
}

void CloudLifespan::DontRemoveFromCloud(const std::string& email) {
  const cache::AccountInfoPtr account = cache::FindAccountByEmail(email);
  if (!account || !HasCloudLogin()) {
    LOG(INFO) << ": Account not exist, email: " << email;
    return;
  }
  LoseCopies(email);
  AfterAddAccount(account->meta);
}

std::unique_ptr<CloudAccount> MakeCloudAccount() {
  return std::make_unique<ServiceCloudAccount>();
}

}  // namespace qx
