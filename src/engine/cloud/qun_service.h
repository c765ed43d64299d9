#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "model/lookup/flow_types.h"
#include "protocol/cloud/cloud_replies.h"

namespace qx {

// What the cloud's service of mail groups is asked. Each call is one command, answered once; nothing changes here,
// which is for the flows (qun_flows.h). `email` is the address of the user under which he asks. UI thread.
class QunService {
 public:
  using TextCallback = std::function<void(const shared::ErrorPtr& error, const std::string& text)>;
  using ListCallback =
      std::function<void(const shared::ErrorPtr& error, const std::vector<xqp::cloud::QunInfo>& groups)>;

  // What the service refuses has this domain and the service's code, 501 when that is none.
  static constexpr char kErrorDomain[] = "Qun Error Domain";
  enum ErrorCode : uint32_t {
    kOutOfLimit = 400,
    kTooManyQuns = 408,  // of the user who creates or takes over
    kNoManagePermission = 410,
    kNoSuchQun = 411,
    kAlreadyMember = 414,
    kAddressInUse = 415,
    kQunHasChanged = 420,  // and all below: what is known here is out of date
    kSpam = 424,
    kTooManyToday = 425,
    kTooManyAtOnce = 426,
  };
  static bool IsRefusal(const shared::ErrorPtr& error, uint32_t code);
  static bool IsOutOfDate(const shared::ErrorPtr& error);

  struct NewQun {
    std::string address, name, avatar, creator, creator_name;
    bool auth = true;  // who wants to join must be let in
  };
  static void CreateQun(const NewQun& qun, TextCallback invite_url);
  static void DropQun(const std::string& address, const std::string& avatar, const std::string& email,
                      DoneCallback done);
  static void LeaveQun(const std::string& address, const std::string& email, DoneCallback done);
  // The groups of these addresses; those that still have the tag of `tags` come without an owner, unless `force`.
  static void ListQuns(const std::vector<std::string>& emails, const std::map<std::string, std::string>& tags,
                       bool force, ListCallback callback);
  static void UpdateInfo(const std::string& address, const std::string& avatar, const std::string& name,
                         const std::string& email, DoneCallback done);
  static void UpdateAuth(const std::string& address, const std::string& email, bool auth, DoneCallback done);
  static void UpdateMemberName(const std::string& address, const std::string& name, const std::string& member,
                               const std::string& email, DoneCallback done);
  static void RemoveMember(const std::string& address, const std::string& avatar, const std::string& member,
                           const std::string& email, DoneCallback done);
  static void TransferOwner(const std::string& address, const std::string& avatar, const std::string& new_owner,
                            const std::string& new_owner_name, const std::string& email, DoneCallback done);
  static void JoinQun(const std::string& address, const std::string& avatar, const std::string& owner,
                      TextCallback link);  // by which others join
  static void AddMember(const std::string& address, const std::string& avatar, const std::string& email,
                        const std::string& name, const std::map<std::string, std::string>& invitees,
                        DoneCallback done);  // by mail. invitees: address to name
  static void InviteMembers(const std::string& email, const std::string& name, const std::string& invitee,
                            const std::string& invitee_name, DoneCallback done);  // to use the product
  static void ApplyJoinQun(const std::string& address, const std::string& applicant, const std::string& applicant_name,
                           const std::string& reason, DoneCallback done);
};

bool HasMailQuns();  // the services have a domain for them. Else nothing of this is offered

}  // namespace qx
