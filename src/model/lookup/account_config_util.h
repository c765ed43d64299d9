#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace storage {

// What follows a change made by the user. A setting that came from the cloud passes none.
struct FollowUps {
  bool mark_cloud = false;  // the group's state in cache::AccountCloudCache
  bool notify = false;      // the observers
};

// Each changes the cached account record and the stored value. Nothing happens for an account that is gone. UI thread.
class AccountConfigUtil {
 public:
  // stored: false when the disk is full, or the like; the account has its old name again then.
  static void UpdateAccountName(int64_t account, const std::string& name, FollowUps then = {},
                                std::function<void(bool stored)> stored = {});
  static void UpdateCloudRules(int64_t account, const std::string& json);  // for qx::FilterManager
  // Not of webmail. stored: false when the disk is full, or the like; then it is written with the next settings.
  static void UpdateCloudSenderName(int64_t account, const std::string& name, FollowUps then = {},
                                    std::function<void(bool stored)> stored = {});
  static void UpdateSignatureInfo(int64_t account, const std::string& signature_id, FollowUps then = {});
  static void UpdateMailTemplates(int64_t account, const std::string& write, const std::string& reply,
                                  const std::string& forward, FollowUps then = {});
  static void UpdateMailManageRules(int64_t account);  // from the manage-rules cache
};

}  // namespace storage
