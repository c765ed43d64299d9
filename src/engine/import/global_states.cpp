/*
 * Runs the steps of an import that concern all accounts, and finds the step at which an
 * interrupted one goes on. RecoverState loads the stored context and the accounts' records on
 * QX_DB, then hands over to the step that fits. A new import goes from StartState through
 * GlobalConfigState, which makes the records; PrepareCheckState and CheckAccountsState then pick
 * one account at a time by the step in its record. The states share the context, whose `current`
 * names the chosen account, and each passes control on with ContinueWith or ends with Fail.
 */
#include <algorithm>
#include <functional>

#include "engine/import/folder_import.h"
#include "engine/import/migration_states.h"
#include "engine/import/old_data.h"
#include "engine/import/qx_info.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"

namespace migration {
namespace {

// 0: there is nothing to go on with. QX_DB.
int32_t LoadContext(MigrationContext* context) {
  storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
  // Cleared before anything can return, so no folder noted as missing earlier is carried into this
  // attempt.
  context->missing_folder.clear();
  if (!settings || !context->Load(settings->GetMigrationContext())) return 0;
  if (!context->appPath.empty()) {
    context->accounts = LoadAccountRecords(context->appPath);
    // One past the last: no account is chosen until SelectAccount or a state sets it.
    context->current = context->accounts.size();
    const auto is_done = [](const AccountRecord& account) { return account.currentMigrationType == kAccountDone; };
    // The part shared by all accounts is finished and accounts alone may be left over. Those
    // already done are dropped, so that neither the choice nor the progress counts them.
    context->is_late = context->currentMigrationType == MigrationState::kFinish;
    if (context->is_late) std::erase_if(context->accounts, is_done);
  }
  return context->currentMigrationType;
}

// The stored type tells how far the import had come, so kStart leads to the step after it. The two
// states that pick accounts are entered again themselves: the records tell them which accounts are
// left.
StatePtr MakeStateToResume(int32_t stored_type) {
  switch (stored_type) {
    case 0:
      return std::make_unique<StartState>();
    case MigrationState::kStart:
      return std::make_unique<GlobalConfigState>();
    case MigrationState::kGlobalConfig:
      return std::make_unique<AccountsConfigState>();
    case MigrationState::kAccountsConfig:
    case MigrationState::kPrepareCheck:
    case MigrationState::kPrepareCheck + 1:
      return std::make_unique<PrepareCheckState>();
    case MigrationState::kCheckAccounts:
    case MigrationState::kAccount:
      return std::make_unique<CheckAccountsState>();
    case MigrationState::kContacts:
      return std::make_unique<CalendarState>();
    default:
      return std::make_unique<FinishState>(true);
  }
}

// Without a match `current` is one past the last, so callers look at the result before they ask
// for the account.
bool SelectAccount(MigrationContext* context, const std::function<bool(const AccountRecord&)>& wanted) {
  const auto found = std::ranges::find_if(context->accounts, wanted);
  context->current = found - context->accounts.begin();
  return found != context->accounts.end();
}

// The number is that of the whole import, also when it goes on.
void ReportWhatIsDone(MigrationContext* context) {
  double all = 0, mails = 0, mailboxes = 0, contacts = 0, filters = 0;
  for (const AccountRecord& account : context->accounts) {
    const int32_t step = account.currentMigrationType;
    all += account.mailsCount;
    // Accounts weigh by their mails: with 300 of 300 and 20 of 100 taken, the bar stands at 320 /
    // 400 = 0.8, not at the mean of the two.
    mails += account.allMailsDone ? account.mailsCount : static_cast<double>(CountTakenMails(account));
    mailboxes += step >= kMailboxesMade;
    // Steps beyond kAccountDone do not count here, whereas for the mailboxes above there is no
    // upper limit.
    contacts += step >= kTakingContacts && step <= kAccountDone;
    filters += step >= kTakingFilters && step <= kAccountDone;
  }
  const double share = context->GetShareOfAccount();
  context->ReportProgress(MigrationContext::kAccountsStage, 1);
  context->ReportProgress(MigrationContext::kMailboxesStage, mailboxes * share);
  context->ReportProgress(MigrationContext::kContactsStage, contacts * share);
  context->ReportProgress(MigrationContext::kFiltersStage, filters * share);
  // Without mails there would be a division of zero by zero.
  context->ReportProgress(MigrationContext::kMailsStage, all > 0 ? mails / all : 0);
}

}  // namespace

std::vector<AccountRecord> LoadAccountRecords(const std::string& data_folder) {
  std::vector<AccountRecord> records;
  for (const storage::AccountStorage* account : storage::MainStorage::GetInstance()->GetInitializedAccountStorages()) {
    std::shared_ptr<const AccountRecord> record;
    if (!account->config_provider()->GetMigrationContext(&record)) continue;
    // Also what another import has left unfinished: nobody else would go on with it.
    const bool is_done = record->currentMigrationType == kAccountDone;
    // Finished accounts are kept if they belong to this data folder, since ReportWhatIsDone counts
    // them; those of other imports would distort its numbers.
    if (record->accountPath.empty() || (is_done && !platform::IsInside(record->accountPath, data_folder))) continue;
    records.push_back(*record);
    records.back().qxId = account->account().id;  // earlier versions stored half of it
    account->config_provider()->GetEmail(&records.back().email);
  }
  // Sorted first and then parted with the order kept: within each of the two groups the accounts
  // stay in the order of their ids.
  std::ranges::sort(records, {}, &AccountRecord::qxId);
  // The import ends where a server is out of reach: what needs none has come by then.
  std::ranges::stable_partition(records, [](const AccountRecord& record) { return !record.AsksServerFirst(); });
  return records;
}

// Either sign is enough: the folder is itself recognised as the old data folder, or accounts are
// listed in it. On false the failure has been reported, and the caller has to stop.
bool CheckDataFolder(const ContextPtr& context) {
  const std::string& folder = context->appPath;
  if (FindOldDataFolder(folder) == folder || !ListOldAccounts(folder).empty()) return true;
  context->Fail(std::make_shared<shared::Error>(shared::Error::kMigration, MigrationContext::kDataGone, "Migration",
                                                context->appPath));
  return false;
}

void StartState::Run() {
  LOG(INFO) << "Migration start.";
  WriteQxInfo(context_->appPath, MakeQxInfo(kImportStarted));
  context_->ContinueWith(std::make_unique<GlobalConfigState>());
}

void GlobalConfigState::Run() {
  LOG(INFO) << "Migration global config.";
  for (const OldAccount& account : ListOldAccounts(context_->appPath)) {
    LOG(INFO) << "Migration convert zp account path: " << account.stored;
    // Without an id there is nothing to record, and it is not counted as failed either; a missing
    // folder is.
    if (account.id == 0) continue;
    if (account.folder.empty()) {
      LOG(WARNING) << "Migration zp account path is not exist, " << account.stored;
      context_->AddFailedAccount(account.stored, AccountFault::kNoFolder);
      continue;
    }
    LOG(INFO) << "Migration zp account path, " << account.folder;
    AccountRecord& record = context_->accounts.emplace_back();
    record.zpId = account.id;
    record.accountPath = account.folder;
  }
  // The next state begins with the first account.
  context_->current = 0;
  context_->ContinueWith(std::make_unique<AccountsConfigState>());
}

void RecoverState::Run() {
  LOG(INFO) << "Migration recover if need.";
  // The task holds the context itself and not this state. Until DidLoad runs, the context is being
  // filled on the other thread.
  shared::PostTaskForResult(
      shared::QX_DB, [context = context_] { return LoadContext(context.get()); },
      binder_.Bind([this](int32_t stored_type) { DidLoad(stored_type); }));
}

void RecoverState::DidLoad(int32_t stored_type) {
  // With a folder set, 0 means a new import, which begins at StartState; other values resume one.
  // A finished import passes by here even if its folder is gone.
  if (!context_->appPath.empty() && stored_type != kFinish) {
    if (!CheckDataFolder(context_)) return;
    ReportWhatIsDone(context_.get());
    return context_->ContinueWith(MakeStateToResume(stored_type));
  }
  // What accounts are left over from a finished import still go through the preparation, where
  // each is picked up by its own step.
  if (!context_->accounts.empty()) {
    ReportWhatIsDone(context_.get());
    return context_->ContinueWith(std::make_unique<PrepareCheckState>());
  }
  LOG(INFO) << "Migration is not need.";
  const bool asked_for = platform::CommandLine::ForProcess().Has("migration-path");
  context_->ContinueWith(std::make_unique<FinishState>(asked_for || stored_type != kFinish));
}

void PrepareCheckState::Run() {
  LOG(INFO) << "Migration prepare check.";
  // Accounts from kNotPrepared up to, but not including, kPrepared are taken, the first in the
  // list first. Once none is in that range the import moves on.
  const auto is_next = [](const AccountRecord& account) {
    return account.currentMigrationType >= kNotPrepared && account.currentMigrationType < kPrepared;
  };
  if (SelectAccount(context_.get(), is_next)) {
    return context_->ContinueWith(MakePrepareAccountState());
  }
  LOG(INFO) << "Migration prepare all ready.";
  context_->ContinueWith(std::make_unique<CheckAccountsState>());
}

void CheckAccountsState::Run() {
  LOG(INFO) << "Migration check accounts.";
  // A refused account is passed over for the rest of the run, so that it does not hold up those
  // behind it.
  const auto is_next = [&refused = context_->refused](const AccountRecord& account) {
    return account.currentMigrationType != kAccountDone && !refused.contains(account.qxId);
  };
  const bool found = SelectAccount(context_.get(), is_next);
  // Those that need their server come last. It may refuse them for days, and what all accounts share does not wait.
  if (found && (context_->is_late || !context_->GetAccount()->AsksServerFirst())) {
    return context_->ContinueWith(MakeAccountState());
  }
  // Reached when no account can be taken up now. The refused one is made the current one, so that
  // its id finds the error kept for it.
  const bool is_refused = SelectAccount(
      context_.get(), [&](const AccountRecord& account) { return context_->refused.contains(account.qxId); });
  // Comes before both ways onward: with a refused account the import ends in its error and is not
  // taken for finished.
  if (is_refused) return context_->Fail(context_->refused.at(context_->GetAccount()->qxId));
  if (context_->is_late) return context_->ContinueWith(std::make_unique<FinishState>(false));
  context_->ContinueWith(std::make_unique<MigrationContactsState>());
}

}  // namespace migration
