#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "entity/account.h"
#include "model/cache/cloud_sync_state.h"

namespace cache {

// How each group of an account's settings stands to its copy in the cloud account. engine/cloud/ sends and applies
// them.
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
  static const char* GetName(int item);

  void SetAccount(entity::AccountKey account) { account_ = account; }

  CloudSyncState* FindState(int item);  // null: there is no such item
  void Save() const;                    // after a change of a state
  void MarkChanged(int item);
  std::string GetSyncTag(int item) const;  // "": never synchronised
  // What was sent is there, under this tag.
  void SetTag(int item, const std::string& tag);

  // The mail account comes back. Its login to the cloud begins anew, unless it still belongs to the cloud account that
  // it has been in; the templates keep their state.
  void Reset();
  void ForgetCopies();                      // after a logout from the cloud account
  void LoseCopies();                        // its address has left the cloud account
  void ForgetRules();                       // another one comes, which has never had them
  void Deserialize(std::string_view json);  // as stored under "CloudSyncData"

 private:
  entity::AccountKey account_;
  std::array<CloudSyncState, kItemCount> items_;
};

}  // namespace cache
