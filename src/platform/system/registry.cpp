#include "platform/system/registry.h"

#include <strings.h>

#include "platform/base/exit_manager.h"
#include "platform/base/log.h"
#include "platform/files/empty_folders.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"
#include "platform/sql/connection.h"

namespace platform {
namespace {

// Rows 1 and 2 of `keys` are the two roots. Values keep the order of their making, which is that of their ids.
constexpr char kSchema[] = R"(
CREATE TABLE IF NOT EXISTS keys (
  id INTEGER PRIMARY KEY,
  parent INTEGER REFERENCES keys ON DELETE CASCADE,
  name TEXT NOT NULL COLLATE NOCASE,
  UNIQUE (parent, name));
CREATE TABLE IF NOT EXISTS entries (
  id INTEGER PRIMARY KEY,
  key INTEGER NOT NULL REFERENCES keys ON DELETE CASCADE,
  name TEXT NOT NULL COLLATE NOCASE,
  type INTEGER NOT NULL,
  data BLOB NOT NULL,
  UNIQUE (key, name));
INSERT OR IGNORE INTO keys (id, name) VALUES (1, 'current user'), (2, 'local machine');
)";
constexpr int64_t kCurrentUserId = 1, kLocalMachineId = 2;

std::string GetFile() {
  return JoinPath(GetKnownFolder(KnownFolder::kConfig), "Brellin/registry.db");
}

struct Place {
  int64_t root = 0;
  std::vector<std::string> path;
};

std::vector<std::string> SplitKey(std::string_view key) {
  std::vector<std::string> parts;
  while (!key.empty()) {
    const size_t end = std::min(key.find('\\'), key.size());
    if (end > 0) parts.emplace_back(key.substr(0, end));
    key.remove_prefix(std::min(end + 1, key.size()));
  }
  return parts;
}

// Where a key may stand, the place that counts first.
std::vector<Place> GetPlaces(RegistryRoot root, const std::string& key) {
  if (root == RegistryRoot::kCurrentUser) return {{kCurrentUserId, SplitKey(key)}};
  if (root == RegistryRoot::kLocalMachine) return {{kLocalMachineId, SplitKey(key)}};
  const std::vector<std::string> path = SplitKey("Software\\Classes\\" + key);
  return {{kCurrentUserId, path}, {kLocalMachineId, path}};
}

int64_t FindChild(sql::Connection& database, int64_t parent, const std::string& name) {
  const auto find = database.Prepare("SELECT id FROM keys WHERE parent = ? AND name = ?");
  return find && find->BindInt64(0, parent) && find->BindText(1, name) && find->Step() ? find->GetInt64(0) : 0;
}

std::vector<int64_t> FindKeys(sql::Connection& database, RegistryRoot root, const std::string& key) {
  std::vector<int64_t> found;
  if (!database.is_open()) return found;
  for (const Place& place : GetPlaces(root, key)) {
    int64_t id = place.root;
    for (const std::string& name : place.path) {
      if (id != 0) id = FindChild(database, id, name);
    }
    if (id != 0) found.push_back(id);
  }
  return found;
}

bool AreNamesEqual(const std::string& a, const std::string& b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

Registry* Registry::GetInstance() {
  return Lazy<Registry>::Get();
}

Registry::Registry() : database_(std::make_unique<sql::Connection>()) {
  Open();
}

bool Registry::Open() {
  if (database_->is_open()) return true;
  if (!CreateFolder(FolderOf(GetFile())) || !database_->Open(GetFile())) return false;
  if (database_->Execute("PRAGMA foreign_keys = ON") && database_->Execute(kSchema)) return true;
  database_->Close();
  return false;
}

bool Registry::DeleteIfEmpty() {
  std::lock_guard guard(lock_);
  const auto any = database_->is_open() ? database_->Prepare("SELECT * FROM entries LIMIT 1") : nullptr;
  if (!any || any->Step()) return false;
  database_->Close();
  const std::string file = GetFile();
  if (!DeletePath(file, false)) return false;
  DeleteEmptyFolders(FolderOf(file), FolderOf(file));
  return true;
}

Registry::~Registry() = default;

bool Registry::ChangeTogether(const std::function<bool()>& changes) {
  std::lock_guard guard(lock_);
  if (!Open() || !database_->Execute("BEGIN IMMEDIATE")) return false;
  if (changes() && database_->in_transaction() && database_->Execute("COMMIT")) return true;
  if (database_->in_transaction()) database_->Execute("ROLLBACK");
  return false;
}

bool Registry::KeyExists(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  return !FindKeys(*database_, root, key).empty();
}

Registry::Created Registry::CreateKey(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  if (!Open()) return kFailed;  // it may have been deleted
  if (!FindKeys(*database_, root, key).empty()) return kExisting;
  const bool alone = !database_->in_transaction();
  if ((alone && !database_->Execute("BEGIN IMMEDIATE"))) return kFailed;
  const Place place = GetPlaces(root, key)[0];
  int64_t parent = place.root;
  bool made = true;
  for (const std::string& name : place.path) {
    int64_t id = FindChild(*database_, parent, name);
    if (id == 0) {
      const auto insert = database_->Prepare("INSERT INTO keys (parent, name) VALUES (?, ?)");
      made = insert && insert->BindInt64(0, parent) && insert->BindText(1, name) && insert->Run();
      if (!made) break;
      id = database_->last_insert_id();
    }
    parent = id;
  }
  if (made && (!alone || database_->Execute("COMMIT"))) return kNew;
  if (alone && database_->in_transaction()) database_->Execute("ROLLBACK");
  return kFailed;
}

bool Registry::DeleteKey(RegistryRoot root, const std::string& key, bool recursive) {
  std::lock_guard guard(lock_);
  if (!database_->is_open()) return false;
  for (const int64_t id : FindKeys(*database_, root, key)) {
    if (id == kCurrentUserId || id == kLocalMachineId) return false;
    const auto remove = database_->Prepare(recursive ? "DELETE FROM keys WHERE id = ?"
                                                     : "DELETE FROM keys WHERE id = ? AND NOT EXISTS "
                                                       "(SELECT * FROM keys AS child WHERE child.parent = keys.id)");
    if (!remove || !remove->BindInt64(0, id) || !remove->Run() || database_->changed_rows() == 0) return false;
  }
  return true;
}

std::vector<std::string> Registry::GetSubkeys(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  std::vector<std::string> names;
  for (const int64_t id : FindKeys(*database_, root, key)) {
    const auto list = database_->Prepare("SELECT name FROM keys WHERE parent = ? ORDER BY id");
    if (!list || !list->BindInt64(0, id)) continue;
    while (list->Step()) {
      std::string name(list->GetText(0));
      if (std::none_of(names.begin(), names.end(), [&](auto& other) { return AreNamesEqual(other, name); })) {
        names.push_back(std::move(name));
      }
    }
  }
  return names;
}

std::vector<RegistryValue> Registry::GetValues(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  std::vector<RegistryValue> values;
  for (const int64_t id : FindKeys(*database_, root, key)) {
    const auto list = database_->Prepare("SELECT name, type, data FROM entries WHERE key = ? ORDER BY id");
    if (!list || !list->BindInt64(0, id)) continue;
    while (list->Step()) {
      RegistryValue value{std::string(list->GetText(0)), static_cast<uint32_t>(list->GetInt64(1)),
                          std::string(list->GetText(2))};
      if (std::none_of(values.begin(), values.end(),
                       [&](auto& other) { return AreNamesEqual(other.name, value.name); })) {
        values.push_back(std::move(value));
      }
    }
  }
  return values;
}

std::optional<RegistryValue> Registry::GetValue(RegistryRoot root, const std::string& key, const std::string& name) {
  for (RegistryValue& value : GetValues(root, key)) {
    if (AreNamesEqual(value.name, name)) return std::move(value);
  }
  return {};
}

bool Registry::SetValue(RegistryRoot root, const std::string& key, const RegistryValue& value) {
  std::lock_guard guard(lock_);
  const std::vector<int64_t> keys = FindKeys(*database_, root, key);
  if (keys.empty()) {
    LOG(ERROR) << "There is no key " << key;
    return false;
  }
  const auto set = database_->Prepare(
      "INSERT INTO entries (key, name, type, data) VALUES (?, ?, ?, ?) "
      "ON CONFLICT (key, name) DO UPDATE SET type = excluded.type, data = excluded.data");
  return set && set->BindInt64(0, keys[0]) && set->BindText(1, value.name) && set->BindInt64(2, value.type) &&
         set->BindBlob(3, value.data) && set->Run();
}

bool Registry::DeleteValue(RegistryRoot root, const std::string& key, const std::string& name) {
  std::lock_guard guard(lock_);
  bool deleted = false;
  for (const int64_t id : FindKeys(*database_, root, key)) {
    const auto remove = database_->Prepare("DELETE FROM entries WHERE key = ? AND name = ?");
    deleted |= remove && remove->BindInt64(0, id) && remove->BindText(1, name) && remove->Run() &&
               database_->changed_rows() > 0;
  }
  return deleted;
}

}  // namespace platform
