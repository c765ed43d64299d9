#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "model/settings/services.h"

namespace qx {

// Begins and ends what hangs on a login to the cloud account. UI thread.
class CloudLifespan {
 public:
  static CloudLifespan* GetInstance();
  void SetPushHandlers(CloudPushHandlers handlers);

  void AfterLogin(bool by_user);  // false: the login of an earlier run
  // What is the user's own stays: mails, contacts, signatures and templates. What he does to them until he logs in to
  // the same account again goes there then, as after a time without a network.
  void AfterLogout();
  // The user is back in the account that he has left. `back` false: as below.
  void ReturnToAccount(std::function<void(bool back)> back);
  // Another account comes, to which all that is his goes as if it were new. `left` false: the disk is full, or the
  // like, and that account must not be used.
  void LeaveAccount(std::function<void(bool left)> left);
  void AfterAddAccount(const entity::AccountMeta& account);  // relates its address; nothing without a login
  void TellAddresses();                                // that come or go, and of which the cloud account does not know
  void DontRemoveFromCloud(const std::string& email);  // relates an address that another client has removed

 private:
  void EndLogin();

  CloudPushHandlers handlers_;
  bool listens_ = false;
};

std::unique_ptr<CloudAccount> MakeCloudAccount();

}  // namespace qx
