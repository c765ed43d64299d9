#include "engine/import/account_mails_state.h"

#include <algorithm>

#include "engine/import/known_mails.h"
#include "engine/usage/update_statistics.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/mailbox_provider.h"

namespace migration {

bool TakesMails(const AccountRecord& account) {
  return !account.noImport && !platform::CommandLine::ForProcess().Has("no-migration-mails");
}

entity::Mailboxes ReadMailboxes(int64_t account) {
  entity::Mailboxes mailboxes;
  storage::MailboxProvider* const provider = storage::GetMailboxProvider(account);
  if (provider) provider->ReadMailboxes(&mailboxes);
  std::ranges::stable_sort(mailboxes, {}, &entity::Mailbox::Type);
  return mailboxes;
}

void FinishMails(const ContextPtr& context, platform::WeakBinder* binder) {
  AccountRecord record = *context->GetAccount();
  record.allMailsDone = true;
  const auto reply = [context, record](bool stored) {
    if (!stored) return context->FailToStore("The state of an account cannot be stored.");
    *context->GetAccount() = record;
    RefreshUIAccountContext(record);
    context->ContinueWith(MakeAccountState());
  };
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [context, record] { return context->StoreNews() && StoreAccountRecord(record); },
      binder->Bind(reply));
  if (!posted) reply(false);
}

FolderImport::Sift SiftKnownMails(const AccountRecord& account) {
  const auto known = std::make_shared<KnownMails>(account);
  return [known](storage::AccountStorage* storage, const entity::Mailbox& target, MailBatch* batch) {
    return known->Sift(storage, target, batch);
  };
}

void AccountMailsState::Run() {
  AccountRecord& account = *context_->GetAccount();
  LOG(INFO) << "Migration account mails. " << account.qxId;
  account.currentMigrationType = kTakingMails;
  RefreshUIAccountContext(account);
  shared::PostTaskToMain([email = account.email] { qx::UpdateStatistics::GetInstance()->AddMigrationAccount(email); });
  TakesMails(account) ? LoadMailboxes() : Finish();
}

void AccountMailsState::LoadMailboxes() {
  const bool posted = shared::PostTaskForResult(
      shared::QX_DB, [id = context_->GetAccount()->qxId] { return ReadMailboxes(id); },
      binder_.Bind([this](const entity::Mailboxes& mailboxes) {
        const AccountRecord& account = *context_->GetAccount();
        import_ = std::make_unique<FolderImport>(context_, MailLoader::kLocal, 1,
                                                 account.wasHere ? SiftKnownMails(account) : FolderImport::Sift());
        import_->Start(mailboxes, [this] { Finish(); });
      }));
  if (!posted) context_->FailToStore("The databases are closed.");
}

void AccountMailsState::Finish() {
  FinishMails(context_, &binder_);
}

}  // namespace migration
