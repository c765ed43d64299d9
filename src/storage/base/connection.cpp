/*
 * Extends the platform's connection with what the storages share: settings applied on opening,
 * handling of damage, savepoints and a set test for SQL. Open makes one try through OpenOnce; when
 * a statement fails in it, OnError notes whether damage was the cause, and Open reads that flag to
 * choose between giving up and renaming the file for a second try. The journal mode and cache size
 * must be set before Open, as they are applied there.
 */
#include "storage/base/connection.h"

#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "storage/base/damaged_databases.h"
#include "storage/base/disk_error.h"
#include "storage/base/savepoint.h"
#include "storage/base/statement_values.h"

namespace storage {
namespace {

constexpr int kCorrupt = 11, kNotADatabase = 26;
// SQLite hands a bound pointer back only to who asks with the same type name, so BindIdSet and
// QXInSet must share this one.
constexpr char kIdSetType[] = "QXInSet", kDiskDomain[] = "storage.sqlite";

std::string MakeTimeStamp() {
  const platform::CalendarTime now = platform::ToLocal(platform::NowMs());
  char text[32];
  snprintf(text, sizeof text, "%04d%02d%02d-%02d%02d%02d", now.year, now.month, now.day, now.hour, now.minute,
           now.second);
  return text;
}

// If "a" and "a.1" exist, the result is "a.2".
std::string MakeFreePath(const std::string& path) {
  std::string free_path = path;
  for (int number = 1; platform::GetFileInfo(free_path); ++number) free_path = path + "." + std::to_string(number);
  return free_path;
}

}  // namespace

bool Connection2::Open(const std::string& path, IfDamaged if_damaged, Mode mode) {
  if (OpenOnce(path, mode)) return true;
  // A failure for another reason, such as a locked file, leaves damaged_ false, and the file stays
  // in its place.
  if (if_damaged == kFail || !damaged_) return false;
  Close();
  return PutDatabaseAside(path) && OpenOnce(path, mode);
}

bool Connection2::OpenOnce(const std::string& path, Mode mode) {
  // In the order of JournalMode, whose value is the index: kWal is 3, "WAL".
  static constexpr const char* kJournalModes[] = {"TRUNCATE", "DELETE", "PERSIST", "WAL"};
  open_savepoints_ = 0;
  // Each try is judged by itself; failure_count_ in contrast goes on growing over all of them.
  damaged_ = false;
  // As after a copy from a medium that cannot be written. The engine would open it, and refuse every change.
  if (mode != kReadOnly && platform::IsReadOnly(path)) platform::SetReadOnly(path, false);
  // A connection that only reads skips the journal mode, since changing it can write to the file.
  const bool opened =
      Connection::Open(path, mode) &&
      (mode == kReadOnly || Execute(std::string("PRAGMA journal_mode = ") + kJournalModes[journal_mode_])) &&
      (cache_size_ == 0 || Execute("PRAGMA cache_size=" + std::to_string(cache_size_))) &&
      Execute("SELECT 1 FROM sqlite_master LIMIT 1");  // reads the schema: now damage shows
  if (!opened) Close();
  return opened;
}

void Connection2::OnError(int code, const std::string&) {
  ++failure_count_;
  if (code == kCorrupt || code == kNotADatabase) damaged_ = true;
}

bool Connection2::GetUserVersion(int* version) {
  return ReadFirstValue(Prepare("PRAGMA user_version").get(), version);
}

bool Connection2::SetUserVersion(int version) {
  return Execute("PRAGMA user_version=" + std::to_string(version));
}

bool Connection2::SetSynchronous(Synchronous mode, const std::string& schema) {
  static constexpr const char* kModes[] = {"OFF", "NORMAL", "FULL", "EXTRA"};
  return Execute("PRAGMA " + (schema.empty() ? "" : schema + ".") + "synchronous=" + kModes[mode]);
}

// With this on, SQLite also fires delete triggers for the rows that a REPLACE removes.
bool Connection2::EnableRecursiveTriggers() {
  return Execute("PRAGMA recursive_triggers=1");
}

bool Connection2::DoesTableExist(const std::string& table, const std::string& schema) {
  const StatementPtr statement =
      Prepare("SELECT name FROM " + schema + ".sqlite_master WHERE type=? AND name=? COLLATE NOCASE");
  // The type is compared too, so an index or a view of that name does not count.
  return statement && BindValues(statement.get(), 0, "table", table) && statement->Step();
}

bool Connection2::RegisterInSetFunction() {
  return AddFunction("QXInSet", 2, false,
                     [](const std::vector<platform::sql::Value>& arguments, platform::sql::Value* result) {
                       const auto* ids = static_cast<const std::set<int64_t>*>(arguments[1].GetPointer(kIdSetType));
                       // An argument that was not bound by BindIdSet gives a null pointer, and the
                       // answer is 0, not an error.
                       result->SetInt64(ids && ids->contains(arguments[0].GetInt64()));
                     });
}

bool BindIdSet(Statement* statement, int index, const std::set<int64_t>& ids) {
  return statement->BindPointer(index, &ids, kIdSetType);
}

shared::ErrorPtr Connection2::GetLastError() const {
  if (system_error() == 0) return nullptr;
  return shared::MakeDatabaseError(static_cast<uint32_t>(system_error()), kDiskDomain, error_text());
}

bool IsDiskAtFault(const shared::ErrorPtr& error) {
  // The code does not matter: GetLastError puts this domain on all it returns.
  return error && error->domain == kDiskDomain;
}

bool Connection2::RunInSavepoint(const std::function<bool()>& work) {
  ScopedSavepoint savepoint(this);
  // Release is reached only when the work answered true; a savepoint that ends without it undoes
  // the work.
  return savepoint.Begin() && work() && savepoint.Release();
}

bool PutDatabaseAside(const std::string& path) {
  const std::string aside = MakeFreePath(path + ".damaged-" + MakeTimeStamp());
  // The journals first: one that stays alone would be taken for that of the new file.
  for (const char* suffix : {"-journal", "-wal", "-shm", ""}) {
    // The suffix goes behind the new name, "app.db.damaged-20260131-235959-wal", so SQLite still
    // finds the journal that belongs to the renamed database.
    if (platform::PathExists(path + suffix) && !platform::MovePath(path + suffix, aside + suffix)) return false;
  }
  LOG(WARNING) << "Database malformed, put aside as " << aside;
  NoteDamagedDatabase({platform::NameOf(path), aside});
  return true;
}

}  // namespace storage
