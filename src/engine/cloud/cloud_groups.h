#pragma once

// cache::AppCloudCache and AccountCloudCache know which groups of settings must travel to or from the cloud account;
// each is written and applied here.

#include <cstdint>
#include <string>

#include "model/cache/cloud_settings_requester.h"
#include "shared/json.h"

namespace qx {

// Send what has changed of the settings to the cloud account, and take over what comes from there. How each group
// stands is kept by cache::AppCloudCache and cache::AccountCloudCache. UI thread.

class AppCloudGroups {
 public:
  static void RequestDownloads(CloudSettingsRequester* requester);
  static void UploadChanges(CloudSettingsRequester* requester);
  static void ApplyHotkeys(const shared::Json& settings, const std::string& tag);
};

// Of one account that is there; `item` is a cache::AccountCloudCache::Item.
class AccountCloudGroups {
 public:
  explicit AccountCloudGroups(int64_t account) : account_(account) {}

  void RequestDownloads(CloudSettingsRequester* requester) const;
  void UploadChanges(CloudSettingsRequester* requester) const;
  // The two groups of rules are asked for and sent apart from the rest, because they settle conflicts by themselves.
  void RequestRuleDownloads(CloudSettingsRequester* requester) const;
  void UploadRules(CloudSettingsRequester* requester) const;
  // What came from the cloud, with its tag. `settings` null: the group is not set there.
  void Apply(int item, const shared::Json& settings, const std::string& tag) const;

 private:
  void ApplyClassifyRules(const shared::Json& settings, const std::string& tag) const;
  void ApplyManageRules(const shared::Json& settings, const std::string& tag) const;
  // True: the server's rules replace those here.
  bool SettleRules(int item, size_t local_count, size_t server_count, const std::string& tag) const;

  const int64_t account_;
};

}  // namespace qx
