/*
 * Gives out the folders of accounts and chooses the root for account data. The root and the
 * folders of the accounts are held in memory under one lock, which is not held while the disk is
 * examined. An account without a known folder yields an empty path for its attachments and
 * temporary files. A newly chosen root counts at once in memory and is stored in the configuration
 * on the database thread.
 */
#include "storage/account/account_path_provider.h"

#include "platform/base/log.h"
#include "platform/files/files.h"
#include "platform/files/path.h"
#include "shared/file_util.h"
#include "shared/paths.h"
#include "shared/thread_manager.h"
#include "storage/account/data_root.h"
#include "storage/app/app_config_provider.h"

namespace storage {
namespace {

constexpr int64_t kLeastBytes = 500 << 20;

// QX_DB
void OnDataRootChanged(const std::string& root) {
  AppConfigProvider* config = GetAppConfigProvider();
  if (!config || config->GetDataPath() == root) return;
  // The default folder is kept as no entry at all, any other root as its path.
  if (root == shared::GetPath(shared::paths::DIR_DATA)) {
    config->RemoveDataPath();
  } else {
    config->SetDataPath(root);
  }
  LOG(INFO) << "Account data path updated: " << root;
}

// The client's own data folder, on the disk where the user keeps his.
std::string ChooseNewRoot(int64_t least_bytes) {
  DataDrive system{shared::GetPath(shared::paths::DIR_DATA)};
  if (system.root.empty() || !platform::CreateFolder(system.root)) return {};
  system.free_bytes = platform::FreeBytes(system.root);
  const uint64_t device = platform::GetFileInfo(system.root).value_or(platform::FileInfo()).device;
  return ChooseDataDrive(ListDataDrives(platform::ListVolumes(), device, least_bytes), system, least_bytes);
}

// Keeps an unknown folder empty; joined with a name, it would become a path that leads somewhere
// else.
std::string JoinIfAny(const std::string& folder, std::string_view name) {
  return folder.empty() ? folder : platform::JoinPath(folder, name);
}

std::string MakeViewName(int64_t id) {
  return "A" + std::to_string(id);
}

}  // namespace

void AccountPathProvider::SetDataRoot(const std::string& root) {
  std::lock_guard guard(lock_);
  data_root_ = root;
}

std::string AccountPathProvider::ChooseDataPathForPC() {
  return ChooseDataPath(kLeastBytes, false);
}

std::string AccountPathProvider::ChooseDataPathForMigration(int64_t bytes) {
  return ChooseDataPath(bytes, true);
}

std::string AccountPathProvider::ChooseDataPath(int64_t bytes, bool check_space) {
  std::string current;
  {
    std::lock_guard guard(lock_);
    current = data_root_;
  }
  if (!current.empty()) {
    // If a migration needs 2 GB and 1 GB is free, the current root is given up;
    // ChooseDataPathForPC keeps it, as it doesn't ask for the space.
    if (CreateDataPathDir(current) && (!check_space || platform::FreeBytes(current) >= bytes)) return current;
    LOG(INFO) << "Abandon path: " << current;
  }
  const std::string root = ChooseNewRoot(bytes);
  // The choice may fall on the same root again, and then there is nothing to store.
  if (root.empty() || root == current) return root;
  SetDataRoot(root);
  // Off the database thread the change is only posted, so this returns before it is stored; the
  // task has its own copy of the path.
  if (shared::IsOnThread(shared::QX_DB)) {
    OnDataRootChanged(root);
  } else {
    shared::PostTaskToDb([root] { OnDataRootChanged(root); });
  }
  return root;
}

void AccountPathProvider::SetAccountPath(int64_t account_id, const std::string& folder) {
  std::lock_guard guard(lock_);
  account_paths_[account_id] = folder;
}

std::string AccountPathProvider::GetAccountPath(int64_t account_id) const {
  std::lock_guard guard(lock_);
  const auto found = account_paths_.find(account_id);
  return found == account_paths_.end() ? std::string() : found->second;
}

void AccountPathProvider::RemoveAccountPath(int64_t account_id) {
  std::lock_guard guard(lock_);
  account_paths_.erase(account_id);
}

// The names "parts", "tmp" and "recv" are also those by which account_files.cpp finds what to move
// or delete, so they have to change together.
std::string AccountPathProvider::GetPartsDir(int64_t account_id) const {
  return JoinIfAny(GetAccountPath(account_id), "parts");
}

std::string AccountPathProvider::GetTmpDir(int64_t account_id) const {
  return JoinIfAny(GetAccountPath(account_id), "tmp");
}

std::string AccountPathProvider::GetReceiveDir(int64_t account_id) const {
  return JoinIfAny(GetTmpDir(account_id), "recv");
}

// Lies below the client's root, not in the account's folder, so it doesn't depend on
// SetAccountPath.
std::string AccountPathProvider::GetViewDir(int64_t account_id) const {
  return JoinIfAny(JoinIfAny(shared::GetPath(shared::paths::DIR_ROOT), "view"), std::to_string(account_id));
}

// Only builds the path. Attachment 7 of account 3 gets "view/3/A7/" below the root, so equal file
// names of two attachments don't collide.
std::string MakeAttachmentFilePath(int64_t account_id, int64_t attachment_id, const std::string& name) {
  const std::string folder = AccountPathProvider::GetInstance()->GetViewDir(account_id);
  return JoinIfAny(JoinIfAny(folder, MakeViewName(attachment_id)), shared::SanitizeFileName(name));
}

}  // namespace storage
