#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "entity/account.h"

namespace qx {

// How an account enters and leaves the running client. Start on the UI thread; the answers come there, each once.
class AccountLifeSpan {
 public:
  // What is still known of an account that was deactivated; null: it cannot be read.
  static void ReadDeactivated(int64_t account_id,
                              std::function<void(const std::shared_ptr<const entity::AccountConfig>& config)> done);
  // How many mails it would bring back; none: they cannot be read.
  static void CountDeactivatedMails(int64_t account_id, std::function<void(std::optional<int64_t> count)> done);
  // Brings it back. login: its servers, with the password or the permission that they have accepted; null: it is asked
  // for later.
  static void DoActive(int64_t account_id, std::function<void(bool active)> done,
                       std::shared_ptr<const entity::AccountConfig> login = nullptr);

  enum ImportResult { kImportFailed = -1, kImported = 0, kAccountExists = 1 };
  // The account whose data lie in the folder. `email`: its address, or that of the account in its way.
  static void DoImport(const std::string& folder, std::function<void(int result, const std::string& email)> done);

  // With delete_data false the account is only deactivated. One that is not there is removed.
  static void DoRemove(int64_t account_id, bool delete_data, std::function<void(bool removed)> done);
  static void DoRemoveDeactive(int64_t account_id);  // deletes one that was deactivated or not loaded
};

}  // namespace qx
