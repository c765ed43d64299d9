#include "engine/cloud/qun_service.h"

#include <algorithm>

#include "engine/cloud/cloud_service.h"
#include "protocol/channel/session_manager.h"
#include "protocol/cloud/cloud_bodies.h"
#include "protocol/cloud/token_registry.h"
#include "shared/service_settings.h"
#include "shared/thread_manager.h"

namespace qx {
namespace {

using shared::ErrorPtr;
using shared::Json;

ErrorPtr NameQunError(const ErrorPtr& error) {
  if (!error || error->domain != cloud::kCloudErrorDomain) return error;
  return shared::MakeNetError(error->code, QunService::kErrorDomain, error->description);
}

// `needed`: texts without which there is nothing to ask.
void Ask(cloud::CommandKind kind, std::initializer_list<std::string_view> needed, std::string body,
         std::function<void(const ErrorPtr& error, const Json& answer)> done) {
  if (std::ranges::any_of(needed, &std::string_view::empty)) {
    const ErrorPtr error = shared::MakeLogicError(0, "QunService", "An address is missing.");
    shared::PostTaskToMain([=, done = std::move(done)] { done(error, Json()); });
    return;
  }
  protocol::TokenRegistry::GetInstance()->GetQunService()->CreateCommand(kind).Execute(
      std::move(body), [done = std::move(done)](const cloud::CloudCommandResult& result) {
        done(NameQunError(result.error), result.body);
      });
}

auto ForDone(DoneCallback done) {
  return [done = std::move(done)](const ErrorPtr& error, const Json&) { done(error); };
}

auto ForLink(QunService::TextCallback done) {
  return [done = std::move(done)](const ErrorPtr& error, const Json& answer) {
    std::string link;
    const bool read = error || xqp::cloud::ParseInviteUrlResult(answer, &link);
    done(read ? error : shared::MakeNetError(cloud::kUnknownCloudError, QunService::kErrorDomain, "No link came."),
         link);
  };
}

}  // namespace

bool HasMailQuns() {
  return xqp::HasChannelServices() && !shared::GetServiceTexts("group_domains").empty();
}

bool QunService::IsRefusal(const ErrorPtr& error, uint32_t code) {
  return error && error->domain == kErrorDomain && error->code == code;
}

bool QunService::IsOutOfDate(const ErrorPtr& error) {
  return error && error->domain == kErrorDomain && error->code <= kQunHasChanged;
}

void QunService::CreateQun(const NewQun& qun, TextCallback invite_url) {
  Ask(cloud::kCreateGroup, {qun.address, qun.creator},
      xqp::cloud::BuildCreateQunBody(qun.address, qun.name, qun.avatar, qun.creator, qun.creator_name,
                                     GetDeviceInfoJson(), qun.auth),
      [done = std::move(invite_url)](const ErrorPtr& error, const Json& answer) {
        std::string link;  // without one the group is there all the same
        if (!error) xqp::cloud::ParseInviteUrlResult(answer, &link);
        done(error, link);
      });
}

void QunService::DropQun(const std::string& address, const std::string& avatar, const std::string& email,
                         DoneCallback done) {
  Ask(cloud::kDropGroup, {address, email}, xqp::cloud::BuildQunEmailBody(address, avatar, email),
      ForDone(std::move(done)));
}

void QunService::LeaveQun(const std::string& address, const std::string& email, DoneCallback done) {
  Ask(cloud::kLeaveGroup, {address, email}, xqp::cloud::BuildQunAddressEmailBody(address, email),
      ForDone(std::move(done)));
}

void QunService::ListQuns(const std::vector<std::string>& emails, const std::map<std::string, std::string>& tags,
                          bool force, ListCallback callback) {
  Ask(cloud::kGetGroups, {}, xqp::cloud::BuildGetGroupsBody(emails, tags, force),
      [callback = std::move(callback)](const ErrorPtr& error, const Json& answer) {
        std::vector<xqp::cloud::QunInfo> groups;
        const bool read = error || xqp::cloud::ParseGroupResult(answer, &groups);
        callback(read ? error : shared::MakeNetError(cloud::kUnknownCloudError, kErrorDomain, "No list came."), groups);
      });
}

void QunService::UpdateInfo(const std::string& address, const std::string& avatar, const std::string& name,
                            const std::string& email, DoneCallback done) {
  Ask(cloud::kUpdateGroupInfo, {address, email}, xqp::cloud::BuildQunProfileBody(address, avatar, name, email),
      ForDone(std::move(done)));
}

void QunService::UpdateAuth(const std::string& address, const std::string& email, bool auth, DoneCallback done) {
  Ask(cloud::kUpdateGroupAuth, {address, email}, xqp::cloud::BuildQunAuthBody(address, email, auth),
      ForDone(std::move(done)));
}

void QunService::UpdateMemberName(const std::string& address, const std::string& name, const std::string& member,
                                  const std::string& email, DoneCallback done) {
  Ask(cloud::kUpdateMemberInfo, {address, member, email},
      xqp::cloud::BuildQunMemberNameBody(address, name, member, email), ForDone(std::move(done)));
}

void QunService::RemoveMember(const std::string& address, const std::string& avatar, const std::string& member,
                              const std::string& email, DoneCallback done) {
  Ask(cloud::kRemoveMember, {address, member, email},
      xqp::cloud::BuildQunRemoveMemberBody(address, avatar, member, email), ForDone(std::move(done)));
}

void QunService::TransferOwner(const std::string& address, const std::string& avatar, const std::string& new_owner,
                               const std::string& new_owner_name, const std::string& email, DoneCallback done) {
  Ask(cloud::kTransferGroup, {address, new_owner, email},
      xqp::cloud::BuildQunTransferOwnerBody(address, avatar, new_owner, new_owner_name, email),
      ForDone(std::move(done)));
}

void QunService::JoinQun(const std::string& address, const std::string& avatar, const std::string& owner,
                         TextCallback link) {
  Ask(cloud::kCreateInviteUrl, {address, owner}, xqp::cloud::BuildQunEmailBody(address, avatar, owner),
      ForLink(std::move(link)));
}

void QunService::AddMember(const std::string& address, const std::string& avatar, const std::string& email,
                           const std::string& name, const std::map<std::string, std::string>& invitees,
                           DoneCallback done) {
  Ask(cloud::kSendInviteMail, {address, email, invitees.empty() ? "" : invitees.begin()->first},
      xqp::cloud::BuildQunSendInviteBody(address, avatar, email, name, invitees), ForDone(std::move(done)));
}

void QunService::InviteMembers(const std::string& email, const std::string& name, const std::string& invitee,
                               const std::string& invitee_name, DoneCallback done) {
  Ask(cloud::kInvite, {email, invitee}, xqp::cloud::BuildQunInviteBody(email, name, invitee, invitee_name),
      ForDone(std::move(done)));
}

void QunService::ApplyJoinQun(const std::string& address, const std::string& applicant,
                              const std::string& applicant_name, const std::string& reason, DoneCallback done) {
  Ask(cloud::kApplyFor, {address, applicant}, xqp::cloud::BuildQunApplyBody(address, applicant, applicant_name, reason),
      ForDone(std::move(done)));
}

}  // namespace qx
