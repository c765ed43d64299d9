#pragma once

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
  void AfterLogout();
  // Ends at once what belongs to the cloud account. What is the user's own stays: mails, contacts, signatures and
  // templates.
  void LeaveAccount();
  void AfterAddAccount(const entity::AccountMeta& account);     // relates its address; nothing without a login
  void RelateAddresses();                                       // those that the cloud account could not be told of
  void RelateLater(const std::vector<std::string>& addresses);  // with the next synchronisation
  void DontRemoveFromCloud(const std::string& email);           // relates an address that another client has removed

 private:
  CloudPushHandlers handlers_;
  bool listens_ = false;
  std::vector<std::string> unrelated_;
};

std::unique_ptr<CloudAccount> MakeCloudAccount();

}  // namespace qx
