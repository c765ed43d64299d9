/*
 * Turns the text of a push into typed messages. The JSON is nested: the msg of the response is a
 * string that holds a list, and the payload.body of a cloud item is again a string that holds an
 * object. Each step gives nothing for what it cannot use, so one odd item is dropped without
 * losing its neighbours.
 */
#include "protocol/push/push_message.h"

#include <optional>

#include "shared/json.h"

namespace xqp {
namespace {

using shared::Json;

// A known name with empty lists gives nothing too, so an action that comes out names at least one
// thing.
std::optional<PushAction> ParsePushAction(std::string_view name, const Json& value) {
  if (name == "delEmails") {
    DeleteEmailsAction action;
    value.Get("emails", &action.emails);
    if (!action.emails.empty()) return action;
  } else if (name == "setSettings") {
    SetSettingsAction action;
    value.Get("global", &action.global);
    value.Get("account", &action.account);
    if (!action.global.empty() || !action.account.empty()) return action;
  }
  return {};
}

std::optional<PushMessage> ParsePushUid(const Json& message) {
  std::string uid;
  if (!message.Get("uid", &uid)) return {};
  return PushUidMessage{{std::move(uid)}};
}

std::optional<PushMessage> ParsePushPayload(const Json& message) {
  const Json* const body = message.FindPath("payload.body");
  if (!body || !body->IsString()) return {};
  const Json notice = shared::JsonRead(body->text());
  const Json* const actions = notice.Find("action");
  if (!actions || actions->members().empty()) return {};
  PushCloudMessage cloud;
  for (const auto& [name, value] : actions->members()) {
    if (auto action = ParsePushAction(name, value)) cloud.actions.push_back(*std::move(action));
  }
  // Returned even when no action was understood; its list is then empty.
  return cloud;
}

std::optional<PushMessage> ParsePushMessage(const Json& message) {
  const std::string type = message.Get("msg_type", std::string());
  if (type == "email") return ParsePushUid(message);
  if (type == "quorvanecloud") return ParsePushPayload(message);
  return {};
}

}  // namespace

std::vector<PushMessage> ParsePushMessages(std::string_view json) {
  std::vector<PushMessage> messages;
  const Json list = shared::JsonRead(json);
  for (const Json& item : list.items()) {
    if (auto message = ParsePushMessage(item)) messages.push_back(*std::move(message));
  }
  return messages;
}

std::shared_ptr<JsonResult> PushResponse::GetResult() {
  auto result = std::static_pointer_cast<PushResult>(Response::GetResult());
  if (!result->success) return result;
  const Json answer = shared::JsonRead(body());
  const bool has_code = shared::JsonSafeGetValue(answer, "code", &result->error_code);
  std::string text;
  // The msg is needed as well: a reply with code 0 but no msg is a failure, and its error_code
  // stays 0.
  if (has_code && result->error_code == 0 && answer.Get("msg", &text)) {
    result->messages = ParsePushMessages(text);
  } else {
    result->success = false;
    result->error_domain = "XQPPushErrorDomain";
  }
  return result;
}

}  // namespace xqp
