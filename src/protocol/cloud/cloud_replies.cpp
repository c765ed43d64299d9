#include "protocol/cloud/cloud_replies.h"

namespace xqp::cloud {
namespace {

constexpr int32_t kInStep = 1;

const Json& FindData(const Json& body) {
  static const Json none;
  const Json* const data = body.Find("data");
  return data ? *data : none;
}

template <class T>
bool ReadData(const Json& body, const char* key, T* value) {
  FindData(body).Get(key, value);
  return body.IsObject();
}

std::map<std::string, bool> ParseExistResult(const Json* emails) {
  std::map<std::string, bool> results;
  if (!emails) return results;
  for (const auto& [address, result] : emails->members()) {
    bool done = false, exists = false;
    if (result.Get("optRes", &done) && result.Get("isExist", &exists)) results[address] = done;
  }
  return results;
}

QunMember ParseQunMember(const Json& member) {
  QunMember read;
  member.Get("name", &read.name);
  member.Get("email", &read.email);
  read.uses_product = member.Get("qx", 0) == 1;
  return read;
}

QunInfo ParseQunInfo(const Json& group) {
  QunInfo read;
  group.Get("name", &read.name);
  group.Get("address", &read.address);
  group.Get("owner_uid", &read.owner_uid);
  group.Get("owner_name", &read.owner_name);
  group.Get("syncTag", &read.sync_tag);
  group.Get("quota", &read.quota);
  read.auth = group.Get("auth", 0) != 0;
  if (const Json* const members = group.Find("member")) {
    for (const Json& member : members->items()) {
      if (!member.IsObject()) continue;
      const QunMember one = ParseQunMember(member);
      read.members.insert_or_assign(one.email, one);
    }
  }
  return read;
}

bool ReadList(const Json& body, const char* list, const char* id, DataList* result) {
  const Json& data = FindData(body);
  if (!data.Get("ctag", &result->ctag)) return false;
  const Json* const items = data.Find(list);
  if (!items || !items->IsArray()) return true;
  result->etags.emplace();
  for (const Json& item : items->items()) {
    if (const std::string uid = item.Get(id, std::string()); !uid.empty()) item.Get("etag", &(*result->etags)[uid]);
  }
  return true;
}

bool ReadRows(const Json& body, const char* list, const char* id, const char* meta, const char* content,
              std::vector<entity::CloudRow>* rows) {
  const Json* const items = FindData(body).Find(list);
  if (!items || !items->IsArray()) return false;
  for (const Json& item : items->items()) {
    entity::CloudRow row = {.Status = kInStep};
    item.Get("etag", &row.Etag);
    item.Get(meta, &row.Meta);
    if (item.Get(id, &row.UID) && item.Get(content, &row.Content)) rows->push_back(row);
  }
  return true;
}

}  // namespace

bool ParseSyncTagMuidResult(const Json& body, SyncTagMuid* result) {
  ReadData(body, "syncTag", &result->sync_tag);
  return ReadData(body, "muid", &result->muid);
}

bool ParseVerifyResult(const Json& body, bool* verified) {
  return ReadData(body, "verify", verified);
}

bool ParseVerifyCodeResult(const Json& body, std::string* verify_code) {
  return ReadData(body, "verifyCode", verify_code);
}

bool ParseInviteUrlResult(const Json& body, std::string* url) {
  return ReadData(body, "invite_url", url);
}

bool ParseBindStepResult(const Json& body, BindStep* result) {
  ReadData(body, "bindStep", &result->bind_step);
  ReadData(body, "muid", &result->muid);
  return ReadData(body, "relateEmails", &result->relate_emails);
}

bool ParseBindUserInfoResult(const Json& body, BindUserInfo* result) {
  if (const Json* const user = FindData(body).Find("userInfo")) {
    user->Get("nickname", &result->nickname);
    user->Get("avatarUrl", &result->avatar_url);
    user->Get("openid", &result->openid);
  }
  return ReadData(body, "bindStep", &result->bind_step);
}

bool ParseRelateEmailsResult(const Json& body, RelateEmails* result) {
  const Json& data = FindData(body);
  if (!data.IsObject()) return false;
  data.Get("syncTag", &result->sync_tag);
  result->added = ParseExistResult(data.Find("addEmails"));
  result->deleted = ParseExistResult(data.Find("delEmails"));
  return true;
}

bool ParseCloudSettingsResult(const Json& group, CloudSettings* result) {
  constexpr int kLoginTypes = 4;
  group.Get("syncTag", &result->sync_tag);
  const Json* const logins = group.FindPath("settings.loginTypes");
  const Json* const emails = group.FindPath("settings.relateEmails");
  if (logins && logins->IsObject()) result->logins.clear();
  for (int type = 1; type <= kLoginTypes && logins; ++type) {
    const Json* const login = logins->Find(std::to_string(type));
    if (!login) continue;
    login->Get("openid", &result->logins[type].openid);
    login->Get("nickname", &result->logins[type].nickname);
  }
  if (emails && emails->IsArray()) emails->Read(&result->relate_emails);
  std::erase(result->relate_emails, "");
  return group.IsObject();
}

bool ParseGroupResult(const Json& body, std::vector<QunInfo>* groups) {
  const Json* const found = FindData(body).Find("group");
  if (!found || !found->IsArray()) return false;
  for (const Json& group : found->items()) {
    if (group.IsObject()) groups->push_back(ParseQunInfo(group));
  }
  return true;
}

bool ParseOptFailedResult(const Json& body, std::vector<std::string>* failed) {
  return FindData(body).Get("optFailed", failed);
}

bool ParseEtagResult(const Json& body, bool* done, std::string* etag) {
  ReadData(body, "optRes", done);
  return ReadData(body, "etag", etag);
}

bool ParseTemplateListResult(const Json& body, DataList* list) {
  return ReadList(body, "tUuids", "tUuid", list);
}

bool ParseSignatureListResult(const Json& body, DataList* list) {
  return ReadList(body, "sIds", "sId", list);
}

bool ParseTemplateUpdateResult(const Json& body, std::vector<entity::CloudRow>* rows) {
  return ReadRows(body, "tUuids", "tUuid", "tMeta", "tContent", rows);
}

bool ParseSignatureUpdateResult(const Json& body, std::vector<entity::CloudRow>* rows) {
  return ReadRows(body, "sIds", "sId", "", "sContent", rows);
}

}  // namespace xqp::cloud
