#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "entity/account.h"
#include "quorvane/cache/cloud_sync_state.h"
#include "shared/json.h"

namespace cache {

// How each group of an account's settings stands to its copy in the cloud account, and what becomes of a copy that
// arrives.
class AccountCloudCache {
 public:
  enum Item {
    kProfiles,
    kNoticeFolders,
    kImapMapping,
    kClassifyRules,
    kSenderName,
    kSignature,
    kManageRules,
    kMailTemplate,
    kItemCount
  };

  void SetAccount(entity::AccountKey account) { account_ = account; }

  // The two groups of rules are asked for and sent apart from the rest, because they settle conflicts by themselves.
  void RequestDownloads(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester) const;
  void UploadChanges(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester);
  void RequestRuleDownloads(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester) const;
  void UploadRules(const entity::AccountMeta& account, qx::CloudSettingsRequester* requester);

  void MarkChanged(int item);
  std::string GetSyncTag(int item) const;  // "": never synchronised
  // What came from the cloud, with its tag. `settings` null: the group is not set there.
  void Apply(int item, const shared::Json& settings, const std::string& tag);
  // What was sent is there, under this tag.
  void SetTag(int item, const std::string& tag);

  void Reset();                 // the account's login to the cloud begins anew; the templates keep their state
  void ResetAll() { Reset(); }  // the cloud account is gone
  void Deserialize(std::string_view json);  // as stored under "CloudSyncData"

 private:
  void ApplyClassifyRules(const shared::Json& settings, const std::string& tag);
  void ApplyManageRules(const shared::Json& settings, const std::string& tag);
  // True: the server's rules replace those here.
  bool SettleRules(int item, size_t local_count, size_t server_count, const std::string& tag);
  void Save() const;

  entity::AccountKey account_;
  std::array<CloudSyncState, kItemCount> items_;
};

}  // namespace cache
