#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "platform/base/weak.h"

namespace qx {

// Replaces the password, or the OAuth refresh token, of an IMAP account for both of its servers, here and in the store,
// and tells that its login works again. Lives on the UI thread with its owner; who drops it hears nothing more.
class RefreshAccountPassFlow {
 public:
  // Once. False: nothing has changed.
  void Run(int64_t account, const std::string& value, bool is_token, std::function<void(bool stored)> callback);

 private:
  static bool UpdatePassOnDB(int64_t account, const std::string& value, bool is_token);
  bool DidUpdatePass(int64_t account, const std::string& value, bool is_token);

  platform::WeakBinder weak_;
};

}  // namespace qx
