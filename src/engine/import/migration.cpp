/*
 * Runs the import on a thread of its own, one state after another, and lets the UI thread start,
 * replace and end it. A state names its successor through the context's callback, which posts
 * Step, and Step swaps the states and sets the new one to work. MigrationManager holds at most one
 * run and destroys the old one before it makes the next. Its questions to the database go to
 * QX_DB, and the answers return through to_start_, so that Quit can cancel them.
 */
#include "engine/import/migration.h"

#include "engine/import/migration_states.h"
#include "model/cache/accounts.h"
#include "model/lookup/mailbox_cache_util.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "platform/files/path.h"
#include "shared/thread_manager.h"
#include "storage/app/app_config_provider.h"
#include "storage/mail/account_storage.h"
#include "storage/mail/local_mailboxes.h"
#include "storage/mail/mailbox_provider.h"

namespace migration {
namespace {

struct ReleasedAccount {
  AccountRecord record;
  entity::Mailboxes mailboxes;
};

// With the folders that every account has, if its own had not come yet. QX_DB.
bool Release(ReleasedAccount* account) {
  storage::AccountStorage* const storage = storage::GetAccountStorage(account->record.qxId);
  account->record.currentMigrationType = kAccountDone;
  // Folders and record are kept together or not at all: a false from any step makes the whole
  // fail, and ReleaseAccounts then passes over the account.
  return storage && storage->ExecuteInTransaction([&] {
    storage::MailboxProvider* const mailboxes = storage->mailbox_provider();
    if (!mailboxes->ReadMailboxes(&account->mailboxes)) return false;
    if (account->mailboxes.empty()) {
      account->mailboxes = storage::MakeDefaultMailboxes(storage->account());
      const auto insert = [&](const entity::Mailbox& mailbox) { return mailboxes->InsertMailbox(mailbox); };
      if (!std::ranges::all_of(account->mailboxes, insert)) return false;
    }
    return StoreAccountRecord(account->record);
  });
}

// Those whose data lie in that folder. What else there is to import goes on.
std::vector<ReleasedAccount> ReleaseAccounts(const std::string& folder) {
  std::vector<ReleasedAccount> released;
  storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
  MigrationContext context("");
  if (!settings || !context.Load(settings->GetMigrationContext())) return released;
  for (const AccountRecord& record : LoadAccountRecords(context.appPath)) {
    if (record.currentMigrationType == kAccountDone || !platform::IsInside(record.accountPath, folder)) continue;
    ReleasedAccount account{record};
    if (!Release(&account)) continue;
    released.push_back(std::move(account));
    context.AddLoss({.kind = Loss::kFolder, .email = record.email, .name = platform::NameOf(record.accountPath)});
  }
  std::string next;
  // If the folder given up is the one at work, the stored import moves on to a waiting folder, or
  // ends with kFinish if there is none. Otherwise just the new losses are added to what is stored.
  if (context.appPath == folder && context.currentMigrationType != MigrationState::kFinish) {
    context.currentMigrationType = MigrationState::kFinish;
    next = context.SaveNextFolder();
  }
  StoreContext(next.empty() ? context.Save() : next);
  return released;
}

void ShowReleasedAccount(const ReleasedAccount& account) {
  const int64_t id = account.record.qxId;
  cache::ChangeAccount(id, [&](entity::AccountInfo* info) {
    info->config.MigrationContext = std::make_shared<AccountRecord>(account.record);
  });
  cache::UpdateMailboxes(id, account.mailboxes);
  // Comes behind the changes to the cache, so that whoever hears of it finds the new folders
  // there.
  const cache::AccountMetaPtr meta = cache::GetAccountMeta(id);
  if (meta) notify::AccountNotification::GetList()->Invoke(notify::AccountNotification::kImported, *meta);
}

struct DataImport final : qx::DataImport {
  bool IsRunning() const override { return MigrationManager::GetInstance()->IsRunning(); }
  void Quit() override { MigrationManager::GetInstance()->Quit(); }
};

}  // namespace

Migration::Migration(ContextPtr context, StatePtr first, std::function<void()> ended)
    : context_(std::move(context)),
      ended_(std::move(ended)),
      state_(std::move(first)),
      thread_("QX_IMPORT", platform::Thread::kQueue) {
  // A state names the next one from within its own work, so it has to return first.
  context_->continue_callback = [this](StatePtr next) {
    platform::TaskRunner::Current()->Post([this, next = std::move(next)]() mutable { Step(std::move(next)); });
  };
  // `ended` resets whatever run the manager holds. Bound, it does nothing once this run is
  // destroyed, and cannot end a successor that took its place.
  context_->quit_callback = [this, ended = binder_.Bind(ended_)] {
    LOG(INFO) << "Migration quit.";
    context_->Stop();
    shared::PostTaskToMain(ended);
  };
  context_->tell_windows = binder_.Bind([](const std::function<void()>& news) { news(); });
}

Migration::~Migration() {
  LOG(INFO) << "Migration cancel.";
  // Has to come before Join: a state at work asks IsStopping and returns early, while without this
  // the wait could last as long as the import.
  context_->Stop();
  thread_.StopSoon();
  thread_.Join();
  context_->continue_callback = {};  // work on QX_DB may still hold the context
  context_->quit_callback = {};
}

bool Migration::Run() {
  LOG(INFO) << "Migration begin.";
  return thread_.Start([this] { Step(std::move(state_)); },
                       [this] {
                         // The last state is destroyed on the thread that it lived on.
                         state_.reset();
                         LOG(INFO) << "Migration end.";
                       });
}

void Migration::Step(StatePtr next) {
  if (context_->IsStopping()) return;
  // Destroys the state before, and with its binder any answers still on their way to it. The type
  // is set ahead of Migrate, so that a Save within it writes the state at work.
  state_ = std::move(next);
  context_->currentMigrationType = state_->GetType();
  state_->Migrate(context_);
}

void MigrationManager::Start(const std::string& path, MigrationEvents events) {
  LOG(INFO) << "Migration run if need.";
  migration_.reset();
  notify::MigrateNotification::GetList()->clear_running = [this] { running_ = false; };
  events_ = std::move(events);
  auto context = std::make_shared<MigrationContext>(path);
  context->events = events_;
  StatePtr first = path.empty() ? StatePtr(std::make_unique<RecoverState>()) : std::make_unique<StartState>();
  migration_ = std::make_unique<Migration>(std::move(context), std::move(first), [this] { migration_.reset(); });
  running_ = true;
  if (migration_->Run()) return;
  // Without a thread no state will ever report an end, so the failure is told from here.
  migration_.reset();
  notify::MigrateNotification::GetList()->InvokeMigrateFinished(std::make_shared<shared::Error>(
      shared::Error::kMigration, MigrationContext::kCannotStore, "Migration", "There is no thread for the import"));
}

void MigrationManager::Quit() {
  // Answers that GoOn and GiveUp still wait for are dropped, so neither starts an import behind
  // this call.
  to_start_.Invalidate();
  migration_.reset();
  running_ = false;
}

void MigrationManager::GoOn() {
  const auto is_unfinished = [] {
    storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    MigrationContext context("");
    return settings && context.Load(settings->GetMigrationContext()) && !context.appPath.empty() &&
           context.currentMigrationType != MigrationState::kFinish;
  };
  shared::PostTaskForResult(shared::QX_DB, is_unfinished, to_start_.Bind([this](bool unfinished) {
    if (unfinished && !running_) Start("", MigrationEvents(events_));
  }));
}

void MigrationManager::GiveUp(const std::string& folder) {
  // Has to come first: it stops the import that may be writing the same accounts, and it cancels
  // older answers before the new one is bound.
  Quit();
  shared::PostTaskForResult(
      shared::QX_DB, [folder] { return ReleaseAccounts(folder); },
      to_start_.Bind([this](const std::vector<ReleasedAccount>& accounts) {
        std::ranges::for_each(accounts, ShowReleasedAccount);
        if (!running_) Start("", MigrationEvents(events_));
      }));
}

void ForgetLosses() {
  shared::PostTaskToDb([] {
    storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
    MigrationContext context("");
    // Works on the stored text, and writes nothing if that cannot be read.
    if (!settings || !context.Load(settings->GetMigrationContext())) return;
    if (context.currentMigrationType != MigrationState::kFinish) return;  // the next import has begun
    context.ForgetLosses();
    StoreContext(context.Save());
  });
}

std::unique_ptr<qx::DataImport> MakeDataImport() {
  return std::make_unique<DataImport>();
}

}  // namespace migration
