#include "engine/accounts/sync_web_mail_settings_flow.h"

#include <algorithm>

#include "entity/account_traits.h"
#include "entity/signature.h"
#include "model/cache/accounts.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "protocol/rorav/core.h"
#include "protocol/rorav/token_manager.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

using Senders = std::vector<entity::SenderEntry>;

constexpr int32_t kCollected = 3;  // an address of another provider, whose mails the server collects

template <class List>
auto FindSender(List& senders, const std::string& address) {
  return std::ranges::find_if(senders, [&](const entity::SenderEntry& sender) {
    return platform::EqualsIgnoringCase(sender.address.mail, address);
  });
}

// Names that the user has changed here are newer than those of the server.
Senders KeepChangedNames(Senders senders, const Senders& known) {
  for (const entity::SenderEntry& changed : known) {
    if (!changed.modified) continue;
    const auto sender = FindSender(senders, changed.address.mail);
    if (sender == senders.end()) {
      senders.push_back(changed);
    } else {
      sender->address.name = changed.address.name;
      sender->modified = true;
    }
  }
  return senders;
}

// What both kinds of servers tell.
void TakeSettings(Senders senders, const std::vector<entity::WebSignature>& signatures,
                  const std::string& default_sender, const std::string& own_address,
                  entity::WebMailSettings* settings) {
  settings->senders = std::move(senders);
  settings->signature = signatures;
  if (settings->firstTimeSync) {
    const auto signature = std::ranges::find(signatures, true, &entity::WebSignature::is_default);
    const bool has_text = signature != signatures.end() && !signature->content.empty();
    settings->localSignature = has_text ? signature->content : entity::kClientSignature;
  }
  const bool is_known = FindSender(settings->senders, default_sender) != settings->senders.end();
  settings->defaultAddress = is_known ? default_sender : own_address;
  settings->firstTimeSync = false;
}

// The login may not send from an address that came after it.
bool HasNewCollectedAddress(const Senders& senders, const entity::WebMailSettings* known) {
  return known && !known->senders.empty() && std::ranges::any_of(senders, [&](const entity::SenderEntry& sender) {
           return sender.type == kCollected && FindSender(known->senders, sender.address.mail) == known->senders.end();
         });
}

}  // namespace

void SyncWebMailSettingsFlow::Sync(DoneCallback callback) {
  if (callback) callbacks_.push_back(std::move(callback));
  if (!std::exchange(running_, true)) Start();
}

void SyncWebMailSettingsFlow::Start() {
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  if (!account) return Finish(nullptr);
  const entity::AccountConfig& config = account->config;
  if (entity::TraitsOf(account->meta.type).keeps_sender_names) {
    return rorav::Core::GetInstance()->GetUserInfo(
        account_, true, weak_.Bind([this](const shared::ErrorPtr& error, const rorav::UserInfo& info) {
          DidGetUserInfo(error, info);
        }));
  }
  const entity::IMAPServerConfig* const server = entity::GetImapServer(config);
  const bool publishes =
      config.Enterprise && config.WebMailSettings && !config.WebMailSettings->enterpriseSettings.empty();
  if (!server || !publishes) return Finish(nullptr);
  fetch_ = std::make_unique<FetchEnterpriseSettingsFlow>(account->meta.email, server->pass,
                                                         config.WebMailSettings->enterpriseSettings);
  fetch_->Start([this](const shared::ErrorPtr& error, std::unique_ptr<EnterpriseSettings> settings) {
    DidGetEnterpriseSettings(error, settings.get());
  });
}

void SyncWebMailSettingsFlow::DidGetUserInfo(const shared::ErrorPtr& error, const rorav::UserInfo& info) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  if (error || !account) return Finish(error);
  if (HasNewCollectedAddress(info.senders, account->config.WebMailSettings.get())) {
    LOG(INFO) << "DidSyncWebMailSettings : refresh token.";
    rorav::Core::GetInstance()->Refresh(account_);
  }
  const auto change = [info, own = account->meta.email](entity::WebMailSettings* settings) {
    TakeSettings(KeepChangedNames(info.senders, settings->senders), info.signatures, info.default_sender, own,
                 settings);
    settings->mobileAddress = info.mobile_address;
    settings->useContactName = info.name_option == "2";
  };
  Store(change, [this] {
    Senders changed;
    const cache::AccountConfigPtr config = cache::GetAccountConfig(account_);
    if (config && config->WebMailSettings) {
      std::ranges::copy_if(config->WebMailSettings->senders, std::back_inserter(changed),
                           &entity::SenderEntry::modified);
    }
    PushNames(std::move(changed));
  });
}

void SyncWebMailSettingsFlow::DidGetEnterpriseSettings(const shared::ErrorPtr& error,
                                                       const EnterpriseSettings* answer) {
  const cache::AccountInfoPtr account = cache::GetAccount(account_);
  if (error || !account) return Finish(error);
  const auto change = [answer = *answer, own = account->meta.email](entity::WebMailSettings* settings) {
    Senders senders;
    for (const entity::MailAddress& address : answer.senders) senders.push_back({.address = address});
    TakeSettings(std::move(senders), answer.signatures, answer.defaultSender, own, settings);
    settings->useContactName = answer.nameOption == 2;
    settings->supportsVelmarkHugeAttachment = answer.bigattach;
  };
  Store(change, [this] { Finish(nullptr); });
}

// The user may change the rest at the same time, in memory and in the store.
void SyncWebMailSettingsFlow::Store(const Change& change, const std::function<void()>& then) {
  cache::ChangeAccount(account_, [&](entity::AccountInfo* info) {
    const auto& known = info->config.WebMailSettings;
    auto settings =
        known ? std::make_shared<entity::WebMailSettings>(*known) : std::make_shared<entity::WebMailSettings>();
    change(settings.get());
    info->config.WebMailSettings = std::move(settings);
  });
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [account = account_, change] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(account);
        std::shared_ptr<const entity::WebMailSettings> known;
        if (!storage) return false;
        storage->config_provider()->GetWebMailSettings(&known);
        auto settings =
            known ? std::make_shared<entity::WebMailSettings>(*known) : std::make_shared<entity::WebMailSettings>();
        change(settings.get());
        if (storage->config_provider()->SetWebMailSettings(settings)) return true;
        LOG(ERROR) << "Update settings failure. " << shared::ToText(storage->GetLastError());
        return false;
      },
      weak_.Bind([then](bool) { then(); }));
  if (!posted) Finish(MakeNoAccountError("qx::SyncWebMailSettingsFlow"));
}

// One after the other. A name that has not arrived stays marked, and goes with the next run.
void SyncWebMailSettingsFlow::PushNames(Senders changed) {
  if (changed.empty()) return Finish(nullptr);
  const entity::SenderEntry sender = changed.back();
  changed.pop_back();
  const cache::AccountMetaPtr account = cache::GetAccountMeta(account_);
  if (!account) return Finish(nullptr);
  const rorav::TokenInfoPtr token = rorav::TokenManager::GetInstance()->FindToken(account_);
  rorav::Core::GetInstance()->SetSenderName(
      account_, token && !token->user.empty() ? token->user : account->email, sender,
      weak_.Bind([this, sender, changed](const shared::ErrorPtr& error) {
        // An address that the server does not know (any more) has its name only here.
        const bool refused =
            error && error->domain == rorav::kMailErrorDomain && error->code == rorav::kAccountServiceRefused;
        if (error && !refused) return Finish(error);
        const auto change = [sender](entity::WebMailSettings* settings) {
          const auto known = FindSender(settings->senders, sender.address.mail);
          if (known != settings->senders.end() && known->address.name == sender.address.name) known->modified = false;
        };
        Store(change, [this, changed] { PushNames(changed); });
      }));
}

void SyncWebMailSettingsFlow::Finish(const shared::ErrorPtr& error) {
  fetch_.reset();
  for (DoneCallback& callback : std::exchange(callbacks_, {})) {
    shared::PostTaskToMain([callback = std::move(callback), error] { callback(error); });
  }
  Complete();
}

void SyncWebMailSettingsFlowScheduler::Sync(int64_t account, DoneCallback callback) {
  SyncWebMailSettingsFlow* flow = flows_.Find(account);
  if (!flow) flow = flows_.Add(account, std::make_shared<SyncWebMailSettingsFlow>(account));
  flow->Sync(std::move(callback));
}

void SyncWebMailSettingsFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError("qx::SyncWebMailSettingsFlow"));
}

}  // namespace qx
