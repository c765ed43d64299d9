#pragma once

#include <functional>

#include "engine/accounts/refresh_account_pass_flow.h"
#include "engine/frame/detach_flow.h"
#include "entity/account.h"
#include "shared/error.h"

namespace qx {

struct AccountContext;

// The calendars of a removed account may come to another server, which has never had their events. Set before the
// client starts. QX_DB.
inline bool (*LeaveCalendarServer)(int64_t account) = nullptr;

// Makes a working account of settings that were verified: stores it, brings it into the running client, fetches its
// folders and tells everybody that it was added. The address of an IMAP account that is there already only brings its
// servers and the way to log in there.
//
// It may take the place of an account that was removed, and whose data are still here. Its mails go in the moment in
// which the new one is stored, its contacts and calendars belong to that.
class SetupAccountFlow final : public DetachFlow {
 public:
  using Callback = std::function<void(const shared::ErrorPtr& error, entity::AccountKey account)>;
  void Start(const entity::AccountInfo& account, Callback callback, int64_t replaced = 0);  // once

 private:
  // The steps, in the order in which they run.
  void DidTryNewAccount(const shared::ErrorPtr& error);  // nothing is stored before the server has answered
  void RefreshServers(const entity::AccountMeta& known);
  void AddAccount();
  void DidCheckCorpConfigChanged(bool changed, std::shared_ptr<const entity::IMAPServerConfig> imap_config);
  void DoAddAccountOnDB(bool server_changed);
  static shared::ErrorPtr AddAccountOnDB(int64_t replaced, entity::AccountInfo* account, AccountContext* context);
  void DidAddAccountOnDB(const AccountContext& context);
  void SyncFolders();
  void DidFetchFolders(const shared::ErrorPtr& error);
  void Finish(const shared::ErrorPtr& error);

  entity::AccountInfo account_;
  int64_t replaced_ = 0;
  Callback callback_;
  RefreshAccountPassFlow refresh_pass_flow_;
};

}  // namespace qx
