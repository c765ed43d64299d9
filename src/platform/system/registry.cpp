/*
 * Keeps a registry of keys and values in an SQLite file: `keys` is a tree linked by parent ids,
 * and `entries` holds the values of each key. Most methods take lock_, turn the root and path into
 * row ids with Find, and run their statement on these ids. A key under the classes root can stand
 * in two places, so Find may return two ids, the user's before the machine's. The methods can be
 * called inside ChangeTogether, which already holds lock_, so one thread must be able to take it
 * more than once.
 */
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
// The ids that the schema gives to its two fixed rows; they have to match it.
constexpr int64_t kCurrentUserId = 1, kLocalMachineId = 2;

std::string GetFile() {
  return JoinPath(Registry::GetFolder(), "registry.db");
}

struct Place {
  int64_t root = 0;
  std::vector<std::string> path;
};

// Empty parts are dropped, so "a\\b\" gives a and b, and "" gives no parts, which means the root
// itself.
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
  // The classes are no tree of their own but a view of this path under both roots.
  const std::vector<std::string> path = SplitKey("Software\\Classes\\" + key);
  return {{kCurrentUserId, path}, {kLocalMachineId, path}};
}

// 0: there is none. None: it cannot be read.
std::optional<int64_t> FindChild(sql::Connection& database, int64_t parent, const std::string& name) {
  const auto find = database.Prepare("SELECT id FROM keys WHERE parent = ? AND name = ?");
  if (!find || !find->BindInt64(0, parent) || !find->BindText(1, name)) return {};
  if (find->Step()) return find->GetInt64(0);
  // Step also returns false on an error, so ok() has to tell "no such key" from "could not read".
  return find->ok() ? std::optional<int64_t>(0) : std::nullopt;
}

// Has to treat case as NOCASE in the schema does, because names from the two places are merged
// with it.
bool AreNamesEqual(const std::string& a, const std::string& b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

Registry* Registry::GetInstance() {
  return Lazy<Registry>::Get();
}

std::string Registry::GetFolder() {
  return JoinPath(GetKnownFolder(KnownFolder::kConfig), "Brellin");
}

// A failure here is not final: Find, CreateKey and ChangeTogether try to open again.
Registry::Registry() : database_(std::make_unique<sql::Connection>()) {
  Open();
}

// Returns at once if the database is open and its file is still there. A connection to a deleted
// file would go on writing where no other process can see it. Inside a transaction the file is not
// looked for, as closing would throw the changes away.
bool Registry::Open() {
  // Another process may have deleted it.
  if (!database_->in_transaction() && !PathExists(GetFile())) database_->Close();
  if (database_->is_open()) return true;
  if (!CreateFolder(FolderOf(GetFile())) || !database_->Open(GetFile())) return false;
  // SQLite leaves foreign keys off for a new connection unless told otherwise, and without them
  // DeleteKey would leave subkeys and values behind. The schema can run on each opening, since it
  // skips what exists.
  if (database_->Execute("PRAGMA foreign_keys = ON") && database_->Execute(kSchema)) return true;
  database_->Close();
  return false;
}

// Those that exist, the one that counts first.
std::optional<std::vector<int64_t>> Registry::Find(RegistryRoot root, const std::string& key) {
  std::vector<int64_t> found;
  // Without a file there are no keys; opening would create one just for reading.
  if (!database_->in_transaction() && !PathExists(GetFile())) return found;
  if (!Open()) return {};
  for (const Place& place : GetPlaces(root, key)) {
    std::optional<int64_t> id = place.root;
    for (const std::string& name : place.path) {
      // Once a part is missing the id stays 0 and the rest of the path is passed over.
      if (id != 0) id = FindChild(*database_, *id, name);
      if (!id) return {};
    }
    if (id != 0) found.push_back(*id);
  }
  return found;
}

// Only values count: keys without any are lost with the file. False also when the database is not
// open.
bool Registry::DeleteIfEmpty() {
  std::lock_guard guard(lock_);
  const auto any = database_->is_open() ? database_->Prepare("SELECT * FROM entries LIMIT 1") : nullptr;
  if (!any || any->Step() || !any->ok()) return false;
  database_->Close();
  const std::string file = GetFile();
  if (!DeletePath(file, false)) return false;
  DeleteEmptyFolders(FolderOf(file), FolderOf(file));
  return true;
}

// Here, where sql::Connection is a complete type, as unique_ptr needs to delete it.
Registry::~Registry() = default;

// Runs `changes` in one transaction: all of it is kept if it returns true, and none otherwise. A
// call inside another one returns false without running its changes, since SQLite does not nest
// BEGIN.
bool Registry::ChangeTogether(const std::function<bool()>& changes) {
  std::lock_guard guard(lock_);
  // IMMEDIATE takes the right to write at once, so no other process can write between our reads
  // and our changes.
  if (!Open() || !database_->Execute("BEGIN IMMEDIATE")) return false;
  // SQLite may roll back by itself after some errors, so the transaction has to be there still for
  // the result to count.
  if (changes() && database_->in_transaction() && database_->Execute("COMMIT")) return true;
  if (database_->in_transaction()) database_->Execute("ROLLBACK");
  return false;
}

bool Registry::KeyExists(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  const auto ids = Find(root, key);
  return ids && !ids->empty();
}

Registry::Created Registry::CreateKey(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  // Needed although Find opens too: Find returns early when the file is missing, and the inserts
  // below need it.
  if (!Open()) return kFailed;
  const auto ids = Find(root, key);
  if (!ids) return kFailed;
  if (!ids->empty()) return kExisting;
  // Within ChangeTogether the transaction is the caller's, and so is the decision to commit.
  // Alone, a transaction of its own makes the missing parts appear together or not at all.
  const bool alone = !database_->in_transaction();
  if ((alone && !database_->Execute("BEGIN IMMEDIATE"))) return kFailed;
  // A new key under the classes root goes to the current user, the first place.
  const Place place = GetPlaces(root, key)[0];
  int64_t parent = place.root;
  bool made = true;
  for (const std::string& name : place.path) {
    std::optional<int64_t> id = FindChild(*database_, parent, name);
    // For "A\B\C" with only A there, B is added below A, and its new id becomes the parent of C.
    if (id == 0) {
      const auto insert = database_->Prepare("INSERT INTO keys (parent, name) VALUES (?, ?)");
      made = insert && insert->BindInt64(0, parent) && insert->BindText(1, name) && insert->Run();
      id = database_->last_insert_id();
    }
    // An empty id means that the lookup failed, which ends the loop like a failed insert.
    made = made && id;
    if (!made) break;
    parent = *id;
  }
  if (made && (!alone || database_->Execute("COMMIT"))) return kNew;
  if (alone && database_->in_transaction()) database_->Execute("ROLLBACK");
  return kFailed;
}

// Values, and with `recursive` the subkeys, go through the schema's cascades. A key that does not
// exist counts as deleted; a root is refused.
bool Registry::DeleteKey(RegistryRoot root, const std::string& key, bool recursive) {
  std::lock_guard guard(lock_);
  const auto ids = Find(root, key);
  if (!ids) return false;
  for (const int64_t id : *ids) {
    if (id == kCurrentUserId || id == kLocalMachineId) return false;
    const auto remove = database_->Prepare(recursive ? "DELETE FROM keys WHERE id = ?"
                                                     : "DELETE FROM keys WHERE id = ? AND NOT EXISTS "
                                                       "(SELECT * FROM keys AS child WHERE child.parent = keys.id)");
    // No changed row means that the key still has subkeys or has gone since Find.
    if (!remove || !remove->BindInt64(0, id) || !remove->Run() || database_->changed_rows() == 0) return false;
  }
  return true;
}

std::optional<std::vector<std::string>> Registry::GetSubkeys(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  std::vector<std::string> names;
  const auto ids = Find(root, key);
  if (!ids) return {};
  for (const int64_t id : *ids) {
    const auto list = database_->Prepare("SELECT name FROM keys WHERE parent = ? ORDER BY id");
    if (!list || !list->BindInt64(0, id)) return {};
    while (list->Step()) {
      std::string name(list->GetText(0));
      // A key in both places is listed once, with the spelling of the first.
      if (std::none_of(names.begin(), names.end(), [&](auto& other) { return AreNamesEqual(other, name); })) {
        names.push_back(std::move(name));
      }
    }
    if (!list->ok()) return {};
  }
  return names;
}

// The user's values come first and hide those of the same name in the machine's key. None means
// that reading failed; a key that is missing gives an empty list.
std::optional<std::vector<RegistryValue>> Registry::GetValues(RegistryRoot root, const std::string& key) {
  std::lock_guard guard(lock_);
  std::vector<RegistryValue> values;
  const auto ids = Find(root, key);
  if (!ids) return {};
  for (const int64_t id : *ids) {
    const auto list = database_->Prepare("SELECT name, type, data FROM entries WHERE key = ? ORDER BY id");
    if (!list || !list->BindInt64(0, id)) return {};
    while (list->Step()) {
      RegistryValue value{std::string(list->GetText(0)), static_cast<uint32_t>(list->GetInt64(1)),
                          std::string(list->GetText(2))};
      if (std::none_of(values.begin(), values.end(),
                       [&](auto& other) { return AreNamesEqual(other.name, value.name); })) {
        values.push_back(std::move(value));
      }
    }
    if (!list->ok()) return {};
  }
  return values;
}

// Tells the two cases apart that GetValue merges: false if reading failed, true with an empty
// *value if there is no such value.
bool Registry::ReadValue(RegistryRoot root, const std::string& key, const std::string& name,
                         std::optional<RegistryValue>* value) {
  value->reset();
  auto values = GetValues(root, key);
  if (!values) return false;
  for (RegistryValue& one : *values) {
    if (AreNamesEqual(one.name, name)) *value = std::move(one);
  }
  return true;
}

std::optional<RegistryValue> Registry::GetValue(RegistryRoot root, const std::string& key, const std::string& name) {
  std::optional<RegistryValue> value;
  ReadValue(root, key, name, &value);
  return value;
}

// The key must exist already. Under the classes root the value goes to the user's key if there is
// one, otherwise to the machine's.
bool Registry::SetValue(RegistryRoot root, const std::string& key, const RegistryValue& value) {
  std::lock_guard guard(lock_);
  const auto keys = Find(root, key);
  if (!keys || keys->empty()) {
    LOG(ERROR) << (keys ? "There is no key " : "Cannot read key ") << key;
    return false;
  }
  // An update keeps the row and its id, so a changed value stays at its place in GetValues;
  // replacing the row would move it to the end. The name keeps its first spelling.
  const auto set = database_->Prepare(
      "INSERT INTO entries (key, name, type, data) VALUES (?, ?, ?, ?) "
      "ON CONFLICT (key, name) DO UPDATE SET type = excluded.type, data = excluded.data");
  return set && set->BindInt64(0, keys->front()) && set->BindText(1, value.name) && set->BindInt64(2, value.type) &&
         set->BindBlob(3, value.data) && set->Run();
}

bool Registry::DeleteValue(RegistryRoot root, const std::string& key, const std::string& name) {
  std::lock_guard guard(lock_);
  bool deleted = false;
  const auto ids = Find(root, key);
  if (!ids) return false;
  // Deletes from both places, or the machine's value would show up once the user's is gone. True
  // if at least one was there.
  for (const int64_t id : *ids) {
    const auto remove = database_->Prepare("DELETE FROM entries WHERE key = ? AND name = ?");
    deleted |= remove && remove->BindInt64(0, id) && remove->BindText(1, name) && remove->Run() &&
               database_->changed_rows() > 0;
  }
  return deleted;
}

}  // namespace platform
