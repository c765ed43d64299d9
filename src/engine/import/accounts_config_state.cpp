#include <charconv>
#include <map>
#include <optional>

#include "engine/accounts/account_life_span.h"
#include "engine/accounts/account_loading.h"
#include "engine/accounts/account_verifier.h"
#include "engine/frame/mail_server.h"
#include "engine/import/account_conversion.h"
#include "engine/import/account_mails.h"
#include "engine/import/migration_states.h"
#include "engine/import/qx_info.h"
#include "entity/account_state.h"
#include "entity/account_traits.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "model/settings/config_service_manager.h"
#include "platform/base/ascii.h"
#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/account/account_path_provider.h"
#include "storage/app/account_meta_provider.h"
#include "storage/app/app_config_provider.h"
#include "storage/app/main_storage.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/mail_meta_provider.h"
#include "storage/mail/mail_property_provider.h"

namespace migration {

struct AccountsConfigState::Plan {
  std::vector<entity::AccountInfo> accounts;  // of the context's records, in their order
  std::map<std::string, int64_t> sizes;       // of the old folders that are new here
  std::set<std::string> folders_before;       // that have come in other imports
  std::vector<entity::AccountInfo> removed;   // by the user, and to be restored
  std::vector<AccountRecord> before;          // of accounts that were here
  std::vector<qx::AccountContext> added;
  std::string root;  // where their folders go
  int64_t bytes = 0;
  bool is_disk_full = false;  // in spite of what it said before
};

namespace {

using Plan = AccountsConfigState::Plan;
using storage::MainStorage;

std::optional<entity::AccountMeta> FindAccount(const std::string& email, entity::AccountState state) {
  std::vector<entity::AccountMeta> rows;
  if (auto* const provider = MainStorage::GetInstance()->account_meta_provider()) provider->ReadAll(&rows);
  const auto found = std::ranges::find_if(rows, [&](const entity::AccountMeta& row) {
    return row.valid == state && platform::EqualsIgnoringCase(row.email, email);
  });
  return found == rows.end() ? std::nullopt : std::optional(*found);
}

// The account that the user had with this address and has removed, with the password of the old data.
std::optional<entity::AccountInfo> FindRemovedAccount(const entity::AccountInfo& found) {
  const std::string password = found.config.GetPassword();
  const auto removed = FindAccount(found.meta.email, entity::kAccountDeactivated);
  entity::AccountConfig config;
  if (!removed || !entity::TraitsOf(removed->type).has_earlier_files ||
      FindAccount(found.meta.email, entity::kAccountActive) || !storage::ReadAccount(removed->data_path, &config)) {
    return std::nullopt;
  }
  return entity::AccountInfo{*removed, qx::WithPassword(config, password)};
}

// Its mails are for whoever can log in. UI thread.
void RestoreAccount(const entity::AccountInfo& account, const decltype(MigrationEvents::log_in)& log_in,
                    std::function<void()> done) {
  constexpr int kPriority = 3;
  const auto now = cache::GetAccountMeta(account.meta.id);
  if (now && now->valid == entity::kAccountActive) return done();  // by another old folder of its address
  const auto ask = [email = account.meta.email, log_in, done] { log_in ? log_in(email, done) : done(); };
  if (account.config.GetPassword().empty()) return ask();
  const auto did_check = [account, ask, done](const shared::ErrorPtr& error) {
    if (error) return ask();
    qx::AccountLifeSpan::DoActive(
        account.meta.id, [done](bool) { done(); }, std::make_shared<entity::AccountConfig>(account.config));
  };
  qx::MailServer::Of(account.meta.type)->CheckLogin(account.config, kPriority, did_check);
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

// The folder that came last into an account, wherever it lies now.
bool IsLastFolder(const AccountRecord& record, const AccountRecord& found) {
  const bool has_moved = record.zpId == found.zpId && platform::EqualsIgnoringCase(record.email, found.email) &&
                         !platform::IsFolder(record.accountPath);
  return record.accountPath == found.accountPath || has_moved;
}

// What lies in this folder was taken over, or will be. The earlier client may have got more mails since, or the data of
// another computer lie there: then they are others than they were.
bool IsTaken(const AccountRecord& found) {
  return std::ranges::any_of(LoadAccountRecords("/"), [&](const AccountRecord& record) {
    const bool is_last = IsLastFolder(record, found);
    if (!is_last && std::ranges::count(record.earlierPaths, found.accountPath) == 0) return false;
    if (is_last && record.currentMigrationType != kAccountDone) return true;
    if (is_last && record.mailsDigest == 0) return record.mailsCount == found.mailsCount;
    std::set<int64_t> known;
    storage::GetMailPropertyProvider(record.qxId)->FindImported({found.mailsDigest}, INT32_MAX, &known);
    return !known.empty();
  });
}

// What was found goes into the account that has its address. False: it cannot be stored.
bool JoinAccount(const entity::AccountMeta& known, MigrationContext* context, AccountRecord* found, Plan* plan) {
  const auto has_become = [&](AccountOutcome::Kind kind) {
    context->outcomes.push_back({known.email, kind});
    return true;
  };
  if (IsTaken(*found)) {
    const bool is_restored =
        std::ranges::any_of(plan->removed, [&](const auto& each) { return each.meta.id == known.id; });
    return has_become(is_restored ? AccountOutcome::kImported : AccountOutcome::kExists);
  }
  if (!entity::TraitsOf(known.type).has_earlier_files) {
    context->AddFailedAccount(known.email, AccountFault::kTakesNone);
    return true;
  }
  const storage::AccountStorage* const storage = storage::GetAccountStorage(known.id);
  std::shared_ptr<const AccountRecord> last;
  if (storage) storage->config_provider()->GetMigrationContext(&last);
  if (!storage || (last && last->currentMigrationType != kAccountDone)) {  // one after the other
    context->AddLoss({.kind = Loss::kKnownAccount, .email = found->email, .name = found->accountPath});
    context->outcomes.push_back({.email = known.email, .fault = AccountFault::kNotYet});
    return true;
  }
  AccountRecord before;  // of none
  before.currentMigrationType = kAccountDone;
  if (last) before = *last;
  before.qxId = known.id;
  AccountRecord record = *found;
  record.qxId = known.id;
  record.accountType = known.type;
  record.wasHere = true;
  record.lastOwnMail = storage->mailmeta_provider()->GetLastMailId();
  record.earlierPaths = before.earlierPaths;
  record.serverFolders = before.serverFolders;  // their mails may not have met the server yet
  if (!before.accountPath.empty()) record.earlierPaths.push_back(before.accountPath);
  plan->before.push_back(std::move(before));
  if (!StoreAccountRecord(record)) return false;
  *found = std::move(record);
  return has_become(AccountOutcome::kImported);
}

// The user has not logged in to restore it. He may also have given up its mails instead.
bool IsStillRemoved(const std::string& email, const Plan& plan) {
  const auto removed = FindAccount(email, entity::kAccountDeactivated);
  return removed && std::ranges::any_of(plan.removed, [&](const auto& each) { return each.meta.id == removed->id; });
}

// All accounts that can be added, with the note that the import goes on from here, or none. QX_DB.
bool AddAccounts(MigrationContext* context, Plan* plan) {
  const bool stored = MainStorage::GetInstance()->ExecuteInTransaction([&] {
    bool has_failed = false, has_moved = false;
    for (size_t i = 0; i < plan->accounts.size(); ++i) {
      entity::AccountInfo& account = plan->accounts[i];
      AccountRecord& record = context->accounts[i];
      if (const auto known = FindAccount(account.meta.email, entity::kAccountActive)) {
        has_moved = FollowOldFolder(record) || has_moved;
        if (!JoinAccount(*known, context, &record, plan)) return false;
        continue;
      }
      // A second one beside it would hide for good what it has.
      if (IsStillRemoved(account.meta.email, *plan)) {
        context->AddFailedAccount(account.meta.email, AccountFault::kNeedsLogin);
        continue;
      }
      if (qx::AccountContext added; AddAccount(&account, &record, &added)) {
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
    std::erase_if(context->accounts, [](const AccountRecord& record) { return record.qxId == 0; });
    plan->is_disk_full = has_failed && platform::CanCreateIn(plan->root) && !HasRoomForAccount(plan->root);
    // With none at all it is no account's fault either.
    if (plan->is_disk_full || (has_failed && context->accounts.empty())) return false;
    storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    context->TakeOver(settings->GetMigrationContext(), has_moved);
    return settings->SetMigrationContext(context->Save());
  });
  if (stored) return true;
  std::ranges::for_each(plan->accounts, Forget);
  std::ranges::for_each(plan->before, StoreAccountRecord);
  return false;
}

// Of several folders with one address only the first comes: a new one, and the fullest. Where their list is lost,
// others may be forgotten ones.
void PutBestFirst(std::vector<AccountRecord>* records, Plan* plan) {
  const auto rate = [plan](const AccountRecord& record) {
    return std::pair(!plan->folders_before.contains(record.accountPath), record.mailsCount);
  };
  for (size_t i = 0; i < records->size(); ++i) {
    for (size_t j = i + 1; j < records->size(); ++j) {
      AccountRecord &first = (*records)[i], &other = (*records)[j];
      if (rate(first) >= rate(other) || !platform::EqualsIgnoringCase(first.email, other.email)) continue;
      std::swap(first, other);
      std::swap(plan->accounts[i], plan->accounts[j]);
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
  for (AccountRecord& record : context_->accounts) {
    if (record.noImport) continue;
    const MailCount count = CountMails(record);
    record.mailsCount = count.mails;
    record.mailsDigest = count.digest;
    plan_->sizes[record.accountPath] = count.bytes;
    if (context_->IsStopping()) return;
  }
  const auto read = [context = context_, plan = plan_] {
    const std::vector<AccountRecord> known = LoadAccountRecords("/");
    for (const AccountRecord& record : known) {
      plan->folders_before.insert(record.accountPath);
      plan->folders_before.insert(record.earlierPaths.begin(), record.earlierPaths.end());
    }
    for (const AccountRecord& found : context->accounts) {
      const bool has_come = std::ranges::any_of(known, [&](const auto& record) { return IsLastFolder(record, found); });
      if (has_come) plan->sizes.erase(found.accountPath);  // at most a few mails are missing
    }
    for (const entity::AccountInfo& account : plan->accounts) {
      if (const auto removed = FindRemovedAccount(account)) plan->removed.push_back(*removed);
    }
    // Of one account together: the user is asked only when no folder has its password.
    std::ranges::stable_sort(plan->removed, {}, [](const entity::AccountInfo& each) { return each.meta.id; });
    return true;
  };
  shared::PostTaskForResult(shared::QX_DB, read, binder_.Bind([this](bool) { DidReadAccounts(); }));
}

void AccountsConfigState::DidReadAccounts() {
  int64_t bytes = 0;
  for (const auto& [folder, size] : plan_->sizes) bytes += size;
  PutBestFirst(&context_->accounts, plan_.get());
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
  RestoreAccounts();
}

void AccountsConfigState::RestoreAccounts() {
  if (restored_ == plan_->removed.size()) return DoAddAccounts();
  const auto did_restore = binder_.Bind([this] { RestoreAccounts(); });
  const entity::AccountInfo account = plan_->removed[restored_++];
  const bool has_more = restored_ < plan_->removed.size() && plan_->removed[restored_].meta.id == account.meta.id;
  const auto give_up = [](const std::string&, const std::function<void()>& done) { done(); };
  shared::PostTaskToMain([here = platform::TaskRunner::Current(), account,
                          log_in = has_more ? give_up : context_->events.log_in, did_restore] {
    RestoreAccount(account, log_in, [=] { here->Post([reply = did_restore]() mutable { reply(); }); });
  });
}

void AccountsConfigState::DoAddAccounts() {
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
