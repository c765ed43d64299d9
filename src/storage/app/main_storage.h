#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "entity/account.h"
#include "platform/base/exit_manager.h"
#include "storage/base/single_thread_storage.h"
#include "storage/mail/account_storage.h"

namespace storage {

class AccountMetaProvider;
class AppConfigProvider;
class HeadPortraitProvider;
class MailTemplateProvider;
class SignatureProvider;
class StatProvider;

// Owns app.db (accounts, settings, pictures, statistics, signatures, templates) and the storage of every account that
// is loaded. QX_DB.
class MainStorage final : public SingleThreadStorage {
 public:
  static MainStorage* GetInstance();

  bool Initialize();
  void Close();    // the providers and account storages are gone
  bool Compact();  // writes app.db anew: what was deleted or replaced can no longer be found in it

  // Null: not open.
  HeadPortraitProvider* head_portrait_provider() const { return head_portrait_provider_.get(); }
  StatProvider* stat_provider() const { return stat_provider_.get(); }
  AppConfigProvider* app_config_provider() const { return app_config_provider_.get(); }
  AccountMetaProvider* account_meta_provider() const { return account_meta_provider_.get(); }
  SignatureProvider* signature_provider() const { return signature_provider_.get(); }
  MailTemplateProvider* mail_template_provider(int kind) const;  // 0 custom, 1 common; else null

  std::vector<AccountStorage*> GetInitializedAccountStorages() const;
  // Deleted accounts, whose data waits for the account cleaner.
  std::map<int64_t, entity::AccountMeta> GetUnloadedAccounts() const { return unloaded_accounts_; }

  // A new account. The record gets its id and a folder that is free; null: nothing was added.
  AccountStorage* AddAccount(entity::AccountInfo* account);
  // 0: imported; 1: an account with this address exists, which the record then names; -1: failed.
  int ImportAccount(const std::string& folder, entity::AccountInfo* account, AccountStorage** storage);
  bool ActivateAccount(int64_t account_id);    // one that was deactivated
  bool DeactivateAccount(int64_t account_id);  // its data stays
  // Also one that was deactivated. Its data goes with the next run of the account cleaner.
  bool DeleteAccount(int64_t account_id);
  void CloseAccountStorage(int64_t account_id);

 private:
  friend class platform::Lazy<MainStorage>;
  MainStorage();
  ~MainStorage();

  void GetUpgradeFunctions(int version, std::vector<UpgradeFunction>* steps) override;
  bool Upgrade20To37(int* version);
  bool InitializeProviders();
  void CloseProviders();
  void FollowMovedAccounts(std::vector<entity::AccountMeta>* accounts);
  void LoadAccounts(const std::vector<entity::AccountMeta>& accounts);
  void RecoverAccounts();
  std::unique_ptr<AccountStorage> LoadAccount(const entity::AccountMeta& account);
  // A new row and its storage, or neither; the row gets its id.
  AccountStorage* InsertAccount(entity::AccountMeta* account, const std::function<bool(AccountStorage*)>& prepare);
  bool RemoveAccount(int64_t account_id, int state);

  std::unique_ptr<HeadPortraitProvider> head_portrait_provider_;
  std::unique_ptr<StatProvider> stat_provider_;
  std::unique_ptr<AppConfigProvider> app_config_provider_;
  std::unique_ptr<AccountMetaProvider> account_meta_provider_;
  std::unique_ptr<SignatureProvider> signature_provider_;
  std::unique_ptr<MailTemplateProvider> custom_template_provider_, common_template_provider_;
  LoadedAccounts& account_storages_;
  std::map<int64_t, entity::AccountMeta> unloaded_accounts_;
};

}  // namespace storage
