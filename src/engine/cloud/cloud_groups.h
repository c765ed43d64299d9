#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "model/cache/cloud_settings_requester.h"
#include "shared/json.h"

namespace qx {

// Both send what has changed of the settings to the cloud account, group by group, and take over what comes from there.
// How each group stands is kept by cache::AppCloudCache and cache::AccountCloudCache. UI thread.

class AppCloudGroups {
 public:
  static void RequestDownloads(CloudSettingsRequester* requester);  // of what has not been changed here
  static void RequestChanged(CloudSettingsRequester* requester);    // of the rest, to join both before it is sent
  static void UploadChanges(CloudSettingsRequester* requester);
  static void ApplyHotkeys(const shared::Json& settings, const std::string& tag);
};

// Hears of mail rules that were deleted on one computer only, and are switched off now. The windows set it.
std::function<void(int64_t account)>& GetReturnedRulesHook();

// Of one account that is there; `item` is a cache::AccountCloudCache::Item.
class AccountCloudGroups {
 public:
  explicit AccountCloudGroups(int64_t account) : account_(account) {}

  void RequestDownloads(CloudSettingsRequester* requester) const;  // as above
  void RequestChanged(CloudSettingsRequester* requester) const;
  void UploadChanges(CloudSettingsRequester* requester) const;
  // The two groups of rules, changed or not.
  void RequestRuleDownloads(CloudSettingsRequester* requester) const;
  void UploadRules(CloudSettingsRequester* requester) const;
  // What came from the cloud, with its tag. `settings` null: the group is not set there.
  void Apply(int item, const shared::Json& settings, const std::string& tag) const;
  // The cloud may have told what the user wants of them before their server has told of the folders.
  void ApplyToNewFolders(const std::vector<std::string>& ids) const;

 private:
  const int64_t account_;
};

}  // namespace qx
