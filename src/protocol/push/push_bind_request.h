#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "protocol/channel/command_request.h"

namespace xqp {

enum class SubscribeType : int32_t { kEmail = 0, kCloud = 1 };  // a webmail account, the cloud account

struct PushBindItem {
  SubscribeType type = SubscribeType::kEmail;
  std::string uid, aid, token;  // none for the cloud account
};

struct PushBindParam : RequestParam {
  PushBindParam() : RequestParam(kPushService) { keep_alive = false; }

  std::string device_type, device_token;
  std::string token;  // by which the push server knows this client; "": it gives one
  std::vector<PushBindItem> bind, unbind;
};

std::string BuildDeviceTokenRequest(const PushBindParam& param);  // JSON

// Tells the push server who wants to hear what. Without items it is the heartbeat, which is not answered while all is
// well.
class PushBindRequest final : public CommandRequest {
 public:
  explicit PushBindRequest(const PushBindParam& param) : CommandRequest(param) {
    SetBody(BuildDeviceTokenRequest(param));
  }
};

inline constexpr char kHeartbeatErrorDomain[] = "XQPHeartbeatErrorDomain";
enum HeartbeatError : int32_t { kInvalidPushToken = 8, kUidRefused = 12, kUnreadableHeartbeat = 254 };

struct HeartbeatResult : JsonResult {
  std::string token;                     // the new one; "": none
  std::vector<std::string> failed_uids;  // whose login the push server refuses
};

class HeartbeatResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override;

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<HeartbeatResult>(); }
};

}  // namespace xqp
