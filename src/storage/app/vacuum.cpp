/*
 * Compacts database files one after another on the calling thread, with SQLite's VACUUM. For mail,
 * content and search the folders of the accounts are read from app.db first; app.db itself,
 * calendar and contacts need no such list. While a file is worked on, its connection stands in
 * `current`, through which another thread can interrupt it. A stop stays in force until
 * VacuumAsRequested clears it, so the files that would follow are refused too.
 */
#include "storage/app/vacuum.h"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <optional>
#include <vector>

#include "entity/account_state.h"
#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/paths.h"
#include "storage/app/account_meta_provider.h"
#include "storage/base/connection.h"

namespace storage {
namespace {

using enum Database;
using Accounts = std::vector<entity::AccountMeta>;

// The file that is being compacted, for who wants to stop it.
class Current {
 public:
  // A stop that came while no file was registered is seen here, because the flag outlasts it.
  bool Set(platform::sql::Connection* file) {  // false: it was stopped
    std::lock_guard guard(lock_);
    file_ = file;
    return !stopped_;
  }
  void Stop(bool stopped) {
    std::lock_guard guard(lock_);
    stopped_ = stopped;
    // Under the lock the connection cannot go away: VacuumFile needs the same lock to withdraw it
    // before it is destroyed.
    if (stopped && file_) file_->Interrupt();
  }

 private:
  std::mutex lock_;
  platform::sql::Connection* file_ = nullptr;
  bool stopped_ = false;
} current;

bool VacuumFile(const std::string& path) {
  if (!platform::PathExists(path)) return true;
  platform::sql::Connection file;  // leaves the journal mode as it is
  if (!file.Open(path, platform::sql::Connection::kExisting)) {
    LOG(INFO) << "sqlite file cannot be opened: " << path;
    return false;
  }
  const bool done = current.Set(&file) && file.Execute("vacuum");
  // Must come before `file` goes out of scope, or a later Stop would reach a dead connection.
  current.Set(nullptr);
  if (done) return true;
  LOG(WARNING) << "sql cannot be executed: vacuum. With error: " << file.error_text();
  return false;
}

// An account without a folder counts as done.
bool VacuumIn(const std::string& folder, Database kind) {
  return folder.empty() || VacuumFile(platform::JoinPath(folder, GetDatabaseFileName(kind)));
}

// "": there is none yet.
std::string FindAppDb() {
  const std::string path = shared::GetPath(shared::paths::FILE_APP_DB);
  if (platform::PathExists(path)) return path;
  LOG(ERROR) << "MainStoragePathMaker" << (path.empty() ? "Could not get the app db path" : "Could not find app db");
  return {};
}

// None: they cannot be read. A damaged app.db stays where it is; the next normal start deals with it.
std::optional<Accounts> ReadAccounts() {
  const std::string path = FindAppDb();
  // Without app.db there are no accounts, which is no failure: VacuumKind and VacuumAccount then
  // answer true with nothing done.
  if (path.empty()) return Accounts();
  Connection2 connection;
  // The default, kTruncate, would switch a file that is in WAL mode over to another journal.
  connection.set_journal_mode(Connection2::kWal);
  if (!connection.Open(path, Connection2::kFail, Connection2::kExisting)) {
    LOG(ERROR) << "Could not open the app db: " << path;
    return std::nullopt;
  }
  AccountMetaProvider provider(&connection);
  Accounts accounts;
  // If the accounts cannot be read, what Initialize did is undone with the savepoint.
  if (!connection.RunInSavepoint([&] { return provider.Initialize() && provider.ReadAll(&accounts); }))
    return std::nullopt;
  return accounts;
}

template <class Number>
std::optional<Number> ParseNumber(std::string_view text) {
  Number number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  // The whole text must be the number: "12" gives 12, while "12x" and "" give none.
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

}  // namespace

bool VacuumAll() {
  // Ends at the first kind that fails; the later ones are not tried.
  return std::ranges::all_of(std::array{kApp, kMail, kContent, kSearch, kCalendar, kContacts}, VacuumKind);
}

bool VacuumKind(Database kind) {
  // VacuumAsRequested casts any number to a Database: 1 is kMail, but 6 or -1 is no kind and ends
  // here.
  if (kind < kApp || kind > kContacts) return false;
  LOG(INFO) << "Vacuum :Vacuum " << GetDatabaseFileName(kind) << " now.";
  if (kind == kApp) return VacuumFile(FindAppDb());
  // These two lie once in the common data folder, not in the folders of the accounts.
  if (kind == kCalendar || kind == kContacts) return VacuumIn(shared::GetPath(shared::paths::DIR_DATA), kind);
  const std::optional<Accounts> accounts = ReadAccounts();
  return accounts && std::ranges::all_of(*accounts, [kind](const entity::AccountMeta& account) {
           // A deleted account is passed over as done, so it does not end the round.
           return account.valid == entity::kAccountDeleted || VacuumIn(account.data_path, kind);
         });
}

bool VacuumAccount(int64_t account_id) {
  const std::optional<Accounts> accounts = ReadAccounts();
  if (!accounts) return false;
  const auto account = std::ranges::find(*accounts, account_id, &entity::AccountMeta::id);
  // An id that app.db does not list counts as done.
  if (account == accounts->end()) return true;
  const std::string& folder = account->data_path;
  return VacuumIn(folder, kMail) && VacuumIn(folder, kContent) && VacuumIn(folder, kSearch);
}

bool VacuumAsRequested(int type, std::string_view value) {
  // Without this, a stop from before would make Set refuse the first file.
  current.Stop(false);
  if (type == 0) return VacuumAll();
  if (const auto account = ParseNumber<int64_t>(value); type == 1 && account) return VacuumAccount(*account);
  if (const auto kind = ParseNumber<int>(value); type == 2 && kind) return VacuumKind(static_cast<Database>(*kind));
  return false;
}

void InterruptVacuum() {
  current.Stop(true);
}

}  // namespace storage
