#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/exit_manager.h"
#include "storage/base/single_thread_storage.h"

namespace storage {

class AccountMetaProvider;
class AppConfigProvider;

// What the client needs to know while it moves its data.
struct RelocationInfo {
  struct Account {
    int64_t id = 0;
    std::string folder;
  };
  std::vector<Account> accounts, deleted_accounts;  // the second: their data waits for the account cleaner
  int32_t custom_dpi = 0;                           // the user's choice; 0: none
  std::string skin;                                 // the setting "SelectSkin"
};

// app.db while the data is moved: neither upgraded, nor put aside when it is damaged, nor made when it is missing.
// QX_DB.
class RelocationStorage final : public SingleThreadStorage {
 public:
  static RelocationStorage* GetInstance() { return platform::Lazy<RelocationStorage>::Get(); }

  bool Open();
  bool GetRelocationInfo(RelocationInfo* info) const;  // false: not open, or it cannot be read
  void Close();                                        // its file can then be moved

  // Null: not open.
  AccountMetaProvider* account_meta_provider() const { return account_meta_provider_.get(); }
  AppConfigProvider* app_config_provider() const { return app_config_provider_.get(); }

 private:
  friend class platform::Lazy<RelocationStorage>;
  RelocationStorage();
  ~RelocationStorage();
  void GetUpgradeFunctions(int, std::vector<UpgradeFunction>*) override {}
  bool OpenConnection(const std::string& path);
  bool InitializeProviders();

  std::unique_ptr<AppConfigProvider> app_config_provider_;
  std::unique_ptr<AccountMetaProvider> account_meta_provider_;
};

}  // namespace storage
