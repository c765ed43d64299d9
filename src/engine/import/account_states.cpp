#include <algorithm>

#include "engine/import/account_key.h"
#include "engine/import/account_mails.h"
#include "engine/import/contacts_migrate_helper.h"
#include "engine/import/filter_migrate_helper.h"
#include "engine/import/folder_import.h"
#include "engine/import/migration_context.h"
#include "engine/import/migration_states.h"
#include "engine/usage/update_statistics.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/mail/mail_property_provider.h"

namespace migration {
namespace {

using AccountStateBase = StateOf<MigrationState::kAccount>;

bool HasSwitch(const char* name) {
  return platform::CommandLine::ForProcess().Has(name);
}

// A number that nobody writes: going on would leave the account half imported, and the user without a word.
void ContinueOrFail(const ContextPtr& context, StatePtr next, const std::string& unknown) {
  if (next) return context->ContinueWith(std::move(next));
  const std::string reason = unknown + std::to_string(context->GetAccount()->currentMigrationType);
  LOG(ERROR) << reason;
  context->FailToStore(reason);
}

class PrepareAccountState final : public AccountStateBase {
  void Run() override {
    LOG(INFO) << "Migration prepare account.";
    const AccountRecord& account = *context_->GetAccount();
    RefreshUIAccountContext(account);
    ContinueOrFail(context_, MakeNext(account.currentMigrationType), "Migration prepare unknown state ");
  }

  static StatePtr MakeNext(int32_t step) {
    if (step == kPrepared) return std::make_unique<PrepareCheckState>();
    const bool known = step >= kNotPrepared && step < kPrepared;
    return known ? MakeAccountMailsState(static_cast<AccountStep>(step + 1)) : nullptr;
  }
};

class AccountContactsState final : public AccountStateBase {
  void Run() override {
    AccountRecord& account = *context_->GetAccount();
    LOG(INFO) << "Migration account contacts. " << LogAccountKey(KeyOf(account));
    account.currentMigrationType = kTakingContacts;
    if (HasSwitch("no-migration-contacts")) return Finish();
    helper_.Migrate(account.qxId, account.accountPath, context_, binder_.Bind([this](bool stored) {
      stored ? Finish() : context_->FailToStore("The contacts of an account cannot be stored");
    }));
  }

  void Finish() {
    context_->ReportProgress(MigrationContext::kContactsStage, context_->GetShareOfAccount());
    context_->ContinueWith(MakeAccountState());
  }

  ContactsMigrateHelper helper_;
};

class AccountFiltersState final : public AccountStateBase {
  void Run() override {
    AccountRecord& account = *context_->GetAccount();
    LOG(INFO) << "Migration account filters. " << LogAccountKey(KeyOf(account));
    account.currentMigrationType = kTakingFilters;
    // A second time they would bring back what he has changed or deleted here since.
    const bool have_come = std::ranges::count(account.earlierPaths, account.accountPath) > 0;
    if (have_come || HasSwitch("no-migration-filters")) return Finish();
    MigrateFilters(context_, binder_.Bind([this](bool stored) {
      stored ? Finish() : context_->FailToStore("The rules of an account cannot be stored");
    }));
  }

  void Finish() {
    context_->ReportProgress(MigrationContext::kFiltersStage, context_->GetShareOfAccount());
    context_->ContinueWith(MakeAccountState());
  }
};

// Of all mails together: when nothing has changed, the next import need not look at each. But it may find attachments
// that were out of reach.
bool NoteDigest(const AccountRecord& account) {
  storage::MailPropertyProvider* const provider = storage::GetMailPropertyProvider(account.qxId);
  const auto import = static_cast<int32_t>(account.earlierPaths.size());
  std::set<int64_t> missing;
  if (!provider) return true;
  if (!provider->FindImported({MakeMissingFilesMark(import)}, INT32_MAX, &missing)) return false;
  return !missing.empty() || provider->AddImported({account.mailsDigest}, import);
}

class AccountFinishState final : public AccountStateBase {
  void Run() override {
    AccountRecord& account = *context_->GetAccount();
    LOG(INFO) << "Migration account finish. " << LogAccountKey(KeyOf(account));
    account.currentMigrationType = kAccountDone;
    shared::PostTaskForResult(
        shared::QX_DB,
        [context = context_, record = account] {
          return context->StoreNews() && NoteDigest(record) && StoreAccountRecord(record);
        },
        binder_.Bind([this](bool stored) { DidStore(stored); }));
    shared::PostTaskToMain([email = account.email] { qx::UpdateStatistics::GetInstance()->MigrationSucceeded(email); });
  }

  void DidStore(bool stored) {
    if (!stored) return context_->FailToStore("An account cannot be marked as imported");
    const AccountRecord& account = *context_->GetAccount();
    RefreshUIAccountContext(account);
    context_->AccountMigrateFinished(account.qxId);
    context_->ContinueWith(MakeAccountState());
  }
};

class AccountState final : public AccountStateBase {
  void Run() override {
    LOG(INFO) << "Migration account state.";
    const AccountRecord& account = *context_->GetAccount();
    RefreshUIAccountContext(account);
    ContinueOrFail(context_, MakeNext(account), "Migration account unknown state ");
  }

  static StatePtr MakeNext(const AccountRecord& account) {
    switch (account.currentMigrationType) {
      case kPrepared:
      case kTakingMails:
      case kTakingServerMails: {
        if (account.allMailsDone) return std::make_unique<AccountContactsState>();
        return MakeAccountMailsState(account.AsksServerFirst() ? kTakingServerMails : kTakingMails);
      }
      case kTakingContacts:
        return std::make_unique<AccountFiltersState>();
      case kTakingFilters:
        return std::make_unique<AccountFinishState>();
      case kAccountDone:
        return std::make_unique<CheckAccountsState>();
      default:
        return nullptr;
    }
  }
};

}  // namespace

StatePtr MakePrepareAccountState() {
  return std::make_unique<PrepareAccountState>();
}

StatePtr MakeAccountState() {
  return std::make_unique<AccountState>();
}

}  // namespace migration
