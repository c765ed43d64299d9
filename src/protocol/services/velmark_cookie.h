#pragma once

#include <string>

#include "protocol/channel/command_request.h"

namespace xqp {

// Signs in to the enterprise mail's web service, which has its address book. Only a digest of the password is sent.
class VelmarkCookieRequest final : public CommandRequest {
 public:
  VelmarkCookieRequest(const std::string& uid, const std::string& password);

 private:
  void FillPUHeader(PU* unit) override { unit->AddHeader(ExtHeader::kFunction, "xqpqxc:velmarkCookie"); }
};

struct VelmarkCookieResult : JsonResult {
  std::string code, cookie, web_url;
};

class VelmarkCookieResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override;

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<VelmarkCookieResult>(); }
};

}  // namespace xqp
