#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "entity/signature.h"

// The bodies of the commands to the cloud, by their cloud::CommandKind. A logout has none, and the settings are written
// by who collects them.
namespace xqp::cloud {

using Texts = std::vector<std::string>;

// Of the cloud account.
std::string BuildMobileBody(const std::string& mobile);  // kSendSms
std::string BuildMobileVerifyBody(const std::string& mobile, const std::string& code, const Texts& emails);
std::string BuildThirdLoginBody(bool is_encrypt, const std::string& openid, const std::string& access_token,
                                const std::string& state);
std::string BuildBindAccountBody(const std::string& account, int32_t bind_type, bool force, const std::string& device,
                                 const std::string& old_mobile);
std::string BuildStateBody(const std::string& state);  // kUnbind
std::string BuildRelateEmailsBody(const Texts& add, const Texts& remove);
std::string BuildBindRebuildBody(const std::string& account, const std::string& device);
std::string BuildMobileAuthBody(const std::string& email, const std::string& mobile, int32_t auth_type,
                                const std::string& muid, const std::string& device);    // kSendAuthMail
std::string BuildVerifyCodeBody(const std::string& verify_code);                        // kCheckAuthStatus
std::string BuildMobileEmailBody(const std::string& mobile, const std::string& email);  // kRetrieveAccount

// Of mail groups. `address` is that of the group, `email` that of who asks.
std::string BuildCreateQunBody(const std::string& address, const std::string& name, const std::string& avatar,
                               const std::string& creator_uid, const std::string& creator_name,
                               const std::string& device, bool auth);
std::string BuildQunEmailBody(const std::string& address, const std::string& avatar,
                              const std::string& email);  // kCreateInviteUrl, kDropGroup
std::string BuildQunSendInviteBody(const std::string& address, const std::string& avatar, const std::string& email,
                                   const std::string& name, const std::map<std::string, std::string>& invitees);
std::string BuildQunAddressEmailBody(const std::string& address, const std::string& email);  // kLeaveGroup
std::string BuildQunProfileBody(const std::string& address, const std::string& avatar, const std::string& name,
                                const std::string& email);
std::string BuildQunMemberNameBody(const std::string& address, const std::string& member_name,
                                   const std::string& member_email, const std::string& email);
std::string BuildQunTransferOwnerBody(const std::string& address, const std::string& avatar,
                                      const std::string& new_owner, const std::string& new_owner_name,
                                      const std::string& email);
std::string BuildQunRemoveMemberBody(const std::string& address, const std::string& avatar, const std::string& member,
                                     const std::string& email);
std::string BuildQunApplyBody(const std::string& address, const std::string& applicant,
                              const std::string& applicant_name, const std::string& reason);
std::string BuildQunInviteBody(const std::string& email, const std::string& name, const std::string& invitee,
                               const std::string& invitee_name);
std::string BuildGetGroupsBody(const Texts& emails, const std::map<std::string, std::string>& tags, bool force);
std::string BuildQunAuthBody(const std::string& address, const std::string& email, bool auth);

// Of signatures and templates.
std::string BuildSignatureContentBody(const entity::CloudRow& signature);
std::string BuildSignatureIdsBody(const Texts& ids);  // kDeleteSignatures, kFetchSignatures
std::string BuildMailTemplateBody(const entity::CloudRow& mail_template);
std::string BuildTemplateIdsBody(const Texts& ids);  // kDeleteTemplates, kFetchTemplates
std::string BuildCtagBody(const std::string& ctag);  // kListSignatures, kListTemplates

}  // namespace xqp::cloud
