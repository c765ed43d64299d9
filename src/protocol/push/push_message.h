#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "protocol/channel/response.h"

namespace xqp {

// What the push server tells.

struct PushUidMessage {  // these webmail accounts have new mails
  std::vector<std::string> uids;
};

struct DeleteEmailsAction {  // addresses that no longer belong to the cloud account
  std::vector<std::string> emails;
};

struct SetSettingsAction {  // names of settings that another client has changed
  std::vector<std::string> global, account;
};

using PushAction = std::variant<DeleteEmailsAction, SetSettingsAction>;

struct PushCloudMessage {
  std::vector<PushAction> actions;
};

using PushMessage = std::variant<PushUidMessage, PushCloudMessage>;

std::vector<PushMessage> ParsePushMessages(std::string_view json);  // what it does not know is left out

struct PushResult : JsonResult {
  std::vector<PushMessage> messages;
};

class PushResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override;

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<PushResult>(); }
};

}  // namespace xqp
