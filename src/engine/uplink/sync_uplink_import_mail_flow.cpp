/*
 * Reconciles imported mails with the copies that the server turns out to have. Start reads the
 * imported mails in groups on the database thread; SyncMails then takes one group after the other,
 * DoSyncMails matches it and stores the outcome in one transaction, and DidSyncMails publishes
 * that and goes on to the next. A failure ends the run and leaves the remaining groups as they
 * are. The scheduler decides which accounts need a flow and keeps one for each.
 */
#include "engine/uplink/sync_uplink_import_mail_flow.h"

#include <algorithm>

#include "engine/frame/mail_server.h"
#include "engine/server_ids/mail_changes.h"
#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "model/cache/accounts.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mailbox_provider.h"
#include "storage/mail/server_ids.h"
#include "storage/mail/sync_provider.h"

namespace qx {
namespace {

// Copies on the server that take over what was done to the imported mails.
struct Adoption {
  entity::MailMetas starred, moved;
  std::vector<int64_t> taken;
  // replaced is the part of settled whose copy lies in another mailbox; these are removed here
  // when the move of the copy is queued.
  std::vector<int64_t> settled, replaced;  // imported mails
};

// What has not been found by then is only here. The mails of an old IMAP account may have gone to any folder, others
// are in the inbox of the server.
bool IsListed(storage::AccountStorage* storage, bool was_imap) {
  entity::Mailboxes mailboxes;
  if (!storage->mailbox_provider()->ReadMailboxes(&mailboxes)) return false;
  std::erase_if(mailboxes, [&](const entity::Mailbox& mailbox) {
    return was_imap ? mailbox.SyncState != entity::kOnServer || !mailbox.Selectable : mailbox.Type != entity::kInbox;
  });
  // all_of is true for an empty list, so having no mailbox to judge by must be ruled out first.
  return !mailboxes.empty() && std::ranges::all_of(mailboxes, [&](const entity::Mailbox& mailbox) {
    storage::AgreedStatus agreed;
    return storage->mailbox_provider()->GetAgreedStatus(mailbox.Id, &agreed) && agreed.complete;
  });
}

// A copy that stands for an old mail, of whatever folder, is not that of another one.
bool MatchMails(storage::AccountStorage* storage, const entity::MailMetas& imported, Adoption* adoption) {
  for (const entity::MailMetaPtr& mail : imported) {
    entity::MailMetas copies;
    if (!storage::FindCopies(storage, *mail, mail->Mailbox, &copies)) return false;
    // A copy counts if it was not imported itself, has a valid id on the server and is still free.
    // The store does not change until the whole group is matched, hence the look at taken.
    const auto copy = std::ranges::find_if(copies, [&](const entity::MailMetaPtr& each) {
      return each->Imported == entity::kNotImported && storage::IsValidRemoteId(each->RemoteId) &&
             std::ranges::count(adoption->taken, each->LocalId) == 0;
    });
    // Stays unreconciled for a later run, unless IsListed settles the whole group.
    if (copy == copies.end()) continue;
    adoption->taken.push_back((*copy)->LocalId);
    adoption->settled.push_back(mail->LocalId);
    if (mail->Starred && !(*copy)->Starred) adoption->starred.push_back(*copy);
    if ((*copy)->Mailbox == mail->Mailbox) continue;
    adoption->moved.push_back(*copy);
    adoption->replaced.push_back(mail->LocalId);
  }
  return true;
}

// Stars come before moves: a copy that needs both gets its star under the mailbox where it still
// lies, then its move.
std::vector<entity::SyncInfo> MakeChanges(const entity::AccountKey& account, const Adoption& adoption,
                                          const std::string& mailbox) {
  std::vector<entity::SyncInfo> changes;
  for (const entity::MailMetaPtr& mail : adoption.starred) {
    changes.push_back(storage::MakeStarSyncInfo(account, mail->LocalId, mail->RemoteId, mail->Mailbox, true));
  }
  for (const entity::MailMetaPtr& mail : adoption.moved) {
    changes.push_back(storage::MakeMoveSyncInfo(account, mail->LocalId, mail->RemoteId, mail->Mailbox, mailbox));
  }
  return changes;
}

}  // namespace

void SyncUplinkImportMailFlowIMAP::Start() {
  LOG(INFO) << "Uplink imported mail start. " << LogAccountKey(account_);
  GetImportedMails();
}

void SyncUplinkImportMailFlowIMAP::GetImportedMails() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_.id] { return ReadImportedMails(id); },
      weak_.Bind([this](const std::vector<Imported>& imported) {
        imported_.assign(imported.begin(), imported.end());
        SyncMails();
      }));
  // No answer will come if the task could not be posted, so the flow must end itself.
  if (!posted) Finish();
}

std::vector<SyncUplinkImportMailFlowIMAP::Imported> SyncUplinkImportMailFlowIMAP::ReadImportedMails(int64_t account) {
  constexpr size_t kMostAtOnce = 100;
  std::vector<Imported> imported;
  std::vector<std::string> mailboxes;
  storage::MailMetaProvider* const provider = storage::GetMailMetaProvider(account);
  if (provider) provider->GetMailboxesByImported(entity::kNotReconciled, &mailboxes);
  for (const std::string& mailbox : mailboxes) {
    MailIds mails;
    provider->GetMailIdsByImported(entity::kNotReconciled, mailbox, &mails);
    std::ranges::sort(mails);
    // 250 mails of one mailbox give groups of 100, 100 and 50, each with its own transaction
    // later.
    for (size_t begin = 0; begin < mails.size(); begin += kMostAtOnce) {
      const size_t end = std::min(begin + kMostAtOnce, mails.size());
      imported.push_back({mailbox, {mails.begin() + begin, mails.begin() + end}});
    }
  }
  return imported;
}

void SyncUplinkImportMailFlowIMAP::SyncMails() {
  if (imported_.empty()) return Finish();
  LOG(INFO) << "Uplink imported mail check mails " << LogAccountKey(account_);
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_.id, was_imap = was_imap_, imported = std::move(imported_.front())] {
        return DoSyncMails(id, was_imap, imported);
      },
      weak_.Bind([this](const std::optional<storage::MailChanges>& changes) { DidSyncMails(changes); }));
  // The lambda took the contents of the front entry when it was made, so only an emptied entry is
  // dropped here.
  imported_.pop_front();
  if (!posted) Finish();
}

std::optional<storage::MailChanges> SyncUplinkImportMailFlowIMAP::DoSyncMails(int64_t account, bool was_imap,
                                                                              const Imported& imported) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  if (!storage) return std::nullopt;
  storage::MailMetaProvider* const provider = storage->mailmeta_provider();
  entity::MailMetas mails;
  Adoption adoption;
  if (!provider->GetMailMetasByIds(imported.mails, &mails)) return std::nullopt;
  // A listing may have found some by now.
  std::erase_if(mails, [](const entity::MailMetaPtr& mail) { return mail->Imported != entity::kNotReconciled; });
  // For an old IMAP account nothing is matched, so no change is queued; its mails can only be
  // settled by the check below.
  if (!was_imap && !MatchMails(storage, mails, &adoption)) return std::nullopt;
  // With the listings complete, unmatched mails are settled as well. The list is rebuilt from all
  // mails of the group, which include the matched ones, so a matched id is not added twice.
  if (IsListed(storage, was_imap)) {
    adoption.settled.clear();
    for (const entity::MailMetaPtr& mail : mails) adoption.settled.push_back(mail->LocalId);
  }
  storage::MailChanges changes;
  changes.queued = MakeChanges(storage->account(), adoption, imported.mailbox);
  changes.removed = adoption.replaced;
  // The imported mails go here only. The server never had them, and a deletion there would find the copy.
  const bool stored = storage->ExecuteInTransaction([&] {
    // The new mark on the taken copies also guards later groups: MatchMails accepts only
    // kNotImported, so a copy is not matched again. The chain stops at the first step that fails,
    // and the group then counts as failed.
    return provider->SetImported(adoption.settled, entity::kNothingToUpload) &&
           provider->SetImported(adoption.taken, entity::kQueuedForUpload) &&
           storage->sync_provider()->ApplyAndQueueAll(&changes.queued) && storage->RecycleMails(adoption.replaced);
  });
  if (!stored) return std::nullopt;
  // A copy with both a star and a move has two changes but is read once, after the transaction, so
  // that its new state is published.
  std::set<int64_t> changed;
  for (const entity::SyncInfo& change : changes.queued) changed.insert(change.MailId);
  provider->GetMailMetasByIds({changed.begin(), changed.end()}, &changes.saved);
  return changes;
}

void SyncUplinkImportMailFlowIMAP::DidSyncMails(const std::optional<storage::MailChanges>& changes) {
  if (!changes) return Finish();  // the next run looks at them again
  PublishMailChanges(account_.id, *changes);
  SyncMails();
}

void SyncUplinkImportMailFlowIMAP::Finish() {
  LOG(INFO) << "Uplink imported mail finish. " << LogAccountKey(account_);
  Complete();
}

// Without a migration context nothing starts. The flow that the mail server makes comes first; the
// IMAP one is the fallback, and only if the context asks the server first.
void SyncUplinkImportMailFlowScheduler::Start(const entity::AccountKey& account) {
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account.id);
  if (!config || !config->MigrationContext || platform::CommandLine::ForProcess().Has("no-migration-uplink")) return;
  if (flows_.Find(account.id)) return;
  auto flow = MailServer::Of(account.kind)->MakeImportedMailsFlow(account, *config->MigrationContext);
  if (!flow && config->MigrationContext->AsksServerFirst()) {
    const bool was_imap = config->MigrationContext->originalType == migration::kOldImap;
    flow = std::make_shared<SyncUplinkImportMailFlowIMAP>(account, was_imap);
  }
  if (flow) flows_.Add(account.id, std::move(flow))->Start();
}

void SyncUplinkImportMailFlowScheduler::OnAccountEvent(const entity::AccountMeta& account) {
  flows_.AbortAccount(account.id, MakeNoAccountError("qx::SyncUplinkImportMailFlowScheduler"));
}

}  // namespace qx
