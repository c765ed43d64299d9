/*
 * Gathers the download paths of attachments by account, then deletes the whole top-level entry of
 * the receive folder that holds them. DeleteAll moves the gathered map into its task, so the
 * deleter itself may be gone before the files are.
 */
#include "engine/listing/recv_temp_file_deleter.h"

#include <filesystem>
#include <set>

#include "platform/files/files.h"
#include "shared/thread_manager.h"
#include "storage/account/account_path_provider.h"

namespace qx {
namespace {

// The entry of the folder that is or holds the file; "": it lies elsewhere.
std::string FindTopEntry(const std::filesystem::path& folder, const std::string& file) {
  const std::filesystem::path relative = std::filesystem::path(file).lexically_normal().lexically_relative(folder);
  if (relative.empty() || *relative.begin() == ".." || *relative.begin() == ".") return {};
  return folder / *relative.begin();
}

void DeleteFiles(const std::map<int64_t, std::vector<std::string>>& paths) {
  for (const auto& [account, files] : paths) {
    const std::string folder = storage::AccountPathProvider::GetInstance()->GetReceiveDir(account);
    if (folder.empty()) continue;  // the account is gone; its folder goes, too
    // A set, since a/1 and a/2 both give the entry a.
    std::set<std::string> entries;
    for (const std::string& file : files) entries.insert(FindTopEntry(folder, file));
    entries.erase("");
    for (const std::string& entry : entries) platform::DeletePath(entry, true);
  }
}

}  // namespace

void RecvTempFileDeleter::Add(int64_t account, const entity::Mail& mail) {
  for (const auto& attachment : mail.attachments) {
    if (!attachment->download_path.empty()) paths_[account].push_back(attachment->download_path);
  }
}

void RecvTempFileDeleter::DeleteAll() {
  if (!paths_.empty()) shared::PostTaskToFile([paths = std::exchange(paths_, {})] { DeleteFiles(paths); });
}

}  // namespace qx
