/*
 * Frees old mails on the server for accounts whose settings ask for it. Check starts what is due;
 * BackUp first frees what was deleted here, then collects the mails up to a cutoff, and Start
 * hands those from freeable folders to the flow. The entry in running_ owns the flow and also
 * marks the account as busy, from before the first request until the flow reports its end.
 */
#include "engine/care/mail_backup_manager.h"

#include <algorithm>
#include <string>

#include "engine/frame/mail_server.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "platform/base/log.h"
#include "platform/base/time.h"

namespace qx {

void MailBackupManager::Check() {
  std::erase_if(running_, [](const auto& backup) { return !cache::GetAccountMeta(backup.first); });
  for (const cache::AccountInfoPtr& account : cache::GetAccounts()) {
    const int64_t id = account->meta.id;
    // The setting is a number of days, and zero or less turns the backup off.
    const bool wanted = account->config.MailBackupType > 0 && entity::TraitsOf(account->meta.type).frees_old_mails &&
                        !suspended_.contains(id) && !running_.contains(id);
    if (wanted) BackUp(account->meta.key(), account->config.MailBackupType);
  }
}

void MailBackupManager::Suspend(const entity::AccountKey& account) {
  LOG(INFO) << "Backup suspend " << entity::LogAccountKey(account);
  suspended_.insert(account.id);
  running_.erase(account.id);
}

void MailBackupManager::BackUp(const entity::AccountKey& account, int32_t days) {
  auto flow = MailServer::Of(account.kind)->MakeFreeFlow(account).flow;
  if (!flow) return;
  running_[account.id] = std::move(flow);
  const platform::CalendarTime today = platform::ToLocal(platform::NowMs());
  // The day can fall below 1, and FromLocal has to carry it into earlier months: 10 March less 30
  // days is day -20, which is 8 February in a common year.
  const int64_t cutoff = platform::FromLocal({.year = today.year, .month = today.month, .day = today.day - days});
  const auto free_others = [this, account, cutoff](const shared::ErrorPtr& error) {
    if (error) LOG(WARNING) << "What was deleted here stays on the server: " << error;
    MailSizeUtil::GetBackupMetasSize(
        account.id, -1, cutoff,
        weak_.Bind([this, account](const MailSizeUtil::Metas& mails) { Start(account, mails); }));
  };
  running_[account.id]->FreeDeleted(cutoff, weak_.Bind(free_others));
}

void MailBackupManager::Start(const entity::AccountKey& account, const MailSizeUtil::Metas& mails) {
  const auto running = running_.find(account.id);
  // Suspend or Check has dropped the flow while the mails were being collected.
  if (running == running_.end()) return;
  LOG(INFO) << "Backup account " << entity::LogAccountKey(account);
  std::set<std::string> mailboxes;
  for (const entity::Mailbox& mailbox : cache::GetMailboxes(account.id)) {
    if (IsFreeableMailbox(mailbox)) mailboxes.insert(mailbox.Id);
  }
  MailSizeUtil::Metas freeable;
  std::ranges::copy_if(mails, std::back_inserter(freeable),
                       [&](const auto& mail) { return mailboxes.contains(mail->Mailbox); });
  const auto progress = [](uint64_t freed, uint64_t total) { VLOG(1) << "Backup progress " << freed << "/" << total; };
  running->second->Start(freeable, progress, [this, account](const shared::ErrorPtr& error) {
    LOG(INFO) << "Backup complete " << entity::LogAccountKey(account) << " error " << error;
    // With or without an error, the account is free for the next Check.
    running_.erase(account.id);
  });
}

}  // namespace qx
