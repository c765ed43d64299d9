#include "engine/folders/mailbox_util.h"

#include "entity/remind_state.h"
#include "model/cache/accounts.h"
#include "model/cache/cache_manager.h"
#include "model/cache/mailbox_cache.h"
#include "model/lookup/mailbox_cache_util.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mailbox_provider.h"

namespace storage {
namespace {

// The folder of the account that may take this role; a default record: none.
entity::Mailbox FindForRole(int64_t account, const std::string& id, int role) {
  const entity::Mailbox mailbox =
      id.empty() ? cache::GetMailboxByType(account, role) : cache::GetMailboxById(account, id);
  const bool fits =
      mailbox.Type == entity::kDrafts || mailbox.Type == entity::kDeletedItems || mailbox.Type == entity::kUserFolder;
  return fits ? mailbox : entity::Mailbox();
}

}  // namespace

void MailboxUtil::GetMailboxs(int64_t account, std::function<void(const entity::Mailboxes& mailboxes)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [account] {
        entity::Mailboxes mailboxes;
        if (MailboxProvider* provider = GetMailboxProvider(account)) provider->ReadMailboxes(&mailboxes);
        return mailboxes;
      },
      std::move(callback));
}

void MailboxUtil::SetRemind(int64_t account, std::optional<bool> account_on,
                            const std::map<std::string, bool>& mailboxes) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return;
  if (account_on == config->RemindNewMails) account_on.reset();
  if (account_on) cache::SetRemindNewMails(account, *account_on);
  std::map<std::string, bool> changed;
  cache::MailboxCache* cache = cache::GetMailboxCache(account);
  for (const auto& [id, on] : mailboxes) {
    entity::Mailbox mailbox = cache->GetMailbox(id);
    if (mailbox.Id.empty() || mailbox.IsRemindOn() == on) continue;
    mailbox.Remind = on ? entity::kRemindOn : entity::kRemindOff;
    cache->UpdateMailbox(mailbox);
    changed[id] = on;
  }
  if (!account_on && changed.empty()) return;
  shared::PostTaskToDb([=] {
    AccountStorage* storage = GetAccountStorage(account);
    if (!storage) return;
    storage->ExecuteInTransaction([&] {
      if (account_on && !storage->config_provider()->SetRemindNewMails(*account_on)) return false;
      return std::ranges::all_of(changed, [&](const auto& entry) {
        return storage->mailbox_provider()->SetRemind(entry.first, entry.second);
      });
    });
  });
}

void MailboxUtil::SetRemind(int64_t account, const entity::Mailboxes& mailboxes) {
  std::map<std::string, bool> on;
  for (const entity::Mailbox& mailbox : mailboxes) on[mailbox.Id] = true;
  SetRemind(account, true, on);
}

void MailboxUtil::SetNotRemind(const entity::Mailbox& mailbox) {
  SetRemind(mailbox.account_id, std::nullopt, {{mailbox.Id, false}});
}

void MailboxUtil::SetDisplayName(int64_t account, const std::string& mailbox, const std::string& name,
                                 std::function<void(bool stored)> callback) {
  shared::PostTaskForResult(
      shared::QX_DB,
      [=] {
        MailboxProvider* provider = GetMailboxProvider(account);
        return provider && provider->UpdateDisplayName(mailbox, name);
      },
      [=](bool stored) {
        if (stored) cache::RenameMailbox(account, mailbox, name);
        if (callback) callback(stored);
      });
}

bool MailboxUtil::SetDraftAndDeleteMailbox(int64_t account, const std::string& drafts, const std::string& deleted) {
  const entity::Mailbox new_drafts = FindForRole(account, drafts, entity::kDrafts);
  const entity::Mailbox new_deleted = FindForRole(account, deleted, entity::kDeletedItems);
  const cache::MailboxCache* cache = cache::GetMailboxCache(account);
  if (!cache || new_drafts.Id == new_deleted.Id || (new_drafts.Id.empty() && !drafts.empty()) ||
      (new_deleted.Id.empty() && !deleted.empty())) {
    return false;
  }
  entity::Mailboxes mailboxes = cache->GetMailboxes(), changed;
  for (entity::Mailbox& mailbox : mailboxes) {
    const int old_type = mailbox.Type;
    if (mailbox.Id == new_drafts.Id) {
      mailbox.Type = entity::kDrafts;
    } else if (mailbox.Id == new_deleted.Id) {
      mailbox.Type = entity::kDeletedItems;
    } else if (mailbox.Type == entity::kDrafts || mailbox.Type == entity::kDeletedItems) {
      mailbox.Type = entity::kUserFolder;
    }
    if (mailbox.Type != old_type) changed.push_back(mailbox);
  }
  if (changed.empty()) return false;
  cache::UpdateMailboxes(account, mailboxes);
  shared::PostTaskToDb([=] {
    AccountStorage* storage = GetAccountStorage(account);
    if (!storage) return;
    storage->ExecuteInTransaction([&] {
      return std::ranges::all_of(changed, [&](const entity::Mailbox& mailbox) {
        return storage->mailbox_provider()->UpdateImapState(mailbox.Id, mailbox.Type, mailbox.Selectable);
      });
    });
  });
  return true;
}

shared::Json MailboxUtil::WriteNoticeFolders(int64_t account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  if (!config) return {};
  shared::Json folders = shared::Json::MakeObject();
  for (const auto& [id, mailbox] : cache::GetMailboxCache(account)->all()) {
    if (cache::CanRemind(mailbox)) folders.Set(id, mailbox.IsRemindOn());
  }
  shared::Json settings;
  settings.Set("remind", config->RemindNewMails);
  settings.Set("folders", std::move(folders));
  return settings;
}

bool MailboxUtil::ApplyNoticeFolders(int64_t account, const shared::Json& settings) {
  bool account_on = false;
  const shared::Json* folders = settings.Find("folders");
  if (!settings.Get("remind", &account_on) || !folders || !folders->IsObject()) return false;
  std::map<std::string, bool> mailboxes;
  for (const auto& [id, value] : folders->members()) {
    if (bool on = false; value.Read(&on)) mailboxes[id] = on;
  }
  SetRemind(account, account_on, mailboxes);
  return true;
}

shared::Json MailboxUtil::WriteImapMapping(int64_t account) {
  const std::string drafts = cache::GetMailboxByType(account, entity::kDrafts).Id;
  const std::string deleted = cache::GetMailboxByType(account, entity::kDeletedItems).Id;
  if (drafts.empty() && deleted.empty()) return {};
  shared::Json settings;
  settings.Set("drafts", drafts);
  settings.Set("deleted", deleted);
  return settings;
}

bool MailboxUtil::ApplyImapMapping(int64_t account, const shared::Json& settings) {
  std::string drafts, deleted;
  if (!settings.Get("drafts", &drafts) || !settings.Get("deleted", &deleted)) return false;
  for (const std::string& id : {drafts, deleted}) {  // "": there was no such folder, and the one that is here stays
    if (!id.empty() && cache::GetMailboxById(account, id).Id.empty()) return false;
  }
  SetDraftAndDeleteMailbox(account, drafts, deleted);
  return true;
}

}  // namespace storage
