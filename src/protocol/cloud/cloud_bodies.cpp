#include "protocol/cloud/cloud_bodies.h"

namespace xqp::cloud {
namespace {

using shared::Json;
using shared::JsonWrite;
using Object = Json::Object;

// One object for each entry, because addresses hold dots.
Json MakePairs(const std::map<std::string, std::string>& entries) {
  Json pairs = Json::MakeArray();
  for (const auto& [key, value] : entries) pairs.Add(Object{{key, value}});
  return pairs;
}

Object WithoutEmpty(Object members) {
  std::erase_if(members, [](const auto& member) {
    return member.second.IsArray() ? member.second.items().empty() : member.second == Json("");
  });
  return members;
}

}  // namespace

std::string BuildMobileBody(const std::string& mobile) {
  return JsonWrite(Object{{"mobile", mobile}});
}

std::string BuildMobileVerifyBody(const std::string& mobile, const std::string& code, const Texts& emails) {
  return JsonWrite(Object{{"mobile", mobile}, {"vCode", code}, {"emails", emails}});
}

std::string BuildThirdLoginBody(bool is_encrypt, const std::string& openid, const std::string& access_token,
                                const std::string& state) {
  Object members = WithoutEmpty({{"openid", openid}, {"state", state}});
  members.insert({{"isEncrypt", is_encrypt}, {"accessToken", access_token}});
  return JsonWrite(members);
}

std::string BuildBindAccountBody(const std::string& account, int32_t bind_type, bool force, const std::string& device,
                                 const std::string& old_mobile) {
  Object members = WithoutEmpty({{"oldMobile", old_mobile}});
  members.insert({{"bindAccount", account}, {"bindType", bind_type}, {"forceBind", force}, {"devInfo", device}});
  return JsonWrite(members);
}

std::string BuildStateBody(const std::string& state) {
  return JsonWrite(Object{{"state", state}});
}

std::string BuildRelateEmailsBody(const Texts& add, const Texts& remove) {
  return JsonWrite(WithoutEmpty({{"addEmails", add}, {"delEmails", remove}}));
}

std::string BuildBindRebuildBody(const std::string& account, const std::string& device) {
  return JsonWrite(Object{{"bindAccount", account}, {"devInfo", device}});
}

std::string BuildMobileAuthBody(const std::string& email, const std::string& mobile, int32_t auth_type,
                                const std::string& muid, const std::string& device) {
  return JsonWrite(
      Object{{"email", email}, {"mobile", mobile}, {"authType", auth_type}, {"muid", muid}, {"devInfo", device}});
}

std::string BuildVerifyCodeBody(const std::string& verify_code) {
  return JsonWrite(Object{{"verifyCode", verify_code}});
}

std::string BuildMobileEmailBody(const std::string& mobile, const std::string& email) {
  return JsonWrite(Object{{"mobile", mobile}, {"email", email}});
}

std::string BuildCreateQunBody(const std::string& address, const std::string& name, const std::string& avatar,
                               const std::string& creator_uid, const std::string& creator_name,
                               const std::string& device, bool auth) {
  return JsonWrite(Object{{"address", address},
                          {"name", name},
                          {"avatar", avatar},
                          {"creator_uid", creator_uid},
                          {"creator_name", creator_name},
                          {"devinfo", device},
                          {"auth", auth}});
}

std::string BuildQunEmailBody(const std::string& address, const std::string& avatar, const std::string& email) {
  return JsonWrite(Object{{"address", address}, {"avatar", avatar}, {"email", email}});
}

std::string BuildQunSendInviteBody(const std::string& address, const std::string& avatar, const std::string& email,
                                   const std::string& name, const std::map<std::string, std::string>& invitees) {
  return JsonWrite(Object{
      {"address", address}, {"avatar", avatar}, {"email", email}, {"name", name}, {"invitee", MakePairs(invitees)}});
}

std::string BuildQunAddressEmailBody(const std::string& address, const std::string& email) {
  return JsonWrite(Object{{"address", address}, {"email", email}});
}

std::string BuildQunProfileBody(const std::string& address, const std::string& avatar, const std::string& name,
                                const std::string& email) {
  return JsonWrite(Object{{"address", address}, {"avatar", avatar}, {"name", name}, {"email", email}});
}

std::string BuildQunMemberNameBody(const std::string& address, const std::string& member_name,
                                   const std::string& member_email, const std::string& email) {
  return JsonWrite(
      Object{{"address", address}, {"member_name", member_name}, {"member_email", member_email}, {"email", email}});
}

std::string BuildQunTransferOwnerBody(const std::string& address, const std::string& avatar,
                                      const std::string& new_owner, const std::string& new_owner_name,
                                      const std::string& email) {
  return JsonWrite(Object{{"address", address},
                          {"avatar", avatar},
                          {"new_owner", new_owner},
                          {"new_owner_name", new_owner_name},
                          {"email", email}});
}

std::string BuildQunRemoveMemberBody(const std::string& address, const std::string& avatar, const std::string& member,
                                     const std::string& email) {
  return JsonWrite(Object{{"address", address}, {"avatar", avatar}, {"remove_member", member}, {"email", email}});
}

std::string BuildQunApplyBody(const std::string& address, const std::string& applicant,
                              const std::string& applicant_name, const std::string& reason) {
  return JsonWrite(Object{
      {"address", address}, {"applicant_email", applicant}, {"applicant_name", applicant_name}, {"reason", reason}});
}

std::string BuildQunInviteBody(const std::string& email, const std::string& name, const std::string& invitee,
                               const std::string& invitee_name) {
  return JsonWrite(
      Object{{"op_email", email}, {"op_name", name}, {"invitee_email", invitee}, {"invitee_name", invitee_name}});
}

std::string BuildGetGroupsBody(const Texts& emails, const std::map<std::string, std::string>& tags, bool force) {
  Object members = {{"emails", emails}};
  if (force) {
    members.emplace("force", true);
  } else {
    members.emplace("groups", MakePairs(tags));
  }
  return JsonWrite(members);
}

std::string BuildQunAuthBody(const std::string& address, const std::string& email, bool auth) {
  return JsonWrite(Object{{"address", address}, {"op_email", email}, {"auth", auth}});
}

std::string BuildSignatureContentBody(const entity::CloudRow& signature) {
  return JsonWrite(Object{{"sId", signature.UID}, {"sContent", signature.Content}});
}

std::string BuildSignatureIdsBody(const Texts& ids) {
  return JsonWrite(Object{{"sIds", ids}});
}

std::string BuildMailTemplateBody(const entity::CloudRow& mail_template) {
  return JsonWrite(
      Object{{"tUuid", mail_template.UID}, {"tMeta", mail_template.Meta}, {"tContent", mail_template.Content}});
}

std::string BuildTemplateIdsBody(const Texts& ids) {
  return JsonWrite(Object{{"tUuids", ids}});
}

std::string BuildCtagBody(const std::string& ctag) {
  return JsonWrite(WithoutEmpty({{"ctag", ctag}}));
}

}  // namespace xqp::cloud
