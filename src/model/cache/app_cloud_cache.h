#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "entity/settings.h"
#include "model/cache/cloud_sync_state.h"
#include "shared/json.h"

namespace cache {

// An account of another service that leads into the cloud account.
struct CloudBinding {
  enum Kind { kMobile = 1, kWeixin, kQQ, kWeibo };
  std::string openid, nickname, avatar_url;
};

// The cloud account as its server describes it.
struct CloudInfo {
  std::string cloud_id, cloud_token, sync_tag;
  std::map<int, CloudBinding> bindings;  // by CloudBinding::Kind
  std::vector<std::string> relate_emails;
  // Those that come (true) or go (false), of which it could not be told yet; or a word for what they wait for.
  shared::Json::Object untold_emails;
  std::string former_account;  // of the login before this one; "": none, or not known
};

struct CloudProfile {
  std::string avatar_url, nickname, company, department, career;
};

// The user's cloud account, kept in the application's settings.
class AppCloudCache {
 public:
  enum Group { kCloudInfo, kHotkeys, kProfile };
  enum ProfileField { kAvatarUrl = 1, kNickname = 2, kCompany = 4, kDepartment = 8, kCareer = 16 };

  std::string GetSyncTag(int group) const;
  CloudSyncState* hotkeys_sync() { return &hotkeys_sync_; }
  CloudSyncState* profile_sync() { return &profile_sync_; }

  const std::string& GetCloudToken() const { return info_.cloud_token; }
  void SetCloudToken(const std::string& token);
  const std::string& GetCloudId() const { return info_.cloud_id; }
  void SetCloudId(const std::string& id);
  // Whether the user was logged in to this account the last time, too: then what was agreed on with it still counts.
  bool IsFormerAccount(const std::string& id) const;
  bool IsFormerAccount() const { return IsFormerAccount(info_.cloud_id); }
  bool IsOtherAccount(const std::string& id) const;  // neither: it is not known
  void Clear();  // after the logout. Only that hotkeys were changed and still have to go to an account stays known

  void ApplyCloudInfo(const CloudInfo& info);  // without id and token
  void SaveHotkeys() const;                    // after a change of their state
  void SetHotkeysTag(const std::string& tag);
  void MarkHotkeysChanged();
  void ApplyProfile(const shared::Json& settings, const std::string& tag);
  shared::Json WriteProfile() const;
  void SetProfileTag(const std::string& tag);
  const CloudProfile& GetProfile() const { return profile_; }
  const std::string& GetAvatarUrl() const { return profile_.avatar_url; }
  void SetProfile(const CloudProfile& profile);
  void SetProfileField(int field, const std::string& value);
  void SaveProfile() const;

  // Where the contacts of the cloud account are synchronised. Never null.
  std::shared_ptr<const entity::ContactConfig> GetContactSettings();
  void SetContactSettings(std::shared_ptr<const entity::ContactConfig> settings);  // null: none any more

  bool HasAnyBinding() const { return CountBindings() > 0; }  // the user is logged in
  int CountBindings() const;
  bool IsBound(int kind) const;
  CloudBinding GetBinding(int kind) const;
  void SetBinding(int kind, const CloudBinding& binding);
  void ClearBinding(int kind);

  // Addresses of the user that belong to the cloud account.
  const std::vector<std::string>& GetRelateEmails() const { return info_.relate_emails; }
  std::string FindRelateEmail(const std::string& address) const;  // its spelling there, else the address itself
  bool IsRelated(const std::string& address) const;
  void AddRelateEmails(const std::vector<std::string>& emails);
  void RemoveRelateEmails(const std::vector<std::string>& emails);
  void SetRelateEmails(const std::vector<std::string>& emails);
  // Changes of them that still have to go there.
  const shared::Json::Object& GetUntoldEmails() const { return info_.untold_emails; }
  void AddUntoldEmails(const std::vector<std::string>& emails, bool come);
  // It was told that they go, and its answer was lost. Another computer may have them back by the time that it is asked
  // again, so they wait for the next list from there: one that is new tells what has become of them.
  void AddDoubtfulEmails(const std::vector<std::string>& emails);
  bool SettleDoubtfulEmails(bool list_is_new);  // false: nothing has to be told again
  // Another computer has taken it away, and the user is asked whether it goes here, too. Until he has answered, which
  // tells the cloud account, he is asked again.
  void AddAskedEmail(const std::string& email);
  std::vector<std::string> GetAskedEmails() const;
  void RemoveUntoldEmails(const std::vector<std::string>& emails);

  void Load();  // from the application's settings

 private:
  void DeserializeCloudInfo(std::string_view stored);
  void DeserializeHotkey(std::string_view json);
  void DeserializeProfile(std::string_view json);
  void DeserializeContactSettings(std::string_view json);
  void SaveCloudInfo() const;
  void SetUntoldEmails(const std::vector<std::string>& emails, const shared::Json& change);
  std::vector<std::string> FindUntoldEmails(const shared::Json& change) const;

  CloudSyncState hotkeys_sync_, profile_sync_;
  CloudProfile profile_;
  std::shared_ptr<const entity::ContactConfig> contact_settings_;
  CloudInfo info_;
};

}  // namespace cache
