#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "platform/base/exit_manager.h"

namespace storage {

// Knows where the folders of accounts are, and where that of a new one goes. Any thread.
class AccountPathProvider {
 public:
  static AccountPathProvider* GetInstance() { return platform::Lazy<AccountPathProvider>::Get(); }

  // The folder in which accounts get theirs. "": none was chosen yet.
  void SetDataRoot(const std::string& root);
  // That folder, when it still serves; else another one is chosen and remembered. "": no disk will do. They block.
  std::string ChooseDataPathForPC();
  std::string ChooseDataPathForMigration(int64_t bytes);

  // The accounts that are loaded.
  void SetAccountPath(int64_t account_id, const std::string& folder);
  std::string GetAccountPath(int64_t account_id) const;  // "": not loaded; so are those below
  void RemoveAccountPath(int64_t account_id);
  std::string GetPartsDir(int64_t account_id) const;    // files of attachments, see Vfs
  std::string GetTmpDir(int64_t account_id) const;      // emptied when the account is loaded
  std::string GetReceiveDir(int64_t account_id) const;  // what is being received

  // Copies that are shown or edited; they do not lie in the account's folder.
  std::string GetViewDir(int64_t account_id) const;

 private:
  std::string ChooseDataPath(int64_t bytes, bool check_space);

  mutable std::mutex lock_;  // never held while files are touched
  std::string data_root_;
  std::map<int64_t, std::string> account_paths_;
};

std::string MakeAttachmentFilePath(int64_t account_id, int64_t attachment_id, const std::string& name);

}  // namespace storage
