#pragma once

#include <functional>
#include <string>

#include "entity/account.h"
#include "platform/base/weak.h"
#include "shared/error.h"

namespace qx {

// The same servers, with this password only: a token would open the account whatever the password is.
entity::AccountConfig WithPassword(entity::AccountConfig config, const std::string& password);

// Checks a password that the user typed: against the stored one, else at the account's server, if the connection to it
// is encrypted. Dropping the object drops the answer. UI thread.
class AccountVerifier {
 public:
  enum Result { kVerified, kOtherFailure, kWrongPassword, kNetworkFailure, kServerNotFound };
  using Callback = std::function<void(bool verified, int result)>;

  AccountVerifier(entity::AccountInfo account, std::string password)
      : account_(std::move(account)), password_(std::move(password)) {}
  void Verify(Callback done);  // once

 private:
  void CheckLogin();
  void DidCheckLogin(const shared::ErrorPtr& error);
  void ReportResult(Result result);

  const entity::AccountInfo account_;
  const std::string password_;
  Callback done_;
  platform::WeakBinder weak_;
};

}  // namespace qx
