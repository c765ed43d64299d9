/*
 * Tells by their names which files in a folder are the account's, lists them for a move and
 * deletes them. Databases, attachments and temporary files each have a pattern of their own, and a
 * folder goes only by itself when nothing is left in it, except for temporary ones, which may go
 * with their content. Nothing is remembered between calls: each looks at the disk anew.
 */
#include "storage/account/account_files.h"

#include <algorithm>
#include <filesystem>

#include "platform/files/files.h"
#include "platform/files/path.h"
#include "storage/base/database_files.h"

namespace storage {
namespace {

using platform::JoinPath;

constexpr std::string_view kParts = "parts", kTmp = "tmp", kOldTmp = "tmp_", kReceived = "recv";

std::string Resolve(const std::string& path) {
  // Follows links in the part of the path that exists and keeps the rest, so a folder that isn't
  // there yet can be compared as well. On an error the path is taken as it was given.
  std::error_code error;
  const std::string resolved = std::filesystem::weakly_canonical(path, error).string();
  return platform::CleanPath(error ? path : resolved);
}

bool IsRealFolder(const std::string& path) {
  const auto info = platform::GetFileInfo(path);
  return info && info->folder && !info->link;
}

// True for an empty name, so callers have to check the length themselves.
bool ConsistsOf(std::string_view name, std::string_view characters) {
  return name.find_first_not_of(characters) == std::string_view::npos;
}

// With its journals; not a copy that the user has made beside it.
bool IsDatabaseFile(std::string_view name) {
  // For a database called X this takes "X" and "X-wal", but not "X.bak" or "X copy".
  return std::ranges::any_of(std::array{Database::kMail, Database::kContent, Database::kSearch}, [&](Database kind) {
    const std::string database = GetDatabaseFileName(kind);
    if (!name.starts_with(database)) return false;
    const std::string_view rest = name.substr(database.size());
    return rest.empty() || rest == "-journal" || rest == "-wal" || rest == "-shm" || rest.starts_with("-mj");
  });
}

bool HoldsOnlyAccountFiles(const std::string& folder) {
  // An empty folder passes. One foreign name is enough to make the callers careful with the
  // temporary folders.
  return std::ranges::all_of(platform::ListFolder(folder), [](const platform::FileInfo& entry) {
    return IsDatabaseFile(entry.name) || entry.name == kParts || entry.name == kTmp || entry.name == kOldTmp;
  });
}

void DeleteIfEmpty(const std::string& folder) {
  if (IsRealFolder(folder) && platform::ListFolder(folder).empty()) platform::DeletePath(folder, false);
}

bool DeleteFiles(const std::string& folder, bool (*is_ours)(std::string_view name)) {
  bool deleted = true;
  for (const platform::FileInfo& file : platform::ListFolder(folder)) {
    // `&=` still calls DeletePath after an earlier failure, so one file that can't be deleted
    // doesn't keep the others.
    if (!file.folder && is_ours(file.name)) deleted &= platform::DeletePath(JoinPath(folder, file.name), false);
  }
  return deleted;
}

// parts/2C/300, parts/2C/300.eml
bool DeleteAttachments(const std::string& parts) {
  if (!IsRealFolder(parts)) return true;
  bool deleted = true;
  for (const platform::FileInfo& entry : platform::ListFolder(parts)) {
    // 300 is 12C in hexadecimal, and its last two digits name the folder 2C. Only the form of the
    // name is checked, in capitals, not whether it fits the files inside.
    if (!entry.folder || entry.link || entry.name.size() != 2 || !ConsistsOf(entry.name, "0123456789ABCDEF")) continue;
    const std::string folder = JoinPath(parts, entry.name);
    deleted &= DeleteFiles(folder, [](std::string_view name) {
      // "300.eml" is judged as "300" and goes; ".eml" leaves nothing and stays, as does "a300".
      if (name.ends_with(".eml")) name.remove_suffix(4);
      return !name.empty() && ConsistsOf(name, "0123456789");
    });
    DeleteIfEmpty(folder);
  }
  DeleteIfEmpty(parts);
  return deleted;
}

}  // namespace

bool HoldsAnyOf(const std::string& folder, const std::vector<std::string>& others) {
  const std::string resolved = Resolve(folder);
  return std::ranges::any_of(
      others, [&](const std::string& other) { return !other.empty() && platform::IsInside(Resolve(other), resolved); });
}

std::string GetOwnTemporaryFolder(const std::string& folder) {
  const std::string tmp = JoinPath(folder, kTmp);
  if (!IsRealFolder(tmp)) return "";
  // With a foreign "notes.txt" beside the databases, only "tmp/recv" is the account's; without it,
  // all of "tmp".
  const std::string own = HoldsOnlyAccountFiles(folder) ? tmp : JoinPath(tmp, kReceived);
  return IsRealFolder(own) ? own : "";
}

bool DeleteOldTemporaryFiles(const std::string& folder) {
  // 32 hexadecimal digits and 4 hyphens.
  constexpr size_t kGuidSize = 36;
  const std::string old = JoinPath(folder, kOldTmp);
  if (!IsRealFolder(old)) return true;
  if (HoldsOnlyAccountFiles(folder)) return platform::DeletePath(old, true);
  bool deleted = true;
  for (const platform::FileInfo& entry : platform::ListFolder(old)) {
    if (entry.name.size() != kGuidSize || !ConsistsOf(entry.name, "0123456789ABCDEFabcdef-")) continue;
    deleted &= platform::DeletePath(JoinPath(old, entry.name), true);
  }
  DeleteIfEmpty(old);
  return deleted;
}

std::vector<platform::FileInfo> ListAccountFiles(const std::string& folder) {
  std::vector<platform::FileInfo> files;
  for (const platform::FileInfo& entry : platform::ListFolder(folder)) {
    const bool is_parts = entry.name == kParts;
    if (!is_parts && (entry.folder || !IsDatabaseFile(entry.name))) continue;
    files.push_back(entry);
    if (!is_parts || entry.link) continue;  // a link comes along as it is
    for (platform::FileInfo& part : platform::ListFolder(JoinPath(folder, kParts), true)) {
      // Turns a name relative to the attachments, "2C/300", into one relative to the account's
      // folder, "parts/2C/300".
      part.name = JoinPath(kParts, part.name);
      files.push_back(std::move(part));
    }
  }
  return files;
}

bool DeleteAccountFiles(const std::string& folder, const std::vector<std::string>& protected_folders) {
  // Refuses the empty path too, which is how GetOwnTemporaryFolder says that there is nothing to
  // delete.
  const auto may_go = [&](const std::string& path) { return !path.empty() && !HoldsAnyOf(path, protected_folders); };
  bool deleted = DeleteAttachments(JoinPath(folder, kParts));
  if (const std::string tmp = GetOwnTemporaryFolder(folder); may_go(tmp)) {
    deleted &= platform::DeletePath(tmp, true);
    DeleteIfEmpty(JoinPath(folder, kTmp));
  }
  if (may_go(JoinPath(folder, kOldTmp))) deleted &= DeleteOldTemporaryFiles(folder);
  deleted &= DeleteFiles(folder, IsDatabaseFile);
  // Has to come last, since the folder can be empty only after the steps above.
  if (may_go(folder)) DeleteIfEmpty(folder);
  return deleted;
}

}  // namespace storage
