#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "protocol/channel/channel_key.h"
#include "protocol/cloud/cloud_context.h"

namespace xqp {

class Request;

const char* CloudActionName(int32_t kind);       // "" for a kind that does not exist
const char* CloudCommandCategory(int32_t kind);  // "" for none

}  // namespace xqp

namespace cloud {

using CommandCallback = std::function<void(const CloudCommandResult& result)>;

// One of the three services that take commands. Sends each at once, with its own request.
class CloudCore {
 public:
  constexpr CloudCore(xqp::Service service, const char* name) : service_(service), name_(name) {}
  // The calling thread hears the answer. A refusal by the service is no error here: the body tells it. Nobody has to
  // keep the request, but who wants to cancel it.
  std::shared_ptr<xqp::Request> Send(int32_t kind, const std::string& body, const CloudContext& context,
                                     CommandCallback callback) const;

 private:
  xqp::Service service_;
  const char* name_;
};

inline constexpr CloudCore kTavikCore(xqp::kCloudAccountService, "TavikCore");       // the cloud account
inline constexpr CloudCore kQunCore(xqp::kMailGroupService, "QunCore");              // mail groups
inline constexpr CloudCore kCloudDataCore(xqp::kCloudDataService, "CloudDataCore");  // signatures and templates

}  // namespace cloud
