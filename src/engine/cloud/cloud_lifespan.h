#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "model/notify/delegates.h"
#include "model/settings/services.h"

namespace qx {

// Begins and ends what hangs on a login to the cloud account. UI thread.
class CloudLifespan {
 public:
  static CloudLifespan* GetInstance();
  void SetPushHandlers(CloudPushHandlers handlers);

  void AfterLogin(bool by_user);  // false: the login of an earlier run
  // What is the user's own stays: mails, contacts, signatures and templates. No cloud account hears of what he deletes
  // before the next login, which joins what is here to what that account has. When it is the same one, rules,
  // signatures and templates go here that have been deleted there meanwhile.
  void AfterLogout();
  // Before an account is used to which the user was not logged in; "": it has no name. `left` false: the disk is full,
  // or the like, and it must not be used.
  void LeaveAccount(const std::string& next_account, std::function<void(bool left)> left);
  void AfterAddAccount(const entity::AccountMeta& account);  // relates its address; nothing without a login
  void TellAddresses();                                // that come or go, and of which the cloud account does not know
  void DontRemoveFromCloud(const std::string& email);  // relates an address that another client has removed

 private:
  void EndLogin();

  CloudPushHandlers handlers_;
  notify::FolderNotificationDelegate folder_events_;
  notify::CloudNotificationDelegate cloud_events_;
  bool listens_ = false;
};

std::unique_ptr<CloudAccount> MakeCloudAccount();

}  // namespace qx
