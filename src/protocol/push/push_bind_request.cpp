/*
 * Writes a PushBindParam as the JSON body of a bind or a heartbeat, and reads the reply to either
 * into a HeartbeatResult. Empty tokens and lists leave their keys out of the body. In the reply,
 * code 0 may bring a new token; other codes turn the result into a failure.
 */
#include "protocol/push/push_bind_request.h"

#include "platform/base/log.h"
#include "shared/json.h"

namespace xqp {
namespace {

using shared::Json;

constexpr char kAnonymousUid[] = "9#tkv-guestmode";  // of every cloud account

Json ToJson(const PushBindItem& item, bool binds) {
  if (item.type == SubscribeType::kCloud) {
    return Json::Object{{"uid", kAnonymousUid}, {"subscribeType", "quorvanecloud"}};
  }
  Json json = Json::Object{{"uid", item.uid}, {"subscribeType", "email"}};
  if (binds) {
    json.Set("auth", Json::Object{{"token", item.token}, {"aid", item.aid}, {"uid", item.uid}});
    json.Set("authType", 2);
  } else {
    json.Set("aid", item.aid);
  }
  return json;
}

void AddItems(const char* name, const std::vector<PushBindItem>& items, Json* request) {
  Json list;
  // One side is a string_view because == on two char pointers would compare addresses, not text.
  for (const PushBindItem& item : items) list.Add(ToJson(item, name == std::string_view("bind")));
  // Without items the list is still null and its key is not sent.
  if (!list.IsNull()) request->Set(name, std::move(list));
}

void ReadFailures(const Json& answer, HeartbeatResult* result) {
  LOG(WARNING) << "XQP heartbeat bind failure.";
  const Json* const failures = answer.Find("failList");
  if (!failures) return;
  for (const Json& failure : failures->items()) {
    if (!failure.IsObject()) continue;
    const int32_t code = failure.Get("failCode", int32_t{0});
    const std::string uid = failure.Get("uid", std::string());
    LOG(WARNING) << "Failure object " << uid << " type " << failure.Get("subscribeType", std::string()) << " code "
                 << code;
    // Other codes are only logged, so the account keeps its credentials.
    if (code == kUidRefused) result->failed_uids.push_back(uid);
  }
}

}  // namespace

std::string BuildDeviceTokenRequest(const PushBindParam& param) {
  Json request = Json::Object{{"deviceType", param.device_type}};
  if (!param.device_token.empty()) request.Set("deviceToken", param.device_token);
  if (!param.token.empty()) request.Set("token", param.token);
  AddItems("bind", param.bind, &request);
  AddItems("unbind", param.unbind, &request);
  return shared::JsonWrite(request);
}

std::shared_ptr<JsonResult> HeartbeatResponse::GetResult() {
  auto result = std::static_pointer_cast<HeartbeatResult>(Response::GetResult());
  if (!result->success) return result;
  const Json answer = shared::JsonRead(body());
  // Stays when the body is no JSON or has no code, so such a reply fails with 254 and cannot pass
  // for 0.
  int32_t code = kUnreadableHeartbeat;
  shared::JsonSafeGetValue(answer, "code", &code);
  if (code == 0) {
    answer.Get("xqpToken", &result->token);
    return result;
  }
  result->success = false;
  result->error_domain = kHeartbeatErrorDomain;
  result->error_code = code;
  // These two codes concern the whole request, so there is no list of single uids to read.
  if (code != kInvalidPushToken && code != kUnreadableHeartbeat) ReadFailures(answer, result.get());
  return result;
}

}  // namespace xqp
