#include <charconv>

#include "engine/accounts/account_loading.h"
#include "engine/import/account_conversion.h"
#include "engine/import/account_mails.h"
#include "engine/import/migration_states.h"
#include "engine/import/qx_info.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"

namespace migration {

struct AccountsConfigState::Plan {
  std::vector<entity::AccountInfo> accounts;  // of the context's records, in their order
  std::vector<qx::AccountContext> added;
  std::string root;  // where their folders go
  int64_t bytes = 0;
  bool is_disk_full = false;  // in spite of what it said before
};

namespace {

using Plan = AccountsConfigState::Plan;
using storage::MainStorage;

// In lower case, of rows that are active (1), or not deleted (2).
std::set<std::string> ReadKnownAddresses(int32_t highest_state) {
  std::set<std::string> known;
  std::vector<entity::AccountMeta> rows;
  if (auto* const provider = MainStorage::GetInstance()->account_meta_provider()) provider->ReadAll(&rows);
  for (const entity::AccountMeta& row : rows) {
    if (row.valid > 0 && row.valid <= highest_state) known.insert(platform::ToLowerAscii(row.email));
  }
  return known;
}

int64_t GetReservedBytes() {
  const std::string megabytes = platform::CommandLine::ForProcess().Value("migration-reserve-space");
  int64_t number = 0;
  std::from_chars(megabytes.data(), megabytes.data() + megabytes.size(), number);
  return std::clamp<int64_t>(number, 0, INT32_MAX) << 20;
}

// With all that the client needs of it, or nothing.
bool AddAccount(entity::AccountInfo* account, AccountRecord* record, qx::AccountContext* added) {
  MainStorage* const main = MainStorage::GetInstance();
  const bool stored = main->ExecuteInTransaction([&] {
    const storage::AccountStorage* const storage = main->AddAccount(account);
    if (!storage) return false;
    record->qxId = account->meta.id;
    return StoreAccountRecord(*record) && qx::PrepareAccountOnDBThread(*storage, account->meta, added);
  });
  if (!stored) record->qxId = 0;
  return stored;
}

void Forget(const entity::AccountInfo& account) {
  if (account.meta.id == 0) return;
  MainStorage::GetInstance()->CloseAccountStorage(account.meta.id);
  platform::DeletePath(account.meta.data_path, true);
}

constexpr int64_t kAccountBytes = 1 << 20;  // a new one needs less

bool HasRoomForAccount(const std::string& folder) {
  const std::string path = platform::JoinPath(folder, "room");
  const bool written = platform::WriteFile(path, std::string(kAccountBytes, ' '));
  return platform::DeletePath(path, false) && written;
}

// An import that was interrupted goes on from where its data lie now. True: this is such an account.
bool FollowOldFolder(const AccountRecord& found) {
  for (AccountRecord& record : LoadAccountRecords(found.accountPath)) {
    const bool is_same = record.zpId == found.zpId && platform::EqualsIgnoringCase(record.email, found.email);
    if (!is_same || record.currentMigrationType == kAccountDone || platform::IsFolder(record.accountPath)) continue;
    record.accountPath = found.accountPath;
    return StoreAccountRecord(record);
  }
  return false;
}

// What lies in this folder was taken over, or will be. An account of the same address may have come another way.
bool IsTaken(const AccountRecord& found) {
  return std::ranges::any_of(LoadAccountRecords("/"), [&](const AccountRecord& record) {
    const bool has_moved = record.zpId == found.zpId && platform::EqualsIgnoringCase(record.email, found.email) &&
                           !platform::IsFolder(record.accountPath);
    return record.accountPath == found.accountPath || has_moved;
  });
}

// All accounts that can be added, with the note that the import goes on from here, or none. QX_DB.
bool AddAccounts(MigrationContext* context, Plan* plan) {
  std::set<std::string> known = ReadKnownAddresses(2);
  const bool stored = MainStorage::GetInstance()->ExecuteInTransaction([&] {
    bool has_failed = false, has_moved = false;
    for (size_t i = 0; i < plan->accounts.size(); ++i) {
      entity::AccountInfo& account = plan->accounts[i];
      if (!known.insert(platform::ToLowerAscii(account.meta.email)).second) {
        context->outcomes.push_back({account.meta.email, AccountOutcome::kExists});
        const AccountRecord& found = context->accounts[i];
        has_moved = FollowOldFolder(found) || has_moved;
        if (!found.noImport && !IsTaken(found)) {
          context->AddLoss({.kind = Loss::kKnownAccount, .email = found.email, .name = found.accountPath});
        }
        continue;
      }
      if (qx::AccountContext added; AddAccount(&account, &context->accounts[i], &added)) {
        plan->added.push_back(std::move(added));
        context->outcomes.push_back({account.meta.email, AccountOutcome::kImported});
        if (!account.config.Authentication) context->AddLoss({.kind = Loss::kServer, .email = account.meta.email});
        continue;
      }
      LOG(ERROR) << "Migration add account failure, " << account.meta.email;
      has_failed = true;
      Forget(account);
      account.meta.id = 0;
      context->AddFailedAccount(account.meta.email, AccountFault::kNotStored);
    }
    plan->is_disk_full = has_failed && platform::CanCreateIn(plan->root) && !HasRoomForAccount(plan->root);
    // With none at all it is no account's fault either.
    if (plan->is_disk_full || (has_failed && plan->added.empty())) return false;
    std::erase_if(context->accounts, [](const AccountRecord& record) { return record.qxId == 0; });
    storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    context->TakeOver(settings->GetMigrationContext(), has_moved);
    return settings->SetMigrationContext(context->Save());
  });
  if (!stored) std::ranges::for_each(plan->accounts, Forget);
  return stored;
}

// Of several folders with one address only the first comes. Where their list is lost, that may be a forgotten one.
void PutFullestFirst(std::vector<AccountRecord>* records, std::vector<entity::AccountInfo>* accounts) {
  for (size_t i = 0; i < records->size(); ++i) {
    for (size_t j = i + 1; j < records->size(); ++j) {
      AccountRecord &first = (*records)[i], &other = (*records)[j];
      if (first.mailsCount >= other.mailsCount || !platform::EqualsIgnoringCase(first.email, other.email)) continue;
      std::swap(first, other);
      std::swap((*accounts)[i], (*accounts)[j]);
    }
  }
}

// Nothing is stored yet: the user begins again.
void Refuse(const ContextPtr& context, MigrationContext::ErrorCode code, const std::string& description) {
  context->Fail(std::make_shared<shared::Error>(shared::Error::kMigration, code, "Migration", description,
                                                QxInfoErrorText(context->appPath, MakeQxInfo(kImportRefused))));
}

void FailForSpace(const ContextPtr& context, int64_t bytes) {
  LOG(ERROR) << "Migration insufficient disk space.";
  Refuse(context, MigrationContext::kNoSpace, std::to_string(bytes));
}

void ShowAccounts(const std::vector<qx::AccountContext>& accounts) {
  for (const qx::AccountContext& account : accounts) {
    qx::AddAccountToCaches(account.info);
    config::ConfigServiceManager::GetInstance()->SetAccountService(account.info.meta.id, account.config_values);
    notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kAdded, account.info.meta);
  }
}

}  // namespace

void AccountsConfigState::Run() {
  LOG(INFO) << "Migration accounts config.";
  const LocalConfig::Table servers = LocalConfig::LoadAll();
  plan_ = std::make_shared<Plan>();
  std::erase_if(context_->accounts, [&](AccountRecord& record) {
    entity::AccountInfo account;
    const AccountFault fault = ConvertAccount(servers, &record, &account);
    if (fault == AccountFault::kNone) {
      plan_->accounts.push_back(std::move(account));
      return false;
    }
    context_->AddFailedAccount(record.email.empty() ? platform::NameOf(record.accountPath) : record.email, fault);
    return true;
  });
  if (!CheckDataFolder(context_)) return;
  shared::PostTaskForResult(
      shared::QX_DB, [] { return ReadKnownAddresses(1); },
      binder_.Bind([this](const std::set<std::string>& known) { DidReadAccounts(known); }));
}

void AccountsConfigState::DidReadAccounts(const std::set<std::string>& known) {
  int64_t bytes = 0;
  for (AccountRecord& record : context_->accounts) {
    if (record.noImport || known.contains(platform::ToLowerAscii(record.email))) continue;
    const MailCount count = CountMails(record);
    record.mailsCount = count.mails;
    bytes += count.bytes;
    if (context_->IsStopping()) return;
  }
  PutFullestFirst(&context_->accounts, &plan_->accounts);
  const int64_t reserved = GetReservedBytes();
  LOG(INFO) << "Migration data size " << bytes << ", reserve " << reserved;
  bytes += reserved;
  const std::string root = storage::AccountPathProvider::GetInstance()->ChooseDataPathForMigration(bytes);
  const auto has_folder = [&](entity::AccountInfo& account) { return account.meta.SetDataPathUnder(root); };
  const std::string disk = root.empty() ? shared::GetPath(shared::paths::DIR_DATA) : root;
  if (platform::FreeBytes(disk) < bytes) return FailForSpace(context_, bytes);
  if (root.empty() || !std::ranges::all_of(plan_->accounts, has_folder)) {
    return Refuse(context_, MigrationContext::kNotStarted, "There is no folder for an account");
  }
  LOG(INFO) << "Migration to path " << root;
  plan_->root = root;
  plan_->bytes = bytes;
  shared::PostTaskForResult(
      shared::QX_DB,
      [context = context_, plan = plan_] {
        if (!AddAccounts(context.get(), plan.get())) return false;
        shared::PostTaskToMain([plan] { ShowAccounts(plan->added); });  // also when the import is stopped just now
        return true;
      },
      binder_.Bind([this](bool stored) { DidAddAccounts(stored); }));
}

void AccountsConfigState::DidAddAccounts(bool stored) {
  if (plan_->is_disk_full) {
    return FailForSpace(context_, plan_->bytes + kAccountBytes * std::ssize(plan_->accounts));
  }
  if (!stored) return Refuse(context_, MigrationContext::kNotStarted, "The accounts cannot be added");
  context_->AccountConfigMigrateFinished();
  context_->ReportProgress(MigrationContext::kAccountsStage, 1);
  context_->ContinueWith(std::make_unique<RecoverState>());
}

}  // namespace migration
