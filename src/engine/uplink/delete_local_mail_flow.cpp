/*
 * Empties local recycle bins in rounds: a round collects some trash on QX_DB, deletes its files on
 * QX_FILE, then removes the rows on QX_DB and starts over, until nothing is found or a step fails.
 * All ways out lead through Finish, whose completion lets the scheduler take the next account.
 * When no account is left in the run, the scheduler sets its timer for another.
 */
#include "engine/uplink/delete_local_mail_flow.h"

#include "entity/migration_context.h"
#include "entity/migration_step.h"
#include "model/cache/accounts.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"

namespace qx {

namespace {

// By its deleted mails an import knows which of the old ones the user does not want.
bool IsTakingOldMails(int64_t account) {
  // An account without a config or an import counts as not importing, and is cleaned.
  const cache::AccountConfigPtr config = cache::GetAccountConfig(account);
  const auto import = config ? config->MigrationContext : nullptr;
  return import && import->currentMigrationType != migration::kAccountDone && !import->allMailsDone;
}

}  // namespace

void DeleteLocalMailFlow::Start() {
  LOG(INFO) << "Start: Start cleanup recycle, account = " << account_id_;
  FindAttachments();
}

void DeleteLocalMailFlow::FindAttachments() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = account_id_] { return CollectTrash(id); },
      weak_.Bind([this](const Trash& trash) { trash.count > 0 ? RemoveAttachments(trash) : Finish(); }));
  // Without a task there will be no answer, and without Finish the scheduler would wait for this
  // flow for good.
  if (!posted) Finish();
}

DeleteLocalMailFlow::Trash DeleteLocalMailFlow::CollectTrash(int64_t account) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account);
  Trash trash;
  if (!storage ||
      !storage->CleanTrashStep1(storage::GetLocalRecycleMailboxId(storage->account()), &trash.count, &trash.files)) {
    // A fresh Trash has the count 0, which ends the flow; whatever was filled in before the
    // failure is dropped.
    return {};
  }
  return trash;
}

void DeleteLocalMailFlow::RemoveAttachments(const Trash& trash) {
  if (trash.files.empty()) return RemoveTables();
  const bool posted = shared::PostTaskForResult(
      shared::QX_FILE,
      [files = trash.files] {
        for (const std::string& file : files) platform::DeletePath(file, false);
        return true;
      },
      weak_.Bind([this](bool) { RemoveTables(); }));
  if (!posted) Finish();
}

void DeleteLocalMailFlow::RemoveTables() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB,
      [id = account_id_] {
        storage::AccountStorage* const storage = storage::GetAccountStorage(id);
        // Failure must end the flow: another round would find the same trash again and might never
        // stop.
        return storage && storage->CleanTrashStep2();
      },
      weak_.Bind([this](bool removed) { removed ? FindAttachments() : Finish(); }));
  if (!posted) Finish();
}

void DeleteLocalMailFlow::Finish() {
  LOG(INFO) << "Finish: Finish cleanup recycle, account = " << account_id_;
  Complete();
}

void DeleteLocalMailFlowScheduler::RemoveAccount(int64_t account) {
  accounts_.erase(account);
  // Not in this run either, if its turn has not come. A flow that already runs for the account
  // goes on.
  pending_.erase(account);
}

void DeleteLocalMailFlowScheduler::Start(int64_t delay) {
  next_run_.Start(delay, [this] { Run(); });
}

void DeleteLocalMailFlowScheduler::Run() {
  // The run that is under way sets the timer itself when it is through.
  if (current_) return;
  pending_ = accounts_;
  // Only left out of this run: accounts_ keeps them, so the next one asks again.
  std::erase_if(pending_, IsTakingOldMails);
  DoClean();
}

void DeleteLocalMailFlowScheduler::DoClean() {
  constexpr int64_t kBetweenRuns = 600'000;
  // Deletes the flow that has just finished. With accounts 3 and 7, 3 is cleaned first, then 7,
  // and the third call finds none pending and waits 600,000 ms.
  current_ = nullptr;
  if (pending_.empty()) return Start(kBetweenRuns);
  current_ = std::make_unique<DeleteLocalMailFlow>(pending_.extract(pending_.begin()).value());
  // In a task of its own, because it deletes the flow.
  current_->SetCompletion([this] { shared::PostTaskToMain(weak_.Bind([this] { DoClean(); })); });
  current_->Start();
}

}  // namespace qx
