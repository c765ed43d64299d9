#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "protocol/channel/command_request.h"

namespace xqp {

struct LocateQuery {
  std::vector<int32_t> srvids;  // services
  int32_t ltype = 0;
  std::string user;
};

// Where the services are that serve a user.
struct LocateEntry {
  std::map<int32_t, std::vector<std::string>> srvs;  // addresses of each service: "host:port,port"
  std::string cip;                                   // ours, as the service sees it
  int32_t ltype = 0;
  std::string user;
  int32_t appid = 0;
};

struct LocateResult final : JsonResult {
  bool ipv6 = false;  // the one entry came over IPv6
  std::vector<LocateEntry> entries;
  std::string raw_body;
};

class LocateRequest final : public CommandRequest {
 public:
  LocateRequest(const RequestParam& param, std::vector<LocateQuery> queries)
      : CommandRequest(param), queries_(std::move(queries)) {}

 private:
  void PrepareBody() override;

  const std::vector<LocateQuery> queries_;
};

class LocateResponse final : public Response {
 public:
  std::shared_ptr<JsonResult> GetResult() override;
  void SetIpv6(bool ipv6) { ipv6_ = ipv6; }

 private:
  std::shared_ptr<JsonResult> NewResult() const override { return std::make_shared<LocateResult>(); }

  bool ipv6_ = false;
};

}  // namespace xqp
