#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "entity/signature.h"

// What the cloud answers to a command that it did not refuse. False: it is not that answer. Missing members leave the
// record as it was.
namespace xqp::cloud {

using shared::Json;

struct SyncTagMuid {
  std::string sync_tag, muid;
};
bool ParseSyncTagMuidResult(const Json& body, SyncTagMuid* result);
bool ParseVerifyResult(const Json& body, bool* verified);
bool ParseVerifyCodeResult(const Json& body, std::string* verify_code);
bool ParseInviteUrlResult(const Json& body, std::string* url);

struct BindStep {
  int32_t bind_step = 0;
  std::string muid;
  std::vector<std::string> relate_emails;
};
bool ParseBindStepResult(const Json& body, BindStep* result);

struct BindUserInfo {
  int32_t bind_step = 0;
  std::string nickname, avatar_url, openid;
};
bool ParseBindUserInfoResult(const Json& body, BindUserInfo* result);

struct RelateEmails {
  std::string sync_tag;
  std::map<std::string, bool> added, deleted;  // whether it was done
};
bool ParseRelateEmailsResult(const Json& body, RelateEmails* result);

struct CloudSettings {
  struct Login {
    std::string openid, nickname;
  };
  std::string sync_tag;
  std::map<int, Login> logins;  // by the numbers of cache::CloudInfo
  std::vector<std::string> relate_emails;
};
bool ParseCloudSettingsResult(const Json& group, CloudSettings* result);  // the group "cloudInfo"

struct QunMember {
  std::string email, name;
  bool uses_product = false;
};
struct QunInfo {
  std::string address, name, owner_uid, owner_name, sync_tag;
  int32_t quota = 3;
  bool auth = false;                         // who joins must be let in
  std::map<std::string, QunMember> members;  // by address
};
bool ParseGroupResult(const Json& body, std::vector<QunInfo>* groups);

// Signatures and templates. The rows are in step with the cloud.
struct DataList {
  std::string ctag;
  std::optional<std::map<std::string, std::string>> etags;  // by id; none: the answer tells nothing of the items
};
bool ParseOptFailedResult(const Json& body, std::vector<std::string>* failed);
bool ParseEtagResult(const Json& body, bool* done, std::string* etag);
bool ParseTemplateListResult(const Json& body, DataList* list);
bool ParseSignatureListResult(const Json& body, DataList* list);
bool ParseTemplateUpdateResult(const Json& body, std::vector<entity::CloudRow>* rows);
bool ParseSignatureUpdateResult(const Json& body, std::vector<entity::CloudRow>* rows);

}  // namespace xqp::cloud
