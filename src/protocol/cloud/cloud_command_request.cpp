#include "protocol/cloud/cloud_command_request.h"

#include <iterator>

#include "platform/base/log.h"
#include "protocol/channel/command_request.h"

namespace xqp {
namespace {

constexpr struct {
  const char* name;
  const char* category;
} kCommands[] = {{"SEND_SMS", "4"},
                 {"CHECK_VERIFY_CODE", "4"},
                 {"THIRD_LOGIN_CHECK", "4"},
                 {"BIND", "4"},
                 {"UNBIND", "4"},
                 {"HANDLE_REL_MAIL_ACCOUNT", "4"},
                 {"LOGOUT", "4"},
                 {"BIND_REBUILD", "4"},
                 {"SEND_AUTH_MAIL", "4"},
                 {"CHECK_AUTH_STATUS", "4"},
                 {"RETRIEVE_QUORVANE_ACCOUNT", "4"},
                 {"SET_SETTINGS", "5"},
                 {"GET_SETTINGS", "5"},
                 {"CREATE_GROUP", ""},
                 {"CREATE_INVITE_URL", ""},
                 {"SEND_INVITE_MAIL", ""},
                 {"CHECK_PRIVILEGE", ""},
                 {"GET_GROUP_MEMBER", ""},
                 {"LEAVE_GROUP", ""},
                 {"UPDATE_GROUP_INF", ""},
                 {"UPDATE_MEMBER_INF", ""},
                 {"TRANSFER_GROUP", ""},
                 {"REMOVE_MEMBER", ""},
                 {"DROP_GROUP", ""},
                 {"CHECK_GROUP_EXIST", ""},
                 {"APPLY_FOR", ""},
                 {"INVITE_QUOR_VANE", ""},
                 {"GET_GROUPS", ""},
                 {"UPDATE_GROUP_AUTH", ""},
                 {"SAVE_SIGNATURE", "1"},
                 {"DEL_SIGNATURE", "1"},
                 {"LIST_SIGNATURE_IDS", "1"},
                 {"SYNC_SIGNATURE", "1"},
                 {"SAVE_WRITEMAIL_TEMP", "2"},
                 {"DEL_WRITEMAIL_TEMP", "2"},
                 {"LIST_WRITEMAIL_TEMP_IDS", "2"},
                 {"SYNC_WRITEMAIL_TEMP", "2"}};

bool IsCommand(int32_t kind) {
  return kind >= 0 && kind < static_cast<int32_t>(std::size(kCommands));
}

struct CloudResult final : JsonResult {
  cloud::CloudCommandResult command;
};

class CloudCommandRequest final : public CommandRequest {
 public:
  CloudCommandRequest(Service service, int32_t kind, const std::string& body, const cloud::CloudContext& context)
      : CommandRequest(RequestParam(service)), kind_(kind), context_(context) {
    SetInOnePiece();
    SetBody(body);
  }

 private:
  void FillPUHeader(PU* unit) override {
    const auto [time, sign] = context_.GetTimestampSign();
    unit->AddHeader(ExtHeader::kCloudCommand, "1");
    unit->AddHeader(ExtHeader::kTime, time);
    unit->AddHeader(ExtHeader::kTimeSign, sign);
    unit->AddHeader(ExtHeader::kFunction, CloudActionName(kind_));
    unit->AddHeader(ExtHeader::kClientId, context_.device_id);
    unit->AddHeader(ExtHeader::kAppVersion, context_.version_number);
    unit->AddHeader(ExtHeader::kAppId, context_.app_id);
    unit->AddHeader(ExtHeader::kCloudToken, context_.token);
    unit->AddHeader(ExtHeader::kCloudCookies, context_.cookies);
    if (param().service != kMailGroupService) unit->AddHeader(ExtHeader::kMethod, CloudCommandCategory(kind_));
    if (param().service == kCloudDataService) unit->AddHeader(ExtHeader::kFormat, "json");
  }
  std::string Describe() const override { return CommandRequest::Describe() + ", " + CloudActionName(kind_); }

  const int32_t kind_;
  const cloud::CloudContext context_;
};

class CloudResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override {
    auto result = std::static_pointer_cast<CloudResult>(Response::GetResult());
    if (result->success) result->command = {token_, cookies_, shared::JsonRead(body()), {}};
    return result;
  }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<CloudResult>(); }
  bool OnUnit(const PU& unit) override {
    if (const std::string* const token = unit.FindHeader(ExtHeader::kCloudToken)) token_ = *token;
    if (const std::string* const cookies = unit.FindHeader(ExtHeader::kCloudCookies)) cookies_ = *cookies;
    return Response::OnUnit(unit);
  }

  std::string token_, cookies_;
};

}  // namespace

const char* CloudActionName(int32_t kind) {
  return IsCommand(kind) ? kCommands[kind].name : "";
}

const char* CloudCommandCategory(int32_t kind) {
  return IsCommand(kind) ? kCommands[kind].category : "";
}

}  // namespace xqp

namespace cloud {

std::shared_ptr<xqp::Request> CloudCore::Send(int32_t kind, const std::string& body, const CloudContext& context,
                                              CommandCallback callback) const {
  const auto request = std::make_shared<xqp::CloudCommandRequest>(service_, kind, body, context);
  request->SetResponse(std::make_shared<xqp::CloudResponse>());
  request->Start([name = name_, callback = std::move(callback)](xqp::RequestStatus status,
                                                                const std::shared_ptr<xqp::JsonResult>& answer) {
    CloudCommandResult result = static_cast<const xqp::CloudResult&>(*answer).command;
    if (status != xqp::RequestStatus::kSuccess) {
      result.error = std::make_shared<shared::Error>(shared::Error::kNet, answer->error_code, answer->error_domain,
                                                     name, answer->error_message);
      LOG(WARNING) << "Cloud command failed: " << shared::ToText(result.error);
    }
    if (callback) callback(result);
  });
  return request;
}

}  // namespace cloud
