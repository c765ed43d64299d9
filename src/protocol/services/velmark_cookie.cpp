#include "protocol/services/velmark_cookie.h"

#include "platform/crypto/crypto.h"
#include "shared/json.h"
#include "shared/version.h"

namespace xqp {

VelmarkCookieRequest::VelmarkCookieRequest(const std::string& uid, const std::string& password)
    : CommandRequest(RequestParam(kEnterpriseService)) {
  SetBody(shared::JsonWrite(shared::Json::Object{
      {"deviceId", shared::ClientId::GetInstance()->Get()},
      {"uid", uid},
      {"pwd", platform::crypto::HashHex(platform::crypto::HashKind::kMd5, password)},
  }));
}

std::shared_ptr<JsonResult> VelmarkCookieResponse::GetResult() {
  auto result = std::static_pointer_cast<VelmarkCookieResult>(Response::GetResult());
  if (!result->success) return result;
  const shared::Json answer = shared::JsonRead(body());
  answer.Get("code", &result->code);
  if (const shared::Json* const data = answer.Find("data")) {
    data->Get("cookie", &result->cookie);
    data->Get("webUrl", &result->web_url);
  }
  return result;
}

}  // namespace xqp
