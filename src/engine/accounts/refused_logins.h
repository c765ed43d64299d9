#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/base/exit_manager.h"
#include "protocol/base/login_pauses.h"
#include "shared/error.h"

namespace qx {

// Keeps accounts that no mail session serves from asking with a refused password again and again: their servers would
// lock them. Until the account's login works (heard_logins.h), one request may try it from time to time. UI thread.
class RefusedLogins {
 public:
  static RefusedLogins* GetInstance() { return platform::Lazy<RefusedLogins>::Get(); }

  // What the server has said to it; null: ask.
  shared::ErrorPtr FindRefusal(int64_t account, const std::string& password);
  void DidRefuse(int64_t account, const std::string& password, const shared::ErrorPtr& refusal);
  void LetBeTried(int64_t account);  // the user wants something of the server

 private:
  struct Refused {
    std::string password;
    shared::ErrorPtr refusal;
    mail::LoginPauses pauses;
  };
  std::map<int64_t, Refused> refused_;  // by account
};

}  // namespace qx
