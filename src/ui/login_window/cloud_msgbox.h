#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/window/events.h"

namespace ui {

// What the user is asked about his cloud account.
class CloudMsgbox {
 public:
  // Addresses have gone from it. Of accounts that are still here he says whether they go, too. The list is for the log.
  static void CheckCloudEmails(const std::vector<std::string>& removed);
  static void TellReturnedRules(int64_t account);                                      // see qx::GetReturnedRulesHook
  static void QueryLogout(platform::WindowId owner, std::function<void()> done = {});  // after the logout
};

}  // namespace ui
