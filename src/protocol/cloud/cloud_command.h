#pragma once

// How a command is sent to the cloud account, its mail groups and its data. Callers take a service of the
// protocol::TokenRegistry (token_registry.h); bodies and answers are made and read by xqp::cloud (cloud_bodies.h,
// cloud_replies.h):
//
//   registry->GetTavikService()->CreateCommand(cloud::kSendSms).Execute(
//       xqp::cloud::BuildMobileBody(mobile), [](const cloud::CloudCommandResult& result) { … });

#include <cstdint>
#include <deque>
#include <string>
#include <utility>

#include "platform/base/weak.h"
#include "protocol/cloud/cloud_command_request.h"

namespace protocol {
class CloudCommandService;
}

namespace cloud {

// What the services do, by the numbers that everybody uses.
enum CommandKind : int32_t {
  // Of the cloud account.
  kSendSms,
  kCheckVerifyCode,
  kThirdLoginCheck,
  kBind,
  kUnbind,
  kHandleRelateEmails,
  kLogout,
  kBindRebuild,
  kSendAuthMail,
  kCheckAuthStatus,
  kRetrieveAccount,
  kSetSettings,
  kGetSettings,
  // Of mail groups.
  kCreateGroup,
  kCreateInviteUrl,
  kSendInviteMail,
  kLeaveGroup = 18,
  kUpdateGroupInfo,
  kUpdateMemberInfo,
  kTransferGroup,
  kRemoveMember,
  kDropGroup,
  kApplyFor = 25,
  kInvite,
  kGetGroups,
  kUpdateGroupAuth,
  // Of signatures and templates.
  kSaveSignature,
  kDeleteSignatures,
  kListSignatures,
  kFetchSignatures,
  kSaveTemplate,
  kDeleteTemplates,
  kListTemplates,
  kFetchTemplates,
};

// What a service refuses has this domain, and the service's own code; 501 when that is none.
inline constexpr char kCloudErrorDomain[] = "Cloud Error Domain";
inline constexpr uint32_t kUnknownCloudError = 501;
inline constexpr uint32_t kWrongClock = 406;    // ours; sent again with the server's time
inline constexpr uint32_t kTokenExpired = 401;  // the user must log in again
shared::ErrorPtr MakeCloudError(int64_t code);
bool IsCloudError(const shared::ErrorPtr& error, uint32_t code);

// Keeps what an answer brings for the next commands of its service.
class CloudResultStorage {
 public:
  virtual ~CloudResultStorage() = default;
  // Before the caller hears of it. sent: who has asked. server_time: seconds; -1: the answer has none.
  virtual void OnResult(const CloudContext& sent, const CloudCommandResult& result, int64_t server_time) = 0;
};

// Sends the commands of one service one after the other. UI thread. What still waits at its end is not answered.
class CloudCommandExecutor {
 public:
  CloudCommandExecutor(const CloudCore& core, const protocol::CloudCommandService* service)
      : core_(core), service_(service) {}
  void Enqueue(int32_t kind, std::string body, CommandCallback callback);
  void Cancel();  // all that have not been answered: they fail now, and nothing that still comes counts

 private:
  struct Entry {
    int32_t kind;
    std::string body;
    CommandCallback callback;
    bool in_flight = false, repeated = false;
  };
  void RunNext();
  void OnCommandResult(const CloudContext& sent, CloudCommandResult result);

  const CloudCore core_;
  const protocol::CloudCommandService* const service_;
  std::deque<Entry> queue_;
  std::weak_ptr<xqp::Request> request_;  // of the first
  platform::WeakBinder weak_;
};

class CloudCommand {
 public:
  CloudCommand(int32_t kind, CloudCommandExecutor* executor) : kind_(kind), executor_(executor) {}
  // Answers once, later. `callback` may be empty.
  void Execute(std::string body, CommandCallback callback) {
    executor_->Enqueue(kind_, std::move(body), std::move(callback));
  }

 private:
  const int32_t kind_;
  CloudCommandExecutor* const executor_;
};

}  // namespace cloud
