/*
 * Carries what the states share, and turns it into the JSON text that an interrupted import
 * resumes from. States leave through ContinueWith or Fail, and both do nothing once the import is
 * stopping. News for the windows is copied and posted to the UI thread. Losses and the keys of
 * what has come gather in memory, with has_news_ as the sign that some are not stored yet. Write
 * and Load have to agree on each field's name.
 */
#include "engine/import/migration_context.h"

#include "engine/import/migration_states.h"
#include "model/cache/accounts.h"
#include "model/notify/notification_center.h"
#include "platform/base/log.h"
#include "shared/thread_manager.h"
#include "storage/account/account_config_provider.h"
#include "storage/app/app_config_provider.h"

namespace migration {
namespace {

constexpr size_t kMostLosses = 1000;

shared::Json ToJson(const Loss& loss) {
  // Kind and fault are stored as bare numbers, so the values of both enums have to stay as they
  // are.
  return shared::Json::Object{{"kind", int32_t{loss.kind}},
                              {"email", loss.email},
                              {"folder", loss.folder},
                              {"name", loss.name},
                              {"time", shared::Json::Number(loss.time)},
                              {"fault", static_cast<int32_t>(loss.fault)}};
}

}  // namespace

void MigrationContext::ContinueWith(StatePtr next) {
  if (continue_callback && !stopping_) continue_callback(std::move(next));
}

void MigrationContext::Fail(const shared::ErrorPtr& error) {
  ContinueWith(std::make_unique<ErrorState>(error));
}

void MigrationContext::FailToStore(const std::string& reason) {
  Fail(std::make_shared<shared::Error>(shared::Error::kMigration, kCannotStore, "Migration", reason));
}

void MigrationContext::PostToWindows(std::function<void()> news) {
  // The function is copied into the task, which may run when the context is already gone.
  shared::PostTaskToMain([tell = tell_windows, news = std::move(news)] { tell(news); });
}

void MigrationContext::ReportProgress(Stage stage, double fraction) {
  // The address is copied here, because `accounts` belongs to the import's thread; without a
  // current account it is empty.
  PostToWindows([stage, email = GetAccount() ? GetAccount()->email : "", fraction] {
    notify::MigrateNotification::GetList()->InvokeMigrateProgress(stage, email, fraction);
  });
}

void MigrationContext::AddLoss(Loss loss) {
  if (losses_.contains(loss)) return;
  // Beyond 1000 a loss is counted but not kept: 1003 different ones leave 1000 in the set and 1003
  // in loss_count_.
  if (losses_.size() < kMostLosses) losses_.insert(std::move(loss));
  ++loss_count_;
  has_news_ = true;
}

void MigrationContext::ForgetLosses() {
  losses_.clear();
  loss_count_ = 0;
}

void MigrationContext::AddFailedAccount(const std::string& name, AccountFault fault) {
  AddLoss({.kind = Loss::kAccount, .name = name, .fault = fault});
  outcomes.push_back({.email = name, .fault = fault});
}

bool MigrationContext::StoreNews() {
  if (!has_news_) return true;
  const int32_t type = is_late ? MigrationState::kFinish : MigrationState::kPrepareCheck;
  // If the write fails the flag stays up, and the next call tries again. The type chosen above
  // goes into the text alone; currentMigrationType keeps its value.
  has_news_ = !StoreContext(Write(type));
  return !has_news_;
}

template <class F, class... Args>
void MigrationContext::PostEvent(const F& event, Args... args) {
  // Without a listener nothing is posted. The arguments are moved into the task, so it refers to
  // nothing in the context.
  if (event) PostToWindows([event, ... args = std::move(args)] { event(args...); });
}

void MigrationContext::AccountConfigMigrateFinished() {
  PostEvent(events.accounts_imported, outcomes);
}

void MigrationContext::MailboxMigrateFinished(int64_t account, entity::Mailboxes mailboxes) {
  PostEvent(events.mailboxes_imported, account, std::move(mailboxes));
}

void MigrationContext::MailMigrateFinished(int64_t account, const std::string& mailbox, std::vector<int64_t> mails) {
  PostEvent(events.mails_imported, account, mailbox, std::move(mails));
}

void MigrationContext::AccountMigrateFinished(int64_t account) {
  PostEvent(events.account_imported, account);
}

void MigrationContext::MigrateFinished() {
  PostEvent(events.finished, losses_, loss_count_);
}

void MigrationContext::TakeOver(const std::string& text, bool is_same_data) {
  MigrationContext other("");
  if (!other.Load(text)) return;
  for (const Loss& loss : other.losses_) AddLoss(loss);
  waiting_folders_.merge(other.waiting_folders_);
  brought_.merge(other.brought_);
  if (other.currentMigrationType != MigrationState::kFinish && !is_same_data) waiting_folders_.insert(other.appPath);
  // The folder of this import is at work and must not wait too, or SaveNextFolder would bring it
  // up a second time.
  waiting_folders_.erase(appPath);
  waiting_folders_.erase("");
}

std::string MigrationContext::SaveNextFolder() {
  if (waiting_folders_.empty()) return {};
  // With "a" and "b" waiting, appPath becomes "a" and "b" stays, so the text written names "a"
  // once, as the folder at work.
  appPath = std::move(waiting_folders_.extract(waiting_folders_.begin()).value());
  return Write(MigrationState::kPrepareCheck);
}

std::string MigrationContext::Save() const {
  return Write(currentMigrationType);
}

std::string MigrationContext::Write(int32_t type) const {
  shared::Json result;
  result.Set("appPath", appPath);
  result.Set("currentMigrationType", type);
  if (!waiting_folders_.empty()) {
    result.Set("waiting", std::vector(waiting_folders_.begin(), waiting_folders_.end()));
  }
  if (!brought_.empty()) result.Set("brought", std::vector(brought_.begin(), brought_.end()));
  if (loss_count_ > 0) {
    shared::Json losses = shared::Json::MakeArray();
    for (const Loss& loss : losses_) losses.Add(ToJson(loss));
    result.Set("losses", std::move(losses));
    result.Set("lossCount", static_cast<uint32_t>(loss_count_));
  }
  return shared::JsonWrite(result);
}

bool MigrationContext::Load(const std::string& text) {
  const shared::Json stored = text.empty() ? shared::Json() : shared::JsonRead(text);
  if (!stored.IsObject()) return false;
  stored.Get("appPath", &appPath);
  stored.Get("currentMigrationType", &currentMigrationType);
  const shared::Json* const losses = stored.Find("losses");
  std::vector<std::string> folders, brought;
  stored.Get("waiting", &folders);
  stored.Get("brought", &brought);
  brought_ = {brought.begin(), brought.end()};
  waiting_folders_ = {folders.begin(), folders.end()};
  losses_.clear();
  // What comes from the store needs no storing.
  has_news_ = false;
  for (const shared::Json& item : losses ? losses->items() : shared::Json::Array()) {
    // Filled by position, so the order has to be that of the fields in Loss.
    losses_.insert({static_cast<Loss::Kind>(item.Get("kind", int32_t{Loss::kMail})), item.Get("email", std::string()),
                    item.Get("folder", std::string()), item.Get("name", std::string()), item.Get("time", int64_t{0}),
                    static_cast<AccountFault>(item.Get("fault", int32_t{0}))});
  }
  // The list stops at 1000, so the stored count may be larger: 1000 and 1003 give 1003. With 3
  // losses and no count it is 3.
  loss_count_ = std::max<size_t>(losses_.size(), stored.Get("lossCount", uint32_t{0}));
  return true;
}

bool StoreContext(const std::string& text) {
  storage::AppConfigProvider* const settings = storage::GetAppConfigProvider();
  return settings && settings->SetMigrationContext(text);
}

bool StoreAccountRecord(const AccountRecord& record) {
  storage::AccountConfigProvider* const provider = storage::GetAccountConfigProvider(record.qxId);
  return !provider || provider->SetMigrationContext(std::make_shared<AccountRecord>(record));
}

void RefreshUIAccountContext(const AccountRecord& record) {
  // The copy is made on the calling thread, so later changes to `record` do not reach the UI.
  shared::PostTaskToMain([copy = std::make_shared<AccountRecord>(record)] {
    cache::ChangeAccount(copy->qxId, [&](entity::AccountInfo* info) { info->config.MigrationContext = copy; });
  });
}

}  // namespace migration
