#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "entity/account.h"
#include "platform/base/weak.h"

namespace qx {

// Replaces the password, or the OAuth refresh token, of an IMAP account for both of its servers, which then log in with
// that, or the servers themselves, here and in the store, and tells that its login works again. Lives on the UI thread
// with its owner; who drops it hears nothing more.
class RefreshAccountPassFlow {
 public:
  using Callback = std::function<void(bool stored)>;  // false: nothing has changed
  // Once. verified: with an IMAP server. Without one for sending the account keeps its own, and logs in there in the
  // new way.
  void Run(int64_t account, const entity::AccountConfig& verified, Callback callback);

 private:
  using Change = std::function<void(entity::AccountConfig* config)>;
  void ChangeServers(int64_t account, const Change& change, Callback callback);
  static bool UpdatePassOnDB(int64_t account, const Change& change);
  bool DidUpdatePass(int64_t account, const Change& change);

  platform::WeakBinder weak_;
};

}  // namespace qx
