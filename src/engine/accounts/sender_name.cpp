#include "engine/accounts/sender_name.h"

#include "engine/downlink/sync_downlink_flow.h"
#include "engine/usage/statistics.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "shared/text.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"

namespace qx {
namespace {

using SettingsPtr = std::shared_ptr<const entity::WebMailSettings>;

void SetName(const std::string& name, const std::string& address, std::vector<entity::SenderEntry>* senders) {
  auto sender = std::ranges::find_if(*senders, [&](const entity::SenderEntry& entry) {
    return platform::EqualsIgnoringCase(entry.address.mail, address);
  });
  if (sender == senders->end()) {
    sender = senders->emplace(sender);
    sender->address.mail = address;
  }
  sender->address.name = name;
  sender->modified = true;
}

// Only the senders: the server may have changed the rest meanwhile.
bool SaveWebmailConfig(int64_t account, const SettingsPtr& settings) {
  LOG(INFO) << "SaveWebmailConfig"
            << ": Start save webmail config.";
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return false;
  SettingsPtr stored;
  auto changed = std::make_shared<entity::WebMailSettings>(*settings);
  if (storage->config_provider()->GetWebMailSettings(&stored) && stored) {
    *changed = *stored;
    changed->senders = settings->senders;
  }
  if (storage->config_provider()->SetWebMailSettings(changed)) return true;
  LOG(ERROR) << "Update Web settings failure." << shared::ToText(storage->GetLastError());
  return false;
}

void SyncWebmailSettings(int64_t account) {
  const SyncDownlinkHooks::Step& sync = SyncDownlinkHooks::GetInstance()->sync_webmail_settings;
  if (!sync) return;
  sync(account, [](const shared::ErrorPtr& error) {
    if (error) LOG(ERROR) << "The sender name has not reached the server: " << error;
  });
}

}  // namespace

void SaveSenderName(int64_t account, const std::string& name, const std::string& address,
                    std::function<void(bool stored)> done) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) {
    LOG(ERROR) << "SaveSenderName"
               << ": Get config failed.";
    if (done) done(false);
    return;
  }
  const std::string trimmed(shared::TrimAscii(name));
  auto settings = config->WebMailSettings ? std::make_shared<entity::WebMailSettings>(*config->WebMailSettings)
                                          : std::make_shared<entity::WebMailSettings>();
  SetName(trimmed, address, &settings->senders);
  cache::SetWebMailSettings(account, settings.get());
  shared::PostTaskForResult(
      shared::QX_DB, [=] { return SaveWebmailConfig(account, settings); },
      [=, done = std::move(done)](bool stored) {
        if (cache::GetAccount(account)) {
          SyncWebmailSettings(account);
          notify::SenderNameNotification::GetList()->Notify(
              &notify::SenderNameNotification::Observer::OnSenderNameChanged, account, address, trimmed);
          Statistics::GetAccountStat(account)->sender_name_modified =
              !trimmed.empty() && trimmed != address.substr(0, address.find('@'));
        }
        if (done) done(stored);
      });
}

}  // namespace qx
