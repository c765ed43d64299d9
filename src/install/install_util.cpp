#include "install/install_util.h"

#include <cstdio>
#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/log.h"
#include "platform/base/time.h"
#include "platform/files/file.h"
#include "platform/files/files.h"
#include "platform/files/known_folders.h"
#include "platform/files/path.h"

namespace installer::InstallUtil {
namespace {

using platform::Registry;

bool HasSameBytes(const std::string& a, const std::string& b) {
  constexpr int64_t kPiece = 1 << 20;
  platform::File first, second;
  if (!first.Open(a, platform::File::kRead) || !second.Open(b, platform::File::kRead)) return false;
  std::string one(kPiece, '\0'), other(kPiece, '\0');
  for (int64_t offset = 0;;) {
    const int64_t count = first.ReadAt(offset, one.data(), kPiece);
    if (count < 0 || second.ReadAt(offset, other.data(), kPiece) != count) return false;
    if (count == 0) return true;
    if (memcmp(one.data(), other.data(), static_cast<size_t>(count)) != 0) return false;
    offset += count;
  }
}

}  // namespace

bool ProgramCompare::Evaluate(const std::string& command_line) const {
  const std::string program = platform::CommandLine::Parse(command_line).program();
  if (program.empty()) {
    LOG(WARNING) << "Failed to parse an executable name from command line: \"" << command_line << "\"";
    return false;
  }
  return program == path_ || platform::IsSameFile(program, path_);
}

std::string GetProgramFilesFolder() {
  if (const char* folder = getenv("QUORVANE_PROBED_PROGRAM_FILES_PATH"); folder && *folder) return folder;
  const std::string home = platform::GetKnownFolder(platform::KnownFolder::kHome);
  return home.empty() ? "" : platform::JoinPath(home, ".local/opt");
}

bool IsPerUserPath(const std::string& program) {
  const std::string folder = GetProgramFilesFolder();
  return folder.empty() || !platform::IsInside(program, folder);
}

std::string FindMissingFolder(const std::string& folder) {
  std::string missing;
  for (std::string above = folder; !above.empty() && !platform::PathExists(above); above = platform::FolderOf(above)) {
    missing = above;
  }
  return missing;
}

bool IsSameTree(const std::string& source, const std::string& destination) {
  const auto mine = platform::GetFileInfo(source), theirs = platform::GetFileInfo(destination);
  if (!mine || !theirs || mine->mode != theirs->mode) return false;
  if (!mine->folder) return mine->size == theirs->size && HasSameBytes(source, destination);
  return std::ranges::all_of(platform::ListFolder(source), [&](const platform::FileInfo& entry) {
    return IsSameTree(platform::JoinPath(source, entry.name), platform::JoinPath(destination, entry.name));
  });
}

std::string ReadText(Root root, const std::string& key, const std::string& name) {
  constexpr uint32_t kText = 1;
  const auto value = Registry::GetInstance()->GetValue(root, key, name);
  return value && value->type == kText ? value->data : "";
}

bool DeleteKeyTree(Root root, const std::string& key) {
  VLOG(1) << "Deleting registry key " << key;
  const bool deleted = Registry::GetInstance()->DeleteKey(root, key, true);
  if (!deleted) LOG(ERROR) << "Failed to delete registry key: " << key;
  return deleted;
}

bool DeleteValue(Root root, const std::string& key, const std::string& name) {
  std::optional<platform::RegistryValue> value;
  const bool deleted = Registry::GetInstance()->ReadValue(root, key, name, &value) &&
                       (!value || Registry::GetInstance()->DeleteValue(root, key, name));
  if (!deleted) LOG(ERROR) << "Failed to delete registry value: " << (name.empty() ? "(Default)" : name);
  return deleted;
}

ConditionalDelete DeleteKeyWhen(Root root, const std::string& key, const std::string& tested_key,
                                const std::string& name, const RegistryValuePredicate& predicate) {
  const std::string value = ReadText(root, tested_key, name);
  if (value.empty() || !predicate(value)) return kNotFound;
  return DeleteKeyTree(root, key) ? kDeleted : kDeleteFailed;
}

ConditionalDelete DeleteValueWhen(Root root, const std::string& key, const std::string& name,
                                  const RegistryValuePredicate& predicate) {
  const std::string value = ReadText(root, key, name);
  if (value.empty() || !predicate(value)) return kNotFound;
  return DeleteValue(root, key, name) ? kDeleted : kDeleteFailed;
}

std::string TodayAsText() {
  const platform::CalendarTime today = platform::ToLocal(platform::NowMs());
  char text[16];
  snprintf(text, sizeof text, "%04d%02d%02d", today.year % 10000, today.month % 100, today.day % 100);
  return text;
}

}  // namespace installer::InstallUtil
